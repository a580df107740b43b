// Errors of calls that take a name, where the errno alone does not tell the code.
#pragma once

#include "platform/errors.h"
#include "platform/names/path_map.h"

namespace zar {

// ERROR_FILE_NOT_FOUND for a missing object, ERROR_PATH_NOT_FOUND when its directory is missing,
// ERROR_NOT_READY when the file system that held it is not mounted.
DWORD nameError(const LinuxPath& path, int number);

// Why the object may not be removed, renamed or replaced, or 0: a handle of this
// process keeps it (32), or it is marked read-only (5).
DWORD refuseRemoval(const char* linuxPath);
DWORD refuseRename(const char* linuxPath);  // 32 only

}  // namespace zar
