/*
 * Checks readNumber and leadingNumber against one table, since they part where more text follows:
 * "12 MB" is no number but begins with 12. Unsigned types and base 16 come after it.
 */
#include "platform/text/digits.h"

#include <gtest/gtest.h>

#include <cstdint>

namespace zar {
namespace {

TEST(Digits, areANumberWhenNothingElseIsThere) {
    struct {
        const char* text;
        bool isNumber;
        int leading;
    } const cases[] = {
        {"0", true, 0},
        {"007", true, 7},
        {"-12", true, -12},
        {"12 MB", false, 12},
        {"", false, -1},
        {" 12", false, -1},
        {"+12", false, -1},
        {"12-", false, 12},
        {"0x1F", false, 0},
        {"2147483647", true, 2147483647},
        {"2147483648", false, -1},
        {"-", false, -1},
    };
    for (const auto& c : cases) {
        int number = 0;
        EXPECT_EQ(readNumber(c.text, number), c.isNumber) << c.text;
        // readNumber has already stored 12 when it answers false for "12 MB", so the number counts
        // only after true.
        if (c.isNumber) {
            EXPECT_EQ(number, c.leading) << c.text;
        }
        EXPECT_EQ(leadingNumber(c.text, -1), c.leading) << c.text;
    }
    std::uint16_t port = 0;
    EXPECT_FALSE(readNumber("65536", port));
    EXPECT_FALSE(readNumber("-1", port));
    std::uint32_t mask = 0;
    EXPECT_TRUE(readNumber("fFfF0001", mask, 16));
    EXPECT_EQ(mask, 0xFFFF0001);
}

}  // namespace
}  // namespace zar
