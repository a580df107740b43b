// Commands for what few machines have: groups of files, file servers and groupware. Else they heed what
// backups of files do.
#pragma once

#include "options/table/option_use.h"

namespace zar::optionIn {

inline constexpr CommandSet fileGroups = 1ULL << 53, fileServers = 1ULL << 54, groupware = 1ULL << 55;

}  // namespace zar::optionIn
