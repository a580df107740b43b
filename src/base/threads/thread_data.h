// Values that each thread has for itself, under one of twenty keys. A thread
// that has no value of its own sees the one of the thread that created it, and
// so on up to the main thread: workers work with their creator's options.
//
// When a thread ends, its values are let go from key 19 down to key 0; what a
// value must do then stands in its destructor, or in its pointer's deleter.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <type_traits>
#include <utility>

#include "platform/no_copy.h"

namespace zar {

// Who uses which key. Take a free number for a new kind of value.
enum class ThreadSlot : std::uint8_t {
    record = 0,  // the thread manager's own
    options = 1,
    codes = 2,
    c2cAnchor = 11,
    vmName = 15,
};
inline constexpr std::size_t threadSlots = 20;

// Names a value and its type. The room that owns the value declares one:
//     inline constexpr ThreadKey<const clientOptions> threadOptions{ThreadSlot::options};
template <class T>
struct ThreadKey {
    ThreadSlot slot;
};

namespace thread_data {
void set(ThreadSlot slot, std::shared_ptr<void> value);
const std::shared_ptr<void>& get(ThreadSlot slot);
const std::shared_ptr<void>& own(ThreadSlot slot);
}  // namespace thread_data

// An empty pointer takes the thread's own value away.
template <class T>
void pkTSD_setSpecific(ThreadKey<T> key, std::shared_ptr<T> value) {
    thread_data::set(key.slot, std::const_pointer_cast<std::remove_const_t<T>>(std::move(value)));
}

// The calling thread's value, else its creator's; null when there is none. The
// pointer is good until the thread's next call for the same key; whoever needs
// the value longer shares it. Reading takes no lock.
template <class T>
T* pkTSD_getSpecific(ThreadKey<T> key) {
    return static_cast<T*>(thread_data::get(key.slot).get());
}
template <class T>
std::shared_ptr<T> pkTSD_shareSpecific(ThreadKey<T> key) {
    return std::static_pointer_cast<T>(thread_data::get(key.slot));
}

// Without looking at the creator's.
template <class T>
T* pkTSD_getSpecificOwn(ThreadKey<T> key) {
    return static_cast<T*>(thread_data::own(key.slot).get());
}

// Gives the calling thread, and those that it creates from now on, a value of their own for as long as the
// object lives.
template <class T, ThreadSlot slot>
class OwnThreadValue : NoCopy {
public:
    explicit OwnThreadValue(std::shared_ptr<T> value = std::make_shared<T>()) {
        if (pkTSD_getSpecificOwn(key)) before_ = pkTSD_shareSpecific(key);
        pkTSD_setSpecific(key, std::move(value));
    }
    ~OwnThreadValue() { pkTSD_setSpecific(key, std::move(before_)); }

private:
    static constexpr ThreadKey<T> key{slot};
    std::shared_ptr<T> before_;
};

// Lets the calling thread's values go, from key 19 down to 0. Threads that the
// thread manager started do so by themselves when they end.
void pkTSD_callCleanUps();

}  // namespace zar
