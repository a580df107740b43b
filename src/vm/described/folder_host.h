// The host of machines in folders, as the management service shows it: "root\virtualization\v2". Each machine
// has a computer system, its settings, and those of its devices; after a backup also a recovery snapshot,
// which is the note of that backup.
//
// The machines are those that are there when the namespace is opened. They never run here.
#pragma once

#include <string_view>

#include "platform/management/management.h"

namespace zar {

inline constexpr std::u16string_view hostNamespace = u"root\\virtualization\\v2";
inline constexpr std::u16string_view recoveryType = u"Microsoft:Hyper-V:Snapshot:Recovery";
inline constexpr std::u16string_view virtualDiskType = u"Microsoft:Hyper-V:Virtual Hard Disk";
inline constexpr std::u16string_view physicalDiskType = u"Microsoft:Hyper-V:Physical Disk Drive";

// Offers the namespace as long as a text describes such a host.
void offerFolderHost(ManagementServices& services);

// The services of this computer.
class OwnManagement : public ManagementServices {
public:
    OwnManagement() { offerFolderHost(*this); }
};

}  // namespace zar
