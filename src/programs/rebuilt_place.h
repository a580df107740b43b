// What a lost machine's disk leaves to later commands when it was laid out and mounted: a restore into that
// folder brings only what belongs onto the disks that are there, and ends with what is left to people.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "programs/console.h"
#include "restore/restore_spec.h"

namespace zar {

// How this program is typed: a rescue system may have it in a folder alone, whose script says so.
std::string typedProgram();
// Whether that script goes on by itself, so that nobody has to type what comes next.
bool scriptGoesOn();
// Whose backups it is for, whoever runs it; empty without it.
std::u16string machineOfScript();

// "/home": where the file systems of the machine's other disks belong.
struct OtherPlaces {
    std::vector<std::string> awaited;    // their files come once something is mounted there
    std::vector<std::string> surviving;  // on disks that were not lost: what lies there is newer
};
// `left`: a text. It holds as long as the disk stays mounted.
void keepRebuiltPlace(std::u16string_view place, const OtherPlaces& others, const std::string& left);
// Another disk of the same machine was added, with what belongs at these places.
void addToRebuiltPlace(std::u16string_view place, const std::vector<std::string>& added,
                       const std::string& left);

bool isRebuiltPlace(std::u16string_view place);

// From a request for all of the machine: what lies on disks that are not there.
void leaveOtherDisksOut(restoreSpec& request, std::u16string_view place, Console& console);
void tellWhatIsLeft(Console& console, std::u16string_view place, Rc restored);

}  // namespace zar
