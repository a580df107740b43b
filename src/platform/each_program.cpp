/*
 * Lists the numbers of running programs from /proc, without the threads of the kernel, and spreads
 * indexed work over a few threads. The list is a snapshot: a program may have ended before its
 * number is used.
 */
#include "platform/each_program.h"

#include <dirent.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <set>
#include <sstream>
#include <string_view>
#include <system_error>
#include <thread>

#include "platform/machine.h"

namespace zar {

namespace {

// All threads of the kernel are children of one, which has the number 2 where it can be seen.
std::set<std::string, std::less<>> kernelThreads() {
    std::string name, children;
    char program;
    // In a container, number 2 may be an ordinary program, so the missing exe link and the name
    // must both agree; otherwise nothing is left out.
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
    std::vector<std::string> found;
    DIR* const list = opendir("/proc");
    if (!list) return found;
    while (const dirent* entry = readdir(list)) {
        const std::string_view name = entry->d_name;
        if (name[0] >= '0' && name[0] <= '9' && !others.contains(name)) found.emplace_back(name);
    }
    closedir(list);
    return found;
}

void forEachIndex(std::size_t count, const std::function<void(std::size_t)>& work) {
    constexpr std::size_t worthAThread = 16, mostThreads = 4;
    std::atomic<std::size_t> next{0};
    const auto share = [&] {
        for (std::size_t i = next++; i < count; i = next++) work(i);
    };
    // Declared after the counter, so these threads are joined before it goes away, and all indexes
    // are done on return.
    std::vector<std::jthread> others;
    // The caller counts as one: with two or more processors, 40 items give 2 threads, so one is
    // started. Fewer than 32 items stay with the caller.
    const std::size_t threads = std::min(
        {count / worthAThread, mostThreads, std::size_t{std::max(1u, std::thread::hardware_concurrency())}});
    try {
        while (others.size() + 1 < threads) others.emplace_back(share);
    } catch (const std::system_error&) {
        // The machine has no more threads: those that there are do all.
    }
    share();
}

}  // namespace zar
