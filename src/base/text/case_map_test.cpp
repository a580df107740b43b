/*
 * Compares maps with their expected bytes, then sends names through UpperCase and
 * utConvertNameCase and expects them back unchanged, and last feeds maps that are too short.
 */
#include "base/text/case_map.h"

#include <gtest/gtest.h>

#include "platform/text/text.h"

namespace zar {
namespace {

TEST(CaseMap, isAsServersKeepIt) {
    struct {
        const char16_t* name;
        const char16_t* upper;
        CaseMap map;
    } const cases[] = {
        {u"readme.txt", u"README.TXT", {2}},
        {u"README", u"README", {0}},
        {u"ReadMe", u"README", {0b10111001}},
        {u"123", u"123", {1}},
        {u"", u"", {1}},
    };
    for (const auto& c : cases) {
        std::u16string name = c.name;
        EXPECT_EQ(UpperCase(name), c.map) << toUtf8(c.name);
        EXPECT_EQ(name, c.upper);
    }
}

TEST(CaseMap, givesEveryNameItsCaseBack) {
    // Among them are both small sigmas, a surrogate pair, a lone surrogate, and thirteen mixed
    // letters whose bits run into a second byte: 2 + 13 = 15.
    const char16_t* names[] = {
        u"ReadMe",   u"Straße",        u"ΟΔΥΣΣΕΥΣ",  u"οδυσσευς",    u"Οδυσσεύς",        u"ŸÿıİiI",
        u"日本Café", u"\U00010428Mix", u"ǅǆǄ",       u"ⅰⅠ",          u"\xD800Lone aB",   u"µµ",
        u"abcdefgh", u"AbCdEfGhIjKlM", u"_a.B-c~9Z", u"ſtraight sſ", u"\x1E9Eß capital",
    };
    for (const char16_t* original : names) {
        std::u16string name = original;
        const CaseMap map = UpperCase(name);
        utConvertNameCase(name, map, 8);
        EXPECT_EQ(toUtf8(name), toUtf8(original));
    }
}

TEST(CaseMap, shortMapsFromOutsideAreHarmless) {
    std::u16string name = u"ABCDEFGHIJKL";
    // 0xFD is mode 1 with six set bits, so A to F turn small and the rest, without bits, stay.
    utConvertNameCase(name, CaseMap{0xFD}, 8);
    EXPECT_EQ(name, u"abcdefGHIJKL");
    utConvertNameCase(name, {}, 8);
    EXPECT_EQ(name, u"abcdefGHIJKL");
}

}  // namespace
}  // namespace zar
