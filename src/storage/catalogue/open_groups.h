// Groups that a client still builds: their leaders have a name of their own until all members are
// there. Who asks for objects by name must not get a part of one.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

class OpenGroups {
public:
    explicit OpenGroups(SqlDatabase& sql) : sql_(sql) {}

    // True for a member of open groups alone. Objects may belong to a complete one as well.
    bool hide(const StoredVersion& version, Rc& rc);

private:
    bool isOpen(std::uint64_t leader, Rc& rc);

    SqlDatabase& sql_;
    std::unordered_map<std::uint64_t, bool> known_;  // leaders; few lead many
};

}  // namespace zar
