// The answer to one request for objects: data verbs, object by object, which are written to
// their places.
#pragma once

#include <cstdint>
#include <span>

#include "base/rc.h"
#include "restore/restore_list.h"
#include "restore/restore_object.h"

namespace zar {

// What the caller learns besides the result.
struct ReceiveOutcome {
    restListEntry* current = nullptr;  // the entry at which a failure happened; null: between two
    bool told = false;                 // that failure was reported, or is the user's own choice
    std::uint64_t bytes = 0;           // of data that came
};

// After cuObjRtrv, for the entries that it asked for. Entries that are done, one way or the
// other, are marked `ignore`; one that the server never sent is not, and that is the caller's
// to find. 0 when the server committed, else the first failure.
//
// Whatever it answers: no object is open any more, none is left half written, and the
// server's transaction has been read to its end while the session lives. After
// rc::abortedByUser nobody waits for the rest of a large object: the session is closed
// (breakOff) instead, and the next checkSession opens it again.
Rc ReceiveAndProcessVerbs(restoreObj& restObj, std::span<restListEntry* const> batch,
                          ReceiveOutcome& outcome);

}  // namespace zar
