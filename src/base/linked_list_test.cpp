#include "base/linked_list.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <vector>

#include "base/memory_pool.h"

namespace zar {
namespace {

std::vector<int> contents(const LinkedList<int>& list) {
    return {list.begin(), list.end()};
}
int compare(int a, int b) {
    return a < b ? -1 : a > b;
}

TEST(LinkedList, keepsHeadTailAndCacheRight) {
    MemoryPool pool;
    LinkedList<int> list(&pool);
    for (const int item : {2, 3, 4}) list.llAddTail(item);
    list.llAddHead(1);
    EXPECT_EQ(contents(list), (std::vector{1, 2, 3, 4}));
    for (const std::size_t index : {0, 1, 2, 1, 3, 3})
        EXPECT_EQ(list.llGetNth(index)->item, static_cast<int>(index) + 1);
    EXPECT_EQ(list.llGetNth(4), nullptr);

    const auto* node = list.llFind([](int item) { return item > 1; });
    EXPECT_EQ(list.llFindNext(node, [](int item) { return item > 1; })->item, 3);
    EXPECT_TRUE(list.llRemove(node));
    EXPECT_EQ(list.llGetNth(2)->item, 4);
    EXPECT_TRUE(list.llRemove(list.llGetNth(2)));
    list.llAddTail(9);  // behind the new tail
    EXPECT_EQ(contents(list), (std::vector{1, 3, 9}));
    LinkedList<int> other;
    EXPECT_FALSE(other.llRemove(list.llGetNext(nullptr)));
}

TEST(LinkedList, releasesItsItems) {
    const auto item = std::make_shared<int>(1);
    {
        LinkedList<std::shared_ptr<int>> list;
        for (int i = 0; i < 3; ++i) list.llAddTail(item);
        EXPECT_EQ(item.use_count(), 4);
        list.llRemove(list.llGetNth(1));
        EXPECT_EQ(item.use_count(), 3);
        LinkedList<std::shared_ptr<int>> moved = std::move(list);
        EXPECT_EQ(moved.llCount(), 2u);
    }
    EXPECT_EQ(item.use_count(), 1);
}

TEST(LinkedList, sortsAMillionItemsAndLosesNone) {
    std::mt19937 random(7);
    LinkedList<int> list;
    std::vector<int> expected(1000000);
    for (int& item : expected) list.llAddTail(item = static_cast<int>(random() % 500000));
    list.llSort(compare);
    std::sort(expected.begin(), expected.end());
    EXPECT_EQ(contents(list), expected);
    list.llAddTail(-1);
    EXPECT_EQ(list.llGetNth(1000000)->item, -1);
}

TEST(LinkedList, sortingKeepsEqualItemsInOrderAndOneRunCostsOnePass) {
    LinkedList<int> list;
    for (const int item : {31, 11, 32, 12, 21, 33}) list.llAddTail(item);
    list.llSort([](int a, int b) { return compare(a / 10, b / 10); });
    EXPECT_EQ(contents(list), (std::vector{11, 12, 21, 31, 32, 33}));
    int calls = 0;
    list.llSort([&](int a, int b) { return ++calls, compare(a, b); });
    EXPECT_EQ(calls, 5);
}

}  // namespace
}  // namespace zar
