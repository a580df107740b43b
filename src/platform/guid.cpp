/*
 * Turns ids into text and back. Reading is lenient in idFrom, which skips what is no hex digit,
 * and strict in readGuid, which writes the result out again and compares.
 */
#include "platform/guid.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <iterator>

#include "platform/text/letters.h"

namespace zar {

std::string textOf(const GUID& id) {
    char text[sizeof "00000000-0000-0000-0000-000000000000"];
    const auto& end = id.Data4;
    std::snprintf(text, sizeof text, "%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x", id.Data1, id.Data2,
                  id.Data3, end[0], end[1], end[2], end[3], end[4], end[5], end[6], end[7]);
    return text;
}

GUID idFrom(std::string_view text) {
    std::string digits;
    std::ranges::copy_if(text, std::back_inserter(digits), [](char c) { return std::isxdigit(c) != 0; });
    GUID id;
    if (digits.size() != 32) return id;
    const auto part = [&](std::size_t at, std::size_t length) {
        return std::stoul(digits.substr(at, length), nullptr, 16);
    };
    id.Data1 = static_cast<std::uint32_t>(part(0, 8));
    id.Data2 = static_cast<std::uint16_t>(part(8, 4));
    id.Data3 = static_cast<std::uint16_t>(part(12, 4));
    // Digits 16 to 31 are the last eight bytes: i = 7 reads the two at 30.
    for (std::size_t i = 0; i < 8; ++i) id.Data4[i] = static_cast<std::uint8_t>(part(16 + 2 * i, 2));
    return id;
}

bool readGuid(std::string_view text, GUID& id) {
    const GUID found = idFrom(text);
    // A text with the right digits but a misplaced hyphen differs here, and id keeps its value.
    // Capital digits pass.
    if (asciiLower(text) != '{' + textOf(found) + '}') return false;
    id = found;
    return true;
}

std::string uuidText(const std::uint8_t* bytes) {
    std::string text;
    for (std::size_t i = 0; i < 16; ++i) {
        char hex[4];
        std::snprintf(hex, sizeof hex, "%02x", bytes[i]);
        text += hex;
        // Makes groups of 8, 4, 4, 4 and 12 digits. Bytes 37 61 94 b5 begin as 376194b5, with no
        // number turned round.
        if (i == 3 || i == 5 || i == 7 || i == 9) text += '-';
    }
    return text;
}

}  // namespace zar
