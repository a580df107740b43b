/*
 * Tests that LZW data survives packing and expanding, and that damaged streams are refused with
 * the right code. run() drives a compressor or expander through small areas of input and output
 * until it reports the end; compress() and expand() wrap it for one stream each. Streams come from
 * the compressor, from packZeros(), from bytes written out by hand, and from OtherWriter, a small
 * LZW writer of its own for forms that the compressor does not make. gzip serves as an independent
 * reader. Sample data comes from fixed seeds, so a failure can be repeated.
 */
#include "reduction/lzw.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "platform/test_machine.h"
#include "reduction/codes.h"
#include "reduction/lzw_zeros.h"

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes bytesOf(std::string_view text) {
    return {text.begin(), text.end()};
}

Bytes random(std::size_t size, unsigned letters = 256, unsigned seed = 1) {
    std::mt19937 source(seed);
    Bytes bytes(size);
    for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(source() % letters);
    return bytes;
}

// Words that come again, as in text.
Bytes text(std::size_t size) {
    // A word is what a generator seeded with a number from 1 to 3000 spells, so the same number
    // gives the same word again without a table of words. Numbers begin at 1 because minstd_rand
    // turns a seed of 0 into 1.
    std::mt19937 source(2);
    Bytes bytes;
    while (bytes.size() < size) {
        std::minstd_rand word(1 + source() % 3000);
        for (unsigned letters = 1 + word() % 9; letters > 0; --letters)
            bytes.push_back(static_cast<std::uint8_t>('a' + word() % 26));
        bytes.push_back(' ');
    }
    // The last word may reach beyond the size asked for.
    bytes.resize(size);
    return bytes;
}

// Runs one of the objects with areas of the given sizes, each in memory of its own.
template <class Step>
Rc run(ByteView data, std::size_t inputSize, std::size_t outputSize, Bytes& result, Step step) {
    // The step takes what it has used off the front of input and of room, so room is the part of
    // out that is still unwritten. The first call comes with empty input.
    Bytes in, out(outputSize);
    ByteView input;
    std::span<std::uint8_t> room = out;
    for (;;) {
        CmStatus status{};
        if (const Rc rc = step(input, room, status); rc.failed()) return rc;
        // Once data is used up, this hands over an empty area, and the step has to finish with it
        // or the loop would not end. Output written so far stays where it is, as room is not
        // touched.
        if (status == CmStatus::needInput) {
            EXPECT_TRUE(input.empty());
            const std::size_t size = std::min(inputSize, data.size());
            in.assign(data.begin(), data.begin() + static_cast<std::ptrdiff_t>(size));
            data = data.subspan(size);
            input = in;
            continue;
        }
        // What lies in front of room has been written: of an area of 13 bytes with 4 left, 9 are
        // taken. After a failure the current area is not passed on.
        result.insert(result.end(), out.begin(), out.end() - static_cast<std::ptrdiff_t>(room.size()));
        if (status == CmStatus::finished) return {};
        EXPECT_TRUE(room.empty());
        // The new area is allocated before the old one is freed, so it lies elsewhere, and room
        // must be set again to point into it.
        out = Bytes(outputSize);
        room = out;
    }
}

// SIZE_MAX for in means one area for everything, since run() cuts it down to the size of the data.
Bytes compress(ByteView data, unsigned maxBits = 12, std::size_t in = SIZE_MAX, std::size_t out = 1 << 16) {
    cmCompressObj compressor(maxBits);
    Bytes stream;
    EXPECT_TRUE(
        run(data, in, out, stream, [&](ByteView& input, std::span<std::uint8_t>& room, CmStatus& status) {
            status = compressor.process(input, room);
            return Rc{};
        }).ok());
    return stream;
}

Rc expand(ByteView stream, Bytes& data, unsigned maxBits = 12, std::size_t in = SIZE_MAX,
          std::size_t out = 1 << 16) {
    // maxBits is the widest code that this expander accepts. The width in use comes from the
    // stream's header, so an expander of 12 also reads streams of 9 to 11.
    cmExpandObj expander(maxBits);
    data.clear();
    return run(stream, in, out, data, [&](ByteView& input, std::span<std::uint8_t>& room, CmStatus& status) {
        return expander.process(input, room, status);
    });
}

TEST(Lzw, dataComesBackWithAreasOfAnySize) {
    const std::pair<const char*, Bytes> samples[] = {
        {"1 byte", bytesOf("x")},      {"2 bytes", bytesOf("xx")},       {"3 bytes", bytesOf("xyx")},
        {"text", text(30'000)},        {"random", random(30'000)},       {"two letters", random(20'000, 2)},
        {"one letter", Bytes(20'000)}, {"all ones", Bytes(9'000, 0xFF)},
    };
    for (const auto& [name, data] : samples)
        for (unsigned maxBits = 9; maxBits <= 12; ++maxBits) {
            // Made in one go, this is the measure for the small areas below: where the areas end
            // must not show in the stream.
            const Bytes stream = compress(data, maxBits);
            // Strings get longer than these areas, so one has to be continued in the next. For
            // equal bytes they grow by one each time: 1 + 2 + ... + 199 is 19,900, so 20,000 bytes
            // need strings of almost 200.
            constexpr std::pair<std::size_t, std::size_t> areas[] = {
                {1, 13}, {7, 1}, {4096, 12}, {999, 1000}};
            for (const auto& [in, out] : areas) {
                SCOPED_TRACE(testing::Message()
                             << name << ", " << maxBits << " bits, " << in << " in, " << out << " out");
                ASSERT_EQ(compress(data, maxBits, in, out), stream);
                Bytes back;
                ASSERT_EQ(expand(stream, back, 12, in, out), Rc{});
                ASSERT_EQ(back, data);
            }
        }
}

TEST(Lzw, noDataIsNoStream) {
    // Empty data does not even get a header, and the expander takes an empty stream as complete,
    // whereas two bytes of a header are an error.
    EXPECT_TRUE(compress({}).empty());
    Bytes data;
    EXPECT_EQ(expand({}, data), Rc{});
    EXPECT_TRUE(data.empty());
}

TEST(Lzw, objectsServeForManyStreams) {
    cmCompressObj compressor;
    cmExpandObj expander;
    for (const Bytes& data : {text(30'000), random(5'000), text(100)}) {
        // init() has to drop the table and the bits of the stream before. The short text comes
        // last, behind longer data that has left much in both objects.
        compressor.init();
        expander.init();
        Bytes stream, back;
        ASSERT_TRUE(run(data, 1000, 50, stream, [&](auto& input, auto& room, auto& status) {
                        status = compressor.process(input, room);
                        return Rc{};
                    }).ok());
        ASSERT_TRUE(run(stream, 70, 90, back, [&](auto& input, auto& room, auto& status) {
                        return expander.process(input, room, status);
                    }).ok());
        ASSERT_EQ(back, data);
    }
}

TEST(Lzw, gzipReadsTheStreams) {
    TestMachine machine;
    for (unsigned maxBits = 9; maxBits <= 12; ++maxBits) {
        const Bytes data = text(200'000);
        Bytes stream = compress(data, maxBits);
        ASSERT_EQ(Bytes(stream.begin(), stream.begin() + 3),
                  (Bytes{0xF1, 0xD9, static_cast<std::uint8_t>(0xC0 | maxBits)}));
        // The start of the file is all that changes, for 12 bits from F1 D9 CC to 1F 9D 8C, the
        // start of a .Z file. The codes behind it stay as they are, so gzip checks their packing
        // too.
        stream[0] = 0x1F, stream[1] = 0x9D, stream[2] = static_cast<std::uint8_t>(0x80 | maxBits);
        machine.write("stream.Z", {reinterpret_cast<const char*>(stream.data()), stream.size()});
        std::FILE* const gzip = popen(("gzip -dc '" + machine.linuxPath("stream.Z") + "'").c_str(), "r");
        ASSERT_TRUE(gzip);
        // One byte more than expected, so that output that is too long shows as a difference and
        // is not cut to fit.
        Bytes back(data.size() + 1);
        back.resize(std::fread(back.data(), 1, back.size(), gzip));
        EXPECT_EQ(pclose(gzip), 0);
        EXPECT_EQ(back, data) << maxBits;
    }
}

// Writes what the compressor does not: tables that stay full for a while, and the older packing,
// in which a writer either filled the group of a clear code with what the last one left there
// or went on right behind the code.
class OtherWriter {
public:
    // filled and olderFilled write the same codes and differ in bit 0x40 of the third byte: 0xCC
    // against 0x8C. olderUnfilled also ends the group of a clear code early.
    enum Packing { filled, olderFilled, olderUnfilled };
    OtherWriter(Packing packing, std::size_t codesWithFullTable)
        : packing_(packing), patience_(codesWithFullTable) {}

    Bytes write(const Bytes& data) {
        stream_ = {0xF1, 0xD9, static_cast<std::uint8_t>(packing_ == filled ? 0xCC : 0x8C)};
        std::map<std::pair<unsigned, std::uint8_t>, unsigned> strings;
        // Data must not be empty. Strings are numbered from 257, since 256 is the clear code. One
        // object writes one stream, as width and bits are not set back here.
        unsigned prefix = data[0], next = 257;
        std::size_t full = 0;
        for (std::size_t i = 1; i < data.size(); ++i) {
            const auto known = strings.find({prefix, data[i]});
            if (known != strings.end()) {
                prefix = known->second;
                continue;
            }
            put(prefix);
            // The code just written still had the old width; the next may already be the string
            // made below. After 256 codes of 9 bits, next is 512, and the code that may name it
            // needs 10.
            if (next > largest_) widen();
            if (next < 4096) {
                strings[{prefix, data[i]}] = next++;
            } else if (++full > patience_) {
                // With a patience of SIZE_MAX this is not reached. The clear code still has the
                // full width of 12; clear() goes back to 9 after it.
                put(256);
                clear();
                strings.clear();
                next = 257;
                full = 0;
            }
            prefix = data[i];
        }
        put(prefix);
        // Of the last group go just the bytes begun: three codes of 9 bits are 27 bits, so 4
        // bytes.
        stream_.insert(stream_.end(), group_.begin(), group_.begin() + (bits_ + 7) / 8);
        return stream_;
    }

private:
    void put(unsigned code) {
        // A full group waits for the next code. Were it sent at once, widen() would send its bytes
        // a second time.
        if (bits_ == 8 * width_) flush(width_);
        for (unsigned bit = 0; bit < width_; ++bit, ++bits_) {
            std::uint8_t& byte = group_[bits_ / 8];
            // A byte is emptied when its first bit comes, not when the group begins. So the bytes
            // behind a clear code still hold the group before, which is the filling that flush()
            // then sends.
            if (bits_ % 8 == 0) byte = 0;
            byte = static_cast<std::uint8_t>(byte | (code >> bit & 1) << bits_ % 8);
        }
    }
    void flush(std::size_t size) {
        stream_.insert(stream_.end(), group_.begin(), group_.begin() + static_cast<std::ptrdiff_t>(size));
        bits_ = 0;
    }
    void widen() {
        // The group is full here: 256 codes of 9 bits make 32 groups of eight, and the wider codes
        // come in multiples of eight as well.
        flush(width_);
        ++width_;
        // next stops at 4096, so with this limit the width does not grow to 13.
        largest_ = width_ == 12 ? 4096 : (1u << width_) - 1;
    }
    void clear() {
        // Two bytes hold the 12 bits of a clear code only if it begins a group. It does with a
        // patience of 0: 2048 codes of 12 bits, or 256 groups, go before it.
        flush(packing_ == olderUnfilled ? 2 : width_);
        width_ = 9;
        largest_ = 511;
    }

    const Packing packing_;
    const std::size_t patience_;
    Bytes stream_;
    std::array<std::uint8_t, 16> group_{};
    unsigned bits_ = 0, width_ = 9, largest_ = 511;
};

TEST(Lzw, expanderReadsTheOlderPackingAndFullTables) {
    const Bytes data = text(200'000);
    const struct {
        const char* name;
        OtherWriter::Packing packing;
        std::size_t codesWithFullTable;
    } cases[] = {
        {"cleared when full", OtherWriter::filled, 0},
        {"full for a while", OtherWriter::filled, 5000},
        {"never cleared", OtherWriter::filled, SIZE_MAX},
        {"older, group filled up", OtherWriter::olderFilled, 0},
        {"older, group not filled up", OtherWriter::olderUnfilled, 0},
    };
    for (const auto& c : cases)
        for (const std::size_t in : {std::size_t{1}, std::size_t{SIZE_MAX}}) {
            Bytes back;
            EXPECT_EQ(expand(OtherWriter(c.packing, c.codesWithFullTable).write(data), back, 12, in), Rc{})
                << c.name;
            EXPECT_EQ(back, data) << c.name;
        }
}

TEST(Lzw, zerosArePackedByTheirNumber) {
    const Bytes inFront = {5, 2, 0, 0, 7};
    // The two odd numbers lie just behind a full table. After one zero, codes for 2 to 3835 zeros
    // bring the sum to 7,355,530, and two more of 3835 to 7,363,200. That leaves one zero, which
    // is a plain code 0, or two, which are the shortest string.
    for (const std::size_t zeros : {0, 1, 2, 3, 1000, 7'363'201, 7'363'202, 9'000'000}) {
        Bytes data = inFront, back;
        data.resize(data.size() + zeros);
        const Bytes stream = packZeros(inFront, zeros);
        // 9,000,000 zeros take 4269 codes with the five bytes in front, which is 6055 bytes with
        // the header.
        EXPECT_LT(stream.size(), 6100u);
        for (const std::size_t in : {std::size_t{700}, std::size_t{SIZE_MAX}}) {
            ASSERT_EQ(expand(stream, back, 12, in), Rc{}) << zeros;
            EXPECT_TRUE(back == data) << zeros;
        }
    }
}

TEST(Lzw, whatIsNoStreamFails) {
    const struct {
        const char* name;
        Bytes stream;
        unsigned maxBits;
        Rc rc;
    } cases[] = {
        {"other start", {0x1F, 0x9D, 0xCC, 'a', 0}, 12, rc::notCompressed},
        {"half a header", {0xF1, 0xD9}, 12, rc::notCompressed},
        {"codes of 3 bits", {0xF1, 0xD9, 0xC3, 'a', 0}, 12, rc::notCompressed},
        {"codes of 13 bits", {0xF1, 0xD9, 0xCD, 'a', 0}, 12, rc::compressedTooWide},
        {"12 bits for an expander of 9", {0xF1, 0xD9, 0xCC, 'a', 0}, 9, rc::compressedTooWide},
        {"begins with a clear code", {0xF1, 0xD9, 0xCC, 0x00, 0x01}, 12, rc::compressedDamaged},
        {"begins with a string", {0xF1, 0xD9, 0xCC, 0x01, 0x01}, 12, rc::compressedDamaged},
        {"string 258 before 257", {0xF1, 0xD9, 0xCC, 'a', 0x04, 0x02}, 12, rc::compressedDamaged},
    };
    // With areas of one byte the header arrives in pieces, and must be judged just as when it
    // comes whole.
    for (const auto& c : cases)
        for (const std::size_t in : {std::size_t{1}, std::size_t{100}}) {
            Bytes data;
            EXPECT_EQ(expand(c.stream, data, c.maxBits, in), c.rc) << c.name;
        }
    Bytes data;
    // In 9 bits each, lowest first, 'a' 02 02 are the codes 97 and 257. String 257 is made by this
    // very code: "a" and its own first letter, so "aa". With 04 for the first 02 it would be 258,
    // which fails above.
    EXPECT_EQ(expand(Bytes{0xF1, 0xD9, 0xCC, 'a', 0x02, 0x02}, data), Rc{});  // the string just made
    EXPECT_EQ(data, bytesOf("aaa"));
}

TEST(Lzw, damageNeverDoesMoreThanDamage) {
    const Bytes data = text(8'000);
    Bytes stream = compress(data, 10), back;
    std::size_t noticed = 0;
    for (std::size_t i = 0; i < stream.size(); ++i) {
        const std::uint8_t before = stream[i];
        // One bit in each byte in turn, and only one byte is wrong at a time, as it is put back
        // below.
        stream[i] ^= static_cast<std::uint8_t>(1 << i % 8);
        noticed += expand(stream, back).failed();
        // A stream cut off in front of the changed byte may end well or not; what counts is that
        // the expander comes back.
        if (i % 100 == 0) (void)expand(ByteView(stream).first(i), back, 12, 50, 50);
        stream[i] = before;
    }
    // Codes carry no checksum, so much damage just gives other data. Only a twentieth has to be
    // noticed.
    EXPECT_GT(noticed, stream.size() / 20);
}

}  // namespace
}  // namespace zar
