/*
 * Checks that a crew does each job once, whether its threads run, cannot be started or are asked
 * to stop. Jobs leave their mark in counters, which are compared after wait(). Tests with the
 * fixture have a thread manager; the one without it leaves all work to the owner.
 */
#include "base/threads/crew.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <latch>
#include <thread>
#include <vector>

#include "base/threads/threads.h"

namespace zar {
namespace {

class CrewTest : public testing::Test {
protected:
    thrdMgr manager_;
    // Refers to manager_, so it is declared after it and ends first.
    const Present<thrdMgr> present_{manager_};
};

TEST_F(CrewTest, everyJobIsDoneOnceWhenTheWaitEnds) {
    Crew crew(u"crew", 4);
    std::vector<int> done(5000);
    for (int round = 1; round <= 3; ++round) {
        // Plain integers suffice: one job a round touches each, and wait() separates the rounds.
        for (int& one : done) crew.run([&one]() noexcept { ++one; });
        crew.wait();
        EXPECT_EQ(std::count(done.begin(), done.end(), round), 5000);
    }
}

TEST_F(CrewTest, jobsRunBesideEachOtherAndTheOwner) {
    Crew crew(u"crew", 3);
    // Three jobs and the owner: nobody passes until all four have arrived, so the test hangs
    // unless the jobs run at the same time.
    std::latch together(4);
    for (int i = 0; i < 3; ++i) crew.run([&]() noexcept { together.arrive_and_wait(); });
    together.arrive_and_wait();
}

TEST(Crew, theOwnerWorksAloneWhereNoThreadCanBeStarted) {
    Crew crew(u"crew", 4);
    // Not atomic, since every job runs on the owner's thread.
    int done = 0;
    for (int i = 0; i < 100; ++i) crew.run([&]() noexcept { ++done; });
    crew.wait();
    EXPECT_EQ(done, 100);
}

TEST_F(CrewTest, jobsOutliveAStopRequest) {
    std::atomic<int> done = 0;
    Crew crew(u"crew", 2);
    crew.run([&]() noexcept { ++done; });
    manager_.stopThreadsNamed(u"crew");
    for (int i = 0; i < 100; ++i) crew.run([&]() noexcept { ++done; });
    crew.wait();
    EXPECT_EQ(done, 101);
}

TEST_F(CrewTest, whatAJobGivesIsDoneAlthoughItsThreadWasAskedToStop) {
    for (int round = 0; round < 200; ++round) {
        std::atomic<int> done = 0;
        std::latch begun(1);
        Crew crew(u"crew", 1);
        crew.run([&]() noexcept {
            begun.count_down();
            while (!threadStopRequested()) std::this_thread::yield();
            crew.run([&]() noexcept { ++done; });
        });
        // The stop must reach a thread that is already in the job. Otherwise the owner might take
        // the job itself in wait() and, never being asked to stop, loop forever.
        begun.wait();
        manager_.stopThreadsNamed(u"crew");
        // The only thread leaves after its job, so the owner has to do the one it gave.
        crew.wait();
        EXPECT_EQ(done, 1);
    }
}

}  // namespace
}  // namespace zar
