// Between the Windows times of files, the C library's times and dsDate. The
// arithmetic of the 100 ns steps is in platform/time.h.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "base/text/dates.h"
#include "platform/time.h"

namespace zar {

// Seconds since 1970, before which they are negative; -1 for a time that Windows
// refuses to convert (the highest bit is set).
std::int64_t fileTimeToTime(const FILETIME& time);

// Calendar fields in UTC.
std::tm fileTimeToTm(const FILETIME& time);
// Local time; nothing for a time that Windows refuses to convert.
std::optional<dsDate> fileTimeToDate(const FILETIME& time);
// Date and time in the current formats, "-" for a time of 0.
std::string fileTimeToString(const FILETIME& time);

// Local calendar fields of seconds since 1970.
std::tm dsLocalTime(std::int64_t seconds);
std::string timeToDateString(std::int64_t seconds);

// strftime's date and time conversions (%Y %y %m %d %H %I %p %M %S) for years and
// fields beyond its limits; years show their last four digits.
std::string dsStrftime(std::string_view format, const std::tm& time, std::string_view am = "A.M.",
                       std::string_view pm = "P.M.");

}  // namespace zar
