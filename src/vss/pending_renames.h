// The renames that wait for the machine's next start. A restore may add some that hold only while it
// succeeds: what was there before comes back with the end of this object, unless they are to stay.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"

namespace zar {

class PendingRenames {
public:
    PendingRenames() = default;
    ~PendingRenames();
    PendingRenames(const PendingRenames&) = delete;
    PendingRenames& operator=(const PendingRenames&) = delete;

    Rc save();
    void keepPendingRenames() { saved_ = false; }

private:
    Rc restore();

    bool saved_ = false;  // `before_` is what was there, empty for nothing
    std::vector<std::uint8_t> before_;
};

}  // namespace zar
