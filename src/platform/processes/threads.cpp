#include "platform/processes/threads.h"

#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <string>
#include <system_error>
#include <thread>
#include <unordered_map>

#include "platform/errors.h"
#include "platform/files/names_in.h"
#include "platform/table.h"

namespace {

// Kernel thread ids stay below 2^22.
constexpr unsigned kernelIdBits = 22;

DWORD newThreadId() {
    static std::mutex mutex;
    static auto* const seen = new std::unordered_map<DWORD, DWORD>;  // threads may start until the end
    const auto id = static_cast<DWORD>(syscall(SYS_gettid));
    const std::lock_guard lock(mutex);
    return id | (*seen)[id]++ << kernelIdBits;
}

constexpr std::pair<DWORD, int> niceness[] = {{IDLE_PRIORITY_CLASS, 19},  {BELOW_NORMAL_PRIORITY_CLASS, 10},
                                              {NORMAL_PRIORITY_CLASS, 0}, {ABOVE_NORMAL_PRIORITY_CLASS, -5},
                                              {HIGH_PRIORITY_CLASS, -10}, {REALTIME_PRIORITY_CLASS, -20}};

}  // namespace

DWORD GetCurrentThreadId() {
    thread_local const DWORD id = newThreadId();
    return id;
}

HANDLE GetCurrentThread() {
    return reinterpret_cast<HANDLE>(~std::uintptr_t{1});
}

void nameCurrentThread(std::u16string_view name) {
    char letters[16]{};  // memory may be short where threads start
    std::ranges::transform(name.substr(0, sizeof letters - 1), letters,
                           [](char16_t letter) { return letter < 0x80 ? static_cast<char>(letter) : '?'; });
    prctl(PR_SET_NAME, letters);
}

void Sleep(DWORD milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

BOOL SetPriorityClass(HANDLE, DWORD priorityClass) {
    const int nice = zar::valueIn(niceness, priorityClass, 20);
    if (nice > 19) return zar::failWith(ERROR_INVALID_PARAMETER);
    // Linux keeps a priority for each thread; new ones take that of their creator.
    std::error_code error;
    for (const std::string& task : zar::namesIn("/proc/self/task", error)) {
        const auto id = static_cast<id_t>(std::stoul(task));
        if (setpriority(PRIO_PROCESS, id, nice) != 0 && errno != ESRCH)
            return zar::failWith(ERROR_ACCESS_DENIED);
    }
    return TRUE;
}

BOOL SetThreadPriority(HANDLE thread, int priority) {
    if (thread != GetCurrentThread()) return zar::failWith(ERROR_INVALID_HANDLE);
    const int nice = std::clamp(-priority, -20, 19);
    const auto id = static_cast<id_t>(syscall(SYS_gettid));
    return setpriority(PRIO_PROCESS, id, nice) == 0 ? TRUE : zar::failWith(ERROR_ACCESS_DENIED);
}

int GetThreadPriority(HANDLE) {
    return -getpriority(PRIO_PROCESS, static_cast<id_t>(syscall(SYS_gettid)));
}
