#include "platform/text.h"

#include <gtest/gtest.h>

#include "platform/errors.h"

namespace zar {
namespace {

TEST(CodePages, convertBothWays) {
    struct {
        UINT codePage;
        std::u16string_view wide;
        std::string_view narrow;
    } const cases[] = {
        {1252, u"é€ß", "\xE9\x80\xDF"},
        {1252, u"\x81", "\x81"},  // a byte that the page leaves open stays itself
        {850, u"é¼", "\x82\xAC"},
        {437, u"éß", "\x82\xE1"},
        {932, u"日本ｱ", "\x93\xFA\x96\x7B\xB1"},
        {932, u"\\~", "\\~"},
        {936, u"中€", "\xD6\xD0\x80"},
        {949, u"한글", "\xC7\xD1\xB1\xDB"},
        {950, u"中文", "\xA4\xA4\xA4\xE5"},
        {65001, u"é😀", "\xC3\xA9\xF0\x9F\x98\x80"},
    };
    for (const auto& c : cases) {
        bool lossy = true;
        EXPECT_EQ(toCodePage(c.wide, c.codePage, &lossy), c.narrow) << c.codePage;
        EXPECT_FALSE(lossy) << c.codePage;
        EXPECT_EQ(fromCodePage(c.narrow, c.codePage, &lossy), c.wide) << c.codePage;
        EXPECT_FALSE(lossy) << c.codePage;
    }
}

TEST(CodePages, everyCharacterOfAPageComesBack) {
    for (const UINT codePage : {437u, 850u, 932u, 936u, 949u, 950u, 1252u})
        for (unsigned unit = 1; unit < 0x10000; ++unit) {
            const char16_t wide = static_cast<char16_t>(unit);
            bool lossy = false;
            const std::string narrow = *toCodePage({&wide, 1}, codePage, &lossy);
            if (lossy) continue;
            ASSERT_EQ(fromCodePage(narrow, codePage), std::u16string(1, wide)) << codePage << " " << unit;
        }
}

TEST(CodePages, whatDoesNotFitIsToldAndReplaced) {
    bool lossy = false;
    EXPECT_EQ(toCodePage(u"a😀日b", 1252, &lossy), "a??b");
    EXPECT_TRUE(lossy);
    EXPECT_EQ(fromCodePage("a\x81", 932, &lossy), u"a\xFFFD");  // a lead byte at the end
    EXPECT_TRUE(lossy);
    EXPECT_EQ(fromCodePage("a", 4711), std::nullopt);
}

TEST(CodePages, theProcessPageCanBeSet) {
    EXPECT_EQ(GetACP(), CP_UTF8);
    EXPECT_FALSE(setCodePages(4711, 850));
    ASSERT_TRUE(setCodePages(1252, 850));
    EXPECT_EQ(toCodePage(u"é", CP_ACP), "\xE9");
    EXPECT_EQ(toCodePage(u"é", CP_OEMCP), "\x82");
    setCodePages(CP_UTF8, CP_UTF8);
}

TEST(MultiByteToWideChar, keepsToItsBuffer) {
    WCHAR wide[4] = {u'x', u'x', u'x', u'x'};
    EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "a\xC3\xA9", -1, nullptr, 0), 3);
    EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "a\xC3\xA9", -1, wide, 2), 0);
    EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
    EXPECT_EQ(wide[0], u'x');
    EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "a\xC3\xA9", 3, wide, 4), 2);
    EXPECT_EQ(wide[1], u'é');
    EXPECT_EQ(MultiByteToWideChar(CP_UTF8, MB_ERR_INVALID_CHARS, "\xC3", 1, wide, 4), 0);
    EXPECT_EQ(GetLastError(), ERROR_NO_UNICODE_TRANSLATION);
    char narrow[2];
    BOOL used = FALSE;
    EXPECT_EQ(WideCharToMultiByte(1252, 0, u"日", 1, narrow, 2, "*", &used), 1);
    EXPECT_EQ(narrow[0], '*');
    EXPECT_TRUE(used);
}

TEST(Letters, mapAndTell) {
    struct {
        char16_t lower, upper;
    } const pairs[] = {{u'a', u'A'}, {u'é', u'É'}, {u'ÿ', u'Ÿ'}, {u'я', u'Я'}, {u'σ', u'Σ'}, {u'ⓐ', u'Ⓐ'}};
    for (const auto& pair : pairs) {
        EXPECT_EQ(upperCase(pair.lower), pair.upper) << unsigned{pair.lower};
        EXPECT_EQ(lowerCase(pair.upper), pair.lower) << unsigned{pair.lower};
    }
    EXPECT_EQ(upperCase(u'ß'), u'ß');
    EXPECT_EQ(lowerCase(u'İ'), u'i');
    EXPECT_TRUE(IsCharLowerW(u'ß') && IsCharUpperW(u'Ω') && IsCharAlphaW(u'日') && IsCharAlphaNumericW(u'٣'));
    EXPECT_FALSE(IsCharAlphaW(u'5') || IsCharAlphaW(u'_') || IsCharAlphaNumericW(u'-') || IsCharLowerW(u'A'));
}

}  // namespace
}  // namespace zar
