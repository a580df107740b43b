#include "disks/vhdx/vhdx_file.h"

#include <algorithm>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/text/utf16_bytes.h"
#include "base/trace/trace.h"

namespace zar {
namespace {

using vhdx::Block;

constexpr std::uint64_t pageEntries = 32768;
constexpr std::uint64_t mostMetadata = 64 * vhdx::megabyte;  // hosts keep some hundred bytes
constexpr std::uint64_t placeMask = ~(vhdx::megabyte - 1);

bool isSound(std::vector<std::uint8_t>& table) {  // by the checksum at 4
    if (table.size() < 8) return false;
    ByteReader reader(table, ByteOrder::little);
    reader.skip(4);
    const std::uint32_t checksum = reader.u32();
    std::fill_n(table.begin() + 4, 4, std::uint8_t{0});
    return ~crc32c(table, ~0u) == checksum;
}

bool beginsWith(ByteView bytes, std::string_view text) {
    return bytes.size() >= text.size() && std::equal(text.begin(), text.end(), bytes.begin());
}

std::u16string textOf(ByteView bytes) {
    ByteReader reader(bytes, ByteOrder::little);
    const std::u16string text = takeUtf16(reader, bytes.size() / 2);
    return text.substr(0, text.find(u'\0'));
}

}  // namespace

Rc VhdxFile::open(std::u16string_view path, Use use) {
    path_ = path;
    const bool toWrite = use == Use::write;
    if (const Rc rc = file_.open(path, toWrite ? PlacedFile::Use::write : PlacedFile::Use::read); rc.failed())
        return rc;
    if (!beginsWith(file_.part(0, 8), "vhdxfile")) return rc::ioFailure;
    Rc rc = readHeader();
    if (rc.ok() && toWrite && !log_.empty()) {
        rc = log_.takeIn(file_);
        if (rc.ok()) rc = writeHeader();  // says that the log is empty
        log_ = {};
    }
    if (rc.ok()) rc = readRegions();
    if (rc.ok()) rc = readMetadata();
    if (rc.ok()) rc = checkFacts();
    if (rc.failed()) {
        ZAR_TRACE(TR_HYPERV_GEN, "%s can't be read as a virtual disk, rc = %d\n", path, rc);
        return rc;
    }
    blocksInChunk_ = facts_.blocksInChunk();
    return {};
}

std::uint64_t VhdxFile::fileSize() const {
    return std::max(file_.size(), log_.fileSize());
}

Rc VhdxFile::readHeader() {
    VhdxGuid log;
    int sound = 0;
    for (std::size_t i = 0; i < std::size(vhdx::headerPlaces); ++i) {
        std::vector<std::uint8_t> header = file_.part(vhdx::headerPlaces[i], vhdx::headerSize);
        if (!beginsWith(header, "head") || !isSound(header)) continue;
        ByteReader reader(header, ByteOrder::little);
        reader.skip(8);
        const std::uint64_t number = reader.u64();
        reader.skip(16);
        const VhdxGuid data = VhdxGuid::read(reader), logId = VhdxGuid::read(reader);
        const std::uint16_t logVersion = reader.u16(), version = reader.u16();
        if (version != 1 || (logVersion != 0 && !logId.isZero())) continue;
        if (sound++ && number <= headerNumber_) {
            if (number == headerNumber_) return rc::ioFailure;  // nobody knows which one counts
            continue;
        }
        headerNumber_ = number;
        currentHeader_ = i;
        facts_.data = data;
        log = logId;
        facts_.logLength = reader.u32();
        facts_.logAt = reader.u64();
    }
    if (!sound) return rc::ioFailure;
    return log.isZero() ? Rc() : log_.read(file_, facts_.logAt, facts_.logLength, log);
}

Rc VhdxFile::readRegions() {
    for (const std::uint64_t place : vhdx::regionPlaces) {
        std::vector<std::uint8_t> table(vhdx::tableSize);
        if (readFile(place, table).failed() || !beginsWith(table, "regi") || !isSound(table)) continue;
        ByteReader reader(table, ByteOrder::little);
        reader.skip(8);
        const std::uint32_t count = reader.u32();
        reader.skip(4);
        if (count > vhdx::mostEntries) continue;
        for (std::uint32_t i = 0; i < count; ++i) {
            const VhdxGuid id = VhdxGuid::read(reader);
            const std::uint64_t at = reader.u64();
            const std::uint32_t length = reader.u32();
            const bool isRequired = reader.u32() & 1;
            const bool isTable = id == vhdx::blockTable, isMetadata = id == vhdx::metadata;
            if (!isTable && !isMetadata && !isRequired) continue;
            if ((!isTable && !isMetadata) || at < vhdx::megabyte || at > fileSize() ||
                length > fileSize() - at)
                return rc::ioFailure;
            (isTable ? facts_.blockTableAt : facts_.metadataAt) = at;
            (isTable ? facts_.blockTableLength : facts_.metadataLength) = length;
        }
        return facts_.blockTableAt && facts_.metadataAt ? rc::success : rc::ioFailure;
    }
    return rc::ioFailure;
}

Rc VhdxFile::readMetadata() {
    if (facts_.metadataLength < vhdx::tableSize) return rc::ioFailure;
    std::vector<std::uint8_t> table(vhdx::tableSize);
    if (readFile(facts_.metadataAt, table).failed() || !beginsWith(table, "metadata")) return rc::ioFailure;
    ByteReader reader(table, ByteOrder::little);
    reader.moveTo(10);
    const std::uint16_t count = reader.u16();
    if (count > vhdx::mostEntries) return rc::ioFailure;
    reader.moveTo(32);
    std::uint32_t found = 0;
    std::uint64_t all = 0;  // items that lie over each other could be gigabytes
    for (std::uint16_t i = 0; i < count; ++i) {
        const VhdxGuid id = VhdxGuid::read(reader);
        const std::uint32_t offset = reader.u32(), length = reader.u32(), flags = reader.u32();
        reader.skip(4);
        all += length;
        if (all > mostMetadata) return rc::ioFailure;
        if (const Rc rc = readItem(id, offset, length, flags, found); rc.failed()) return rc;
    }
    constexpr std::uint32_t needed = 0x1F;
    return (found & needed) == needed ? rc::success : rc::ioFailure;
}

Rc VhdxFile::readItem(const VhdxGuid& id, std::uint32_t offset, std::uint32_t length, std::uint32_t flags,
                      std::uint32_t& found) {
    const bool isUsers = flags & vhdx::isUsers;
    bool isReadable = offset <= facts_.metadataLength && length <= facts_.metadataLength - offset &&
                      length <= vhdx::megabyte;
    std::vector<std::uint8_t> data(isReadable ? length : 0);
    isReadable = isReadable && readFile(facts_.metadataAt + offset, data).ok();
    if (!isReadable && (flags & vhdx::isRequired)) return rc::ioFailure;
    if (isUsers) {
        facts_.items.push_back({id, std::move(data), !isReadable});
        return {};
    }
    ByteReader value(data, ByteOrder::little);
    if (id == vhdx::fileParameters) {
        facts_.blockSize = value.u32();
        const std::uint32_t kind = value.u32();
        facts_.keepsBlocks = kind & vhdx::keepsBlocks;
        facts_.hasParent = facts_.hasParent || (kind & vhdx::hasParent);
        found |= 1;
    } else if (id == vhdx::virtualDiskSize) {
        facts_.virtualSize = value.u64();
        found |= 2;
    } else if (id == vhdx::page83Data) {
        facts_.page83 = VhdxGuid::read(value);
        found |= 4;
    } else if (id == vhdx::logicalSectorSize) {
        facts_.logicalSectorSize = value.u32();
        found |= 8;
    } else if (id == vhdx::physicalSectorSize) {
        facts_.physicalSectorSize = value.u32();
        found |= 16;
    } else if (id == vhdx::parentLocator) {
        facts_.hasParent = true;
        return readParent(data);
    } else if (flags & vhdx::isRequired) {
        return rc::ioFailure;
    }
    return value.ok() ? rc::success : rc::ioFailure;
}

// Its type, and at 18 the number of its keys and values. They follow from 20 on: offsets of both, 32 bits
// each, and their lengths, 16 bits each.
Rc VhdxFile::readParent(ByteView locator) {
    ByteReader reader(locator, ByteOrder::little);
    if (VhdxGuid::read(reader) != vhdx::parentIsVhdx) return rc::ioFailure;
    reader.skip(2);
    const std::uint16_t count = reader.u16();
    for (std::uint16_t i = 0; i < count; ++i) {
        const std::uint32_t key = reader.u32(), value = reader.u32();
        const std::uint16_t keyLength = reader.u16(), valueLength = reader.u16();
        const ByteView keyText = reader.part(key, keyLength), valueText = reader.part(value, valueLength);
        if (!reader.ok()) return rc::ioFailure;
        facts_.parent.emplace_back(textOf(keyText), textOf(valueText));
    }
    return {};
}

Rc VhdxFile::checkFacts() const {
    const VhdxFacts& f = facts_;
    const auto isSector = [](std::uint32_t size) { return size == 512 || size == 4096; };
    if (!isSector(f.logicalSectorSize) || !isSector(f.physicalSectorSize) ||
        f.blockSize < vhdx::smallestBlock || f.blockSize > vhdx::largestBlock ||
        (f.blockSize & (f.blockSize - 1)) || f.virtualSize == 0 || f.virtualSize > vhdx::largestDisk ||
        f.virtualSize % f.logicalSectorSize)
        return rc::ioFailure;
    const std::uint64_t inChunk = f.blocksInChunk(), blocks = f.blocks();
    const std::uint64_t entries =
        f.hasParent ? (blocks + inChunk - 1) / inChunk * (inChunk + 1) : blocks + (blocks - 1) / inChunk;
    return entries * 8 <= f.blockTableLength ? rc::success : rc::ioFailure;
}

// --- Where the data is ---

Rc VhdxFile::tableEntry(std::uint64_t index, std::uint64_t*& entry) {
    const std::uint64_t page = index / pageEntries, first = page * pageEntries;
    if (table_.size() <= page) table_.resize(page + 1);
    std::vector<std::uint64_t>& entries = table_[page];
    if (entries.empty()) {
        const std::uint64_t count = std::min(pageEntries, facts_.blockTableLength / 8 - first);
        std::vector<std::uint8_t> bytes(count * 8);
        if (const Rc rc = readFile(facts_.blockTableAt + first * 8, bytes); rc.failed()) return rc;
        ByteReader reader(bytes, ByteOrder::little);
        entries.resize(count);
        for (std::uint64_t& value : entries) value = reader.u64();
    }
    entry = &entries[index - first];
    return {};
}

Rc VhdxFile::blockAt(std::uint64_t block, Block& state, std::uint64_t& fileOffset) {
    std::uint64_t* entry = nullptr;
    if (const Rc rc = tableEntry(indexOfBlock(block), entry); rc.failed()) return rc;
    state = static_cast<Block>(*entry & 7);
    fileOffset = *entry & placeMask;
    switch (state) {
        case Block::missing:
        case Block::undefined:
        case Block::zero:
        case Block::unmapped:
            return {};
        case Block::partial:
            if (!facts_.hasParent) return rc::ioFailure;
            [[fallthrough]];
        case Block::full: {
            // The last block may end with the disk.
            const std::uint64_t length =
                std::min<std::uint64_t>(facts_.blockSize, facts_.virtualSize - block * facts_.blockSize);
            const bool isThere = fileOffset && fileOffset <= fileSize() && length <= fileSize() - fileOffset;
            return isThere ? rc::success : rc::ioFailure;
        }
    }
    return rc::ioFailure;
}

Rc VhdxFile::readBitmap(std::uint64_t block) {
    if (bitmap_.block == block) return {};
    std::uint64_t* entry = nullptr;
    if (const Rc rc = tableEntry(indexOfBitmap(block / blocksInChunk_), entry); rc.failed()) return rc;
    const std::uint64_t at = *entry & placeMask;
    if (static_cast<Block>(*entry & 7) != Block::full || !at || at + vhdx::megabyte > fileSize())
        return rc::ioFailure;
    const std::size_t size = facts_.blockSize / facts_.logicalSectorSize / 8;
    bitmap_ = {{}, at + block % blocksInChunk_ * size, std::vector<std::uint8_t>(size)};
    if (const Rc rc = readFile(bitmap_.at, bitmap_.bits); rc.failed()) return rc;
    bitmap_.block = block;
    return {};
}

Rc VhdxFile::sectorsOf(std::uint64_t block, ByteView& bits) {
    const Rc rc = readBitmap(block);
    bits = bitmap_.bits;
    return rc;
}

Rc VhdxFile::pieceAt(std::uint64_t offset, std::uint64_t most, Piece& piece) {
    if (offset >= facts_.virtualSize) return rc::invalidParameter;
    const std::uint64_t block = offset / facts_.blockSize, inside = offset % facts_.blockSize;
    std::uint64_t place = 0;
    if (const Rc rc = blockAt(block, piece.block, place); rc.failed()) return rc;
    piece.length = std::min({most, facts_.blockSize - inside, facts_.virtualSize - offset});
    piece.fileOffset = 0;
    piece.source = Source::zeros;
    if (piece.block == Block::full) piece.source = Source::file;
    if (piece.block == Block::missing && facts_.hasParent) piece.source = Source::parent;
    if (piece.block == Block::partial) {
        if (const Rc rc = readBitmap(block); rc.failed()) return rc;
        const std::uint64_t size = facts_.logicalSectorSize, end = inside + piece.length;
        std::uint64_t sector = inside / size;
        const bool isHere = bitmap_.has(sector);
        do ++sector;
        while (sector * size < end && bitmap_.has(sector) == isHere);
        piece.length = std::min(end, sector * size) - inside;
        piece.source = isHere ? Source::file : Source::parent;
    }
    if (piece.source == Source::file) piece.fileOffset = place + inside;
    return {};
}

Rc VhdxFile::readFile(std::uint64_t fileOffset, std::span<std::uint8_t> room) const {
    if (log_.empty()) return file_.read(fileOffset, room);
    // The log may have made the file longer.
    const std::uint64_t size = file_.size();
    const std::size_t there =
        fileOffset >= size ? 0 : std::min<std::uint64_t>(room.size(), size - fileOffset);
    if (fileOffset + room.size() > fileSize()) return rc::readFailed;
    if (const Rc rc = file_.read(fileOffset, room.first(there)); rc.failed()) return rc;
    std::ranges::fill(room.subspan(there), std::uint8_t{0});
    return log_.apply(file_, fileOffset, room);
}

}  // namespace zar
