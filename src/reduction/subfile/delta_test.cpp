/*
 * Old and new contents are turned into a base and a delta here, and DeltaReader must give the new
 * file back byte for byte within a limit on the delta's size. The fixture's machine holds the
 * files under a few shared names, so a delta has to be removed before another of its name can be
 * made. The remaining tests pin down hash values, the bytes of single records, the errors for bad
 * deltas, and block sizes.
 */
#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <string>
#include <vector>

#include "base/codes.h"
#include "base/text/hex_text.h"
#include "platform/files/files.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/text/text_bytes.h"
#include "reduction/codes.h"
#include "reduction/subfile/base_content.h"
#include "reduction/subfile/delta_file.h"
#include "reduction/subfile/differencing.h"

namespace zar {
namespace {

// The same seed gives the same bytes everywhere, as the standard fixes the numbers of mt19937; so
// the limits on delta sizes can be tight.
std::string noise(std::size_t size, unsigned seed) {
    std::mt19937 random(seed);
    std::string text(size, 0);
    for (char& c : text) c = static_cast<char>(random());
    return text;
}

// Lines that are much alike, as logs have them.
std::string logOf(std::size_t lines) {
    std::mt19937 random(7);
    std::string text;
    for (std::size_t i = 0; i < lines; ++i)
        text += "2024-05-17 12:" + std::to_string(10 + i / 60 % 50) + ":" + std::to_string(10 + i % 50) +
                " INFO  worker-" + std::to_string(random() % 8) + " request " + std::to_string(i) +
                " answered in " + std::to_string(random() % 900) + " ms\n";
    return text;
}

class Deltas : public testing::Test {
protected:
    static std::u16string path(std::string_view name) { return u"C:\\" + toUtf16(name); }

    // The file as it comes out of base and delta, which arrives in odd pieces.
    static Rc rebuild(std::string_view base, std::string_view delta, std::string& file,
                      std::size_t piece = 7) {
        file.clear();
        const auto put = [&file](ByteView bytes) -> Rc {
            file.append(bytes.begin(), bytes.end());
            return {};
        };
        DeltaReader reader;
        FileHandle old;
        Rc opened = psFileOpen(old, path(base), GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
        if (opened.ok()) opened = reader.useBase(old);
        if (opened.failed()) return opened;
        // A piece of 7 bytes is shorter than the longest copy record of 8, so such a record is cut
        // in two between calls. An empty delta goes straight to end().
        for (ByteView left = bytesOf(delta); !left.empty();) {
            const ByteView next = left.first(std::min(piece, left.size()));
            if (const Rc rc = reader.write(next, put); rc.failed()) return rc;
            left = left.subspan(next.size());
        }
        return reader.end(put);
    }

    // The size of the delta, by which the new file was made again.
    std::uint64_t deltaFor(std::string_view old, std::string_view now, std::uint32_t blockSize) {
        machine_.write("old", old);
        machine_.write("now", now);
        std::uint64_t baseSize = 0, size = 0;
        HashValue hash;
        EXPECT_EQ(ccCopyToCache(path("old"), path("base"), blockSize, baseSize, hash), rc::success);
        EXPECT_EQ(baseSize, baseSizeOf(old.size(), blockSize));
        EXPECT_EQ(hash, dsHash64(bytesOf(machine_.read("base"))));
        const auto difference = blockSize == wholeCopy ? dcHPCPDiff : dcBlock2Delta;
        EXPECT_EQ(difference(path("base"), path("now"), path("delta"), size), rc::success);
        const std::string delta = machine_.read("delta");
        EXPECT_EQ(delta.size(), size);
        std::string file;
        // The base may hold nothing but checksums, so the bytes to copy come from the old file
        // itself.
        EXPECT_EQ(rebuild("old", delta, file), rc::success);
        EXPECT_TRUE(file == now);
        std::filesystem::remove(machine_.linuxPath("delta"));
        return size;
    }

    TestMachine machine_;
};

TEST(SubfileHash, equalsStoredValues) {
    const std::string_view ofAbc =
        "D9557131E691134D5F05578F3A0D21F3CEF7DB9F09D9E1E189DC684DA1AD957D";  // words are little-endian
    EXPECT_EQ(pkHexFormat(dsHash64(bytesOf("abc")), HexMode::digits), ofAbc);
    const std::string text = noise(1000, 1);
    // These sizes lie around the 32 bytes that the hash takes at once. A piece of 500 leaves 20
    // bytes waiting, which the next one fills up first, and the whole text ends with 8 left over.
    for (const std::size_t piece : {1U, 31U, 32U, 33U, 500U}) {
        SubfileHash hash;
        for (std::size_t at = 0; at < text.size(); at += piece)
            hash.add(bytesOf(text).subspan(at).first(std::min(piece, text.size() - at)));
        EXPECT_EQ(hash.value(), dsHash64(bytesOf(text))) << piece;
    }
}

TEST_F(Deltas, holdLittleMoreThanWhatHasChanged) {
    const std::string log = logOf(15000), binary = noise(1 << 20, 3);
    const auto changed = [](std::string text, std::size_t at, std::string_view by) {
        return text.replace(at, by.size(), by);
    };
    const auto with = [](std::string text, std::size_t at, std::string_view what) {
        return text.insert(at, what);
    };
    std::string scattered = binary;
    for (std::size_t at = 5000; at < scattered.size(); at += 10000) scattered[at] ^= 1;
    // The limits count records: the header takes 2 bytes, the end 1 and the longest copy 8, so an
    // unchanged log costs 11. One changed byte splits the copy and adds a literal with its length:
    // 2 + 8 + 2 + 8 + 1 = 21. The zeros need two copies at least, as a base of 3 MiB cannot give 5
    // in one.
    const struct {
        const char* what;
        const std::string old, now;
        std::uint64_t most;
    } cases[] = {
        {"nothing", log, log, 11},
        {"one byte of a log", log, changed(log, 500000, "X"), 21},
        {"a line more in a log", log, with(log, 300000, "2024-05-17 12:10:10 WARN  odd\n"), 80},
        {"a line less", log, std::string(log).erase(log.find("request 700 ") - 40, 70), 80},
        {"the front", binary, "front" + binary, 20},
        {"100 places", binary, scattered, 110 * 11},
        {"parts in another order", binary, binary.substr(700000) + binary.substr(0, 700000), 30},
        {"everything", binary, noise(100000, 4), 101000},
        {"less than a window", "0123456789", "0123456789ABCDEF!", 30},
        {"zeros", std::string(3 << 20, 0), std::string(5 << 20, 0), 30},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const std::uint64_t size = deltaFor(c.old, c.now, wholeCopy);
        EXPECT_LE(size, c.most);
    }
}

TEST_F(Deltas, holdTheBlocksThatHaveChanged) {
    const std::string old = noise(1000000, 5);
    std::string now = old;
    now[0] ^= 1;
    now[500000] ^= 1;
    // A block of 4096 literals needs 33 length bytes, as one counts up to 127. The 3 bytes are
    // header and end, and the two copies of 8 lie between blocks 0 and 122 and behind 122.
    constexpr std::uint64_t block = 4096 + 33, others = 3 + 2 * 8;  // one record for all between two
    EXPECT_LE(deltaFor(old, now, 4096), 2 * block + others);
    // The last block has just 576 bytes, so four more change its checksum and it is the third to
    // be sent. Below, the cut at 600000 does the same to block 146.
    EXPECT_LE(deltaFor(old, now + "more", 4096), 3 * block + others);
    EXPECT_LE(deltaFor(old, now.substr(0, 600000), 4096), 3 * block + others);
}

TEST_F(Deltas, takeTheShortestRecords) {
    const auto write = [&](const std::function<void(DeltaWriter&)>& emit) {
        std::uint64_t size = 0;
        {
            DeltaWriter writer;
            EXPECT_EQ(writer.create(path("delta")), rc::success);
            emit(writer);
            EXPECT_EQ(writer.finish(size), rc::success);
        }
        std::string delta = machine_.read("delta");
        std::filesystem::remove(machine_.linuxPath("delta"));
        return pkHexFormat(bytesOf(delta), HexMode::digits);
    };
    // The low five bits of the first byte hold the length modulo 32, and the bits above choose how
    // many bytes of offset and of length / 32 follow. 100 is 3 * 32 + 4, hence C4, three bytes of
    // offset and 03. For 8192 the quotient is 256, which no longer fits into one byte and takes
    // the longest form.
    const struct {
        std::uint64_t offset;
        std::uint32_t length;
        const char* record;
    } cases[] = {
        {0x1234, 31, "9F1234"},        {0x1234, 32, "A0123401"},
        {0x10000, 100, "C401000003"},  {0x1000000, 1, "E101000000000000"},
        {0, 8192, "E000000000000100"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(write([&](DeltaWriter& delta) { delta.dcEmitCopy(c.offset, c.length); }),
                  std::string("C501") + c.record + "00");
    // A length byte counts up to 127 literals, so 128 of them make two records. The factor 2 is
    // for the hex digits.
    EXPECT_EQ(write([](DeltaWriter& delta) { delta.dcEmitAdd(bytesOf(std::string(128, 'a'))); }).size(),
              2 * (2 + 1 + 127 + 1 + 1 + 1));
}

TEST_F(Deltas, leaveNothingBehindAndNothingAlone) {
    std::uint64_t size = 0;
    machine_.write("old", noise(5000, 1));
    machine_.write("delta", "somebody else's");
    EXPECT_EQ(dcHPCPDiff(path("old"), path("old"), path("delta"), size), rc::deltaExists);
    EXPECT_EQ(machine_.read("delta"), "somebody else's");
    machine_.write("base", "damaged");
    // It takes a new name, as "delta" is still there and would give deltaExists.
    EXPECT_EQ(dcBlock2Delta(path("base"), path("old"), path("new delta"), size), rc::deltaCutShort);
    machine_.write("old", std::string((6 << 20) + 1, 'x'));
    EXPECT_EQ(dcHPCPDiff(path("old"), path("old"), path("new delta"), size), rc::subfileTooLarge);
    EXPECT_FALSE(machine_.exists("new delta"));
}

// What comes from a server may have been made by anybody.
TEST_F(Deltas, areRefusedWhenTheyLeadBeyondTheirBase) {
    machine_.write("base", "0123456789");
    using namespace std::string_literals;
    // The suffix s keeps the zero bytes, at which a plain literal would end. In the first case
    // 0x85 copies 5 bytes from offset 5, "56789", and 0x01 adds one literal. With 0x86 the copy
    // would end at 11 in a base of 10.
    const struct {
        const char* what;
        std::string delta;
        Rc rc;
    } cases[] = {
        {"sound", "\xC5\x01\x85\x00\x05\x01!\x00"s, rc::success},
        {"another header", "\xC4\x01\x00"s, rc::deltaHeaderBad},
        {"nothing", ""s, rc::deltaCutShort},
        {"no end", "\xC5\x01\x85\x00\x05"s, rc::deltaCutShort},
        {"an end within literals", "\xC5\x01\x05xy"s, rc::deltaCutShort},
        {"a length of 0", "\xC5\x01\x80\x00\x00\x00"s, rc::deltaCopyBad},
        {"one byte too long", "\xC5\x01\x86\x00\x05\x00"s, rc::deltaCopyBad},
        {"behind the base", "\xC5\x01\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x00"s, rc::deltaCopyBad},
    };
    for (const auto& c : cases)
        for (const std::size_t piece : {1U, 100U}) {
            std::string file;
            EXPECT_EQ(rebuild("base", c.delta, file, piece), c.rc) << c.what;
            EXPECT_TRUE(c.rc.failed() || file == "56789!") << file;
        }
}

TEST(BlockSize, keepsChecksumsFew) {
    // 8 MiB at 4096 make 2048 blocks; 10 MiB would make 2560 and get 8192 instead. 2000000000
    // bytes still get 65536, though that makes 30518 blocks.
    const struct {
        std::uint64_t fileSize;
        std::uint32_t blockSize;
    } cases[] = {
        {60000, 4096},    {100000, 4096},     {5 << 20, 4096},     {8 << 20, 4096},
        {10 << 20, 8192}, {128 << 20, 65536}, {2000000000, 65536},
    };
    for (const auto& c : cases) EXPECT_EQ(ccGetBlockSize(c.fileSize), c.blockSize) << c.fileSize;
    EXPECT_EQ(baseSizeOf(10 << 20, 8192), 4 + 32 * 1280);
}

}  // namespace
}  // namespace zar
