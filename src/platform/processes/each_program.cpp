/*
 * Reads /proc to list the processes that run programs, to judge whether a number still belongs to
 * the same process, and to find the program behind a thread. The list is made of the numeric names
 * there, less the children of thread 2 where that proves to be the kernel's. Nothing is kept
 * between calls, so an answer may be out of date as soon as it is given.
 */
#include "platform/processes/each_program.h"

#include <signal.h>
#include <time.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>
#include <set>
#include <sstream>
#include <system_error>
#include <thread>

#include "platform/files/names_in.h"
#include "platform/machine.h"

namespace zar {
namespace {

// All threads of the kernel are children of one, which has the number 2 where it can be seen.
std::set<std::string, std::less<>> kernelThreads() {
    std::string name, children;
    char program;
    // A kernel thread has no executable, so the link fails with ENOENT. In a container the number
    // 2 may be an ordinary process; then the set stays empty and nothing is filtered out.
    const bool isKernels = readlink("/proc/2/exe", &program, 1) < 0 && errno == ENOENT &&
                           readWholeFile("/proc/2/comm", name) == 0 && name == "kthreadd\n";
    std::set<std::string, std::less<>> found;
    if (!isKernels || readWholeFile("/proc/2/task/2/children", children) != 0) return found;
    std::istringstream numbers(children);
    for (std::string number; numbers >> number;) found.insert(number);
    return found;
}

}  // namespace

std::vector<std::string> runningPrograms() {
    const auto others = kernelThreads();
    std::error_code error;
    std::vector<std::string> found = namesIn("/proc", error);
    std::erase_if(found, [&](const std::string& name) {
        return name[0] < '0' || name[0] > '9' || others.contains(name);
    });
    return found;
}

std::size_t threadsForPrograms(std::size_t programs) {
    constexpr std::size_t worthAThread = 16, mostThreads = 4;
    // 40 programs get 2 threads and 100 get 4, if the machine has as many. Below 16 the answer is
    // 0, as it is where the number of processors is unknown.
    return std::min({programs / worthAThread, mostThreads, std::size_t{std::thread::hardware_concurrency()}});
}

bool isStillRunning(pid_t number, std::chrono::milliseconds ago) {
    std::string line;
    if (readWholeFile("/proc/" + std::to_string(number) + "/stat", line) != 0)
        return kill(number, 0) == 0 || errno != ESRCH;            // /proc may hide those of others
    std::istringstream fields(line.substr(line.rfind(')') + 1));  // its name may hold anything
    std::string state;
    fields >> state;
    // One that was killed is listed until somebody asks how it ended.
    if (state == "Z" || state == "X") return false;
    // The state is field 3 and the beginning field 22, so fields 4 to 21 are skipped.
    constexpr int betweenStateAndBegin = 18;
    for (int i = 0; i < betweenStateAndBegin; ++i) fields >> line;
    std::int64_t begun = 0;  // in ticks since the machine was started
    timespec now = {};
    if (!(fields >> begun) || clock_gettime(CLOCK_BOOTTIME, &now) != 0) return true;
    using namespace std::chrono;
    // At 100 ticks a second, 500 ticks are 5 s after the start. With the clock at 65 s the age is
    // 60 s: true for 30 s ago, false for 90 s ago, when the number was somebody else's.
    const auto age =
        seconds(now.tv_sec) + nanoseconds(now.tv_nsec) - milliseconds(begun * 1000 / sysconf(_SC_CLK_TCK));
    return age >= ago;
}

std::optional<RunningProgram> programOfThread(std::uint32_t thread) {
    const std::string folder = "/proc/" + std::to_string(thread);
    RunningProgram program;
    std::ifstream status(folder + "/status");
    for (std::string word; program.id == 0 && status >> word;)
        if (word == "Tgid:") status >> program.id;
    if (program.id == 0) return std::nullopt;
    std::ifstream command(folder + "/cmdline");
    program.command.assign(std::istreambuf_iterator<char>(command), {});
    while (program.command.ends_with('\0')) program.command.pop_back();
    // A zero byte ends each argument. Those at the end had to go first, or they would become
    // blanks.
    std::ranges::replace(program.command, '\0', ' ');
    return program;
}

}  // namespace zar
