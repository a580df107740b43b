/*
 * Tests the console against real signals and pseudo terminals. The signal test sends events to its
 * own process and waits for the watcher thread to report them through lastEvent. The key tests
 * fork a child whose standard streams are a new terminal; it reports by its exit status, and in
 * one test also by text that the parent reads from the other end.
 */
#include "platform/processes/console.h"

#include <gtest/gtest.h>
#include <pty.h>
#include <signal.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <atomic>

namespace zar {
namespace {

// 99 is none of the events, and stands for "nothing has come yet".
std::atomic<DWORD> lastEvent{99};

BOOL note(DWORD event) {
    lastEvent = event;
    lastEvent.notify_all();
    return TRUE;
}

BOOL passOn(DWORD) {
    return FALSE;
}

TEST(Console, signalsBecomeEvents) {
    // Shells start programs in the background so that some are ignored, and so they stay.
    for (const int signal : {SIGINT, SIGQUIT, SIGHUP, SIGTERM}) ::signal(signal, SIG_DFL);
    ASSERT_TRUE(SetConsoleCtrlHandler(note, TRUE));
    // Added last and therefore asked first: the event reaches note only if a FALSE is passed on.
    ASSERT_TRUE(SetConsoleCtrlHandler(passOn, TRUE));
    for (const DWORD event : {CTRL_C_EVENT, CTRL_BREAK_EVENT, CTRL_CLOSE_EVENT, CTRL_SHUTDOWN_EVENT}) {
        lastEvent = 99;
        ASSERT_TRUE(GenerateConsoleCtrlEvent(event, 0));
        // Blocks until the watcher thread has stored something other than 99.
        lastEvent.wait(99);
        EXPECT_EQ(lastEvent, event);
    }
    EXPECT_TRUE(SetConsoleCtrlHandler(passOn, FALSE));
    EXPECT_TRUE(SetConsoleCtrlHandler(note, FALSE));
    EXPECT_FALSE(SetConsoleCtrlHandler(note, FALSE));
    EXPECT_FALSE(GenerateConsoleCtrlEvent(CTRL_LOGOFF_EVENT, 0));
}

// Reads keys on a terminal of its own and writes them, in hexadecimal, with a blank each.
void echoKeys() {
    KeyInput keys;
    EXPECT_FALSE(keys.nextIfPressed());
    std::fputs("ready ", stdout);
    std::fflush(stdout);
    while (const auto key = keys.next()) {
        std::printf("%x ", static_cast<unsigned>(*key));
        std::fflush(stdout);
        if (*key == 'q') return;
    }
}

TEST(Console, nobodyWaitsForAKeyAtTheEnd) {
    int terminal = -1;
    const pid_t child = forkpty(&terminal, nullptr, nullptr, nullptr);
    if (child == 0) {
        termios before{}, after{};
        tcgetattr(STDIN_FILENO, &before);
        // Comes before the wait, so this covers a reader that starts only after the end was
        // declared.
        KeyInput::endInput();
        const bool waits = KeyInput().next().has_value();
        // The temporary KeyInput is gone by now, so its destructor must have restored the flags.
        tcgetattr(STDIN_FILENO, &after);
        _exit(!waits && after.c_lflag == before.c_lflag ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    close(terminal);
}

TEST(Console, keysComeWithoutEcho) {
    int terminal = -1;
    const pid_t child = forkpty(&terminal, nullptr, nullptr, nullptr);
    if (child == 0) {
        echoKeys();
        _exit(hasConsole() && inputIsTerminal() ? 0 : 1);
    }
    std::string seen;
    const auto readUntil = [&](std::string_view end) {
        char buffer[256];
        while (!seen.ends_with(end)) {
            const ssize_t count = read(terminal, buffer, sizeof buffer);
            if (count <= 0) break;
            seen.append(buffer, static_cast<std::size_t>(count));
        }
    };
    // The child prints this after its KeyInput has switched echo off; keys typed earlier could be
    // echoed into what is compared.
    readUntil("ready ");
    const std::string_view typed = "a\x03\xC3\xA9\xFC.\xF0\x9F\x98\x80q";  // Ctrl-C, and Latin-1
    ASSERT_EQ(write(terminal, typed.data(), typed.size()), static_cast<ssize_t>(typed.size()));
    readUntil("71 ");
    // C3 A9 is one character, e9; FC has no continuation and comes alone, with the "." behind it
    // kept; four bytes make 1f600.
    EXPECT_EQ(seen, "ready 61 3 e9 fc 2e 1f600 71 ");
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    close(terminal);
}

}  // namespace
}  // namespace zar
