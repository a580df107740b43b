/*
 * Compares, searches and splits texts in UTF-16 and UTF-8. Comparisons without case bring both
 * sides to UTF-16 and go through compareFolded, after skipping an equal ASCII start where that
 * saves work. Searches in UTF-8 go by whole characters through findCharacter, unless ASCII alone
 * is sought and bytes will do. Positions are indexes in units of the searched text, with npos for
 * nothing found; the span functions give the text's size instead. No state is kept between calls:
 * StrTok keeps its place in the caller's view.
 */
#include "base/text/strings.h"

#include <algorithm>

#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {
namespace {

char16_t fold(char16_t unit) {
    if (unit < 0x80) return asciiUpper(unit);
    return upperCase(unit);
}

constexpr int sign(int difference) {
    // Brings any difference to -1, 0 or 1.
    return (difference > 0) - (difference < 0);
}

template <class View>
int compareUnits(View a, View b) {
    return sign(a.compare(b));
}

int compareFolded(std::u16string_view a, std::u16string_view b) {
    const std::size_t both = std::min(a.size(), b.size());
    for (std::size_t i = 0; i < both; ++i) {
        if (a[i] == b[i]) continue;
        const int difference = fold(a[i]) - fold(b[i]);
        // The size of the difference means nothing, only its sign does; StrColl reduces it with
        // sign().
        if (difference != 0) return difference;
    }
    return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

// Drops what both texts begin with, as far as it is ASCII: it needs no conversion.
void dropSameAscii(auto& a, std::string_view& b) {
    std::size_t same = 0;
    for (const std::size_t both = std::min(a.size(), b.size()); same < both; ++same) {
        const auto left = static_cast<char16_t>(a[same]);
        // Stopping at the first byte that is not ASCII keeps the cut from falling inside a longer
        // character. A negative char becomes a unit far above 0x80 and stops the loop too.
        if (!isAscii(b[same]) || left >= 0x80 || fold(left) != fold(static_cast<char16_t>(b[same]))) break;
    }
    a.remove_prefix(same);
    b.remove_prefix(same);
}

// The first place of a character for which the function answers true.
std::size_t findCharacter(std::string_view text, auto&& matches) {
    for (std::size_t at = 0; at < text.size();) {
        // The step is a whole character, so a match cannot begin in the middle of one; the place
        // returned is still a byte index.
        const std::size_t length = StrCharLen(text.substr(at));
        if (matches(text.substr(at, length))) return at;
        at += length;
    }
    return npos;
}

bool holds(std::string_view set, std::string_view character) {
    return findCharacter(set, [=](std::string_view each) { return each == character; }) != npos;
}

template <class View>
std::optional<View> nextToken(View& text, View delimiters) {
    // Delimiters in front are skipped together, so there are no empty tokens: "a,,b" gives "a",
    // then "b", then nothing.
    text.remove_prefix(StrSpn(text, delimiters));
    if (text.empty()) return std::nullopt;
    const std::size_t length = StrCSpn(text, delimiters);
    const View token = text.substr(0, length);
    text.remove_prefix(length);
    // One delimiter behind the token goes as well. In UTF-8 it may be several bytes long and must
    // go whole.
    if constexpr (sizeof(text[0]) == 1)
        text.remove_prefix(StrCharLen(text));
    else if (!text.empty())
        text.remove_prefix(1);
    return token;
}

}  // namespace

int StrCmp(std::u16string_view a, std::u16string_view b) {
    return compareUnits(a, b);
}
int StrCmp(std::string_view a, std::string_view b) {
    return compareUnits(a, b);
}
int StrCmp(std::u16string_view a, std::string_view b) {
    // The first text decides in which encoding the two are compared.
    return compareUnits(a, std::u16string_view(toUtf16(b)));
}
int StrCmp(std::string_view a, std::u16string_view b) {
    return compareUnits(a, std::string_view(toUtf8(b)));
}

int StrnCmp(std::u16string_view a, std::u16string_view b, std::size_t count) {
    return compareUnits(a.substr(0, count), b.substr(0, count));
}
int StrnCmp(std::string_view a, std::string_view b, std::size_t count) {
    return compareUnits(a.substr(0, count), b.substr(0, count));
}
int StrnCmp(std::u16string_view a, std::string_view b, std::size_t count) {
    // Converted before the cut, so count means UTF-16 units of both texts.
    return StrnCmp(a, std::u16string_view(toUtf16(b)), count);
}

int StriCmp(std::u16string_view a, std::u16string_view b) {
    return compareFolded(a, b);
}
int StriCmp(std::string_view a, std::string_view b) {
    dropSameAscii(a, b);
    // If one text is used up, the other is longer or equal, and no conversion is needed.
    return a.empty() || b.empty() ? static_cast<int>(!a.empty()) - static_cast<int>(!b.empty())
                                  : compareFolded(toUtf16(a), toUtf16(b));
}
int StriCmp(std::u16string_view a, std::string_view b) {
    dropSameAscii(a, b);
    return compareFolded(a, toUtf16(b));
}
int StriCmp(std::string_view a, std::u16string_view b) {
    return compareFolded(toUtf16(a), b);
}

int StrniCmp(std::u16string_view a, std::u16string_view b, std::size_t count) {
    // Here 0 means no limit, whereas StrnCmp with 0 compares nothing and finds the texts equal.
    if (count == 0) count = npos;
    return compareFolded(a.substr(0, count), b.substr(0, count));
}
int StrniCmp(std::string_view a, std::string_view b, std::size_t count) {
    // The count applies after the conversion, to UTF-16 units and not to bytes.
    return StrniCmp(toUtf16(a), toUtf16(b), count);
}
int StrniCmp(std::u16string_view a, std::string_view b, std::size_t count) {
    return StrniCmp(a, toUtf16(b), count);
}

int StrColl(std::u16string_view a, std::u16string_view b) {
    const int folded = sign(compareFolded(a, b));
    // Texts that differ only in case still get a fixed order: "abc" comes after "ABC", because "a"
    // is the larger unit. Only identical texts give 0.
    return folded != 0 ? folded : StrCmp(a, b);
}
int StrColl(std::string_view a, std::string_view b) {
    return StrColl(toUtf16(a), toUtf16(b));
}

bool StrWildMatch(std::u16string_view name, std::u16string_view pattern, char16_t matchMany,
                  char16_t matchOne, bool ignoreCase) {
    const auto same = [&](char16_t wanted, char16_t unit) {
        return wanted == matchOne || wanted == unit || (ignoreCase && fold(wanted) == fold(unit));
    };
    // One letter may be two units.
    const auto sizeOfLetter = [&](std::size_t place) -> std::size_t {
        // A high surrogate followed by a low one; a surrogate standing alone counts as one letter.
        const bool isPair = place + 1 < name.size() && (name[place] & 0xFC00) == 0xD800 &&
                            (name[place + 1] & 0xFC00) == 0xDC00;
        return isPair ? 2 : 1;
    };
    // When a character fails, only the last match-many can make it good: it takes one more.
    std::size_t at = 0, in = 0, many = npos, taken = 0;
    while (at < name.size()) {
        if (in < pattern.size() && pattern[in] == matchMany) {
            // Remembers where the pattern goes on and where in the name; at first the match-many
            // takes nothing.
            many = ++in;
            taken = at;
        } else if (in < pattern.size() && same(pattern[in], name[at])) {
            // Only match-one steps over a whole pair. A literal is compared unit by unit.
            at += pattern[in++] == matchOne ? sizeOfLetter(at) : 1;
        } else if (many != npos) {
            in = many;
            // With "a*bc" and "abbc" the "c" fails at the second "b"; the star then takes the
            // first "b", and "bc" fits the rest.
            at = ++taken;
        } else {
            return false;
        }
    }
    while (in < pattern.size() && pattern[in] == matchMany) ++in;
    // The name is used up, and what is left of the pattern may only be match-many. An empty
    // pattern therefore fits just an empty name.
    return in == pattern.size();
}

std::size_t StrStr(std::u16string_view text, std::u16string_view searched) {
    // An empty search text counts as not found, where find would answer 0.
    return searched.empty() ? npos : text.find(searched);
}
std::size_t StrStr(std::string_view text, std::string_view searched) {
    return searched.empty() ? npos : text.find(searched);
}

std::size_t StrChr(std::u16string_view text, char16_t unit) {
    return text.find(unit);
}
std::size_t StrChr(std::string_view text, char byte) {
    // In UTF-8 a byte that is not ASCII is only a piece of a character, so it is not searched for.
    return isAscii(byte) ? text.find(byte) : npos;
}
std::size_t StrrChr(std::u16string_view text, char16_t unit) {
    return text.rfind(unit);
}
std::size_t StrrChr(std::string_view text, char byte) {
    return isAscii(byte) ? text.rfind(byte) : npos;
}
std::size_t StriChr(std::u16string_view text, char16_t unit) {
    const char16_t either[] = {lowerCase(unit), upperCase(unit)};
    return text.find_first_of(std::u16string_view(either, 2));
}
std::size_t StriChr(std::string_view text, char byte) {
    const char either[] = {CharToLower(byte), CharToUpper(byte)};
    return StrPBrk(text, std::string_view(either, 2));
}

std::size_t StrPBrk(std::u16string_view text, std::u16string_view set) {
    return text.find_first_of(set);
}
std::size_t StrPBrk(std::string_view text, std::string_view set) {
    // An ASCII byte does not occur inside a longer UTF-8 character, so a plain search over bytes
    // is right for such a set.
    if (std::all_of(set.begin(), set.end(), isAscii)) return text.find_first_of(set);
    return findCharacter(text, [=](std::string_view each) { return holds(set, each); });
}
std::size_t StrSpn(std::u16string_view text, std::u16string_view set) {
    // npos is the largest value, so the minimum turns "all of it belongs to the set" into the full
    // length.
    return std::min(text.find_first_not_of(set), text.size());
}
std::size_t StrSpn(std::string_view text, std::string_view set) {
    return std::min(findCharacter(text, [=](std::string_view each) { return !holds(set, each); }),
                    text.size());
}
std::size_t StrCSpn(std::u16string_view text, std::u16string_view set) {
    // The length in front of the first unit from the set, or the whole text if there is none;
    // nextToken cuts its token here.
    return std::min(StrPBrk(text, set), text.size());
}
std::size_t StrCSpn(std::string_view text, std::string_view set) {
    return std::min(StrPBrk(text, set), text.size());
}

std::optional<std::u16string_view> StrTok(std::u16string_view& text, std::u16string_view delimiters) {
    return nextToken(text, delimiters);
}
std::optional<std::string_view> StrTok(std::string_view& text, std::string_view delimiters) {
    return nextToken(text, delimiters);
}

}  // namespace zar
