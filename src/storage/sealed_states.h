// Whether file spaces still hold what their sealed notes say (reduction/sealing/sealed_note.h). Who had a
// disk in his hands, and not the key, can make an older version of a file the newest one, or take one away:
// each by itself is as its owner has sent it.
//
// Who is about to change something takes the states out of the notes, and the last one who has done so puts
// the new ones in. Killed meanwhile, nothing is known until then, and nobody is accused. Nor is anything
// known of a store with many versions: to look at all of them would take longer than most backups.
#pragma once

#include <cstdint>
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
};

// Of all file spaces.
enum class CompareStates : bool { no, yes };
Rc findNotes(ObjectCatalogue& catalogue, const std::vector<Secret>& keys, CompareStates compare,
             std::vector<FoundNote>& found);

enum class NewStates : bool { unknown, asTheyAre };
Rc putStates(ObjectCatalogue& catalogue, const std::vector<Secret>& keys, NewStates states);

}  // namespace zar
