// Notes in a disk's tables where the blocks of each extent will lie in the objects that this job sends. The
// extents come as they are sent, in order; each megablock's object begins with its first.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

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

// The same as a list of extents, which all lie in one object of the disk: the form of the oldest backups,
// whose restore stands. Nothing is sent like that any more.
class ExtentListRecorder {
public:
    // `extents`: how many will come.
    ExtentListRecorder(const vmVolCtlHandle& disk, std::uint32_t extents);

    // `newMegablock`: true for the first.
    Rc VmProcessExtent(const vmExtent& extent, bool& newMegablock);
    const std::u16string& path() const { return path_; }  // whole after the last one

private:
    const std::u16string path_;
    std::vector<std::uint8_t> bytes_;
    std::size_t at_ = 0;  // of the next one
};

}  // namespace zar
