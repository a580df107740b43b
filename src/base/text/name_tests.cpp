/*
 * Answers questions about names and paths from the text alone, with no state kept between calls.
 * The tests go through the units one by one and only the split makes new strings. Letter case
 * counts in isWithin, while utSplitPathComponent lowers both of its parts.
 */
#include "base/text/name_tests.h"

#include <algorithm>

#include "base/text/strings.h"
#include "platform/text/letters.h"

namespace zar {
namespace {

constexpr std::u16string_view internalWildcards = u"\x18\x19";

bool isNameCharacter(char16_t unit) {
    return isAsciiLetterOrDigit(unit) || std::u16string_view(u"_.-+&").find(unit) != npos;
}

bool isHexDigit(char16_t unit) {
    return std::u16string_view(u"0123456789abcdefABCDEF").find(unit) != npos;
}

}  // namespace

bool clmHasWildcards(std::u16string_view name) {
    return name.find_first_of(u"*?") != npos || clmHasInternalWildcards(name);
}

bool clmHasInternalWildcards(std::u16string_view name) {
    return name.find_first_of(internalWildcards) != npos;
}

bool utIsValidNameChars(std::u16string_view name) {
    // all_of is true for an empty text, hence the separate test.
    return !name.empty() && std::ranges::all_of(name, isNameCharacter);
}

bool utIsValidNameChars(std::string_view name) {
    // Without the cast a byte such as 0xC4 would be sign-extended where char is signed.
    const auto fits = [](char byte) { return isNameCharacter(static_cast<unsigned char>(byte)); };
    return !name.empty() && std::ranges::all_of(name, fits);
}

bool isWithin(std::u16string_view path, std::u16string_view folder) {
    // The unit behind the folder must be a backslash, so "a\bc" is not within "a\b". Equal sizes
    // are tested first, because there is no such unit then.
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == u'\\');
}

bool utIsGuidString(std::u16string_view text) {
    // A star stands for one hexadecimal digit, every other unit for itself. The comparison also
    // fails when the lengths differ.
    constexpr std::u16string_view forms[] = {
        u"********************************",
        u"********-****-****-****-************",
        u"{********-****-****-****-************}",
        u"(********-****-****-****-************)",
        u"{0x********,0x****,0x****,{0x**,0x**,0x**,0x**,0x**,0x**,0x**,0x**}}",
    };
    return std::ranges::any_of(forms, [&](std::u16string_view form) {
        return std::ranges::equal(text, form, [](char16_t unit, char16_t expected) {
            return expected == u'*' ? isHexDigit(unit) : unit == expected;
        });
    });
}

std::pair<std::u16string, std::u16string> utSplitPathComponent(std::u16string_view path) {
    const std::size_t end = std::min(path.find(u'\\'), path.size());
    std::u16string first(path.substr(0, end));
    // Without a backslash end is the size, and end + 1 would make substr throw; "a" gives "a" and
    // an empty rest.
    std::u16string rest(path.substr(std::min(end + 1, path.size())));
    StrLwr(first);
    StrLwr(rest);
    return {std::move(first), std::move(rest)};
}

}  // namespace zar
