/*
 * Checks the name tests with texts that fit and with near misses that must be refused.
 */
#include "base/text/name_tests.h"

#include <gtest/gtest.h>

#include "platform/text/text.h"

namespace zar {
namespace {

TEST(NameTests, knowGuids) {
    // The refused texts have one digit too many, a brace closed by a parenthesis, a letter beyond
    // f, or nothing at all.
    struct {
        const char16_t* text;
        bool guid;
    } const cases[] = {
        {u"0123456789abcdefABCDEF0123456789", true},
        {u"0123456789abcdefABCDEF01234567890", false},
        {u"01234567-89ab-cdef-ABCD-EF0123456789", true},
        {u"{01234567-89ab-cdef-ABCD-EF0123456789}", true},
        {u"{01234567-89ab-cdef-ABCD-EF0123456789)", false},
        {u"{0x01234567,0x89ab,0xcdef,{0x00,0x11,0x22,0x33,0x44,0x55,0x66,0x77}}", true},
        {u"g123456789abcdefABCDEF0123456789", false},
        {u"", false},
    };
    // The text is printed with a failure, since all cases share this line.
    for (const auto& c : cases) EXPECT_EQ(utIsGuidString(c.text), c.guid) << toUtf8(c.text);
}

TEST(NameTests, knowCharacters) {
    EXPECT_TRUE(utIsValidNameChars(u"NODE_1.a-b+c&d"));
    EXPECT_FALSE(utIsValidNameChars(u"NODE 1"));
    EXPECT_FALSE(utIsValidNameChars(u""));
    EXPECT_FALSE(utIsValidNameChars(std::string_view("\xC4")));
    // The code stands last in the literal because a hexadecimal escape also takes in the
    // hexadecimal digits that follow it.
    EXPECT_TRUE(clmHasWildcards(u"a\x18"));
    EXPECT_TRUE(clmHasWildcards(u"a?"));
    EXPECT_FALSE(clmHasInternalWildcards(u"a?"));
    EXPECT_EQ(utSplitPathComponent(u"A\\B\\c").first, u"a");
    EXPECT_EQ(utSplitPathComponent(u"A\\B\\c").second, u"b\\c");
}

}  // namespace
}  // namespace zar
