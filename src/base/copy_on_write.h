// A part of a record that many copies of the record share until one changes it.
#pragma once

#include <memory>

namespace zar {

// Reads like a pointer to a constant T and is never null: until the first
// change all of them show one T with its defaults.
template <class T>
class CopyOnWrite {
public:
    const T& operator*() const { return value_ ? *value_ : defaults(); }
    const T* operator->() const { return &**this; }

    // Gives this holder a T of its own; change several members through one call.
    T& edit() {
        auto own = std::make_shared<T>(**this);
        T& changed = *own;
        value_ = std::move(own);
        return changed;
    }

private:
    static const T& defaults() {
        static const T value{};
        return value;
    }

    std::shared_ptr<const T> value_;
};

}  // namespace zar
