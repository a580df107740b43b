/*
 * Tests the tree through its public calls on an UnsafeDisk, whose file bytes and read count can be
 * inspected. Keys and records are computed from numbers, and the random sequence has a fixed seed,
 * so a failure can be repeated. The tests compare the bytes of an empty file, follow a std::map
 * through many changes and reopenings, delete entries during a walk, and limit the reads of a
 * look-up in a large tree.
 */
#include "localdb/btree.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "base/codes.h"
#include "base/text/format.h"
#include "localdb/test_disk.h"

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;
using Reference = std::map<std::u16string, Bytes>;

constexpr std::uint16_t dataSize = 40;
const std::u16string_view name = u"db";

// Fills the record with the low byte and then writes the value over the first four bytes, lowest
// first: 0x0102 gives 02 01 00 00 02 02 and so on. The size must be at least 4.
Bytes recordOf(unsigned value, std::size_t size = dataSize) {
    Bytes record(size, static_cast<std::uint8_t>(value));
    for (int i = 0; i < 4; ++i) record[i] = static_cast<std::uint8_t>(value >> (8 * i));
    return record;
}

// Keys of different lengths that begin alike, some with characters beyond 0xFFFF.
std::u16string keyOf(unsigned value) {
    // By code units the surrogate 0xD83D sorts before 0xFF41, though its character has the higher
    // code point, so these prefixes show which order the tree uses.
    std::u16string key = value % 7 == 0   ? u"C:\\home\\\xD83D\xDE00"
                         : value % 5 == 0 ? u"C:\\home\\\xFF41"
                                          : u"C:\\home\\";
    // Appends the digits to base 26, lowest first: 27 becomes "bb". The last letter is the highest
    // digit and so never 'a', which keeps the keys of different values apart.
    for (; value > 0; value /= 26) key += static_cast<char16_t>(u'a' + value % 26);
    return key;
}

Reference contentOf(bTree& tree) {
    Reference content;
    std::u16string last;
    EXPECT_TRUE(tree.WalkTree([&](std::u16string_view key, ByteView record) {
                        // Keys must rise strictly, which also rules out duplicates. As last begins
                        // empty, an empty key would fail as well.
                        EXPECT_LT(last, key);
                        last = key;
                        content.emplace(key, Bytes(record.begin(), record.end()));
                        return Rc{};
                    })
                    .ok());
    return content;
}

// Reads a little-endian number from its highest byte down: 02 03 gives 0x0302.
std::uint64_t number(ByteView bytes, std::size_t at, std::size_t width) {
    std::uint64_t value = 0;
    while (width-- > 0) value = value << 8 | bytes[at + width];
    return value;
}

TEST(BTree, aNewFileHasTheDocumentedLayout) {
    UnsafeDisk disk;
    bTree tree(disk, dataSize, Keeping::cache);
    ASSERT_TRUE(tree.openBtDb(name, false).ok());
    ASSERT_TRUE(tree.closeBtDb().ok());
    const Bytes& file = disk.files.at(std::u16string(name))->bytes;
    // The only slot begins at 4136 and is 72 bytes long, which makes 4208.
    ASSERT_EQ(file.size(), 4208u);
    struct {
        const char* field;
        std::size_t offset, width;
        std::uint64_t value;
    } const fields[] = {
        {"dbMagic", 0, 2, 0xABCD},
        {"version", 2, 2, 0x0302},
        {"dbState", 4, 4, 0},
        {"rootOffset", 8, 4, 1},
        {"indexArraySize", 12, 4, 500},
        {"currentIXCount", 16, 4, 2},
        {"lastIndex", 20, 4, 1},
        {"lastNDRec", 24, 8, 4136},
        {"dbKeyLen", 32, 2, 0},
        {"dbDataLen", 34, 2, 40},
        {"ucr", 36, 8, 0},
        {"slot magic", 4136, 4, 0xABCD},
        {"nodeSize", 4140, 4, 72},
        {"slotLength", 4144, 8, 72},
        {"slot state", 4152, 4, 0},
        {"subscript", 4156, 4, 1},
        {"count", 4160, 2, 0},
    };
    for (const auto& f : fields) EXPECT_EQ(number(file, f.offset, f.width), f.value) << f.field;
}

TEST(BTree, agreesWithAMapAfterEveryReopening) {
    for (const Keeping keeping : {Keeping::cache, Keeping::repository}) {
        UnsafeDisk disk;
        Reference expected;
        bTree tree(disk, dataSize, keeping);
        tree.file().nodes().setLimit(100'000);  // much less than the content
        std::mt19937 random(7);
        for (int round = 0; round < 12; ++round) {
            ASSERT_TRUE(tree.openBtDb(name, false).ok()) << round;
            // Compared before anything changes in this round, so it checks what the last closing
            // left in the file.
            ASSERT_EQ(contentOf(tree), expected) << round;
            // Grows, then shrinks until nothing is left.
            const unsigned deletions = round < 6 ? 3 : 8;
            for (int i = 0; i < 6000; ++i) {
                // With 6000 steps over 9000 possible keys, insertions also meet keys that are
                // there and deletions keys that are not.
                const std::u16string key = keyOf(random() % 9000);
                // About 30 percent of the steps delete in the first six rounds and 80 percent in
                // the last six.
                if (random() % 10 < deletions) {
                    ASSERT_EQ(tree.Delete(key), expected.erase(key) > 0 ? Rc{} : rc::notFound);
                } else {
                    const Bytes record = recordOf(random());
                    ASSERT_TRUE(tree.Insert(key, record).ok());
                    expected[key] = record;
                }
                const std::u16string other = keyOf(random() % 9000);
                Bytes found(dataSize);
                const auto at = expected.find(other);
                ASSERT_EQ(tree.Search(other, found), at == expected.end() ? rc::notFound : Rc{});
                if (at != expected.end()) {
                    ASSERT_EQ(found, at->second);
                }
            }
            // Taking away the smallest key again and again empties the tree from one side, down to
            // the last entry of the root.
            if (round == 11)
                while (!expected.empty()) {
                    ASSERT_TRUE(tree.Delete(expected.begin()->first).ok());
                    expected.erase(expected.begin());
                }
            ASSERT_TRUE(tree.closeBtDb().ok());
        }
        // The same size as a new file that never held an entry, so the space of deleted nodes was
        // given back.
        EXPECT_EQ(disk.files.at(std::u16string(name))->bytes.size(), 4208u);
        EXPECT_EQ(disk.files.size(), 1u);  // nothing is left beside it
    }
}

TEST(BTree, walksFromAKeyOnAndTheCallbackMayChangeTheTree) {
    UnsafeDisk disk;
    bTree tree(disk, dataSize, Keeping::cache);
    ASSERT_TRUE(tree.openBtDb(name, false).ok());
    for (unsigned i = 0; i < 1000; ++i) ASSERT_TRUE(tree.Insert(formatText(u"k%04u", i), recordOf(i)).ok());

    // Each entry deletes itself and every other one its neighbour.
    std::vector<std::u16string> seen;
    // The start key is not in the tree; it sorts behind k0500 and before k0501. Entry 501 is
    // divisible by 3 and deletes 502 too, so 503 comes next.
    ASSERT_TRUE(tree.WalkSubTree(u"k0500x", [&](std::u16string_view key, ByteView) {
        seen.emplace_back(key);
        const unsigned i = static_cast<unsigned>(std::stoi(std::string(key.begin() + 1, key.end())));
        EXPECT_TRUE(tree.Delete(key).ok());
        if (i % 3 == 0) {
            EXPECT_EQ(tree.Delete(formatText(u"k%04u", i + 1)).ok(), i < 999);
        }
        return i == 990 ? rc::finished : Rc{};
    }) == rc::finished);
    EXPECT_EQ(seen.front(), u"k0501");
    EXPECT_EQ(seen[1], u"k0503");
    EXPECT_EQ(seen.back(), u"k0990");
    // The 501 entries up to k0500 lie before the start. Entry 990 deletes itself and 991 and ends
    // the walk, so the 8 entries from k0992 to k0999 remain.
    EXPECT_EQ(contentOf(tree).size(), 501u + 8u);
}

TEST(BTree, aLookUpAmongManyReadsAHandfulOfNodes) {
    UnsafeDisk disk;
    bTree tree(disk, dataSize, Keeping::cache);
    ASSERT_TRUE(tree.openBtDb(name, false).ok());
    for (unsigned i = 0; i < 200'000; ++i)
        ASSERT_TRUE(tree.Insert(formatText(u"%08u", i * 7919u % 200'000u), recordOf(i)).ok());
    ASSERT_TRUE(tree.closeBtDb().ok());

    // Opening included: the list of slots spares visiting them.
    disk.reads = 0;
    ASSERT_TRUE(tree.openBtDb(name, false).ok());
    unsigned visited = 0;
    ASSERT_EQ(tree.WalkSubTree(u"00150000",
                               [&](std::u16string_view key, ByteView) {
                                   EXPECT_EQ(key, formatText(u"%08u", 150'000 + visited));
                                   return ++visited == 20 ? rc::finished : Rc{};
                               }),
              rc::finished);
    // Covers opening, the way down to the start key and twenty entries in key order, which lie in
    // a few neighbouring nodes.
    EXPECT_LT(disk.reads, 30);
    ASSERT_TRUE(tree.closeBtDb().ok());
}

}  // namespace
}  // namespace zar
