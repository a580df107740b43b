// Letters and digits of ASCII, in narrow and wide text alike, for words that know no others: options, host
// names, numbers in files. Names that people give go by way of text.h.
#pragma once

#include <concepts>
#include <string>
#include <string_view>

#include "platform/text/text.h"

namespace zar {

template <std::integral Unit>
constexpr bool isAsciiDigit(Unit c) {
    return c >= Unit{'0'} && c <= Unit{'9'};
}
template <std::integral Unit>
constexpr bool isAsciiCapital(Unit c) {
    return c >= Unit{'A'} && c <= Unit{'Z'};
}
template <std::integral Unit>
constexpr bool isAsciiLetter(Unit c) {
    return isAsciiCapital(c) || (c >= Unit{'a'} && c <= Unit{'z'});
}
template <std::integral Unit>
constexpr bool isAsciiLetterOrDigit(Unit c) {
    return isAsciiLetter(c) || isAsciiDigit(c);
}

template <std::integral Unit>
constexpr Unit asciiLower(Unit c) {
    return isAsciiCapital(c) ? static_cast<Unit>(c | 0x20) : c;
}
template <std::integral Unit>
constexpr Unit asciiUpper(Unit c) {
    return isAsciiLetter(c) ? static_cast<Unit>(c & ~0x20) : c;
}
inline std::string asciiLower(std::string_view text) {
    std::string lower(text);
    for (char& c : lower) c = asciiLower(c);
    return lower;
}
inline std::string asciiUpper(std::string_view text) {
    std::string upper(text);
    for (char& c : upper) c = asciiUpper(c);
    return upper;
}

// What a hexadecimal digit stands for; -1 for anything else.
template <std::integral Unit>
constexpr int hexDigit(Unit c) {
    if (isAsciiDigit(c)) return c - Unit{'0'};
    const Unit lower = asciiLower(c);
    return lower >= Unit{'a'} && lower <= Unit{'f'} ? lower - Unit{'a'} + 10 : -1;
}

// Any name as tables know it that find it in whatever case it is given.
inline std::u16string folded(std::u16string_view name) {
    std::u16string text(name);
    upperCase(text);
    return text;
}
inline std::u16string lowered(std::u16string_view name) {
    std::u16string text(name);
    lowerCase(text);
    return text;
}

}  // namespace zar
