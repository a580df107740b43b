#include "base/files/file_times.h"

#include "base/text/format.h"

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
    if (steps(time) == 0) return "-";
    const auto date = fileTimeToDate(time);
    return date ? dateToString(*date) : std::string();
}

std::tm dsLocalTime(std::int64_t seconds) {
    std::time_t time = seconds;
    std::tm fields{};
    if (localtime_r(&time, &fields)) return fields;
    time = 172800;
    localtime_r(&time, &fields);
    return fields;
}

std::string timeToDateString(std::int64_t seconds) {
    return dateToString(dateFromTime(seconds));
}

std::string dsStrftime(std::string_view format, const std::tm& time, std::string_view am,
                       std::string_view pm) {
    std::string text;
    const auto two = [&](int value) { text += formatNarrow("%02u", static_cast<unsigned>(value) % 100); };
    for (std::size_t i = 0; i < format.size(); ++i) {
        const char conversion = format[i] == '%' && i + 1 < format.size() ? format[i + 1] : '\0';
        switch (conversion) {
            case 'Y':
                text += formatNarrow("%04u", static_cast<unsigned>(time.tm_year + 1900) % 10000);
                break;
            case 'y':
                two((time.tm_year + 1900) % 100);
                break;
            case 'm':
                two(time.tm_mon + 1);
                break;
            case 'd':
                two(time.tm_mday);
                break;
            case 'H':
                two(time.tm_hour);
                break;
            case 'I':
                two(time.tm_hour % 12 == 0 ? 12 : time.tm_hour % 12);
                break;
            case 'p':
                text += time.tm_hour < 12 ? am : pm;
                break;
            case 'M':
                two(time.tm_min);
                break;
            case 'S':
                two(time.tm_sec);
                break;
            default:
                text += format[i];
                continue;
        }
        ++i;
    }
    return text;
}

}  // namespace zar
