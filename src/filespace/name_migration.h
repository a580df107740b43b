// File spaces that older clients registered under another name of the same volume get the
// name that is used now, before it is looked for.
#pragma once

#include "base/rc.h"
#include "system/volumes/file_systems.h"

namespace zar {

class SessionObject;

// From the volume's label to its name in the network. When both exist, or the label is
// another drive's, it stays as it is.
Rc fsNameMigrate(SessionObject& session, const fsStatInfo_t& info);

// Among file spaces whose names differ in case only the volume's own name goes to the one
// that has it, else to the one that was backed up last; the others become "NAME_save_01" and
// so on. Only for names that are one and the same whatever their case.
Rc fsNameMigrateVMP(SessionObject& session, const fsStatInfo_t& info);

}  // namespace zar
