// The commands that only ask; see command_table.cpp.
#pragma once

#include <string>

#include "storage/admin/administration.h"

namespace zar {

// As people see and type it.
std::string shownName(const StoredFileSpace& fileSpace);

namespace question {

// These functions are also declared through AdminAnswer in commands.h, so a change of parameters
// has to be made in both headers.
std::uint16_t nodes(AdminQuestion& question, const AdminCommand& command);
std::uint16_t fileSpaces(AdminQuestion& question, const AdminCommand& command);
std::uint16_t occupancy(AdminQuestion& question, const AdminCommand& command);
std::uint16_t classes(AdminQuestion& question, const AdminCommand& command);
std::uint16_t uses(AdminQuestion& question, const AdminCommand& command);
std::uint16_t processes(AdminQuestion& question, const AdminCommand& command);
// Damage shows in the result as well as in the text, so callers can tell a sound store from a
// damaged one.
std::uint16_t check(AdminQuestion& question, const AdminCommand& command);
// Unlike the queries above, this one writes a file at the server.
std::uint16_t makeBackupSet(AdminQuestion& question, const AdminCommand& command);
std::uint16_t backupSets(AdminQuestion& question, const AdminCommand& command);
std::uint16_t deleteBackupSet(AdminQuestion& question, const AdminCommand& command);
std::uint16_t help(AdminQuestion& question, const AdminCommand& command);

}  // namespace question
}  // namespace zar
