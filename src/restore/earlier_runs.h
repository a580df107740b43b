// What earlier runs of an interrupted restore have left at its destination.
#pragma once

#include "base/rc.h"
#include "restore/restore_list.h"
#include "restore/restore_object.h"
#include "restore/restore_spec.h"

namespace zar {

// True when the file that the entry describes is there, whole and unchanged.
bool standsAlready(const restListEntry& entry);

// True when somebody has written the file in its place after `moment`, a FILETIME value: whoever agreed to
// lose what lay there did not mean this. A date that was set back doesn't hide it.
bool writtenAfter(const restListEntry& entry, std::uint64_t moment);

// Names of one file that different runs have written become names of one file again. Asks the
// server for all names: it does not send again what has arrived. Files that the options protect
// stay as they are.
Rc joinNamesOfRuns(restoreObj& restObj, restoreSpec& spec);

}  // namespace zar
