// What backups of shadow copies need of groups and snapshots beside the groups themselves.
#pragma once

#include <cstdint>
#include <optional>

#include "backup/local_snapshots.h"
#include "base/text/ds_date.h"
#include "object/attributes.h"

namespace zar {

// What the attribute record of a leader holds.
struct VssGroupInformation {
    dsDate backupTime;  // when its snapshot was taken, by the clock of the machine
    BackupDest dest = BackupDest::server;
    std::uint16_t state = open;
    std::uint32_t result = 0;  // how its files lie at the server

    static constexpr std::uint16_t open = 1, updated = 2, selectableForRestore = 0x2000, incomplete = 0x4000;
    static constexpr std::uint32_t compressed = 1, deduplicated = 2, notEnciphered = 8, des56 = 16,
                                   aes128 = 32, aes256 = 64, enciphered = des56 | aes128 | aes256;
};
// The same of one object that was sent.
std::uint32_t vssResultOf(const attrib_t& sent);
void vssGroupInitializeAttribs(attrib_t& attrib, const VssGroupInformation& information);
std::optional<VssGroupInformation> vssGroupInformationOf(const attrib_t& attrib);

// Snapshots of such a provider stay on the machine, as backups.
bool snapIsPersistentProviderType(std::uint32_t type);

}  // namespace zar
