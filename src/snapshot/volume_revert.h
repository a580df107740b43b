// A whole volume goes back to the state that a kept snapshot holds, in a moment however much there is.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "base/rc.h"

namespace zar {

// What the requests of a run that mean one snapshot have in common: of those for one volume the first
// reverts it.
class VolumeRevert {
public:
    explicit VolumeRevert(std::string snapshotSet) : snapshotSet_(std::move(snapshotSet)) {}

    // `directory`: the volume's, a Linux path. Databases that work there stop for it, when their writers know
    // how. 164 when somebody works there: nothing has changed. 665 when
    // only a copy of its files can do it.
    Rc run(const std::string& directory);

private:
    const std::string snapshotSet_;
    std::mutex mutex_;
    std::map<std::string, Rc> results_;  // by directory
};

}  // namespace zar
