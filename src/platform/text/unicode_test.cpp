#include "platform/text/unicode.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace zar {
namespace {

TEST(Unicode, everyCharacterMakesTheRound) {
    for (char32_t c = 1; c < 0x110000; ++c) {
        if (c == 0xD800) c = 0xE000;
        char16_t wide[2];
        char narrow[4];
        char32_t back[2];
        std::span<const char32_t> from32(&c, 1);
        std::span<char16_t> to16(wide);
        ASSERT_EQ(ConvertUTF32toUTF16(from32, to16), Converted::all);
        std::span<const char16_t> from16(wide, 2 - to16.size());
        const std::u16string_view utf16(wide, from16.size());
        std::span<char> to8(narrow);
        ASSERT_EQ(ConvertUTF16toUTF8(from16, to8), Converted::all);
        const std::string_view utf8(narrow, 4 - to8.size());
        ASSERT_EQ(toUtf8(utf16), utf8) << std::uint32_t{c};
        ASSERT_EQ(toUtf16(utf8), utf16) << std::uint32_t{c};

        std::span<const char> from8(utf8);
        std::span<char32_t> to32(back);
        ASSERT_EQ(ConvertUTF8toUTF32(from8, to32), Converted::all);
        from32 = std::span<const char32_t>(back, 2 - to32.size());
        to16 = wide;
        ASSERT_EQ(ConvertUTF32toUTF16(from32, to16), Converted::all);
        from16 = std::span<const char16_t>(wide, 2 - to16.size());
        to32 = back;
        ASSERT_EQ(ConvertUTF16toUTF32(from16, to32), Converted::all);
        ASSERT_TRUE(back[0] == c);
    }
}

TEST(Unicode, tellsWhatIsCutAndWhatHasNoRoom) {
    const std::string_view face = "\xF0\x9F\x98\x80";
    char16_t wide[4];
    std::span<const char> source = face.substr(0, 2);
    std::span<char16_t> target(wide);
    EXPECT_EQ(ConvertUTF8toUTF16(source, target), Converted::sourceCut);
    EXPECT_EQ(source.size(), 2u);

    const char16_t pair[] = {u'a', 0xD83D, 0xDE00};
    char narrow[4];
    std::span<const char16_t> from(pair);
    std::span<char> to(narrow);
    EXPECT_EQ(ConvertUTF16toUTF8(from, to), Converted::targetFull);
    EXPECT_EQ(from.size(), 2u);  // the character waits for more room
    to = narrow;
    EXPECT_EQ(ConvertUTF16toUTF8(from, to), Converted::all);
    EXPECT_EQ(std::string_view(narrow, 4), face);

    const char32_t tooLarge = 0x110000;
    std::span<const char32_t> from32(&tooLarge, 1);
    target = wide;
    EXPECT_EQ(ConvertUTF32toUTF16(from32, target), Converted::all);
    EXPECT_EQ(wide[0], 0xFFFD);
}

TEST(Unicode, anyBytesComeBack) {
    std::mt19937 random(1);
    for (int round = 0; round < 20000; ++round) {
        // Mostly leading and following bytes, so that sequences nearly fit.
        std::vector<char> bytes(random() % 12);
        for (char& byte : bytes) byte = static_cast<char>(random() % 4 ? 0x80 + random() % 0x80 : random());
        const std::string_view text(bytes.data(), bytes.size());
        ASSERT_EQ(toUtf8(toUtf16(text)), text);

        // The exact room of each vector lets the sanitizer see every step outside.
        std::vector<char16_t> wide(random() % 8);
        std::vector<char32_t> values(random() % 8);
        std::span<const char> source(text);
        std::span<char16_t> target16(wide);
        ConvertUTF8toUTF16(source, target16);
        source = text;
        std::span<char32_t> target32(values);
        ConvertUTF8toUTF32(source, target32);
    }
}

}  // namespace
}  // namespace zar
