/*
 * Packs made-up bytes and attributes, unpacks them, and expects the same bytes again. Fixed seeds
 * make each run the same. Damaged input is unpacked as well: there the result does not matter,
 * only that the call comes back. Stored samples of older forms are checked by length and checksum,
 * and the attribute differences are tried with times that fit together and with some that do not.
 */
#include "storage/catalogue/packed_bytes.h"

#include <gtest/gtest.h>

#include <random>

#include "base/crc32.h"
#include "platform/time.h"
#include "storage/catalogue/attribute_differences.h"

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;

TEST(PackedBytes, comeBack) {
    std::mt19937 random(1);
    Bytes bytes, packed, back;
    for (int i = 0; i < 3000; ++i) {
        // Runs, repetitions and noise of all lengths.
        bytes.clear();
        // Every hundredth may reach 49,999 bytes, the others 499; 0 is possible, so empty input is
        // tried, too. The long ones have an even i and thus go through packBytes alone.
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
        // One byte less than needed as the limit has to be refused. Empty input is left out
        // because 0 - 1 would wrap to the largest size and limit nothing.
        EXPECT_FALSE(!bytes.empty() && unpackBytes(packed, back, bytes.size() - 1));
        // Damage gives other bytes, or none.
        for (int k = 0; k < 3 && !packed.empty(); ++k) {
            // The mask is 1 to 255 and never 0, so the byte that is hit does change. Damage adds
            // up over the three rounds.
            packed[random() % packed.size()] ^= static_cast<std::uint8_t>(1 + random() % 255);
            (void)unpackBytes(packed, back, 100'000);
        }
    }
}

TEST(PackedBytes, takeFewWhereManyAreAlike) {
    Bytes marks, packed;
    for (int i = 0; i < 100'000; ++i) marks.push_back(static_cast<std::uint8_t>(i % 12));
    packBytes(marks, packed);
    // A period of 12 bytes and a few copies have to do for 100,000. Stored as they are, three
    // periods would already take 36.
    EXPECT_LT(packed.size(), 40U);
}

// As the versions of this server before the newer sample have stored them.
TEST(PackedBytes, olderFormsAreReadForEver) {
    struct {
        Bytes packed;
        std::size_t size;
        std::uint32_t checksum;
    } const cases[] = {
        {{0xfe, 0x00, 0xc6, 0xa5, 0x83, 0x9b, 0x97, 0x11, 0x00, 0x0e, 0x00,
          0x02, 0x06, 0x27, 0x07, 0x00, 0x04, 0x79, 0x93, 0xa5, 0x01, 0x1b,
          0x00, 0x07, 0x33, 0xfe, 0x4c, 0x20, 0x80, 0xba, 0x61, 0x72, 0x00},
         191,
         0x40EBC4B7},
        {{0xfd, 0xff, 0x00, 0x0e, 0x00, 0x0b, 0x00, 0x08, 0xa5, 0x00, 0x00, 0x01, 0x00, 0x00, 0x00, 0x00,
          0x17, 0x0a, 0x86, 0x03, 0x01, 0x00, 0x0b, 0xf2, 0x03, 0x01, 0xb7, 0x5a, 0x97, 0x07, 0x01, 0xb4,
          0x1f, 0x00, 0x00, 0x0c, 0x96, 0x07, 0x01, 0x02, 0x09, 0x00, 0x00, 0x29, 0x95, 0x07, 0x02, 0x00,
          0x08, 0x08, 0xbe, 0x04, 0x01, 0x21, 0x0a, 0x2d, 0x00, 0x09, 0x9f, 0x04, 0x01, 0x00, 0x0c, 0x00,
          0x05, 0x0d, 0x00, 0x00, 0x00, 0x08, 0x14, 0x01, 0x10, 0x3d, 0x20, 0x8b, 0x71, 0x8a, 0xf6, 0x16,
          0x9d, 0x03, 0xc6, 0x5a, 0x43, 0x24, 0x0b, 0x6e, 0x3b, 0x90, 0xed, 0x25, 0x9a},
         317,
         0x6D857DDD},
    };
    for (const auto& c : cases) {
        Bytes bytes;
        ASSERT_TRUE(unpackBytes(c.packed, bytes));
        // The expected bytes are not written out here: length and CRC-32C stand for them. Whoever
        // changes how these forms are read sees it in one of the two.
        EXPECT_EQ(bytes.size(), c.size);
        EXPECT_EQ(crc32c(bytes, 0), c.checksum);
    }
}

// Whatever times and time zone they have, and whatever else differs.
TEST(AttributeDifferences, comeBack) {
    // Times count in steps of 100 ns, as FILETIME does: 10,000,000 make a second.
    constexpr std::uint64_t second = 10'000'000, thisYear = 0x01DD933300000000;
    std::mt19937_64 random(1);
    Bytes sample(191), packed, back;
    for (std::uint8_t& byte : sample) byte = static_cast<std::uint8_t>(random());
    // Puts the highest byte first: 0x0102 in two bytes becomes 01 02. size is lowered before it is
    // used for the shift, so the last byte is shifted by 0.
    const auto put = [](Bytes& bytes, std::size_t at, std::uint64_t value, int size) {
        while (size-- > 0) bytes[at++] = static_cast<std::uint8_t>(value >> 8 * size);
    };
    put(sample, 67, thisYear, 8);
    int small = 0;
    for (int i = 0; i < 3000; ++i) {
        Bytes bytes = sample;
        std::uint64_t modified = thisYear - random() % (60ULL * 365 * 24 * 60 * 60 * second);
        // Half of the times lie on whole seconds. Every fiftieth is then replaced by any 64 bits
        // at all, so that senseless times have to come back as well.
        if (i % 2 == 0) modified -= modified % second;
        if (i % 50 == 0) modified = random();
        put(bytes, 51, i % 3 == 0 ? modified : random(), 8);
        put(bytes, 59, modified + random() % (1000 * second), 8);
        put(bytes, 67, modified, 8);
        // Local time is -48 to 51 quarter hours away, which is -12:00 to +12:45. The numbers are
        // unsigned: a negative difference wraps, and the sum wraps back to the right value.
        const std::uint64_t local = modified + (random() % 100 - 48) * 15 * 60 * second;
        const FILETIME time{static_cast<DWORD>(local), static_cast<DWORD>(local >> 32)};
        // DOS dates begin with 1980, and earlier times can't be converted. The result is ignored,
        // since whatever stands in the two fields must come back.
        WORD date = 0, timeOfDay = 0;
        (void)FileTimeToDosDateTime(&time, &date, &timeOfDay);
        put(bytes, 75, timeOfDay, 2);
        put(bytes, 77, date, 2);
        // Up to three bytes anywhere are changed, also in the times, so that the fields no longer
        // follow from each other.
        for (std::uint64_t k = random() % 4; k > 0; --k) bytes[random() % bytes.size()] ^= 0x55;

        packed.clear();
        // Attributes that do not fit this form may be refused; they are passed over here and
        // counted by their absence from small.
        if (!putAttributeDifferences(bytes, sample, packed)) continue;
        ++small;
        ASSERT_TRUE(takeAttributeDifferences(packed, sample, back)) << i;
        ASSERT_EQ(back, bytes) << i;
        packed[random() % packed.size()] ^= static_cast<std::uint8_t>(1 + random() % 255);
        (void)takeAttributeDifferences(packed, sample, back);  // other bytes, or none
        // Three bytes are too few for any of these attributes, whatever the damage above has done
        // to them.
        EXPECT_FALSE(takeAttributeDifferences(ByteView(packed).first(3), sample, back));
    }
    // Without this a function that refuses everything would pass. More than two thirds of the 3000
    // must take the short form.
    EXPECT_GT(small, 2000);
}

}  // namespace
}  // namespace zar
