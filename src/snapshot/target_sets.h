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
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "disks/snapshot_volumes.h"
#include "system/plugins/copy_services.h"
#include "versions/lsm_result.h"
#include "versions/repository.h"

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

// Which of the sets are in use, and whose copies each took last, in a repository (versions/repository.h) that
// all programs of the machine share:
//
//     TargetSetRepository sets;
//     LsmResult result = sets.lsmInitialize(directory, &storage, u"C:\\sets.fct", u"PREFIX");
//     result = sets.lsmFindDataContainer(source, set);
//     result = sets.lsmLockDataContainer(set);     // while the copies are made, and needed
//     result = sets.lsmReleaseDataContainer(set);
//
// Each call sees what others have done since. It answers notBegun before the first one.
class TargetSetRepository {
public:
    LsmResult lsmInitialize(const std::u16string& directory, HdwObject* storage, const std::u16string& file,
                            std::u16string_view prefix);

    enum class State { available = 0, inUse = 2 };
    enum class Missing { isTold, isQuiet };
    // The first one in that state, or notThere.
    LsmResult lsmGetDataContainer(State state, CLunGroup& set, Missing missing = Missing::isTold);
    // The first that is available and can take copies of the source, with its pairs; or notThere.
    LsmResult lsmFindDataContainer(const CLunGroup& source, CLunGroup& set);

    LsmResult lsmLockDataContainer(CLunGroup& set);
    // Its pairs are forgotten, unless the plug-in was last asked about all copies.
    LsmResult lsmReleaseDataContainer(CLunGroup& set);

private:
    using Use = std::function<LsmResult(RepositoryLock& repository, std::vector<CLunGroup>& sets)>;
    LsmResult use(const Use& work) const;
    LsmResult save(const CLunGroup& set) const;

    std::u16string directory_, file_, prefix_;
    HdwObject* storage_ = nullptr;
};

}  // namespace zar
