// Notes in a disk's tables where the blocks of each extent will lie in the objects that this job sends. The
// extents come as they are sent, in order; each megablock's object begins with its first.
#pragma once

#include <optional>

#include "vm/tables/volume_control.h"

namespace zar {

class ExtentRecorder {
public:
    explicit ExtentRecorder(VolumeControl& tables) : tables_(tables) {}

    // `newMegablock`: the extent is the first of its megablock, and so of an object.
    Rc VmProcessExtent(const vmExtent& extent, bool& newMegablock);

private:
    VolumeControl& tables_;
    std::optional<Megablock> megablock_;
    std::uint64_t recorded_ = 0;  // sectors of its object
};

}  // namespace zar
