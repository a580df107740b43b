// The system state at the server: a group for each backup, with a group for each object in it. What did not
// change since the last backup belongs to both and is stored once.
//
//     PC1\SystemState\NULL\System State\SystemState
//         \KRV\FULL\00000000000000\TOP\SYSTEMSTATE                         \SYSTEM STATE\0\SYSTEMSTATE
//         \KRV\FULL\00000000000000\TOP\SYSTEMSTATE\BOOTABLE                \BOOTABLE\0\BOOTABLE
//         \KRV\FULL\00000000000000\TOP\SYSTEMSTATE\BOOTABLE\SYSTEM FILES   \SYSTEM FILES\1\SYSTEM WRITER
//             its files
//
// In older backups the objects lie directly below the uppermost group: "\TOP\SYSTEMSTATE\SYSFILES \SYSFILES".
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "backup/groups/group_leaders.h"
#include "base/text/ds_date.h"
#include "object/file_spec.h"

namespace zar {

class SessionObject;

// Both without the server's number of the file space.
fileSpec_t systemStateLeader(std::u16string_view fsName);
fileSpec_t systemStateLeader(std::u16string_view fsName, std::u16string_view keyword);
fileSpec_t bootableLeader(std::u16string_view fsName);  // that all objects belong to

struct SystemStateVersion {
    std::uint64_t id = 0;
    dsDate date;   // by the server's clock
    dsDate begun;  // by that of the machine, before its first file was read
    std::uint64_t bytes = 0;
    bool isActive = false;
    bool isComplete = true;  // else something could not be read or sent
};
// Those that came to their end, the newest first.
Rc findSystemState(SessionObject& session, const fileSpec_t& leader, std::vector<SystemStateVersion>& found);

// Of this machine; none when it has no such file space.
Rc findSystemState(SessionObject& session, std::vector<SystemStateVersion>& found,
                   fileSpec_t* leader = nullptr);

struct SystemStateObject {
    std::u16string keyword;
    std::uint64_t id = 0;
    dsDate begun;  // that of the backup which has sent it; later ones may have taken it over
    std::vector<std::uint8_t> token = {};  // see SystemObjectJob
};
Rc findSystemStateObjects(SessionObject& session, const fileSpec_t& leader, const SystemStateVersion& version,
                          std::vector<SystemStateObject>& found);
// When the newest of them was read. Disks are written down by themselves, and count only when nothing else is
// there.
dsDate dateOfState(const std::vector<SystemStateObject>& objects);
bool hasOnlyDisks(const std::vector<SystemStateObject>& objects);

// Stands in the leader of a service's database, in place of the rest.
void setDatabaseToken(attrib_t& attrib, std::vector<std::uint8_t> token);
// What a leader's attributes say of its backup.
void setSystemStateFacts(attrib_t& attrib, const dsDate& begun, bool isComplete);

}  // namespace zar
