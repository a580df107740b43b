// Groups that somebody reads from for days, perhaps: a machine's backup that is seen as a folder, or that a
// machine runs from. All that belongs to them stays, whatever the rules and people say, until that has ended.
//
// Who asks for a part of a group's leader, which has no data, uses the group for an hour from then on, or
// until the session signs off. So a reader that dies keeps nothing for ever, and one whose line breaks, or
// whose server starts anew, loses nothing.
//
// A machine that runs from its backup needs it also while its computer is off. Its owner asks for a part that
// begins at a number of his own: from then on the group is held under this number, until he asks for a longer
// part there, or an administrator ends it.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

// A group that stays for somebody.
struct GroupUse {
    std::uint32_t fileSpace = 0;
    Seconds inserted = 0;  // when it was backed up
    Seconds until = 0;     // 0: without an end
};

class GroupsInUse {
public:
    Rc read(SqlDatabase& sql, Seconds now);
    bool empty() const { return leaders_.empty(); }
    bool has(std::uint64_t leader) const;
    // Also for what belongs to one of them.
    bool concerns(SqlDatabase& sql, std::uint64_t version, Rc& rc) const;
    bool areIn(SqlDatabase& sql, std::uint32_t fileSpace, Rc& rc) const;

    // By which a node's reader is known who has chosen a number. Others can't end his use.
    static std::uint64_t readerOf(std::int64_t node, std::uint64_t number);
    // With the groups that it belongs to. `reader` is any number of the session's own.
    static Rc use(SqlDatabase& sql, std::uint64_t leader, std::uint64_t reader, Seconds now);
    static Rc release(SqlDatabase& sql, std::uint64_t reader);

    // Not for other nodes than that of the group: rc::accessDenied. Any node lets go of what it has only
    // read.
    static Rc hold(SqlDatabase& sql, std::uint64_t leader, std::int64_t node, std::uint64_t number);
    static Rc letGo(SqlDatabase& sql, std::uint64_t leader, std::int64_t node, std::uint64_t number);
    // For administrators.
    static Rc list(SqlDatabase& sql, Seconds now, std::vector<GroupUse>& uses);
    static Rc letGoAll(SqlDatabase& sql, std::uint32_t fileSpace);

private:
    std::vector<std::uint64_t> leaders_;
};

}  // namespace zar
