// Whether file spaces still hold what their sealed notes say (reduction/sealing/sealed_note.h). Who had a
// disk in his hands, and not the key, can make an older version of a file the newest one, or take one away:
// each by itself is as its owner has sent it.
//
// Who is about to change something takes the states out of the notes, and the last one who has done so puts
// the new ones in. Killed meanwhile, nothing is known until then, and nobody is accused.
//
// The catalogue keeps a sum of what exists, which each change carries on (row_sum.h). So a run with little to
// do need not read all where that is much, and does not hide what somebody has changed: who reads all later
// finds that it is not what the sum says.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "reduction/sealing/sealed_note.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

struct FoundNote {
    std::uint32_t fileSpace = 0;
    std::u16string node, name;       // of the file space
    std::optional<SealedNote> note;  // that one of the keys opens: nobody else can have written it
    bool isClosed = false;           // there is one with a state, and none opens it
    bool isChanged = false;          // somebody without the key has changed something
    // Of the note that is there, where none of the keys is its own; where it isChanged, of who says that he
    // did so without any.
    std::uint32_t unknownKey = 0;
};

// Of all file spaces. Where there are more versions, their sum is compared alone.
enum class CompareStates : std::uint64_t {
    no,
    few = 40'000,
    all = std::numeric_limits<std::uint64_t>::max()
};
Rc findNotes(ObjectCatalogue& catalogue, const std::vector<Secret>& keys, CompareStates compare,
             std::vector<FoundNote>& found);

// Believed: whatever somebody has changed, the next one reads all and counts from there.
// `keyless`: who is about to change what he has no key for, until somebody who has it comes.
enum class NewStates { unknown, believed, asTheyAre };
Rc putStates(ObjectCatalogue& catalogue, const std::vector<Secret>& keys, NewStates states,
             std::uint32_t keyless = 0);

}  // namespace zar
