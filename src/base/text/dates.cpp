/*
 * Reads the clock, converts dates between dsDate, the C library's tm, host records, digits and
 * display texts, and counts in days. Day arithmetic goes through day numbers, which hold the year
 * in the upper 16 bits and the day of the year, from 1, in the lower; dateAddDays and dateDiffDays
 * work on the two halves. Moving a date by days keeps its time of day. Display texts follow
 * nationalFormats, and hostDateIsValid sends the date text back through dateParse to check a date.
 */
#include "base/text/dates.h"

#include <mutex>

#include "base/files/file_times.h"
#include "base/text/format.h"
#include "base/text/national_formats.h"

namespace zar {
namespace {

constexpr int lastYear = 9999;

constexpr bool isLeap(unsigned year) {
    return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
}
constexpr unsigned yearLength(unsigned year) {
    return isLeap(year) ? 366 : 365;
}

// Days of a year before the given month; month 13 gives the year's length.
constexpr unsigned daysBefore(unsigned month, unsigned year) {
    constexpr unsigned normal[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334, 365};
    return normal[month - 1] + (month > 2 && isLeap(year) ? 1 : 0);
}
constexpr std::int64_t daysBeforeYear(std::int64_t year) {
    // Year 0 counts as a leap year of 366 days and needs its own case: the formula would give 1
    // for it, since the divisions of -1 round to 0.
    const std::int64_t last = year - 1;
    return year == 0 ? 0 : 366 + 365 * last + last / 4 - last / 100 + last / 400;
}

void setDay(dsDate& date, unsigned year, unsigned month, unsigned day) {
    date = dsDate(static_cast<std::uint16_t>(year), static_cast<std::uint8_t>(month),
                  static_cast<std::uint8_t>(day), date.hour, date.minute, date.second);
}

dsDate now(std::uint32_t& millis, bool local) {
    const std::uint64_t wall = theClock().wall();
    millis = static_cast<std::uint32_t>(wall % stepsPerSecond / 10000);
    return local ? dateFromTime(unixSeconds(wall)) : dateFromTm(fileTimeToTm(fileTime(wall)));
}

}  // namespace

dsHostDate dateToHost(const dsDate& date) {
    return {date.year(), date.month, date.day, date.hour, date.minute, date.second};
}
dsDate dateFromHost(const dsHostDate& date) {
    return {date.year, date.month, date.day, date.hour, date.minute, date.second};
}

dsDate dateGetCurrent() {
    std::uint32_t millis;
    return now(millis, true);
}
dsDate dateGetCurrentUtc() {
    std::uint32_t millis;
    return now(millis, false);
}
dsDate dateGetCurrentMs(std::uint32_t& millis) {
    return now(millis, true);
}
dsDate dateGetCurrentMicros(std::uint32_t& micros) {
    const dsDate date = now(micros, true);
    // now() gives whole milliseconds, so the last three digits are zeros: 123 becomes 123000.
    micros *= 1000;
    return date;
}

dsDate dateFromTm(const std::tm& time) {
    const auto byte = [](int value) { return static_cast<std::uint8_t>(value); };
    return {static_cast<std::uint16_t>(time.tm_year + 1900),
            byte(time.tm_mon + 1),
            byte(time.tm_mday),
            byte(time.tm_hour),
            byte(time.tm_min),
            byte(time.tm_sec)};
}

std::tm dateToTm(const dsDate& date) {
    std::tm time{};
    time.tm_sec = date.second;
    time.tm_min = date.minute;
    time.tm_hour = date.hour;
    time.tm_mday = date.day;
    time.tm_mon = date.month - 1;
    time.tm_year = date.year() - 1900;
    // Lets mktime find out by itself whether summer time applies.
    time.tm_isdst = -1;
    return time;
}

std::int64_t dateToTime(const dsDate& localDate) {
    // Each call sets the time zone anew, behind a lock that thread checkers can't see.
    static std::mutex oneAtATime;
    const std::lock_guard lock(oneAtATime);
    // mktime writes into its argument and carries fields that are out of range over into the next,
    // so it gets a copy.
    std::tm time = dateToTm(localDate);
    return std::mktime(&time);
}
dsDate dateFromTime(std::int64_t seconds) {
    return dateFromTm(dsLocalTime(seconds));
}

std::uint32_t dateToDayNumber(const dsDate& date) {
    // This also keeps the index into the table of daysBefore in range. 1 March 2024 gives 2024 in
    // the upper half and 60 + 1 = 61 in the lower.
    if (date.month < 1 || date.month > 12) return 0;
    return date.year() * 65536u + daysBefore(date.month, date.year()) + date.day;
}

void dateFromDayNumber(std::uint32_t dayNumber, dsDate& date) {
    unsigned year = dayNumber >> 16;
    unsigned day = dayNumber & 0xFFFF;
    // A day past the end of the year runs on into the next: 400 in 2023 is day 35 of 2024, which
    // the month search below makes 4 February.
    for (; day > yearLength(year); ++year) day -= yearLength(year);
    // Day 0 belongs to no month, so month and day both become 0.
    if (day == 0) return setDay(date, year, 0, 0);
    unsigned month = 1;
    while (daysBefore(month + 1, year) < day) ++month;
    setDay(date, year, month, day - daysBefore(month, year));
}

dsDate dateAddDays(const dsDate& date, std::uint32_t days) {
    if (date.isZero() || date.year() > lastYear) return date;
    // 64 bits, as `days` alone may fill 32. 30 December 2023 plus 3 gives 364 + 3 = 367; less 365,
    // that is day 2 of 2024.
    std::uint64_t left = std::uint64_t{days} + (dateToDayNumber(date) & 0xFFFF);
    unsigned year = date.year();
    for (; left > yearLength(year); ++year) {
        if (year == lastYear) return neverDate;
        left -= yearLength(year);
    }
    dsDate later = date;
    dateFromDayNumber(year << 16 | static_cast<std::uint32_t>(left), later);
    return later;
}

std::int32_t dateDiffDays(const dsDate& later, const dsDate& earlier) {
    const std::uint32_t to = dateToDayNumber(later), from = dateToDayNumber(earlier);
    if (from > to) return 0;
    // From 30 December 2023 to 2 January 2024 this gives 365 + 2 - 364 = 3. The result is never
    // negative, as the wrong order has already returned 0.
    const std::int64_t years = daysBeforeYear(to >> 16) - daysBeforeYear(from >> 16);
    return static_cast<std::int32_t>(years + (to & 0xFFFF) - (from & 0xFFFF));
}

dsDate dateFromWString(std::u16string_view digits) {
    const auto group = [&](std::size_t count) {
        unsigned value = 0;
        bool reading = true;
        // A group takes its full width even after a sign that is no digit, so the later ones stay
        // aligned: "2024x305" gives month 0 and day 5. Groups missing at the end read as 0.
        for (; count > 0 && !digits.empty(); --count, digits.remove_prefix(1)) {
            reading = reading && digits[0] >= u'0' && digits[0] <= u'9';
            if (reading) value = value * 10 + (digits[0] - u'0');
        }
        return value;
    };
    dsHostDate date;
    date.year = static_cast<std::uint16_t>(group(4));
    for (std::uint8_t* field : {&date.month, &date.day, &date.hour, &date.minute, &date.second})
        *field = static_cast<std::uint8_t>(group(2));
    return dateFromHost(date);
}

std::u16string dateToWString(const dsDate& date) {
    return formatText(u"%04d%02d%02d%02d%02d%02d", date.year(), date.month, date.day, date.hour, date.minute,
                      date.second);
}

DateTexts dateToStrings(const dsDate& date) {
    const NationalFormats& formats = nationalFormats();
    const std::tm time = dateToTm(date);
    DateTexts texts;
    texts.date = dsStrftime(formats.dateFormat, time);
    // Brings an eight-character date such as 03/05/24 to the ten of one with a four-digit year.
    if (texts.date.size() < 9) texts.date += "  ";
    const bool isReal = date.hour < 24 && date.minute < 60 && date.second < 60;
    texts.time =
        isReal ? dsStrftime(formats.timeFormat, time, "AM", "PM") : dsStrftime(formats.timeFormat, time);
    return texts;
}

std::string dateToString(const dsDate& date) {
    const DateTexts texts = dateToStrings(date);
    return texts.date + ' ' + texts.time;
}
std::string hostDateToString(const dsHostDate& date) {
    return dateToString(dateFromHost(date));
}

std::string timeToString(const dsDate& date) {
    const char separator = nationalFormats().timeSeparator;
    return formatNarrow("%2.2d%c%2.2d%c%2.2d", date.hour, separator, date.minute, separator, date.second);
}

bool hostDateIsValid(const dsHostDate& date) {
    // Only the outcome of the parse counts; the time is checked apart, as the date text does not
    // hold it.
    dsDate parsed;
    return dateParse(dateToStrings(dateFromHost(date)).date, parsed) == DateParse::valid && date.hour < 24 &&
           date.minute < 60 && date.second < 60;
}

}  // namespace zar
