// Folders from which code may be loaded.
#pragma once

#include <string_view>

namespace zar {

// The folder belongs to an administrator, and nobody else can write there.
bool isOnlyAdministrators(std::u16string_view folder);

}  // namespace zar
