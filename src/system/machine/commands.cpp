#include "system/machine/commands.h"

#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/security/accounts.h"
#include "system/machine/users.h"

namespace zar {
namespace {

// Arguments, and what a program says, may hold anything: the trace gets neither.
void traceStart(const Program& program) {
    ZAR_TRACE(TR_GENERAL, "psCmdExecute: starting '%s' with %u arguments\n", program.arguments.front(),
              program.arguments.size() - 1);
}

constexpr UINT restartWindows = 2, endPrograms = 4;

}  // namespace

Rc psCmdExecute(const Program& program, ProgramResult& result) {
    result = {};
    if (program.arguments.empty()) return rc::invalidParameter;
    traceStart(program);
    std::optional<ProgramResult> ended = run(program, threadStopToken());
    if (!ended) {
        const DWORD error = GetLastError();
        if (threadStopRequested()) return rc::abortedByUser;
        ZAR_TRACE(TR_GENERAL, "psCmdExecute: not started, error %u\n", error);
        nlPrintf(2720, program.arguments.front());
        return rc::notStarted;
    }
    result = std::move(*ended);
    ZAR_TRACE(TR_GENERAL, "psCmdExecute: ended with %d, %u bytes captured\n", result.status,
              result.output.size() + result.errors.size());
    return {};
}

Rc psCmdExecute(std::u16string_view line, ProgramResult& result, Program::Output output) {
    Program program = commandLine(line);
    program.output = output;
    return psCmdExecute(program, result);
}

bool psCmdSucceeds(std::vector<std::u16string> arguments, std::string& said, Program::Output output) {
    ProgramResult result;
    const Rc rc = psCmdExecute({.arguments = std::move(arguments), .output = output}, result);
    said = std::move(result.output);
    return rc.ok() && result.status == 0;
}

Rc psCmdStart(std::u16string_view line) {
    const Program program = commandLine(line);
    traceStart(program);
    const HANDLE process = start(program);
    if (!process) return rc::notStarted;
    CloseHandle(process);
    return {};
}

Rc psCmdExecuteAsUser(Program program, std::u16string_view user, const Secret& password,
                      ProgramResult& result) {
    result = {};
    if (program.arguments.empty() || user.empty()) return rc::invalidParameter;
    LogOn logOn;
    if (const DWORD error = logOn.begin(user, password))
        return TransWin32RC(error, u"psCmdExecuteAsUser(): LogonUser");
    program.user = logOn.token();
    program.output = Program::Output::capture;
    return psCmdExecute(program, result);
}

Rc psReplaceOnReboot(std::u16string_view target, std::u16string_view source) {
    DWORD error = 0;
    // One step, not a deletion and a move: whatever fails then, one of the files is there.
    if (!uc_MoveFileEx(source, target, MOVEFILE_DELAY_UNTIL_REBOOT | MOVEFILE_REPLACE_EXISTING, error))
        return TransWin32RC(error, u"psReplaceOnReboot(): MoveFileEx");
    ZAR_TRACE(TR_LOGREPLACEONREBOOT, "psReplaceOnReboot(): '%s' will be replaced at system reboot\n", target);
    return {};
}

Rc psRebootMachine() {
    if (setProcessSecurityPrivilege(u"SeShutdownPrivilege") == ERROR_SUCCESS &&
        ExitWindowsEx(restartWindows, 0))
        return {};
    ZAR_TRACE(TR_ERROR, "psRebootMachine(): ExitWindowsEx failed: %u\n", GetLastError());
    return rc::refused;
}

std::int32_t psForceReboot() {
    if (const DWORD error = setProcessSecurityPrivilege(u"SeShutdownPrivilege"))
        return static_cast<std::int32_t>(error);
    return ExitWindowsEx(restartWindows | endPrograms, 0) ? 0 : rc::refused.number();
}

}  // namespace zar
