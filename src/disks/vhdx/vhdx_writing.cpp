// How VHDX files are made and changed. What refers to data is written after it, so a program that ends in
// between leaves nothing worse than room without use.
#include <algorithm>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/text/utf16_bytes.h"
#include "disks/vhdx/vhdx_file.h"
#include "platform/files/files.h"

namespace zar {
namespace {

using vhdx::Block;
using Bytes = std::vector<std::uint8_t>;

// A new file has the log, the metadata and the block table at one, two and three megabytes. The
// table comes last because its length grows with the disk, and the blocks follow it.
constexpr std::uint32_t logLength = vhdx::megabyte, metadataLength = vhdx::megabyte;
constexpr std::uint64_t logAt = vhdx::megabyte, metadataAt = 2 * vhdx::megabyte, tableAt = 3 * vhdx::megabyte;

// Rounds up: one byte becomes a megabyte, while zero and whole megabytes stay as they are.
std::uint64_t wholeMegabytes(std::uint64_t size) {
    return (size + vhdx::megabyte - 1) / vhdx::megabyte * vhdx::megabyte;
}

// The sum covers the whole table, so this must come after everything else is filled in.
void setChecksum(Bytes& table) {  // at 4, where zeros are
    ByteWriter writer(table, ByteOrder::little);
    writer.moveTo(4);
    writer.u32(~crc32c(table, ~0u));
}

// Lowest byte first: 512 in four bytes is 00 02 00 00. Higher bytes that do not fit are dropped.
Bytes numberOf(std::uint64_t value, std::size_t size) {
    Bytes bytes(size);
    for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(value >> 8 * i);
    return bytes;
}

// A head of 20 bytes, a row of 12 for each pair, then the texts in UTF-16, with places counted
// from the locator's start. For one pair with a key of three units and a value of two, the key is
// at 32, the value at 38, and the locator ends at 42.
Bytes parentLocator(const std::vector<std::pair<std::u16string, std::u16string>>& parent) {
    Bytes locator(20 + 12 * parent.size());
    std::uint32_t end = static_cast<std::uint32_t>(locator.size());
    for (const auto& [key, value] : parent) locator.resize(locator.size() + 2 * (key.size() + value.size()));
    // One writer fills the rows while the other fills the texts behind them. Both look into the
    // same buffer, so they are made only after its last change of size.
    ByteWriter head(locator, ByteOrder::little), texts(locator, ByteOrder::little);
    vhdx::parentIsVhdx.write(head);
    head.u16(0);
    head.u16(static_cast<std::uint16_t>(parent.size()));
    texts.moveTo(end);
    for (const auto& [key, value] : parent) {
        // Rows give sizes in bytes and in 16 bits, so a key or value may have at most 32767 units.
        const auto keySize = static_cast<std::uint16_t>(2 * key.size());
        const auto valueSize = static_cast<std::uint16_t>(2 * value.size());
        head.u32(end);
        head.u32(end + keySize);
        head.u16(keySize);
        head.u16(valueSize);
        putUtf16(texts, key);
        putUtf16(texts, value);
        end += keySize + valueSize;
    }
    return locator;
}

// The metadata region's table and items.
class MetadataWriter {
public:
    // The table has its full size from the start, so items can be appended behind it and keep
    // their places when rows are added.
    MetadataWriter() : bytes_(vhdx::tableSize) {
        constexpr std::string_view mark = "metadata";
        std::ranges::copy(mark, bytes_.begin());
    }
    void add(const VhdxGuid& id, std::uint32_t flags, const Bytes& data) {
        ByteWriter writer(bytes_, ByteOrder::little);
        writer.moveTo(10);
        writer.u16(++count_);
        // The count is already raised, so the first row lands at 32, right behind the table's
        // head.
        writer.moveTo(std::size_t{32} * count_);
        id.write(writer);
        // The present end is where the data will be, so this must be read before the data is
        // appended.
        writer.u32(static_cast<std::uint32_t>(bytes_.size()));
        writer.u32(static_cast<std::uint32_t>(data.size()));
        writer.u32(flags);
        bytes_.insert(bytes_.end(), data.begin(), data.end());
    }
    const Bytes& bytes() const { return bytes_; }

private:
    Bytes bytes_;
    std::uint16_t count_ = 0;
};

// The flag for a parent and the locator item both depend on disk.parent, so they agree. A disk
// without a page 83 identifier gets a new one.
Bytes metadataOf(const NewVhdx& disk) {
    Bytes parameters = numberOf(disk.blockSize, 4), page83(16);
    const Bytes flags =
        numberOf((disk.fixed ? vhdx::keepsBlocks : 0) | (disk.parent.empty() ? 0 : vhdx::hasParent), 4);
    parameters.insert(parameters.end(), flags.begin(), flags.end());
    ByteWriter identity(page83, ByteOrder::little);
    (disk.page83.isZero() ? VhdxGuid::make() : disk.page83).write(identity);

    constexpr std::uint32_t ofDisk = vhdx::isOfDisk | vhdx::isRequired;
    MetadataWriter items;
    items.add(vhdx::fileParameters, vhdx::isRequired, parameters);
    items.add(vhdx::virtualDiskSize, ofDisk, numberOf(disk.size, 8));
    items.add(vhdx::page83Data, ofDisk, page83);
    items.add(vhdx::logicalSectorSize, ofDisk, numberOf(disk.logicalSectorSize, 4));
    items.add(vhdx::physicalSectorSize, ofDisk, numberOf(disk.physicalSectorSize, 4));
    if (!disk.parent.empty()) items.add(vhdx::parentLocator, vhdx::isRequired, parentLocator(disk.parent));
    return items.bytes();
}

Bytes regionTable(std::uint32_t tableLength) {
    Bytes table(vhdx::tableSize);
    ByteWriter writer(table, ByteOrder::little);
    writer.u32(vhdx::signature("regi"));
    writer.u32(0);
    writer.u32(2);
    writer.u32(0);
    // The rows follow one another through the shared writer, and their number must match the 2
    // written above. The last field marks a region that a reader must know to open the file.
    const auto add = [&](const VhdxGuid& id, std::uint64_t at, std::uint32_t length) {
        id.write(writer);
        writer.u64(at);
        writer.u32(length);
        writer.u32(1);
    };
    add(vhdx::blockTable, tableAt, tableLength);
    add(vhdx::metadata, metadataAt, metadataLength);
    setChecksum(table);
    return table;
}

}  // namespace

Rc VhdxFile::create(std::u16string_view path, const NewVhdx& disk) {
    VhdxFile made;
    VhdxFacts& facts = made.facts_;
    facts.virtualSize = disk.size;
    facts.blockSize = disk.blockSize;
    facts.logicalSectorSize = disk.logicalSectorSize;
    facts.physicalSectorSize = disk.physicalSectorSize;
    facts.hasParent = !disk.parent.empty();
    // The true length follows from the number of blocks, which is counted only after the sizes
    // have passed the check. Until then the field holds the largest value.
    facts.blockTableLength = UINT32_MAX;
    // The facts come from the caller and not from a file, so whatever is wrong with them is a
    // wrong parameter. No file has been made yet.
    if (const Rc rc = made.checkFacts(); rc.failed()) return rc::invalidParameter;
    made.blocksInChunk_ = facts.blocksInChunk();
    // Besides its blocks, each chunk has an entry for its sector bitmap, also a chunk that is not
    // full. A disk of 70 megabytes in blocks of 32 has three blocks and one chunk, so four
    // entries, 32 bytes, rounded up to one megabyte.
    const std::uint64_t chunks = (facts.blocks() + made.blocksInChunk_ - 1) / made.blocksInChunk_;
    facts.blockTableLength = static_cast<std::uint32_t>(wholeMegabytes(8 * (facts.blocks() + chunks)));
    facts.blockTableAt = tableAt;
    facts.data = VhdxGuid::make();
    facts.logAt = logAt;
    facts.logLength = logLength;

    // A failed open returns here, ahead of the deletion below, so a file that this call did not
    // make is not removed.
    if (const Rc rc = made.file_.open(path, PlacedFile::Use::create); rc.failed()) return rc;
    const std::uint64_t dataAt = tableAt + facts.blockTableLength;
    // All steps that can fail once the file exists are in here, so that one place below can clean
    // up after them.
    const auto write = [&]() -> Rc {
        PlacedFile& file = made.file_;
        const std::uint64_t size = dataAt + (disk.fixed ? facts.blocks() * disk.blockSize : 0);
        // A fixed disk asks for all of its room first, so a refusal comes before anything is
        // written.
        if (disk.fixed)
            if (const Rc rc = file.reserve(size); rc.failed()) return rc;
        if (const Rc rc = file.resize(size); rc.failed()) return rc;

        Bytes mark(20);
        constexpr std::string_view signature = "vhdxfile";
        std::ranges::copy(signature, mark.begin());
        ByteWriter creator(mark);
        creator.moveTo(signature.size());
        putUtf16(creator, u"zar");
        const Bytes regions = regionTable(facts.blockTableLength);
        FirstFailure failure;
        failure.note(file.write(0, mark));
        for (const std::uint64_t place : vhdx::regionPlaces) failure.note(file.write(place, regions));
        failure.note(file.write(metadataAt, metadataOf(disk)));
        // Blocks of a fixed disk lie in order behind the table and are all full from the start.
        // Places are whole megabytes, which leaves the low bits for the state: with data from four
        // megabytes and blocks of two, block 2 is at 0x800000 and its entry is 0x800006.
        for (std::uint64_t block = 0; disk.fixed && block < facts.blocks(); ++block) {
            std::uint64_t* entry = nullptr;
            failure.note(made.tableEntry(made.indexOfBlock(block), entry));
            // The other writes may go on after a failure, as the first one is kept, but here entry
            // would still be null.
            if (failure.result().failed()) return failure.result();
            *entry = (dataAt + block * disk.blockSize) | static_cast<std::uint64_t>(Block::full);
        }
        std::uint64_t at = tableAt;
        for (const std::vector<std::uint64_t>& page : made.table_) {
            Bytes bytes(page.size() * 8);
            ByteWriter writer(bytes, ByteOrder::little);
            for (const std::uint64_t entry : page) writer.u64(entry);
            failure.note(file.write(at, bytes));
            at += bytes.size();
        }
        // Each call writes the other copy with a higher number, so two calls fill both places.
        for (std::size_t copy = 0; copy < std::size(vhdx::headerPlaces); ++copy)
            failure.note(made.writeHeader());
        failure.note(file.close());
        return failure.result();
    };
    const Rc rc = write();
    // The file is closed first so that it can be deleted; a disk made in part is not left behind.
    if (rc.failed()) {
        static_cast<void>(made.file_.close());
        DeleteFileW(std::u16string(path).c_str());
    }
    return rc;
}

// Over the older copy.
Rc VhdxFile::writeHeader() {
    Bytes header(vhdx::headerSize);
    ByteWriter writer(header, ByteOrder::little);
    writer.u32(vhdx::signature("head"));
    writer.u32(0);
    // Of two valid headers the one with the higher number counts, so this copy takes over once it
    // is whole.
    writer.u64(++headerNumber_);
    VhdxGuid::make().write(writer);
    facts_.data.write(writer);
    // A zero log identity says that no entry in the log counts.
    VhdxGuid().write(writer);
    writer.u16(0);
    writer.u16(1);
    writer.u32(facts_.logLength);
    writer.u64(facts_.logAt);
    setChecksum(header);
    // The copies take turns, so the header that was current is still whole if this write breaks
    // off.
    currentHeader_ = 1 - currentHeader_;
    return file_.write(vhdx::headerPlaces[currentHeader_], header);
}

// The first write to the disk gives its data a new identity, by which a child can tell that its
// parent has changed. Later writes keep it. A failed header leaves changed_ false, so the next
// write tries again. setItem and setParent do not come here, as they leave the disk's data alone.
Rc VhdxFile::beginChange() {
    if (changed_) return {};
    facts_.data = VhdxGuid::make();
    const Rc rc = writeHeader();
    changed_ = rc.ok();
    return rc;
}

// The new room begins at a whole megabyte, since table entries keep the state in the low bits of a
// place: a file of four megabytes and one byte gets it at five.
Rc VhdxFile::addRoom(std::uint64_t size, std::uint64_t& at) {
    at = wholeMegabytes(file_.size());
    return file_.resize(at + size);
}

// The file comes first, so that after a failed write the table in memory still says what the file
// says.
Rc VhdxFile::setTableEntry(std::uint64_t index, std::uint64_t value) {
    std::uint64_t* entry = nullptr;
    if (const Rc rc = tableEntry(index, entry); rc.failed()) return rc;
    if (const Rc rc = file_.write(facts_.blockTableAt + index * 8, numberOf(value, 8)); rc.failed())
        return rc;
    *entry = value;
    return {};
}

// Marks sectors of a block as held by this file and not by its parent. The bitmap is shared by the
// chunk, and the first block that needs it gives it room.
Rc VhdxFile::setBits(std::uint64_t block, std::uint64_t first, std::uint64_t count) {
    const std::uint64_t index = indexOfBitmap(block / blocksInChunk_);
    std::uint64_t* entry = nullptr;
    if (const Rc rc = tableEntry(index, entry); rc.failed()) return rc;
    if (static_cast<Block>(*entry & 7) != Block::full) {
        std::uint64_t at = 0;
        if (const Rc rc = addRoom(vhdx::megabyte, at); rc.failed()) return rc;
        if (const Rc rc = setTableEntry(index, at | static_cast<std::uint64_t>(Block::full)); rc.failed())
            return rc;
    }
    // Only now does the chunk's bitmap have a place to be read from.
    if (const Rc rc = readBitmap(block); rc.failed()) return rc;
    Block state{};
    std::uint64_t place = 0;
    if (const Rc rc = blockAt(block, state, place); rc.failed()) return rc;
    // Bits count only for a partial block. Others may be left from a write that ended before its
    // table entry, and would claim sectors that were never written, so they are cleared.
    if (state != Block::partial) std::ranges::fill(bitmap_.bits, std::uint8_t{0});
    // Sector 17 is bit 1 of byte 2.
    for (std::uint64_t sector = first; sector < first + count; ++sector)
        bitmap_.bits[sector / 8] = static_cast<std::uint8_t>(bitmap_.bits[sector / 8] | 1 << sector % 8);
    return file_.write(bitmap_.at, bitmap_.bits);
}

// Writes a piece that lies within one block: the data first, then the bitmap if needed, and the
// table entry last. Ending anywhere in between leaves a new block unknown to the table, and its
// sectors still read as before.
Rc VhdxFile::writeToBlock(std::uint64_t block, std::uint64_t inside, std::span<const std::uint8_t> bytes) {
    Block state{};
    std::uint64_t place = 0;
    if (const Rc rc = blockAt(block, state, place); rc.failed()) return rc;
    const bool isNew = state != Block::full && state != Block::partial;
    if (isNew)
        if (const Rc rc = addRoom(facts_.blockSize, place); rc.failed()) return rc;
    if (const Rc rc = file_.write(place + inside, bytes); rc.failed()) return rc;
    // Its entry and place stay the same, so the data was all there was to write.
    if (state == Block::full) return {};

    // The last block may reach beyond the disk. With 3 megabytes and 512 bytes in blocks of one
    // megabyte, a single sector makes the fourth block full.
    const std::uint64_t size =
        std::min<std::uint64_t>(facts_.blockSize, facts_.virtualSize - block * facts_.blockSize);
    // A block is full if the piece covers it, or if it is new and no parent shows through, as the
    // rest then counts as zeros. Only a missing block of a child, or one that is partial already,
    // needs bits for its sectors.
    const bool hasAll = bytes.size() == size || (isNew && !(state == Block::missing && facts_.hasParent));
    if (!hasAll) {
        const std::uint64_t sector = facts_.logicalSectorSize;
        if (const Rc rc = setBits(block, inside / sector, bytes.size() / sector); rc.failed()) return rc;
        // The entry already says partial and has the right place.
        if (state == Block::partial) return {};
    }
    const Block next = hasAll ? Block::full : Block::partial;
    return setTableEntry(indexOfBlock(block), place | static_cast<std::uint64_t>(next));
}

Rc VhdxFile::write(std::uint64_t offset, std::span<const std::uint8_t> bytes) {
    const std::uint32_t sector = facts_.logicalSectorSize;
    // Subtracting, after offset is known to be within the disk, avoids a sum that could overflow.
    if (offset % sector || bytes.size() % sector || offset > facts_.virtualSize ||
        bytes.size() > facts_.virtualSize - offset)
        return rc::invalidParameter;
    // The new identity is in the file before any data changes, so changed data does not go by the
    // old one.
    if (const Rc rc = beginChange(); rc.failed()) return rc;
    while (!bytes.empty()) {
        const std::uint64_t inside = offset % facts_.blockSize;
        // Cut at the block's end: a megabyte and 512 bytes from the start of a block of one
        // megabyte become two pieces. If a later piece fails, the earlier ones stay written.
        const auto piece = bytes.first(std::min<std::uint64_t>(bytes.size(), facts_.blockSize - inside));
        if (const Rc rc = writeToBlock(offset / facts_.blockSize, inside, piece); rc.failed()) return rc;
        offset += piece.size();
        bytes = bytes.subspan(piece.size());
    }
    return {};
}

// Behind all others; the old value's room is lost.
Rc VhdxFile::writeItem(const VhdxGuid& id, std::uint32_t flags, std::span<const std::uint8_t> data) {
    Bytes table(vhdx::tableSize);
    if (const Rc rc = readFile(facts_.metadataAt, table); rc.failed()) return rc;
    ByteReader reader(table, ByteOrder::little);
    reader.moveTo(10);
    const std::uint16_t count = reader.u16();
    std::uint16_t row = 0;
    std::uint64_t end = vhdx::tableSize;
    for (reader.moveTo(32); row < count; ++row) {
        const VhdxGuid its = VhdxGuid::read(reader);
        const std::uint32_t offset = reader.u32(), length = reader.u32(), itsFlags = reader.u32();
        reader.skip(4);
        // An item is known by its identifier together with whether it is a user's, so a user's
        // item cannot replace one of the format's own under the same identifier.
        if (its == id && (itsFlags & vhdx::isUsers) == (flags & vhdx::isUsers)) break;
        end = std::max<std::uint64_t>(end, std::uint64_t{offset} + length);
    }
    for (std::uint16_t next = row; next + 1 < count; ++next) {  // behind the old value, too
        const std::uint32_t offset = (reader.skip(16), reader.u32()), length = reader.u32();
        reader.skip(8);
        end = std::max<std::uint64_t>(end, std::uint64_t{offset} + length);
    }
    // The row equals the limit only if the table is full and has no row to replace. Comparing end
    // first keeps the subtraction from wrapping.
    if (row == vhdx::mostEntries || end > facts_.metadataLength || data.size() > facts_.metadataLength - end)
        return rc::diskFull;

    Bytes entry(32);
    ByteWriter writer(entry, ByteOrder::little);
    id.write(writer);
    // An empty item has no place, so its offset is zero as well as its length.
    writer.u32(data.empty() ? 0 : static_cast<std::uint32_t>(end));
    writer.u32(static_cast<std::uint32_t>(data.size()));
    writer.u32(flags);
    if (const Rc rc = file_.write(facts_.metadataAt + end, data); rc.failed()) return rc;
    if (const Rc rc = file_.write(facts_.metadataAt + 32 * (std::uint64_t{row} + 1), entry); rc.failed())
        return rc;
    // A new row counts only once this number is raised, so it comes after the row and its data. A
    // replaced row leaves the number as it is.
    return row == count ? file_.write(facts_.metadataAt + 10, numberOf(count + 1u, 2)) : rc::success;
}

// The file is changed first. Then all items in memory with this identifier make way for the new
// one, which goes to the end.
Rc VhdxFile::setItem(const VhdxGuid& id, std::span<const std::uint8_t> data) {
    if (const Rc rc = writeItem(id, vhdx::isUsers, data); rc.failed()) return rc;
    std::erase_if(facts_.items, [&](const VhdxItem& item) { return item.id == id; });
    facts_.items.push_back({id, Bytes(data.begin(), data.end())});
    return {};
}

// The keys are taken over only when they are in the file, so a failure leaves the old parent in
// the facts.
Rc VhdxFile::setParent(std::vector<std::pair<std::u16string, std::u16string>> keys) {
    const Rc rc = writeItem(vhdx::parentLocator, vhdx::isRequired, parentLocator(keys));
    if (rc.ok()) facts_.parent = std::move(keys);
    return rc;
}

// Headers, bitmaps and table entries were written as they changed, so none is left to write here.
Rc VhdxFile::close() {
    return file_.close();
}

}  // namespace zar
