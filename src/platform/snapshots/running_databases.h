// Where databases run whose files are worth something only together: nobody else can change one of them under
// their programs.
#pragma once

#include <string>
#include <vector>

#include "platform/snapshots/programs_now.h"

namespace zar {

// Their folders as this machine has them, also of those in containers, without links; and their table spaces.
std::vector<std::string> foldersOfRunningDatabases(ProgramsNow& now);

}  // namespace zar
