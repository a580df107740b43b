// Where databases run whose files are worth something only together: nobody else can change one of them under
// their programs.
#pragma once

#include <string>
#include <vector>

namespace zar {

// Their folders, without links, and those of their table spaces.
std::vector<std::string> foldersOfRunningDatabases();

}  // namespace zar
