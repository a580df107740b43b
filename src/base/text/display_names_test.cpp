/*
 * Checks the display forms of file spaces, paths and foreign text, mostly with literal input and
 * expected output, and the conversion between wide text and pairs from pairs.h.
 */
#include "base/text/display_names.h"

#include <gtest/gtest.h>

#include "base/text/pairs.h"

namespace zar {
namespace {

TEST(DisplayNames, fileSpaceInFrontOfAPath) {
    EXPECT_EQ(strFsDisplayName(u"\\\\host\\c$", u"\\dir"), u"\\\\host\\c$");
    EXPECT_EQ(strFsDisplayName(u":", u"\\dir"), u"");
    EXPECT_EQ(strFsDisplayName(u":"), u"");
    // A relative path keeps the placeholder in front of it.
    EXPECT_EQ(strFsDisplayName(u":", u"dir"), u":");
    EXPECT_EQ(strStrCmpFS(u"\\\\HOST\\C$", u"\\\\host\\c$"), 0);
    EXPECT_EQ(strStrnCmpFS(u"C:\\data", u"c:", 2), 0);
    EXPECT_NE(strStrnCmpFS(u"C:\\data", u"c:\\", 2), 0);
}

TEST(DisplayNames, longPathsLoseTheirMiddle) {
    struct {
        const char16_t* path;
        std::size_t limit;
        const char16_t* shown;
    } const cases[] = {
        {u"[store] a/b/c.vmdk", 80, u"[store] a/b/c.vmdk"},
        {u"[store] folder/inner/disk.vmdk", 25, u"[store].../disk.vmdk"},
        {u"[store] folder/in/disk.vmdk", 24, u"[store].../in/disk.vmdk"},
        {u"/first/second/third/name", 5, u"/first/.../name"},
        {u"nothing to cut here", 5, u"nothing to cut here"},
        {u"/", 0, u"/"},
    };
    for (const auto& c : cases) EXPECT_EQ(utShortenPath(c.path, c.limit, u']', u'/'), c.shown);
}

TEST(DisplayNames, blanksBringQuotes) {
    EXPECT_EQ(utQuoteIfBlank(u"a b"), u"\"a b\"");
    EXPECT_EQ(utQuoteIfBlank(u"\"a b\""), u"\"a b\"");
    EXPECT_EQ(utQuoteIfBlank(u"ab"), u"ab");
}

TEST(DisplayNames, pairsKeepTheirLetters) {
    // The expected text contains zero units, so its length is given; otherwise it would end at the
    // first one.
    EXPECT_EQ(strWideToPairs(u"ab", 100), std::u16string_view(u"\0a\0b", 4));
    // Three units have room for one whole pair only, and half a pair is not written.
    EXPECT_EQ(strWideToPairs(u"ab", 3), std::u16string_view(u"\0a", 2));
    EXPECT_EQ(strPairsToWide(strWideToPairs(u"d\u00e4", 4)), u"d\u00e4");
    // The reverse direction drops a last unit that has no partner.
    EXPECT_EQ(strPairsToWide(std::u16string_view(u"\0a\0", 3)), u"a");
}

TEST(DisplayNames, terminalsGetNoOrders) {
    // The literal is split because "c" is a hexadecimal digit and would otherwise join the escape
    // before it. The two bytes C2 9B are one control character and give one question mark.
    EXPECT_EQ(withoutControls("\x1B[2Ja\nb\xC2\x9B"
                              "c\x7F"),
              "?[2Ja?b?c?");
    EXPECT_EQ(withoutControls("a\n\tb\r", "\n\t"), "a\n\tb?");
    // A lead byte without its continuation is replaced alone; the quote mark behind it survives.
    EXPECT_EQ(withoutControls("\xC2\" is half a letter, and \x9B none"), "?\" is half a letter, and ? none");
    // Letters of two, three and four bytes pass unchanged, also the no-break space, which comes
    // directly after the range of controls.
    EXPECT_EQ(withoutControls("\xC3\xA4\xC2\xA0\xE6\x97\xA5\xF0\x9F\x98\x80\xC2"),
              "\xC3\xA4\xC2\xA0\xE6\x97\xA5\xF0\x9F\x98\x80?");
    // Only the stray byte is kept. The same value properly encoded is a control character and is
    // still replaced.
    EXPECT_EQ(withoutControls("\x9B is whole, \xC2\x9B is an order", {}, OddBytes::kept),
              "\x9B is whole, ? is an order");
    EXPECT_EQ(withoutControls("txt.\u202Eexe\u2069\u200F\u2028"), "txt.?exe???");
}

}  // namespace
}  // namespace zar
