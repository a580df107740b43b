/*
 * Checks that the list keeps its order through adding, sorting and removing, and that an
 * iterator's hold on the mutex stops other threads but not its own. A last case checks that the
 * event collector passes on what it gathered in a single replay.
 */
#include "base/threads/locked_list.h"

#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <thread>
#include <vector>

#include "base/trace/event_collector.h"

namespace zar {
namespace {

std::vector<int> itemsOf(QzfgLinkedList<int>& list) {
    std::vector<int> items;
    for (QzfgLinkedListIterator it(list); !it.isDone(); it.next()) items.push_back(*it);
    return items;
}

TEST(LockedList, keepsItsItemsInOrder) {
    QzfgLinkedList<int> list;
    EXPECT_EQ(list.nodeAt(0), nullptr);
    for (const int item : {3, 1, 2}) list.addTail(item);
    list.sort();
    list.addTail(4);
    list.addHead(0);
    EXPECT_EQ(itemsOf(list), (std::vector<int>{0, 1, 2, 3, 4}));
    EXPECT_EQ(list.nodeAt(5), nullptr);

    QzfgLinkedList<int> other;
    // Removal compares addresses, not values: the 4 that lives in the other list is not found
    // here, though this list holds an equal one. The next line names this list's own 4 by the
    // address that find gives.
    EXPECT_FALSE(list.remove(other.addTail(4)));
    EXPECT_TRUE(list.remove(list.find([](int item) { return item == 4; })));
    list.addTail(5);
    EXPECT_EQ(itemsOf(list), (std::vector<int>{0, 1, 2, 3, 5}));
    EXPECT_EQ(list.find([](int item) { return item == 4; }), nullptr);
    list.removeAll();
    EXPECT_TRUE(list.isEmpty());
}

TEST(LockedList, anIteratorKeepsOtherThreadsOutAndLetsItsOwnIn) {
    QzfgLinkedList<std::unique_ptr<int>> list;
    list.addTail(std::make_unique<int>(1));
    std::jthread other;
    {
        QzfgLinkedListIterator it(list);
        other = std::jthread([&] { list.addTail(std::make_unique<int>(3)); });
        list.addTail(std::make_unique<int>(2));  // its own hold nests
        EXPECT_EQ(list.count(), 2u);
        it.next();
        EXPECT_EQ(**it, 2);
    }
    // The join has to come after the iterator's scope. Inside it, the other thread would wait for
    // the mutex that this thread holds, and neither would go on.
    other.join();
    EXPECT_EQ(**list.nodeAt(2), 3);
}

TEST(EventCollector, tellsWhatItCollectedOnce) {
    struct Receiver : EventReceiver {
        void logEvent(std::uint8_t flag, MessageNumber message,
                      std::span<const std::u16string> inserts) override {
            told.push_back({flag, message.number(), inserts.size()});
        }
        std::vector<std::array<std::size_t, 3>> told;
    } receiver;
    DEventCollector collector;
    // Message number 0 is not told, so two events remain. An empty insert counts as one, hence the
    // 3, and the second replay adds nothing.
    collector.addEvent(MessageNumber::computed(0), u"no message");
    collector.addEvent(1577, u"a");
    collector.addEvent3(1577, u"a", u"", u"c");
    collector.replay(receiver, 5);
    collector.replay(receiver, 5);
    EXPECT_EQ(receiver.told, (std::vector<std::array<std::size_t, 3>>{{5, 1577, 1}, {5, 1577, 3}}));
}

}  // namespace
}  // namespace zar
