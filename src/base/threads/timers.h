// Intervals. They are measured on the steady clock, so a changed system time
// neither freezes nor fires a time-out.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>

#include "base/text/dates.h"
#include "base/threads/threads.h"

namespace zar {

// Tells a loop that some seconds have passed.
class dsDurationTimer {
public:
    dsDurationTimer();
    explicit dsDurationTimer(std::uint32_t seconds) { start(seconds); }

    void start(std::uint32_t seconds);
    void stop() { running_ = false; }
    // True once for each interval: the timer starts anew when it pops. A timer of
    // 0 seconds never does.
    bool popped();
    double elapsed() const;    // whole seconds since the start, running or not
    double remaining() const;  // 0 when stopped or overdue

private:
    std::chrono::seconds duration_{0};
    std::chrono::steady_clock::time_point start_;
    bool running_ = false;
};

// A moment by the system clock, to the microsecond.
struct dsTimeValue {
    std::uint32_t seconds = 0;  // since 1970
    std::uint32_t micros = 0;
};
dsTimeValue dsGetTimeValue();
// An earlier "later" value means that midnight lies between the two.
double dsTimeDiffUs(const dsTimeValue& later, const dsTimeValue& earlier);

struct HoursMinutesSeconds {
    std::uint32_t hours, minutes, seconds;
};
HoursMinutesSeconds dsSecondsToHMS(double seconds);
// Writes the time since then into the time fields of the date; answers now.
dsTimeValue dsElapsedHMS(dsDate& date, const dsTimeValue& earlier);

// How somebody waits between two tries: a test does something else meanwhile.
using Pause = std::function<Rc(std::chrono::milliseconds)>;  // psThreadDelay

// Calls work until it answers true or the seconds are over; answers whether it did.
// After each vain turn `between` is called: there the caller waits.
bool dsRunTimedLoop(std::uint32_t seconds, const std::function<bool()>& work,
                    const std::function<void()>& between);

}  // namespace zar
