// Changes at the server to the objects of a restore list: deletions, retention events. As many
// objects as the server allows go in one transaction. When it refuses one, each of its objects
// is sent again by itself, so that people hear which could not be changed, and why. Without room for the
// whole, smaller ones are tried, and the pass ends with the first single object that finds none.
#pragma once

#include <cstddef>
#include <functional>
#include <span>

#include "base/rc.h"
#include "restore/restore_object.h"

namespace zar {

struct ListedChange {
    RestoreNews done;  // what is told of each object
    // Sends the verbs for these objects; the transaction is open.
    std::function<Rc(std::span<const restListEntry> objects)> tellServer;
    std::size_t most = 0;  // objects in a transaction, 0: as the server allows
    // `done` is told before an object goes: an answer but 0 ends the pass, and this one stays.
    bool toldBefore = false;
};

// All objects of the list, which is empty afterwards. A failure ends the pass, as an answer of
// the party that hears of the objects does. The first failure is the result: refused objects
// count, too.
Rc changeListed(restoreObj& restObj, const ListedChange& change);

}  // namespace zar
