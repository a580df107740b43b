/*
 * Catches the signals of a crash, passes them to the filter as an exception, and provides what a
 * report needs: the stack with names and lines, a log, and the time. SetUnhandledExceptionFilter
 * prepares beforehand what a dying process could not do reliably: debug information, a separate
 * stack and the time zone's offset. When a signal comes, onFault lets one thread call the filter,
 * then restores the earlier actions, so that the fault meets them when it happens again.
 */
#include "platform/processes/crashes.h"

#include <backtrace.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <time.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <iterator>

#include "platform/table.h"

namespace zar {
namespace {

constexpr int faults[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};

std::atomic<LPTOP_LEVEL_EXCEPTION_FILTER> filter{nullptr};
// Set by the first thread that fails and not reset; the others wait in onFault.
std::atomic<bool> reporting{false};
struct sigaction before[std::size(faults)];
backtrace_state* symbols = nullptr;
long secondsEast = 0;

// A stack that has overflowed holds no report.
alignas(16) char ownStack[256 * 1024];

constexpr std::pair<int, DWORD> faultsOfNumbers[] = {
    {FPE_INTDIV, EXCEPTION_INT_DIVIDE_BY_ZERO}, {FPE_INTOVF, EXCEPTION_INT_OVERFLOW},
    {FPE_FLTDIV, EXCEPTION_FLT_DIVIDE_BY_ZERO}, {FPE_FLTOVF, EXCEPTION_FLT_OVERFLOW},
    {FPE_FLTUND, EXCEPTION_FLT_UNDERFLOW},      {FPE_FLTRES, EXCEPTION_FLT_INEXACT_RESULT}};

// Arithmetic faults that the table lacks count as invalid operations, and SIGABRT falls to the
// default.
DWORD codeOf(const siginfo_t& info) {
    switch (info.si_signo) {
        case SIGSEGV:
            return EXCEPTION_ACCESS_VIOLATION;
        case SIGBUS:
            return info.si_code == BUS_ADRALN ? EXCEPTION_DATATYPE_MISALIGNMENT : EXCEPTION_IN_PAGE_ERROR;
        case SIGILL:
            return EXCEPTION_ILLEGAL_INSTRUCTION;
        case SIGFPE:
            return valueIn(faultsOfNumbers, info.si_code, EXCEPTION_FLT_INVALID_OPERATION);
        default:
            return processAborted;
    }
}

std::uintptr_t instructionOf(const void* context) {
    return static_cast<std::uintptr_t>(static_cast<const ucontext_t*>(context)->uc_mcontext.gregs[REG_RIP]);
}

void giveBack() {
    for (std::size_t i = 0; i < std::size(faults); ++i) sigaction(faults[i], &before[i], nullptr);
}

void onFault(int signal, siginfo_t* info, void* context) {
    // The first thread tells all there is to tell, and ends the process.
    while (reporting.exchange(true)) pause();
    EXCEPTION_RECORD record{codeOf(*info), instructionOf(context)};
    EXCEPTION_POINTERS exception{&record, context};
    if (const auto tell = filter.load()) (void)tell(&exception);
    // On return the failing instruction runs once more and now meets the earlier action, which by
    // default ends the process with the original signal.
    giveBack();
    // Codes up to 0 mean that a process sent the signal, as abort() does. It is blocked until this
    // handler returns and is delivered then.
    if (info->si_code <= 0) raise(signal);  // nothing would fail again by itself
}

// --- The stack ---

struct Walk {
    // The address of the crash, where the report is to begin.
    std::uintptr_t from;
    // Turns true at that address and stays so for the callers that follow.
    bool begun;
    TakeFrame take;
    void* context;
    int frames;
};

const char* baseName(const char* path) {
    const char* const slash = path ? std::strrchr(path, '/') : nullptr;
    return slash ? slash + 1 : path ? path : "";
}

void noteSymbol(void* frame, std::uintptr_t address, const char* name, std::uintptr_t start, std::uintptr_t) {
    if (!name) return;
    static_cast<CrashFrame*>(frame)->function = name;
    static_cast<CrashFrame*>(frame)->displacement = address - start;
}

// Of functions that were built into one another the innermost comes first, and counts.
int noteLine(void* data, std::uintptr_t, const char* file, int line, const char*) {
    auto& frame = *static_cast<CrashFrame*>(data);
    // 0 lets the search go on to the next function out, and 1 ends it at the first usable line.
    if (!file || line == 0) return 0;
    frame.file = file;
    frame.line = line;
    return 1;
}

// A failed lookup leaves the frame's fields as they were, and the walk continues.
void ignoreError(void*, const char*, int) {}

int noteFrame(void* data, std::uintptr_t address) {
    // Endless recursion would otherwise fill the report.
    constexpr int most = 200;
    auto& walk = *static_cast<Walk*>(data);
    // What tells of the crash stands above it. Return addresses are one behind their call here.
    walk.begun = walk.begun || address == walk.from || address + 1 == walk.from;
    // All ones is what a return address of zero becomes when one is taken away, and is no frame.
    if (!walk.begun || address + 1 == 0) return 0;
    CrashFrame frame;
    frame.address = address;
    Dl_info module{};
    if (dladdr(reinterpret_cast<void*>(address), &module) != 0) frame.module = baseName(module.dli_fname);
    backtrace_syminfo(symbols, address, noteSymbol, ignoreError, &frame);
    backtrace_pcinfo(symbols, address, noteLine, ignoreError, &frame);
    walk.take(walk.context, frame);
    return ++walk.frames >= most;
}

int ignoreFrame(void*, std::uintptr_t) {
    return 1;
}

}  // namespace

// Calls take for each frame, innermost first. The second walk runs only if the first has met the
// crash address nowhere.
void walkCrashedStack(const EXCEPTION_POINTERS& exception, TakeFrame take, void* context) {
    Walk walk{exception.ExceptionRecord->ExceptionAddress, false, take, context, 0};
    if (symbols) backtrace_simple(symbols, 0, noteFrame, ignoreError, &walk);
    // A jump to nowhere has no frame: then the whole way is told.
    walk.begun = true;
    if (symbols && walk.frames == 0) backtrace_simple(symbols, 0, noteFrame, ignoreError, &walk);
}

// Uses system calls alone, without stdio's buffers and locks. It goes on after partial writes and
// EINTR, and answers 0 or an errno value.
int appendToCrashLog(const char* linuxPath, const char* text, std::size_t size) {
    const int file = open(linuxPath, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NOFOLLOW, 0600);
    if (file < 0) return errno;
    int error = 0;
    while (size > 0 && error == 0) {
        const ssize_t written = write(file, text, size);
        if (written < 0 && errno != EINTR) error = errno;
        if (written <= 0) continue;
        text += written;
        size -= static_cast<std::size_t>(written);
    }
    if (close(file) != 0 && error == 0) error = errno;
    return error;
}

void showCrash(const char* text, std::size_t size) {
    if (write(STDERR_FILENO, text, size) < 0) {
        // Nobody reads it there: the log has it, too.
    }
}

CrashTime crashTime() {
    // Days since 1970 become a date without the time zone's files and locks.
    const std::int64_t now = time(nullptr) + secondsEast;
    // The remainder of a negative number is negative in C++: -1 becomes 86399, the last second of
    // the day before.
    const std::int64_t second = ((now % 86400) + 86400) % 86400;
    std::int64_t days = (now - second) / 86400 + 719468;  // since 0000-03-01
    // An era is 400 years, or 146097 days. Years are counted from March, so that a leap day is the
    // last of its year.
    const std::int64_t era = days / 146097;
    days %= 146097;
    // Day 719468, 1970-01-01, is era 4 and day 135080 of it, thus year 369 and day 306, month 10.
    // The return below makes that 369 + 1600 + 1 = 1970, month 1, day 1.
    const std::int64_t year = (days - days / 1460 + days / 36524 - days / 146096) / 365;
    const std::int64_t day = days - (365 * year + year / 4 - year / 100), month = (5 * day + 2) / 153;
    return {static_cast<int>(year + era * 400 + (month >= 10)),
            static_cast<int>(month < 10 ? month + 3 : month - 9),
            static_cast<int>(day - (153 * month + 2) / 5 + 1),
            static_cast<int>(second / 3600),
            static_cast<int>(second / 60 % 60),
            static_cast<int>(second % 60)};
}

}  // namespace zar

// Answers the filter that was set before, or null. The signals are taken over only when there was
// none; replacing one filter by another changes just the pointer.
LPTOP_LEVEL_EXCEPTION_FILTER SetUnhandledExceptionFilter(LPTOP_LEVEL_EXCEPTION_FILTER filter) {
    using namespace zar;
    const LPTOP_LEVEL_EXCEPTION_FILTER last = zar::filter.exchange(filter);
    // The signals go back to what they did before the first filter came.
    if (last && !filter) giveBack();
    if (last || !filter) return last;

    // Kept for good and used again if a filter is set later; the 1 allows use from several
    // threads.
    if (!symbols) symbols = backtrace_create_state(nullptr, 1, ignoreError, nullptr);
    if (symbols) backtrace_simple(symbols, 0, ignoreFrame, ignoreError, nullptr);  // loads what it needs
    const time_t now = time(nullptr);
    tm local{};
    // The offset stays as it is now, even if daylight saving time changes while the process runs.
    if (localtime_r(&now, &local)) secondsEast = local.tm_gmtoff;
    stack_t stack{};
    stack.ss_sp = ownStack;
    stack.ss_size = sizeof ownStack;
    // An alternate stack belongs to the thread that sets it, here the caller.
    sigaltstack(&stack, nullptr);
    struct sigaction action {};
    action.sa_sigaction = onFault;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (std::size_t i = 0; i < std::size(faults); ++i) sigaction(faults[i], &action, &before[i]);
    return nullptr;
}
