// A folder is held open from the moment it is made. Who may exchange names there gets nothing by that:
// whatever is done with it later is done to what was made, not to what has its name by then.
//
//     const Descriptor letters = makeFolder(data.number(), "letters", 0700);
#pragma once

#include <sys/types.h>

#include <string_view>

#include "platform/files/descriptor.h"
#include "platform/files/folder.h"
#include "platform/security/security.h"

namespace zar {

// In an open one. Not open with errno: EEXIST also for one that somebody has put there meanwhile.
Descriptor makeFolder(int in, const char* name, mode_t mode);

// The same with its protection, and with a Win32 code. Without one it is for everybody, as the umask has it.
Descriptor makeFolder(int in, const char* name, SecurityBytes protection, DWORD& error);

// The same in a folder that is handed on. ERROR_FILE_INVALID: somebody has put another one there already.
FolderPtr makeFolder(const Folder& in, std::u16string_view name, SecurityBytes protection, DWORD& error);

// Whether what is made there is its maker's. On FAT and NTFS all is whose the mount says, and as open; a
// server may take root for nobody.
bool keepsRights(int folder);

}  // namespace zar
