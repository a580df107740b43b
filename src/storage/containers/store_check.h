// Finds out whether everything that the catalogue says is there, and is what was stored. Damage
// is noted, so that the next backup sends the object again; what is sound again loses the note.
// Clients may work meanwhile.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/ds_date.h"
#include "storage/sealed_states.h"

namespace zar {

class ObjectStore;

// An object whose stored data is not what the client sent.
struct DamagedObject {
    std::uint64_t id = 0;  // none for a backup set
    std::u16string node, fileSpace, name;
    std::u16string container;
    bool active = true;  // the newest version of an object that exists
    bool archived = false, isImage = false;
    dsDate stored;
};

struct StoreCheck {
    // Looks only at the catalogue and at sizes.
    bool quick = false;
    // Hears of bytes read and to be read; false ends the check with rc::abortedByUser.
    std::function<bool(std::uint64_t done, std::uint64_t all)> progress;
    std::function<void(const DamagedObject&)> damaged;
    std::function<void(const DamagedObject&)> exposed;  // readable, though its client enciphers such files
    // What is enciphered with them is opened, too.
    std::vector<Secret> keys{};

    // What was found.
    std::uint64_t versions = 0, bytes = 0, damages = 0;
    bool hasNews = false;        // damages that nobody had found before
    std::uint64_t readable = 0;  // as told by `exposed`
    std::uint64_t unopened = 0;  // enciphered with others, or in the older form
    std::vector<FoundNote> notes{};
    bool isNoteLost = false;
    bool isEarlier = false;  // than somebody has seen it, as he can say
    bool isUnknown = false;  // how it was left: somebody may have changed anything
    // By somebody without these keys.
    bool isChanged() const { return isNoteLost || std::ranges::any_of(notes, &FoundNote::isChanged); }
};

// As people read it.
std::string describe(const DamagedObject& object, bool withNode, const char* what = "Damaged");
std::string describe(const StoreCheck& result);
std::string describeProgress(std::uint64_t done, std::uint64_t all);

// rc::dbCorrupt when the catalogue itself is damaged: then nothing else is looked at.
Rc checkStore(ObjectStore& store, StoreCheck& check);
// A look at the folder alone: whether somebody has deleted or cut off files with data. In doubt not.
bool isDataMissing(ObjectStore& store);

}  // namespace zar
