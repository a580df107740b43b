// What a thread can ask about itself, and priorities.
#pragma once

#include <string_view>

#include "platform/types.h"

// The kernel's thread id, unique on the machine while the thread lives. Where the
// kernel gives a number again that this process has seen, the high bits count, so
// an id that a table still holds never comes to mean another thread.
DWORD GetCurrentThreadId();

HANDLE GetCurrentThread();  // a pseudo handle: means whoever uses it

// Debuggers and `top -H` show the name of the calling thread, its first 15 letters.
void nameCurrentThread(std::u16string_view name);

void Sleep(DWORD milliseconds);

inline constexpr DWORD NORMAL_PRIORITY_CLASS = 0x20;
inline constexpr DWORD IDLE_PRIORITY_CLASS = 0x40;
inline constexpr DWORD HIGH_PRIORITY_CLASS = 0x80;
inline constexpr DWORD REALTIME_PRIORITY_CLASS = 0x100;
inline constexpr DWORD BELOW_NORMAL_PRIORITY_CLASS = 0x4000;
inline constexpr DWORD ABOVE_NORMAL_PRIORITY_CLASS = 0x8000;

// Thread priorities run from -15 (idle) over 0 (normal) to 15. Both calls fail with
// last error ERROR_ACCESS_DENIED when the process may not raise a priority.
BOOL SetPriorityClass(HANDLE process, DWORD priorityClass);  // the calling process
BOOL SetThreadPriority(HANDLE thread, int priority);         // the calling thread
int GetThreadPriority(HANDLE thread);                        // the same
