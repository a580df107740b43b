// Lines that are understood, and leave out more of what they name than people think. They are told in every
// backup, as long as they cost something.
#pragma once

#include <string>
#include <vector>

namespace zar {

class Console;
class SessionObject;
struct CommandLine;

// Names that the last backup found. They count as deleted after this one.
void warnOfGone(Console& console, const std::vector<std::u16string>& gone);

// After the run, which took these operands.
void warnOfCostlyLines(Console& console, SessionObject& session, const CommandLine& line,
                       const std::vector<std::u16string>& operands);

}  // namespace zar
