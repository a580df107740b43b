// With which options something is mounted, as the table of mounts has them: what is at its path may be
// another file system by now.
#pragma once

#include <string>

namespace zar {

struct MountedFileSystem;

std::string optionsOf(const MountedFileSystem& mount);  // "rw,nosuid,nodev"; of the mount alone

}  // namespace zar
