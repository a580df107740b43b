/*
 * Checks the queue from outside, by return codes, counts and the order in which entries come out.
 * Some cases use one thread, for stop entries, growth, refused memory and the numbered head. The
 * others run a second thread or more, to show that a full queue blocks, that stop entries end
 * consumers and that a held turn shuts other consumers out. Flushing answers none on an empty
 * queue, which is what ends a drain.
 */
#include "base/threads/fifo_queue.h"

#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/codes.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

// Everything that a queue still holds, as text: stop entries show as "-".
template <class Queue>
std::string drained(Queue& queue) {
    std::string text;
    while (true) {
        auto entry = queue.flushing();
        if (entry.isNone()) return text;
        text += entry.isStop() ? '-' : *entry;
    }
}

TEST(FifoQueue, ordersEntriesAroundStopEntries) {
    FifoQueue<char> queue;
    ASSERT_TRUE(queue.insert('a').ok());
    ASSERT_TRUE(queue.insert('b').ok());
    ASSERT_TRUE(queue.insertStop().ok());
    ASSERT_TRUE(queue.insertStop().ok());
    // This one goes ahead of the stop entries: a b - - becomes a b c - -. The push then goes to
    // the very front, which gives x a b c - - and a count of 6, stop entries included.
    ASSERT_TRUE(queue.insertB4DT('c').ok());
    ASSERT_TRUE(queue.push('x').ok());
    EXPECT_EQ(queue.count(), 6u);
    EXPECT_EQ(drained(queue), "xabc--");
    ASSERT_TRUE(queue.insertB4DT('d').ok());  // no stop entry any more: at the end
    EXPECT_EQ(drained(queue), "d");
}

TEST(FifoQueue, keepsTheOrderWhileItGrowsAroundItsEnd) {
    FifoQueue<std::unique_ptr<int>> queue;
    int in = 0, out = 0;
    const auto take = [&](int count) {
        QueueEntry<std::unique_ptr<int>> entry;
        for (; count > 0; --count) {
            ASSERT_TRUE(queue.get(entry).ok());
            ASSERT_EQ(**entry, out++);
        }
    };
    // Taking half after each step leaves 350, then 1000, then 2250 entries (700 - 350, 350 + 1300
    // - 650, 1000 + 2500 - 1250), so the queue grows while it holds older entries and its front
    // has moved on.
    for (const int step : {700, 1300, 2500}) {
        for (int i = 0; i < step; ++i) ASSERT_TRUE(queue.insert(std::make_unique<int>(in++)).ok());
        take(step / 2);
    }
    take(in - out);
    EXPECT_EQ(queue.count(), 0u);
}

// Memory that can be refused.
bool memoryRefused = false;
template <class T>
struct MeagreAllocator : std::allocator<T> {
    T* allocate(std::size_t count) {
        if (memoryRefused) throw std::bad_alloc();
        return std::allocator<T>::allocate(count);
    }
};

TEST(FifoQueue, losesNothingWhenMemoryIsRefused) {
    using Text = std::unique_ptr<int>;
    FifoQueue<Text, MeagreAllocator<QueueEntry<Text>>> queue;
    int queued = 0;
    memoryRefused = false;
    ASSERT_TRUE(queue.insert(std::make_unique<int>(queued++)).ok());
    // Inserts still succeed while the room already allocated lasts. The loop uses it up and ends
    // at the first insert that would need more.
    memoryRefused = true;
    Text refused;
    while (true) {
        refused = std::make_unique<int>(queued);
        if (queue.insert(std::move(refused)).failed()) break;
        ++queued;
    }
    ASSERT_TRUE(refused);  // NOLINT(bugprone-use-after-move): that is the promise
    EXPECT_EQ(queue.push(std::move(refused)), rc::noMemory);
    EXPECT_EQ(queue.insertB4DT(std::move(refused)), rc::noMemory);
    EXPECT_EQ(queue.insertStop(), rc::noMemory);
    // A failed insert does not raise queued, so with 0 to n-1 in the queue the value left in hand
    // is n.
    EXPECT_EQ(*refused, queued);
    EXPECT_EQ(queue.count(), static_cast<std::size_t>(queued));
    for (int i = 0; i < queued; ++i) {
        const auto entry = queue.flushing();
        ASSERT_TRUE(entry.hasValue());
        EXPECT_EQ(**const_cast<QueueEntry<Text>&>(entry), i);
    }
    memoryRefused = false;
}

TEST(FifoQueue, takesOneEntryMoreThanItsMaximumAndThenBlocks) {
    FifoQueue<std::uint32_t> queue;
    for (std::uint32_t i = 0; i <= queue.getMaxEntries(); ++i)
        ASSERT_TRUE(queue.insert(std::uint32_t(i)).ok());
    EXPECT_EQ(queue.count(), 100001u);
    // A producer that reaches its insert only after the get below finds room and never waits, so
    // the wait time stays 0 and the round is repeated. One entry out and one in leave the queue as
    // full as before.
    while (queue.getWaitTime() == 0) {  // a producer may come late to its wait
        std::atomic<bool> inserted{false};
        std::jthread producer([&] {
            EXPECT_TRUE(queue.insert(7).ok());
            inserted = true;
        });
        std::this_thread::sleep_for(40ms);
        EXPECT_FALSE(inserted);
        QueueEntry<std::uint32_t> entry;
        ASSERT_TRUE(queue.get(entry).ok());
        producer.join();
        EXPECT_TRUE(inserted);
    }
    EXPECT_LT(queue.getWaitTime(), 0);  // producers' waits count down
    queue.changeWaitTime(1000);
    EXPECT_GT(queue.getWaitTime(), 0);
}

TEST(FifoQueue, fourConsumersEndWithFourStopEntries) {
    // Short rounds over and over: a wake-up that gets lost shows as a hang.
    constexpr int rounds = 2000, consumers = 4, values = 3;
    FifoQueue<int> queue;
    std::barrier roundEnd(consumers + 1);
    std::atomic<int> taken{0};
    const auto consume = [&] {
        QueueEntry<int> entry;
        for (int round = 0; round < rounds; ++round) {
            while (queue.get(entry).ok() && !entry.isStop()) ++taken;
            // Each consumer leaves its loop at the first stop entry and waits here. Otherwise a
            // quick one could run on into the next round and take a stop entry meant for a slower
            // one.
            roundEnd.arrive_and_wait();
        }
    };
    std::vector<std::jthread> threads;
    for (int i = 0; i < consumers; ++i) threads.emplace_back(consume);
    for (int round = 0; round < rounds; ++round) {
        for (int i = 0; i < values; ++i) ASSERT_TRUE(queue.insert(int(i)).ok());
        for (int i = 0; i < consumers; ++i) ASSERT_TRUE(queue.insertStop().ok());
        roundEnd.arrive_and_wait();
    }
    threads.clear();
    EXPECT_EQ(taken, rounds * values);
    EXPECT_EQ(queue.count(), 0u);
}

TEST(FifoQueue, aTurnKeepsOtherConsumersAway) {
    FifoQueue<char> queue;
    FifoQueue<char>::Turn turn;
    ASSERT_TRUE(queue.insert('a').ok());
    ASSERT_TRUE(queue.insert('b').ok());
    ASSERT_TRUE(queue.wait(turn).ok());
    QueueEntry<char> other;
    // This get has to wait while the turn is held, although b is in the queue too. Taking a ends
    // the turn, and after the join other can be read without a race.
    std::jthread consumer([&] { EXPECT_TRUE(queue.get(other).ok()); });
    EXPECT_EQ(*turn.take(), 'a');
    consumer.join();
    EXPECT_EQ(*other, 'b');

    // A post ends the wait for those who want to know; the take then gives nothing.
    queue.postAvailable();
    ASSERT_TRUE(queue.waitNoTS(turn, FifoQueue<char>::WakeFor::post).ok());
    EXPECT_TRUE(turn.take().isNone());

    // Who gives up leaves the entry to the next.
    ASSERT_TRUE(queue.insert('c').ok());
    ASSERT_TRUE(queue.wait(turn).ok());
    turn.release();
    ASSERT_TRUE(queue.get(other).ok());
    EXPECT_EQ(*other, 'c');
}

TEST(FifoQueue, headTellsWhetherTheFrontHasMoved) {
    using Head = FifoQueue<char>::Head;
    FifoQueue<char> queue;
    EXPECT_EQ(queue.peek().kind, Head::Kind::none);
    ASSERT_TRUE(queue.insert('a').ok());
    const Head first = queue.peek();
    ASSERT_TRUE(queue.insertStop().ok());
    EXPECT_EQ(first.kind, Head::Kind::value);
    EXPECT_EQ(queue.peek().number, first.number);
    // The stop entry added behind the front left the front's number alone. Removing a makes the
    // stop entry the front, under a different number.
    queue.flushing();
    EXPECT_EQ(queue.peek().kind, Head::Kind::stop);
    EXPECT_NE(queue.peek().number, first.number);
}

}  // namespace
}  // namespace zar
