/*
 * Seals made-up data, cuts out of the sealed bytes what a reader asks for, and checks that the
 * opened parts equal the plain ones. The fixture plays the server: it keeps the sealed object and
 * sends the asked ranges back to back. A test has to seal before it reads, since sealing sets the
 * data, the stored bytes and the key that reading uses.
 */
#include "vm/mover/sealed_objects.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "reduction/codes.h"

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;

// The same bytes in each run, from a fixed start. The top byte of each number is taken, as the low
// bits of such a series repeat soon.
Bytes someData(std::size_t size) {
    Bytes bytes(size);
    std::uint32_t next = 7;
    for (std::uint8_t& byte : bytes)
        byte = static_cast<std::uint8_t>((next = next * 1664525 + 1013904223) >> 24);
    return bytes;
}

class SealedObjectsTest : public testing::Test {
protected:
    void seal(std::size_t size) {
        plain_ = someData(size);
        stored_.clear();
        ObjectSealer sealer;
        const auto output = [&](ByteView bytes) {
            stored_.insert(stored_.end(), bytes.begin(), bytes.end());
            return Rc();
        };
        ASSERT_EQ(sealer.begin(text_, {u"\\VMFULL-web", u"\\FULL\\20261231", u"\\D1"}, output), Rc());
        for (ByteView left = plain_; !left.empty();) {  // as they come
            // 100,003 is a prime, so the ends of the calls drift across the pieces instead of
            // keeping step with them.
            const ByteView some = left.first(std::min<std::size_t>(left.size(), 100'003));
            ASSERT_EQ(sealer.put(some, output), Rc());
            left = left.subspan(some.size());
        }
        ASSERT_EQ(sealer.end(output), Rc());
        EXPECT_EQ(stored_.size(), ObjectSealer::sealedSize(size));
        // The key for reading is made from the stored header, as another process would have to do
        // it, and not taken from the sealer.
        const auto header = SealHeader::read(stored_);
        ASSERT_TRUE(header);
        SealingKey key;
        ASSERT_EQ(SealingKey::of(text_, header->salt, key), Rc());
        ASSERT_EQ(key.ofObject(ByteView(stored_).first(SealHeader::size), key_), Rc());
    }

    // What a server sends of it.
    Bytes answer(const std::vector<ObjectPart>& parts) const {
        Bytes sent;
        for (const ObjectPart& part : parts) {
            EXPECT_LE(part.offset + part.length, stored_.size());
            const auto begin = stored_.begin() + static_cast<std::ptrdiff_t>(part.offset);
            sent.insert(sent.end(), begin, begin + static_cast<std::ptrdiff_t>(part.length));
        }
        return sent;
    }

    Rc read(const std::vector<ObjectPart>& wanted, std::vector<Bytes>& parts) {
        SealedParts opened;
        const Bytes sent = answer(opened.begin(key_, plain_.size(), wanted));
        asked_ = sent.size();
        ByteView left = sent;
        const auto fill = [&](std::span<std::uint8_t> room) {
            // Fails when the reader takes more than it asked for, so a range that begin() made too
            // short shows up as an error.
            if (room.size() > left.size()) return Rc(rc::sealBroken);
            std::ranges::copy(left.first(room.size()), room.begin());
            left = left.subspan(room.size());
            return Rc();
        };
        while (opened.nextPart()) {
            Bytes& part = parts.emplace_back(static_cast<std::size_t>(opened.left()));
            if (const Rc rc = opened.read(part, fill); rc.failed()) return rc;
        }
        return {};
    }

    const Secret text_{"a key of some length"};
    Bytes plain_, stored_;
    SealedKey key_{};
    std::size_t asked_ = 0;
};

TEST_F(SealedObjectsTest, GivesBackWhateverPartsAreWanted) {
    constexpr std::uint64_t all = ~std::uint64_t{0}, piece = packedBlock;
    // One byte, one full piece, a second piece of one byte, and a fourth piece that lacks 512
    // bytes.
    for (const std::size_t size :
         {std::size_t{1}, std::size_t{piece}, std::size_t{piece + 1}, std::size_t{4 * piece - 512}}) {
        seal(size);
        const std::vector<std::vector<ObjectPart>> wishes = {
            {{0, all}},
            {{0, 512}, {1024, 512}, {piece - 512, 1024}},                    // one piece has several
            {{3 * piece, 512}, {0, 512}},                                    // backwards
            {{512, 512}, {2 * piece, 4096}, {2 * piece + 8192, 2 * piece}},  // over a gap, and to the end
        };
        for (const std::vector<ObjectPart>& wanted : wishes) {
            std::vector<Bytes> parts;
            ASSERT_EQ(read(wanted, parts), Rc());
            ASSERT_EQ(parts.size(), wanted.size());
            for (std::size_t i = 0; i < parts.size(); ++i) {
                // Cut in the same way as in begin(): for size 1, offset 3 * piece becomes 1 and
                // the length 0, so an empty part is expected and not a missing one.
                const std::uint64_t at = std::min<std::uint64_t>(wanted[i].offset, size),
                                    length = std::min(wanted[i].length, size - at);
                const ByteView expected = ByteView(plain_).subspan(at, length);
                EXPECT_TRUE(std::ranges::equal(parts[i], expected)) << size << ", part " << i;
            }
        }
    }
}

TEST_F(SealedObjectsTest, AsksForNoPieceTwiceInARow) {
    seal(8 * packedBlock);
    std::vector<Bytes> parts;
    ASSERT_EQ(read({{0, 512}, {4096, 512}, {8192, 512}}, parts), Rc());
    // All three parts lie in piece 0, which is asked for once with its head and proof. Asking for
    // it again would make more than 2 * packedBlock.
    EXPECT_LT(asked_, packedBlock + 100);
}

TEST_F(SealedObjectsTest, TellsWhatWasChangedOrExchanged) {
    seal(3 * packedBlock);
    std::vector<Bytes> parts;
    // Piece 0 takes packedBlock and fewer than 100 bytes more, so the changed bit lies in piece 1,
    // and piece 0 can still be read alone.
    stored_[SealHeader::size + packedBlock + 100] ^= 1;
    EXPECT_EQ(read({{0, 512}}, parts), Rc());
    EXPECT_EQ(read({{packedBlock, 512}}, parts), rc::sealBroken);

    seal(3 * packedBlock);
    constexpr std::size_t onePiece = packedBlock + PieceHead::size + PieceHead::proofSize;
    const auto first = stored_.begin() + SealHeader::size;
    // Both pieces are whole and of full length. What gives them away is the number that each was
    // sealed with.
    std::swap_ranges(first, first + onePiece, first + onePiece);
    EXPECT_EQ(read({{0, 512}}, parts), rc::sealBroken);
}

}  // namespace
}  // namespace zar
