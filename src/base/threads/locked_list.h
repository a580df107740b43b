// A list with a lock of its own, for lists that several threads fill and read.
// The list owns its items: values or owning pointers.
//
//     QzfgLinkedList<MiniStat> statistics;
//     statistics.addTail({...});
//     for (QzfgLinkedListIterator it(statistics); !it.isDone(); it.next()) use(*it);
#pragma once

#include <cstddef>
#include <functional>
#include <list>
#include <utility>

#include "base/threads/mutex.h"

namespace zar {

template <class T>
class QzfgLinkedListIterator;

// Items keep their address until they are removed: that is how callers name one.
template <class T>
class QzfgLinkedList : NoCopy {
public:
    // For several steps that belong together; every call below may be made
    // while the caller holds it.
    pkMutex& mutex() const { return mutex_; }

    std::size_t count() const {
        pkMutexGuard hold(mutex_);
        return items_.size();
    }
    bool isEmpty() const { return count() == 0; }
    // From 0; null past the end.
    T* nodeAt(std::size_t index) {
        pkMutexGuard hold(mutex_);
        return index < items_.size() ? &*std::next(items_.begin(), static_cast<std::ptrdiff_t>(index))
                                     : nullptr;
    }

    T* addHead(T item) {
        pkMutexGuard hold(mutex_);
        return &items_.emplace_front(std::move(item));
    }
    T* addTail(T item) {
        pkMutexGuard hold(mutex_);
        return &items_.emplace_back(std::move(item));
    }
    // False when the item is not in this list.
    bool remove(const T* item) {
        pkMutexGuard hold(mutex_);
        return items_.remove_if([item](const T& each) { return &each == item; }) > 0;
    }
    void removeAll() {
        pkMutexGuard hold(mutex_);
        items_.clear();
    }

    // The first item that the function answers true for, or null.
    T* find(auto&& matches) {
        pkMutexGuard hold(mutex_);
        for (T& item : items_)
            if (matches(std::as_const(item))) return &item;
        return nullptr;
    }
    // Ascending; equal items keep their order.
    template <class Less = std::less<T>>
    void sort(Less less = {}) {
        pkMutexGuard hold(mutex_);
        items_.sort(less);
    }

private:
    friend class QzfgLinkedListIterator<T>;

    mutable pkMutex mutex_;
    std::list<T> items_;
};

// Walks a list from its first item and holds the list's mutex for as long as it
// exists. Its own thread may add items meanwhile, and remove any but the current.
template <class T>
class QzfgLinkedListIterator {
public:
    explicit QzfgLinkedListIterator(QzfgLinkedList<T>& list)
        : hold_(list.mutex_), list_(list), current_(list.items_.begin()) {}

    void first() { current_ = list_.items_.begin(); }
    void next() { ++current_; }
    bool isDone() const { return current_ == list_.items_.end(); }
    T& operator*() const { return *current_; }
    T* operator->() const { return &*current_; }

private:
    pkMutexGuard hold_;
    QzfgLinkedList<T>& list_;
    typename std::list<T>::iterator current_;
};

}  // namespace zar
