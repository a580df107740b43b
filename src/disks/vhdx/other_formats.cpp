// A VHD ends in a footer of 512 bytes; numbers are big-endian.
//
//   0 "conectix"   16 offset of the second header, 64 bits   48 size of the disk, 64 bits
//  60 kind, 32 bits: 2 fixed, 3 dynamic, 4 differencing
//
// Disks that are not fixed have a second header of 1024 bytes.
//
//   0 "cxsparse"   32 size of a block, 32 bits   64 the parent's name, 256 units
// 576 eight places of the parent's path, 24 bytes each: kind, room, length, 0, each 32
//     bits, and the offset of the text, 64 bits
#include <algorithm>

#include "base/codes.h"
#include "disks/vhdx/other_formats.h"

namespace zar {
namespace {

constexpr std::uint64_t footerSize = 512;
constexpr std::uint64_t secondHeaderSize = 1024;
constexpr std::uint32_t relativePath = 0x57327275;  // "W2ru"
constexpr std::uint32_t absolutePath = 0x57326B75;  // "W2ku"

bool beginsWith(ByteView bytes, std::string_view text) {
    return bytes.size() >= text.size() && std::equal(text.begin(), text.end(), bytes.begin());
}

// UTF-16 text without zeros at its end.
std::u16string textIn(ByteView bytes, ByteOrder order) {
    ByteReader reader(bytes, order);
    std::u16string text;
    while (reader.left() > 1) text += static_cast<char16_t>(reader.u16());
    return text.substr(0, text.find(u'\0'));
}

void readParents(const PlacedFile& file, ByteView header, ParentPaths& parents) {
    for (const std::uint32_t wanted : {relativePath, absolutePath}) {
        ByteReader reader(header);
        reader.moveTo(576);
        for (int place = 0; place < 8; ++place) {
            const std::uint32_t kind = reader.u32();
            reader.skip(4);
            const std::uint32_t length = reader.u32();
            reader.skip(4);
            const std::uint64_t offset = reader.u64();
            if (kind == wanted) parents.push_back(textIn(file.part(offset, length), ByteOrder::little));
        }
    }
    parents.push_back(textIn(header.subspan(64, 512), ByteOrder::big));
}

}  // namespace

Rc readVhdHeader(const PlacedFile& file, VirtualDiskDetails& details, ParentPaths& parents) {
    if (file.size() < footerSize) return rc::ioFailure;
    const std::vector<std::uint8_t> footer = file.part(file.size() - footerSize, footerSize);
    if (!beginsWith(footer, "conectix")) return rc::ioFailure;
    ByteReader reader(footer);
    reader.moveTo(16);
    const std::uint64_t second = reader.u64();
    reader.moveTo(48);
    details.virtualSize = reader.u64();
    reader.moveTo(60);
    const std::uint32_t kind = reader.u32();
    if (kind < 2 || kind > 4) return rc::ioFailure;
    details.format = VirtualDiskFormat::vhd;
    details.kind = static_cast<VirtualDiskKind>(kind);
    details.isDifferencing = details.kind == VirtualDiskKind::differencing;
    details.logicalSectorSize = details.physicalSectorSize = 512;
    if (details.kind == VirtualDiskKind::fixed) return {};

    const std::vector<std::uint8_t> header = file.part(second, secondHeaderSize);
    if (!beginsWith(header, "cxsparse")) return rc::ioFailure;
    ByteReader block(header);
    block.moveTo(32);
    details.blockSize = block.u32();
    if (details.isDifferencing) readParents(file, header, parents);
    return {};
}

// The first volume descriptor: "CD001" at 1, the number of sectors at 80.
Rc readIsoHeader(const PlacedFile& file, VirtualDiskDetails& details) {
    constexpr std::uint32_t sector = 2048;
    const std::vector<std::uint8_t> descriptor = file.part(16 * sector, sector);
    if (descriptor.empty() || !beginsWith(ByteView(descriptor).subspan(1), "CD001")) return rc::ioFailure;
    ByteReader reader(descriptor, ByteOrder::little);
    reader.moveTo(80);
    details.format = VirtualDiskFormat::iso;
    details.virtualSize = std::uint64_t{reader.u32()} * sector;
    details.logicalSectorSize = sector;
    return {};
}

}  // namespace zar
