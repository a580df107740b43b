// Questions for versions of objects. Directories and names without wildcards are
// found by index, and patterns that begin with letters by a range of it; only a
// pattern that begins with a wildcard looks at every name. Versions come ordered
// by path and name, the oldest of an object first.
//
// They are read a page at a time, and between two pages nothing of the catalogue
// is held: who asks may take as long as he likes over an answer of any length.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"
#include "storage/catalogue/named_moment.h"
#include "storage/catalogue/open_groups.h"
#include "wire/codes.h"
#include "wire/name_pattern.h"

namespace zar {

struct ObjectFilter {
    std::uint32_t fileSpace = 0;
    ObjType type = ObjType::wildcard;
    ByteView hl, ll;  // patterns
    Repository repository = Repository::backup;
    ByteView owner;  // a pattern; empty for any
    ObjState state = ObjState::any;
    Seconds at = 0;                // versions that were active at that moment; 0: whatever the state says
    std::uint64_t firstLater = 0;  // what was active before the version of this number came; 0: as `at` says
    std::uint64_t id = 0;          // this version only
    std::uint64_t leader = 0;      // members of this group only; names are patterns still
    std::uint32_t mostGone = 0;    // only the last versions of files that are gone, of so many; 0: all
    bool completeGroups = false;   // no members of groups that are still built
    bool withGroups = false;       // tells of each version to which groups it belongs
    ByteView description;          // archives with exactly this one, in all file spaces if need be
};

// A version's place in the order of a query.
struct ObjectPosition {
    std::vector<std::uint8_t> path, name;
    std::uint64_t id = 0;

    auto operator<=>(const ObjectPosition&) const = default;
};

class ObjectQuery {
public:
    ObjectQuery(ObjectCatalogue& catalogue, const ObjectFilter& filter);

    // Before the first answer, with a pattern of names: only what comes behind.
    Rc goOnBehind(const ObjectPosition& last);

    // False at the end, and after a failure. Bytes of a version are good until the next.
    bool next(StoredVersion& version);
    // Of the last version; empty unless the filter asks for them.
    std::span<const Membership> memberships() const { return page_[given_ - 1].memberships; }
    // Several at a time, good until the next ones. None at the end, and after a failure.
    std::vector<StoredVersion> nextPage();
    Rc result() const { return rc_; }

private:
    // A version with its texts.
    struct Row {
        std::vector<std::uint8_t> bytes;
        StoredVersion version;
        std::vector<Membership> memberships;
    };

    // Found by what it belongs to, not by its name.
    bool byKey() const { return filter_.id != 0 || filter_.leader != 0 || !filter_.description.empty(); }
    void readPage();
    bool nextMatch(StoredVersion& version);
    void takeFormer(StoredVersion& version);
    bool nextDirectory();
    std::uint64_t leastEnd() const;
    SqlRows versionsBehind();
    bool matches(const StoredVersion& version);

    ObjectCatalogue& catalogue_;
    SqlDatabase& sql_;
    ObjectFilter filter_;
    NamePattern hl_, ll_, owner_;
    NamedMoment at_;
    OpenGroups openGroups_;
    Rc rc_;

    std::vector<Row> page_;
    std::size_t inPage_ = 0, given_ = 0;
    bool atEnd_ = false;

    // Where the next page goes on.
    std::int64_t directory_ = 0;  // 0: with the next one from `path_` on
    std::vector<std::uint8_t> path_, name_;
    std::uint64_t id_ = 0;
    bool pathIsDone_ = false;

    std::optional<SqlRows> directories_, versions_;  // while a page is read
    std::optional<SqlRows> former_;                  // what the last version had before
    bool hasFormer_ = false;
    bool hasRemoved_ = false;  // what was deleted since is told, too
};

}  // namespace zar
