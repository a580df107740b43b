/*
 * Measures intervals on the steady clock and takes moments from the wall clock. A dsDurationTimer
 * is asked, not signalled: popped compares the time since start_ with duration_ when somebody
 * calls it, and dsRunTimedLoop is built on that. The dsTimeValue functions take a moment, subtract
 * two and split the difference into hours, minutes and seconds.
 */
#include "base/threads/timers.h"

#include <algorithm>

#include "platform/time.h"

namespace zar {

dsDurationTimer::dsDurationTimer() : start_(theClock().steady()) {}

void dsDurationTimer::start(std::uint32_t seconds) {
    duration_ = std::chrono::seconds(seconds);
    start_ = theClock().steady();
    running_ = true;
}

bool dsDurationTimer::popped() {
    if (!running_ || duration_.count() == 0) return false;
    const auto now = theClock().steady();
    if (now - start_ < duration_) return false;
    // Counts from now, not from the missed end: an interval of 10 seconds first asked about after
    // 25 pops once, and next at 35.
    start_ = now;
    return true;
}

double dsDurationTimer::elapsed() const {
    return static_cast<double>(
        std::chrono::floor<std::chrono::seconds>(theClock().steady() - start_).count());
}

double dsDurationTimer::remaining() const {
    return running_ ? std::max(0.0, static_cast<double>(duration_.count()) - elapsed()) : 0.0;
}

dsTimeValue dsGetTimeValue() {
    const std::uint64_t wall = theClock().wall();
    return {static_cast<std::uint32_t>(unixSeconds(wall)),
            static_cast<std::uint32_t>(wall % stepsPerSecond / 10)};
}

double dsTimeDiffUs(const dsTimeValue& later, const dsTimeValue& earlier) {
    double seconds = static_cast<double>(later.seconds) - earlier.seconds;
    if (seconds < 0) seconds += 86400;
    return seconds * 1e6 + (static_cast<double>(later.micros) - earlier.micros);
}

HoursMinutesSeconds dsSecondsToHMS(double seconds) {
    // Clamped first, since a double outside the range of uint32_t has no defined conversion.
    // 3725.9 gives 1 hour, 2 minutes, 5 seconds.
    const auto whole = static_cast<std::uint32_t>(std::clamp(seconds, 0.0, 4294967295.0));
    return {whole / 3600, whole % 3600 / 60, whole % 60};
}

dsTimeValue dsElapsedHMS(dsDate& date, const dsTimeValue& earlier) {
    const dsTimeValue now = dsGetTimeValue();
    const HoursMinutesSeconds elapsed = dsSecondsToHMS(dsTimeDiffUs(now, earlier) / 1e6);
    date.hour = static_cast<std::uint8_t>(std::min(elapsed.hours, 255u));
    date.minute = static_cast<std::uint8_t>(elapsed.minutes);
    date.second = static_cast<std::uint8_t>(elapsed.seconds);
    return now;
}

bool dsRunTimedLoop(std::uint32_t seconds, const std::function<bool()>& work,
                    const std::function<void()>& between) {
    dsDurationTimer timer(seconds);
    // Asked only between turns, so a long turn overruns the time. With 0 seconds the loop goes on
    // until work succeeds.
    while (!timer.popped()) {
        if (work()) return true;
        between();
    }
    return false;
}

}  // namespace zar
