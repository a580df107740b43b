// The machine's registry: keys that hold keys and typed values, in one file of the
// machine directory that only its owner can read. Every change is on disk when the
// call returns; processes that write at once lose nothing, and a kill leaves the
// file as it was before or after the change. Names are told apart without case.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

using HKEY = HANDLE;

inline const HKEY HKEY_CLASSES_ROOT = reinterpret_cast<HKEY>(std::uintptr_t{0x80000000});
inline const HKEY HKEY_CURRENT_USER = reinterpret_cast<HKEY>(std::uintptr_t{0x80000001});
inline const HKEY HKEY_LOCAL_MACHINE = reinterpret_cast<HKEY>(std::uintptr_t{0x80000002});
inline const HKEY HKEY_USERS = reinterpret_cast<HKEY>(std::uintptr_t{0x80000003});

inline constexpr DWORD KEY_READ = 0x20019;
inline constexpr DWORD KEY_WRITE = 0x20006;
inline constexpr DWORD KEY_ALL_ACCESS = 0xF003F;

inline constexpr DWORD REG_NONE = 0;
inline constexpr DWORD REG_SZ = 1;
inline constexpr DWORD REG_EXPAND_SZ = 2;
inline constexpr DWORD REG_BINARY = 3;
inline constexpr DWORD REG_DWORD = 4;
inline constexpr DWORD REG_MULTI_SZ = 7;
inline constexpr DWORD REG_QWORD = 11;

// The utility library's functions: non-zero is success, `error` receives the Win32
// error. A missing key or value is error 2. Sizes are in bytes, terminators included.

BOOL RegOpenPathEx(HKEY root, std::u16string_view path, HKEY& key, DWORD& error, DWORD access = KEY_READ);
BOOL RegCreatePathEx(HKEY root, std::u16string_view path, HKEY& key, DWORD& error,
                     DWORD access = KEY_ALL_ACCESS);

// Only this computer has a registry here: any other name gives error ERROR_BAD_NETPATH.
BOOL connectRegistry(const WCHAR* computer, HKEY root, HKEY& connected, DWORD& error);

// With a null buffer only type and size are set; ERROR_MORE_DATA when the buffer is too small.
BOOL getRegValue(HKEY key, std::u16string_view name, void* buffer, DWORD& type, DWORD& size, DWORD& error);
BOOL setRegValue(HKEY key, std::u16string_view name, const void* data, DWORD type, DWORD size, DWORD& error);
BOOL deleteRegValue(HKEY key, std::u16string_view name, DWORD& error);
BOOL deleteRegKey(HKEY root, std::u16string_view path, DWORD& error);  // with all that is in it

// A value with its name. It owns its data: nothing to free.
struct RegValueNode {
    std::u16string name;
    DWORD type = REG_NONE;
    std::vector<BYTE> data;

    // The text without its terminator; of a REG_MULTI_SZ its strings, of others one.
    std::u16string text() const;
    std::vector<std::u16string> texts() const;
};

// The last element of the path is the value's name.
BOOL RegGetSingleValue(HKEY root, std::u16string_view path, RegValueNode& node);

// All values, or the names of all subkeys, in the order of their names.
BOOL RegLoadValueNode(HKEY key, std::vector<RegValueNode>& values);
BOOL RegLoadKeyNode(HKEY key, std::vector<std::u16string>& names);

// The system's own functions answer the Win32 error, 0 for success.
LONG RegOpenKeyExW(HKEY root, const WCHAR* path, DWORD options, DWORD access, HKEY* key);
LONG RegQueryValueExW(HKEY key, const WCHAR* name, DWORD* reserved, DWORD* type, BYTE* data, DWORD* size);
LONG RegSetValueExW(HKEY key, const WCHAR* name, DWORD reserved, DWORD type, const BYTE* data, DWORD size);
LONG RegCloseKey(HKEY key);

namespace zar {

// A key that is open while this stands. Null where there is none, and then `error` says why.
class RegKey : NoCopy {
public:
    enum class Missing { stays, isMade };
    RegKey(HKEY root, std::u16string_view path, DWORD access = KEY_READ, Missing missing = Missing::stays) {
        const auto open = missing == Missing::isMade ? RegCreatePathEx : RegOpenPathEx;
        if (!open(root, path, key_, error_, access)) key_ = nullptr;
    }
    ~RegKey() {
        if (key_) RegCloseKey(key_);
    }

    HKEY get() const { return key_; }
    DWORD error() const { return error_; }

private:
    HKEY key_ = nullptr;
    DWORD error_ = 0;
};
inline bool registryHas(HKEY root, std::u16string_view path) {
    return RegKey(root, path).get();
}

// The file of this machine's registry, if this process has found it damaged; what can be read of it counts.
std::string damagedRegistry();

// The text of a value, nothing when it is missing or no text.
std::optional<std::u16string> registryText(HKEY root, std::u16string_view path, std::u16string_view name);

}  // namespace zar
