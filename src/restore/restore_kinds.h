// What other rooms do for requests that are more than a list of objects: images, system
// objects, virtual machines, deletes. The engine fills one RestoreKinds and puts it in place
// (Present). A kind that nobody registered is refused with 131.
#pragma once

#include <functional>
#include <map>
#include <span>

#include "base/current.h"
#include "restore/restore_object.h"
#include "restore/restore_spec.h"

namespace zar {

struct RestoreKind {
    // Fills the restore list, in place of a query by names; empty: that query.
    std::function<Rc(restoreObj&, restoreSpec&)> buildList;
    // Works a unit of requests through. Empty for kinds that restore the list.
    std::function<Rc(restoreObj&, std::span<restoreSpec* const> unit)> process;
};

struct RestoreKinds {
    std::map<RestoreFunc, RestoreKind> kinds;
    RestoreKind noQuery;  // for every restore with noQryRestore
    // Tells the server that all sessions of such a restore have ended. `result` is the run's.
    std::function<Rc(restoreObj&, restoreSpec&, Rc result)> endNoQuery;
    // A person chooses among the objects of the list. 4321 while there is none to ask.
    std::function<Rc(restoreObj&, restoreSpec&)> choose;
};

inline const RestoreKinds& restoreKinds() {
    static const RestoreKinds none;
    const RestoreKinds* kinds = current<RestoreKinds>();
    return kinds ? *kinds : none;
}

}  // namespace zar
