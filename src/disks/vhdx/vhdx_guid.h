// The identifiers of VHDX files: of their parts, of disks and of the state of their data.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/text/bytes.h"
#include "platform/text/letters.h"

namespace zar {

struct VhdxGuid {
    std::uint32_t Data1 = 0;
    std::uint16_t Data2 = 0;
    std::uint16_t Data3 = 0;
    std::array<std::uint8_t, 8> Data4{};

    friend constexpr bool operator==(const VhdxGuid&, const VhdxGuid&) = default;
    constexpr bool isZero() const { return *this == VhdxGuid(); }

    // From "2dc27766-f623-4200-9d64-115e9bfd4a08", in braces or not. Another text changes nothing.
    constexpr bool Parse(std::string_view text);
    bool Parse(std::u16string_view text);
    std::u16string ToText() const;      // "2dc27766-f623-4200-9d64-115e9bfd4a08"
    std::u16string bracedText() const;  // "{2DC27766-F623-4200-9D64-115E9BFD4A08}"

    static VhdxGuid make();  // different from every other one
    static VhdxGuid read(ByteReader& reader);
    void write(ByteWriter& writer) const;
};

constexpr bool VhdxGuid::Parse(std::string_view text) {
    if (text.size() == 38 && text.front() == '{' && text.back() == '}') text = text.substr(1, 36);
    if (text.size() != 36) return false;
    std::array<std::uint8_t, 16> bytes{};  // in the order of the text
    std::size_t digits = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        const bool isHyphen = i == 8 || i == 13 || i == 18 || i == 23;
        if (isHyphen != (c == '-')) return false;
        if (isHyphen) continue;
        const int digit = hexDigit(c);
        if (digit < 0) return false;
        bytes[digits / 2] = static_cast<std::uint8_t>(bytes[digits / 2] << 4 | digit);
        ++digits;
    }
    Data1 = std::uint32_t{bytes[0]} << 24 | std::uint32_t{bytes[1]} << 16 | std::uint32_t{bytes[2]} << 8 |
            bytes[3];
    Data2 = static_cast<std::uint16_t>(bytes[4] << 8 | bytes[5]);
    Data3 = static_cast<std::uint16_t>(bytes[6] << 8 | bytes[7]);
    for (std::size_t i = 0; i < Data4.size(); ++i) Data4[i] = bytes[8 + i];
    return true;
}

constexpr VhdxGuid vhdxGuid(std::string_view text) {
    VhdxGuid guid;
    guid.Parse(text);
    return guid;
}

}  // namespace zar
