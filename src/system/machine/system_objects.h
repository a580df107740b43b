// Which parts of the system state this machine has to back up.
#pragma once

#include <cstdint>

#include "system/paths/system_state_names.h"

namespace zar {

// The services behind the parts (src/sysstate/). Without them none runs.
class SystemComponents {
public:
    virtual ~SystemComponents() = default;
    virtual bool directoryServiceOnline() { return false; }
    virtual bool domainControllerReadOnly() { return false; }
    virtual bool removableStorageStarted() { return false; }
    virtual bool fileReplicationAvailable() { return false; }
    virtual bool sysvolAvailable() { return false; }
    virtual bool certificateServerOnline() { return false; }
};
SystemComponents& systemComponents();

// Takes a kind of systemObject. Kinds 1 and 2, the boot and system partitions, are
// always there; unknown ones never.
bool psFsInfoIsObjectPresent(std::uint32_t kind);

}  // namespace zar
