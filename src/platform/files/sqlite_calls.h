// Calls of the system's for SQLite, which opens a database and its logs by their names.
#pragma once

#include <sys/types.h>

namespace zar {

// In place of "fchown": only a file without content is given. A closed one of somebody else's may have been
// moved there, and would be open to the owner then.
int giveEmptyLog(int file, uid_t user, gid_t group);

}  // namespace zar
