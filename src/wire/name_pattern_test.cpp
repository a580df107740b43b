/*
 * Checks wildcard matching, the byte comparison of exact patterns and what the accessors say of a
 * pattern. Patterns and names both come from wire, which turns readable text into stored bytes
 * with or without the marker.
 */
#include "wire/name_pattern.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "wire/names.h"

namespace zar {
namespace {

// "*" and "?" stand for the codes of the wire.
std::vector<std::uint8_t> wire(std::string text, bool unicode) {
    std::ranges::replace(text, '*', static_cast<char>(NamePattern::anyNumber));
    std::ranges::replace(text, '?', static_cast<char>(NamePattern::anyOne));
    std::vector<std::uint8_t> bytes(text.begin(), text.end());
    if (unicode) bytes.insert(bytes.end(), std::begin(unicodeMarker), std::end(unicodeMarker));
    return bytes;
}

TEST(NamePattern, matchesWholeNames) {
    const struct {
        const char *pattern, *name;
        bool match;
    } cases[] = {
        {"a.txt", "a.txt", true},
        {"a.txt", "a.txt.bak", false},
        {"*", "", true},
        {"*.txt", "a.txt", true},
        {"*.txt", "a.txt.bak", false},
        {"\\a\\*", "\\a\\", true},
        {"\\a\\*", "\\a\\b\\c\\", true},
        {"\\a\\*", "\\ab\\", false},
        {"a?c", "abc", true},
        {"a?c", "ac", false},
        {"a?c",
         "a\xC3\xA4"
         "c",
         true},  // one character of two bytes
        {"*b*c", "abbcbc", true},
        {"*a*a*a*a*a*a*b", "aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa", false},  // and at once
        {"", "", true},
        {"", "a", false},
    };
    // Both sides carry the marker, so "?" takes a character and not a byte: C3 A4 goes in one
    // step.
    for (const auto& c : cases)
        EXPECT_EQ(NamePattern(wire(c.pattern, true)).matches(wire(c.name, true)), c.match)
            << c.pattern << " against " << c.name;
}

TEST(NamePattern, aNameWithoutWildcardsMeansItsBytes) {
    const std::vector<std::uint8_t> plain = wire("abc", false), unicode = wire("abc", true);
    // The texts agree, but an exact pattern compares the marker as well; the wildcard in the next
    // check sets it aside.
    EXPECT_FALSE(NamePattern(plain).matches(unicode));
    EXPECT_TRUE(NamePattern(wire("a*", false)).matches(unicode));
    // Only "ab" counts: the prefix ends at the star.
    EXPECT_EQ(NamePattern(wire("ab*", true)).prefix().size(), 2u);
    EXPECT_TRUE(NamePattern(unicode).isExact());
    EXPECT_TRUE(NamePattern(wire("*", true)).matchesAll());
}

}  // namespace
}  // namespace zar
