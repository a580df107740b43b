/*
 * Turns Windows file times into Unix seconds, UTC fields, dates and text, and formats calendar
 * fields by a format string. File times pass through steps() and unixSeconds(); the text is built
 * on the date, and the date on local time except on the first day of the count. Nothing is kept
 * between calls.
 */
#include "base/files/file_times.h"

#include <climits>

#include "base/text/format.h"
#include "platform/table.h"

namespace zar {
namespace {

// Windows refuses to convert a time with the highest bit set.
constexpr bool converts(const FILETIME& time) {
    return time.dwHighDateTime < 0x80000000;
}

}  // namespace

std::int64_t fileTimeToTime(const FILETIME& time) {
    return converts(time) ? unixSeconds(steps(time)) : -1;
}

std::tm fileTimeToTm(const FILETIME& time) {
    const std::time_t seconds = unixSeconds(steps(time));
    std::tm fields{};
    gmtime_r(&seconds, &fields);
    return fields;
}

std::optional<dsDate> fileTimeToDate(const FILETIME& time) {
    if (!converts(time)) return std::nullopt;
    // The first day of all stands for "no time" and must not slip into the year before.
    if (steps(time) < 24 * 3600 * stepsPerSecond) return dateFromTm(fileTimeToTm(time));
    return dateFromTime(unixSeconds(steps(time)));
}

std::string fileTimeToString(const FILETIME& time) {
    // Zero does convert, to a date in 1601, so it is caught before the conversion. A refused time
    // gives an empty string, not "-".
    if (steps(time) == 0) return "-";
    const auto date = fileTimeToDate(time);
    return date ? dateToString(*date) : std::string();
}

std::tm dsLocalTime(std::int64_t seconds) {
    std::time_t time = seconds;
    std::tm fields{};
    if (localtime_r(&time, &fields)) return fields;
    // localtime_r returns null when the year does not fit in tm_year. The fields are then those of
    // second 172800, midnight UTC on 3 January 1970.
    time = 172800;
    localtime_r(&time, &fields);
    return fields;
}

std::string timeToDateString(std::int64_t seconds) {
    return dateToString(dateFromTime(seconds));
}

std::string dsStrftime(std::string_view format, const std::tm& time, std::string_view am,
                       std::string_view pm) {
    constexpr int none = INT_MIN;
    const std::pair<char, int> numbers[] = {{'y', time.tm_year + 1900},
                                            {'m', time.tm_mon + 1},
                                            {'d', time.tm_mday},
                                            {'H', time.tm_hour},
                                            {'I', time.tm_hour % 12 == 0 ? 12 : time.tm_hour % 12},
                                            {'M', time.tm_min},
                                            {'S', time.tm_sec}};
    std::string text;
    for (std::size_t i = 0; i < format.size(); ++i) {
        const char conversion = format[i] == '%' && i + 1 < format.size() ? format[i + 1] : '\0';
        if (const int number = valueIn(numbers, conversion, none); number != none) {
            // Made unsigned first, so that a negative field prints no minus sign; the year 2024
            // gives 24.
            text += formatNarrow("%02u", static_cast<unsigned>(number) % 100);
        } else if (conversion == 'Y') {
            text += formatNarrow("%04u", static_cast<unsigned>(time.tm_year + 1900) % 10000);
        } else if (conversion == 'p') {
            text += time.tm_hour < 12 ? am : pm;
        } else {
            // An unknown conversion is kept: "%q" gives '%' here and 'q' in the next round. A '%'
            // at the end is copied too.
            text += format[i];
            continue;
        }
        ++i;
    }
    return text;
}

}  // namespace zar
