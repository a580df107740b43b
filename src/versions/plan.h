// What is to be deleted of local versions is worked out here, from what there is alone: nothing is
// asked and nothing changed. Who carries a plan out can also just show it.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "versions/data_container.h"

namespace zar {

// One of a set: "{id}", the volume that it is of ("C:"), and what holds it.
struct KeptVolume {
    std::u16string id, source, device;
};

// The snapshots of one backup, as this machine has them.
struct KeptSnapshots {
    std::u16string setId;
    bool complete = true;    // false: somebody has removed one
    bool registered = true;  // false: the backup that took them has not come to its end
    bool inUse = false;      // but it still works
    bool stillMade = false;  // a storage system copies them
    bool gone = false;       // nothing is left but what this machine knows of them
    bool away = false;       // another node of the cluster has their disk
    std::vector<KeptVolume> volumes = {};
};

// Of one file space: versions, by their names, whose objects the server was asked for, and which it has.
struct ServerAnswer {
    std::set<std::u16string> asked, there;
    std::uint64_t newest = 0;  // the highest number of an object that is there
    bool ofComponent = false;  // whose versions are nothing without their group
};

// What could not be asked in full is missing, and nothing is concluded from it.
struct LocalState {
    std::vector<CDataContainer> containers;
    std::optional<std::vector<KeptSnapshots>> snapshots;
    std::vector<ServerAnswer> server = {};
};

struct LocalPlan {
    std::vector<std::u16string> snapshotSets;  // are deleted first
    std::vector<std::u16string> containers;    // are forgotten once their snapshots are gone
    std::vector<std::u16string> unknown;       // to the server, which has lost them: it is told again

    friend bool operator==(const LocalPlan&, const LocalPlan&) = default;
};

// Brings the repository, the snapshots and the server into step. Who deletes the object of a version at the
// server deletes the version. What is newer than all that the server knows was not deleted: it is another
// server, was made anew or put back from an older copy, and hears of the version again.
LocalPlan planReconcile(const LocalState& state);

// How many versions are kept, and for how many days all but the newest.
struct LocalPolicy {
    std::size_t versions = 3;
    std::optional<std::uint32_t> days;
};

// Which versions of the same files are too many, the oldest first. The newest one stays, and so do
// one that somebody looks at and those of filers. In place of one that a storage system still copies a newer
// one goes, unless a week has not been enough for it.
std::vector<std::u16string> planExpiry(const std::vector<CDataContainer>& containers,
                                       const LocalPolicy& policy, const CDataContainer& likeThis,
                                       dsDate today);

// The version that keeps another one from being taken: it would have to go, or the next one, and both are
// still being copied. Null: there is none.
const CDataContainer* versionInTheWay(const std::vector<CDataContainer>& containers,
                                      const LocalPolicy& policy, const CDataContainer& likeThis,
                                      dsDate today);

// The versions that may go before a newer one is there, where there is no room for both: the oldest first,
// and none whose snapshots others need.
std::vector<const CDataContainer*> versionsToGiveUp(const std::vector<CDataContainer>& containers,
                                                    const CDataContainer& likeThis, dsDate today);

// Whether the name of a volume, "C:" or "\\PC1\C$", is that of a snapshot's.
bool isOfVolume(std::u16string_view name, const KeptVolume& kept);
// A component's version goes by where its snapshots are now: they may have other devices than before. True
// when its list has changed.
bool verifySourceTargetVols(CDataContainer& container, const std::vector<KeptVolume>& found);

// Marks the newest version of each folder as the active one, and notes there how many there are.
void chooseActive(std::vector<CDataContainer>& containers);

}  // namespace zar
