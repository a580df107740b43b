// What this library must remember of a machine between runs. It lies in the home, in the machine's folder.
#pragma once

#include <string>
#include <vector>

#include "base/rc.h"

namespace zar {

// Whatever happens, a reader finds the old text or the new, whole.
Rc replaceStateFile(const std::string& file, const std::string& text);
// "…/vm/UUID/NAME"; its folder is made. Empty when the engine has no home.
std::string stateFile(const std::string& uuid, const std::string& name);

// None when it is missing. `isUnread`: it is there, and can't be read now.
std::vector<std::string> linesOf(const std::string& file, bool* isUnread = nullptr);
Rc replaceLines(const std::string& file, const std::vector<std::string>& lines);

// Folders with disks of machines that were backed up: they are there for their restores, too.
std::vector<std::string> knownFolders(bool* isUnread = nullptr);
void rememberFolder(const std::string& folder);

}  // namespace zar
