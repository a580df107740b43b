/*
 * Follows one log through commits, an open transaction, a cut file and a successor, and reads it
 * anew from the disk after each step.
 */
#include "platform/changes/record_log.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <vector>

#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(RecordLog, knowsWhetherSomethingIsMissing) {
    const TestMachine machine;
    const std::string path = machine.linuxPath("log");
    std::vector<std::string> found;
    const auto isWhole = [&] {
        found.clear();
        return RecordLog::read(path,
                               [&](std::string_view record) { return found.emplace_back(record), true; });
    };
    EXPECT_FALSE(isWhole()) << "there is none";
    RecordLog log(path);
    log.add("one");
    EXPECT_FALSE(isWhole()) << "it takes its place with the first commit";
    log.commit();
    EXPECT_TRUE(isWhole());
    log.begin();
    EXPECT_FALSE(isWhole()) << "killed between begin and commit";
    log.add("two");
    log.commit();
    EXPECT_TRUE(isWhole());
    EXPECT_EQ(found, (std::vector<std::string>{"one", "two"}));
    // This leaves three bytes of the last mark, too few for a number, so something is left over at
    // the end.
    std::filesystem::resize_file(path, std::filesystem::file_size(path) - 1);
    EXPECT_FALSE(isWhole());

    // The cut log stays in place until the new one is renamed over it, so neither of its records
    // is found again.
    RecordLog next(path);
    next.add("three");
    next.commit();
    EXPECT_TRUE(isWhole());
    EXPECT_EQ(found, std::vector<std::string>{"three"});
}

}  // namespace
}  // namespace zar
