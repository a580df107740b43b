/*
 * Exercises DString and DStringTokenizer through their public calls, mostly at the edges: shared
 * copies, empty search texts, indexes beyond the end. The tests share no state and may run in any
 * order.
 */
#include "base/text/dstring.h"

#include <gtest/gtest.h>

namespace zar {
namespace {

TEST(DString, copiesShareTheirTextUntilOneChanges) {
    const DString first(u"abc");
    DString second = first;
    EXPECT_TRUE(first.sharesTextWith(second));
    EXPECT_TRUE(first.left(9).sharesTextWith(first));
    second += u"d";
    second.setCharAt(0, u'X');
    EXPECT_EQ(first, u"abc");
    EXPECT_EQ(second, u"Xbcd");
    EXPECT_EQ(second.getNarrow(), "Xbcd");
    // The argument views the very text that grows, so the append has to survive its source being
    // moved.
    second += second;
    EXPECT_EQ(second, u"XbcdXbcd");
    EXPECT_FALSE(second.setCharAt(8, u'a'));
}

TEST(DString, replaceRemoveTrim) {
    const struct {
        const char16_t *text, *old, *with, *result;
    } cases[] = {
        {u"aba", u"a", u"aa", u"aabaa"}, {u"abab", u"ab", u"", u""},  {u"abc", u"x", u"y", u"abc"},
        {u"aaa", u"aa", u"b", u"ba"},    {u"abc", u"", u"y", u"abc"},
    };
    // "aba" shows that inserted text is not searched again, "aaa" that matching goes from the left
    // and leaves the odd "a" behind.
    for (const auto& c : cases) {
        DString text(c.text);
        text.replace(c.old, c.with);
        EXPECT_EQ(text, c.result);
    }
    DString blanks(u"  a  ");
    blanks.trim();
    EXPECT_EQ(blanks, u"a");
    DString only(u"   ");
    only.trimRight();
    EXPECT_TRUE(only.isEmpty());
}

TEST(DString, partsAndPlaces) {
    const DString text(u"one two one");
    EXPECT_EQ(text.indexOf(u"one", 1), 8u);
    // The second "one" covers 8 to 10 and ends at 11, beyond the limit, so the first one is found.
    EXPECT_EQ(text.lastIndexOf(u"one", 10), 0u);
    EXPECT_EQ(text.lastIndexOf(u"one"), 8u);
    EXPECT_EQ(text.indexOf(u""), DString::npos);
    EXPECT_EQ(text.indexOfNoCase(u"TWO"), 4u);
    EXPECT_EQ(text.findOneOf(u"xyz"), text.length());
    EXPECT_EQ(text.right(3), u"one");
    EXPECT_EQ(text.right(99), text);
    EXPECT_EQ(text.substring(4, 3), u"two");
    EXPECT_EQ(text.substring(99), u"");
    EXPECT_TRUE(text.regionMatches(4, u"xTWO", 1, 3, true));
    // Skip and take count characters, not bytes: the second character is two bytes in UTF-8.
    EXPECT_EQ(DString(std::string_view("a\u00e4bc"), 1, 2), u"\u00e4b");
    EXPECT_EQ(DString(-5), u"-5");
    EXPECT_EQ(DString(0.5), u"0.5");
    EXPECT_EQ(DString::format(u"%s-%d", text.left(1), 7), u"o-7");
}

TEST(DString, tokens) {
    DStringTokenizer words(u",a,,b,", u",");
    // Counting must not move the position, as the next call still expects the first word.
    EXPECT_EQ(words.countTokens(), 2u);
    EXPECT_EQ(words.nextToken(), u"a");
    EXPECT_EQ(words.nextToken(), u"b");
    EXPECT_FALSE(words.hasMoreTokens());
    EXPECT_EQ(words.nextToken(), u"");
    // Four commas and two words.
    EXPECT_EQ(DStringTokenizer(u",a,,b,", u",", true).countTokens(), 6u);
}

}  // namespace
}  // namespace zar
