/*
 * Runs each pair both ways, with zero, one and two padding signs and with bytes such as 0 and
 * 0xFF.
 */
#include "base/text/base64.h"

#include <gtest/gtest.h>

namespace zar {
namespace {

TEST(Base64, bringsBytesBack) {
    const std::string_view cases[][2] = {
        {"", ""}, {"a", "YQ=="}, {"ab", "YWI="}, {"abc", "YWJj"}, {{"\0\xFF\0\0", 4}, "AP8AAA=="}};
    for (const auto& [bytes, text] : cases) {
        EXPECT_EQ(toBase64(bytes), text);
        EXPECT_EQ(fromBase64(text), bytes) << text;
    }
    // Lengths that are no multiple of four, and a sign outside the alphabet.
    for (const char* const none : {"YQ", "YQ=", "Y?==", "="})
        EXPECT_EQ(fromBase64(none), std::nullopt) << none;
}

}  // namespace
}  // namespace zar
