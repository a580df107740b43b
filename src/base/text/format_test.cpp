/*
 * Compares formatted results with literal texts, first for formats that fit their arguments, then
 * for missing, mismatched and oversized ones. Most cases use the narrow entry point; a few go
 * through the wide one.
 */
#include "base/text/format.h"

#include <gtest/gtest.h>

#include <limits>

#include "base/codes.h"
#include "base/secret.h"

namespace zar {
namespace {

// The rows are formatted while the table is built and compared afterwards. They cover the width of
// negative numbers in hexadecimal, flags, "*" fields and texts of either encoding.
TEST(Format, printsWhatTheArgumentIs) {
    const struct {
        std::string made, expected;
    } cases[] = {
        {formatNarrow("%ld %lu %I64u", -5, 4000000000u, std::numeric_limits<std::uint64_t>::max()),
         "-5 4000000000 18446744073709551615"},
        {formatNarrow("%x %X %u", std::int8_t{-1}, std::int32_t{-1}, std::int16_t{-1}), "ff FFFFFFFF 65535"},
        {formatNarrow("[%5d|%-5d|%05d|%+d|%2.2d|%.2X]", 42, 42, -42, 42, 7, 10),
         "[   42|42   |-0042|+42|07|0A]"},
        {formatNarrow("%#x %#o %o", 255, 8, 8), "0xff 010 10"},
        {formatNarrow("%d %i", std::numeric_limits<std::int64_t>::min(), true), "-9223372036854775808 1"},
        {formatNarrow("%s %ls %hs %S", "a", u"b", std::string("c"), std::u16string(u"\u00e9")),
         "a b c \u00e9"},
        {formatNarrow("[%6s|%-6s|%.2s|%*s|%.*s]", "abc", u"abc", "abc", 4, "x", 1, "yz"),
         "[   abc|abc   |ab|   x|y]"},
        {formatNarrow("%c%c%c", 'a', u'b', 99), "abc"},
        {formatNarrow("%g %.2f %e %08.3f", 0.5, 2.0 / 3, 12345.678, -3.14159),
         "0.5 0.67 1.234568e+04 -003.142"},
        {formatNarrow("%p", reinterpret_cast<const void*>(0xABCD)), "000000000000ABCD"},
        {formatNarrow("%d%% of %s, rc = %d", 50, "it", rc::notFound), "50% of it, rc = 104"},
        {formatNarrow("%s", Secret(std::string_view("geheim"))), "****"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.made, c.expected);
    // Narrow and wide arguments meet in one wide result, so the narrow one is converted.
    EXPECT_EQ(formatText(u"%s\\%s", "C:", u"d\u00e4ta"), u"C:\\d\u00e4ta");
}

TEST(Format, wrongFormatsDoNoHarm) {
    EXPECT_EQ(formatNarrow("%s %d", "only"), "only %d");
    // No conversion here takes the argument, and the lone percent sign at the end stays too.
    EXPECT_EQ(formatNarrow("%n %y %", 1), "%n %y %");
    // "%n" must not use up "next", which belongs to "%s".
    EXPECT_EQ(formatNarrow("%n%s", "next"), "%nnext");
    EXPECT_EQ(formatNarrow("%s %d", 7, "seven"), "7 seven");
    EXPECT_EQ(formatNarrow("%s", static_cast<const char*>(nullptr)), "(null)");
    // The width is cut to 65535: 65534 blanks and the digit.
    EXPECT_EQ(formatNarrow("%999999999999d", 1).size(), 65535u);
    // The precision is cut as well, or the digits would outgrow their buffer.
    EXPECT_EQ(formatNarrow("%.999999f", 1e300).substr(0, 3), "100");
    // Has no terminator, so reading must stop at the array's own end.
    const char full[3] = {'a', 'b', 'c'};
    EXPECT_EQ(formatNarrow("%s", full), "abc");
    EXPECT_EQ(formatNarrow("%.2s", "a\xC3\xA9"), "a");  // no half character
    // The limit holds for widths and precisions, not for the length of a text.
    EXPECT_EQ(formatText(u"%s", std::u16string(70000, u'x')).size(), 70000u);
}

}  // namespace
}  // namespace zar
