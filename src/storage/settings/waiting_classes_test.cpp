/*
 * Moves a clock through 59 days and changes the class STANDARD on the way, to see when shorter
 * limits begin to cost versions. Five versions of one file are stored first; after each step a
 * clean-up runs and the versions left are counted. At the end forgetWaiting() lets the last line
 * count without a wait.
 */
#include "storage/settings/waiting_classes.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <string_view>

#include "session/test_server.h"
#include "storage/test_client.h"
#include "storage/test_clock.h"
#include "storage/test_server.h"

namespace zar {
namespace {

// A slip in the settings, or somebody who had the disk, costs nothing until a person can have seen it.
TEST(WaitingClasses, countAfterSomeDaysOnly) {
    constexpr std::int64_t day = 24 * 60 * 60;
    TestProcess process;
    WrongClock clock;
    const auto written = [&](std::string_view line) {
        StorageSettings settings = settingsWith(process.machine, line);
        settings.isWritten = true;
        return settings;
    };
    // These limits become the measure for later lines, and 9 versions leave room for the five
    // stored below.
    TestStorageServer server(written("CLASS STANDARD 9 9 300 300\n"));
    std::uint32_t fs = 0;
    {
        StorageTestClient client;
        ASSERT_EQ(client.open(server.commInfo()), Rc());
        fs = client.addFileSpace(u"fs");
        for (const char* const content : {"1", "2", "3", "4", "5"})
            ASSERT_EQ(client.store(fs, u"\\", u"file", content), 0);
    }
    // The wait of 4 4 300 300 begins on day 25, so 15 days are left on day 40 and none on day 56,
    // when the fifth version goes. The longer line of day 57 ends that matter: on day 58 the same
    // 4 4 waits anew.
    struct {
        std::int64_t day;
        std::string_view line;
        std::size_t versions;
    } const steps[] = {
        {0, "CLASS STANDARD 2 2 0 300\n", 5},    {20, "CLASS STANDARD 2 2 0 300\n", 5},
        {25, "CLASS STANDARD 4 4 300 300\n", 5},  // another one: it waits for itself
        {40, "CLASS STANDARD 4 4 300 300\n", 5}, {56, "CLASS STANDARD 4 4 300 300\n", 4},
        {57, "CLASS STANDARD 9 9 300 300\n", 4}, {58, "CLASS STANDARD 4 4 300 300\n", 4},
        {59, "CLASS STANDARD 1 1 300 300\n", 4},
    };
    for (const auto& step : steps) {
        clock.ahead = step.day * day;
        server.server().setSettings(written(step.line));
        server.server().setSettings(server.server().settings());  // as a change of one of them does
        StorageTestClient client;
        ASSERT_EQ(client.open(server.commInfo()), Rc());
        // cleanUp() returns at once when nothing has changed in the store, so each step stores
        // something, under another name than the counted file.
        ASSERT_EQ(client.store(fs, u"\\", u"other", std::to_string(step.day)), 0);
        EXPECT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
        EXPECT_EQ(client.find(fs, u"\\", u"file", ObjState::any).size(), step.versions)
            << "day " << step.day << ": " << step.line;
    }
    // Who may has decided it.
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    ASSERT_EQ(forgetWaiting(sql, u"STANDARD"), Rc());
    // The line of day 59 again, which was held back until now.
    server.server().setSettings(written(std::end(steps)[-1].line));
    EXPECT_EQ(server.server().settings().policy.classes.front().backup->versionsExists, 1);
}

}  // namespace
}  // namespace zar
