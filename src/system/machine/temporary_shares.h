// Shares that exist for the time of one backup.
#pragma once

#include <string_view>

#include "platform/network/network.h"

namespace zar {

// They answer 0 or the Win32 error; an empty server is this computer.
DWORD psCreateTempShare(std::u16string_view server, const Share& share);
DWORD psDeleteTempShare(std::u16string_view server, std::u16string_view name);

}  // namespace zar
