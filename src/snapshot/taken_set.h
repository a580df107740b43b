// Snapshots that the engine takes itself: by its plug-in, and for local versions.
#pragma once

#include <string>

#include "platform/snapshots/snapshot_set.h"

namespace zar {

// Ends early with ERROR_OPERATION_ABORTED when the process shall end: a dump may take hours.
DWORD takeUnlessStopped(SnapshotSet& set);

// What people should know of a snapshot that was taken.
std::u16string remarkOn(const Snapshot& snapshot, bool ofWriters);

}  // namespace zar
