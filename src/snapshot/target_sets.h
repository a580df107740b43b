// Volumes of a storage system that stand ready to take copies of a machine's volumes, in sets that its people
// have defined in a file:
//
//     >>> PREFIXnight
//     TARGET_VOLUME T01
//     TARGET_VOLUME T02
//     <<< PREFIXnight
//
// Which volume can take which, and what became of the copies, says the plug-in of the storage system.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "disks/snapshot_volumes.h"
#include "system/plugins/copy_services.h"
#include "versions/lsm_result.h"

namespace zar {

struct CLun {
    std::u16string id;
    std::u16string size = {};    // "512_Bytes"; empty: not known
    std::u16string pairId = {};  // of the one that it belongs to
};

struct CLunGroup {
    std::u16string id;
    std::vector<CLun> luns;
    bool inUse = false;
    SnapVolumeList matchingList = {};  // whose copies they took last
};

// noTarget: a set without volumes.
LsmResult getFctDataContainers(const std::u16string& file, std::u16string_view prefix,
                               std::vector<CLunGroup>& sets);

class TargetSets {
public:
    explicit TargetSets(HdwObject& storage) : storage_(storage) {}

    // The first free set whose volumes can take those of the source gets the pairs as its matching list; null
    // when there is none.
    LsmResult lsmFindDataContainer(const CLunGroup& source, std::vector<CLunGroup>& sets, CLunGroup*& found);

    // A source keeps the target that it had. noTarget when one can't have any; sets of different sizes just
    // don't match.
    LsmResult lsmIsDataContainerMatching(const CLunGroup& source, CLunGroup& target, SnapVolumeList& pairs,
                                         bool& matched);

    // Of the copies: the plug-in's word on the last one that it was asked about, 0 as soon as one is 0.
    enum class Check { all, some };
    Rc lsmCheckSnapStatus(const SnapVolumeList& volumes, Check check, std::uint32_t& status);

private:
    Rc perform(int action);

    HdwObject& storage_;
};

}  // namespace zar
