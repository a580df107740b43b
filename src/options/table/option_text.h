// How the values of options are taken apart.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "options/codes.h"
#include "options/table/option_row.h"

namespace zar {

constexpr bool optIsBlank(char16_t unit) {
    return unit == u' ' || unit == u'\t' || unit == u'\r' || unit == u'\n';
}
// Without the blanks around it.
constexpr std::u16string_view optTrimmed(std::u16string_view text) {
    while (!text.empty() && optIsBlank(text.front())) text.remove_prefix(1);
    while (!text.empty() && optIsBlank(text.back())) text.remove_suffix(1);
    return text;
}

// The next word or quoted text; rc::optionQuote for a quote without its partner.
Rc optReadWord(std::u16string_view& text, std::u16string_view& word);
Rc optReadWord(std::u16string_view& text, std::u16string& word);

// The next word as a whole number: decimal, 0x hexadecimal or 0 octal. Nothing
// for anything else, letters behind the digits included.
std::optional<std::int64_t> optReadNumber(std::u16string_view& text);

// A number of bytes, with B, K, M, G, T, P or E behind it; letters behind the unit don't count.
// rc::invalidParameter for anything else, and for more than 64 bits.
Rc utParseSizeWithUnit(std::u16string_view text, std::uint64_t& bytes);

// The value of the first keyword that the word, in capitals, is or begins.
std::optional<std::int64_t> optKeywordValue(std::span<const OptionKeyword> keywords,
                                            std::u16string_view word);
// 1 and 0 for the many words that say yes and no.
std::optional<std::int64_t> optYesNoValue(std::u16string_view word);

// Without a quote at the beginning and the same at the end.
std::u16string_view optUnquoted(std::u16string_view text);

// Commas separate as blanks do: the first one, or all that stand outside quotes.
std::u16string optCommaToBlank(std::u16string_view text);
std::u16string optCommasToBlanks(std::u16string_view text);

// "/srv", or "~/documents": inside an option no shell puts the home there.
bool optIsLinuxPath(std::u16string_view text);
// A Linux path becomes the engine's; anything else stays.
std::u16string optTypedPath(std::u16string_view text);
// A value that is one path; blanks belong to it with and without quotes around them.
Rc optReadPath(std::u16string_view text, std::u16string& path);
// The same for a pattern, whose wildcards stay.
std::u16string optTypedPattern(std::u16string_view text);

// "web:/srv/*.tmp", in files of the virtual machine web that are backed up here:
// "\\\\web-UUID\\c$\\srv\\*.tmp", whichever UUID it has. Empty for another pattern.
std::u16string optPatternInGuest(std::u16string_view text);

// A file in a directory; with no directory the name alone.
std::u16string optJoinPath(std::u16string_view directory, std::u16string_view name);

// The three-letter code of a language by its name or code; empty when it is not known.
std::string_view optLookupLanguage(std::u16string_view name);

}  // namespace zar
