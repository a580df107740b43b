// Numbers in fields of network byte order, and the 64-bit helpers that older
// interfaces name. New code reads fields through ByteReader and ByteWriter.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace zar {

template <class Number, std::size_t size>
constexpr void setField(std::span<std::uint8_t, size> field, Number value) {
    for (std::size_t i = size; i-- > 0; value = static_cast<Number>(value >> 8 % (8 * sizeof(Number))))
        field[i] = static_cast<std::uint8_t>(value);
}
template <class Number, std::size_t size>
constexpr Number getField(std::span<const std::uint8_t, size> field) {
    std::uint64_t value = 0;
    for (const std::uint8_t byte : field) value = value << 8 | byte;
    return static_cast<Number>(value);
}

constexpr void SetTwo(std::span<std::uint8_t, 2> field, std::uint16_t value) {
    setField(field, value);
}
constexpr void SetFour(std::span<std::uint8_t, 4> field, std::uint32_t value) {
    setField(field, value);
}
constexpr void SetEight(std::span<std::uint8_t, 8> field, std::uint64_t value) {
    setField(field, value);
}
constexpr std::uint16_t GetTwo(std::span<const std::uint8_t, 2> field) {
    return getField<std::uint16_t>(field);
}
constexpr std::uint32_t GetFour(std::span<const std::uint8_t, 4> field) {
    return getField<std::uint32_t>(field);
}
constexpr std::uint64_t GetEight(std::span<const std::uint8_t, 8> field) {
    return getField<std::uint64_t>(field);
}

constexpr std::uint32_t dsHi64(std::uint64_t value) {
    return static_cast<std::uint32_t>(value >> 32);
}
constexpr std::uint32_t dsLo64(std::uint64_t value) {
    return static_cast<std::uint32_t>(value);
}
constexpr std::uint64_t dsMake64(std::uint32_t high, std::uint32_t low) {
    return std::uint64_t{high} << 32 | low;
}

// 0 with remainder 0 for a divisor of 0.
struct Division {
    std::uint64_t quotient = 0, remainder = 0;
};
constexpr Division dsDiv64(std::uint64_t dividend, std::uint64_t divisor) {
    return divisor ? Division{dividend / divisor, dividend % divisor} : Division{};
}
constexpr double dsDiv64ToDouble(std::int64_t dividend, std::int64_t divisor) {
    return divisor ? static_cast<double>(dividend) / static_cast<double>(divisor) : 0.0;
}
// 100 when the whole is 0.
std::uint64_t dsPercent64(std::uint64_t part, std::uint64_t whole);

// Base 10, or base 16 as 0xFF.
std::u16string dsU64ToWStr(std::uint64_t value, int base = 10);
// Digits 0 to 9 only; 0 for anything else and for a value beyond 64 bits.
std::uint64_t dsWStrToU64(std::u16string_view text, int base = 10);

}  // namespace zar
