// A catalogue is there twice: once a day it is copied, whereby each page is read and checked.
// One that is damaged is set aside; the copy takes its place, or a new one when that is gone as
// well, and learns from the containers what it does not know.
#pragma once

#include <functional>

#include "base/rc.h"
#include "storage/containers/take_in.h"
#include "storage/object_store.h"

namespace zar {

// When something has changed since the last copy, and that is a day old.
Rc copyCatalogue(ObjectStore& store);

struct StoreRepair {
    std::function<void()> beginsAnew{};  // before anything is set aside
    bool wasSound = false;               // nothing was set aside
    bool fromCopy = false;
    std::u16string setAside;  // where the damaged one lies now
    TakenIn taken;
};
// rc::fileInUse while anybody has the store open.
Rc repairStore(ObjectStore& store, StoreRepair& repair);

}  // namespace zar
