// Directories for what a backup or restore needs on this machine for a while. Each process has its
// own below one root, STAGINGDIRECTORY or the directory for temporary files; what dead processes
// have left there is removed.
//
//     std::u16string directory;
//     rc = baGetStagingDirectory(u"changes", StagingOf::process, CleanUp::yes, directory);
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

// Ends with a backslash.
std::u16string baGetStagingRoot();

enum class StagingOf : bool { all, process };
enum class CleanUp : bool { no, yes };

// Made with all that is missing above it. rc::pathTooLong for a path of more than 1,279 characters,
// rc::notUsable for one that names no place here.
Rc baGetStagingDirectory(std::u16string_view subPath, StagingOf whose, CleanUp before,
                         std::u16string& directory);

// Removes one that this process needs no more.
Rc baReleaseStagingDirectory(const std::u16string& directory);

// Removes the directories of processes that no longer run, but none in which something is mounted.
Rc baCleanupStagingDirectory();

// Who mounts things in staging directories dismounts here what dead processes have left. A
// failure keeps the directory.
struct StagingCleanUps {
    std::vector<std::function<Rc(std::u16string_view directory)>> dismount;
};

}  // namespace zar
