// The functions of "Version.dll". Linux files carry no version records, so each look-up
// answers that there is none.
#pragma once

#include "platform/types.h"

DWORD GetFileVersionInfoSizeW(const WCHAR* file, DWORD* handle);  // 0 for a file without one
DWORD GetFileVersionInfoSizeExW(DWORD flags, const WCHAR* file, DWORD* handle);
BOOL GetFileVersionInfoW(const WCHAR* file, DWORD handle, DWORD size, void* data);
BOOL GetFileVersionInfoExW(DWORD flags, const WCHAR* file, DWORD handle, DWORD size, void* data);
BOOL VerQueryValueW(const void* data, const WCHAR* path, void** value, UINT* size);
DWORD VerLanguageNameW(DWORD language, WCHAR* buffer, DWORD size);

// Where a file belongs, and putting it there: nothing is installed this way here.
DWORD VerFindFileW(DWORD flags, const WCHAR* file, const WCHAR* system, const WCHAR* application,
                   WCHAR* current, UINT* currentSize, WCHAR* destination, UINT* destinationSize);
DWORD VerInstallFileW(DWORD flags, const WCHAR* source, const WCHAR* destination, const WCHAR* from,
                      const WCHAR* to, const WCHAR* current, WCHAR* temporary, UINT* temporarySize);
