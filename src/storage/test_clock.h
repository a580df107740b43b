// The machine's clock, which a test sets wrong:
//
//     WrongClock clock;
//     clock.ahead = -2 * 60 * 60;
#pragma once

#include <atomic>

#include "platform/current.h"
#include "platform/time.h"

namespace zar {

class WrongClock {
    struct Shifted : Clock {
        std::uint64_t wall() override {
            return Clock::wall() +
                   static_cast<std::uint64_t>(ahead * static_cast<std::int64_t>(stepsPerSecond));
        }
        std::atomic<std::int64_t> ahead{0};
    };
    // Never destroyed: a server that outlives the WrongClock has threads that sleep by it.
    static Shifted& shifted() {
        static auto& clock = *new Shifted;
        return clock;
    }

public:
    WrongClock() { ahead = 0; }
    std::atomic<std::int64_t>& ahead = shifted().ahead;  // in seconds

private:
    const Present<Clock> present_{shifted()};
};

}  // namespace zar
