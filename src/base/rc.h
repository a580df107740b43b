// The engine's results: one type for all. The numbers have their names where the
// failure arises, in the codes.h of that room, or below all who compare with them.
// They are a contract with callers, stored reports and peers, and never renumbered.
#pragma once

#include <cstdint>

#include "platform/no_copy.h"

namespace zar {

// 0 is success. There is no conversion to bool: write ok() or failed().
class [[nodiscard]] Rc {
public:
    constexpr Rc() = default;
    constexpr Rc(std::int32_t number) : number_(number) {}

    constexpr std::int32_t number() const { return number_; }
    constexpr bool ok() const { return number_ == 0; }
    constexpr bool failed() const { return number_ != 0; }

    friend constexpr bool operator==(Rc, Rc) = default;

private:
    std::int32_t number_ = 0;
};

// Keeps the first failure of several steps: that is the one to report.
class FirstFailure {
public:
    void note(Rc rc) {
        if (first_.ok()) first_ = rc;
    }
    Rc result() const { return first_; }

private:
    Rc first_;
};

}  // namespace zar
