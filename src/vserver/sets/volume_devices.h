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
#include "base/files/files.h"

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

class QzcPvrFileObj final : public QzcPvrDeviceObj {
public:
    Rc devOpen(const pvrOpenRequest& request) override;
    Rc devGoToHomePosition() override;
    Rc devRead(std::span<std::uint8_t> room, std::size_t& got) override;
    std::uint64_t devSkip(std::uint64_t size) override;
    // Many verbs are small, and the system reads ahead by itself.
    std::size_t blockSize() const override { return 256 * 1024; }

private:
    FileHandle file_;
    std::uint64_t next_ = 0, size_ = 0;
};

class QzcPvrTapeObj final : public QzcPvrDeviceObj {
public:
    // rc::noTape without a tape, rc::wrongLabel for other labels.
    Rc devOpen(const pvrOpenRequest& request) override;
    Rc devGoToHomePosition() override;
    Rc devRead(std::span<std::uint8_t> room, std::size_t& got) override;
    std::size_t blockSize() const override { return blockSize_; }

private:
    Rc pvrDeviceReadLabelBlocks();
    Rc readLabel(std::string& label);

    FileHandle tape_;
    std::size_t blockSize_ = 0;
};

// Whether a file holds a labelled tape.
bool isLabelledTape(const std::u16string& name);

// What an error of a tape drive means: rc::finished at a mark, rc::noTape and more.
Rc DecodeDwRc(std::uint32_t windowsError);

}  // namespace zar
