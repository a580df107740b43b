// Words of command lines and options files: abbreviated keywords, quoted
// tokens, the many ways to say yes and no.
#pragma once

#include <cstddef>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/codes.h"

namespace zar {

// True when the word is the keyword's beginning and at least `minimum` long.
// Exact: callers upper-case first.
bool StrAbbrevMatch(std::string_view word, std::string_view keyword, std::size_t minimum);
bool StrAbbrevMatch(std::u16string_view word, std::u16string_view keyword, std::size_t minimum);

// Finds an ASCII character in long texts several times as fast as their own find.
inline std::size_t StrFindAscii(std::u16string_view text, char wanted, std::size_t from = 0) {
    // Bytes are searched many at a time, units are not.
    const char* const bytes = reinterpret_cast<const char*>(text.data());
    const std::size_t size = text.size() * sizeof(char16_t);
    for (std::size_t at = from * sizeof(char16_t); at < size;) {
        const void* const found = std::memchr(bytes + at, wanted, size - at);
        if (!found) break;
        at = static_cast<std::size_t>(static_cast<const char*>(found) - bytes);
        if (text[at / sizeof(char16_t)] == static_cast<char16_t>(wanted)) return at / sizeof(char16_t);
        ++at;  // a part of another character
    }
    return std::u16string_view::npos;
}

// The next word between blanks, a part of the text; empty at the end. The text moves
// behind it. A word of more than `most` units is cut there and goes on in the next call.
std::string_view StrGetToken(std::string_view& text, std::size_t most = std::string_view::npos);
std::u16string_view StrGetToken(std::u16string_view& text, std::size_t most = std::string_view::npos);

// The same for a word that may stand in quotes, which it loses, or hold a quoted
// part behind an equals sign, which keeps them. The narrow form reads a doubled
// double quote as part of the word. rc::unmatchedQuote, or rc::tokenTooLong beyond
// 6255 units; the word is empty then.
Rc StrGetQuotedToken(std::string_view& text, std::string_view& word);
Rc StrGetQuotedToken(std::u16string_view& text, std::u16string_view& word);

// Yes, no, or neither word; in several languages and without regard to case.
std::optional<bool> StrIsYes(std::u16string_view word);

// A word that a shell takes as it is.
std::string forShell(const std::string& text);

// What somebody meant who has mistyped a word: the one of `known` that is a slip of the finger or two away,
// whatever its case; empty when there is none.
std::string_view nearestWord(std::string_view typed, std::span<const std::string_view> known);

}  // namespace zar
