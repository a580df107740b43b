// -pick: somebody chooses among the objects that a request has found, before anything is done to them.
#pragma once

#include <functional>

#include "programs/console.h"
#include "restore/restore_kind.h"

namespace zar {

// Asks as long as it lives.
class PickedObjects {
public:
    explicit PickedObjects(Console& console);
    ~PickedObjects();
    PickedObjects(const PickedObjects&) = delete;
    PickedObjects& operator=(const PickedObjects&) = delete;

private:
    Rc choose(restoreObj& restObj, const restoreSpec& spec);

    Console& console_;
};

}  // namespace zar
