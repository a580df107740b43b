#include "vss/restore_choice.h"

#include <algorithm>

#include "base/text/dates.h"

namespace zar {
namespace {

constexpr std::int32_t longAgo = 30;  // days before the newest backup of the same writer

bool isPlace(std::u16string_view name) {
    return name.find(u':') == 1;
}

}  // namespace

VssRestoreChoice vssChooseRestores(std::vector<VssCandidate> candidates, std::u16string_view name) {
    std::ranges::stable_sort(candidates, std::ranges::greater(),
                             [](const VssCandidate& one) { return one.backup.id; });
    VssRestoreChoice choice;
    std::vector<std::u16string> taken;
    for (VssCandidate& one : candidates) {
        const auto lies = [&](const std::vector<std::u16string>& places) {
            return std::ranges::any_of(one.places, [&](const auto& place) {
                return std::ranges::find(places, place) != places.end();
            });
        };
        if (lies(taken) || (isPlace(name) && !lies({std::u16string(name)}))) continue;
        taken.insert(taken.end(), one.places.begin(), one.places.end());
        const dsDate& newest = candidates.front().backup.component.backupTime;
        const bool isOld = dateDiffDays(newest, one.backup.component.backupTime) > longAgo;
        (name.empty() && isOld && !one.isThere ? choice.givenUp : choice.wanted).push_back(std::move(one));
    }
    return choice;
}

bool vssIsAmbiguous(const std::vector<VssCandidate>& wanted, std::u16string_view name) {
    return std::ranges::count_if(wanted, [&](const VssCandidate& one) {
               return vssHowCalled(one.backup.component, name) == VssCalled::byName;
           }) > 1;
}

}  // namespace zar
