/*
 * Sorts the candidates by descending backup id and lets each one claim the places its files were
 * in. A later, older candidate is then dropped, given up or wanted, depending on who holds its
 * places and with which backup time. Candidates from one backup time may share a place and receive
 * different turns, so that they can be restored in sequence. The ambiguity check is meant for a
 * list of candidates such as the wanted one.
 */
#include "vss/restore_choice.h"

#include <algorithm>
#include <map>

#include "base/text/dates.h"

namespace zar {
namespace {

constexpr std::int32_t longAgo = 30;  // days before the newest backup of the same writer

// Takes a name for a place when its first colon is the second character, as in "C:\old".
bool isPlace(std::u16string_view name) {
    return name.find(u':') == 1;
}

}  // namespace

VssRestoreChoice vssChooseRestores(std::vector<VssCandidate> candidates, std::u16string_view name) {
    std::ranges::stable_sort(candidates, std::ranges::greater(),
                             [](const VssCandidate& one) { return one.backup.id; });
    VssRestoreChoice choice;
    struct Taker {
        dsDate then;
        std::size_t turn = 0;
    };
    // Place to the backup time and turn of the candidate that claimed it last. Since the order is
    // by falling id, whoever is found here has an id at least as high as the one being looked at.
    std::map<std::u16string, Taker> taken;
    for (VssCandidate& one : candidates) {
        if (isPlace(name) && std::ranges::find(one.places, name) == one.places.end()) continue;
        const dsDate& then = one.backup.component.backupTime;
        bool isShared = false, isWhollyTaken = !one.places.empty(), isInTheWay = false;
        for (const std::u16string& place : one.places) {
            const auto found = taken.find(place);
            if (found == taken.end()) {
                // One free place is enough to clear this. It starts as false for a candidate
                // without known places, which therefore is not dropped as wholly taken.
                isWhollyTaken = false;
                continue;
            }
            isShared = true;
            isInTheWay |= found->second.then != then;
            // The first to claim a shared file has turn 0, the next of the same backup gets 0 + 1
            // = 1, and so on.
            one.turn = std::max(one.turn, found->second.turn + 1);
        }
        // Two of one backup may share a file, as that with their settings. Who names it gets one of them.
        if (isShared && (isPlace(name) || isWhollyTaken)) continue;
        // One that is in the way claims nothing, so its free places remain open to still older
        // candidates.
        if (!isInTheWay)
            for (const std::u16string& place : one.places) taken[place] = {then, one.turn};
        const bool isOld = dateDiffDays(candidates.front().backup.component.backupTime, then) > longAgo;
        // Age alone is not enough: the files must be gone too, and nobody may have typed a name. A
        // backup 31 days older is given up then, one 30 days older is not.
        const bool isGivenUp = isInTheWay || (name.empty() && isOld && !one.isThere);
        (isGivenUp ? choice.givenUp : choice.wanted).push_back(std::move(one));
    }
    return choice;
}

bool vssIsAmbiguous(const std::vector<VssCandidate>& wanted, std::u16string_view name) {
    // Only matches by the component's own name count; other kinds of match, such as one by group,
    // never make a name ambiguous.
    return std::ranges::count_if(wanted, [&](const VssCandidate& one) {
               return vssHowCalled(one.backup.component, name) == VssCalled::byName;
           }) > 1;
}

}  // namespace zar
