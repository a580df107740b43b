// Hard links and symbolic links.
#pragma once

#include <string>
#include <string_view>

#include "platform/errors.h"
#include "platform/handles.h"
#include "platform/types.h"

inline constexpr DWORD IO_REPARSE_TAG_MOUNT_POINT = 0xA0000003;
inline constexpr DWORD IO_REPARSE_TAG_SYMLINK = 0xA000000C;

// 183 when the name exists.
BOOL CreateHardLinkW(const WCHAR* newName, const WCHAR* existing, const SECURITY_ATTRIBUTES* security);

// The names of a file, as paths below the root of its volume. Linux can't be asked
// for them: they are those that directory listings of this process met, and the
// one given here. `length` is the room in characters and becomes the need, the
// terminator included; 234 when the room is too small, 38 after the last name.
HANDLE FindFirstFileNameW(const WCHAR* name, DWORD flags, DWORD* length, WCHAR* linkName);
BOOL FindNextFileNameW(HANDLE search, DWORD* length, WCHAR* linkName);

namespace zar {

// True when no directory between `base` and `path` leads out of `base`, through a
// symbolic link or otherwise. The last component itself may be missing or a link.
// Restores ask this before they write where outside names tell them to.
bool staysBelow(std::u16string_view base, std::u16string_view path);

// The path as it is without symbolic links, as far as it exists.
std::u16string followLinks(std::u16string_view path);

}  // namespace zar
