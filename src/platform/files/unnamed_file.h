// Files that get their name when they are whole. Until then nobody finds them, and nothing is
// left of one that is closed, or whose process is killed.
#pragma once

#include <string>
#include <string_view>

#include "platform/files/descriptor.h"
#include "platform/types.h"

namespace zar {

class Folder;

// An empty file on the file system of the folder, to be read and written. With WRITE_DAC in `access` it is
// its owner's alone until its protection is set. INVALID_HANDLE_VALUE with the last error:
// ERROR_PATH_NOT_FOUND when the folder was removed, ERROR_NOT_SUPPORTED where such files are not known.
HANDLE createUnnamedFile(const Folder& folder, DWORD access);

// One that never gets a name, for what its owner notes meanwhile. Closed, with errno set, when there can be
// none.
Descriptor scratchFileIn(const std::string& folder);

// 0, or why it has no name now: ERROR_ALREADY_EXISTS when there is an object called so.
DWORD giveName(HANDLE file, std::u16string_view name);

}  // namespace zar
