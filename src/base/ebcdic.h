// Text bytes of servers that speak EBCDIC. The wildcard codes 0x18 and 0x19 of
// names stay as they are in both directions.
#pragma once

#include <cstdint>
#include <span>

namespace zar {

// Character-set codes as verbs carry them; 0 is unknown.
inline constexpr std::uint8_t CS_ASCII = 21;
inline constexpr std::uint8_t CS_EBCDIC = 22;

// Both convert in place, and only when the code is CS_EBCDIC.
void cvtAsciiToEbcdic(std::uint8_t charSet, std::span<std::uint8_t> bytes);
void cvtEbcdicToAscii(std::uint8_t charSet, std::span<std::uint8_t> bytes);

}  // namespace zar
