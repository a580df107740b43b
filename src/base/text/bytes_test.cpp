/*
 * Checks that ByteReader and ByteWriter refuse everything after the first field that does not fit,
 * and that a Secret prints masked and is empty once moved from.
 */
#include "base/text/bytes.h"

#include <gtest/gtest.h>

#include <sstream>

#include "base/secret.h"

namespace zar {
namespace {

TEST(Bytes, readerFailsForGoodAtTheFirstFieldThatDoesNotFit) {
    const std::uint8_t data[] = {0x12, 0x34, 0x56, 0x78, 0x9a};
    ByteReader big(data);
    EXPECT_EQ(big.u16(), 0x1234);
    EXPECT_EQ(big.u32(), 0u);
    EXPECT_FALSE(big.ok());
    EXPECT_EQ(big.u8(), 0);  // though a byte would be left

    ByteReader little(data, ByteOrder::little);
    EXPECT_EQ(little.u32(), 0x78563412u);
    EXPECT_TRUE(little.part(5, 0).empty() && little.ok());
    // The offset is checked by itself first, so an offset and length whose sum would wrap round to
    // 1 fail too.
    little.part(static_cast<std::size_t>(-1), 2);
    EXPECT_FALSE(little.ok());
}

TEST(Bytes, writerNeverPassesItsRoom) {
    std::uint8_t room[6] = {};
    // The sixth byte lies outside the span and shows whether a write went too far.
    ByteWriter out({room, 5});
    out.u32(0x01020304);
    // One byte is left for two: nothing is written, not even the half that fits.
    out.u16(0xffff);
    out.u8(9);
    EXPECT_FALSE(out.ok());
    EXPECT_EQ(room[3], 4);
    EXPECT_EQ(room[4], 0);
    EXPECT_EQ(room[5], 0);
}

TEST(Secret, printsAsStarsAndMovesWithoutLeavingACopy) {
    Secret password(std::string_view("geheim"));
    std::ostringstream text;
    text << password;
    EXPECT_EQ(text.str(), "****");
    Secret taken = std::move(password);
    EXPECT_TRUE(password.empty());  // NOLINT(bugprone-use-after-move): that is the promise
    EXPECT_EQ(taken, Secret(std::string_view("geheim")));
}

}  // namespace
}  // namespace zar
