// "make backupset NODE FILE [FOLDER...]": the server sends what a node has in its backups, and the
// administrator's program writes it where he is.
#pragma once

#include <string_view>

#include "admin/state.h"
#include "base/rc.h"

namespace zar {

// "make backupset NODE name=NAME" is the server's to do.
bool admNamesSetAtServer(std::string_view command);
Rc admMakeBackupSet(admState& state, std::string_view command);

}  // namespace zar
