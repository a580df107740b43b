// Hard links and symbolic links.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/types.h"

inline constexpr DWORD IO_REPARSE_TAG_MOUNT_POINT = 0xA0000003;
inline constexpr DWORD IO_REPARSE_TAG_SYMLINK = 0xA000000C;
inline constexpr DWORD IO_REPARSE_TAG_LX_CHR = 0x80000025;  // of these only whiteouts are kept

// ERROR_ALREADY_EXISTS when the name exists.
BOOL CreateHardLinkW(const WCHAR* newName, const WCHAR* existing, const SECURITY_ATTRIBUTES* security);

namespace zar {

class Folder;

// Whether a folder is the other one or lies in it, whatever names lead there.
bool liesIn(const Folder& folder, const Folder& top);

// Whether a link leads to a folder that is not in `base`, or may come to lead to one. Those of others lead
// root nowhere, and don't count.
bool leadsOut(std::u16string_view base, std::u16string_view link);

// The path as it is without symbolic links, as far as it exists. Nothing when that can't be told, as for one
// that is too long then.
std::optional<std::u16string> realPathOf(std::u16string_view path);
// The same for whom it does not matter.
std::u16string followLinks(std::u16string_view path);
// Where it leads by way of trusted links, as far as it is there. Nothing when another link is on the way.
std::optional<std::u16string> trustedPathOf(std::u16string_view path);
// For what will be changed there: a path that links of others lead to stays as it is, and so does one that
// is missing.
std::u16string followTrustedLinks(std::u16string_view path);
// The file that gets a new content: behind links that may lead there, else the link itself.
std::u16string fileToReplace(std::u16string_view path);

}  // namespace zar
