/*
 * Tests the thread layer with real threads: the manager's limits and records, values seen through
 * creators, stop requests that reach several kinds of wait, and the mutexes and conditions.
 * Latches and joins fix the order between threads, so the plain vectors and strings that routines
 * write are read only after the writer has finished or is known to wait. The limits of an hour are
 * upper bounds that a passing run does not reach; only those of some milliseconds are meant to run
 * out.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <fstream>
#include <latch>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/codes.h"
#include "base/threads/fifo_queue.h"
#include "base/threads/mutex.h"
#include "base/threads/named_mutex.h"
#include "base/threads/thread_manager.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

class Threads : public testing::Test {
protected:
    // Destroyed after present_, and its destructor stops and joins what a test has left running.
    thrdMgr manager_;
    Present<thrdMgr> present_{manager_};
};

// A thread that does nothing but wait to be stopped.
Rc untilStopped() {
    return psThreadDelay(1h);
}

// The main thread counts, so 59 workers fill the limit of 60. Without the last one 59 are counted:
// too many for a helper, which needs fewer than 40, but one place is left for a worker.
TEST_F(Threads, refusesTheSixtyFirst) {
    std::vector<ManagedThread> workers(thrdMgr::maxThreads - 1);
    for (ManagedThread& worker : workers) ASSERT_TRUE(BeginNamedThread(worker, u"worker", untilStopped).ok());
    ManagedThread another;
    // Assigning an empty owner stops the thread and waits for it, so its place is free at the next
    // line.
    workers.back() = {};
    EXPECT_EQ(BeginNamedThread(another, u"helper", untilStopped, ThreadLimit::helps), rc::refused);
    ASSERT_TRUE(BeginNamedThread(workers.back(), u"worker", untilStopped).ok());
    EXPECT_EQ(BeginNamedThread(another, u"one too many", untilStopped), rc::refused);
    EXPECT_FALSE(another.running());
    EXPECT_EQ(manager_.liveThreads(), thrdMgr::maxThreads);
    ManagedThread session;
    // Not counted: 61 threads now live while the count stays at 60.
    EXPECT_TRUE(BeginNamedThread(session, u"session", untilStopped, ThreadLimit::exempt).ok());

    workers.front().requestStop();
    workers.front().join();
    EXPECT_EQ(workers.front().result(), rc::abortedByUser);
    EXPECT_TRUE(BeginNamedThread(another, u"in its place", untilStopped).ok());
}

constexpr ThreadKey<const std::string> textKey{ThreadSlot::options};

std::string textSeen() {
    const std::string* text = pkTSD_getSpecific(textKey);
    return text ? *text : "none";
}

// The child first sees main's value, then sets its own, which the grandchild sees in turn. When
// the child ends, its values go and the grandchild passes to the main thread, so its second look
// gives main's value and not the one it saw before.
TEST_F(Threads, seeTheirCreatorsValues) {
    const auto set = [](const char* text) {
        pkTSD_setSpecific(textKey, std::make_shared<const std::string>(text));
    };
    set("main");
    std::vector<std::string> seen;
    std::latch creatorGone(1);
    ManagedThread grandchild;
    ManagedThread child;
    ASSERT_TRUE(BeginNamedThread(child, u"child", [&] {
                    seen.push_back(textSeen());
                    EXPECT_EQ(pkTSD_getSpecificOwn(textKey), nullptr);
                    set("child");
                    // Lives in the child's frame and is used by the grandchild, so the child must
                    // wait for it before it returns; the wait also keeps the child's value in
                    // place until it was seen.
                    std::latch looked(1);
                    EXPECT_TRUE(BeginNamedThread(grandchild, u"grandchild", [&] {
                                    seen.push_back(textSeen());
                                    looked.count_down();
                                    creatorGone.wait();
                                    seen.push_back(textSeen());
                                }).ok());
                    EXPECT_TRUE(thrdmgrHasChildren());
                    looked.wait();
                }).ok());
    child.join();
    EXPECT_TRUE(thrdmgrHasChildren());  // the grandchild is ours now
    creatorGone.count_down();
    grandchild.join();
    EXPECT_FALSE(thrdmgrHasChildren());
    EXPECT_EQ(seen, (std::vector<std::string>{"main", "child", "main"}));
    // Takes main's own value too; with no creator above there is nothing left to find.
    pkTSD_callCleanUps();
    EXPECT_EQ(textSeen(), "none");
}

TEST_F(Threads, letTheirValuesGoFromTheLastKeyToTheFirst) {
    std::vector<int> order;
    ManagedThread worker;
    ASSERT_TRUE(BeginNamedThread(worker, u"worker", [&] {
                    for (const int key : {3, 19, 0, 7})
                        pkTSD_setSpecific(ThreadKey<int>{static_cast<ThreadSlot>(key)},
                                          std::shared_ptr<int>(new int(key), [&order](int* value) {
                                              order.push_back(*value);
                                              delete value;
                                          }));
                    thrdmgrSetCleanup([&] { order.push_back(-1); });
                }).ok());
    worker.join();
    EXPECT_EQ(order, (std::vector<int>{19, 7, 3, 0, -1}));
}

TEST_F(Threads, knowTheirNames) {
    const std::u16string longName(40, u'n');
    std::u16string name;
    std::string shownToDebuggers;
    std::int32_t index = 0;
    ManagedThread worker;
    ASSERT_TRUE(BeginNamedThread(worker, longName, [&] {
                    name = thrdmgrGetThreadName();
                    // Linux keeps at most 15 characters of a thread's name here, so 40 become 32
                    // for the manager and 15 for debuggers.
                    std::ifstream("/proc/thread-self/comm") >> shownToDebuggers;
                    index = thrdmgrGetThreadIndex();
                    return Rc(7);
                }).ok());
    worker.join();
    EXPECT_EQ(name, longName.substr(0, 32));
    EXPECT_EQ(shownToDebuggers, std::string(15, 'n'));
    EXPECT_EQ(index, 1);
    EXPECT_EQ(worker.result(), Rc(7));
    EXPECT_EQ(thrdmgrGetThreadName(), u"main");
    std::thread([] {
        EXPECT_EQ(thrdmgrGetThreadName(), u"unknown");
        EXPECT_EQ(thrdmgrGetThreadIndex(), -1);
    }).join();
}

TEST_F(Threads, endWhereverTheyWaitWhenAskedTo) {
    FifoQueue<int> empty, full;
    full.changeMaxEntries(-100000);
    ASSERT_TRUE(full.insert(1).ok());
    pkCondBlock block;
    psCondition event;
    pkMutex mutex;
    const std::vector<std::function<Rc()>> waits = {
        [&] {
            QueueEntry<int> entry;
            return empty.get(entry);
        },
        [&] { return full.insert(2); },
        [&] {
            const pkMutexGuard hold(block.mutex());
            return block.wait();
        },
        [&] {
            const pkMutexGuard hold(mutex);
            return event.timedWait(mutex, 1h);
        },
        untilStopped,
    };
    // Declared after the queues, mutexes and conditions, so the threads are joined before these
    // are destroyed.
    std::vector<ManagedThread> workers(waits.size());
    for (std::size_t i = 0; i < waits.size(); ++i)
        ASSERT_TRUE(BeginNamedThread(workers[i], u"waiting", waits[i]).ok());
    EXPECT_FALSE(workers[0].join(20ms));
    EXPECT_TRUE(manager_.terminateAll(1h).empty());
    for (const ManagedThread& worker : workers) EXPECT_EQ(worker.result(), rc::abortedByUser);
}

TEST_F(Threads, whoDoesNotListenIsReported) {
    std::latch end(1);
    ManagedThread deaf, exempt;
    ASSERT_TRUE(BeginNamedThread(deaf, u"deaf", [&] { end.wait(); }).ok());
    std::latch marked(1);
    ASSERT_TRUE(BeginNamedThread(exempt, u"listener", [&] {
                    pkTSD_setDonotSignalSelf();
                    marked.count_down();
                    return untilStopped();
                }).ok());
    // Without this terminateAll could ask the listener before it has marked itself.
    marked.wait();
    EXPECT_EQ(manager_.terminateAll(20ms), (std::vector<std::u16string>{u"deaf"}));
    EXPECT_TRUE(exempt.running());
    // Lets the deaf thread return; the destructor of its owner would otherwise wait for ever.
    end.count_down();
}

TEST_F(Threads, startAndEndInAnyOrder) {
    // Threads that outlive their creators, end before they are owned or belong to nobody.
    std::atomic<int> ran{0};
    for (int round = 0; round < 500; ++round) {
        ManagedThread owned;
        ASSERT_TRUE(BeginNamedThread(owned, u"owned", [&ran] {
                        ++ran;
                        static_cast<void>(BeginNamedThread(u"left alone", [&ran] { ++ran; }));
                    }).ok());
        if (round % 2) owned.join();
        // Those that were left alone may all be late: never are there too many of them.
        if (round % 25 == 0) {
            // At most 25 threads left alone pile up between two calls; with the owned one and main
            // that is 27, well under 60, so no start is refused.
            EXPECT_TRUE(manager_.terminateAll(1h).empty());
        }
    }
    EXPECT_TRUE(manager_.terminateAll(1h).empty());
    EXPECT_EQ(ran, 1000);
    EXPECT_EQ(manager_.liveThreads(), 1u);
}

TEST(Mutex, isFreeAfterAsManyReleasesAsTakes) {
    pkMutex mutex;
    // Asks from a new thread, because try_lock by the holder would succeed again.
    const auto freeForOthers = [&] {
        bool taken = false;
        std::thread([&] {
            mutex.unlock();  // not ours: changes nothing
            taken = mutex.try_lock();
            if (taken) mutex.unlock();
        }).join();
        return taken;
    };
    mutex.lock();
    mutex.lock();
    EXPECT_TRUE(mutex.try_lock());
    // The mutex was taken three times; two releases leave one, so it is still held.
    mutex.unlock();
    mutex.unlock();
    EXPECT_TRUE(mutex.heldBySelf());
    EXPECT_FALSE(freeForOthers());
    mutex.unlock();
    EXPECT_EQ(mutex.owner(), 0u);
    EXPECT_TRUE(freeForOthers());
}

TEST(CondBlock, waitsForTheStateNotForTheCall) {
    pkCondBlock block;
    EXPECT_EQ(block.wait(), rc::refused);  // the mutex is not held
    block.post();                          // before anybody waits
    std::unique_lock hold(block.mutex());
    // The mutex is now held twice; a wait has to give up both for the poster to get in.
    const pkMutexGuard nested(block.mutex());
    EXPECT_TRUE(block.wait().ok());
    EXPECT_TRUE(block.posted());
    block.reset();
    EXPECT_EQ(block.timedWait(10ms), rc::timedOut);
    EXPECT_TRUE(block.mutex().heldBySelf());
    std::jthread poster([&] { block.post(); });  // gets the mutex although it is held twice
    EXPECT_TRUE(block.timedWait(1h).ok());
}

TEST(Condition, keepsOneSignalForTheNextWait) {
    psCondition event;
    pkMutex mutex;
    const pkMutexGuard hold(mutex);
    // Two signals before a wait count as one: the first wait uses it up and the second times out.
    event.signal();
    event.signal();
    EXPECT_TRUE(event.wait(mutex).ok());
    EXPECT_EQ(event.timedWait(mutex, 5ms), rc::timedOut);
}

TEST(NamedMutex, passesFromAHolderThatEndedToTheNext) {
    const TestMachine machine;
    psMutex ours, theirs;
    ASSERT_TRUE(ours.init(u"zar-test").ok());
    ASSERT_TRUE(theirs.init(u"zar-test").ok());
    ASSERT_TRUE(ours.lock().ok());
    EXPECT_TRUE(ours.lock().ok());
    std::thread([&] {
        EXPECT_EQ(theirs.tryLock(), rc::busy);
        EXPECT_EQ(theirs.lock(10ms), rc::timedOut);
        EXPECT_EQ(theirs.unlock(), rc::refused);
    }).join();
    // Locked twice, so released twice before another thread can take it.
    EXPECT_TRUE(ours.unlock().ok());
    EXPECT_TRUE(ours.unlock().ok());
    // The thread ends as holder, and the next lock still succeeds.
    std::thread([&] { EXPECT_TRUE(theirs.lock().ok()); }).join();  // never released
    EXPECT_TRUE(ours.lock(1h).ok());
    EXPECT_TRUE(ours.unlock().ok());
}

}  // namespace
}  // namespace zar
