#include "platform/processes/still_running.h"

#include <signal.h>
#include <time.h>
#include <unistd.h>

#include <cerrno>
#include <sstream>
#include <string>

#include "platform/machine.h"

namespace zar {

bool isStillRunning(pid_t number, std::chrono::milliseconds ago) {
    std::string line;
    if (readWholeFile("/proc/" + std::to_string(number) + "/stat", line) != 0)
        return kill(number, 0) == 0 || errno != ESRCH;            // /proc may hide those of others
    std::istringstream fields(line.substr(line.rfind(')') + 1));  // its name may hold anything
    std::string state;
    fields >> state;
    // One that was killed is listed until somebody asks how it ended.
    if (state == "Z" || state == "X") return false;
    constexpr int betweenStateAndBegin = 18;
    for (int i = 0; i < betweenStateAndBegin; ++i) fields >> line;
    std::int64_t begun = 0;  // in ticks since the machine was started
    timespec now = {};
    if (!(fields >> begun) || clock_gettime(CLOCK_BOOTTIME, &now) != 0) return true;
    using namespace std::chrono;
    const auto age =
        seconds(now.tv_sec) + nanoseconds(now.tv_nsec) - milliseconds(begun * 1000 / sysconf(_SC_CLK_TCK));
    return age >= ago;
}

}  // namespace zar
