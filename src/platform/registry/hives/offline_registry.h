// The registry of a machine that does not run: its hives are opened as files, changed in memory and saved
// as new files. The functions answer the Win32 error, 0 for success. Where they take no names, a null one
// means the key or value itself.
#pragma once

#include "platform/registry/registry.h"
#include "platform/security/security.h"

using ORHKEY = HANDLE;

void ORGetVersion(DWORD* major, DWORD* minor);

DWORD OROpenHive(const WCHAR* file, ORHKEY* hive);
DWORD ORCreateHive(ORHKEY* hive);
DWORD ORCloseHive(ORHKEY hive);
// In the format that this version of the system reads. ERROR_ALREADY_EXISTS when the file is there.
DWORD ORSaveHive(ORHKEY hive, const WCHAR* file, DWORD major, DWORD minor);

DWORD OROpenKey(ORHKEY above, const WCHAR* path, ORHKEY* key);
DWORD ORCloseKey(ORHKEY key);
DWORD ORCreateKey(ORHKEY above, const WCHAR* path, const WCHAR* className, DWORD options,
                  zar::SecurityBytes protection, ORHKEY* key, DWORD* disposition);
DWORD ORDeleteKey(ORHKEY above, const WCHAR* path);  // ERROR_KEY_HAS_CHILDREN while there are keys in it

struct ORKeyInfo {
    DWORD keys = 0, longestKey = 0, longestClass = 0;
    DWORD values = 0, longestValueName = 0, longestValue = 0;
    DWORD protection = 0;
    FILETIME written;
};
DWORD ORQueryInfoKey(ORHKEY key, WCHAR* className, DWORD* classSize, ORKeyInfo* info);
// ERROR_NO_MORE_ITEMS after the last one.
DWORD OREnumKey(ORHKEY key, DWORD index, WCHAR* name, DWORD* size, WCHAR* className, DWORD* classSize,
                FILETIME* written);

// The whole descriptor, all its parts.
DWORD ORGetKeySecurity(ORHKEY key, BYTE* descriptor, DWORD* size);
DWORD ORSetKeySecurity(ORHKEY key, zar::SecurityBytes descriptor);
DWORD ORGetVirtualFlags(ORHKEY key, DWORD* flags);
DWORD ORSetVirtualFlags(ORHKEY key, DWORD flags);

DWORD ORDeleteValue(ORHKEY key, const WCHAR* name);
DWORD ORGetValue(ORHKEY key, const WCHAR* path, const WCHAR* name, DWORD* type, void* data, DWORD* size);
DWORD ORSetValue(ORHKEY key, const WCHAR* name, DWORD type, const BYTE* data, DWORD size);
DWORD OREnumValue(ORHKEY key, DWORD index, WCHAR* name, DWORD* nameSize, DWORD* type, BYTE* data,
                  DWORD* size);
