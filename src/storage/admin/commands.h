// What carries out each command; see command_table.cpp.
#pragma once

#include "storage/admin/administration.h"

namespace zar {

// Those that only ask.
namespace question {
AdminAnswer nodes, fileSpaces, occupancy, classes, uses, processes, check, makeBackupSet, backupSets,
    deleteBackupSet, options, halt, help;
}

// Those that change something.
namespace change {
AdminChange registerNode, updateNode, removeNode, deleteFileSpace, releaseBackup, updateClass;
}

}  // namespace zar
