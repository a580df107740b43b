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

struct EmptiedArchives {
    fileSpec_t fileSpace;  // any name in it
    std::set<std::u16string>
        folders;  // above what went, each with all above it: "\\home", and "" for the root
    std::set<std::u16string> descriptions;
};
// Leaves the descriptions of those of which nothing is left there.
Rc deleteEmptiedArchives(SessionObject& session, EmptiedArchives& archives);

}  // namespace zar
