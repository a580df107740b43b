// What is sealed opens with its key and as it was, or not at all.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "platform/text/text.h"
#include "reduction/codes.h"
#include "reduction/key_text.h"
#include "reduction/sealing/sealed_names.h"
#include "reduction/sealing/sealed_note.h"
#include "reduction/sealing/sealer.h"
#include "reduction/sealing/strange_salts.h"
#include "system/paths/file_space_info.h"

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;

// With logN 1 scrypt has N = 2 and needs about 256 bytes, so the tests don't wait for their keys.
constexpr SealCosts cheap{1, 1, 1};

// The seed is fixed, so each run sees the same bytes. Random ones can't be packed; the four
// letters a to d carry two bits each and can, which takes sealPiece through both of its ways.
Bytes someData(std::size_t size, bool random) {
    std::mt19937 chance(1);
    Bytes data(size);
    for (std::uint8_t& byte : data) byte = static_cast<std::uint8_t>(random ? chance() : 'a' + chance() % 4);
    return data;
}

class Sealing : public testing::Test {
protected:
    // keysDependOnTextAndSalt makes this key again from the same text and costs, and compares the
    // check.
    Sealing() { EXPECT_EQ(SealingKey::of(Secret("key"), {cheap}, key_), Rc()); }

    // An object's key is derived from the written bytes of its header, so any field that write
    // puts there changes the key.
    SealedKey keyOf(const SealHeader& header) const {
        std::array<std::uint8_t, SealHeader::size> bytes;
        header.write(bytes);
        SealedKey key;
        EXPECT_EQ(key_.ofObject(bytes, key), Rc());
        return key;
    }
    // Each piece by itself.
    static std::vector<Bytes> seal(const SealedKey& key, ByteView data) {
        std::vector<Bytes> pieces;
        // Runs once even for empty data, because an object needs a last piece for finish to
        // succeed.
        do {
            const ByteView some = data.first(std::min<std::size_t>(data.size(), packedBlock));
            data = data.subspan(some.size());
            // Read before the call: emplace_back is one of its arguments, and the order in which
            // arguments are evaluated is not fixed, so size() there might count the new piece
            // already.
            const std::size_t number = pieces.size();
            EXPECT_EQ(
                sealPiece(key, number, data.empty() ? Piece::last : Piece::more, some, pieces.emplace_back()),
                Rc());
        } while (!data.empty());
        return pieces;
    }
    // The pieces become one stream, which put gets in portions of `step` bytes. When it fails,
    // plain keeps what had come out until then, and findsWhateverWasChanged looks at that.
    static Rc open(const SealedKey& key, const std::vector<Bytes>& pieces, std::size_t step, Bytes& plain) {
        plain.clear();
        Bytes all;
        for (const Bytes& piece : pieces) all.insert(all.end(), piece.begin(), piece.end());
        Unsealer unsealer;
        unsealer.begin(key);
        for (ByteView left = all; !left.empty();) {
            const ByteView some = left.first(std::min(step, left.size()));
            left = left.subspan(some.size());
            const Rc rc = unsealer.put(some, [&](ByteView bytes) {
                plain.insert(plain.end(), bytes.begin(), bytes.end());
                return Rc();
            });
            if (rc.failed()) return rc;
        }
        return unsealer.finish();
    }

    SealingKey key_;
};

TEST_F(Sealing, opensWhatItSealedInPiecesOfAnySize) {
    const SealedKey key = keyOf({});
    // 128 << 10 is 131072, tried exactly and with one byte more; 700'000 needs several pieces.
    for (const std::size_t size : {1UL, 3000UL, 128UL << 10, (128UL << 10) + 1, 700'000UL})
        for (const bool random : {false, true}) {
            const Bytes data = someData(size, random);
            const std::vector<Bytes> pieces = seal(key, data);
            // Portions of 7 bytes make put collect the pieces in held_. Ten million hand over
            // everything at once, so the pieces are opened where they lie.
            for (const std::size_t step : {7UL, 4096UL, 10'000'000UL}) {
                Bytes plain;
                EXPECT_EQ(open(key, pieces, step, plain), Rc()) << size << " " << step;
                EXPECT_EQ(plain, data) << size << " " << step;
            }
        }
}

TEST_F(Sealing, keepsAHoleAsItsSize) {
    const SealedKey key = keyOf({});
    std::vector<Bytes> pieces(2);
    ASSERT_EQ(sealHole(key, 0, Piece::more, 3'000'000, pieces[0]), Rc());
    ASSERT_EQ(sealPiece(key, 1, Piece::last, Bytes{7}, pieces[1]), Rc());
    // A head, eight bytes of count and the proof, instead of three million bytes.
    EXPECT_LT(pieces[0].size(), 50U);
    Bytes expected(3'000'000), plain;
    expected.push_back(7);
    EXPECT_EQ(open(key, pieces, 10, plain), Rc());
    EXPECT_EQ(plain, expected);
    // One bit of the head. The head is readable but proven with the data, so it can't be changed
    // unnoticed.
    pieces[0][0] ^= 0x20;
    EXPECT_EQ(open(key, pieces, 10, plain), rc::sealBroken);
}

TEST_F(Sealing, findsWhateverWasChanged) {
    const SealedKey key = keyOf({});
    const Bytes data = someData(400'000, true);
    const std::vector<Bytes> whole = seal(key, data);
    // Holds while packedBlock is at least 100,000 and less than 133,334 bytes; the cases below
    // reach for pieces 0 to 2 and the last by their place.
    ASSERT_EQ(whole.size(), 4U);
    // Different checks find these. A missing end shows in finish, a piece out of its order gets
    // the wrong nonce, what follows the last piece is refused by ended_, and a changed bit fails
    // the proof or the bound on the size.
    const struct {
        const char* name;
        std::function<void(std::vector<Bytes>&)> change;
    } cases[] = {
        {"the last piece is missing", [](auto& pieces) { pieces.pop_back(); }},
        {"all are", [](auto& pieces) { pieces.clear(); }},
        {"one is", [](auto& pieces) { pieces.erase(pieces.begin() + 1); }},
        {"two have changed places", [](auto& pieces) { std::swap(pieces[0], pieces[1]); }},
        {"one comes again", [](auto& pieces) { pieces.push_back(pieces.back()); }},
        {"the end is cut off", [](auto& pieces) { pieces.back().resize(pieces.back().size() - 1); }},
        {"something follows", [](auto& pieces) { pieces.push_back({0}); }},
        {"a bit of the data", [](auto& pieces) { pieces[2][1000] ^= 1; }},
        {"a bit of the proof", [](auto& pieces) { pieces[2].back() ^= 1; }},
        {"a piece claims to be the last",
         [](auto& pieces) {
             // Two pieces are left, and the second gets the flag of the last. It was sealed
             // without it, so both its nonce and its proven head differ now.
             pieces.resize(2);
             pieces[1][0] |= 0x80;
         }},
        {"a piece claims to be huge", [](auto& pieces) { pieces[1][0] |= 0x3F; }},
        {"a piece claims to be packed", [](auto& pieces) { pieces[1][0] ^= 0x40; }},
    };
    for (const auto& c : cases) {
        // A fresh copy for each case, so that the changes don't add up.
        std::vector<Bytes> pieces = whole;
        c.change(pieces);
        Bytes plain;
        EXPECT_EQ(open(key, pieces, 5000, plain), rc::sealBroken) << c.name;
        // What came out before the failure must be a beginning of the true data, and may be empty:
        // a broken object may end early but must not yield a wrong byte.
        EXPECT_TRUE(std::equal(plain.begin(), plain.end(), data.begin())) << c.name;
    }
}

// Each object has a key of its own: another header is another one.
TEST_F(Sealing, theHeaderBelongsToWhatIsSealed) {
    const SealHeader header{.names = {1, 2}};
    const std::vector<Bytes> pieces = seal(keyOf(header), someData(100, true));
    Bytes plain;
    EXPECT_EQ(open(keyOf(header), pieces, 100, plain), Rc());
    // The pieces are the same as above and only the key differs. A wrong key can't be told from
    // changed data, so the answer is the same.
    EXPECT_EQ(open(keyOf({.names = {1, 3}}), pieces, 100, plain), rc::sealBroken);
    EXPECT_EQ(open(keyOf({.number = {1}, .names = {1, 2}}), pieces, 100, plain), rc::sealBroken);
}

// Fields that are written come back, and one that was not set reads as 0. The costs in a header
// decide how much work scrypt does before anything can be proven, so read has to refuse those out
// of range.
TEST_F(Sealing, readsOnlyHeadersThatItCanAfford) {
    std::array<std::uint8_t, SealHeader::size> bytes;
    SealHeader{.keyCheck = 7, .names = {8, 9}}.write(bytes);
    auto read = SealHeader::read(bytes);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->keyCheck, 7U);
    EXPECT_EQ(read->names.mark, 9U);
    EXPECT_EQ(read->salt, SealSalt());
    EXPECT_EQ(read->names.node, 0U);
    SealHeader{.names = {8, 9, 10}}.write(bytes);
    read = SealHeader::read(bytes);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->names.node, 10U);
    // A header has 58 bytes; this is one too few.
    EXPECT_FALSE(SealHeader::read(ByteView(bytes).first(57)));
    // One cost at a time is too low or too high, except in the third, where all are at 255. logN
    // 20 with blocks of 8 would ask for 1 GiB.
    for (const SealCosts& costs : {SealCosts{0, 8, 1}, SealCosts{20, 8, 1}, SealCosts{255, 255, 255},
                                   SealCosts{15, 0, 1}, SealCosts{15, 8, 200}, SealCosts{15, 8, 0}}) {
        SealHeader{.salt = {costs}}.write(bytes);
        EXPECT_FALSE(SealHeader::read(bytes)) << int{costs.logN} << " " << int{costs.lanes};
    }
}

// One letter of the text or one byte of the salt makes another key. The first comes out equal to
// key_, which was made without SealingKeys, so keeping keys changes nothing about them.
TEST_F(Sealing, keysDependOnTextAndSalt) {
    SealingKeys keys;
    SealingKey same, otherText, otherSalt;
    EXPECT_EQ(keys.find(Secret("key"), {cheap}, same), Rc());
    EXPECT_EQ(keys.find(Secret("kez"), {cheap}, otherText), Rc());
    EXPECT_EQ(keys.find(Secret("key"), {cheap, {1}}, otherSalt), Rc());
    EXPECT_EQ(same.check(), key_.check());
    EXPECT_NE(otherText.check(), key_.check());
    EXPECT_NE(otherSalt.check(), key_.check());
}

TEST(StrangeSalts, areTriedAThousandTimes) {
    StrangeSalts strange;
    // The number is spread over two bytes, as one could tell only 256 salts apart: 300 becomes 44
    // and 1.
    const auto salt = [](std::size_t number) {
        return SealSalt{cheap, {static_cast<std::uint8_t>(number), static_cast<std::uint8_t>(number >> 8)}};
    };
    for (std::size_t i = 0; i < StrangeSalts::most; ++i) {
        EXPECT_TRUE(strange.isWorthATry(salt(i))) << i;
        strange.add(salt(i));
        // The first salt comes again every time. If repeats counted, the room would be used up
        // about halfway and the check above would fail.
        strange.add(salt(0));
    }
    // Full: a salt not seen before is refused, while one that is known may still be tried.
    EXPECT_FALSE(strange.isWorthATry(salt(StrangeSalts::most)));
    EXPECT_TRUE(strange.isWorthATry(salt(5)));  // somebody may type its key
}

// An object is sealed under one name and asked for under another. The three answers are for a name
// bound as it is written, one bound in any case of its letters, and one bound without its file
// space.
TEST_F(Sealing, knowsAnObjectByItsNames) {
    const ObjectPlaceNames names{u"\\\\desk\\c$", u"\\home\\anna", u"\\Letter"};
    // The computer's name in the file space does not count, but the drive does. Both parts of the
    // path count as one, wherever they are cut. In a group the file space is the group's, so its
    // members are found only by the name without one.
    const struct {
        const char* name;
        ObjectPlaceNames names;
        bool exactly, inAnyCase, inAnyFileSpace;
    } cases[] = {
        {"itself", names, true, true, true},
        {"the computer has a new name", {u"\\\\new\\c$", names.hl, names.ll}, true, true, true},
        {"another drive", {u"\\\\desk\\d$", names.hl, names.ll}, false, false, true},
        {"another folder", {names.fs, u"\\home\\eve", names.ll}, false, false, false},
        {"another name", {names.fs, names.hl, u"\\Letters"}, false, false, false},
        {"another case", {names.fs, names.hl, u"\\letter"}, false, true, false},
        {"cut elsewhere", {names.fs, u"\\home", u"\\anna\\Letter"}, true, true, true},
        {"a member", {u"Shop", u"\\\\DESK\\C$|\\home\\anna", names.ll}, false, false, true},
        {"... of a plain group", {u"Shop", u"\\\\DESK\\C$\\home\\anna", names.ll}, false, false, true},
        {"another member", {u"Shop", u"\\\\DESK\\C$|\\home\\eve", names.ll}, false, false, false},
    };
    // An empty file space leaves just the path to compare, which must then also be found behind
    // the member's name in a group.
    const ObjectPlaceNames anywhere{{}, names.hl, names.ll};
    for (const auto& c : cases) {
        EXPECT_EQ(isSealedAs({sealedNameOf(names, NameBound::whole), 0}, c.names), c.exactly) << c.name;
        EXPECT_EQ(isSealedAs({sealedNameOf(names, NameBound::anyCase), 0}, c.names), c.inAnyCase) << c.name;
        EXPECT_EQ(isSealedAs({sealedNameOf(anywhere, NameBound::whole), 0}, c.names), c.inAnyFileSpace)
            << c.name;
        // A header that holds no name rules out nothing.
        EXPECT_TRUE(isSealedAs({}, c.names)) << c.name;
    }
}

TEST_F(Sealing, tellsTheFilesOfTwoComputersApart) {
    const ObjectPlaceNames place{u"\\\\desk\\c$", u"\\etc", u"\\hosts"};
    // Both computers would have this same name for the file, as the one in the file space is not
    // bound. So the node alone can tell them apart, and only where both sides have one.
    const std::uint64_t name = sealedNameOf(place, NameBound::whole);
    const auto isIn = [&](std::uint32_t sealed, std::u16string_view node) {
        return isSealedAs({name, 0, sealed}, {place.fs, place.hl, place.ll, node});
    };
    EXPECT_TRUE(isIn(sealedNodeOf(u"Desk"), u"DESK"));
    EXPECT_FALSE(isIn(sealedNodeOf(u"DESK"), u"LAPTOP"));
    EXPECT_TRUE(isIn(sealedNodeOf(u"DESK"), u"")) << "a backup set of another computer";
    EXPECT_TRUE(isIn(0, u"LAPTOP")) << "from before nodes were sealed";
    // The mark for a note sits in the same value as the node and must not disturb the comparison;
    // hadNote reads it back.
    EXPECT_TRUE(isIn(sealedNodeOf(u"DESK", true), u"DESK")) << "it had a note";
    EXPECT_TRUE(hadNote({0, 0, sealedNodeOf(u"DESK", true)}));
    EXPECT_FALSE(hadNote({0, 0, sealedNodeOf(u"DESK")}));
}

// Nothing that can be packed.
std::u16string randomLetters(std::size_t count) {
    // The value wraps at 2^32, which is defined for unsigned numbers. Letters come from its top
    // eight bits, since the low ones of such a sequence repeat soon: 1 gives 'a', the next value
    // 1015568748 gives 60, and 60 % 26 = 8 is 'i'.
    std::u16string text;
    for (std::uint32_t value = 1; text.size() < count; value = value * 1664525 + 1013904223)
        text += static_cast<char16_t>(u'a' + (value >> 24) % 26);
    return text;
}

TEST(SealedNote, isOpenedByItsKeyAlone) {
    // The note is sealed under the second key, so finding it takes more than trying the first.
    const std::vector<Secret> own{Secret("another"), Secret("plum tree")}, others{Secret("another")};
    // Hides the costs of the same name above: here it is a whole salt.
    const SealSalt cheap{costsOfRandomText, {}};
    std::vector<std::uint8_t> info(fsInfoSize, 7);
    EXPECT_FALSE(hasNote(info));
    const SealedNote note{.number = 5, .runs = 3, .lines = u"-\\...\\*.txt\n+C:\\home\\...\\*\n", .state = 6};
    const NotePlace place{u"DESK", u"\\\\desk\\c$"};
    ASSERT_EQ(sealNote(note, place, own.back(), cheap, info), Rc());
    EXPECT_EQ(info.front(), 7) << "the record itself stays";
    const auto opened = openNote(info, place, amongKeys(own));
    ASSERT_TRUE(opened);
    EXPECT_EQ(opened->runs, 3u);
    EXPECT_EQ(opened->state, 6u);
    EXPECT_FALSE(openNote(info, place, amongKeys(others)));
    // The key is right in these two, but the note belongs to another computer or another file
    // space.
    EXPECT_FALSE(openNote(info, {u"LAPTOP", place.fileSpace}, amongKeys(own)));
    EXPECT_FALSE(openNote(info, {place.node, u"\\\\desk\\d$"}, amongKeys(own)));
    EXPECT_TRUE(openNote(info, {u"", place.fileSpace}, amongKeys(own))) << "a backup set";
    // The first line that fits decides: a.txt meets the minus line before the plus line, .bashrc
    // meets only the plus line, and what lies in srv meets none and counts as not enciphered.
    const EncipheredNames names(opened->lines);
    EXPECT_TRUE(names.has(u"C:\\home\\a\\.bashrc"));
    EXPECT_FALSE(names.has(u"C:\\home\\a.txt"));
    EXPECT_FALSE(names.has(u"C:\\srv\\a"));
    // The brackets would be a set of letters in a pattern. As part of a volume's name they must
    // stand for themselves, which is why sda is not found below.
    const std::u16string first = linesOfImages(note.lines, u"C:\\dev\\sd[a]"),
                         both = linesOfImages(note.lines + first, u"C:\\dev\\sd");
    EXPECT_EQ(linesOfImages(both, u"C:\\dev\\sd"), both) << "each has one line";
    EXPECT_EQ(linesOfImages(both, {}), both);
    // The minus line in front excludes every file, yet the images are found: their lines count for
    // images alone, and no pattern before them takes them out.
    const EncipheredNames images(u"-\\...\\*\n" + both);
    for (const char16_t* volume : {u"C:\\dev\\sd[a]", u"C:\\dev\\sd"}) {
        EXPECT_TRUE(images.has(volume, true)) << toUtf8(volume);
        EXPECT_FALSE(images.has(volume)) << "a file that is called like it: " << toUtf8(volume);
    }
    EXPECT_FALSE(images.has(u"C:\\dev\\sda", true));
    // Flips one bit in every fifth byte behind the record, each time in a fresh copy. Wherever it
    // falls, in the head or in the piece, the note must not open.
    for (std::size_t at = fsInfoSize; at < info.size(); at += 5) {
        std::vector<std::uint8_t> changed = info;
        changed[at] ^= 1;
        EXPECT_FALSE(openNote(changed, place, amongKeys(own))) << at;
    }
    SealedNote many = note;
    // The long line can't be packed and finds no room. The short one behind it must go as well:
    // with a line left out between them, the first that fits could be another one than before.
    many.lines += u'+' + randomLetters(400) + u"\n+*\n";
    ASSERT_EQ(sealNote(many, place, own.back(), cheap, info), Rc());
    const auto cut = openNote(info, place, amongKeys(own));
    ASSERT_TRUE(cut);
    EXPECT_EQ(cut->lines, note.lines) << "those that have room";
    // Three runs with a state make 3 * 2 + 1 = 7. Taking the state out needs a fourth run, for 8;
    // putting 7 in gives 9 with the same runs; and going from 7 to 8 must raise the runs again to
    // get beyond 9.
    std::uint64_t before = opened->progress();
    for (const std::uint64_t state : {0u, 7u, 8u}) {
        ASSERT_EQ(sealState(state, place, amongKeys(own), info), Rc());
        const auto later = openNote(info, place, amongKeys(own));
        ASSERT_TRUE(later);
        EXPECT_EQ(later->state, state);
        EXPECT_EQ(later->lines, note.lines);
        EXPECT_GT(later->progress(), before) << "no earlier note can take its place";
        before = later->progress();
    }
}

TEST(KeyText, isTheSameFromEveryTerminal) {
    // The letter as one character, in two bytes of UTF-8. The next form has a plain u with the
    // dots as a character of their own, and the third a single byte that is not valid UTF-8.
    const Secret letter("gr\xC3\xBCn");
    EXPECT_EQ(composedKey(Secret("gru\xCC\x88n")), letter) << "dots upon a letter";
    EXPECT_EQ(composedKey(Secret("gr\xFCn")), letter) << "Latin-1";
    EXPECT_EQ(composedKey(letter), letter);
    // Letters are counted, not bytes, of which there are five.
    EXPECT_EQ(lettersOf(letter), 4u);
}

}  // namespace
}  // namespace zar
