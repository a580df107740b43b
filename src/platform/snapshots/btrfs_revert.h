// Gives btrfs subvolumes back what snapshots of them hold: the two change places, which takes a moment
// whatever there is.
#pragma once

#include <string>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/types.h"

namespace zar {

// Paths begin at the top of the file system.
struct SubvolumeRevert {
    std::string subvolume, snapshot;
    std::string spare;  // a name for the time between
};

// All of them or none; the outer ones come first. `top` is the directory of the file system's top. Where they
// are mounted, they are unmounted and mounted again; ERROR_BUSY when somebody works there. One that is
// missing is made anew. Other subvolumes in them stay as they are; ERROR_NOT_SUPPORTED when a snapshot has no
// place for one.
DWORD revertSubvolumes(const Descriptor& top, const std::vector<SubvolumeRevert>& all);

// What a killed one has left under the spare name of the first, which holds the rest: other subvolumes that
// were on their way come to their places.
DWORD endRevert(const Descriptor& top, const std::vector<SubvolumeRevert>& parts);

}  // namespace zar
