/*
 * Checks the CRC functions against fixed values, and checks that neither the way data is cut nor
 * the path taken inside changes a result.
 */
#include "base/crc32.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "platform/text/text_bytes.h"

namespace zar {
namespace {

// The functions invert nothing, so the test supplies the start value of all ones and the final
// inversion. Empty input must hand back the CRC it was given.
TEST(Crc32, givesTheKnownCheckValues) {
    EXPECT_EQ(~utCrc32Update(bytesOf("123456789"), ~0u), 0xFC891918);
    EXPECT_EQ(~clmCalcCRC32(bytesOf("123456789"), ~0u), 0xCBF43926);
    EXPECT_EQ(~crc32c(bytesOf("123456789"), ~0u), 0xE3069283);
    EXPECT_EQ(utCrc32Update({}, 42), 42u);
}

TEST(Crc32, piecesOfAnyLengthGiveTheSame) {
    const std::string_view text = "the quick brown fox jumps over the lazy dog";
    // Both ends are included, so each piece is empty once.
    for (std::size_t cut = 0; cut <= text.size(); ++cut) {
        const ByteView first = bytesOf(text.substr(0, cut)), second = bytesOf(text.substr(cut));
        EXPECT_EQ(utCrc32Update(second, utCrc32Update(first, 7)), utCrc32Update(bytesOf(text), 7)) << cut;
        EXPECT_EQ(clmCalcCRC32(second, clmCalcCRC32(first, 7)), clmCalcCRC32(bytesOf(text), 7)) << cut;
        EXPECT_EQ(crc32c(second, crc32c(first, 7)), crc32c(bytesOf(text), 7)) << cut;
    }

    std::string many;
    // The second term keeps the data from simply repeating every 256 bytes.
    for (int i = 0; i < 10'000; ++i) many += static_cast<char>(i * 7 + i / 251);
    for (const auto crcOf : {utCrc32Update, clmCalcCRC32, crc32c})
        for (const std::size_t size : {255, 256, 257, 319, 320, 400, 10'000}) {
            // Single bytes never reach the eight-byte steps or folding, which makes them the
            // reference. The sizes lie around the folding threshold of 256 and the 64-byte step,
            // and 10,000 also reaches the three-part loop.
            std::uint32_t byByte = 7;
            for (std::size_t i = 0; i < size; ++i) byByte = crcOf(bytesOf({&many[i], 1}), byByte);
            EXPECT_EQ(crcOf(bytesOf({many.data(), size}), 7), byByte) << size;
        }
}

}  // namespace
}  // namespace zar
