// What earlier runs of an interrupted restore have left at its destination.
#pragma once

#include "base/rc.h"
#include "restore/choosing/restore_list.h"
#include "restore/restore_object.h"
#include "restore/restore_spec.h"

namespace zar {

// What stands in the place of a file, by the notes of its restore.
enum class Standing {
    other,        // nothing, or what was there before
    whole,        // the file, as it has come
    unproven,     // the file, but it may never have reached the disk
    writtenSince  // something that somebody has written there since, or moved
};
Standing standingOf(const restListEntry& entry);

// Names of one file that different runs have written become names of one file again. Asks the
// server for all names: it does not send again what has arrived. Files that the options protect
// stay as they are. What a run was yet to ask for when it was killed comes now, and once more what a
// computer that has stopped may have lost.
Rc joinNamesOfRuns(restoreObj& restObj, restoreSpec& spec);

}  // namespace zar
