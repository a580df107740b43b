// Time: the wall clock in 100 ns since 1601, local time, and the steady clock for
// everything that lasts. Tests put a clock of their own in place.
#pragma once

#include <chrono>
#include <cstdint>
#include <stop_token>

#include "platform/types.h"

namespace zar {

// The system's clock unless a test has Present<Clock> of its own.
class Clock {
public:
    virtual ~Clock() = default;
    virtual std::uint64_t wall();  // 100 ns since 1601, UTC
    virtual std::chrono::steady_clock::time_point steady();
    // False when the caller was asked to stop before the time was over.
    virtual bool sleepUntil(std::chrono::steady_clock::time_point until, const std::stop_token& stop);
};
Clock& theClock();

inline constexpr std::uint64_t stepsPerSecond = 10'000'000;
inline constexpr std::uint64_t unixEpoch = 116'444'736'000'000'000;  // 1970 in steps since 1601

constexpr std::uint64_t steps(FILETIME time) {
    return std::uint64_t{time.dwHighDateTime} << 32 | time.dwLowDateTime;
}
constexpr FILETIME fileTime(std::uint64_t steps) {
    return {static_cast<DWORD>(steps), static_cast<DWORD>(steps >> 32)};
}
constexpr std::int64_t unixSeconds(std::uint64_t steps) {  // rounds down, before 1970 too
    const auto distance = static_cast<std::int64_t>(steps - unixEpoch);
    constexpr auto second = static_cast<std::int64_t>(stepsPerSecond);
    return distance / second - (distance % second < 0);
}
constexpr std::uint64_t fromUnixSeconds(std::int64_t seconds) {
    return unixEpoch + static_cast<std::uint64_t>(seconds) * stepsPerSecond;
}

}  // namespace zar

struct SYSTEMTIME {
    WORD wYear = 0;
    WORD wMonth = 0;      // from 1
    WORD wDayOfWeek = 0;  // from 0, Sunday
    WORD wDay = 0;
    WORD wHour = 0;
    WORD wMinute = 0;
    WORD wSecond = 0;
    WORD wMilliseconds = 0;
};

void GetSystemTimeAsFileTime(FILETIME* time);
void GetLocalTime(SYSTEMTIME* time);

// False with last error ERROR_INVALID_PARAMETER for a date that does not exist.
BOOL FileTimeToSystemTime(const FILETIME* time, SYSTEMTIME* parts);
BOOL SystemTimeToFileTime(const SYSTEMTIME* parts, FILETIME* time);

// With today's distance to UTC, whatever it was on the day meant: turning a time there
// and back never changes it.
BOOL FileTimeToLocalFileTime(const FILETIME* time, FILETIME* local);
BOOL LocalFileTimeToFileTime(const FILETIME* local, FILETIME* time);

// Steps of two seconds from 1980 to 2107; false with 87 outside.
BOOL FileTimeToDosDateTime(const FILETIME* time, WORD* date, WORD* timeOfDay);
BOOL DosDateTimeToFileTime(WORD date, WORD timeOfDay, FILETIME* time);
