/*
 * Sends generated bytes through both packers and back through the one unpacker, then damages the
 * packed form. A second test holds the size down for repeating data.
 */
#include "storage/packed_bytes.h"

#include <gtest/gtest.h>

#include <random>

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;

TEST(PackedBytes, comeBack) {
    // A fixed seed, so that a failure comes again.
    std::mt19937 random(1);
    Bytes bytes, packed, back;
    for (int i = 0; i < 3000; ++i) {
        // Runs, repetitions and noise of all lengths.
        bytes.clear();
        const std::size_t size = random() % (i % 100 == 0 ? 50'000 : 500);
        while (bytes.size() < size) {
            const std::size_t length = 1 + random() % 40;
            const std::size_t from = bytes.empty() ? 0 : random() % bytes.size();
            const auto kind = random() % 3;
            for (std::size_t k = 0; k < length; ++k)
                bytes.push_back(kind == 0 || bytes.empty() ? static_cast<std::uint8_t>(random())
                                : kind == 1                ? bytes[from + k]
                                                           : std::uint8_t{0});
        }
        (i % 2 == 0 ? packBytes : packAttributes)(bytes, packed);
        ASSERT_TRUE(unpackBytes(packed, back));
        ASSERT_EQ(back, bytes);
        // One byte less than needed must already be refused.
        EXPECT_FALSE(!bytes.empty() && unpackBytes(packed, back, bytes.size() - 1));
        // Damage gives other bytes, or none.
        for (int k = 0; k < 3 && !packed.empty(); ++k) {
            // The value is never 0, so the byte really changes.
            packed[random() % packed.size()] ^= static_cast<std::uint8_t>(1 + random() % 255);
            (void)unpackBytes(packed, back, 100'000);
        }
    }
}

TEST(PackedBytes, takeFewWhereManyAreAlike) {
    Bytes marks, packed;
    // After the first twelve bytes a single copy, reading what it has just written, can make the
    // other 99,988.
    for (int i = 0; i < 100'000; ++i) marks.push_back(static_cast<std::uint8_t>(i % 12));
    packBytes(marks, packed);
    EXPECT_LT(packed.size(), 40U);
}

}  // namespace
}  // namespace zar
