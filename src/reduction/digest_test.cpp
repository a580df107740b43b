/*
 * Checks the digests against known values and the key derivation against the digests. valueOf runs
 * one full cycle of init, data and final and gives the result as hex digits, so that the tests can
 * compare texts.
 */
#include "reduction/digest.h"

#include <gtest/gtest.h>

#include <vector>

#include "base/codes.h"
#include "base/text/hex_text.h"
#include "base/trace/trace_flags.h"
#include "platform/text/text_bytes.h"
#include "reduction/key_derivation.h"

namespace zar {
namespace {

std::string valueOf(Digest& digest, std::initializer_list<std::string_view> pieces) {
    std::vector<std::uint8_t> value(digest.size());
    // EXPECT and not ASSERT, which needs a function that returns void.
    EXPECT_TRUE(digest.DigestInit().ok());
    for (const std::string_view piece : pieces) EXPECT_TRUE(digest.DigestData(bytesOf(piece)).ok());
    EXPECT_TRUE(digest.DigestFinal(value).ok());
    return pkHexFormat(value, HexMode::digits);
}

TEST(Digest, equalsThePublishedValues) {
    const struct {
        DigestType type;
        const char* ofNothing;
        const char* ofAbc;
    } cases[] = {
        {DigestType::md5, "D41D8CD98F00B204E9800998ECF8427E", "900150983CD24FB0D6963F7D28E17F72"},
        {DigestType::sha1, "DA39A3EE5E6B4B0D3255BFEF95601890AFD80709",
         "A9993E364706816ABA3E25717850C26C9CD0D89D"},
        {DigestType::sha256, "E3B0C44298FC1C149AFBF4C8996FB92427AE41E4649B934CA495991B7852B855",
         "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD"},
    };
    setTestFlag(TEST_NOAES);  // does not concern digests
    for (const auto& c : cases) {
        // One object serves all three calls, which shows that DigestInit leaves nothing of the
        // value before. The pieces, one of them empty, must give the same as abc in one go.
        Digest digest(c.type);
        EXPECT_EQ(valueOf(digest, {}), c.ofNothing);
        EXPECT_EQ(valueOf(digest, {"a", "", "bc"}), c.ofAbc);
        EXPECT_EQ(valueOf(digest, {"abc"}), c.ofAbc);
    }
    clearTestFlags();
}

TEST(Digest, refusesWhatItCannotDo) {
    // 4 is one past the last type; the constructor can't report it, so DigestInit does.
    Digest unknown(static_cast<DigestType>(4));
    EXPECT_EQ(unknown.DigestInit(), rc::refused);

    Digest digest(DigestType::sha1);
    ASSERT_TRUE(digest.DigestInit().ok());
    // 16 bytes, where SHA-1 needs 20.
    Md5Value small;
    EXPECT_EQ(digest.DigestFinal(small), rc::invalidParameter);
}

TEST(KeyDerivation, repeatsSha256) {
    Digest digest(DigestType::sha256);
    Sha256Value key;
    ASSERT_TRUE(utKeyDerivation(bytesOf("abc"), 1, key).ok());
    EXPECT_EQ(pkHexFormat(key, HexMode::digits), valueOf(digest, {"abc"}));
    // The raw 32 bytes, not their hex form, are what the second round hashes.
    const std::string first(key.begin(), key.end());
    ASSERT_TRUE(utKeyDerivation(bytesOf("abc"), 2, key).ok());
    EXPECT_EQ(pkHexFormat(key, HexMode::digits), valueOf(digest, {first}));

    // 64 bytes is the longest password taken, 65 the first length refused.
    EXPECT_EQ(utKeyDerivation(bytesOf(std::string(64, 'k')), 1, key), Rc{});
    EXPECT_EQ(utKeyDerivation(bytesOf(std::string(65, 'k')), 1, key), rc::refused);
}

}  // namespace
}  // namespace zar
