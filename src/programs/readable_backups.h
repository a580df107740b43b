// What stays readable in the backups though the options have lines with ENCRYPT.
#pragma once

#include <string>
#include <vector>

namespace zar {

class Console;
class SessionObject;

// Before a run. Who begins to encipher hears what that costs, and may take all that is stored for enciphered.
// Answers the lines of now, unless somebody has seen what they do.
std::string tellOfReadableBackups(Console& console, SessionObject& session);

// After it. Lines with ENCRYPT may fit nothing that there is: each night then stores all of it readable.
// That they don't fit all is told until somebody has seen it, who may mean it so.
void tellOfReadableFiles(Console& console, SessionObject& session,
                         const std::vector<std::u16string>& operands, const std::string& newLines);

}  // namespace zar
