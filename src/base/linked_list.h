// A list that owns its items (values or owning pointers). Nodes stay where they
// are until they are removed, so a caller may keep one to go on from.
//
//     LinkedList<std::unique_ptr<FileSpace>> spaces;
//     spaces.llAddTail(std::move(space));
//     for (const auto& space : spaces) ...
//
// One thread at a time; QzfgLinkedList (base/threads/locked_list.h) has a lock of its own.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory_resource>
#include <ranges>
#include <utility>
#include <vector>

namespace zar {

// Sorts a chain of records that are linked by their member `next`. `compare`
// answers negative, 0 or positive like StrCmp; equal records keep their order,
// and a chain in order costs one pass.
template <class Record, class Compare>
Record* dsSortChain(Record* first, Compare&& compare) {
    std::vector<Record*> records;
    for (; first; first = first->next) records.push_back(first);
    const auto isLess = [&](const Record* a, const Record* b) { return compare(*a, *b) < 0; };
    if (!std::ranges::is_sorted(records, isLess)) std::ranges::stable_sort(records, isLess);
    for (Record* const record : records | std::views::reverse) {
        record->next = first;
        first = record;
    }
    return first;
}

template <class T>
class LinkedList {
public:
    struct Node {
        Node* next;
        T item;
    };

    // Without a memory resource nodes come from the heap; with one (a MemoryPool)
    // it must outlive the list.
    explicit LinkedList(std::pmr::memory_resource* memory = std::pmr::new_delete_resource())
        : memory_(memory) {}
    LinkedList(LinkedList&& other) noexcept
        : head_(std::exchange(other.head_, nullptr)),
          tail_(std::exchange(other.tail_, nullptr)),
          count_(std::exchange(other.count_, 0)),
          memory_(other.memory_) {
        other.cachedIndex_ = 0;
    }
    LinkedList& operator=(LinkedList&& other) noexcept {
        std::swap(head_, other.head_);
        std::swap(tail_, other.tail_);
        std::swap(count_, other.count_);
        std::swap(memory_, other.memory_);
        cachedIndex_ = other.cachedIndex_ = 0;
        return *this;
    }
    ~LinkedList() { llClear(); }

    bool llIsEmpty() const { return count_ == 0; }
    std::size_t llCount() const { return count_; }

    Node* llAddHead(T item) {
        Node* node = make(std::move(item));
        node->next = head_;
        head_ = node;
        if (!tail_) tail_ = node;
        cachedIndex_ = 0;
        ++count_;
        return node;
    }
    Node* llAddTail(T item) {
        Node* node = make(std::move(item));
        (tail_ ? tail_->next : head_) = node;
        tail_ = node;
        ++count_;
        return node;
    }
    // False when the node is not in this list.
    bool llRemove(const Node* node) {
        Node* before = nullptr;
        for (Node* each = head_; each; before = each, each = each->next) {
            if (each != node) continue;
            (before ? before->next : head_) = each->next;
            if (tail_ == each) tail_ = before;
            cachedIndex_ = 0;
            --count_;
            drop(each);
            return true;
        }
        return false;
    }
    void llClear() {
        Node* node = std::exchange(head_, nullptr);
        tail_ = nullptr;
        count_ = cachedIndex_ = 0;
        while (node) drop(std::exchange(node, node->next));
    }

    // The first node whose item the function answers true for, or null.
    Node* llFind(auto&& matches) const { return llFindNext(nullptr, matches); }
    // The first one behind the given node; null begins at the head.
    Node* llFindNext(const Node* node, auto&& matches) const {
        for (Node* each = llGetNext(node); each; each = each->next)
            if (matches(std::as_const(each->item))) return each;
        return nullptr;
    }

    // The head for null.
    Node* llGetNext(const Node* node) const { return node ? node->next : head_; }
    // From 0; null past the end. Rising indexes cost one step a call.
    Node* llGetNth(std::size_t index) {
        if (index >= count_) return nullptr;
        const bool fromCache = cachedIndex_ != 0 && index >= cachedIndex_;
        Node* node = fromCache ? cached_ : head_;
        for (std::size_t at = fromCache ? cachedIndex_ : 0; at < index; ++at) node = node->next;
        cached_ = node;
        cachedIndex_ = index;
        return node;
    }

    // `compare` takes two items and answers like StrCmp.
    void llSort(auto&& compare) {
        head_ = dsSortChain(head_, [&](const Node& a, const Node& b) { return compare(a.item, b.item); });
        cachedIndex_ = 0;
        for (tail_ = head_; tail_ && tail_->next;) tail_ = tail_->next;
    }

    template <class Item, class NodePointer>
    class Walk {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = T;
        using difference_type = std::ptrdiff_t;
        using pointer = Item*;
        using reference = Item&;

        Walk() = default;
        explicit Walk(NodePointer node) : node_(node) {}
        Item& operator*() const { return node_->item; }
        Item* operator->() const { return &node_->item; }
        Walk& operator++() {
            node_ = node_->next;
            return *this;
        }
        Walk operator++(int) { return std::exchange(*this, Walk(node_->next)); }
        friend bool operator==(const Walk&, const Walk&) = default;

    private:
        NodePointer node_ = nullptr;
    };
    using iterator = Walk<T, Node*>;
    using const_iterator = Walk<const T, const Node*>;
    iterator begin() { return iterator(head_); }
    iterator end() { return iterator(); }
    const_iterator begin() const { return const_iterator(head_); }
    const_iterator end() const { return const_iterator(); }

private:
    Node* make(T item) {
        std::pmr::polymorphic_allocator<Node> allocator(memory_);
        Node* node = allocator.allocate(1);
        return ::new (static_cast<void*>(node)) Node{nullptr, std::move(item)};
    }
    void drop(Node* node) {
        node->~Node();
        std::pmr::polymorphic_allocator<Node>(memory_).deallocate(node, 1);
    }

    Node* head_ = nullptr;
    Node* tail_ = nullptr;
    std::size_t count_ = 0;
    Node* cached_ = nullptr;       // the node last answered by llGetNth
    std::size_t cachedIndex_ = 0;  // 0: none
    std::pmr::memory_resource* memory_;
};

}  // namespace zar
