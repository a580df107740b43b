// What there is to restore or to list, for who does not know it by heart.
#pragma once

#include <string>

#include "programs/commands/commands.h"

namespace zar {

class ServerCorrTable;
class SessionObject;

// Lists of each tree the folder where it begins to branch, and what to type then. "restore" has
// restored nothing with it, so that is a failure.
Rc tellWhatThereIs(Client& client, Console& console, const CommandLine& line);

// " There are backups of /home/anna/documents.", for who has asked for something else. Empty when there
// are none.
std::string whatElseThereIs(SessionObject& session);

// Of whole volumes, older ones too.
bool hasImages(SessionObject& session, const ServerCorrTable& fileSpaces);

}  // namespace zar
