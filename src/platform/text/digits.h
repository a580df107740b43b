// Whole numbers in texts: no blanks and no "+" in front, and a "-" only for types that have a sign.
#pragma once

#include <charconv>
#include <concepts>
#include <string_view>

namespace zar {

// True when the text is a number of that type and nothing else.
template <std::integral Number>
bool readNumber(std::string_view text, Number& number, int base = 10) {
    const char* const end = text.data() + text.size();
    const auto [read, error] = std::from_chars(text.data(), end, number, base);
    return error == std::errc() && read == end;
}

// What the text begins with, whatever follows: "12 MB" is 12.
template <std::integral Number>
Number leadingNumber(std::string_view text, Number none = 0) {
    std::from_chars(text.data(), text.data() + text.size(), none);
    return none;
}

}  // namespace zar
