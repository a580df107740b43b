// The Win32 file calls that take a name, for the engine's texts and path
// lengths. Each adds the long-path prefix, so that the name means exactly the
// object spelled so, and answers what the call of its name answers, with the
// Win32 error in `error` (0 after success). A name over the engine's limit of
// 6256 characters (6001 for a new directory) fails with 206.
#pragma once

#include <string>
#include <string_view>

#include "platform/files/files.h"
#include "platform/files/small_file.h"

namespace zar {

// "\\?\" before a drive path, "\\?\UNC" in place of a server path's first
// backslash; other names, device names among them, stay as they are.
std::u16string w32AddLongPathPrefix(std::u16string_view name);

HANDLE uc_CreateFile(std::u16string_view name, DWORD access, DWORD share, DWORD disposition, DWORD flags,
                     DWORD& error, const SECURITY_ATTRIBUTES* security = nullptr);
// What is there itself, be it a directory or a link.
HANDLE uc_OpenObject(std::u16string_view name, DWORD access, DWORD& error,
                     DWORD share = FILE_SHARE_READ | FILE_SHARE_WRITE);
HANDLE uc_OpenSmallFile(std::u16string_view name, DWORD access, DWORD share, DWORD flags, SmallFile& file,
                        DWORD& error);
bool uc_CreateDirectory(std::u16string_view name, DWORD& error,
                        const SECURITY_ATTRIBUTES* security = nullptr);
bool uc_DeleteFile(std::u16string_view name, DWORD& error);
bool uc_RemoveDirectory(std::u16string_view name, DWORD& error);
bool uc_MoveFile(std::u16string_view from, std::u16string_view to, DWORD& error);
// An empty new name with MOVEFILE_DELAY_UNTIL_REBOOT deletes the file then.
bool uc_MoveFileEx(std::u16string_view from, std::u16string_view to, DWORD flags, DWORD& error);
HANDLE uc_FindFirstFile(std::u16string_view pattern, WIN32_FIND_DATAW& found, DWORD& error);
bool uc_FindNextFile(HANDLE search, WIN32_FIND_DATAW& found, DWORD& error);
DWORD uc_GetFileAttributes(std::u16string_view name, DWORD& error);
DWORD uc_GetFileAttributesEx(std::u16string_view name, WIN32_FILE_ATTRIBUTE_DATA& data);  // the error itself
bool uc_SetFileAttributes(std::u16string_view name, DWORD attributes, DWORD& error);

// A directory for reading, writing and access to its security.
DWORD getDirectoryHandle(std::u16string_view name, HANDLE& directory);  // the error itself

}  // namespace zar
