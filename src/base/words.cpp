/*
 * Cuts words out of text and compares them, with one template for narrow and wide text behind each
 * pair of public functions. The token functions shorten the caller's view by what they took, so
 * repeated calls walk through the text. StrIsYes and StrAbbrevMatch then judge single words.
 */
#include "base/words.h"

#include <algorithm>

#include "base/strings.h"

namespace zar {
namespace {

constexpr std::size_t longestToken = 6255;

template <class View>
bool abbreviates(View word, View keyword, std::size_t minimum) {
    // An empty word matches nothing, even with a minimum of 0. With the keyword QUERY and a
    // minimum of 2, QU matches, while Q is too short and QUERYX too long.
    return !word.empty() && word.size() >= minimum && keyword.starts_with(word);
}

template <class View>
void skipBlanks(View& text) {
    while (!text.empty() && CharIsSpace(text[0])) text.remove_prefix(1);
}

template <class View>
std::size_t wordLength(View text) {
    std::size_t length = 0;
    while (length < text.size() && !CharIsSpace(text[length])) ++length;
    return length;
}

template <class View>
auto takeToken(View& text, std::size_t most) {
    skipBlanks(text);
    const View whole = text.substr(0, wordLength(text));
    // The rest of a word that is too long stays in the text as the next token: "abcdef" with a
    // limit of 4 gives "abcd", then "ef".
    View token = wholeCharacters(whole, most);
    // Without this nothing would be removed, and a caller that loops until the text is empty would
    // never end.
    if (token.empty()) token = whole;  // there is no room for even one character
    text.remove_prefix(token.size());
    return std::basic_string(token);
}

// The index of the quote that closes a part whose content begins at `from`: the same
// quote with a blank or the end behind it. In narrow text double quotes pair up
// first, so a doubled one does not close. npos when it stays open.
template <class View>
std::size_t closingQuote(View text, std::size_t from, typename View::value_type quote) {
    constexpr bool doubledStays = sizeof(text[0]) == 1;
    // Counts the opening quote, so an even number means that all are paired. In narrow "a"" b" the
    // third quote has a blank behind it but is odd, so the fourth one closes.
    std::size_t count = 1;
    for (std::size_t at = from; at < text.size(); ++at) {
        if (text[at] != quote) continue;
        ++count;
        const bool ends = at + 1 == text.size() || CharIsSpace(text[at + 1]);
        if (ends && (!doubledStays || quote != '"' || count % 2 == 0)) return at;
    }
    return npos;
}

template <class View>
bool isQuote(View text, std::size_t at) {
    return text[at] == '"' || text[at] == '\'';
}

template <class View, class Text>
Rc takeQuotedToken(View& text, Text& word) {
    word.clear();
    // The leading blanks are gone even when an error follows; beyond them a failed call leaves the
    // text as it was, and the word empty.
    skipBlanks(text);
    View token;
    std::size_t end = 0;  // of what the token took from the text
    if (!text.empty() && isQuote(text, 0)) {
        const std::size_t close = closingQuote(text, 1, text[0]);
        if (close == npos) return rc::unmatchedQuote;
        // Wide text ends at the first such quote, whatever follows: then it is misplaced.
        if (sizeof(text[0]) == 2 && text.find(text[0], 1) != close) return rc::unmatchedQuote;
        token = text.substr(1, close - 1);
        end = close + 1;
    } else {
        while (end < text.size() && !CharIsSpace(text[end])) {
            if (isQuote(text, end)) {
                // A quoted part behind = may contain blanks and keeps its quotes: a="b c" d gives
                // the token a="b c". Any other quote is an error only at the end of the word, so
                // it's passes.
                if (end > 0 && text[end - 1] == '=') {
                    end = closingQuote(text, end + 1, text[end]);
                    if (end == npos) return rc::unmatchedQuote;
                } else if (end + 1 == text.size() || CharIsSpace(text[end + 1])) {
                    return rc::unmatchedQuote;
                }
            }
            ++end;
        }
        token = text.substr(0, end);
    }
    if (token.size() > longestToken) return rc::tokenTooLong;
    word = token;
    // Takes the one blank behind the token as well, unless the text ends there.
    text.remove_prefix(std::min(end + 1, text.size()));
    return {};
}

constexpr std::string_view yes[] = {
    "YES", "YE", "Y",    "YUP",         "TRUE", "T",   "ON",        "YOUBETCHA", "OUI", "SI",
    "JA",  "1",  "COOL", "AFFIRMATIVE", "10-4", "WAY", "EXCELLENT", "BODACIOUS", "SURE"};
constexpr std::string_view no[] = {"NO",       "N",   "NOPE", "FALSE", "F",      "OFF",      "OF",
                                   "NOWAYMAN", "NON", "NEIN", "0",     "UNCOOL", "NEGATIVE", "BOGUS"};

}  // namespace

bool StrAbbrevMatch(std::string_view word, std::string_view keyword, std::size_t minimum) {
    return abbreviates(word, keyword, minimum);
}
bool StrAbbrevMatch(std::u16string_view word, std::u16string_view keyword, std::size_t minimum) {
    return abbreviates(word, keyword, minimum);
}

std::string StrGetToken(std::string_view& text, std::size_t most) {
    return takeToken(text, most);
}
std::u16string StrGetToken(std::u16string_view& text, std::size_t most) {
    return takeToken(text, most);
}

Rc StrGetQuotedToken(std::string_view& text, std::string& word) {
    return takeQuotedToken(text, word);
}
Rc StrGetQuotedToken(std::u16string_view& text, std::u16string& word) {
    return takeQuotedToken(text, word);
}

std::optional<bool> StrIsYes(std::string_view word) {
    // The whole word has to equal an entry, so short forms count only where they are listed. A
    // word in neither list, such as an empty one, gives no answer, which callers must tell from
    // false.
    const auto isWord = [word](std::string_view each) { return StriCmp(word, each) == 0; };
    if (std::any_of(std::begin(yes), std::end(yes), isWord)) return true;
    if (std::any_of(std::begin(no), std::end(no), isWord)) return false;
    return std::nullopt;
}

}  // namespace zar
