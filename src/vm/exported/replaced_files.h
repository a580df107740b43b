// What of a machine's folder goes when the machine comes back from a backup: only what that backup brings.
// Disks that were added later, notes and media are in no backup, and stay.
#pragma once

#include <vector>

#include "base/rc.h"
#include "vm/described/folder_machines.h"
#include "vm/described/new_folder.h"
#include "vm/exported/description.h"

namespace zar {

// Whether a machine that is there is the one that the backup tells of.
bool isMachineOf(const FolderMachine& present, const MachineDescription& backup);

// rc::anotherMachine, which is told, when another of `all` stands on such a file, or when a file is in the
// way that has to stay. Older backups bring no file with the machine's state: the one that is there stays.
Rc findReplacedFiles(const FolderMachine& present, const std::vector<FolderMachine>& all,
                     const MachineDescription& backup, bool bringsState, FilesBelow& replaced);

}  // namespace zar
