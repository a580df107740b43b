// What a home remembers of the sealed notes in a store (storage/sealed_states.h): how far each had come, and
// which file spaces had one. Who puts earlier backups in the place of newer ones has no later note for them;
// he can only spoil it, or take it away.
//
// Each disk goes its own way, also when it takes turns with another one that was copied from it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/secret.h"
#include "platform/text/unicode.h"
#include "reduction/key_ring.h"
#include "session/conversation/stores_of_home.h"
#include "storage/sealed_states.h"

namespace zar {

class SeenNotes {
public:
    // Of the store in this folder, as it was opened.
    SeenNotes(const std::string& folder, const std::string& opened);
    static SeenNotes ofServer(std::u16string_view name);

    // That a store had come so far by itself. A copy in another folder goes its own way.
    StoreFact progress(std::u16string_view store, std::uint64_t next) const {
        return {store_, "seen", nameOf(toUtf8(store)), next};
    }
    // This disk is new here, and the one that was in its place had come further.
    bool isBehindOther(const StoreFacts& known, const StoreFact& progress,
                       const std::vector<FoundNote>& found) const;
    // Not as this home has left them: what is to be remembered until a person says that it was he.
    std::vector<StoreFact> doubts(const StoreFacts& known, const std::vector<FoundNote>& found) const;
    // This home is about to change file spaces whose notes it can't open: later nobody can tell that from
    // what somebody else has changed. What isn't known of that yet.
    std::vector<StoreFact> closed(const StoreFacts& known, const std::vector<FoundNote>& found) const;
    bool wasClosed(const StoreFacts& known, const FoundNote& found) const;
    static std::uint32_t thisHome();  // for those that have the key
    // Another home has a key of its own, and each puts its note in the place of the other's; or it has none,
    // and changes what lies there. A person was told so among the doubts, and it is none any more once he has
    // confirmed them.
    bool isOfOtherKey(const StoreFacts& known, const FoundNote& found) const;
    // A repair has begun to make the catalogue anew, and it is not known yet how it was left.
    StoreFact madeAnew() const;
    bool isAnew(const StoreFacts& known) const;
    // A restore or check has found that somebody has changed something: the next command that does reads all.
    StoreFact changed() const { return {store_, "changed", nameOf("")}; }
    // What was known of file spaces that are gone: they may begin anew without a note.
    std::vector<StoreFact> outdated(const StoreFacts& known, const std::vector<FoundNote>& found) const;
    // How it is left.
    enum class Left : bool { asFound, changed };
    void remember(StoreFacts& facts, const std::vector<FoundNote>& found, Left how) const;
    void remember(StoreFacts& facts, const SealedNote& note) const;
    void rememberPlace(StoreFacts& facts, const FoundNote& found) const;  // that it had one
    // By which he says so, in each home that has used the same backups; it does forget().
    std::string confirmation() const;
    static SeenNotes confirmed(const std::string& typed);
    bool forget(StoreFacts& facts) const;  // whether anything was known

private:
    SeenNotes(const std::string& place, std::string store, std::uint64_t volume);
    std::string nameOf(std::string_view what) const { return std::string(what) + folder_ + disk_; }
    StoreFact factOf(const SealedNote& note) const;
    StoreFact factOf(const char* kind, const FoundNote& found) const {
        return factOf(kind, found.node, found.name);
    }
    StoreFact otherKey(const FoundNote& found) const;
    StoreFact factOf(const char* kind, std::u16string_view node, std::u16string_view name) const;
    bool hadNoteIn(const StoreFacts& known, const StoreFact& here) const;
    bool isLost(const StoreFacts& known, const std::vector<FoundNote>& found, const FoundNote& one) const;

    const std::string place_, folder_, store_, disk_;
};

// The keys that this computer keeps, and those that were typed, by which it opens such notes.
std::vector<Secret> keysOfNotes(const KeyOwner& owner);

}  // namespace zar
