// Texts in records of fixed layout. Each ends in a zero, which whoever writes a record may forget where the
// text fills its field.
#pragma once

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>

#include "platform/text/text.h"

namespace zar {

// False when the text does not fit: then nothing is written.
template <std::size_t size>
bool putText(char16_t (&field)[size], std::u16string_view text) {
    if (text.size() >= size) return false;
    text.copy(field, text.size());
    field[text.size()] = 0;
    return true;
}
// The same for fields in UTF-8.
template <std::size_t size>
bool putText(char (&field)[size], std::u16string_view text) {
    const std::string narrow = toUtf8(text);
    if (narrow.size() >= size) return false;
    field[narrow.copy(field, size - 1)] = 0;
    return true;
}

template <std::size_t size>
std::u16string textIn(const char16_t (&field)[size]) {
    return {field, std::ranges::find(field, u'\0')};
}
template <std::size_t size>
std::u16string textIn(const char (&field)[size]) {
    return toUtf16(std::string(field, std::ranges::find(field, '\0')));
}

}  // namespace zar
