// For what is kept for some days: how long ago things were, by dates of a clock that may have jumped.
#pragma once

#include <cstdint>

#include "base/text/dates.h"

namespace zar {

// In seconds. Somebody who backs up once a month makes no longer one: where more lies between two dates, or
// less than nothing, the clock has jumped, and no time has passed.
inline constexpr std::int64_t longestPause = 35 * 24 * 60 * 60;

class PassedTime {
public:
    explicit PassedTime(const dsDate& now) : last_(dateToTime(now)) {}

    // Asked for each date, from the last one back to the first. One that is missing says nothing.
    std::int64_t daysSince(const dsDate& date) {
        if (!date.isZero()) {
            const std::int64_t time = dateToTime(date), passed = last_ - time;
            if (passed > 0 && passed <= longestPause) seconds_ += passed;
            last_ = time;
        }
        return seconds_ / (24 * 60 * 60);
    }

private:
    std::int64_t last_, seconds_ = 0;
};

}  // namespace zar
