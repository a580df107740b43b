#include "base/shutdown.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "base/current.h"
#include "platform/console.h"

namespace zar {
namespace {

// Each case runs in a process of its own, with a session that has no terminal yet.
class ShutdownDeathTest : public testing::Test {
protected:
    ShutdownDeathTest() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

    [[noreturn]] static void waitFor(const char* keys, int signal) {
        setsid();
        const int terminal = keys ? posix_openpt(O_RDWR) : -1;
        if (keys &&
            (grantpt(terminal) != 0 || unlockpt(terminal) != 0 || open(ptsname(terminal), O_RDWR) < 0))
            _exit(1);
        Shutdown shutdown;
        const Present<Shutdown> present(shutdown);
        // Until it is heard: a sanitizer may keep a signal back while the thread goes to sleep.
        alarm(60);
        std::thread([=] {
            while (true) {
                if (signal) kill(getpid(), signal);
                if (keys && write(terminal, keys, 1) != 1) _exit(1);
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
            }
        }).detach();
        _exit(psWaitForShutdown().ok() ? 3 : 1);
    }
};

TEST_F(ShutdownDeathTest, endsTheProcessAtOnceWhenInterruptedAtATerminal) {
    EXPECT_EXIT(waitFor("\x03", 0), testing::ExitedWithCode(12), "");
}

TEST_F(ShutdownDeathTest, isWishedForByEveryOtherEvent) {
    EXPECT_EXIT(waitFor("\x1c", 0), testing::ExitedWithCode(3), "");  // Ctrl-backslash
    EXPECT_EXIT(waitFor(nullptr, SIGTERM), testing::ExitedWithCode(3), "");
    EXPECT_EXIT(waitFor(nullptr, SIGINT), testing::ExitedWithCode(3), "");  // nobody at a terminal
}

TEST(Shutdown, passesALogoffOver) {
    Shutdown shutdown;
    const Present<Shutdown> present(shutdown);
    EXPECT_TRUE(ConsoleEventHandler(CTRL_LOGOFF_EVENT));
    ConsoleEventHandler(CTRL_CLOSE_EVENT);
    EXPECT_TRUE(psWaitForShutdown().ok());
    EXPECT_TRUE(psWaitForShutdown().ok());  // it stays wished for
}

}  // namespace
}  // namespace zar
