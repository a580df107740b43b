// Machines of another kind of host that lie in folders here, exported or copied. A text in `outside` says
// where:
//
//     host      Folder
//     machines  /srv/machines
//
// Each folder there that holds disks, itself or further below, is a machine and has its name. "Virtual
// Machines" has its configuration, whose file name is the machine's identifier. Nothing is
// written there but by a restore.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

struct clientOptions;

struct FolderMachine {
    std::u16string name, id;
    std::u16string folder;
    std::u16string configuration;              // its file, below the folder; empty when it has none
    std::vector<std::u16string> disks;         // the files that are nobody's parent
    std::uint64_t memory = 0, processors = 0;  // megabytes; 0 when the configuration is another host's
    std::uint64_t reservation = 0, limit = 0;  // of the memory; 0: all of it
    bool isIncremental = true;                 // the host notes what changes between backups
};

// With what the folder of a machine begins until a restore has everything in it: nobody sees it.
inline constexpr std::u16string_view unfinishedMachine = u".unfinished-";

bool haveFolderMachines();  // whether there is a text
std::vector<std::u16string> machineFolders();
// By name. `unread`: why some may be missing, for want of file numbers.
std::vector<FolderMachine> readFolderMachines(Rc* unread = nullptr);
// Any folder; false when it holds no disks.
bool readFolderMachine(const std::u16string& folder, FolderMachine& machine, Rc* unread = nullptr);
std::u16string nameOfMachineIn(std::u16string_view folder);  // as people see it
// What the folder of a machine is called: as it is itself, wherever a folder can be.
std::u16string folderNameOf(std::u16string_view machine);
// Into which somebody wants restored machines: TARGETPATH, or DATASTORE where that is a path. Mostly empty.
std::u16string folderForMachines(const clientOptions& options);
// Those that are missing or can't be read, with the reason.
struct UnreadFolder {
    std::u16string folder, why;
};
std::vector<UnreadFolder> unreadMachineFolders();
// What lies in the others and may be a machine, but can't be looked into.
struct UnreadMachine {
    std::u16string folder;
    Rc why;
};
std::vector<UnreadMachine> unreadMachines();

// The configuration that our host writes for a machine which has none, or other numbers than it had. Its
// disks are named from the file's place. The machine's name is that of its folder, whatever stands there.
std::string configurationText(const FolderMachine& machine);
// Into its file; one that another host has written is left alone: rc::otherPlatform.
Rc writeConfiguration(const FolderMachine& machine);
void readConfiguration(std::string_view text, FolderMachine& machine);

}  // namespace zar
