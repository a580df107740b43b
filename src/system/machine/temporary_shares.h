// Shares that exist for the time of one backup.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/network/network.h"

namespace zar {

// They answer 0 or the Win32 error; an empty server is this computer.
DWORD psCreateTempShare(std::u16string_view server, const Share& share);
DWORD psDeleteTempShare(std::u16string_view server, std::u16string_view name);

// Shares a folder of this computer, "name=C:\\folder", for one user alone, who may read there. 0, the Win32
// error, or -1 for what is no such text or no name of a user.
std::int32_t psExportData(std::u16string_view share, std::u16string_view user);

}  // namespace zar
