/*
 * Tells the format, sizes and parent of a disk file from its headers. GetVirtualDiskDetails tries
 * VHDX, then VHD, then ISO; a reader sets details.format once it knows the file as its own, and a
 * format that is still unknown sends the file to the next reader. VHDX finds its parent through
 * openParent, while a VHD yields candidate paths that findParent tries in order.
 * fsGetVirtualDiskChain repeats this from parent to parent until a disk has none that can be
 * found.
 */
#include "disks/vhdx/virtual_disks.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "base/trace/trace.h"
#include "disks/vhdx/disk_chain.h"
#include "disks/vhdx/older_formats.h"
#include "disks/vhdx/placed_file.h"
#include "platform/volumes/mounts.h"
#include "system/machine/cluster.h"

namespace zar {
namespace {

// A chain of 256 disks still passes; one that goes on to a 257th fails.
constexpr std::size_t longestChain = 256;

// Where a disk says that its parent lies, the best guess first.
using ParentPaths = std::vector<std::u16string>;

// Takes the first candidate that spelledHere knows, read from the place of the disk itself:
// .\fixed.vhd in C:\child.vhd becomes C:\fixed.vhd. After a miss details.parent is empty again,
// which ends a chain.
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
    // The parent is asked for first, so a child counts as differencing whatever keepsBlocks says.
    details.kind = facts.hasParent     ? VirtualDiskKind::differencing
                   : facts.keepsBlocks ? VirtualDiskKind::fixed
                                       : VirtualDiskKind::dynamic;
    details.virtualSize = facts.virtualSize;
    details.blockSize = facts.blockSize;
    details.logicalSectorSize = facts.logicalSectorSize;
    details.physicalSectorSize = facts.physicalSectorSize;
    details.isDifferencing = facts.hasParent;
    // A parent that can't be opened is no failure: parentFound stays false and the rest of the
    // details holds.
    if (VhdxFile parent; facts.hasParent && openParent(file, parent).ok()) {
        details.parentFound = true;
        details.parent = parent.path();
    }
    bool unreadable = false;
    // An unreadable item is left out and the loop goes on, so that the readable ones are still
    // listed when the result is rc::readFailed.
    for (const VhdxItem& item : facts.items) {
        unreadable |= item.unreadable;
        if (!item.unreadable) details.metadata.push_back({item.id.bracedText(), item.data});
    }
    return unreadable ? rc::readFailed : rc::success;
}

// --- Other formats: rc::ioFailure for a file that has none of them or is damaged ---

constexpr std::uint32_t relativePath = 0x57327275;  // "W2ru"
constexpr std::uint32_t absolutePath = 0x57326B75;  // "W2ku"

// UTF-16 text without zeros at its end.
std::u16string textIn(ByteView bytes, ByteOrder order) {
    ByteReader reader(bytes, order);
    std::u16string text;
    while (reader.left() > 1) text += static_cast<char16_t>(reader.u16());
    // Cuts at the first zero, or nowhere if there is none. An odd byte at the end was already left
    // out by the loop: 5 bytes give two characters.
    return text.substr(0, text.find(u'\0'));
}

// Collects the candidates in the order in which findParent shall try them. The table is read once
// for each wanted kind, so relative paths come before absolute ones however the file sorts them,
// and the name in the header comes last.
void readParents(const PlacedFile& file, ByteView header, ParentPaths& parents) {
    for (const std::uint32_t wanted : {relativePath, absolutePath}) {
        ByteReader reader(header);
        // Eight entries of 4 + 4 + 4 + 4 + 8 = 24 bytes start here. The two skipped fields are not
        // needed to find the text.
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
    // This name is big-endian like the header around it, while the texts that the table points to
    // are little-endian.
    parents.push_back(textIn(header.subspan(64, 512), ByteOrder::big));
}

Rc readVhd(const PlacedFile& file, VirtualDiskDetails& details, ParentPaths& parents) {
    VhdFooter footer;
    if (const Rc rc = readVhdFooter(file, footer); rc.failed()) return rc;
    // From here on the file counts as a VHD. If the header below is damaged, that failure is the
    // answer, and the file isn't tried as an ISO image.
    details.format = VirtualDiskFormat::vhd;
    // Works because VirtualDiskKind has the numbers of the footer: 2, 3 and 4.
    details.kind = static_cast<VirtualDiskKind>(footer.kind);
    details.virtualSize = footer.size;
    details.isDifferencing = details.kind == VirtualDiskKind::differencing;
    details.logicalSectorSize = details.physicalSectorSize = vhd::sector;
    // A fixed disk has no further header, so its block size stays 0.
    if (details.kind == VirtualDiskKind::fixed) return {};

    VhdHeader header;
    if (const Rc rc = readVhdHeader(file, footer.headerAt, header); rc.failed()) return rc;
    details.blockSize = header.blockSize;
    if (details.isDifferencing) readParents(file, header.bytes, parents);
    return {};
}

// The kind stays unknown and the physical sector size 0. An image of 17 sectors has 17 * 2048 =
// 34816 bytes.
Rc readIso(const PlacedFile& file, VirtualDiskDetails& details) {
    std::uint64_t sectors = 0;
    if (const Rc rc = readIsoImage(file, sectors); rc.failed()) return rc;
    details.format = VirtualDiskFormat::iso;
    details.virtualSize = sectors * isoSector;
    details.logicalSectorSize = isoSector;
    return {};
}

}  // namespace

Rc GetVirtualDiskDetails(std::u16string_view path, VirtualDiskDetails& details) {
    details = {};
    if (path.empty()) return rc::invalidParameter;
    details.path = path;
    PlacedFile file;
    // Opened before any format is tried, so that a missing file gets its own code and not that of
    // an unknown format.
    if (const Rc rc = file.open(path); rc.failed()) return rc;
    details.physicalSize = file.size();
    details.isOnClusterVolume = clusterSharedVolume(path).has_value();

    ParentPaths parents;
    Rc rc = readVhdx(path, details);
    // Asks for the format and not for rc, since a VHDX with an unreadable item fails too and must
    // not be read as a VHD.
    if (details.format == VirtualDiskFormat::unknown) {
        rc = readVhd(file, details, parents);
        if (details.isDifferencing) findParent(parents, details);
    }
    if (details.format == VirtualDiskFormat::unknown)
        rc = readIso(file, details);
    else
        details.isRemote = isOnNetwork(path);
    ZAR_TRACE(TR_HYPERV_GEN, "virtual disk %s: format %d, kind %d, %llu bytes, parent '%s', rc = %d\n", path,
              static_cast<std::uint32_t>(details.format), static_cast<std::uint32_t>(details.kind),
              details.virtualSize, details.parent, rc);
    return rc;
}

Rc fsGetVirtualDiskChain(std::u16string_view path, std::vector<VirtualDiskDetails>& chain) {
    chain.clear();
    // Keeps the first unreadable item in mind while the walk goes on, so the caller gets the whole
    // chain as well as the failure.
    FirstFailure unreadableItem;
    for (std::u16string next = pathBeside(path, path); !next.empty();) {
        // Compares the paths as text, which relies on spelledHere having given each parent one
        // spelling. For left.vhd and right.vhd, which name each other, the third step meets
        // left.vhd again and fails.
        const auto isNext = [&](const VirtualDiskDetails& disk) { return disk.path == next; };
        if (chain.size() == longestChain || std::ranges::any_of(chain, isNext)) {
            ZAR_TRACE(TR_HYPERV_GEN, "the chain of virtual disk %s comes back to %s\n", path, next);
            return rc::ioFailure;
        }
        VirtualDiskDetails details;
        const Rc rc = GetVirtualDiskDetails(next, details);
        if (rc.failed() && rc != rc::readFailed) return rc;
        unreadableItem.note(rc);
        // Copied before the details are moved into the chain. It is empty for a missing parent
        // too, so such a chain ends without failure, and its last disk has isDifferencing set but
        // not parentFound.
        next = details.parent;
        chain.push_back(std::move(details));
    }
    return unreadableItem.result();
}

}  // namespace zar
