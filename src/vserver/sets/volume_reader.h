// Reads one volume of a backup set, a file, from its start to its end.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/rc.h"

namespace zar {

class QzcPvrObj {
public:
    // 112 for what is no file that can be read.
    Rc pvrMountVolume(std::u16string_view name);
    // The next read brings the first bytes again.
    Rc pvrGoToHomePosition();
    // All that is asked for; rc::finished with what was left when the volume ends before.
    Rc pvrRead(std::span<std::uint8_t> room, std::size_t& got);
    // The same without reading what nobody wants.
    Rc pvrSkip(std::uint64_t size, std::uint64_t& skipped);

private:
    FileHandle file_;
    std::vector<std::uint8_t> block_;
    std::size_t taken_ = 0;
    std::uint64_t next_ = 0;  // where the block behind this one begins
    std::uint64_t size_ = 0;
};

}  // namespace zar
