// Which parts of the system state this machine has to back up.
#pragma once

#include <cstdint>
#include <string>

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

// How people call it: "System Object" for an unknown kind.
std::u16string clmGetSysObjName(std::uint32_t kind);

// "Date: 2026-12-31", in the form that DATEFORMAT chooses.
std::u16string clmGetDateLine();

// The code under which the server keeps it. 13 for an unknown kind; 0 for the code of no system object.
std::uint8_t clmSysObjTypeToCode(std::uint32_t kind);
std::uint32_t clmSysObjCodeToType(std::uint8_t code);

// Takes the next kind out of a set of them, in the order in which they are processed; 0 when there is none
// left.
std::uint32_t clmNextSysObjType(std::uint32_t& kinds);

}  // namespace zar
