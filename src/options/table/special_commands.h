// Commands for what few machines have: groups of files, file servers and groupware. Else they heed what
// backups of files do.
#pragma once

#include "options/table/option_use.h"

namespace zar::optionIn {

inline constexpr CommandSet fileGroups = 1ULL << 54, fileServers = 1ULL << 55, groupware = 1ULL << 56;
// What only some of them have.
inline constexpr CommandSet queryGroup = 1ULL << 58, deleteGroup = 1ULL << 59, restoreSpecial = 1ULL << 60;

}  // namespace zar::optionIn
