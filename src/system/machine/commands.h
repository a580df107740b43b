// Running other programs. A program that the engine composes is an argument vector; only
// lines that people wrote themselves go to the command interpreter.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "base/secret.h"
#include "platform/processes/process.h"
#include "system/codes.h"

namespace zar {

// Waits for the end. rc::notStarted when the program could not be started, with message
// 2720; whatever status it ends with stands in the result.
Rc psCmdExecute(const Program& program, ProgramResult& result);
Rc psCmdExecute(std::u16string_view line, ProgramResult& result,
                Program::Output output = Program::Output::inherit);
// Whether it could be started and has ended well. `said`: what it wrote.
bool psCmdSucceeds(std::vector<std::u16string> arguments, std::string& said,
                   Program::Output output = Program::Output::capture);

// Lets it run by itself.
Rc psCmdStart(std::u16string_view line);

// Captures what the program writes. Names and passwords that are missing are
// rc::invalidParameter; a log-on that fails gives its mapped error.
Rc psCmdExecuteAsUser(Program program, std::u16string_view user, const Secret& password,
                      ProgramResult& result);

// --- Things left to the next start of the machine ---

// The file is replaced when the engine starts next; until then, and if the new file is gone
// by then, it stays as it is.
Rc psReplaceOnReboot(std::u16string_view target, std::u16string_view source);

// Asks for a restart. rc::refused when this process may not.
Rc psRebootMachine();
// The same for who does not wait until all programs agree to end: 0, the error of who may not, or -1.
std::int32_t psForceReboot();

}  // namespace zar
