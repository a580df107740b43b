// A virtual machine on the list of a run: what the host tells of it, and what becomes of it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/extras.h"
#include "base/rc.h"
#include "settings/option_values.h"
#include "vm/model/machine_records.h"

namespace zar {

struct clientOptions;

enum class GuestFamily : std::uint8_t { unknown = 0, windows = 1, linuxOnes = 2 };

struct vmEntry {
    vmEntry();

    viEntry vi;

    std::u16string krvNodeName;  // under which the machine's own files are kept
    std::u16string displayName;  // in place of the machine's name, when it is shown
    VmBackupType vmBackupType = VmBackupType::fullVm;
    Rc vmFinalRC{-1};
    Rc vmFinalRCInternal;  // why it can't be backed up
    bool selected = false;
    std::u16string selectedDomainKey;  // by which word: "vmfolder=web"

    // Folders for what a run keeps of it.
    std::u16string vmMountpointDirString, vmMountpointDirStringfilelevel, vmMountpointDirStringFullVm,
        vmMountpointDirStringFullVmBase;

    // What one kind of run alone knows of it.
    Extras extras;

    VmDisks& disks();
};
using VmList = std::vector<std::unique_ptr<vmEntry>>;

std::u16string vmGetVMEntryName(const vmEntry& entry);

// Below VMBACKDIR. What people call a machine is made a file name first.
void vmSetMountPaths(vmEntry& entry, std::u16string_view base, std::u16string_view name);

GuestFamily vmGetGuestOsFamily(const viEntry& machine);
// "Microsoft Windows Server 2012 (64-bit)"; 0 without a year.
int vmGetGuestYear(const viEntry& machine);
inline GuestFamily vmGetGuestOsFamily(const vmEntry& entry) {
    return vmGetGuestOsFamily(entry.vi);
}

// Under which name the files of a machine lie at the server, beside those of this computer: by what its host
// says that it is. A guest may call itself as it likes, also as this computer or as another machine.
//
//     \\web-4dea22b3-1d43-4f65-9c5a-0d0b8f2c7a11\c$
std::u16string nodeOfGuest(const viEntry& machine);
bool isNodeOfGuest(std::u16string_view node);

}  // namespace zar
