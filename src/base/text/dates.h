// What is done with a dsDate: the clock, comparing, days, parsing and the texts
// that people see. Year 0 means "no date", year 65535 "never"; any real date is
// between the two.
#pragma once

#include <compare>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

#include "base/text/ds_date.h"

namespace zar {

inline void dateSetZero(dsDate& date) {
    date = dsDate();
}
inline void dateSetMax(dsDate& date) {
    date = neverDate;
}
// -1, 0 or 1 as a is earlier than, equal to or later than b.
inline int dateCompare(const dsDate& a, const dsDate& b) {
    return a < b ? -1 : a > b ? 1 : 0;
}

// The same moment with the year as a number, for code that works on the fields.
struct dsHostDate {
    std::uint16_t year = 0;
    std::uint8_t month = 0, day = 0, hour = 0, minute = 0, second = 0;

    friend constexpr auto operator<=>(const dsHostDate&, const dsHostDate&) = default;
};
dsHostDate dateToHost(const dsDate& date);
dsDate dateFromHost(const dsHostDate& date);

// Now. The local forms follow the machine's time zone.
dsDate dateGetCurrent();
dsDate dateGetCurrentUtc();
dsDate dateGetCurrentMicros(std::uint32_t& micros);  // in steps of a millisecond
dsDate dateGetCurrentMs(std::uint32_t& millis);

// Calendar records of the C library. dateToTm leaves it to the library to tell
// daylight time, so mktime gives the moment that the date names.
dsDate dateFromTm(const std::tm& time);
std::tm dateToTm(const dsDate& date);

// Seconds since 1970 from and to a local date.
std::int64_t dateToTime(const dsDate& localDate);
dsDate dateFromTime(std::int64_t seconds);

// Whole days. "No date" and "never" stay what they are; a day beyond year 9999 is "never".
dsDate dateAddDays(const dsDate& date, std::uint32_t days);
std::int32_t dateDiffDays(const dsDate& later, const dsDate& earlier);  // 0 when the second is later
// Year times 65536 plus the day of the year, 0 for a date without a month.
std::uint32_t dateToDayNumber(const dsDate& date);
void dateFromDayNumber(std::uint32_t dayNumber, dsDate& date);  // leaves the time of day alone

// Fourteen digits: year, month, day, hour, minute, second.
dsDate dateFromWString(std::u16string_view digits);
std::u16string dateToWString(const dsDate& date);

enum class DateParse {
    valid = 0,
    badFormat = 1,  // the time format itself cannot be read
    invalid = 2,
};
// What a person typed, in the current DATEFORMAT and TIMEFORMAT or in the given
// format. dateParse fills the date fields, timeParse the time fields; the others
// keep their value. "+7" is this time of day in a week.
[[nodiscard]] DateParse dateParse(std::string_view text, dsDate& date);
[[nodiscard]] DateParse timeParse(std::string_view text, dsDate& date);
[[nodiscard]] DateParse dateParseFormat(std::string_view text, std::string_view format, dsDate& date);
[[nodiscard]] DateParse timeParseFormat(std::string_view text, std::string_view format, dsDate& date);
bool hostDateIsValid(const dsHostDate& date);

// Texts in the current DATEFORMAT and TIMEFORMAT.
struct DateTexts {
    std::string date, time;
};
DateTexts dateToStrings(const dsDate& date);
std::string dateToString(const dsDate& date);  // both, with a blank between
std::string hostDateToString(const dsHostDate& date);
std::string timeToString(const dsDate& date);  // hour, minute and second with the time separator

}  // namespace zar
