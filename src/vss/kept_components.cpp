#include "vss/kept_components.h"

#include <algorithm>

#include "filedata/codes.h"
#include "versions/policy_manager.h"
#include "versions/version_files.h"

namespace zar {

KeptComponents::KeptComponents() = default;
KeptComponents::~KeptComponents() = default;

const std::vector<CDataContainer>& KeptComponents::versions() {
    if (!versions_) static_cast<void>(CLocalPolicyManager().lpmQuery(versions_.emplace()));
    return *versions_;
}

bool KeptComponents::has(VssRequestor& requestor) {
    const std::u16string set = requestor.snapshotSet();
    return set.empty() || std::ranges::any_of(versions(), [&](const CDataContainer& version) {
               return version.has(LmProperty::LM_SNAPSHOTSET_ID, set);
           });
}

std::u16string KeptComponents::shownAt(VssRequestor& requestor) {
    const std::u16string set = requestor.snapshotSet();
    for (const CDataContainer& version : versions())
        if (!set.empty() && version.has(LmProperty::LM_SNAPSHOTSET_ID, set) &&
            !version.getProperty(LmProperty::LM_EXPOSED_NAME).empty())
            return version.getProperty(LmProperty::LM_EXPOSED_NAME);
    return {};
}

Rc KeptComponents::volumeOf(VssRequestor& requestor, std::u16string_view place, std::u16string& volume) {
    const std::u16string set = requestor.snapshotSet();
    for (const CDataContainer& version : versions()) {
        if (set.empty() || !version.has(LmProperty::LM_SNAPSHOTSET_ID, set) ||
            versionFolder(version) != place)
            continue;
        VersionFiles& files = *open_.emplace_back(std::make_unique<VersionFiles>());
        const Rc rc = files.open(version);
        volume = files.volumeOf(place);
        return rc.ok() && volume.empty() ? rc::snapshotGone : rc;
    }
    return rc::snapshotGone;
}

}  // namespace zar
