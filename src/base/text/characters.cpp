// Single characters, and the changes of case that are made of them.
#include <algorithm>

#include "base/text/strings.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// Changes the letters of narrow text as wide ones: they may take another number of bytes.
void changeWide(std::string& text, auto change) {
    // The whole text is converted, changed and converted back, so positions in the narrow text
    // need not hold afterwards.
    std::u16string wide = toUtf16(text);
    change(wide);
    text = toUtf8(wide);
}

}  // namespace

// Length in bytes of the first character, 0 only for empty text. Prefixes of two to four bytes are
// tried in turn: for "é" the first two bytes are valid and give 2.
std::size_t StrCharLen(std::string_view text) {
    if (text.empty()) return 0;
    if (isAscii(text[0])) return 1;
    // The first beginning that converts to one character is that character.
    for (std::size_t length = 2; length <= std::min<std::size_t>(text.size(), 4); ++length)
        if (isValidUtf8(text.substr(0, length))) return length;
    // A byte that begins no valid character counts as one by itself, so loops that step by this
    // length, as StrCharCount does, move on through broken text.
    return 1;
}

std::size_t StrCharCount(std::string_view text) {
    std::size_t count = 0;
    for (; !text.empty(); ++count) text.remove_prefix(StrCharLen(text));
    return count;
}

bool StrIsSingleByte(std::string_view text) {
    return StrCharCount(text) == text.size();
}

std::string_view wholeCharacters(std::string_view text, std::size_t most) {
    if (most >= text.size()) return text;
    // Steps back over continuation bytes to where the character at the cut begins. For "aé" cut at
    // 2 that is 1; the character there is 2 bytes long and crosses the cut, so only "a" remains.
    // Stray continuation bytes that belong to no character are cut at `most`.
    std::size_t end = most;
    while (end > 0 && most - end < 4 && (static_cast<unsigned char>(text[end]) & 0xC0) == 0x80) --end;
    return text.substr(0, StrCharLen(text.substr(end)) > most - end ? end : most);
}

std::u16string_view wholeCharacters(std::u16string_view text, std::size_t most) {
    if (most >= text.size()) return text;
    // Cuts one unit earlier when the limit falls between a high and a low surrogate. The return
    // above keeps text[most] in range.
    const bool splitsPair =
        most > 0 && (text[most - 1] & 0xFC00) == 0xD800 && (text[most] & 0xFC00) == 0xDC00;
    return text.substr(0, splitsPair ? most - 1 : most);
}

char16_t CharToUpper(char16_t unit) {
    return upperCase(unit);
}
char16_t CharToLower(char16_t unit) {
    return lowerCase(unit);
}
char CharToUpper(char byte) {
    return asciiUpper(byte);
}
char CharToLower(char byte) {
    return asciiLower(byte);
}

bool CharIsSpace(TextUnit unit) {
    if (unit > 0x20 && unit < 0x85) return false;  // most of all text
    return (unit >= 9 && unit <= 13) || unit == 0x20 || unit == 0x85 || unit == 0xA0 || unit == 0x1680 ||
           (unit >= 0x2000 && unit <= 0x200A) || unit == 0x2028 || unit == 0x2029 || unit == 0x202F ||
           unit == 0x205F || unit == 0x3000;
}
bool CharIsDigit(TextUnit unit) {
    return isAsciiDigit<char16_t>(unit);
}
bool CharIsAlpha(TextUnit unit) {
    return IsCharAlphaW(unit);
}
bool CharIsLower(TextUnit unit) {
    return IsCharLowerW(unit);
}
bool CharIsUpper(TextUnit unit) {
    return IsCharUpperW(unit);
}
bool CharIsAlnum(TextUnit unit) {
    return IsCharAlphaNumericW(unit);
}
bool CharIsCntrl(TextUnit unit) {
    return unit < 0x20 || (unit >= 0x7F && unit < 0xA0);
}
bool CharIsPrint(TextUnit unit) {
    // Blanks pass here, which is why CharIsGraph tests for them separately; the line and paragraph
    // separators 0x2028 and 0x2029 do not.
    return !CharIsCntrl(unit) && (unit < 0xD800 || unit > 0xDFFF) && unit != 0x2028 && unit != 0x2029 &&
           unit < 0xFFFE;
}
bool CharIsGraph(TextUnit unit) {
    return CharIsPrint(unit) && !CharIsSpace(unit);
}

void StrUpr(std::u16string& text) {
    upperCase(text);
}
void StrLwr(std::u16string& text) {
    lowerCase(text);
}
void StrUpr(std::string& text) {
    changeWide(text, [](std::u16string& wide) { upperCase(wide); });
}
void StrLwr(std::string& text) {
    changeWide(text, [](std::u16string& wide) { lowerCase(wide); });
}
void StrnUpr(std::u16string& text, std::size_t count) {
    // A count beyond the end means the whole text; first() must not be asked for more than there
    // is.
    for (char16_t& unit : std::span(text).first(std::min(count, text.size()))) unit = upperCase(unit);
}
void StrnUpr(std::string& text, std::size_t count) {
    // The count is of UTF-16 units, not bytes: 2 on "éab" reaches é and a, which take three bytes.
    changeWide(text, [count](std::u16string& wide) { StrnUpr(wide, count); });
}

void StrUprAscii(std::u16string& text) {
    for (char16_t& unit : text) unit = asciiUpper(unit);
}
void StrUprAscii(std::string& text) {
    for (char& byte : text) byte = asciiUpper(byte);
}
void StrLwrAscii(std::u16string& text) {
    for (char16_t& unit : text) unit = asciiLower(unit);
}
void StrLwrAscii(std::string& text) {
    for (char& byte : text) byte = asciiLower(byte);
}

bool StrIsLower(std::u16string_view text) {
    // Asks only that lowering would change nothing, so empty text and digits pass here and in
    // StrIsUpper alike.
    return std::all_of(text.begin(), text.end(), [](char16_t unit) { return lowerCase(unit) == unit; });
}
bool StrIsLower(std::string_view text) {
    return StrIsLower(toUtf16(text));
}
bool StrIsUpper(std::u16string_view text) {
    return std::all_of(text.begin(), text.end(), [](char16_t unit) { return upperCase(unit) == unit; });
}
bool StrIsUpper(std::string_view text) {
    return StrIsUpper(toUtf16(text));
}

void StrReplaceChar(std::u16string& text, char16_t old, char16_t with) {
    std::replace(text.begin(), text.end(), old, with);
}
void StrReplaceChar(std::string& text, char old, char with) {
    // `found` counts from `at`, and the search goes on behind the replaced byte, so it ends even
    // if both characters are the same.
    for (std::size_t at = 0, found; (found = StrChr(std::string_view(text).substr(at), old)) != npos;
         at += found + 1)
        text[at + found] = with;
}

}  // namespace zar
