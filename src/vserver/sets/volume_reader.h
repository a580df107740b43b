// Reads one volume of a backup set, a file or a tape, from its start to its end.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/rc.h"
#include "vserver/sets/volume_devices.h"

namespace zar {

class QzcPvrObj {
public:
    // 112 for what is no file that can be read.
    Rc pvrMountVolume(const pvrOpenRequest& request);
    // The next read brings the first bytes again.
    Rc pvrGoToHomePosition();
    // All that is asked for; rc::finished with what was left when the volume ends before.
    Rc pvrRead(std::span<std::uint8_t> room, std::size_t& got);
    // The same without reading what nobody wants.
    Rc pvrSkip(std::uint64_t size, std::uint64_t& skipped);

private:
    Rc nextBlock();

    std::unique_ptr<QzcPvrDeviceObj> device_;
    std::vector<std::uint8_t> block_;
    std::size_t taken_ = 0;
};

}  // namespace zar
