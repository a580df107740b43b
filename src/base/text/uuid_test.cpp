#include "base/text/uuid.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>
#include <vector>

#include "base/current.h"
#include "platform/time.h"

namespace zar {
namespace {

TEST(Uuid, neverTheSameTwice) {
    std::vector<std::vector<Uuid>> made(4);
    std::vector<std::thread> threads;
    for (auto& own : made)
        threads.emplace_back([&own] {
            for (int i = 0; i < 25000; ++i) own.push_back(uuidCreate());
        });
    for (std::thread& thread : threads) thread.join();

    std::vector<Uuid> all;
    for (const auto& own : made) all.insert(all.end(), own.begin(), own.end());
    // The clock stands still an hour ago.
    class Stopped : public Clock {
        std::uint64_t wall() override { return wall_; }
        std::uint64_t wall_ = theClock().wall() - 3600 * stepsPerSecond;
    } stopped;
    const Present<Clock> present(stopped);
    for (int i = 0; i < 100000; ++i) all.push_back(uuidCreate());

    std::sort(all.begin(), all.end());
    EXPECT_EQ(std::adjacent_find(all.begin(), all.end()), all.end());
    for (const Uuid& uuid : all) {
        ASSERT_EQ(uuid.timeHighAndVersion >> 12, 1);
        ASSERT_EQ(uuid.clockSequenceHigh >> 6, 2);
    }
    EXPECT_EQ(all[0].text().size(), 36u);
}

}  // namespace
}  // namespace zar
