// Archives of which a deletion leaves nothing but the folders above what it took: these go as well, for
// nobody has archived them.
#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "base/rc.h"
#include "object/file_spec.h"

namespace zar {

class SessionObject;

// In one file space.
class EmptiedArchives {
public:
    void noteDeleted(const fileSpec_t& what);  // as it was typed, perhaps as a pattern
    // Of these descriptions; `gone` gets those of which nothing is left there.
    Rc deleteAll(SessionObject& session, const std::set<std::u16string>& descriptions,
                 std::set<std::u16string>& gone) const;

private:
    fileSpec_t fileSpace_;              // any name in it
    std::set<std::u16string> deleted_;  // by its whole path
    std::set<std::u16string> above_;    // each with all above it: "\\home", and "" for the root
};

}  // namespace zar
