// The repository of local versions: one directory with the files "TargetSetsState" (what is known of
// each container), "MatchingList" (its volumes) and "LsmLock". Who changes it holds the lock:
//
//     RepositoryLock repository;
//     LsmResult result = repository.lsmLockLocalRepository(directory);
//     repository.lsmCreateDataContainer(u"FSSNAPDC_", volumes).setProperty(...);
//     result = repository.lsmCommit();
//
// Changes without a commit are forgotten.
#pragma once

#include <chrono>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/lock_file.h"
#include "versions/data_container.h"
#include "versions/lsm_result.h"

namespace zar {

// As it is now, without waiting for anybody. Nothing when there is no repository. `newest` gets the highest
// number that any version ever had.
LsmResult lsmRead(const std::u16string& directory, std::vector<CDataContainer>& containers,
                  int* newest = nullptr);

class RepositoryLock {
public:
    static constexpr std::chrono::seconds patience{600};

    // Takes the lock and reads the repository; makes its directory when it is missing. After a
    // failure nothing is held. inUse: somebody else has had it all the time.
    LsmResult lsmLockLocalRepository(const std::u16string& directory, std::chrono::seconds wait = patience);

    std::vector<CDataContainer> containers;  // in the order in which they came

    // Its id is the prefix and the smallest number that is free, and people know it by a new one. The
    // reference holds until the next container comes or goes.
    CDataContainer& lsmCreateDataContainer(std::u16string_view prefix, SnapVolumeList volumes);
    void lsmDestroyDataContainer(std::u16string_view id);
    CDataContainer* find(std::u16string_view id);

    LsmResult lsmCommit() const;

private:
    std::u16string directory_;
    int newest_ = 0;
    psLockFile lock_;
};

}  // namespace zar
