#include "base/text/words.h"

#include <algorithm>
#include <vector>

#include "base/text/strings.h"
#include "platform/text/letters.h"

namespace zar {
namespace {

constexpr std::size_t longestToken = 6255;

// Nearly every character is told without a call.
bool isBlank(auto unit) {
    return (unit <= ' ' || unit > '~') && CharIsSpace(unit);
}

template <class View>
bool abbreviates(View word, View keyword, std::size_t minimum) {
    return !word.empty() && word.size() >= minimum && keyword.starts_with(word);
}

void skipBlanks(auto& text) {
    while (!text.empty() && isBlank(text[0])) text.remove_prefix(1);
}

std::size_t wordLength(auto text) {
    std::size_t length = 0;
    while (length < text.size() && !isBlank(text[length])) ++length;
    return length;
}

template <class View>
View takeToken(View& text, std::size_t most) {
    skipBlanks(text);
    const View whole = text.substr(0, wordLength(text));
    View token = whole.size() <= most ? whole : wholeCharacters(whole, most);
    if (token.empty()) token = whole;  // there is no room for even one character
    text.remove_prefix(token.size());
    return token;
}

// The index of the quote that closes a part whose content begins at `from`: the same
// quote with a blank or the end behind it. In narrow text double quotes pair up
// first, so a doubled one does not close. npos when it stays open.
template <class View>
std::size_t closingQuote(View text, std::size_t from, typename View::value_type quote) {
    constexpr bool doubledStays = sizeof(text[0]) == 1;
    std::size_t count = 1;
    for (std::size_t at = from; at < text.size(); ++at) {
        if (text[at] != quote) continue;
        ++count;
        const bool ends = at + 1 == text.size() || isBlank(text[at + 1]);
        if (ends && (!doubledStays || quote != '"' || count % 2 == 0)) return at;
    }
    return npos;
}

std::size_t endOfQuoted(std::string_view text) {
    return closingQuote(text, 1, text[0]);
}
// A wide word ends at the first such quote; with more behind it the quote is misplaced.
std::size_t endOfQuoted(std::u16string_view text) {
    return StrFindAscii(text, static_cast<char>(text[0]), 1);
}

bool isQuote(auto text, std::size_t at) {
    return text[at] == '"' || text[at] == '\'';
}

template <class View>
Rc takeQuotedToken(View& text, View& word) {
    word = {};
    skipBlanks(text);
    if (text.empty()) return {};
    View token;
    std::size_t end = 0;  // of what the token took from the text
    if (isQuote(text, 0)) {
        const std::size_t close = endOfQuoted(text);
        const bool ends = close != npos && (close + 1 == text.size() || isBlank(text[close + 1]));
        if (!ends) return rc::unmatchedQuote;
        token = text.substr(1, close - 1);
        end = close + 1;
    } else {
        while (end < text.size() && !isBlank(text[end])) {
            if (isQuote(text, end)) {
                if (end > 0 && text[end - 1] == '=') {
                    end = closingQuote(text, end + 1, text[end]);
                    if (end == npos) return rc::unmatchedQuote;
                } else if (end + 1 == text.size() || isBlank(text[end + 1])) {
                    return rc::unmatchedQuote;
                }
            }
            ++end;
        }
        token = text.substr(0, end);
    }
    if (token.size() > longestToken) return rc::tokenTooLong;
    word = token;
    text.remove_prefix(std::min(end + 1, text.size()));
    return {};
}

constexpr std::u16string_view yes[] = {
    u"YES", u"YE", u"Y",    u"YUP",         u"TRUE", u"T",   u"ON",        u"YOUBETCHA", u"OUI", u"SI",
    u"JA",  u"1",  u"COOL", u"AFFIRMATIVE", u"10-4", u"WAY", u"EXCELLENT", u"BODACIOUS", u"SURE"};
constexpr std::u16string_view no[] = {u"NO",  u"N",      u"NOPE",     u"FALSE", u"F",
                                      u"OFF", u"OF",     u"NOWAYMAN", u"NON",   u"NEIN",
                                      u"0",   u"UNCOOL", u"NEGATIVE", u"BOGUS"};

// How many letters are missing, too many, wrong, or have changed places with their neighbour.
std::size_t distance(std::string_view a, std::string_view b) {
    std::vector<std::size_t> before, above(b.size() + 1), row(b.size() + 1);
    for (std::size_t j = 0; j <= b.size(); ++j) above[j] = j;
    for (std::size_t i = 1; i <= a.size(); ++i) {
        row[0] = i;
        for (std::size_t j = 1; j <= b.size(); ++j) {
            const bool same = asciiLower(a[i - 1]) == asciiLower(b[j - 1]);
            row[j] = std::min({above[j] + 1, row[j - 1] + 1, above[j - 1] + (same ? 0 : 1)});
            const bool swapped = i > 1 && j > 1 && asciiLower(a[i - 1]) == asciiLower(b[j - 2]) &&
                                 asciiLower(a[i - 2]) == asciiLower(b[j - 1]);
            if (swapped) row[j] = std::min(row[j], before[j - 2] + 1);
        }
        before = above;
        above = row;
    }
    return above[b.size()];
}

}  // namespace

bool StrAbbrevMatch(std::string_view word, std::string_view keyword, std::size_t minimum) {
    return abbreviates(word, keyword, minimum);
}
bool StrAbbrevMatch(std::u16string_view word, std::u16string_view keyword, std::size_t minimum) {
    return abbreviates(word, keyword, minimum);
}

std::string_view StrGetToken(std::string_view& text, std::size_t most) {
    return takeToken(text, most);
}
std::u16string_view StrGetToken(std::u16string_view& text, std::size_t most) {
    return takeToken(text, most);
}

Rc StrGetQuotedToken(std::string_view& text, std::string_view& word) {
    return takeQuotedToken(text, word);
}
Rc StrGetQuotedToken(std::u16string_view& text, std::u16string_view& word) {
    return takeQuotedToken(text, word);
}

std::optional<bool> StrIsYes(std::u16string_view word) {
    const auto isWord = [word](std::u16string_view each) {
        return word.size() == each.size() && StriCmp(word, each) == 0;
    };
    if (std::any_of(std::begin(yes), std::end(yes), isWord)) return true;
    if (std::any_of(std::begin(no), std::end(no), isWord)) return false;
    return std::nullopt;
}

std::string forShell(const std::string& text) {
    constexpr std::string_view special = " \t\n'\"`\\$&;()<>|*?[{~#!", running = "\n`&;()<>|";
    if (text.find_first_of(special) == text.npos) return text;
    // Who copies a line with an apostrophe too many, or one too few, runs nothing that is called so.
    const bool mayRun = text.find_first_of(running) != text.npos;
    std::string safe;
    for (const char c : text) {
        if (mayRun && c != '\n' && special.find(c) != special.npos) safe += '\\';
        safe += c == '\n' && mayRun    ? std::string("'\n'")
                : c == '\'' && !mayRun ? std::string("'\\''")
                                       : std::string(1, c);
    }
    return mayRun ? safe : "'" + safe + "'";
}

std::string_view nearestWord(std::string_view typed, std::span<const std::string_view> known) {
    std::string_view nearest;
    std::size_t least = std::min<std::size_t>(2, typed.size() / 3) + 1;
    for (const std::string_view word : known) {
        const std::size_t longer = std::max(typed.size(), word.size()) - std::min(typed.size(), word.size());
        if (longer >= least) continue;  // each letter too many is a slip
        if (const std::size_t slips = distance(typed, word); slips < least) {
            least = slips;
            nearest = word;
        }
    }
    return nearest;
}

}  // namespace zar
