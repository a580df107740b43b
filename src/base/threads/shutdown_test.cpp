/*
 * Runs each way of ending in a child process and tells the outcomes apart by exit code: 3 when the
 * work's own stop function ran or the expected line was seen, 12 when the handler ended the
 * process, 1 when the test's setup or check failed. Events come as signals, as keys typed into a
 * pseudo-terminal or by a direct call of the handler.
 */
#include "base/threads/shutdown.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include <chrono>
#include <optional>
#include <string>
#include <thread>

#include "base/current.h"
#include "platform/processes/console.h"

namespace zar {
namespace {

// Each case runs in a process of its own, with a session that has no terminal yet.
class ShutdownDeathTest : public testing::Test {
protected:
    ShutdownDeathTest() {
        // In this style the child starts the test program afresh instead of going on from a fork,
        // so this constructor runs there too and resets the signals in the child.
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        // Shells start programs in the background so that these are ignored, and so they stay.
        for (const int key : {SIGINT, SIGQUIT}) signal(key, SIG_DFL);
    }

    // Again and again: a sanitizer may keep a signal back while the thread goes to sleep.
    [[noreturn]] static void interrupt(const char* keys, int signal) {
        while (true) {
            if (signal) kill(getpid(), signal);
            if (keys && write(terminal_, keys, 1) != 1) _exit(1);
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        }
    }
    static void openTerminal() {
        // A new session has no controlling terminal, so the terminal opened below can become it.
        // Only then does a control character written to the other side turn into a signal for this
        // process.
        setsid();
        terminal_ = posix_openpt(O_RDWR);
        if (grantpt(terminal_) != 0 || unlockpt(terminal_) != 0 || open(ptsname(terminal_), O_RDWR) < 0)
            _exit(1);
    }

    static inline int terminal_ = -1;
};

TEST_F(ShutdownDeathTest, asksWorkToEndInOrder) {
    const struct {
        const char* keys;
        int signal;
    } cases[] = {{"\x03", 0}, {"\x1c", 0}, {nullptr, SIGTERM}, {nullptr, SIGINT}};  // Ctrl-C, Ctrl-backslash
    for (const auto& c : cases)
        EXPECT_EXIT(
            {
                openTerminal();
                Shutdown shutdown;
                const Present<Shutdown> present(shutdown);
                const StopAtInterrupt work([] { _exit(3); });
                interrupt(c.keys, c.signal);
            },
            testing::ExitedWithCode(3), "");
}

TEST_F(ShutdownDeathTest, endsTheProcessWhereNothingIsLeftToAsk) {
    const auto run = [](bool works) {
        Shutdown shutdown;
        const Present<Shutdown> present(shutdown);
        {
            // This work is over before the signal comes. If its function were still in the list,
            // the exit code would be 3, not 12.
            const StopAtInterrupt over([] { _exit(3); });
        }
        // This work is asked but does not end. The first signal uses its function up, and a
        // repeated one finds nothing left to ask and ends the process with 12.
        std::optional<StopAtInterrupt> deaf;
        if (works) deaf.emplace([] {});
        interrupt(nullptr, SIGTERM);
    };
    EXPECT_EXIT(run(false), testing::ExitedWithCode(12), "");
    EXPECT_EXIT(run(true), testing::ExitedWithCode(12), "");
}

TEST_F(ShutdownDeathTest, answersTheFirstCtrlCAtOnce) {
    const auto run = [] {
        openTerminal();
        // Standard output has to be the terminal, as the handler writes its answer only there; the
        // loop below reads it back from the other side.
        dup2(open(ptsname(terminal_), O_RDWR), STDOUT_FILENO);
        Shutdown shutdown;
        const Present<Shutdown> present(shutdown);
        const StopAtInterrupt deaf([] {});
        ConsoleEventHandler(CTRL_C_EVENT);
        std::string line;
        for (char c = 0; c != '\n' && read(terminal_, &c, 1) == 1;) line += c;
        _exit(line.find("Ctrl-C again") != line.npos ? 3 : 1);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(3), "");
}

TEST(Shutdown, passesALogoffOver) {
    EXPECT_TRUE(ConsoleEventHandler(CTRL_LOGOFF_EVENT));
}

}  // namespace
}  // namespace zar
