// What happens when a thread dies of a fault that nobody handles. All functions but the first may
// be called while that goes on: they use no heap and take no lock of the program's.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/types.h"

inline constexpr DWORD EXCEPTION_ACCESS_VIOLATION = 0xC0000005, EXCEPTION_IN_PAGE_ERROR = 0xC0000006,
                       EXCEPTION_ILLEGAL_INSTRUCTION = 0xC000001D, EXCEPTION_INT_DIVIDE_BY_ZERO = 0xC0000094,
                       EXCEPTION_INT_OVERFLOW = 0xC0000095, EXCEPTION_FLT_DIVIDE_BY_ZERO = 0xC000008E,
                       EXCEPTION_FLT_INVALID_OPERATION = 0xC0000090, EXCEPTION_FLT_OVERFLOW = 0xC0000091,
                       EXCEPTION_FLT_UNDERFLOW = 0xC0000093, EXCEPTION_FLT_INEXACT_RESULT = 0xC000008F,
                       EXCEPTION_DATATYPE_MISALIGNMENT = 0x80000002;
inline constexpr DWORD processAborted = 0x40000015;  // by itself: an exception that nobody caught, say

struct EXCEPTION_RECORD {
    DWORD ExceptionCode = 0;
    std::uintptr_t ExceptionAddress = 0;  // of the instruction
};
struct EXCEPTION_POINTERS {
    EXCEPTION_RECORD* ExceptionRecord = nullptr;
    void* ContextRecord = nullptr;  // the registers
};

// Runs on the thread that dies. Others that die meanwhile wait for it. The process ends in the
// usual way once it returns.
using LPTOP_LEVEL_EXCEPTION_FILTER = long (*)(EXCEPTION_POINTERS* exception);
// The filter before this one; null gives the faults back to the system.
LPTOP_LEVEL_EXCEPTION_FILTER SetUnhandledExceptionFilter(LPTOP_LEVEL_EXCEPTION_FILTER filter);

namespace zar {

struct CrashFrame {
    std::uintptr_t address = 0;
    const char* module = "";          // the file's name without its directories
    const char* function = nullptr;   // null when nobody knows
    std::uintptr_t displacement = 0;  // from the function's beginning
    const char* file = nullptr;       // of the source
    int line = 0;
};
using TakeFrame = void (*)(void* context, const CrashFrame& frame);
// From the instruction that failed outwards.
void walkCrashedStack(const EXCEPTION_POINTERS& exception, TakeFrame take, void* context);

// The memory of the process and the registers of the thread, as a core file that debuggers read.
// Only its owner can read it: there are keys and passwords in it. 0, or the error's number.
int writeCrashDump(const char* linuxPath, const EXCEPTION_POINTERS& exception);

// To the end of a file that only its owner can read.
int appendToCrashLog(const char* linuxPath, const char* text, std::size_t size);
void showCrash(const char* text, std::size_t size);  // on standard error

struct CrashTime {
    int year, month, day, hour, minute, second;
};
// Local, as far as the time zone was known when the filter was set.
CrashTime crashTime();

}  // namespace zar
