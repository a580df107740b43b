/*
 * Checks that a thread stuck in a file system that never answers comes free when end() is called
 * again and again. This runs in a forked process, which may mount things and hang without harm to
 * the other tests. Where the system lacks what is needed, the test is skipped.
 */
#include "platform/volumes/silent_mounts.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <string>
#include <thread>

#include "platform/machine.h"
#include "platform/test_machine.h"
#include "platform/volumes/test_silent_mount.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

// An exit code of the forked process, apart from 0 for success and from the -1 of one that was
// ended.
constexpr int notHere = 2;

int endsOneThatIsAsked(const std::string& folder) {
    std::string wait = "0";  // of the process that waits for this one
    // The parent soon sleeps until this process ends, so its wait must get a name. If it stays "0"
    // for 500 looks of 10 ms, the kernel doesn't tell.
    for (int look = 0; wait == "0" && look < 500; ++look) {
        std::this_thread::sleep_for(10ms);
        if (readWholeFile("/proc/" + std::to_string(getppid()) + "/wchan", wait) != 0) return notHere;
    }
    if (wait == "0" || !mountSilent(folder)) return notHere;
    if (mount("fusectl", "/sys/fs/fuse/connections", "fusectl", 0, nullptr) != 0 && errno != EBUSY)
        return notHere;
    std::atomic<bool> isOver = false;
    std::thread asks([&] {
        struct stat facts;
        // What stat answers doesn't matter, only that it comes back.
        static_cast<void>(stat((folder + "/letter").c_str(), &facts));
        isOver = true;
    });
    SilentMounts silent(1s);  // what was there before has ten times as long
    while (!isOver) {         // else an alarm ends this process
        silent.end();
        std::this_thread::sleep_for(10ms);
    }
    asks.join();
    return 0;
}

TEST(SilentMounts, areEndedWhenThisProcessWaitsForThem) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "a process that was forked can't start threads here";
#endif
    const TestMachine machine;
    const std::string folder = machine.linuxPath("over");
    ASSERT_EQ(mkdir(folder.c_str(), 0755), 0);
    const int answer = answerOfProcess([&] { return endsOneThatIsAsked(folder); });
    if (answer == notHere) GTEST_SKIP() << "needs root, FUSE and a kernel that tells what threads wait for";
    EXPECT_EQ(answer, 0);
}

}  // namespace
}  // namespace zar
