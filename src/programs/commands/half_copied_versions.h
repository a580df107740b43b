// Restores that were killed, or stopped, while they copied files of a version that this machine keeps: some
// files are as they were then, others as before.
#pragma once

#include <string>
#include <vector>

#include "base/rc.h"

namespace zar {

class CDataContainer;
class Client;
class Console;
struct CommandLine;

// What it takes to go on with one: the words of its line, from whatever folder it was typed, without what
// makes a volume go back at once: people may have worked there since.
std::string toGoOn(const CommandLine& line, const CDataContainer& version,
                   const std::vector<std::string>& sources, const std::u16string& destination);
// For people, out of that.
std::string notComplete(const std::string& again);
// Whatever state of the same came back whole there, nobody wants the rest of an earlier one.
void endCopiesOf(const std::string& again);

// With all of them, one after the other. False when there are none.
bool tellOfHalfCopies(Console& console);
bool goOnWithHalfCopies(Client& client, Console& console, FirstFailure& failure);
bool giveUpHalfCopies(Console& console);

}  // namespace zar
