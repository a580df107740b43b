/*
 * Turns include-exclude patterns in the manner of other tools into the statements that would do
 * the same here. mxMeantStatement deals with the shape of a path: style prefixes, "**", relative
 * paths and folders. mxBorrowedMark looks for marks such as "!", "[!x]", braces and comma lists,
 * splits the pattern at them and passes each piece through mxMeantStatement. Both only build text
 * and keep no state; an empty result means that there is nothing to rewrite.
 */
#include "options/statements/borrowed_patterns.h"

#include <algorithm>
#include <utility>

#include "base/text/display_names.h"
#include "base/text/strings.h"
#include "options/table/option_text.h"
#include "platform/text/parts.h"

namespace zar {
namespace {

constexpr std::u16string_view anyDepth = u"...";

// The names between the slashes. "**" is any depth here, and one behind the other says no more.
std::vector<std::u16string_view> levelsOf(std::u16string_view pattern) {
    std::vector<std::u16string_view> levels;
    while (!pattern.empty()) {
        std::u16string_view level = takePart(pattern, u'/');
        if (level == u"**") level = anyDepth;
        const bool isRepeated = level == anyDepth && !levels.empty() && levels.back() == anyDepth;
        if (!level.empty() && level != u"." && !isRepeated) levels.push_back(level);
    }
    return levels;
}

// "sh:**/code": the style of a pattern in front of it.
std::u16string_view withoutStyle(std::u16string_view pattern) {
    constexpr std::u16string_view styles[] = {u"sh:", u"fm:", u"pp:", u"pf:"};
    const bool hasOne = std::ranges::any_of(styles, [&](auto style) { return pattern.starts_with(style); });
    // Cuts three characters whichever style matched, so a style added to the list must have that
    // length too.
    return hasOne ? pattern.substr(3) : pattern;
}

}  // namespace

std::u16string mxMeantStatement(std::u16string_view option, IeMode mode, IeKind kind,
                                std::u16string_view pattern) {
    // As if it were a switch, or took a folder: all would be stored readable.
    if (kind == IeKind::encryption && mode == IeMode::include) {
        if (StriCmp(pattern, u"YES") == 0 || StriCmp(pattern, u"ALL") == 0)
            return std::u16string(option) + u" /.../*";
        if (pattern == u"~") return std::u16string(option) + u" ~/.../*";
    }
    // The rest is looked at again without its style. Even if it is then a pattern of our own, a
    // statement is returned, since an empty answer would say that the pattern can stay with its
    // style.
    if (const std::u16string_view plain = withoutStyle(pattern); plain != pattern) {
        const std::u16string meant = mxMeantStatement(option, mode, kind, plain);
        return meant.empty() ? std::u16string(option) + u' ' + utQuoteIfBlank(std::u16string(plain)) : meant;
    }
    // The position of the slash behind "~" or "$HOME", so that the levels start there. Both
    // spellings come out as "~" below.
    const std::size_t home = pattern.starts_with(u"~/") ? 1 : pattern.starts_with(u"$HOME/") ? 5 : 0;
    std::vector<std::u16string_view> levels = levelsOf(pattern.substr(home));
    // The added slashes let "**" be found as the first or last level too, while "a**b" does not
    // count.
    const bool hasStars = (u'/' + std::u16string(pattern) + u'/').find(u"/**/") != npos;
    if (pattern.find(u'/') == npos || levels.empty() || (optIsLinuxPath(pattern) && !hasStars)) return {};

    const bool excludes = mode == IeMode::exclude && (kind == IeKind::all || kind == IeKind::dir);
    bool isFolder = kind == IeKind::dir || pattern.ends_with(u'/');
    // All that is in a folder goes with it.
    if (levels.back() == anyDepth && excludes && levels.size() > 1) {
        levels.pop_back();
        isFolder = true;
    }
    if (levels.back() == anyDepth) levels.push_back(u"*");
    // A relative pattern holds at any depth. "code/vss" becomes "/.../code/vss"; a leading "**" or
    // "*" gives way to the "..." put in front, unless it is the only level.
    if (home == 0 && !pattern.starts_with(u'/')) {
        const bool isAnywhere = levels.size() > 1 && (levels.front() == u"*" || levels.front() == anyDepth);
        if (isAnywhere) levels.erase(levels.begin());
        levels.insert(levels.begin(), anyDepth);
    }

    std::u16string meant = home == 0 ? u"" : u"~";
    for (const std::u16string_view level : levels) (meant += u'/') += level;
    const std::u16string statement = std::u16string(option) + u' ' + utQuoteIfBlank(meant);
    // What is not left out as a folder is meant file by file.
    const std::u16string ofFolder = excludes
                                        ? u"EXCLUDE.DIR " + utQuoteIfBlank(meant)
                                        : std::u16string(option) + u' ' + utQuoteIfBlank(meant + u"/.../*");
    if (isFolder) return ofFolder;
    // Without a wildcard it may be either.
    const bool mayBeFolder = levels.back().find_first_of(u"*?[") == npos;
    return mayBeFolder ? statement + u" (a file), " + ofFolder + u" (a folder)" : statement;
}

// The marks are tried in a fixed order, and the first kind found decides: "!" in front, a negated
// class, braces, then a comma list.
BorrowedMark mxBorrowedMark(std::u16string_view option, IeMode mode, IeKind kind,
                            std::u16string_view pattern) {
    const auto statement = [&](std::u16string_view name, IeMode itsMode, const std::u16string& its) {
        const std::u16string meant = mxMeantStatement(name, itsMode, kind, its);
        return meant.empty() ? std::u16string(name) + u' ' + utQuoteIfBlank(its) : meant;
    };
    // What a later line takes back. A folder that is left out as a whole holds nothing to take back.
    const bool excludes = mode == IeMode::exclude;
    const auto takingBack = [&](const std::u16string& its) {
        // INCLUDE and EXCLUDE both have seven letters, so what follows, such as ".DIR", is kept.
        // The option must be at least that long, or substr throws.
        const std::u16string other = (excludes ? u"INCLUDE" : u"EXCLUDE") + std::u16string(option.substr(7));
        return statement(other, excludes ? IeMode::include : IeMode::exclude, its);
    };
    const std::u16string whole(pattern);

    if (pattern.size() > 1 && pattern.front() == u'!') {
        if (kind == IeKind::dir) return {u"!", {}};
        return {u"!", {takingBack(whole.substr(1))}};
    }
    const std::size_t open = std::min(pattern.find(u"[!"), pattern.find(u"[^"));
    // The search starts behind the first letter of the class, so a "]" in that place belongs to
    // the class, as in "[!]a]".
    const std::size_t close = open == npos ? npos : pattern.find(u']', open + 3);
    if (close != npos) {
        const std::u16string mark = whole.substr(open + 1, 1);
        if (kind == IeKind::dir) return {mark, {}};
        // Two statements make up for the negation: "EXCLUDE *.[!o]" becomes "EXCLUDE *.?" and
        // "INCLUDE *.o". With several letters the class stays and loses only its mark: "[!ab]" is
        // taken back as "[ab]".
        std::u16string all = whole, others = whole;
        all.replace(open, close + 1 - open, u"?");
        // A single letter in brackets is read as a part of a name: "notes[1].txt".
        if (close == open + 3 && pattern.substr(open + 2, 1).find_first_of(u"*?[") == npos)
            others.replace(open, close + 1 - open, whole, open + 2, 1);
        else
            others.erase(open + 1, 1);
        return {mark, {statement(option, mode, all), takingBack(others)}};
    }
    const std::size_t first = pattern.find(u'{');
    const std::size_t last = first == npos ? npos : pattern.find(u'}', first);
    if (last == npos || pattern.substr(first, last - first).find(u',') == npos) {
        // A comma separates patterns only if "*.", "/" or "~/" follows, so a name like "a,b.txt"
        // stays whole.
        const std::size_t comma =
            std::min({pattern.find(u",*.", 1), pattern.find(u",/", 1), pattern.find(u",~/", 1)});
        if (comma == npos) return {};
        const std::u16string next = whole.substr(comma + 1);
        // The rest is split by the same function: "*.a,*.b,*.c" yields three lines in their order.
        // If it yields none, the rest is one statement by itself.
        std::vector<std::u16string> lines = mxBorrowedMark(option, mode, kind, next).lines;
        if (lines.empty()) lines.push_back(statement(option, mode, next));
        lines.insert(lines.begin(), statement(option, mode, whole.substr(0, comma)));
        return {u",", std::move(lines)};
    }
    BorrowedMark found{u"{", {}};
    // "{a,b}.txt" gives one line for "a.txt" and one for "b.txt". Going on while at equals last
    // keeps an empty choice at the end, as in "{a,}".
    for (std::size_t at = first + 1; at <= last;) {
        const std::size_t end = std::min(pattern.find(u',', at), last);
        found.lines.push_back(statement(
            option, mode, whole.substr(0, first) + whole.substr(at, end - at) + whole.substr(last + 1)));
        at = end + 1;
    }
    return found;
}

}  // namespace zar
