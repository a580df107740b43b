#include "platform/time.h"

#include <condition_variable>
#include <ctime>
#include <mutex>

#include "platform/current.h"
#include "platform/errors.h"

namespace zar {
namespace {

constexpr std::uint64_t stepsPerMillisecond = 10'000;
constexpr std::int64_t secondsPerDay = 86'400;

// Days since 1970 of a date in the calendar that Windows counts by.
std::int64_t daysOf(int year, int month, int day) {
    year -= month <= 2;
    const std::int64_t era = year / 400;
    const int yearOfEra = static_cast<int>(year - era * 400);
    const int dayOfYear = (153 * (month + (month > 2 ? -3 : 9)) + 2) / 5 + day - 1;
    return era * 146'097 + yearOfEra * 365 + yearOfEra / 4 - yearOfEra / 100 + dayOfYear - 719'468;
}

SYSTEMTIME partsOf(const tm& time, std::uint64_t steps) {
    SYSTEMTIME parts;
    parts.wYear = static_cast<WORD>(time.tm_year + 1900);
    parts.wMonth = static_cast<WORD>(time.tm_mon + 1);
    parts.wDayOfWeek = static_cast<WORD>(time.tm_wday);
    parts.wDay = static_cast<WORD>(time.tm_mday);
    parts.wHour = static_cast<WORD>(time.tm_hour);
    parts.wMinute = static_cast<WORD>(time.tm_min);
    parts.wSecond = static_cast<WORD>(time.tm_sec);
    parts.wMilliseconds = static_cast<WORD>(steps % stepsPerSecond / stepsPerMillisecond);
    return parts;
}

// How far local time is ahead of UTC at that moment.
std::uint64_t distanceToUtc(std::uint64_t at) {
    const time_t seconds = unixSeconds(at);
    tm local;
    localtime_r(&seconds, &local);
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
    never.wait_until(lock, stop, until, [] { return false; });
    return !stop.stop_requested();
}

Clock& theClock() {
    return currentOrFresh<Clock>();
}

}  // namespace zar

using zar::fileTime;
using zar::steps;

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
    const time_t seconds = zar::unixSeconds(at);
    tm utc;
    gmtime_r(&seconds, &utc);
    *parts = zar::partsOf(utc, at);
    return TRUE;
}

BOOL SystemTimeToFileTime(const SYSTEMTIME* parts, FILETIME* time) {
    constexpr int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    const int year = parts->wYear;
    const int month = parts->wMonth;
    const bool leap = year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
    if (year < 1601 || year > 30827 || month < 1 || month > 12 || parts->wDay < 1 ||
        parts->wDay > days[month - 1] + (month == 2 && leap) || parts->wHour > 23 || parts->wMinute > 59 ||
        parts->wSecond > 59 || parts->wMilliseconds > 999)
        return zar::failWith(ERROR_INVALID_PARAMETER);
    const std::int64_t seconds = zar::daysOf(year, month, parts->wDay) * zar::secondsPerDay +
                                 parts->wHour * 3600 + parts->wMinute * 60 + parts->wSecond;
    *time = fileTime(zar::fromUnixSeconds(seconds) + parts->wMilliseconds * zar::stepsPerMillisecond);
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
    if (!FileTimeToSystemTime(&even, &parts)) return FALSE;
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
    return SystemTimeToFileTime(&parts, time);
}
