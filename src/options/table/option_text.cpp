/*
 * Takes the text of option values apart: words, numbers, sizes, keywords, and paths typed the
 * Linux way, which become the engine's Windows paths. Functions that get a view by reference move
 * it past what they read, so a caller can go on with the rest; the others return something new and
 * leave their argument alone. Nothing is kept between calls. Paths and patterns first get the home
 * in place of "~" and then go through the path map, patterns level by level so that their
 * wildcards survive.
 */
#include "options/table/option_text.h"

#include <algorithm>
#include <limits>

#include "base/codes.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "options/codes.h"
#include "options/statements/patterns.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// The many words for yes and no that some keyword options take beside their own.
// They are as long as they are, unless a minimum is given.
constexpr OptionKeyword yesNoWords[] = {
    {u"YUP", 3, 1},       {u"TRUE", 1, 1},      {u"ON", 2, 1},       {u"YOUBETCHA", 9, 1},
    {u"OUI", 3, 1},       {u"SI", 2, 1},        {u"JA", 2, 1},       {u"1", 1, 1},
    {u"COOL", 4, 1},      {u"10-4", 4, 1},      {u"WAY", 3, 1},      {u"AFFIRMATIVE", 11, 1},
    {u"EXCELLENT", 9, 1}, {u"BODACIOUS", 9, 1}, {u"SURE", 4, 1},     {u"NOPE", 4, 0},
    {u"FALSE", 1, 0},     {u"OFF", 2, 0},       {u"NOWAYMAN", 8, 0}, {u"NON", 3, 0},
    {u"NEIN", 4, 0},      {u"0", 1, 0},         {u"UNCOOL", 6, 0},   {u"NEGATIVE", 8, 0},
    {u"BOGUS", 5, 0},
};

struct Language {
    std::string_view code, name;
};
// Both columns must be in small letters, for optLookupLanguage lowers what was typed before it
// compares.
constexpr Language languages[] = {
    {"chs", "schinese"}, {"cht", "tchinese"},  {"enu", "ameng"},  {"fra", "french"},      {"deu", "german"},
    {"ita", "italian"},  {"jpn", "japanese"},  {"kor", "korean"}, {"ptb", "bportuguese"}, {"esp", "spanish"},
    {"csy", "czech"},    {"hun", "hungarian"}, {"plk", "polish"}, {"rus", "russian"},
};

// The usual number: a few decimal digits, and nothing else.
std::optional<std::int64_t> plainNumber(std::u16string_view text) {
    // Nine digits can't overflow. A leading 0 is left to the general reading, where "010" is 8 and
    // "0x10" is 16; so a bare "0" goes that way too.
    if (text.empty() || text.size() > 9 || text[0] == u'0') return std::nullopt;
    std::int64_t number = 0;
    for (const char16_t unit : text) {
        if (unit < u'0' || unit > u'9') return std::nullopt;
        number = number * 10 + (unit - u'0');
    }
    return number;
}

std::u16string withHome(std::u16string_view text) {
    const bool inHome = text.starts_with(u"~/");
    // The slash stays with the rest: "~/docs" becomes the home and "/docs". A "~" without a slash
    // right behind it is left as it is.
    return inHome ? toUtf16(homeOfUser()).append(text.substr(1)) : std::u16string(text);
}

}  // namespace

Rc optReadWord(std::u16string_view& text, std::u16string_view& word) {
    return StrGetQuotedToken(text, word).failed() ? rc::optionQuote : rc::success;
}
Rc optReadWord(std::u16string_view& text, std::u16string& word) {
    std::u16string_view read;
    const Rc rc = optReadWord(text, read);
    // The word is overwritten on failure too, so look at the result first.
    word = read;
    return rc;
}

std::optional<std::int64_t> optReadNumber(std::u16string_view& text) {
    // Here the number is the whole text, so nothing is left to read. "12 34" fails this test for
    // its blank and is read by word below.
    if (const std::optional<std::int64_t> number = plainNumber(text)) {
        text = {};
        return number;
    }
    const std::u16string_view word = StrGetToken(text);
    std::size_t end = 0;
    const std::int64_t number = StrToI64(word, &end, 0);
    // Refuses a word without digits, one with something behind them such as "12x", and the largest
    // 64-bit number, which therefore can't be given as a value. The word is gone from the text
    // even so.
    if (end == 0 || end != word.size() || number == std::numeric_limits<std::int64_t>::max())
        return std::nullopt;
    return number;
}

Rc utParseSizeWithUnit(std::u16string_view text, std::uint64_t& bytes) {
    constexpr std::u16string_view units = u"BKMGTPE";
    constexpr std::uint64_t most = std::numeric_limits<std::uint64_t>::max();
    std::size_t end = 0;
    // A minus sign anywhere leaves end at 0, which the next line refuses.
    bytes = text.find(u'-') == npos ? StrToUI64(text, &end, 0) : 0;
    if (end == 0 || bytes == most) return rc::invalidParameter;
    // The place in the list is the power of 1024: nothing or B is 0, K is 1, E is 6. Only one
    // letter is looked at, so "10MB" is the same as "10M". After a refused unit, bytes still holds
    // the bare number; use it only on success.
    const std::size_t unit = end == text.size() ? 0 : units.find(CharToUpper(text[end]));
    if (unit == npos) return rc::invalidParameter;
    // Tested before shifting, as bits pushed out at the top would be lost unseen. For E the limit
    // is 15: "15E" fits, "16E" is refused.
    if (bytes > most >> (10 * unit)) {
        bytes = 0;
        return rc::invalidParameter;
    }
    bytes <<= 10 * unit;
    return rc::success;
}

std::optional<std::int64_t> optKeywordValue(std::span<const OptionKeyword> keywords,
                                            std::u16string_view word) {
    // The order of the list decides where a word fits several keywords. The minimum is how many
    // letters must be there: among the yes and no words "T" is enough for TRUE, while "O" is too
    // short for ON and OFF.
    for (const OptionKeyword& keyword : keywords)
        if (StrAbbrevMatch(word, keyword.word, keyword.minimum)) return keyword.value;
    return std::nullopt;
}

std::optional<std::int64_t> optYesNoValue(std::u16string_view word) {
    return optKeywordValue(yesNoWords, word);
}

std::u16string_view optUnquoted(std::u16string_view text) {
    // A lone quote is first and last letter at once; the length test keeps it from counting as a
    // pair.
    const bool quoted =
        text.size() > 1 && (text.front() == u'"' || text.front() == u'\'') && text.back() == text.front();
    return quoted ? text.substr(1, text.size() - 2) : text;
}

std::u16string optCommaToBlank(std::u16string_view text) {
    std::u16string out(text);
    if (const std::size_t comma = out.find(u','); comma != npos) out[comma] = u' ';
    return out;
}

std::u16string optCommasToBlanks(std::u16string_view text) {
    std::u16string out(text);
    // Holds the quote that is open, or 0. Only the same mark closes it, so the other kind is plain
    // text inside: a,"b,c" becomes a "b,c". A quote that is never closed keeps all commas behind
    // it.
    char16_t quote = 0;
    for (char16_t& unit : out) {
        if (quote)
            quote = unit == quote ? u'\0' : quote;
        else if (unit == u'"' || unit == u'\'')
            quote = unit;
        else if (unit == u',')
            unit = u' ';
    }
    return out;
}

bool optIsLinuxPath(std::u16string_view text) {
    return text.starts_with(u'/') || text.starts_with(u"~/");
}

std::u16string optTypedPath(std::u16string_view typed) {
    const std::u16string text = withHome(typed);
    // A Linux path that no drive holds stays as well: opening it will tell.
    const std::u16string path = text.starts_with(u'/') ? windowsPathOf(toUtf8(text)) : std::u16string();
    // The path is empty for what is no Linux path and for one without a drive. Both come back as
    // text, in which the home already stands for "~".
    return path.empty() ? text : path;
}

Rc optReadPath(std::u16string_view text, std::u16string& path) {
    const bool quoted = text.starts_with(u'"') || text.starts_with(u'\'');
    if (const Rc rc = quoted ? optReadWord(text, path) : rc::success; rc.failed()) return rc;
    // Without quotes the text isn't split, so /srv/my files stays one path. The view into path
    // lasts long enough, for the new string is complete before it is assigned.
    path = optTypedPath(quoted ? std::u16string_view(path) : text);
    return rc::success;
}

// The name that a level of a pattern means, where that is a single one: "[*]" is a letter of it. Else empty.
static std::u16string nameMeantBy(std::u16string_view level) {
    constexpr std::u16string_view marks = u"*?[";
    std::u16string name;
    // Three dots contain none of the marks and would pass for a name.
    if (level == u"...") return name;
    for (std::size_t at = 0; at < level.size(); ++at) {
        const std::u16string_view rest = level.substr(at);
        // Three units such as "[*]" or "[.]" mean the one in the middle: "a[*]b" is the name a*b.
        // Any other bracket, as in "[ab]", makes the level a real pattern.
        const bool isQuoted = rest.size() > 2 && rest[0] == u'[' && rest[2] == u']' &&
                              (rest[1] == u'.' || marks.find(rest[1]) != npos);
        if (!isQuoted && marks.find(level[at]) != npos) return {};
        name += level[isQuoted ? at + 1 : at];
        at += isQuoted ? 2 : 0;
    }
    return name;
}

std::u16string optTypedPattern(std::u16string_view typed) {
    const std::u16string text = withHome(typed);
    if (!text.starts_with(u'/')) return text;
    // The drive is that of the directory in front of the first wildcard.
    std::u16string directory, rest;
    for (std::u16string_view left = text; !left.empty();) {
        const std::size_t end = std::min(left.find(u'/', 1), left.size());
        const std::u16string_view level = left.substr(1, end - 1);
        const std::u16string name = nameMeantBy(level);
        // The last level goes to the rest even without wildcards. Once something is there, all
        // later levels must follow, or they would change places. An empty level, from a doubled
        // slash, also gives an empty name but is no wildcard.
        if (rest.empty() && (!name.empty() || level.empty()) && end < left.size()) {
            directory += u'/' + name;
        } else {
            rest += u'\\';
            std::u16string plain;
            if (!name.empty()) appendWindowsName(plain, toUtf8(name));
            // A plain name is turned into its Windows form, with its own brackets quoted again; a
            // level with wildcards goes in as typed.
            rest += plain.empty() ? std::u16string(level) : mxQuoteBrackets(plain);
        }
        left.remove_prefix(end);
    }
    std::u16string path = windowsPathOf(directory.empty() ? "/" : toUtf8(directory));
    if (path.empty()) return text;
    path = followTrustedLinks(path);  // objects have their names without links: /home may lead elsewhere
    // The root of a drive ends in a backslash, and the rest begins with one.
    if (path.ends_with(u'\\')) path.pop_back();
    return mxQuoteBrackets(path) + rest;
}

std::u16string optPatternInGuest(std::u16string_view typed) {
    const std::size_t colon = std::min(typed.find_first_of(u":/\\"), typed.size());
    // "web:/srv" passes. "c:/x" has too short a name, and in "/a:/b" a slash comes before the
    // colon.
    if (colon < 2 || !typed.substr(colon).starts_with(u":/")) return {};  // one letter is a drive
    std::u16string name(typed.substr(0, colon));
    for (char16_t& unit : name)
        if (CharIsAlnum(unit))
            unit = CharToLower(unit);
        else if (unit != u'-' && unit != u'*' && unit != u'?')
            unit = u'_';  // as in the names of their file spaces
    constexpr std::size_t lengths[] = {8, 4, 4, 4, 12}, uuid = 36;
    // Without a UUID at its end the name gets a dash and 36 more places: five groups of question
    // marks with dashes between. A UUID counts only with something in front of it.
    if (name.size() <= uuid || !utIsGuidString(name.substr(name.size() - uuid)))
        for (const std::size_t length : lengths) (name += u'-').append(length, u'?');
    // The slash behind the colon stays and becomes the backslash after "c$".
    std::u16string rest(typed.substr(colon + 1));
    std::ranges::replace(rest, u'/', u'\\');
    return u"\\\\" + name + u"\\c$" + rest;
}

std::u16string optJoinPath(std::u16string_view directory, std::u16string_view name) {
    std::u16string path(directory);
    if (!path.empty() && path.back() != u'\\') path += u'\\';
    path += name;
    return path;
}

std::string_view optLookupLanguage(std::u16string_view name) {
    std::string wanted = toUtf8(name);
    StrLwrAscii(wanted);
    for (const Language& language : languages)
        if (wanted == language.name || wanted == language.code) return language.code;
    return {};
}

}  // namespace zar
