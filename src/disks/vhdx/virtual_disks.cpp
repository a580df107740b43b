#include "disks/vhdx/virtual_disks.h"

#include <algorithm>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "disks/vhdx/disk_chain.h"
#include "disks/vhdx/disk_paths.h"
#include "disks/vhdx/other_formats.h"
#include "system/machine/cluster.h"

namespace zar {
namespace {

constexpr std::size_t longestChain = 256;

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
    if (details.format == VirtualDiskFormat::unknown) rc = readIsoHeader(file, details);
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
