/*
 * Checks the case mappings in both directions on pairs from several scripts, then letters that
 * have no partner or only a one-way mapping.
 */
#include "platform/text/text.h"

#include <gtest/gtest.h>

namespace zar {
namespace {

TEST(Letters, mapAndTell) {
    struct {
        char16_t lower, upper;
    } const pairs[] = {{u'a', u'A'}, {u'é', u'É'}, {u'ÿ', u'Ÿ'}, {u'я', u'Я'}, {u'σ', u'Σ'}, {u'ⓐ', u'Ⓐ'}};
    for (const auto& pair : pairs) {
        EXPECT_EQ(upperCase(pair.lower), pair.upper) << unsigned{pair.lower};
        EXPECT_EQ(lowerCase(pair.upper), pair.lower) << unsigned{pair.lower};
    }
    // Its usual capital is two letters, which one unit can't hold, so it stays.
    EXPECT_EQ(upperCase(u'ß'), u'ß');
    EXPECT_EQ(lowerCase(u'İ'), u'i');
    EXPECT_TRUE(IsCharLowerW(u'ß') && IsCharUpperW(u'Ω') && IsCharAlphaW(u'日') && IsCharAlphaNumericW(u'٣'));
    EXPECT_FALSE(IsCharAlphaW(u'5') || IsCharAlphaW(u'_') || IsCharAlphaNumericW(u'-') || IsCharLowerW(u'A'));
}

}  // namespace
}  // namespace zar
