// Servers of this engine speak of moments in UTC, so that no time zone and no change to summer time
// lies between them and a client. Clients think in local time: their sessions turn each date of a
// verb by the rule that holds for that date. Other servers send their own local time.
#pragma once

#include <cstdint>
#include <span>

#include "base/text/ds_date.h"
#include "wire/function_map.h"

namespace zar {

// How a server says so. The number is none that other servers use.
inline constexpr ServerFunction datesInUtc{100};

// Seconds since 1970 from and to a date in UTC.
std::int64_t utcDateToTime(const dsDate& date);
dsDate utcDateFromTime(std::int64_t seconds);

// "No date" and "never" stay what they are.
dsDate localFromUtc(const dsDate& date);
dsDate utcFromLocal(const dsDate& date);

// Turns the dates of the verb at the start of the bytes, in place. What no longer lies in its fixed
// part, as an older sender has it, is left alone, and so are bytes that are no verb.
void turnDates(std::span<std::uint8_t> verb, dsDate (*turn)(const dsDate&));

}  // namespace zar
