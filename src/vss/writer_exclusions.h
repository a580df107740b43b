// What the writers of this machine say is worth nothing in a backup, as statements of the client.
//
//     WriterExclusions exclusions;
//     const Present<SystemExclusions> present(exclusions);
//     engine.dsInitProgram(...);  // its options have them
#pragma once

#include <string>
#include <vector>

#include "base/rc.h"
#include "system/machine/system_excludes.h"

namespace zar {

class WriterExclusions final : public SystemExclusions {
public:
    std::vector<Exclusion> writerExclusions() override;
    // None: the logs here are files like others, and no part of the system's state has them.
    Rc eventLogFiles(std::vector<std::u16string>& files) override;
};

}  // namespace zar
