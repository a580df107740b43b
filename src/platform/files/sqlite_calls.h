// Calls of the system's for SQLite, which opens a database and its logs by their paths. Whoever has the
// folder may have another one there each time.
#pragma once

#include <sys/types.h>

#include "platform/files/file_identity.h"

namespace zar {

// In place of "fchown": only a file without content is given. A closed one of somebody else's may have been
// moved there, and would be open to the owner then.
int giveEmptyLog(int file, uid_t user, gid_t group);

// In place of "open": notes what was opened.
int openNoted(const char* path, int flags, int mode);
// What this thread has opened last, and only once; of no disk when that was nothing.
FileIdentity takeOpened();

}  // namespace zar
