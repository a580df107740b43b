// Names cost nothing: whoever makes many of them gets no more of the server than one that it has known for
// long.
#include <gtest/gtest.h>

#include <deque>
#include <vector>

#include "platform/current.h"
#include "platform/time.h"
#include "session/transport/comm_object.h"
#include "storage/catalogue/write_turns.h"
#include "storage/open_sessions.h"
#include "storage/registrations.h"

namespace zar {
namespace {

// Time stands still until a test moves `now`, so hours of waiting pass at once.
class HandClock : public Clock {
public:
    std::chrono::steady_clock::time_point steady() override { return now; }
    std::chrono::steady_clock::time_point now = std::chrono::steady_clock::now();

private:
    const Present<Clock> present_{*this};
};

class Crowd : public testing::Test {
protected:
    // So many sessions, each of a node of its own, until there is no place left.
    int fill(bool isNew, const std::string& network) {
        // Each try uses a new node number, even the last one, which gets no place. Places stay in
        // the deque and keep what they hold until the test ends; being declared after sessions and
        // line, they are destroyed before them.
        int count = 0;
        while (places.emplace_back(sessions, line, OpenSessions::Guest{++node, isNew, network}).isThere())
            ++count;
        return count;
    }
    OpenSessions sessions{48, std::chrono::hours(1)};  // nobody is silent
    CommObject line;
    std::deque<OpenSessions::Place> places;
    std::int64_t node = 0;
};

TEST_F(Crowd, leavesPlacesToKnownNodesAndAdministrators) {
    EXPECT_EQ(fill(true, "10.0.0.1"), 16);
    EXPECT_EQ(fill(true, "10.0.0.2"), 0) << "wherever they come from";
    EXPECT_EQ(fill(false, "10.0.0.1"), 16) << "names of yesterday";
    // 16 + 16 + 13 are 45 of the 48 places, and the administrator still gets one of the three that
    // are left.
    EXPECT_EQ(fill(false, "10.0.0.3"), 13);
    EXPECT_TRUE(
        places.emplace_back(sessions, line, OpenSessions::Guest{WriteTurns::administrator}).isThere());
}

TEST_F(Crowd, leavesMemoryToKnownNodes) {
    ASSERT_EQ(fill(true, "10.0.0.1"), 16);
    std::ptrdiff_t taken = 0;
    // The numbers 1 to 16 are the nodes that fill has just let in as new. Those from 100 on have
    // no session, count as known, and get their full amount although the new ones have used up
    // theirs.
    for (std::int64_t name = 1; name <= 16; ++name)
        if (sessions.takeMemory(name, OpenSessions::memoryOfNode)) taken += OpenSessions::memoryOfNode;
    EXPECT_EQ(taken, OpenSessions::memoryOfNewNodes);
    taken = 0;
    for (std::int64_t known = 100; known < 200; ++known)
        if (sessions.takeMemory(known, OpenSessions::memoryOfNode)) taken += OpenSessions::memoryOfNode;
    EXPECT_EQ(taken, OpenSessions::memoryOfKnownNodes);
}

TEST_F(Crowd, thatTakesAllMemoryGivesItToWhoNeedsLittle) {
    constexpr auto most = OpenSessions::memoryOfNode;
    // As many nodes as can each hold the most, and one more that comes too late.
    constexpr std::int64_t hoards = OpenSessions::memoryOfKnownNodes / most, modest = hoards + 1;
    for (std::int64_t known = 1; known <= modest; ++known)
        ASSERT_TRUE(places.emplace_back(sessions, line, OpenSessions::Guest{known}).isThere());
    for (std::int64_t known = 1; known <= hoards; ++known) ASSERT_TRUE(sessions.takeMemory(known, most));
    EXPECT_FALSE(sessions.takeMemory(modest, most)) << "it wants as much as they have";
    EXPECT_TRUE(sessions.takeMemory(modest, most / 2));
    int still = 0;
    for (std::int64_t known = 1; known <= hoards; ++known) {
        // Gives back one byte and takes it again, which leaves the amount as it was and fails for
        // a node that has lost its memory.
        still += sessions.takeMemory(known, -1) && sessions.takeMemory(known, 1);
    }
    EXPECT_EQ(still, hoards - 1) << "one of them had to go";
}

TEST(Registrations, ofOneHousePassAndThoseOfThousandsOfNamesTakeHours) {
    HandClock clock;
    const auto began = clock.now;
    Registrations registrations;
    for (int machine = 0; machine < 350; ++machine)
        ASSERT_TRUE(registrations.next("10.0.0.1").has_value()) << machine;
    // The limit ends the loop even if nobody is ever refused, and the check after it then fails.
    int more = 0;
    while (more < 1000 && registrations.next("10.0.0.1")) ++more;
    EXPECT_LT(more, 1000);
    EXPECT_EQ(registrations.next("10.0.0.2"), std::chrono::microseconds(0)) << "others don't wait";
    for (int name = 0; name < 6000; ++name)
        while (!registrations.next("10.0.0.1")) clock.now += std::chrono::seconds(10);
    // Ten hours are 3600 steps of ten seconds, so the 6000 names must wait more than six seconds
    // each on average.
    EXPECT_GT(clock.now - began, std::chrono::hours(10));
}

}  // namespace
}  // namespace zar
