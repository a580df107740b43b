// Gives a btrfs subvolume back what a snapshot of it holds: the two change places, which takes a moment
// whatever there is.
#pragma once

#include <string>

#include "platform/files/descriptor.h"
#include "platform/types.h"

namespace zar {

// Paths begin at the top of the file system, of which `top` is the directory. `spare` is a name for the
// time between. Where the subvolume is mounted, it is unmounted and mounted again; ERROR_BUSY when somebody
// works in it. One that is missing is made anew. Subvolumes in it stay as they are; ERROR_NOT_SUPPORTED when
// the snapshot has no place for one. After a failure all is as it was.
DWORD revertSubvolume(const Descriptor& top, const std::string& subvolume, const std::string& snapshot,
                      const std::string& spare);

// What a killed one has left under the spare name: subvolumes that were on their way come to their places.
DWORD endRevert(const Descriptor& top, const std::string& subvolume, const std::string& spare);

}  // namespace zar
