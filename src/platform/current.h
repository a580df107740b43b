// How the process-wide state of a room is reached. The room defines the state
// as a class; the engine owns the object and holds a Present for it from start
// to stop; code of any room asks current<T>(). Tests put an object of their
// own in place the same way.
#pragma once

#include <atomic>
#include <type_traits>
#include <utility>

#include "platform/no_copy.h"

namespace zar {

template <class T>
class Present : NoCopy {
public:
    explicit Present(T& object) : before_(slot.exchange(&object)) {}
    ~Present() { slot.store(before_); }

private:
    template <class U>
    friend U* current();

    static inline std::atomic<T*> slot{nullptr};
    T* before_;
};

// The object in place, or null when the engine is not running: callers then
// do what "not present" means for them.
template <class T>
T* current() {
    return Present<T>::slot.load(std::memory_order_acquire);
}

// The same for who does without an engine: then one that is as it begins.
template <class T>
T& currentOrFresh() {
    static T fresh;
    T* const present = current<T>();
    return present ? *present : fresh;
}

// A rule that the whole process keeps as long as an object of its class lives:
//     class OwnersByNumber : public StandingRule<OwnersByNumber> {};
template <class Rule>
class StandingRule : NoCopy {
public:
    static bool stands() { return count.load() > 0; }

protected:
    StandingRule() { ++count; }
    ~StandingRule() { --count; }

private:
    static inline std::atomic<int> count{0};
};

// Another value for a while, such as another source; then the old one is put back.
template <class Value>
class Meanwhile : NoCopy {
public:
    Meanwhile(Value& place, std::type_identity_t<Value> value)
        : place_(place), before_(std::exchange(place, value)) {}
    ~Meanwhile() { place_ = before_; }

private:
    Value& place_;
    const Value before_;
};

}  // namespace zar
