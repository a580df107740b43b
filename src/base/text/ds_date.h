// dsDate is the engine's date and time: seven bytes that travel in verbs and
// stand in stored records exactly as they are here. Its operations are in
// base/text/dates.h.
#pragma once

#include <array>
#include <bit>
#include <compare>
#include <cstdint>

namespace zar {

struct dsDate {
    std::array<std::uint8_t, 2> yearBytes{};  // high byte first
    std::uint8_t month = 0;                   // 1 to 12
    std::uint8_t day = 0;
    std::uint8_t hour = 0;
    std::uint8_t minute = 0;
    std::uint8_t second = 0;

    constexpr dsDate() = default;
    constexpr dsDate(std::uint16_t year, std::uint8_t month, std::uint8_t day, std::uint8_t hour = 0,
                     std::uint8_t minute = 0, std::uint8_t second = 0)
        : yearBytes{static_cast<std::uint8_t>(year >> 8), static_cast<std::uint8_t>(year)},
          month(month),
          day(day),
          hour(hour),
          minute(minute),
          second(second) {}

    constexpr std::uint16_t year() const {
        return static_cast<std::uint16_t>(yearBytes[0] << 8 | yearBytes[1]);
    }
    constexpr bool isZero() const { return *this == dsDate(); }  // "no date"

    using Bytes = std::array<std::uint8_t, 7>;
    constexpr Bytes bytes() const { return std::bit_cast<Bytes>(*this); }
    static constexpr dsDate fromBytes(const Bytes& bytes) { return std::bit_cast<dsDate>(bytes); }

    // In the order of time.
    friend constexpr auto operator<=>(const dsDate&, const dsDate&) = default;
};
static_assert(sizeof(dsDate) == 7);

// Later than every real date: "never".
inline constexpr dsDate neverDate{65535, 0, 0};

}  // namespace zar
