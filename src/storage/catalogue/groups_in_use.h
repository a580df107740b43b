// Groups that somebody reads from for days, perhaps: a machine's backup that is seen as a folder, or that a
// machine runs from. All that belongs to them stays, whatever the rules and people say, until that has ended.
//
// Who asks for a part of a group's leader, which has no data, uses the group for an hour from then on, or
// until the session signs off. So a reader that dies keeps nothing for ever, and one whose line breaks, or
// whose server starts anew, loses nothing.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

class GroupsInUse {
public:
    Rc read(SqlDatabase& sql, Seconds now);
    bool empty() const { return leaders_.empty(); }
    bool has(std::uint64_t leader) const;
    // Also for what belongs to one of them.
    bool concerns(SqlDatabase& sql, std::uint64_t version, Rc& rc) const;
    bool areIn(SqlDatabase& sql, std::uint32_t fileSpace, Rc& rc) const;

    // With the groups that it belongs to. `reader` is any number of the session's own.
    static Rc use(SqlDatabase& sql, std::uint64_t leader, std::uint64_t reader, Seconds now);
    static Rc release(SqlDatabase& sql, std::uint64_t reader);

private:
    std::vector<std::uint64_t> leaders_;
};

}  // namespace zar
