// The snapshots that this process has taken and not given back.
#pragma once

#include <memory>
#include <string>

#include "vm/host/machines/moment.h"

namespace zar {

// Null when it is gone.
std::shared_ptr<Moment> momentOf(const InventoryObject* snapshot);

// Whether somebody has ended the job of the machine with libvirt's tools.
bool isCancelledFor(const InventoryObject* vm);

}  // namespace zar
