// The commands that change something; see command_table.cpp.
#pragma once

#include "storage/admin/administration.h"

namespace zar::change {

// These have the signature of AdminChange, so that rows of the command table can point to them.
// They expect AdminCommand to have checked the number of operands, as a missing one reads as
// empty.
std::uint16_t registerNode(AdminChanges& changes, const AdminCommand& command);
std::uint16_t updateNode(AdminChanges& changes, const AdminCommand& command);
std::uint16_t removeNode(AdminChanges& changes, const AdminCommand& command);
std::uint16_t deleteFileSpace(AdminChanges& changes, const AdminCommand& command);
std::uint16_t releaseBackup(AdminChanges& changes, const AdminCommand& command);
std::uint16_t updateClass(AdminChanges& changes, const AdminCommand& command);

}  // namespace zar::change
