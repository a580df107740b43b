// Two objects of one file system that take each other's name at one moment: nobody finds either name missing.
#pragma once

#include <string_view>

#include "platform/types.h"

namespace zar {

// 0, or a Win32 code: ERROR_NOT_SUPPORTED where the file system can't do it.
DWORD exchangeNames(std::u16string_view one, std::u16string_view other);

// For a folder that will take the place of another one: whom that lets in, this does, and its owner.
DWORD letInLike(std::u16string_view folder, std::u16string_view other);

}  // namespace zar
