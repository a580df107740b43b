/*
 * Answers Windows' time calls from one number, the steps of 100 ns that a FILETIME holds in two
 * halves. The current time comes through theClock(), so a clock that a test has put in place also
 * decides which distance to UTC counts. Calendar parts are worked out with chrono in both
 * directions, and the DOS calls go through these two conversions instead of having calendar rules
 * of their own.
 */
#include "platform/time.h"

#include <condition_variable>
#include <ctime>
#include <mutex>

#include "platform/current.h"
#include "platform/errors.h"

namespace zar {
namespace {

constexpr std::uint64_t stepsPerMillisecond = 10'000;

// How far local time is ahead of UTC at that moment.
std::uint64_t distanceToUtc(std::uint64_t at) {
    const time_t seconds = unixSeconds(at);
    tm local;
    localtime_r(&seconds, &local);
    // West of Greenwich the offset is negative and wraps round as unsigned, but adding it still
    // gives the right sum modulo 2^64: five hours behind, -18000 s, comes out 180,000,000,000
    // steps lower.
    return static_cast<std::uint64_t>(local.tm_gmtoff) * stepsPerSecond;
}

constexpr bool representable(std::uint64_t steps) {
    return steps < std::uint64_t{1} << 63;
}

}  // namespace

std::uint64_t Clock::wall() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return fromUnixSeconds(now.tv_sec) + static_cast<std::uint64_t>(now.tv_nsec) / 100;
}

std::chrono::steady_clock::time_point Clock::steady() {
    return std::chrono::steady_clock::now();
}

bool Clock::sleepUntil(std::chrono::steady_clock::time_point until, const std::stop_token& stop) {
    std::mutex mutex;
    std::condition_variable_any never;
    std::unique_lock lock(mutex);
    // The condition never comes true, so only the deadline or a stop request ends the wait; after
    // a spurious wakeup it goes on.
    never.wait_until(lock, stop, until, [] { return false; });
    return !stop.stop_requested();
}

Clock& theClock() {
    return currentOrFresh<Clock>();
}

}  // namespace zar

using zar::fileTime;
using zar::steps;
using namespace std::chrono;

void GetSystemTimeAsFileTime(FILETIME* time) {
    *time = fileTime(zar::theClock().wall());
}

void GetLocalTime(SYSTEMTIME* time) {
    const std::uint64_t now = zar::theClock().wall();
    const FILETIME local = fileTime(now + zar::distanceToUtc(now));
    FileTimeToSystemTime(&local, time);
}

BOOL FileTimeToSystemTime(const FILETIME* time, SYSTEMTIME* parts) {
    const std::uint64_t at = steps(*time);
    if (!zar::representable(at)) return zar::failWith(ERROR_INVALID_PARAMETER);
    // The walks ask this of each file, and gmtime_r would take a lock.
    const sys_seconds second{seconds(zar::unixSeconds(at))};
    // Rounding down, not towards zero, keeps second - day between 0 and 86399 before 1970 too: one
    // second before the epoch is 23:59:59 of the day before.
    const auto day = floor<days>(second);
    const year_month_day date(day);
    const hh_mm_ss clock(second - day);
    const auto number = [](auto part) { return static_cast<WORD>(part); };
    *parts = {.wYear = number(static_cast<int>(date.year())),
              .wMonth = number(static_cast<unsigned>(date.month())),
              .wDayOfWeek = number(weekday(day).c_encoding()),
              .wDay = number(static_cast<unsigned>(date.day())),
              .wHour = number(clock.hours().count()),
              .wMinute = number(clock.minutes().count()),
              .wSecond = number(clock.seconds().count()),
              .wMilliseconds = number(at % zar::stepsPerSecond / zar::stepsPerMillisecond)};
    return TRUE;
}

BOOL SystemTimeToFileTime(const SYSTEMTIME* parts, FILETIME* time) {
    const year_month_day date{year(parts->wYear), month(parts->wMonth), day(parts->wDay)};
    // The raw numbers are compared as well, because chrono's month and day need not keep values
    // above 255: a month of 257 could turn into January and pass ok(). What depends on month and
    // year, such as 29 February 2001, is left to ok(). wDayOfWeek is not looked at.
    if (parts->wYear < 1601 || parts->wYear > 30827 || parts->wMonth > 12 || parts->wDay > 31 || !date.ok() ||
        parts->wHour > 23 || parts->wMinute > 59 || parts->wSecond > 59 || parts->wMilliseconds > 999)
        return zar::failWith(ERROR_INVALID_PARAMETER);
    const seconds second = sys_days(date).time_since_epoch() + hours(parts->wHour) + minutes(parts->wMinute) +
                           seconds(parts->wSecond);
    *time = fileTime(zar::fromUnixSeconds(second.count()) + parts->wMilliseconds * zar::stepsPerMillisecond);
    return TRUE;
}

BOOL FileTimeToLocalFileTime(const FILETIME* time, FILETIME* local) {
    if (!zar::representable(steps(*time))) return zar::failWith(ERROR_INVALID_PARAMETER);
    *local = fileTime(steps(*time) + zar::distanceToUtc(zar::theClock().wall()));
    return TRUE;
}

BOOL LocalFileTimeToFileTime(const FILETIME* local, FILETIME* time) {
    if (!zar::representable(steps(*local))) return zar::failWith(ERROR_INVALID_PARAMETER);
    *time = fileTime(steps(*local) - zar::distanceToUtc(zar::theClock().wall()));
    return TRUE;
}

BOOL FileTimeToDosDateTime(const FILETIME* time, WORD* date, WORD* timeOfDay) {
    // An odd second counts as the next even one.
    const FILETIME even = fileTime(steps(*time) + 2 * zar::stepsPerSecond - 1);
    SYSTEMTIME parts;
    // One step less than two seconds was added, and halving below cuts: 13:05:07 becomes
    // 13:05:08.9999999 and counts 4 pairs, while an exact 13:05:06 stays at 3. The carry may reach
    // the minute, the day or the year, so it comes before the split.
    if (!FileTimeToSystemTime(&even, &parts)) return FALSE;
    // Seven bits hold the year: 2107 - 1980 is 127.
    if (parts.wYear < 1980 || parts.wYear > 2107) return zar::failWith(ERROR_INVALID_PARAMETER);
    *date = static_cast<WORD>((parts.wYear - 1980) << 9 | parts.wMonth << 5 | parts.wDay);
    *timeOfDay = static_cast<WORD>(parts.wHour << 11 | parts.wMinute << 5 | parts.wSecond / 2);
    return TRUE;
}

BOOL DosDateTimeToFileTime(WORD date, WORD timeOfDay, FILETIME* time) {
    const auto part = [](int value) { return static_cast<WORD>(value); };
    const SYSTEMTIME parts = {.wYear = part(1980 + (date >> 9)),
                              .wMonth = part(date >> 5 & 15),
                              .wDayOfWeek = 0,
                              .wDay = part(date & 31),
                              .wHour = part(timeOfDay >> 11),
                              .wMinute = part(timeOfDay >> 5 & 63),
                              .wSecond = part((timeOfDay & 31) * 2),
                              .wMilliseconds = 0};
    // Impossible fields are refused there: a date of 0 has month 0 and day 0.
    return SystemTimeToFileTime(&parts, time);
}
