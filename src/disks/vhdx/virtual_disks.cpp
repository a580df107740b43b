#include "disks/vhdx/virtual_disks.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "base/trace/trace.h"
#include "disks/vhdx/disk_chain.h"
#include "disks/vhdx/placed_file.h"
#include "platform/volumes/mounts.h"
#include "system/machine/cluster.h"

namespace zar {
namespace {

constexpr std::size_t longestChain = 256;

// Where a disk says that its parent lies, the best guess first.
using ParentPaths = std::vector<std::u16string>;

void findParent(const ParentPaths& candidates, VirtualDiskDetails& details) {
    for (const std::u16string& candidate : candidates) {
        if (candidate.empty()) continue;
        details.parent = spelledHere(pathBeside(details.path, candidate));
        details.parentFound = !details.parent.empty();
        if (details.parentFound) return;
    }
}

Rc readVhdx(std::u16string_view path, VirtualDiskDetails& details) {
    VhdxFile file;
    if (const Rc rc = file.open(path); rc.failed()) return rc;
    const VhdxFacts& facts = file.facts();
    details.format = VirtualDiskFormat::vhdx;
    details.kind = facts.hasParent     ? VirtualDiskKind::differencing
                   : facts.keepsBlocks ? VirtualDiskKind::fixed
                                       : VirtualDiskKind::dynamic;
    details.virtualSize = facts.virtualSize;
    details.blockSize = facts.blockSize;
    details.logicalSectorSize = facts.logicalSectorSize;
    details.physicalSectorSize = facts.physicalSectorSize;
    details.isDifferencing = facts.hasParent;
    if (VhdxFile parent; facts.hasParent && openParent(file, parent).ok()) {
        details.parentFound = true;
        details.parent = parent.path();
    }
    bool unreadable = false;
    for (const VhdxItem& item : facts.items) {
        unreadable |= item.unreadable;
        if (!item.unreadable) details.metadata.push_back({item.id.bracedText(), item.data});
    }
    return unreadable ? rc::readFailed : rc::success;
}

// --- Other formats: rc::ioFailure for a file that has none of them or is damaged ---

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

}  // namespace

Rc GetVirtualDiskDetails(std::u16string_view path, VirtualDiskDetails& details) {
    details = {};
    if (path.empty()) return rc::invalidParameter;
    details.path = path;
    PlacedFile file;
    if (const Rc rc = file.open(path); rc.failed()) return rc;
    details.physicalSize = file.size();
    details.isOnClusterVolume = clusterSharedVolume(path).has_value();

    ParentPaths parents;
    Rc rc = readVhdx(path, details);
    if (details.format == VirtualDiskFormat::unknown) {
        rc = readVhdHeader(file, details, parents);
        if (details.isDifferencing) findParent(parents, details);
    }
    if (details.format == VirtualDiskFormat::unknown)
        rc = readIsoHeader(file, details);
    else
        details.isRemote = isOnNetwork(path);
    ZAR_TRACE(TR_HYPERV_GEN, "virtual disk %s: format %d, kind %d, %llu bytes, parent '%s', rc = %d\n", path,
              static_cast<std::uint32_t>(details.format), static_cast<std::uint32_t>(details.kind),
              details.virtualSize, details.parent, rc);
    return rc;
}

Rc fsGetVirtualDiskChain(std::u16string_view path, std::vector<VirtualDiskDetails>& chain) {
    chain.clear();
    FirstFailure unreadableItem;
    for (std::u16string next = pathBeside(path, path); !next.empty();) {
        const auto isNext = [&](const VirtualDiskDetails& disk) { return disk.path == next; };
        if (chain.size() == longestChain || std::ranges::any_of(chain, isNext)) {
            ZAR_TRACE(TR_HYPERV_GEN, "the chain of virtual disk %s comes back to %s\n", path, next);
            return rc::ioFailure;
        }
        VirtualDiskDetails details;
        const Rc rc = GetVirtualDiskDetails(next, details);
        if (rc.failed() && rc != rc::readFailed) return rc;
        unreadableItem.note(rc);
        next = details.parent;
        chain.push_back(std::move(details));
    }
    return unreadableItem.result();
}

}  // namespace zar
