// One file in the VHDX format, a whole disk or what differs from another one. It answers for its own
// data; what a parent has is read through a chain (disk_chain.h).
//
// The file's structure is described in format.h. What its log holds is taken as written. One thread at a
// time.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "disks/vhdx/format.h"
#include "disks/vhdx/log.h"
#include "disks/vhdx/placed_file.h"

namespace zar {

struct VhdxItem {  // of the disk's user
    VhdxGuid id;
    std::vector<std::uint8_t> data;
    bool unreadable = false;
};

struct VhdxFacts {
    std::uint64_t virtualSize = 0;
    std::uint32_t blockSize = 0;
    std::uint32_t logicalSectorSize = 0, physicalSectorSize = 0;
    bool keepsBlocks = false;  // a fixed disk: all its blocks are there
    VhdxGuid page83;           // the disk's identity
    VhdxGuid data;             // changes with the disk's data: children name it

    bool hasParent = false;
    std::vector<std::pair<std::u16string, std::u16string>> parent;  // what the file knows of it
    std::vector<VhdxItem> items;

    std::uint64_t logAt = 0, blockTableAt = 0, metadataAt = 0;
    std::uint32_t logLength = 0, blockTableLength = 0, metadataLength = 0;

    std::uint32_t blocksInChunk() const {
        return static_cast<std::uint32_t>((std::uint64_t{logicalSectorSize} << 23) / blockSize);
    }
    std::uint64_t blocks() const { return (virtualSize + blockSize - 1) / blockSize; }
};

struct NewVhdx {
    std::uint64_t size = 0;
    std::uint32_t blockSize = 32 << 20;
    std::uint32_t logicalSectorSize = 512, physicalSectorSize = 4096;
    bool fixed = false;
    VhdxGuid page83;  // zero: a new one
    // Of a disk that only holds what differs.
    std::vector<std::pair<std::u16string, std::u16string>> parent;
};

class VhdxFile {
public:
    enum class Use { read, write };
    // rc::ioFailure for a damaged file or one of another format.
    Rc open(std::u16string_view path, Use use = Use::read);
    static Rc create(std::u16string_view path, const NewVhdx& disk);

    const VhdxFacts& facts() const { return facts_; }
    const std::u16string& path() const { return path_; }
    std::uint64_t fileSize() const;

    // Whose data a range of the disk has, from an offset on.
    enum class Source { file, zeros, parent };
    struct Piece {
        std::uint64_t length = 0;
        Source source = Source::zeros;
        std::uint64_t fileOffset = 0;  // of data in this file
        vhdx::Block block = vhdx::Block::missing;
    };
    // The first one at `offset`, no longer than `most`, within one block.
    Rc pieceAt(std::uint64_t offset, std::uint64_t most, Piece& piece);

    // The state and place of a block.
    Rc blockAt(std::uint64_t block, vhdx::Block& state, std::uint64_t& fileOffset);

    // Of a partial block: a bit for each of its sectors that is in this file, the lowest first. Good until
    // the next call.
    Rc sectorsOf(std::uint64_t block, ByteView& bits);

    Rc readFile(std::uint64_t fileOffset, std::span<std::uint8_t> room) const;

    // Whole sectors of the disk.
    Rc write(std::uint64_t offset, std::span<const std::uint8_t> bytes);
    Rc setItem(const VhdxGuid& id, std::span<const std::uint8_t> data);  // of the disk's user
    Rc setParent(std::vector<std::pair<std::u16string, std::u16string>> keys);
    Rc sync() { return file_.sync(); }
    Rc close();

    HANDLE handle() const { return file_.handle(); }

private:
    Rc readHeader();
    Rc readRegions();
    Rc readMetadata();
    Rc readItem(const VhdxGuid& id, std::uint32_t offset, std::uint32_t length, std::uint32_t flags,
                std::uint32_t& found);
    Rc readParent(ByteView locator);
    Rc checkFacts() const;

    std::uint64_t indexOfBlock(std::uint64_t block) const { return block + block / blocksInChunk_; }
    std::uint64_t indexOfBitmap(std::uint64_t chunk) const {
        return chunk * (std::uint64_t{blocksInChunk_} + 1) + blocksInChunk_;
    }
    Rc tableEntry(std::uint64_t index, std::uint64_t*& entry);
    Rc setTableEntry(std::uint64_t index, std::uint64_t value);

    struct Bitmap {  // the sectors of one block that are in this file
        std::optional<std::uint64_t> block;
        std::uint64_t at = 0;  // in the file
        std::vector<std::uint8_t> bits;
        bool has(std::uint64_t sector) const { return bits[sector / 8] >> sector % 8 & 1; }
    };
    Rc readBitmap(std::uint64_t block);
    Rc setBits(std::uint64_t block, std::uint64_t first, std::uint64_t count);

    Rc writeItem(const VhdxGuid& id, std::uint32_t flags, std::span<const std::uint8_t> data);
    Rc writeHeader();
    Rc beginChange();
    Rc addRoom(std::uint64_t size, std::uint64_t& at);
    Rc writeToBlock(std::uint64_t block, std::uint64_t inside, std::span<const std::uint8_t> bytes);

    std::u16string path_;
    PlacedFile file_;
    VhdxLog log_;
    VhdxFacts facts_;
    std::uint32_t blocksInChunk_ = 1;
    std::uint64_t headerNumber_ = 0;
    std::size_t currentHeader_ = 0;
    bool changed_ = false;
    std::vector<std::vector<std::uint64_t>> table_;  // its pages, as they are needed
    Bitmap bitmap_;
};

}  // namespace zar
