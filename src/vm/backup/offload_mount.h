// Volumes of a virtual machine that another product's tool, vcbMounter, mounts on this computer. The tool is
// long withdrawn: this is for sites that still have it, with the test flag VMBACKUSEVCB.
//
//     VMBACKDIR\filelevel\web\letters\C      one folder for each volume
//     VMBACKDIR\fullvm\web\BACKUP_CURRENT    a whole machine, with a text about it: "catalog"
#pragma once

#include <string>
#include <vector>

#include "base/rc.h"
#include "settings/option_values.h"
#include "vm/machine/machine_entry.h"

namespace zar {

struct clientOptions;

struct vmFSEntry {
    std::u16string fsName, fsAccess, fsKrvFS;  // "C", where it is mounted, "\\web\c$"
};
// An extra of the machine's entry.
struct MountedVolumes {
    std::vector<vmFSEntry> vmFSListP;
    std::vector<std::u16string> vmDomainList;
};

// What the tool ended with; rc::otherPlatform for what it is not for.
Rc vmStartOffloadMount(const clientOptions& options, vmEntry& entry, VmBackupType type);
Rc vmEndOffloadMount(const clientOptions& options, const vmEntry& entry);

// Finds the volumes that are mounted.
Rc vmGetVMAllLocal(vmEntry& entry);
// rc::invalidFileSystem for a volume that is not.
Rc vmGetVmFsAccess(const vmEntry& entry, std::u16string_view fsName, std::u16string& access);

// What is known of a machine that was exported whole.
std::u16string vmGetVmDetailInfo(const vmEntry& entry);

}  // namespace zar
