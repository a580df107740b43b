// What a volume of a backup set lies on: a file, or a tape with standard labels.
//
//     "VOL1", "HDR1", "HDR2", perhaps "UHL1": 80 bytes each in EBCDIC, a block for each
//     mark
//     the data, in blocks of any length
//     mark
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "base/codes.h"

namespace zar {

struct pvrOpenRequest {
    std::u16string name;
    bool isTape = false;
    std::size_t tapeBlockSize = 0;  // 0: 256 KiB
    std::size_t buffers = 0;        // 0: 3
};

class QzcPvrDeviceObj {
public:
    virtual ~QzcPvrDeviceObj() = default;

    // Then, and after each way home, the first data comes.
    virtual Rc devOpen(const pvrOpenRequest& request) = 0;
    virtual Rc devGoToHomePosition() = 0;
    // Some of the data; rc::finished at its end. Of a tape whole blocks, which must have room.
    virtual Rc devRead(std::span<std::uint8_t> room, std::size_t& got) = 0;
    // Passes over as much as it can without reading, and at most this.
    virtual std::uint64_t devSkip(std::uint64_t) { return 0; }
    virtual std::size_t blockSize() const = 0;
};

// Of this kind, and not open yet.
std::unique_ptr<QzcPvrDeviceObj> new_PvrDevice(bool isTape);

// Whether a file holds a labelled tape.
bool isLabelledTape(const std::u16string& name);

}  // namespace zar
