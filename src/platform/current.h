// How the process-wide state of a room is reached. The room defines the state
// as a class; the engine owns the object and holds a Present for it from start
// to stop; code of any room asks current<T>(). Tests put an object of their
// own in place the same way.
#pragma once

#include <atomic>

namespace zar {

template <class T>
class Present {
public:
    explicit Present(T& object) : before_(slot.exchange(&object)) {}
    ~Present() { slot.store(before_); }
    Present(const Present&) = delete;
    Present& operator=(const Present&) = delete;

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

}  // namespace zar
