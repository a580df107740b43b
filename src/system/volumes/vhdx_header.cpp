// A VHDX begins with "vhdxfile"; numbers are little-endian. At 192 kB, and once more at
// 256 kB, stands a table of its regions, and one of them holds what is known of the disk:
//
//   0 "metadata"   10 number of items, 16 bits
//  32 the items, 32 bytes each: GUID, offset in the region and length, 32 bits each, flags
#include <algorithm>
#include <array>

#include "base/codes.h"
#include "base/text/format.h"
#include "system/volumes/virtual_disk_headers.h"

namespace zar {
namespace {

using Guid = std::array<std::uint8_t, 16>;  // as files hold it

constexpr Guid guid(std::uint32_t one, std::uint16_t two, std::uint16_t three, std::uint64_t rest) {
    Guid bytes{};
    for (unsigned i = 0; i < 4; ++i) bytes[i] = static_cast<std::uint8_t>(one >> 8 * i);
    for (unsigned i = 0; i < 2; ++i) bytes[4 + i] = static_cast<std::uint8_t>(two >> 8 * i);
    for (unsigned i = 0; i < 2; ++i) bytes[6 + i] = static_cast<std::uint8_t>(three >> 8 * i);
    for (unsigned i = 0; i < 8; ++i) bytes[15 - i] = static_cast<std::uint8_t>(rest >> 8 * i);
    return bytes;
}

constexpr Guid metadataRegion = guid(0x8B7CA206, 0x4790, 0x4B9A, 0xB8FE575F050F886E);
constexpr Guid fileParameters = guid(0xCAA16737, 0xFA36, 0x4D43, 0xB3B633F0AA44E76B);
constexpr Guid virtualDiskSize = guid(0x2FA54224, 0xCD1B, 0x4876, 0xB2115DBED83BF4B8);
constexpr Guid logicalSectorSize = guid(0x8141BF1D, 0xA96F, 0x4709, 0xBA47F233A8FAAB5F);
constexpr Guid physicalSectorSize = guid(0xCDA348C7, 0x445D, 0x4471, 0x9CC9E9885251C556);
constexpr Guid parentLocator = guid(0xA8D35F2D, 0xB30B, 0x454D, 0xABF7D3D84834AB0C);

Guid readGuid(ByteReader& reader) {
    Guid value{};
    std::ranges::copy(reader.take(value.size()), value.begin());
    return value;
}

std::u16string guidText(const Guid& g) {
    ByteReader reader(g, ByteOrder::little);
    const std::uint32_t one = reader.u32();
    const std::uint16_t two = reader.u16(), three = reader.u16();
    return formatText(u"{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", one, two, three, g[8], g[9],
                      g[10], g[11], g[12], g[13], g[14], g[15]);
}

// The offset of the metadata; 0 when neither copy of the table names it.
std::uint64_t findMetadata(const DiskFile& file) {
    constexpr std::uint64_t tableSize = 65536;
    for (const std::uint64_t copy : {3 * tableSize, 4 * tableSize}) {
        const std::vector<std::uint8_t> table = file.read(copy, tableSize);
        ByteReader reader(table, ByteOrder::little);
        constexpr std::uint32_t signature = 0x69676572;  // "regi"
        if (reader.u32() != signature) continue;
        reader.skip(4);
        const std::uint32_t count = reader.u32();
        reader.skip(4);
        for (std::uint32_t i = 0; i < count && reader.ok(); ++i) {
            const Guid region = readGuid(reader);
            const std::uint64_t offset = reader.u64();
            reader.skip(8);
            if (reader.ok() && region == metadataRegion) return offset;
        }
    }
    return 0;
}

// Keys and values: places of both, 32 bits each, and their lengths, 16 bits each, from 20 on.
void readParents(ByteView locator, ParentPaths& parents) {
    for (const std::u16string_view wanted : {u"relative_path", u"absolute_win32_path", u"volume_path"}) {
        ByteReader reader(locator, ByteOrder::little);
        reader.moveTo(18);
        const std::uint16_t count = reader.u16();
        for (std::uint16_t i = 0; i < count && reader.ok(); ++i) {
            const std::uint32_t key = reader.u32(), value = reader.u32();
            const std::uint16_t keyLength = reader.u16(), valueLength = reader.u16();
            if (textIn(reader.part(key, keyLength), ByteOrder::little) == wanted)
                parents.push_back(textIn(reader.part(value, valueLength), ByteOrder::little));
        }
    }
}

}  // namespace

Rc readVhdxHeader(const DiskFile& file, VirtualDiskDetails& details, ParentPaths& parents) {
    const std::vector<std::uint8_t> start = file.read(0, 8);
    if (!std::ranges::equal(start, std::string_view("vhdxfile"))) return rc::ioFailure;
    const std::uint64_t region = findMetadata(file);
    const std::vector<std::uint8_t> table = region ? file.read(region, 65536) : std::vector<std::uint8_t>();
    if (table.empty() || !std::equal(table.begin(), table.begin() + 8, std::string_view("metadata").begin()))
        return rc::ioFailure;

    details.format = VirtualDiskFormat::vhdx;
    details.kind = VirtualDiskKind::dynamic;
    ByteReader reader(table, ByteOrder::little);
    reader.moveTo(10);
    const std::uint16_t count = reader.u16();
    reader.moveTo(32);
    bool unreadable = false;
    for (std::uint16_t i = 0; i < count; ++i) {
        const Guid item = readGuid(reader);
        const std::uint32_t offset = reader.u32(), length = reader.u32();
        const bool isUsers = reader.u32() & 1;
        reader.skip(4);
        if (!reader.ok()) return rc::ioFailure;
        std::vector<std::uint8_t> data = file.read(region + offset, length);
        if (data.size() != length && !isUsers) return rc::ioFailure;
        if (data.size() != length) {
            unreadable = true;
            continue;
        }
        ByteReader value(data, ByteOrder::little);
        if (isUsers) {
            details.metadata.push_back({guidText(item), std::move(data)});
        } else if (item == fileParameters) {
            details.blockSize = value.u32();
            if (value.u32() & 1) details.kind = VirtualDiskKind::fixed;  // blocks stay allocated
        } else if (item == virtualDiskSize) {
            details.virtualSize = value.u64();
        } else if (item == logicalSectorSize) {
            details.logicalSectorSize = value.u32();
        } else if (item == physicalSectorSize) {
            details.physicalSectorSize = value.u32();
        } else if (item == parentLocator) {
            details.isDifferencing = true;
            readParents(data, parents);
        }
    }
    if (details.isDifferencing) details.kind = VirtualDiskKind::differencing;
    return unreadable ? rc::readFailed : rc::success;
}

}  // namespace zar
