#include "base/text/strings.h"

#include <gtest/gtest.h>

#include "platform/text/text.h"

namespace zar {
namespace {

TEST(Strings, compareWithoutCase) {
    const struct {
        std::u16string_view a, b;
        int result;
    } cases[] = {
        {u"abc", u"ABC", 0},
        {u"ab", u"abc", -1},
        {u"abc", u"ab", 1},
        {u"", u"", 0},
        {u"a", u"c", 'A' - 'C'},
        {u"\u00c4", u"\u00e4", 0},
        {u"x\u00e4b", u"X\u00c4C", -1},
        {u"\u0434", u"\u0414", 0},
    };
    for (const auto& c : cases) {
        const std::string a = toUtf8(c.a), b = toUtf8(c.b);
        EXPECT_EQ(StriCmp(c.a, c.b), c.result) << a;
        EXPECT_EQ(StriCmp(a, b), c.result) << a;
        EXPECT_EQ(StriCmp(c.a, b), c.result) << a;
        EXPECT_EQ(StriCmp(a, c.b), c.result) << a;
    }
    EXPECT_EQ(StrniCmp(u"ax", u"Ay", 1), 0);
    EXPECT_NE(StrniCmp(u"ax", u"Ay", 0), 0);
    EXPECT_EQ(StrCmp(u"a", "b"), -1);
    EXPECT_EQ(StrCmp("b", u"a"), 1);
    EXPECT_EQ(StrnCmp("abX", "abY", 2), 0);
}

TEST(Strings, longTextsAreNotCut) {
    for (const std::size_t length : {6766u, 6767u, 70000u}) {
        const std::string narrow(length, 'a');
        const std::u16string wide(length, u'A');
        EXPECT_EQ(StriCmp(narrow, wide), 0);
        EXPECT_NE(StriCmp(narrow + "b", wide + u'c'), 0);
        EXPECT_NE(StrCmp(std::u16string(length, u'a'), narrow + "b"), 0);
        EXPECT_EQ(StrChr(narrow + "b", 'b'), length);
        std::string replaced = narrow;
        StrReplaceChar(replaced, 'a', 'b');
        EXPECT_EQ(replaced, std::string(length, 'b'));
    }
}

TEST(Strings, patterns) {
    const struct {
        std::u16string_view name, pattern;
        bool match;
    } cases[] = {
        {u"abc", u"a*", true},       {u"abc", u"*c", true},   {u"abc", u"a?c", true},
        {u"abc", u"***", true},      {u"abc", u"abc*", true}, {u"abc", u"ab", false},
        {u"abc", u"a?", false},      {u"abc", u"*d", false},  {u"", u"", true},
        {u"", u"**", true},          {u"", u"?", false},      {u"a", u"", false},
        {u"aXbXc", u"a*X?", true},   {u"abab", u"*ab", true}, {u"a", u"A", false},
        {u"\U0001F600", u"?", true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(StrWildMatch(c.name, c.pattern), c.match)
            << toUtf8(c.name) << " against " << toUtf8(c.pattern);
    EXPECT_TRUE(StrWildMatch(u"\u00c4B%", u"\u00e4b_", u'%', u'_', true));
    EXPECT_FALSE(StrWildMatch(std::u16string(100000, u'a'), u"*a*a*a*a*a*a*b"));  // and at once
}

TEST(Strings, tokensAndSets) {
    std::u16string_view rest = u",,a, b,,c";
    std::vector<std::u16string_view> words;
    while (const auto word = StrTok(rest, u", ")) words.push_back(*word);
    EXPECT_EQ(words, (std::vector<std::u16string_view>{u"a", u"b", u"c"}));
    std::string_view narrow = ";;x;";
    EXPECT_EQ(StrTok(narrow, ";"), "x");
    EXPECT_EQ(StrTok(narrow, ";"), std::nullopt);

    EXPECT_EQ(StrSpn("aab", "a"), 2u);
    EXPECT_EQ(StrCSpn("abc", "c"), 2u);
    EXPECT_EQ(StrCSpn("abc", "x"), 3u);
    EXPECT_EQ(StrPBrk("a\u00f6\u00fc", "\u00fc"), 3u);  // not at the byte that both letters begin with
    EXPECT_EQ(StrStr(u"abc", u""), npos);
    EXPECT_EQ(StriChr(u"abC", u'c'), 2u);
}

TEST(Strings, fieldsKeepTheirSize) {
    char16_t wide[5];
    EXPECT_TRUE(StrCpy(wide, u"ab"));
    EXPECT_FALSE(StrCat(wide, "cdef"));
    EXPECT_EQ(std::u16string_view(wide), u"abcd");
    EXPECT_FALSE(StrCpy(wide, std::string(70000, 'x')));
    EXPECT_EQ(fieldText(wide), u"xxxx");
    char narrow[4];
    EXPECT_FALSE(StrCpy(narrow, u"ab\u00e4"));
    EXPECT_STREQ(narrow, "ab");
    StrnCpy(narrow, "abcdef");
    EXPECT_EQ(fieldText(narrow), "abcd");
    StrnCpy(narrow, u"a");
    EXPECT_EQ(std::string_view(narrow, 4), std::string_view("a\0\0\0", 4));
    EXPECT_TRUE(StrCpy(std::span(wide).first(3), std::u16string_view(wide).substr(1, 2)));  // overlapping
    const std::uint8_t bytes[] = {0x0A, 0xFF};
    EXPECT_EQ(BytesToHexStr(bytes), "0AFF");
}

TEST(Strings, caseOfNarrowText) {
    std::string text = "stra\u00dfe \u00e4\u00d6";
    StrUpr(text);
    EXPECT_EQ(text, "STRA\u00dfE \u00c4\u00d6");
    StrLwr(text);
    EXPECT_EQ(text, "stra\u00dfe \u00e4\u00f6");
    StrnUpr(text, 2);
    EXPECT_EQ(text.substr(0, 4), "STra");
    EXPECT_TRUE(StrIsLower("\u00e41"));
    EXPECT_FALSE(CharIsAlpha('\xC3'));  // half of a letter
}

TEST(Strings, numbersReadLikeTheLibraryReadsThem) {
    std::size_t end;
    EXPECT_EQ(StrToL(u"  -12x", &end), -12);
    EXPECT_EQ(end, 5u);
    EXPECT_EQ(StrToL("x", &end), 0);
    EXPECT_EQ(end, 0u);
    EXPECT_EQ(StrToL("99999999999"), INT32_MAX);
    EXPECT_EQ(StrToL("-99999999999"), INT32_MIN);
    EXPECT_EQ(StrToUL("-1"), UINT32_MAX);
    EXPECT_EQ(StrToUL(u"0x1F", &end, 0), 31u);
    EXPECT_EQ(StrToUL("017", &end, 0), 15u);
    EXPECT_EQ(StrToUL("0x", &end, 16), 0u);
    EXPECT_EQ(end, 1u);
    EXPECT_EQ(StrToI64("-9223372036854775808"), INT64_MIN);
    EXPECT_EQ(StrToUI64("18446744073709551616"), UINT64_MAX);
    EXPECT_DOUBLE_EQ(StrToD(u" +1.5e2x", &end), 150);
    EXPECT_EQ(end, 7u);
}

}  // namespace
}  // namespace zar
