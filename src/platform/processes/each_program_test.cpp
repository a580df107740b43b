/*
 * Checks that work shared among threads is neither lost nor repeated: this process is listed once,
 * and each of a thousand indexes is visited once by up to four threads.
 */
#include "platform/processes/each_program.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>

namespace zar {
namespace {

TEST(EachProgram, isAskedOnce) {
    const std::vector<std::string> asked =
        ofRunningPrograms([](const std::string& process) { return std::vector{process}; });
    EXPECT_EQ(std::ranges::count(asked, std::to_string(getpid())), 1);
    std::vector<std::atomic<int>> times(1000);
    forEachIndex(times.size(), 4, [&](std::size_t i) { ++times[i]; });
    EXPECT_TRUE(std::ranges::all_of(times, [](const auto& one) { return one == 1; }));
}

}  // namespace
}  // namespace zar
