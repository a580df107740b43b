#include "disks/vhdx/plain_disk.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "disks/vhdx/older_formats.h"
#include "platform/files/files.h"
#include "platform/time.h"

namespace zar {
namespace {

constexpr std::uint32_t noBlock = 0xFFFFFFFF, formatVersion = 0x00010000;
constexpr std::uint64_t headerAt = 512, firstTableAt = 1536, noOther = ~std::uint64_t{0};
constexpr std::uint64_t largestDisk = std::uint64_t{2040} << 30;

constexpr std::uint64_t upTo(std::uint64_t size, std::uint64_t unit) {
    return (size + unit - 1) / unit * unit;
}

void putText(ByteWriter& writer, std::string_view text) {
    writer.put({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

void addSum(std::span<std::uint8_t> bytes, std::size_t at) {
    std::uint32_t sum = 0;
    for (const std::uint8_t byte : bytes) sum += byte;
    ByteWriter writer(bytes);
    writer.moveTo(at);
    writer.u32(~sum);
}

// Cylinders, heads and sectors, by which old programs count.
std::uint32_t geometryOf(std::uint64_t size) {
    const std::uint64_t sectors = std::min<std::uint64_t>(size / 512, 65535 * 16 * 255);
    std::uint64_t perTrack = 17, heads = 0, tracks = sectors / perTrack;
    if (sectors >= 65535 * 16 * 63) {
        perTrack = 255;
        heads = 16;
        tracks = sectors / perTrack;
    } else {
        heads = std::max<std::uint64_t>((tracks + 1023) / 1024, 4);
        if (tracks >= heads * 1024 || heads > 16) {
            perTrack = 31;
            heads = 16;
            tracks = sectors / perTrack;
        }
        if (tracks >= heads * 1024) {
            perTrack = 63;
            tracks = sectors / perTrack;
        }
    }
    return static_cast<std::uint32_t>(tracks / heads << 16 | heads << 8 | perTrack);
}

std::vector<std::uint8_t> footerOf(const NewVhd& disk) {
    constexpr std::uint64_t year2000 = 946'684'800;
    std::vector<std::uint8_t> bytes(vhd::footerSize);
    ByteWriter writer(bytes);
    putText(writer, "conectix");
    writer.u32(2);
    writer.u32(formatVersion);
    writer.u64(disk.fixed ? noOther : headerAt);
    writer.u32(static_cast<std::uint32_t>((theClock().wall() - unixEpoch) / stepsPerSecond - year2000));
    putText(writer, "win ");  // others take the size from the geometry
    writer.u32(0x000A0000);
    putText(writer, "Wi2k");
    writer.u64(disk.size);
    writer.u64(disk.size);
    writer.u32(geometryOf(disk.size));
    writer.u32(disk.fixed ? vhd::fixed : vhd::dynamic);
    writer.u32(0);
    (disk.id.isZero() ? VhdxGuid::make() : disk.id).write(writer);
    addSum(bytes, 64);
    return bytes;
}

std::vector<std::uint8_t> headerOf(const NewVhd& disk, std::uint32_t blocks) {
    std::vector<std::uint8_t> bytes(vhd::headerSize);
    ByteWriter writer(bytes);
    putText(writer, "cxsparse");
    writer.u64(noOther);
    writer.u64(firstTableAt);
    writer.u32(formatVersion);
    writer.u32(blocks);
    writer.u32(disk.blockSize);
    addSum(bytes, 36);
    return bytes;
}

Rc writeNew(PlacedFile& file, const NewVhd& disk) {
    const std::vector<std::uint8_t> footer = footerOf(disk);
    if (disk.fixed) {
        if (const Rc rc = file.reserve(disk.size + vhd::footerSize); rc.failed()) return rc;
        if (const Rc rc = file.resize(disk.size); rc.failed()) return rc;
        return file.write(disk.size, footer);
    }
    const auto blocks = static_cast<std::uint32_t>((disk.size + disk.blockSize - 1) / disk.blockSize);
    const std::vector<std::uint8_t> table(upTo(std::uint64_t{blocks} * 4, 512), 0xFF);
    FirstFailure failure;
    failure.note(file.write(0, footer));
    failure.note(file.write(headerAt, headerOf(disk, blocks)));
    failure.note(file.write(firstTableAt, table));
    failure.note(file.write(firstTableAt + table.size(), footer));
    return failure.result();
}

}  // namespace

Rc PlainDisk::create(std::u16string_view path, const NewVhd& disk) {
    const bool isPowerOfTwo = disk.blockSize != 0 && (disk.blockSize & (disk.blockSize - 1)) == 0;
    if (disk.size == 0 || disk.size % vhd::sector || disk.size > largestDisk || disk.blockSize < 512 * 8 ||
        !isPowerOfTwo)
        return rc::invalidParameter;
    PlacedFile file;
    if (const Rc rc = file.open(path, PlacedFile::Use::create); rc.failed()) return rc;
    FirstFailure failure;
    failure.note(writeNew(file, disk));
    if (failure.result().ok()) failure.note(file.sync());
    failure.note(file.close());
    if (failure.result().failed()) DeleteFileW(std::u16string(path).c_str());
    return failure.result();
}

Rc PlainDisk::open(std::u16string_view path, PlacedFile::Use use) {
    path_ = path;
    if (const Rc rc = file_.open(path, use); rc.failed()) return rc;
    const Rc rc = readFooter();
    return rc.ok() ? rc : readImage();
}

Rc PlainDisk::readFooter() {
    VhdFooter footer;
    if (const Rc rc = readVhdFooter(file_, footer); rc.failed()) return rc;
    footer_ = std::move(footer.bytes);
    end_ = footer.end;
    size_ = footer.size;
    if (footer.kind == vhd::dynamic) return readTable(footer.headerAt);
    return footer.kind == vhd::fixed && size_ <= file_.size() - vhd::footerSize ? rc::success : rc::ioFailure;
}

Rc PlainDisk::readTable(std::uint64_t at) {
    VhdHeader header;
    if (const Rc rc = readVhdHeader(file_, at, header); rc.failed()) return rc;
    tableAt_ = header.tableAt;
    blockSize_ = header.blockSize;
    const std::uint32_t entries = header.entries;
    const bool isPowerOfTwo = blockSize_ >= 512 * 8 && (blockSize_ & (blockSize_ - 1)) == 0;
    if (!isPowerOfTwo || size_ > largestDisk || entries < (size_ + blockSize_ - 1) / blockSize_ ||
        tableAt_ > file_.size() || std::uint64_t{entries} * 4 > file_.size() - tableAt_)
        return rc::ioFailure;
    bitmapSize_ = static_cast<std::uint32_t>(upTo(blockSize_ / vhd::sector / 8, vhd::sector));
    std::vector<std::uint8_t> bytes(std::size_t{entries} * 4);
    if (const Rc rc = file_.read(tableAt_, bytes); rc.failed()) return rc;
    ByteReader table(bytes);
    table_.resize(entries);
    for (std::uint32_t& entry : table_) entry = table.u32();
    return {};
}

Rc PlainDisk::readImage() {
    std::uint64_t sectors = 0;
    if (const Rc rc = readIsoImage(file_, sectors); rc.failed()) return rc;
    sectorSize_ = isoSector;
    size_ = file_.size();
    blockSize_ = 0;
    return {};
}

std::uint64_t PlainDisk::placeOf(std::uint64_t offset) const {
    if (blockSize_ == 0) return offset;
    const std::uint32_t sector = table_[offset / blockSize_];
    return sector == noBlock ? nowhere
                             : std::uint64_t{sector} * vhd::sector + bitmapSize_ + offset % blockSize_;
}

Rc PlainDisk::read(std::uint64_t offset, std::span<std::uint8_t> room) const {
    if (offset > size_ || room.size() > size_ - offset) return rc::invalidParameter;
    while (!room.empty()) {
        const std::uint64_t most = blockSize_ == 0 ? room.size() : blockSize_ - offset % blockSize_,
                            place = placeOf(offset);
        const auto piece = room.first(std::min<std::uint64_t>(room.size(), most));
        if (place == nowhere)
            std::ranges::fill(piece, std::uint8_t{0});
        else if (const Rc rc = file_.read(place, piece); rc.failed())
            return rc;
        offset += piece.size();
        room = room.subspan(piece.size());
    }
    return {};
}

// In the footer's place, which moves behind it. The table names it last: before that it is not there.
Rc PlainDisk::addBlock(std::uint64_t block) {
    const std::uint64_t at = upTo(end_, vhd::sector), end = at + bitmapSize_ + blockSize_;
    const auto sector = static_cast<std::uint32_t>(at / vhd::sector);
    std::array<std::uint8_t, 4> entry{};
    ByteWriter(entry).u32(sector);
    FirstFailure failure;
    failure.note(file_.write(end, footer_));
    failure.note(file_.write(at, std::vector<std::uint8_t>(bitmapSize_, 0xFF)));
    if (failure.result().ok()) failure.note(file_.write(tableAt_ + block * 4, entry));
    if (failure.result().failed()) return failure.result();
    table_[block] = sector;
    end_ = end;
    return {};
}

Rc PlainDisk::write(std::uint64_t offset, std::span<const std::uint8_t> bytes) {
    if (isImage() || offset > size_ || bytes.size() > size_ - offset) return rc::invalidParameter;
    while (!bytes.empty()) {
        const std::uint64_t most = blockSize_ == 0 ? bytes.size() : blockSize_ - offset % blockSize_;
        const auto piece = bytes.first(std::min<std::uint64_t>(bytes.size(), most));
        if (placeOf(offset) == nowhere)
            if (const Rc rc = addBlock(offset / blockSize_); rc.failed()) return rc;
        if (const Rc rc = file_.write(placeOf(offset), piece); rc.failed()) return rc;
        offset += piece.size();
        bytes = bytes.subspan(piece.size());
    }
    return {};
}

}  // namespace zar
