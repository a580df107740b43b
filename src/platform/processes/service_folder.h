// Where a service of this user has its pipes, and keeps what it must know after it was restarted:
// /run/zarjournal-USER. Nobody else can write there, so nobody poses as the service. It is gone when the
// machine starts anew.
#pragma once

#include <string>
#include <string_view>

namespace zar {

// Empty when there is none and none can be made.
std::string serviceFolder();

// The same for what all programs of this user share while they run, whatever machine directory each has:
// /dev/shm/zar-NUMBER, which lies in memory.
std::string memoryFolder();

// A folder of this user's own where others may make some, too, and may have taken the name: root takes it
// back. Empty when that is not possible.
std::string ownFolderAmongOthers(const std::string& folder);

// Where zarmount shows the disks of backups: /run/zarmount for root, whose targets other users may open when
// they are given to them.
std::string targetsFolder();
inline constexpr char targetsOfRoot[] = "/run/zarmount";

// A file in the first that goes by this name, which may hold anything.
std::string serviceFile(std::u16string_view name);

}  // namespace zar
