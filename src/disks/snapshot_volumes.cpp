#include "disks/snapshot_volumes.h"

#include <iterator>

#include "base/trace/trace.h"
#include "disks/codes.h"

namespace zar {
SnapPair findSnapElement(const SnapVolumeList& list, const krvSnapVolumeList_t& node) {
    for (const krvSnapVolumeList_t& other : list) {
        const bool source = !node.sourceName.empty() && node.sourceName == other.sourceName;
        const bool target = !node.targetName.empty() && node.targetName == other.targetName;
        if (source && target) return SnapPair::same;
        if (source || target) return SnapPair::conflict;
    }
    return SnapPair::none;
}

krvSnapVolumeList_t copySnapNode(const krvSnapVolumeList_t& node) {
    krvSnapVolumeList_t copy = node;
    copy.origSourceName = node.sourceName;
    copy.origTargetName = node.targetName;
    copy.providerType = 0;
    if (copy.snapshotName.empty()) copy.snapshotTime = 0;
    return copy;
}

Rc CopySnapList(const SnapVolumeList& source, SnapVolumeList& out, SnapMerge merge) {
    SnapVolumeList copies;
    for (const krvSnapVolumeList_t& node : source) {
        bool known = false;
        for (const SnapVolumeList* list : {&out, &copies}) {
            if (merge == SnapMerge::replace || known) break;
            const SnapPair found = findSnapElement(*list, node);
            known = found == SnapPair::same;
            if (found != SnapPair::conflict) continue;
            ZAR_TRACE(TR_SNAPSHOT, "CopySnapList(): source <%s> or target <%s> is selected already\n",
                      node.sourceName, node.targetName);
            return rc::volumeSelectedAlready;
        }
        if (!known) copies.push_back(copySnapNode(node));
    }
    if (merge == SnapMerge::replace) out.clear();
    out.insert(out.end(), std::make_move_iterator(copies.begin()), std::make_move_iterator(copies.end()));
    return {};
}

}  // namespace zar
