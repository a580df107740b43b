// Keys of the registry as files of their own: hives. A key is saved into one, looked into from one, and
// replaced by one with the next start of the engine, which puts the old hive beside.
#pragma once

#include <functional>

#include "platform/registry/registry.h"
#include "platform/registry/registry_file.h"

// The system's own functions answer the Win32 error, 0 for success. Only its owner can read a saved hive;
// ERROR_ALREADY_EXISTS when the file is there already.
LONG RegSaveKeyW(HKEY key, const WCHAR* file, const void* security = nullptr);
// Until it is unloaded the hive is a key below the root. Its changes go back into the file then.
LONG RegLoadKeyW(HKEY root, const WCHAR* name, const WCHAR* file);
LONG RegUnLoadKeyW(HKEY root, const WCHAR* name);
// The new file is no longer needed afterwards. ERROR_FILE_NOT_FOUND for a missing key: none comes into being.
LONG RegReplaceKeyW(HKEY root, const WCHAR* name, const WCHAR* newFile, const WCHAR* oldFile);

namespace zar {

// At the engine's start. What can't be read leaves its key as it is.
void replaceRegistryKeys();

// The whole registry, for who works with branches. A change that answers an error has not been made.
DWORD lookIntoRegistry(const std::function<DWORD(RegistryKey& root)>& look);
DWORD changeRegistry(const std::function<DWORD(RegistryKey& root)>& change);
// "HKEY_LOCAL_MACHINE\SYSTEM"; empty for a handle that is no key.
std::u16string registryPathOf(HKEY root, std::u16string_view path);

}  // namespace zar
