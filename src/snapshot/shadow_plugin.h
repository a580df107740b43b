// The provider plug-in of the engine's own: snapshots by platform/snapshots/. It is loaded like any
// other, as "zerez.dll".
#pragma once

#include <span>
#include <string>

#include "platform/processes/libraries.h"
#include "platform/snapshots/snapshot_set.h"

namespace zar {

std::span<const LibraryFunction> shadowPlugin();

// Ends early with ERROR_OPERATION_ABORTED when the process shall end: a dump may take hours.
DWORD takeUnlessStopped(SnapshotSet& set);

// What people should know of a snapshot that was taken.
std::u16string remarkOn(const Snapshot& snapshot, bool ofWriters);

}  // namespace zar
