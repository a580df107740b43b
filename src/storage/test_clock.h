// The machine's clock, which a test sets wrong:
//
//     WrongClock clock;
//     clock.ahead = -2 * 60 * 60;
#pragma once

#include <atomic>

#include "platform/current.h"
#include "platform/time.h"

namespace zar {

class WrongClock : public Clock {
public:
    std::uint64_t wall() override {
        return Clock::wall() + static_cast<std::uint64_t>(ahead * static_cast<std::int64_t>(stepsPerSecond));
    }
    std::atomic<std::int64_t> ahead{0};  // in seconds

private:
    const Present<Clock> present_{*this};
};

}  // namespace zar
