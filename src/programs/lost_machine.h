// Backups of another machine, one that is lost, say: whose they are, and paths that mean the same
// there and here.
#pragma once

#include <string>
#include <vector>

#include "base/rc.h"
#include "filespace/server_corr_table.h"
#include "programs/console.h"
#include "storage/storage_server.h"

namespace zar {

class SessionObject;

// "MACHINE:/path", as scp and rsync have it, becomes "/path". The machine in capitals; nothing
// when no operand names one. Two are a problem: one command reads the backups of one.
std::u16string takeMachine(std::vector<std::string>& operands, std::string& problem);

// The same for a command that works as this node with what it has of a virtual machine's files: "web:/x" as
// their file space has it, "{\\\\web-UUID\\c$}/x". All else stays as it was typed.
std::string pathOfGuest(const ServerCorrTable& fileSpaces, const std::string& typed);

// Whose backups in a folder are meant: the machine's that was named, else this one's own (`own`),
// else the only one there. `others` are those that were not meant. A failure has been explained.
Rc chooseNode(StorageServer& server, Console& console, std::u16string_view machine, std::u16string_view own,
              std::u16string& node, std::vector<std::u16string>& others);

// Whether the machine that was named is not among those whose files the node has: it has a node of its own.
bool isOtherNode(SessionObject& session, std::u16string_view machine);

// From here on the paths of this process are those of the machine whose files the node has.
// `whose` is its name when it is another one. A failure has been explained.
Rc goByMachine(ServerCorrTable& fileSpaces, SessionObject& session, Console& console,
               std::u16string_view machine, std::u16string& whose, std::vector<std::u16string>& others);

}  // namespace zar
