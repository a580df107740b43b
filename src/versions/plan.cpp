/*
 * Decides which versions, snapshot sets and records should go, and which version of a folder is
 * the active one. The planning functions compare the containers with the snapshots, the server's
 * answers or the policy and return ids or pointers; those pointers lead into the caller's vector,
 * which has to stay unchanged while they are used. What counts as one folder is settled in
 * filesOf(), and age is judged by place: the containers must come in the repository's order, the
 * oldest first. verifySourceTargetVols() and chooseActive() do change the containers they are
 * given.
 */
#include "versions/plan.h"

#include <algorithm>
#include <array>
#include <map>
#include <set>

#include "base/text/format.h"
#include "base/text/passed_time.h"
#include "platform/text/text.h"
#include "versions/version_files.h"

namespace zar {
namespace {

using enum LmProperty;

// A container without a set id has no snapshots to miss and is never lost. Otherwise its set must
// be in the list and complete.
bool isLost(const std::vector<KeptSnapshots>& snapshots, const CDataContainer& container) {
    const std::u16string& set = container.getProperty(LM_SNAPSHOTSET_ID);
    const auto found = std::ranges::find(snapshots, set, &KeptSnapshots::setId);
    return !set.empty() && (found == snapshots.end() || !found->complete);
}

bool isAway(const std::vector<KeptSnapshots>& snapshots, std::u16string_view set) {
    return std::ranges::any_of(snapshots,
                               [&](const KeptSnapshots& one) { return one.away && one.setId == set; });
}

// What tells the versions of one folder from all others. A cluster's disk has them from several computers.
std::array<std::u16string_view, 4> filesOf(const CDataContainer& container) {
    // Leaving the computer out makes versions from PC1 and PC2 equal when file space, folder and
    // node agree. The views point into the container and hold as long as these properties aren't
    // set again.
    const bool isOfCluster = container.has(LM_IS_CLUSTER, u"CLUSTER");
    return {container.getProperty(LM_BACKUP_OBJNAME), container.getProperty(LM_FOLDER),
            container.getProperty(LM_NODENAME),
            isOfCluster ? std::u16string_view() : container.getProperty(LM_COMPUTER_NAME)};
}

// The newest first, which is the last one in the repository, whatever the clock said.
std::vector<const CDataContainer*> versionsLike(const std::vector<CDataContainer>& containers,
                                                const CDataContainer& likeThis) {
    std::vector<const CDataContainer*> versions;
    for (const CDataContainer& container : containers)
        if (filesOf(container) == filesOf(likeThis) && container.isInUse() && !container.isExpired())
            versions.push_back(&container);
    std::ranges::reverse(versions);
    return versions;
}

// Some copies never end.
bool isWaitedFor(const CDataContainer& container, dsDate today) {
    // A copy begun 6 days ago is still waited for; from the 7th day on it is treated like any
    // other version.
    constexpr std::int32_t days = 7;
    return container.has(LM_COPY_STATE, copyStillMade) && dateDiffDays(today, container.date()) < days;
}

// Somebody looks at it, its filer decides, or nobody can tell how old it is.
bool staysAnyway(const CDataContainer& container) {
    return container.date().isZero() || !container.getProperty(LM_EXPOSED_NAME).empty() ||
           isOnFiler(container);
}

enum class AtServer { there, deleted, lost };

// A version that no answer was asked about, or that is there, counts as there. Take 50 as the
// newest number at the server: a folder's missing object 40 was deleted, while a missing 60 is
// lost, as is any when the server has none at all. A component's version is never lost here: below
// the newest number it was deleted, otherwise it counts as there. The name includes the date,
// since ids are used again.
AtServer atServer(const LocalState& state, const CDataContainer& container) {
    const std::u16string name = container.versionName();
    for (const ServerAnswer& answer : state.server)
        if (answer.asked.contains(name) && !answer.there.contains(name) && answer.ofComponent)
            return numberIn(container.getProperty(LM_SERVER_OBJECT)) < answer.newest ? AtServer::deleted
                                                                                     : AtServer::there;
        else if (answer.asked.contains(name) && !answer.there.contains(name))
            return numberIn(container.getProperty(LM_SERVER_OBJECT)) > answer.newest || answer.there.empty()
                       ? AtServer::lost
                       : AtServer::deleted;
    return AtServer::there;
}

}  // namespace

LocalPlan planReconcile(const LocalState& state) {
    LocalPlan plan;
    // Without the list of snapshots every version would look lost, so nothing is planned.
    if (!state.snapshots) return plan;
    std::set<std::u16string_view> needed, released;  // sets of snapshots
    for (const CDataContainer& container : state.containers) {
        const std::u16string& set = container.getProperty(LM_SNAPSHOTSET_ID);
        // The disk is with another node, so its snapshots can't be judged from here: the container
        // is neither forgotten nor reported.
        if (isAway(*state.snapshots, set)) continue;
        const AtServer server = atServer(state, container);
        if (container.isInUse() &&
            (container.isExpired() || isLost(*state.snapshots, container) || server == AtServer::deleted)) {
            // The set is just noted as released. Whether it is deleted is settled after the loop,
            // when it is known if another container still needs it.
            plan.containers.push_back(container.getDcId());
            released.insert(set);
            continue;
        }
        if (server == AtServer::lost) plan.unknown.push_back(container.getDcId());
        needed.insert(set);
        // Single snapshots are noted besides the set, so a set is also kept when a container
        // refers to one of its volumes under another set id.
        for (const krvSnapVolumeList_t& volume : container.matchingList) needed.insert(volume.snapshotId);
    }
    const auto isNeeded = [&](const KeptSnapshots& set) {
        return needed.contains(set.setId) || std::ranges::any_of(set.volumes, [&](const KeptVolume& one) {
                   return needed.contains(one.id);
               });
    };
    for (const KeptSnapshots& set : *state.snapshots) {
        // A set whose backup is still at work has no container yet and must not be taken for a
        // leftover.
        const bool leftBehind = !set.registered && !set.inUse;
        // Being unneeded is not enough: a registered set that no container released, and of which
        // something is left, stays.
        if (!isNeeded(set) && !set.away && (leftBehind || set.gone || released.contains(set.setId)))
            plan.snapshotSets.push_back(set.setId);
    }
    return plan;
}

std::vector<std::u16string> planExpiry(const std::vector<CDataContainer>& containers,
                                       const LocalPolicy& policy, const CDataContainer& likeThis,
                                       dsDate today) {
    const std::vector<const CDataContainer*> versions = versionsLike(containers, likeThis);
    PassedTime passed(today);
    std::vector<std::int64_t> days;
    for (const CDataContainer* const version : versions) days.push_back(passed.daysSince(version->date()));
    std::vector<std::u16string> expired;
    std::size_t others = 0;  // that go in place of older ones
    // Runs from the oldest to place 1; place 0, the newest, is never looked at, even if the policy
    // allows 0 versions.
    for (std::size_t place = versions.size(); place-- > 1;) {
        const CDataContainer& container = *versions[place];
        // Skipped before `others` is touched: no newer version has to go in place of one that
        // stays for these reasons.
        if (staysAnyway(container)) continue;
        const bool tooMany = place >= policy.versions;
        // With 30 days allowed, a version stays on day 30 and goes on day 31.
        const bool tooOld = policy.days && days[place] > *policy.days;
        // With 3 versions allowed and 4 there, the oldest at place 3 is too many but still being
        // copied, so `others` becomes 1. Place 2 then goes in its stead, and 0, 1 and 3 are left.
        if (isWaitedFor(container, today)) {
            others += tooMany;
            continue;
        }
        if (!tooMany && !tooOld && others == 0) continue;
        // A version that is too many goes on its own account and doesn't pay for a waiting one.
        // One that is too old does.
        if (!tooMany && others > 0) --others;
        expired.push_back(container.getDcId());
    }
    return expired;
}

const CDataContainer* versionInTheWay(const std::vector<CDataContainer>& containers,
                                      const LocalPolicy& policy, const CDataContainer& likeThis,
                                      dsDate today) {
    const std::vector<const CDataContainer*> versions = versionsLike(containers, likeThis);
    // Below the limit one more version pushes nothing out. The check for none is needed as well,
    // since a limit of 0 would let an empty list through to back().
    if (versions.empty() || versions.size() < policy.versions) return nullptr;
    const CDataContainer& oldest = *versions.back();
    // With a single version there is no next one, and `next` is the oldest itself.
    const CDataContainer& next = **(versions.end() - std::min<std::ptrdiff_t>(2, std::ssize(versions)));
    return isWaitedFor(oldest, today) && isWaitedFor(next, today) ? &next : nullptr;
}

std::vector<const CDataContainer*> versionsToGiveUp(const std::vector<CDataContainer>& containers,
                                                    const CDataContainer& likeThis, dsDate today) {
    std::vector<const CDataContainer*> versions = versionsLike(containers, likeThis);
    // The newest is at the front and is never offered; turning the rest round then puts the oldest
    // first.
    if (!versions.empty()) versions.erase(versions.begin());
    std::ranges::reverse(versions);
    std::erase_if(versions, [&](const CDataContainer* version) {
        const auto hasItsSnapshots = [&](const CDataContainer& other) {
            return other.has(LM_SNAPSHOTSET_ID, version->getProperty(LM_SNAPSHOTSET_ID));
        };
        // The count runs over all containers, those of other folders too, and includes the version
        // itself: 1 means that nobody shares its snapshots.
        return staysAnyway(*version) || isWaitedFor(*version, today) ||
               std::ranges::count_if(containers, hasItsSnapshots) != 1;
    });
    return versions;
}

bool isOfVolume(std::u16string_view name, const KeptVolume& kept) {
    // The drive letter is the one before the first ':' or '$': in "\\PC1\C$" the mark is at 7 and
    // the letter at 6. A name without a mark, or with nothing before it, belongs to no volume.
    const std::size_t mark = name.find_first_of(u":$");
    return mark != 0 && mark != name.npos && !kept.source.empty() &&
           upperCase(name[mark - 1]) == upperCase(kept.source.front());
}

bool verifySourceTargetVols(CDataContainer& container, const std::vector<KeptVolume>& found) {
    if (!container.isOfComponent()) return false;
    bool changed = false;
    // A pair that already has the right device is left alone, so the result is true just when
    // something was really replaced.
    for (krvSnapVolumeList_t& pair : container.matchingList)
        for (const KeptVolume& volume : found)
            if (isOfVolume(pair.sourceName, volume) && pair.targetName != volume.device) {
                pair.targetName = volume.device;
                changed = true;
            }
    return changed;
}

void chooseActive(std::vector<CDataContainer>& containers) {
    struct Versions {
        CDataContainer* newest = nullptr;
        std::size_t count = 0;
    };
    // The keys are views into the containers' own texts. That holds because the loops set just the
    // active mark and the number of versions, which are not part of a key.
    std::map<std::array<std::u16string_view, 4>, Versions> folders;
    for (CDataContainer& container : containers) {
        // Done before the check below, so versions that are expired or not in use lose the mark as
        // well.
        container.setProperty(LM_ACTIVE_SNAPSHOT, u"Inactive");
        if (!container.isInUse() || container.isExpired()) continue;
        Versions& versions = folders[filesOf(container)];
        // Later containers are newer, so the last one to be entered stays as the newest, while the
        // count goes up by one each time.
        versions = {&container, versions.count + 1};
    }
    for (const auto& [files, versions] : folders) {
        versions.newest->setProperty(LM_ACTIVE_SNAPSHOT, u"Active");
        versions.newest->setProperty(LM_NUM_LOCAL_VERSIONS, formatText(u"%llu", versions.count));
    }
}

}  // namespace zar
