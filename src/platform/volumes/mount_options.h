// With which options something is mounted, as the table of mounts has them: what is at its path may be
// another file system by now.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

namespace zar {

struct MountedFileSystem;

std::string optionsOf(const MountedFileSystem& mount);  // "rw,nosuid,nodev"; of the mount alone

// Who serves by a program of his own what an open object lies on. He shows owners, rights and links as he
// likes. None for disks, and for what root has mounted.
std::optional<uid_t> userServing(int object);

}  // namespace zar
