// Starting programs and asking about processes. Programs are started with an
// argument vector; no shell reads names that were put into a command line.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

namespace zar {

struct Program {
    // First the program: a path in drive form, or a name for the search path. The
    // other arguments reach it as they are, in UTF-8.
    std::vector<std::u16string> arguments;
    std::u16string directory = {};          // to start in; empty: the caller's
    std::optional<std::string> input = {};  // what it reads; nothing: the caller's standard input

    enum class Output {
        inherit,   // goes where the caller's goes
        capture,   // standard output and standard error, in the order written
        errors,    // standard error alone is captured
        separate,  // each captured for itself
    } output = Output::inherit;

    HANDLE user = nullptr;  // a logon token: runs as that user
    // Becomes somebody else's by itself: it gets neither our terminal nor files that we have open.
    bool isOthers = false;
    // Is asked to end when the thread that started it ends, killed or not: for those that are waited for.
    bool endsWithUs = false;
    std::size_t most = SIZE_MAX;  // bytes that are captured of each; what follows is lost
    // Then `run` ends it: ERROR_SEM_TIMEOUT. 0: never.
    std::chrono::milliseconds longest = {};
};

struct ProgramResult {
    int status = 0;      // the exit status; 128 + the signal's number when one ended it
    std::string output;  // whatever was captured, however much
    std::string errors;  // only with Output::separate
};

// The line as the machine's command interpreter takes it: for commands that people
// write themselves into options, never for names that the engine puts together.
Program commandLine(std::u16string_view line);

// Runs a program to its end. Nothing, with the last error set, when it could not be
// started or when the caller was asked to stop; then the program is ended. One that can't
// be ended, for it waits for a file system that never answers, is left behind.
std::optional<ProgramResult> run(const Program& program, const std::stop_token& stop = {});

// Starts one and lets it go its way. The handle can be waited for; null with the last
// error set when it did not start. Nothing is captured.
HANDLE start(const Program& program, DWORD* id = nullptr);

// The same; what the caller writes to `input` is the program's standard input, which
// ends when that handle is closed.
HANDLE startReader(const Program& program, HANDLE* input);

}  // namespace zar

HANDLE GetCurrentProcess();  // a pseudo handle
DWORD GetCurrentProcessId();

inline constexpr DWORD STILL_ACTIVE = 259;

// Any process of the machine; null with last error ERROR_INVALID_PARAMETER when there is none.
HANDLE OpenProcess(DWORD access, BOOL inherit, DWORD id);
BOOL GetExitCodeProcess(HANDLE process, DWORD* code);  // 259 while it runs
BOOL TerminateProcess(HANDLE process, DWORD code);

BOOL EnumProcesses(DWORD* ids, DWORD size, DWORD* used);  // sizes in bytes
// The first module is the program itself; its base name is the file's name.
BOOL EnumProcessModules(HANDLE process, HANDLE* modules, DWORD size, DWORD* needed);
DWORD GetModuleBaseNameW(HANDLE process, HANDLE module, WCHAR* buffer, DWORD size);

// A restart is recorded in the machine directory and left to people. ERROR_PRIVILEGE_NOT_HELD without
// the right to it.
BOOL ExitWindowsEx(UINT flags, DWORD reason);
