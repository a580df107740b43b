// The file behind the registry: text, one line a key or value, that people can read.
//
//   zar registry 1
//   key "HKEY_LOCAL_MACHINE\\SOFTWARE\\OKV"
//   "Path" = text "C:\\Program Files\\x"     type 1, with its terminator
//   "Count" = number 5                       type 4
//   "Key" = 3 0a1b2c                         any other: type, then bytes
//
// In quotes, \uXXXX stands for a unit that is not plain text, \" and \\ for themselves.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

namespace zar {

struct RegistryValue {
    std::u16string name;  // as it was first spelled
    DWORD type = 0;
    std::vector<BYTE> data;
};

// Keys and values are found by their names in upper case.
struct RegistryKey {
    std::u16string name;
    std::map<std::u16string, RegistryValue> values;
    std::map<std::u16string, std::unique_ptr<RegistryKey>> keys;
};

std::string writeRegistry(const RegistryKey& root);

// False for a file that is damaged; what stands before the damage is read.
bool readRegistry(std::string_view text, RegistryKey& root);

// The key at a path below another, each name without case; null when it is missing
// and not to be made.
RegistryKey* findKey(RegistryKey& root, std::u16string_view path, bool make);

std::u16string registryName(std::u16string_view name);  // as maps hold it

}  // namespace zar
