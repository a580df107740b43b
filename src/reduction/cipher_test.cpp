/*
 * Checks the ciphers against published vectors, fixed stored values and OpenSSL, then their
 * behaviour as objects: round trips, room, order of calls, failures and traces. make() builds a
 * cipher through the factory, and stream() drives one whole run from encDataInit() to
 * encDataTerm() in pieces of a chosen size. Generated inputs come from generators with fixed
 * seeds, so a failing case comes back on the next run.
 */
#include "reduction/cipher.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <random>
#include <string>
#include <vector>

#include "base/codes.h"
#include "base/text/hex_text.h"
#include "base/trace/trace.h"
#include "platform/test_machine.h"
#include "reduction/codes.h"
#include "reduction/crypto_library.h"
#include "reduction/des.h"
#include "reduction/digest.h"

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr std::uint8_t allTypes[] = {cipher::des56, cipher::aes128, cipher::aes256};

Bytes fromHex(std::string_view digits) {
    Bytes bytes;
    // An odd last digit is dropped: ABC gives the one byte AB.
    for (std::size_t i = 0; i + 1 < digits.size(); i += 2)
        bytes.push_back(static_cast<std::uint8_t>(std::stoul(std::string(digits.substr(i, 2)), nullptr, 16)));
    return bytes;
}
std::string hex(ByteView bytes) {
    return pkHexFormat(bytes, HexMode::digits);
}

std::unique_ptr<Crypto> make(std::uint8_t type) {
    Rc rc;
    std::unique_ptr<Crypto> crypto = new_Crypto(type, rc);
    EXPECT_TRUE(crypto && rc.ok()) << int{type};
    return crypto;
}

Rc stream(Crypto& crypto, CipherMode mode, std::string_view keyText, ByteView in, std::size_t piece,
          Bytes& out) {
    out.clear();
    if (const Rc rc = crypto.encDataInit(mode, Secret(keyText)); rc.failed()) return rc;
    // The piece size must not be 0, or the data would never run out. Empty data goes through as
    // one last piece.
    for (;;) {
        const std::size_t size = std::min(piece, in.size());
        // The most that one call can give: with AES, 15 bytes waiting and 1 coming in as the last
        // piece fill a block and add a block of padding, so 32 = 1 + 2 * 16 - 1 come out.
        Bytes area(size + 2 * crypto.getBlockSize() - 1);
        std::size_t written = 0;
        // The size is compared with what remains, so 80 bytes in pieces of 40 go as one middle
        // piece and one last piece, with no empty piece at the end.
        const Piece which = size == in.size() ? Piece::last : Piece::more;
        if (const Rc rc = crypto.encData(which, in.first(size), area, written); rc.failed()) return rc;
        out.insert(out.end(), area.begin(), area.begin() + static_cast<std::ptrdiff_t>(written));
        in = in.subspan(size);
        if (which == Piece::last) return crypto.encDataTerm();
    }
}

TEST(Des, equalsThePublishedVectorsAndTripleDesWithOneKey) {
    const struct {
        const char* key;
        std::uint64_t plain, enciphered;
    } cases[] = {
        {"133457799BBCDFF1", 0x0123456789ABCDEF, 0x85E813540F0AB405},
        {"0101010101010101", 0x8000000000000000, 0x95F8A5E5DD31D900},
        {"8001010101010101", 0, 0x95A8D72813DAA94D},
        {"7CA110454A1A6E57", 0x01A1D6D039776742, 0x690F5B0D9A26939B},
        {"0131D9619DC1376E", 0x5CD54CA83DEF57DA, 0x7A389D10354BD271},
    };
    for (const auto& c : cases) {
        const Bytes bytes = fromHex(c.key);
        const DesKey key(std::span<const std::uint8_t, 8>(bytes.data(), 8));
        EXPECT_EQ(key.encrypt(c.plain), c.enciphered) << c.key;
        EXPECT_EQ(key.decrypt(c.enciphered), c.plain) << c.key;
    }

    std::mt19937_64 source(3);
    for (int i = 0; i < 200; ++i) {
        std::uint64_t numbers[2] = {source(), source()};
        std::uint8_t key[24], out[16], *plain = reinterpret_cast<std::uint8_t*>(&numbers[1]);
        // Three equal keys make encrypt, decrypt, encrypt collapse into a single DES encryption,
        // which gives an independent value for random keys and blocks.
        for (int part = 0; part < 3; ++part) std::memcpy(key + 8 * part, &numbers[0], 8);
        int size = 0;
        EVP_CIPHER_CTX* const context = EVP_CIPHER_CTX_new();
        ASSERT_EQ(EVP_EncryptInit_ex(context, EVP_des_ede3_ecb(), nullptr, key, nullptr), 1);
        ASSERT_EQ(EVP_EncryptUpdate(context, out, &size, plain, 8), 1);
        EVP_CIPHER_CTX_free(context);
        const DesKey des(std::span<const std::uint8_t, 8>(key, 8));
        ASSERT_EQ(des.encrypt(ByteReader({plain, 8}).u64()), ByteReader({out, 8}).u64());
    }
}

TEST(Crypto, aesBeginsLikeThePublishedVectors) {
    const struct {
        std::uint8_t type;
        const char* first;
    } cases[] = {{cipher::aes128, "69C4E0D86A7B0430D8CDB78070B4C55A"},
                 {cipher::aes256, "8EA2B7CA516745BFEAFC49904B496089"}};
    const Bytes key = fromHex("000102030405060708090A0B0C0D0E0F101112131415161718191A1B1C1D1E1F");
    for (const auto& c : cases) {
        Bytes out(32);
        std::size_t written = 0;
        ASSERT_TRUE(make(c.type)
                        ->cipherData(CipherMode::encrypt, key, fromHex("00112233445566778899AABBCCDDEEFF"),
                                     out, written)
                        .ok());
        EXPECT_EQ(written, 32u);
        // Only the first block can be compared: the second 16 bytes are the enciphered padding,
        // which the published vectors don't have.
        EXPECT_EQ(hex(ByteView(out).first(16)), c.first);
    }
}

// Stored objects and passwords can only be read while these stay as they are.
TEST(Crypto, storedDataStaysReadable) {
    const struct {
        std::uint8_t type;
        std::uint32_t check;
        const char* enciphered;
    } cases[] = {
        {cipher::des56, 643886612, "E58675455840339503BAA9FAAD"},
        {cipher::aes128, 4112487563, "BE1B85A9B8569B4A4B7A41BB033CC63D"},
        {cipher::aes256, 1239810880, "55166D8624E563EBB454B9286C362D12"},
    };
    // 13 bytes are no whole number of blocks of 8 or 16, so the values cover the DES-56 tail,
    // which keeps the length at 13, and the AES padding to 16.
    constexpr std::string_view plain = "thirteen byte";
    for (const auto& c : cases) {
        const auto crypto = make(c.type);
        Bytes out;
        ASSERT_TRUE(
            stream(*crypto, CipherMode::encrypt, "the key", Secret(plain).revealBytes(), 100, out).ok());
        EXPECT_EQ(crypto->getVerifyLen(), c.check) << int{c.type};
        EXPECT_EQ(hex(out), c.enciphered) << int{c.type};
    }
    EXPECT_EQ(Crypto::keyHash({}), 1u);
    // The factors 257, 1, 2, 255, 257 multiply to 33684990; times 9 is 303164910, the first
    // product above the modulus, which leaves 22628163, and so on to the last byte. Both zero
    // bytes thus count as 257.
    EXPECT_EQ(Crypto::keyHash(Bytes{0, 1, 2, 255, 0, 9, 200, 100, 50, 7}), 15347615u);
}

TEST(Crypto, streamsOfEveryLengthComeBack) {
    std::mt19937 source(4);
    for (const std::uint8_t type : allTypes) {
        const auto writer = make(type), reader = make(static_cast<std::uint8_t>(0x80 | type));
        const std::size_t block = writer->getBlockSize();
        // Each size from 0 to 100, then steps of 37 up to 4096.
        for (std::size_t size = 0; size <= 4100; size += size < 100 ? 1 : 37) {
            Bytes plain(size), whole, pieces, back;
            for (std::uint8_t& byte : plain) byte = static_cast<std::uint8_t>(source());
            ASSERT_TRUE(stream(*writer, CipherMode::encrypt, "the key", plain, SIZE_MAX, whole).ok());
            ASSERT_EQ(whole.size(), type == cipher::des56 ? size : size / block * block + block);
            ASSERT_TRUE(
                stream(*writer, CipherMode::encrypt, "the key", plain, 1 + source() % 90, pieces).ok());
            ASSERT_EQ(pieces, whole) << int{type} << ", " << size;
            ASSERT_TRUE(stream(*reader, CipherMode::decrypt, "the key", whole, 1 + source() % 90, back).ok());
            ASSERT_EQ(back, plain) << int{type} << ", " << size;
        }
        EXPECT_EQ(reader->getVerifyLen(), writer->getVerifyLen());
        // A wrong key text isn't refused here, even for deciphering; only the differing check
        // value tells, so a reader has to compare it with the stored one.
        ASSERT_TRUE(reader->encDataInit(CipherMode::decrypt, Secret("the kez")).ok());
        EXPECT_NE(reader->getVerifyLen(), writer->getVerifyLen());
    }
}

TEST(Crypto, aStreamTakesNoMoreRoomThanItNeeds) {
    const Bytes in(48);
    std::size_t written = 0;
    for (const std::uint8_t type : allTypes) {
        const auto crypto = make(type);
        const std::size_t block = crypto->getBlockSize(), padding = type == cipher::des56 ? 0 : block;
        ASSERT_TRUE(crypto->encDataInit(CipherMode::encrypt, Secret("k")).ok());
        Bytes out(64);
        const std::span<std::uint8_t> area = out;
        ASSERT_TRUE(crypto->encData(Piece::more, ByteView(in).first(block - 1), area.first(0), written).ok());
        // Now a whole block is due. The refusal takes nothing in, so the same byte is sent again
        // below.
        EXPECT_EQ(crypto->encData(Piece::more, ByteView(in).first(1), area.first(block - 1), written),
                  rc::invalidParameter);
        ASSERT_TRUE(crypto->encData(Piece::more, ByteView(in).first(1), area.first(block), written).ok());
        EXPECT_EQ(written, block);
        // With AES 16 + 48 bytes make 80 with padding, of which 16 are out, so 64 are due, just
        // what the area holds.
        ASSERT_TRUE(crypto->encData(Piece::last, in, area.first(in.size() + padding), written).ok());
        EXPECT_EQ(written, in.size() + padding);

        const Secret key(Bytes(32, 1));
        EXPECT_EQ(crypto->cipherData(CipherMode::encrypt, key.revealBytes(), in, area.first(47), written),
                  rc::invalidParameter);
        EXPECT_EQ(crypto->cipherData(CipherMode::encrypt, ByteView(in).first(7), in, area, written),
                  rc::invalidParameter);
    }
}

TEST(Crypto, wholeBuffersInPlaceLeaveTheStreamAlone) {
    for (const std::uint8_t type : allTypes) {
        const auto crypto = make(type);
        Secret password("secret"), key, random, again;
        ASSERT_TRUE(crypto->utEncKey(password, key).ok());
        ASSERT_TRUE(crypto->utRandKey(random).ok());
        ASSERT_TRUE(crypto->utRandKey(again).ok());
        EXPECT_EQ(key.size(), crypto->getKeyLength());
        EXPECT_EQ(random.size(), crypto->getKeyLength());
        EXPECT_FALSE(random == again);

        Bytes expected, out(200);
        const Bytes plain(100, 'p');
        ASSERT_TRUE(stream(*crypto, CipherMode::encrypt, "k", plain, 100, expected).ok());
        ASSERT_TRUE(crypto->encDataInit(CipherMode::encrypt, Secret("k")).ok());
        std::size_t first = 0, last = 0, written = 0;
        // 50 is no multiple of a block, so bytes wait inside the stream while the whole-buffer
        // calls run; if both shared a context, those bytes would be lost and the end would differ
        // from expected.
        ASSERT_TRUE(crypto->encData(Piece::more, ByteView(plain).first(50), out, first).ok());

        Bytes area(plain);
        // Resized before the views are made, since growing may move the memory; the extra block
        // takes the padding.
        area.resize(100 + crypto->getBlockSize());
        ASSERT_TRUE(
            crypto
                ->cipherData(CipherMode::encrypt, key.revealBytes(), ByteView(area).first(100), area, written)
                .ok());
        EXPECT_NE(Bytes(area.begin(), area.begin() + 100), plain);
        Secret back;
        ASSERT_TRUE(
            crypto->cipherData(CipherMode::decrypt, key.revealBytes(), ByteView(area).first(written), back)
                .ok());
        EXPECT_EQ(back, Secret(plain));

        ASSERT_TRUE(
            crypto->encData(Piece::last, ByteView(plain).subspan(50), std::span(out).subspan(first), last)
                .ok());
        out.resize(first + last);
        EXPECT_EQ(out, expected);
    }
}

TEST(Crypto, factoryTakesTheLowestBit) {
    // made is 0 where no object is expected. 3 has two bits and gives the lowest, 0xC4 gives 4
    // since only the three cipher bits count, and 0 means the best, which is 1 without AES.
    const struct {
        std::uint8_t asked, made;
        bool noAes;
        Rc rc;
    } cases[] = {
        {0, 4, false, {}},    {0x81, 1, false, {}}, {0x82, 2, false, {}},
        {0xC4, 4, false, {}}, {3, 1, false, {}},    {8, 0, false, rc::invalidParameter},
        {0, 1, true, {}},     {1, 1, true, {}},     {4, 0, true, rc::cryptoMissing},
    };
    for (const auto& c : cases) {
        setTestFlag(TEST_NOAES, c.noAes);
        Rc rc;
        const std::unique_ptr<Crypto> crypto = new_Crypto(c.asked, rc);
        EXPECT_EQ(rc, c.rc) << int{c.asked};
        EXPECT_EQ(crypto ? crypto->getEncrType() : 0, c.made) << int{c.asked};
        EXPECT_EQ(cryptoSupportedTypes(), c.noAes ? 1u : 7u);
    }
    clearTestFlags();
}

TEST(Crypto, callsOutOfTurnFail) {
    for (const std::uint8_t type : allTypes) {
        const auto crypto = make(type);
        Bytes area(64);
        std::size_t written = 0;
        EXPECT_EQ(crypto->encData(Piece::last, {}, area, written), rc::systemError);
        EXPECT_EQ(crypto->encDataInit(CipherMode::encrypt, Secret()), rc::invalidParameter);
        EXPECT_EQ(crypto->getEncState(), EncState::encStateNew);
        ASSERT_TRUE(crypto->encDataInit(CipherMode::encrypt, Secret("k")).ok());
        EXPECT_EQ(crypto->encDataTerm(), rc::systemError);
        EXPECT_EQ(crypto->getEncState(), EncState::encFailed);
        ASSERT_TRUE(crypto->encDataInit(CipherMode::encrypt, Secret("k")).ok());
        ASSERT_TRUE(crypto->encData(Piece::last, {}, area, written).ok());
        // The refusal leaves the state at encDone, so encDataTerm() still succeeds after it; only
        // the second encDataTerm() fails.
        EXPECT_EQ(crypto->encData(Piece::last, {}, area, written), rc::systemError);
        EXPECT_TRUE(crypto->encDataTerm().ok());
        EXPECT_EQ(crypto->encDataTerm(), rc::systemError);
    }
}

TEST(Crypto, failuresOfTheLibraryAreReported) {
    // A copy, so members can be swapped for failing ones. The AES code asks cryptoLibrary() afresh
    // at each step, so a change made later in the test reaches an object that already exists.
    VCXlib library = cryptoLibrary();
    const Present<const VCXlib> present(library);
    Bytes area(64);
    std::size_t written = 0;

    const auto crypto = make(cipher::aes128);
    ASSERT_TRUE(crypto->encDataInit(CipherMode::decrypt, Secret("k")).ok());
    // 17 bytes can't be whole AES blocks, so the final call fails.
    EXPECT_EQ(crypto->encData(Piece::last, ByteView(area).first(17), area, written), rc::decryptFailed);
    EXPECT_EQ(crypto->getEncState(), EncState::encFailed);

    library.cipherUpdate = [](auto, auto, auto, auto, auto) { return 0; };
    Secret key;
    // The key text must be new: with k the derived key is kept, no bytes would be enciphered, and
    // encDataInit() would succeed.
    EXPECT_EQ(crypto->encDataInit(CipherMode::encrypt, Secret("other")), rc::encryptFailed);
    library.digestUpdate = [](auto, auto, auto) { return 0; };
    // The AES-256 key derivation goes through the digest, not the cipher, so the broken
    // cipherUpdate doesn't get in the way.
    EXPECT_EQ(make(cipher::aes256)->utEncKey(Secret("k"), key), rc::digestFailed);
    library.randomBytes = [](auto, auto) { return 0; };
    EXPECT_EQ(make(cipher::des56)->utRandKey(key), rc::cryptoFailed);
    EXPECT_TRUE(key.empty());

    library.cipher = [](std::uint8_t) -> const EVP_CIPHER* { return nullptr; };
    library.digest = [](DigestType) -> const EVP_MD* { return nullptr; };
    Rc rc;
    EXPECT_FALSE(new_Crypto(cipher::aes256, rc));
    EXPECT_EQ(rc, rc::cryptoMissing);
    EXPECT_EQ(Digest(DigestType::sha1).DigestInit(), rc::cryptoMissing);
}

TEST(Crypto, tracesHoldNeitherPlainDataNorKeys) {
    TestMachine machine;
    Trace trace(ProgramType::backup);
    const Present<Trace> present(trace);
    ASSERT_TRUE(traceSetFlags("ALL").ok());
    ASSERT_TRUE(traceOpen("C:\\t.trc", false).ok());
    // 73 bytes go as 40 and 33, so no piece exceeds the 64 bytes that a trace shows in full, and
    // nothing is hidden by the cut.
    const std::string plain = "Plain text that nobody sees, even when it is as long as this one is here.";
    Bytes enciphered, back;
    for (const std::uint8_t type : allTypes) {
        const auto crypto = make(type);
        ASSERT_TRUE(
            stream(*crypto, CipherMode::encrypt, "KeyTextOfMine", Secret(plain).revealBytes(), 40, enciphered)
                .ok());
        ASSERT_TRUE(stream(*crypto, CipherMode::decrypt, "KeyTextOfMine", enciphered, 40, back).ok());
    }
    traceClose();
    clearTraceClasses();
    const std::string text = machine.read("t.trc");
    // Proves that dumps were written at all; the searches below would also pass on an empty trace.
    EXPECT_NE(text.find("after encrypt"), std::string::npos);
    for (const std::string secret : {"Plain text", "nobody", "KeyText"}) {
        EXPECT_EQ(text.find(secret), std::string::npos);
        // Dumps are hexadecimal, so a leak would show up in this form. The two samples of the
        // plain text start at its bytes 0 and 16, so each would fit in one dump line.
        EXPECT_EQ(text.find(hex(Secret(secret).revealBytes())), std::string::npos);
    }
}

}  // namespace
}  // namespace zar
