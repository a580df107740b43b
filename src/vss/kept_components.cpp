/*
 * Finds the local versions that belong to a requestor's backup, by snapshot set or component
 * group, and opens the files of one on request. The questions share one list of versions, which is
 * queried at the first need and then kept for the life of the object. Whether that query succeeded
 * is remembered apart, so that an empty list can be told from an unknown one.
 */
#include "vss/kept_components.h"

#include <algorithm>

#include "filedata/codes.h"
#include "versions/policy_manager.h"
#include "versions/version_files.h"

namespace zar {

KeptComponents::KeptComponents() = default;
KeptComponents::~KeptComponents() = default;

const std::vector<CDataContainer>& KeptComponents::versions() {
    // The list is put in place before the query fills it, so a failed query isn't repeated either.
    if (!versions_) areKnown_ = CLocalPolicyManager().lpmQuery(versions_.emplace()).ok();
    return *versions_;
}

// Versions of older programs don't say which component they are of.
bool KeptComponents::isHere(VssRequestor& requestor, std::uint64_t group) {
    const std::u16string set = requestor.snapshotSet();
    // The group decides only if both sides name one; otherwise the snapshot set does, and an empty
    // set matches nothing.
    return std::ranges::any_of(versions(), [&](const CDataContainer& version) {
        const std::u16string& its = version.getProperty(LmProperty::LM_COMPONENT_GROUP);
        return its.empty() || group == 0 ? !set.empty() && version.has(LmProperty::LM_SNAPSHOTSET_ID, set)
                                         : numberIn(its) == group;
    });
}

bool KeptComponents::has(VssRequestor& requestor, std::uint64_t group) {
    // isHere() has to come first: it loads the list, and `areKnown_` is false until then.
    return isHere(requestor, group) || requestor.snapshotSet().empty() || !areKnown_;
}

std::u16string KeptComponents::shownAt(VssRequestor& requestor) {
    const std::u16string set = requestor.snapshotSet();
    for (const CDataContainer& version : versions())
        if (!set.empty() && version.has(LmProperty::LM_SNAPSHOTSET_ID, set) &&
            !version.getProperty(LmProperty::LM_EXPOSED_NAME).empty()) {
            const std::u16string& name = version.getProperty(LmProperty::LM_EXPOSED_NAME);
            return name.starts_with(forRemoteServer) ? name.substr(forRemoteServer.size()) : name;
        }
    return {};
}

Rc KeptComponents::volumeOf(VssRequestor& requestor, std::u16string_view place, std::u16string& volume) {
    const std::u16string set = requestor.snapshotSet();
    if (place.ends_with(u'\\')) place.remove_suffix(1);  // a drive
    for (const CDataContainer& version : versions()) {
        if (set.empty() || !version.has(LmProperty::LM_SNAPSHOTSET_ID, set) ||
            versionFolder(version) != place)
            continue;
        // Kept in `open_` beyond this call, because the volume can be read only while the files
        // are open.
        VersionFiles& files = *open_.emplace_back(std::make_unique<VersionFiles>());
        const Rc rc = files.open(version);
        volume = files.volumeOf(place);
        return rc.ok() && volume.empty() ? rc::snapshotGone : rc;
    }
    return rc::snapshotGone;
}

}  // namespace zar
