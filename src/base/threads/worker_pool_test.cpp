/*
 * Tests how miniThreadManager shares out its queue, what a failing or hanging worker does to the
 * rest, and in which order BufferManagerObject hands out buffers. Limits of an hour stand where
 * the wait must end by itself; a test that needed them would hang visibly.
 */
#include "base/threads/worker_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <vector>

#include "base/codes.h"
#include "base/threads/buffer_pool.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

class WorkerPool : public testing::Test {
    // Declared before present_, which is built from it and must be gone first.
    thrdMgr threads_;
    Present<thrdMgr> present_{threads_};
};

TEST_F(WorkerPool, worksThroughItsQueueAndEnds) {
    std::atomic<int> sum{0}, atOnce{0};
    miniThreadManager<int> pool;
    for (int i = 0; i < 3; ++i)
        ASSERT_EQ(pool.startThread(
                      u"reader",
                      [&](int& number) {
                          // Holds only because oneAtATime makes the three workers take turns in
                          // the callback; with Calls::beside two could be inside together.
                          EXPECT_EQ(++atOnce, 1);
                          EXPECT_EQ(thrdmgrGetThreadName(), u"miniThreadManagerThread::reader");
                          sum += number;
                          --atOnce;
                          return Rc();
                      },
                      miniThreadManager<int>::Calls::oneAtATime),
                  Rc());
    for (int i = 1; i <= 1000; ++i) ASSERT_EQ(pool.addQueueEntry(i), Rc());
    EXPECT_EQ(pool.stopRunningThreads(1h), Rc());
    // 1000 * 1001 / 2. The sum is final, since stopRunningThreads succeeds only after all workers
    // have left.
    EXPECT_EQ(sum, 500'500);
}

TEST_F(WorkerPool, aFailureEndsOneWorkerAndNobodyWaitsForTheDead) {
    std::atomic<int> done{0};
    miniThreadManager<int> pool;
    ASSERT_EQ(pool.startThread(u"weak", [](int&) { return rc::refused; }), Rc());
    ASSERT_EQ(pool.addQueueEntry(1), Rc());
    // Succeeds although the entry failed: idle means an empty queue and no busy worker, not that
    // the work went well.
    EXPECT_EQ(pool.waitForIdleQueue(1h), Rc());
    ASSERT_EQ(pool.addQueueEntry(2), Rc());
    // No worker is left and entry 2 is still queued, so the wait ends without using its hour. As
    // running_ is 0, ending_ goes back to false and the pool can take new workers.
    EXPECT_EQ(pool.stopRunningThreads(1h), rc::timedOut);  // at once
    ASSERT_EQ(pool.startThread(u"strong", [&](int&) { return ++done, Rc(); }), Rc());
    EXPECT_EQ(pool.stopRunningThreads(1h), Rc());
    // The entry left over from the weak worker, done by the strong one.
    EXPECT_EQ(done, 1);
}

TEST_F(WorkerPool, itsEndWaitsForWhatWasAdded) {
    std::atomic<int> done{0};
    {
        miniThreadManager<int> pool;
        ASSERT_EQ(pool.startThread(u"busy", [&](int&) { return ++done, Rc(); }), Rc());
        for (int i = 0; i < 100; ++i) ASSERT_EQ(pool.addQueueEntry(i), Rc());
    }
    // The pool's destructor has run the queue down before this line.
    EXPECT_EQ(done, 100);
}

// One pool gives up on a worker that hangs; the other one's work goes on.
TEST_F(WorkerPool, leavesOthersAlone) {
    std::atomic<bool> hangs{false};
    std::atomic<int> done{0};
    miniThreadManager<int> other;
    ASSERT_EQ(other.startThread(u"same", [&](int&) { return ++done, Rc(); }), Rc());
    {
        miniThreadManager<int> pool;
        ASSERT_EQ(pool.startThread(u"same",
                                   [&](int&) {
                                       hangs = true;
                                       return psThreadDelay(1h);
                                   }),
                  Rc());
        ASSERT_EQ(pool.addQueueEntry(1), Rc());
        while (!hangs) std::this_thread::yield();
        // The worker is still in its callback after 1 ms, so ending_ stays true; the destructor
        // then skips its ten minutes' wait and requests the stop.
        EXPECT_EQ(pool.stopRunningThreads(1ms), rc::timedOut);
    }
    ASSERT_EQ(other.addQueueEntry(1), Rc());
    EXPECT_EQ(other.stopRunningThreads(1h), Rc());
    EXPECT_EQ(done, 1);
}

TEST(BufferPool, isFilledInBatchesAndTakesBuffersBack) {
    BufferManagerObject pool(4096, 2);
    std::vector<BufferManagerObject::Lease> leases;
    for (int i = 0; i < 11; ++i) leases.push_back(pool.getBuffer());
    EXPECT_EQ(leases.front()->size(), 262'144u);
    // 11 on lease and 9 waiting: 20 were made by then.
    EXPECT_EQ(pool.queueSize(), 9u);
    const auto* const first = leases.front().get();
    leases.clear();
    EXPECT_EQ(pool.queueSize(), 20u);
    for (int i = 0; i < 9; ++i) leases.push_back(pool.getBuffer());
    // The nine buffers never leased came out first; the returned ones queue behind them, the first
    // returned at their head.
    EXPECT_EQ(pool.getBuffer().get(), first);
}

}  // namespace
}  // namespace zar
