// Bytes as text for traces and displays.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace zar {

enum class HexMode : std::int32_t {
    ebcdic = 0,      // characters, converted from EBCDIC; "." for what cannot be printed
    characters = 1,  // the same without the conversion
    digits = 2,      // two digits for each byte
    groups = 3,      // groups of four bytes, a line end after every 32 bytes
};

std::string pkHexFormat(std::span<const std::uint8_t> bytes, HexMode mode);

}  // namespace zar
