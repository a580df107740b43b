// Two objects of one file system that take each other's name at one moment: nobody finds either name missing.
#pragma once

#include <string_view>

#include "platform/types.h"

namespace zar {

// 0, or a Win32 code: 50 where the file system can't do it.
DWORD exchangeNames(std::u16string_view one, std::u16string_view other);

}  // namespace zar
