#include "options/statements/borrowed_patterns.h"

#include <algorithm>
#include <vector>

#include "base/text/display_names.h"
#include "base/text/strings.h"
#include "options/table/option_text.h"

namespace zar {
namespace {

constexpr std::u16string_view anyDepth = u"...";

// The names between the slashes. "**" is any depth here, and one behind the other says no more.
std::vector<std::u16string_view> levelsOf(std::u16string_view pattern) {
    std::vector<std::u16string_view> levels;
    while (!pattern.empty()) {
        const std::size_t end = std::min(pattern.find(u'/'), pattern.size());
        std::u16string_view level = pattern.substr(0, end);
        pattern.remove_prefix(std::min(end + 1, pattern.size()));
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
    return hasOne ? pattern.substr(3) : pattern;
}

}  // namespace

std::u16string mxMeantStatement(std::u16string_view option, IeMode mode, IeKind kind,
                                std::u16string_view pattern) {
    if (const std::u16string_view plain = withoutStyle(pattern); plain != pattern) {
        const std::u16string meant = mxMeantStatement(option, mode, kind, plain);
        return meant.empty() ? std::u16string(option) + u' ' + utQuoteIfBlank(std::u16string(plain)) : meant;
    }
    const std::size_t home = pattern.starts_with(u"~/") ? 1 : pattern.starts_with(u"$HOME/") ? 5 : 0;
    std::vector<std::u16string_view> levels = levelsOf(pattern.substr(home));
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

}  // namespace zar
