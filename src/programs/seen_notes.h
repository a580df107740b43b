// What a home remembers of the sealed notes in a store (storage/sealed_states.h): how far each had come, and
// which file spaces had one. Who puts earlier backups in the place of newer ones has no later note for them;
// he can only spoil it, or take it away.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "session/conversation/stores_of_home.h"
#include "storage/sealed_states.h"

namespace zar {

class SeenNotes {
public:
    explicit SeenNotes(const std::string& folder);

    // That a store had come so far by itself. A copy in another folder goes its own way.
    StoreFact progress(std::u16string_view store, std::uint64_t next) const;
    // Not as this home has left them: what is to be remembered until a person says that it was he.
    std::vector<StoreFact> doubts(const StoreFacts& known, const std::vector<FoundNote>& found) const;
    // What was known of file spaces that are gone: they may begin anew without a note.
    std::vector<StoreFact> outdated(const StoreFacts& known, const std::vector<FoundNote>& found) const;
    // How it is left.
    void remember(StoreFacts& facts, const std::vector<FoundNote>& found) const;
    // By which he says so; the same as forget().
    std::string confirmation(const std::string& home) const;
    void forget(StoreFacts& facts) const;

private:
    std::string nameOf(std::string_view what) const;
    StoreFact factOf(const SealedNote& note) const;
    StoreFact factOf(const char* kind, const FoundNote& found) const;

    const std::string folder_, store_;
};

}  // namespace zar
