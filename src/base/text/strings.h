// The engine's text operations, for wide (UTF-16) and narrow text and for both
// together. Narrow text is UTF-8: a character may have several bytes, and no
// operation takes half of one.
//
// No length is cut but by the room that a caller gives. What finds a place
// answers its index, or npos. Letters are folded unit by unit to upper case.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace zar {

inline constexpr std::size_t npos = std::string_view::npos;

// --- Comparing ---

// -1, 0 or 1 by the first unit that differs.
int StrCmp(std::u16string_view a, std::u16string_view b);
int StrCmp(std::string_view a, std::string_view b);
int StrCmp(std::u16string_view a, std::string_view b);
int StrCmp(std::string_view a, std::u16string_view b);
// At most the first `count` units.
int StrnCmp(std::u16string_view a, std::u16string_view b, std::size_t count);
int StrnCmp(std::string_view a, std::string_view b, std::size_t count);
int StrnCmp(std::u16string_view a, std::string_view b, std::size_t count);

// Without regard to case: 0 for equal texts, -1 or 1 when one is the start of the
// other, else the difference of the first upper-cased units that differ.
int StriCmp(std::u16string_view a, std::u16string_view b);
int StriCmp(std::string_view a, std::string_view b);
int StriCmp(std::u16string_view a, std::string_view b);
int StriCmp(std::string_view a, std::u16string_view b);
// At most the first `count` characters; 0 sets no limit.
int StrniCmp(std::u16string_view a, std::u16string_view b, std::size_t count);
int StrniCmp(std::string_view a, std::string_view b, std::size_t count);
int StrniCmp(std::u16string_view a, std::string_view b, std::size_t count);

// For lists that people read: letters by the alphabet, case only between equals.
int StrColl(std::u16string_view a, std::u16string_view b);
int StrColl(std::string_view a, std::string_view b);

// Whole names against a pattern with wildcards.
bool StrWildMatch(std::u16string_view name, std::u16string_view pattern, char16_t matchMany = u'*',
                  char16_t matchOne = u'?', bool ignoreCase = false);

// --- Searching ---

// An empty text is found nowhere.
std::size_t StrStr(std::u16string_view text, std::u16string_view searched);
std::size_t StrStr(std::string_view text, std::string_view searched);
std::size_t StrChr(std::u16string_view text, char16_t unit);
std::size_t StrChr(std::string_view text, char byte);
std::size_t StrrChr(std::u16string_view text, char16_t unit);
std::size_t StrrChr(std::string_view text, char byte);
std::size_t StriChr(std::u16string_view text, char16_t unit);  // in either case
std::size_t StriChr(std::string_view text, char byte);
// The first character that is in the set.
std::size_t StrPBrk(std::u16string_view text, std::u16string_view set);
std::size_t StrPBrk(std::string_view text, std::string_view set);
// How far the text begins with characters that are (StrCSpn: are not) in the set.
std::size_t StrSpn(std::u16string_view text, std::u16string_view set);
std::size_t StrSpn(std::string_view text, std::string_view set);
std::size_t StrCSpn(std::u16string_view text, std::u16string_view set);
std::size_t StrCSpn(std::string_view text, std::string_view set);

// The next token, and the text moves behind it; nothing when only delimiters are
// left. A run of delimiters separates as one does.
std::optional<std::u16string_view> StrTok(std::u16string_view& text, std::u16string_view delimiters);
std::optional<std::string_view> StrTok(std::string_view& text, std::string_view delimiters);

// --- Characters ---

std::size_t StrCharLen(std::string_view text);    // bytes of the first character, 0 at the end
std::size_t StrCharCount(std::string_view text);  // characters
bool StrIsSingleByte(std::string_view text);
// The beginning of at most `most` units that ends with a whole character.
std::string_view wholeCharacters(std::string_view text, std::size_t most);
std::u16string_view wholeCharacters(std::u16string_view text, std::size_t most);

char16_t CharToUpper(char16_t unit);
char16_t CharToLower(char16_t unit);
char CharToUpper(char byte);  // a byte that is no character by itself stays as it is
char CharToLower(char byte);

constexpr bool isAscii(char byte) {
    return static_cast<unsigned char>(byte) < 0x80;
}
// A unit of wide text or a byte of narrow text. One that is only a part of a character is nothing of all
// this.
class TextUnit {
public:
    constexpr TextUnit(char16_t unit) : unit_(unit) {}
    constexpr TextUnit(char byte) : unit_(isAscii(byte) ? static_cast<char16_t>(byte) : u'\uFFFF') {}
    constexpr operator char16_t() const { return unit_; }

private:
    char16_t unit_;
};
bool CharIsSpace(TextUnit unit);
bool CharIsDigit(TextUnit unit);
bool CharIsAlpha(TextUnit unit);
bool CharIsLower(TextUnit unit);
bool CharIsUpper(TextUnit unit);
bool CharIsAlnum(TextUnit unit);
bool CharIsPrint(TextUnit unit);
bool CharIsCntrl(TextUnit unit);
bool CharIsGraph(TextUnit unit);

// --- Changing a text in place ---

void StrUpr(std::u16string& text);
void StrUpr(std::string& text);
void StrLwr(std::u16string& text);
void StrLwr(std::string& text);
void StrnUpr(std::u16string& text, std::size_t count);  // the first `count` characters
void StrnUpr(std::string& text, std::size_t count);
void StrUprAscii(std::u16string& text);  // a to z only
void StrUprAscii(std::string& text);
void StrLwrAscii(std::u16string& text);
void StrLwrAscii(std::string& text);
bool StrIsLower(std::u16string_view text);
bool StrIsLower(std::string_view text);
bool StrIsUpper(std::u16string_view text);
bool StrIsUpper(std::string_view text);
void StrReplaceChar(std::u16string& text, char16_t old, char16_t with);
void StrReplaceChar(std::string& text, char old, char with);

// --- Fields of fixed size ---
// New code keeps std::u16string; these fill records and buffers that others gave.

// Copy, respectively append, up to the room and always end with a terminator.
// False when the text was cut.
bool StrCpy(std::span<char16_t> to, std::u16string_view from);
bool StrCpy(std::span<char16_t> to, std::string_view from);
bool StrCpy(std::span<char> to, std::string_view from);
bool StrCpy(std::span<char> to, std::u16string_view from);
bool StrCat(std::span<char16_t> to, std::u16string_view from);
bool StrCat(std::span<char16_t> to, std::string_view from);
bool StrCat(std::span<char> to, std::string_view from);
bool StrCat(std::span<char> to, std::u16string_view from);
// Fills the whole field: the text, then zeros. A text as long as the field has no terminator.
void StrnCpy(std::span<char16_t> field, std::u16string_view from);
void StrnCpy(std::span<char16_t> field, std::string_view from);
void StrnCpy(std::span<char> field, std::string_view from);
void StrnCpy(std::span<char> field, std::u16string_view from);
// The text in such a field.
std::u16string_view fieldText(std::span<const char16_t> field);
std::string_view fieldText(std::span<const char> field);

// --- Numbers ---

// As the C library's strto... functions: blanks, a sign and, by the base, "0x" or
// "0" may come first; `end` receives the index behind the number, 0 when there is
// none. A value beyond the type's range becomes its nearest limit.
std::int32_t StrToL(std::u16string_view text, std::size_t* end = nullptr, int base = 10);
std::int32_t StrToL(std::string_view text, std::size_t* end = nullptr, int base = 10);
std::uint32_t StrToUL(std::u16string_view text, std::size_t* end = nullptr, int base = 10);
std::uint32_t StrToUL(std::string_view text, std::size_t* end = nullptr, int base = 10);
std::int64_t StrToI64(std::u16string_view text, std::size_t* end = nullptr, int base = 10);
std::int64_t StrToI64(std::string_view text, std::size_t* end = nullptr, int base = 10);
std::uint64_t StrToUI64(std::u16string_view text, std::size_t* end = nullptr, int base = 10);
std::uint64_t StrToUI64(std::string_view text, std::size_t* end = nullptr, int base = 10);
double StrToD(std::u16string_view text, std::size_t* end = nullptr);
double StrToD(std::string_view text, std::size_t* end = nullptr);

// Two upper-case digits for each byte.
std::string BytesToHexStr(std::span<const std::uint8_t> bytes);

}  // namespace zar
