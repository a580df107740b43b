/*
 * Runs real programs such as sh, cat and sleep, and checks output, status and last error as a
 * caller sees them. `shell` builds a command whose output is captured unless a test asks for
 * something else. The tests of `run` come first, then one of `startReader`, and the last follows a
 * single process from its start through two handles until its id is gone.
 */
#include "platform/processes/process.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <string>
#include <thread>

#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
using Output = Program::Output;

Program shell(std::u16string_view line, Output output = Output::capture) {
    Program program = commandLine(line);
    program.output = output;
    return program;
}

TEST(Programs, argumentsArriveAsTheyAre) {
    Program program;
    program.output = Output::capture;
    // Quotes, `$HOME`, backticks and the empty argument would not survive a shell. printf repeats
    // its format for each argument, so that the empty one shows up as <>.
    program.arguments = {u"printf", u"<%s>", u"two words", u"\"; rm -rf $HOME; `x`", u"C:\\a\\é", u""};
    const auto result = run(program);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->output, "<two words><\"; rm -rf $HOME; `x`><C:\\a\\é><>");
}

TEST(Programs, outputsAndStatusComeBack) {
    struct {
        Output output;
        std::string_view out, errors;
    } const cases[] = {{Output::capture, "one\ntwo\n", ""},
                       {Output::separate, "one\n", "two\n"},
                       {Output::errors, "two\n", ""}};
    for (const auto& c : cases) {
        // Output::errors leaves standard output with the caller, so that this case writes nothing
        // there, which would land among the test's own lines.
        const auto line =
            c.output == Output::errors ? u"echo two >&2; exit 3" : u"echo one; echo two >&2; exit 3";
        const auto result = run(shell(line, c.output));
        ASSERT_TRUE(result);
        EXPECT_EQ(result->status, 3);
        EXPECT_EQ(result->output, c.out);
        EXPECT_EQ(result->errors, c.errors);
    }
    // The shell kills itself, which gives 128 + 9 = 137.
    EXPECT_EQ(run(shell(u"kill -9 $$"))->status, 128 + SIGKILL);
}

TEST(Programs, tellHowTheyEndedThoughWhoStartedUsIgnoresThat) {
    ::signal(SIGCHLD, SIG_IGN);
    // The ignored SIGCHLD would cost the status: unless `launch` resets it, this gives 255 and not
    // 3.
    const auto result = run(shell(u"exit 3"));
    ::signal(SIGCHLD, SIG_DFL);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->status, 3);
}

TEST(Programs, muchGoesInAndOut) {
    Program program;
    program.arguments = {u"cat"};
    program.output = Output::capture;
    // Far more than a pipe holds. cat writes while it reads, so a `run` that first delivered
    // everything through a pipe and read afterwards would hang.
    program.input = std::string(20'000'000, 'x');
    const auto result = run(program);
    ASSERT_TRUE(result);
    // Compared outside of EXPECT_EQ, which would print both texts of 20 million characters on
    // failure.
    EXPECT_TRUE(result->output == *program.input);
}

TEST(Programs, oneThatLeavesAServiceBehindIsDoneWhenItEnds) {
    // The sleep inherits the captured pipe and keeps it open. If `run` waited for the end of the
    // output, it would take 1000 seconds.
    const pid_t service = std::stoi(run(shell(u"sleep 1000 & echo $!"))->output);
    EXPECT_EQ(kill(service, SIGKILL), 0) << "it was waited for";
}

TEST(Programs, whatCannotStartSaysWhy) {
    // The last file exists but can't be executed, so its error arises in the child and arrives
    // through the report pipe.
    struct {
        std::u16string program;
        DWORD error;
    } const cases[] = {{u"no-such-program", ERROR_FILE_NOT_FOUND},
                       {u"C:\\no\\such", ERROR_FILE_NOT_FOUND},
                       {u"C:\\etc\\passwd", ERROR_ACCESS_DENIED}};
    for (const auto& c : cases) {
        Program program;
        program.arguments = {c.program};
        EXPECT_FALSE(run(program));
        EXPECT_EQ(GetLastError(), c.error) << toUtf8(c.program);
    }
}

TEST(Programs, endWhenTheCallerIsAskedToStop) {
    // The program creates this file, which shows that it runs before the stop is requested. The
    // process id keeps test runs at the same time apart.
    const std::string runs = testing::TempDir() + "zar-runs-" + std::to_string(getpid());
    std::jthread caller([&](const std::stop_token& stop) {
        // With exec the sleep takes the shell's place, so that SIGTERM reaches it directly.
        EXPECT_FALSE(run(shell(u"echo >'" + toUtf16(runs) + u"'; exec sleep 100"), stop));
        EXPECT_EQ(GetLastError(), ERROR_OPERATION_ABORTED);
    });
    while (!std::filesystem::exists(runs)) std::this_thread::yield();
    caller.request_stop();
    std::filesystem::remove(runs);
}

TEST(Programs, haveTheTimeThatTheCallerGives) {
    Program program = shell(u"exec sleep 600");
    // Shorter than the 50 ms between two looks: `run` notices at the next one that the time is
    // over.
    program.longest = std::chrono::milliseconds(1);
    EXPECT_FALSE(run(program));
    EXPECT_EQ(GetLastError(), ERROR_SEM_TIMEOUT);
}

TEST(Programs, oneThatReadsGetsWhatIsWritten) {
    HANDLE input = nullptr;
    const HANDLE process = startReader(shell(u"read a; test \"$a\" = hello", Output::inherit), &input);
    ASSERT_NE(process, nullptr);
    DWORD written = 0;
    const std::string_view text = "hello\n";
    EXPECT_TRUE(
        objectOf<StreamObject>(input)->write({reinterpret_cast<const BYTE*>(text.data()), 6}, written));
    CloseHandle(input);
    EXPECT_EQ(WaitForSingleObject(process, INFINITE), WAIT_OBJECT_0);
    // Not 0, so that the 0 expected below must come from the call.
    DWORD code = 1;
    EXPECT_TRUE(GetExitCodeProcess(process, &code));
    EXPECT_EQ(code, 0u);
    CloseHandle(process);
}

TEST(Processes, areSeenWhileTheyLive) {
    DWORD id = 0;
    const HANDLE started = start({.arguments = {u"sleep", u"100"}}, &id);
    // A second object for the same process, which unlike `started` does not reap it.
    const HANDLE process = OpenProcess(0, FALSE, id);
    ASSERT_NE(process, nullptr);
    DWORD code = 0;
    EXPECT_TRUE(GetExitCodeProcess(process, &code));
    EXPECT_EQ(code, STILL_ACTIVE);
    EXPECT_EQ(WaitForSingleObject(process, 1), WAIT_TIMEOUT);

    std::vector<DWORD> ids(65536);
    DWORD used = 0;
    ASSERT_TRUE(EnumProcesses(ids.data(), static_cast<DWORD>(ids.size() * 4), &used));
    // `used` counts bytes, 4 for each id.
    EXPECT_EQ(std::count(ids.begin(), ids.begin() + used / 4, id), 1);

    HANDLE module = nullptr;
    WCHAR name[64];
    ASSERT_TRUE(EnumProcessModules(process, &module, sizeof module, &used));
    EXPECT_GT(GetModuleBaseNameW(process, module, name, 64), 0u);
    EXPECT_EQ(std::u16string(name), u"sleep");

    EXPECT_TRUE(TerminateProcess(process, 1));
    EXPECT_EQ(WaitForSingleObject(process, INFINITE), WAIT_OBJECT_0);
    // This wait reaps the child. Before it the zombie still holds its id, and OpenProcess could
    // find it.
    WaitForSingleObject(started, INFINITE);
    EXPECT_EQ(OpenProcess(0, FALSE, id), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
    CloseHandle(process);
    CloseHandle(started);
}

}  // namespace
}  // namespace zar
