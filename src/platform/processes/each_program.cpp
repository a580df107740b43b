#include "platform/processes/each_program.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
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
    return std::min({programs / worthAThread, mostThreads, std::size_t{std::thread::hardware_concurrency()}});
}

}  // namespace zar
