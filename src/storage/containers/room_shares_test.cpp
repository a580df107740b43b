/*
 * Tries RoomShares with small invented disks, where the limits can be worked out by hand. The
 * calls within a test build on each other, since the object remembers what was granted, so their
 * order matters.
 */
#include "storage/containers/room_shares.h"

#include <gtest/gtest.h>

#include "base/current.h"
#include "base/messages/test_messages.h"
#include "platform/test_machine.h"
#include "storage/disk_failures.h"

namespace zar {
namespace {

// Collects the messages of both objects in the first test, so the check that SMALL is absent has
// to precede the second object.
struct Heard final : DiskWatcher {
    std::string text;
    void failed(const std::string& told) override { text += told; }
    void catalogueDamaged() override {}
};

TEST(RoomShares, namesWhoHasFilledTheDiskAndNobodyElse) {
    constexpr std::uint64_t all = 100'000;
    const TestMachine machine;
    const TestMessages messages;
    Heard heard;
    const Present<DiskWatcher> present(heard);
    const RoomShares::Taker greedy{.node = 1, .name = u"GREEDY"}, small{.node = 2, .name = u"SMALL"};
    RoomShares begunLate;  // the disk was full by then
    // One byte is below a thousandth of the disk, here 100, so no name is given.
    EXPECT_TRUE(begunLate.take(small, 1, 9'000, all));
    EXPECT_EQ(heard.text.find("SMALL"), std::string::npos) << heard.text;
    EXPECT_NE(heard.text.find("query occupancy"), std::string::npos) << heard.text;
    RoomShares shares;
    // With 20'000 left nothing is scarce yet, but the 80'000 are counted and make GREEDY the
    // largest when SMALL's call reports the shortage.
    EXPECT_TRUE(shares.take(greedy, 80'000, 20'000, all));
    EXPECT_TRUE(shares.take(small, 1, 9'000, all));
    EXPECT_NE(heard.text.find("GREEDY"), std::string::npos) << heard.text;
}

TEST(RoomShares, theLastTenthIsForAll) {
    constexpr std::uint64_t all = 1000;
    RoomShares shares;
    const RoomShares::Taker greedy{.node = 1, .name = u"GREEDY", .isAlone = false};
    const RoomShares::Taker other{.node = 2, .name = u"OTHER", .isAlone = false};
    const RoomShares::Taker newcomer{.node = 3, .name = u"NEW", .isNew = true, .isAlone = false};
    const RoomShares::Taker another{.node = 4, .name = u"NEWER", .isNew = true, .isAlone = false};
    const RoomShares::Taker alone{.node = 5, .name = u"ALONE"};
    EXPECT_TRUE(shares.take(greedy, 800, 900, all)) << "there is room for everybody";
    // Exactly half of the last 100, so the next byte is refused.
    EXPECT_TRUE(shares.take(greedy, 50, 99, all));
    EXPECT_FALSE(shares.take(greedy, 1, 50, all));
    EXPECT_TRUE(shares.take(other, 30, 50, all)) << "that is what it was left for";
    EXPECT_TRUE(shares.take(newcomer, 10, 20, all));
    EXPECT_FALSE(shares.take(newcomer, 1, 10, all));
    // Four times 10 and the 10 of NEW make 50, the limit for new nodes together.
    for (std::int64_t node = 10; node < 14; ++node)
        EXPECT_TRUE(shares.take({.node = node, .isNew = true, .isAlone = false}, 10, 20, all));
    EXPECT_FALSE(shares.take(another, 1, 10, all)) << "names cost nothing";
    EXPECT_TRUE(shares.take(alone, 90, 95, all));
    // 200 is more than a tenth, which ends the shortage; the next call begins another with
    // counters at 0.
    EXPECT_TRUE(shares.take(greedy, 10, 200, all)) << "somebody has made room";
    EXPECT_TRUE(shares.take(greedy, 50, 99, all));
}

}  // namespace
}  // namespace zar
