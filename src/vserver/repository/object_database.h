// What one node has backed up into the repository: of each version of each object who it is and how
// it is kept, not its data. One record tells of all versions of an object together, so that nobody
// reads them to find the active one; a number leads from a version to its name.
#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "vserver/repository/file_space_database.h"
#include "vserver/repository/policy_database.h"
#include "wire/codes.h"
#include "wire/name_pattern.h"

namespace zar {

struct lqDbObjVersionInfo {
    std::uint16_t versions = 0;
    std::uint64_t activeId = 0, oldestId = 0;  // 0: none
    dsDate oldestInserted;
    WideText<32> activeClass;

    void fields(auto&& field) {
        field(versions, Gap<6>{}, activeId, oldestId, oldestInserted, Gap<1>{}, activeClass);
    }
};

struct LqObject : KeptInfo<1536> {
    ObjState state = ObjState::active;
    dsDate inserted, expired;
    ObjType type = ObjType::file;
    std::uint64_t id = 0, groupId = 0;  // the leader's
    std::uint8_t groupType = 0, leads = 0;
    WideText<64> owner;
    WideText<30> domain, mgmtClass, copyGroup;

    void fields(auto&& field) {
        field(state, inserted, expired, Gap<1>{}, infoLength, type, Gap<5>{}, id, groupId, groupType, leads,
              owner, domain, mgmtClass, copyGroup, info);
    }
};

// The entry that leads from an object's number to its name.
struct NameOfId {
    std::uint32_t fsid = 0;
    WideText<1024> hl;
    WideText<258> ll;

    void fields(auto&& field) { field(fsid, hl, ll); }
};

struct LqObjectName {
    std::u16string fs, hl, ll;
    // Whether a record and a key can hold it.
    bool fits() const;
};
struct LqVersion {
    LqObjectName name;
    LqObject object;
};

bool matchObjectType(ObjType type, ObjType wanted);

// What a question is about. Patterns have the wildcards of the wire.
struct lqDbObjQueryCriteria {
    static constexpr std::uint8_t anyGroupType = 255;

    std::u16string fs;
    std::u16string hl = {u'\x18'}, ll = {u'\x18'};
    ObjState state = ObjState::any;
    ObjType type = ObjType::wildcard;
    std::function<bool(const LqObject&)> isBoundSo;  // none: however it is bound
    std::uint64_t group = 0;                // of this leader, whatever state they are in; 0: whatever group
    std::uint8_t groupType = anyGroupType;  // of the leader's group
    dsDate moment;                          // what was active then, whatever its state is now
};

class lqDbObjectDatabase final : public LqDatabase {
public:
    lqDbObjectDatabase(std::u16string path, std::u16string node, lqDbFilespaceDatabase& fileSpaces);

    // --- Questions ---

    // Some of the versions, in the order of their names; `goOn` leads to the next ones. rc::finished
    // with the last.
    Rc query(const lqDbObjQueryCriteria& criteria, std::u16string& goOn, std::vector<LqVersion>& versions);
    Rc find(std::uint64_t id, LqVersion& version);
    Rc versionsOf(const LqObjectName& name, std::vector<LqVersion>& versions);  // oldest first

    // --- Changes ---

    // It becomes the active one. With another class than before the others of its copy group follow.
    Rc insert(const LqObjectName& name, LqObject object, std::uint64_t& id);
    // Of the versions of this type and copy group; an empty group is any. rc::notFound for none.
    Rc update(const LqObjectName& name, ObjType type, std::u16string_view copyGroup,
              const std::function<void(LqObject&)>& change);
    // Those that lead a group take it with them.
    Rc rebind(const LqObjectName& name, ObjType type, std::u16string_view copyGroup,
              std::u16string_view mgmtClass);
    // The active version becomes an older one.
    Rc expire(const LqObjectName& name, ObjType type, std::u16string_view copyGroup);
    // With all members when it leads a group. The newest one that is left becomes active in its place.
    Rc remove(std::uint64_t id);
    Rc rename(const LqObjectName& from, const LqObjectName& to);
    Rc assignToGroup(std::uint64_t leader, std::uint64_t member);
    Rc removeAllOf(std::u16string_view fs);
    // With all that lies in it. rc::alreadyExists for a name that another one has.
    Rc renameFileSpace(const std::u16string& from, const std::u16string& to);
    // Of which only the objects here still tell.
    Rc adoptFileSpaces();
    // Where the objects of each begin, for others who read the file.
    Rc markFileSpaces();

private:
    enum class Promote : bool { no, yes };
    using Seen = std::set<std::uint64_t>;

    Rc recount() override;
    Rc countIds();      // without those that lead to nothing
    Rc summarizeAll();  // without objects that an id does not lead to
    Rc save(const LqVersion& version);
    Rc removeVersion(const LqVersion& version, Promote promote);
    // What the record about all versions says, from what there is.
    Rc summarize(const LqObjectName& name);
    Rc withGroup(const LqVersion& leader, Seen& seen, const std::function<Rc(const LqVersion&)>& take);

    lqDbFilespaceDatabase& fileSpaces_;
};

}  // namespace zar
