// What the server packs comes back as it was sent, whole and in parts, however the store was treated
// meanwhile.
#include "storage/containers/block_packing.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <random>

#include "base/crc32.h"
#include "base/text/format.h"
#include "platform/text/text_bytes.h"
#include "reduction/common_words.h"
#include "storage/catalogue/sqlite.h"
#include "storage/containers/store_repair.h"
#include "storage/storage_server.h"
#include "storage/test_store.h"
#include "wire/all_verbs.h"

namespace zar {
namespace {

// The same seed gives the same text each time. The lines differ only in their numbers and so pack
// well; the last one is cut off to get the exact size.
std::string text(std::size_t size, unsigned seed) {
    std::mt19937 random(seed);
    std::string made(11, '\0');  // as in front of data that is as it was
    while (made.size() < size) made += "line " + std::to_string(random() % 100'000) + " of a file\n";
    made.resize(size);
    return made;
}

// Random bytes, which do not get smaller by packing, behind the same 11 zero bytes as in text().
// Below a size of 12 nothing but zeros is left.
std::string noise(std::size_t size, unsigned seed) {
    std::mt19937 random(seed);
    std::string made(size, '\0');
    for (std::size_t i = 11; i < size; ++i) made[i] = static_cast<char>(random());
    return made;
}

// Stores have them.
TEST(BlockPacking, blocksOfAllFormsAreReadForEver) {
    constexpr std::string_view plain = R"(#include <string>

namespace letters {

class Letter {
public:
    explicit Letter(const std::string& text) : text_(text) {}
    const std::string& text() const { return text_; }

private:
    std::string text_;
};

}  // namespace letters
)";
    // These are kept as bytes and not packed anew by the test: it has to fail when expandBlock no
    // longer reads what was once written, even if packing and expanding still fit each other.
    const std::vector<std::uint8_t> withoutWords{
        0x28, 0xb5, 0x2f, 0xfd, 0x24, 0xf0, 0x6d, 0x04, 0x00, 0x12, 0xc8, 0x19, 0x1c, 0x80, 0xb5, 0xcd,
        0x01, 0xbc, 0x49, 0x6c, 0x62, 0xc5, 0xc6, 0xbe, 0xe4, 0x2f, 0xd9, 0xb2, 0x86, 0x3a, 0xbc, 0xd7,
        0x57, 0x82, 0xf5, 0xb6, 0x8c, 0xc3, 0xee, 0x06, 0x0c, 0xfe, 0x71, 0xfc, 0xcd, 0x46, 0x9a, 0x71,
        0x4f, 0x40, 0x2e, 0x65, 0xb7, 0x23, 0x69, 0x29, 0x8b, 0xeb, 0xcc, 0x28, 0x1a, 0x2b, 0x0c, 0xe6,
        0xc6, 0x2e, 0xb8, 0x17, 0x18, 0x93, 0xac, 0x7e, 0x35, 0x01, 0x5c, 0xb1, 0x79, 0x89, 0xd4, 0x82,
        0xff, 0x6f, 0x73, 0x89, 0x0e, 0x8a, 0x32, 0x7b, 0xe1, 0xaa, 0x07, 0x9d, 0xcd, 0xae, 0x0b, 0x77,
        0x11, 0x1d, 0xef, 0x28, 0xc5, 0xc4, 0x49, 0x36, 0x01, 0x91, 0x72, 0xad, 0x0e, 0x8e, 0x89, 0x82,
        0x2e, 0x65, 0x20, 0x0d, 0x00, 0x4e, 0x33, 0xdd, 0x28, 0x17, 0x5d, 0x23, 0x08, 0x18, 0x9c, 0xbe,
        0x1a, 0xbc, 0x67, 0x86, 0x51, 0x6b, 0x08, 0x82, 0xc0, 0x31, 0x07, 0xaf, 0xee, 0xb9, 0xc2, 0x48,
        0x83, 0xca, 0x76, 0x6a, 0x67, 0x19, 0x23, 0x81, 0x07, 0x08},
        withWords{0x28, 0xb5, 0x2f, 0xfd, 0x25, 0x64, 0xf0, 0xcd, 0x02, 0x00, 0xd0, 0x3e, 0x6c, 0x65, 0x4c,
                  0x20, 0x7b, 0x0a, 0x26, 0x20, 0x29, 0x20, 0x3a, 0x5f, 0x28, 0x7b, 0x7d, 0x20, 0x7d, 0x6c,
                  0x65, 0x74, 0x74, 0x65, 0x72, 0x73, 0x0a, 0x1a, 0xfc, 0x4e, 0x75, 0x96, 0xfc, 0x98, 0xd5,
                  0xe9, 0x77, 0xe9, 0xce, 0xab, 0x47, 0xf6, 0xa3, 0xcb, 0xff, 0x83, 0x46, 0x79, 0x11, 0x31,
                  0xbb, 0x01, 0x1b, 0x2c, 0xc0, 0x4c, 0x27, 0x97, 0x5c, 0x21, 0xa7, 0x0e, 0xb2, 0x01, 0x99,
                  0x62, 0x49, 0xbf, 0x52, 0x96, 0x10, 0x0e, 0x84, 0x44, 0x32, 0xc1, 0xff, 0x36, 0x3d, 0x8a,
                  0xf3, 0xb9, 0xf1, 0x58, 0x08, 0xbf, 0x6f, 0x9e, 0x01, 0x23, 0x81, 0x07, 0x08};
    for (const auto& packed : {withoutWords, withWords}) {
        std::vector<std::uint8_t> room(plain.size());
        EXPECT_TRUE(expandBlock(packed, room)) << packed.size();
        EXPECT_TRUE(std::ranges::equal(room, plain)) << packed.size();
    }
    // A block that was packed with the common words needs the very same words to expand. The
    // checksum notices a change to them that the block above might not touch.
    EXPECT_EQ(crc32c(commonWords(), 0), 0x67727A30U);
}

TEST(BlockPacking, expandsToThatBlockOnly) {
    std::vector<std::uint8_t> packed;
    for (const std::size_t size : {100, 5000, 131'072}) {
        const std::string plain = text(size, 1);
        packed.clear();
        ASSERT_GT(packBlock(bytesOf(plain), packed), 0u) << size;
        EXPECT_LT(packed.size(), size);
        std::vector<std::uint8_t> room(size);
        EXPECT_TRUE(expandBlock(packed, room));
        EXPECT_TRUE(std::ranges::equal(room, bytesOf(plain)));
        // The room has to be exactly as large as the block was, neither a byte less nor one more,
        // so whoever expands must know the size beforehand.
        room.resize(size - 1);
        EXPECT_FALSE(expandBlock(packed, room));
        room.resize(size + 1);
        EXPECT_FALSE(expandBlock(packed, room));
        room.resize(size);
        // One flipped bit in the middle has to be noticed, not expanded to something else.
        packed[packed.size() / 2] ^= 1;
        EXPECT_FALSE(expandBlock(packed, room));
    }
    packed.clear();
    // The zeros in front are cut off, as they could be packed. So 0 and 1 both give an empty
    // block, and 20 gives 9 random bytes.
    for (const std::size_t size : {0, 1, 20, 5000, 131'072})
        EXPECT_EQ(packBlock(bytesOf(noise(size, 1).substr(std::min<std::size_t>(size, 11))), packed), 0u);
    EXPECT_TRUE(packed.empty());
}

TEST(BlockPacking, refusesTablesThatAreNone) {
    // Three blocks that take 3030 bytes together, with a table of three times 4 bytes behind them:
    // the stream takes 3042. Expanded, the third has the 100 bytes that go beyond two full blocks.
    const std::vector<std::uint32_t> sizes = {1000, 2000, 30};
    const std::vector<std::uint8_t> table = BlockPlaces::tableOf(sizes);
    const std::uint64_t plain = 2 * packedBlock + 100;
    BlockPlaces places;
    ASSERT_TRUE(places.read(table, 3030 + table.size(), plain));
    EXPECT_EQ(places.start(2), 3000u);
    EXPECT_EQ(places.plainSize(2), 100u);
    // One thing is wrong each time: a byte too few for the sizes, a fourth block that would need a
    // table of 16 bytes, a table cut to 8 bytes, and a lone block that takes more than
    // packedBlock.
    EXPECT_FALSE(places.read(table, 3029 + table.size(), plain));
    EXPECT_FALSE(places.read(table, 3030 + table.size(), plain + packedBlock));
    EXPECT_FALSE(places.read(ByteView(table).first(8), 3038, plain));
    EXPECT_FALSE(places.read({}, packedBlock + 1, 100));
}

class PackedStore : public testing::Test {
protected:
    // Members are destroyed from the last to the first, so the server is gone before the process
    // it was made in.
    TestProcess process;
    // A pointer, so that a test can stop the server and start another on the same store.
    std::unique_ptr<TestStorageServer> server = std::make_unique<TestStorageServer>();
    std::map<std::u16string, std::string> contents;
    std::uint32_t fs = 0;

    // Each kind of stream, as an object's own and as chunks.
    void store() {
        StorageTestClient client;
        ASSERT_EQ(client.open(server->commInfo()), Rc());
        fs = client.addFileSpace(u"fs");
        const std::vector<std::string> kinds = {text(2000, 1),
                                                text(50'000, 2),
                                                text(packedBlock, 3),
                                                text(packedBlock + 1, 4),
                                                text(900'000, 5),
                                                noise(300'000, 6),
                                                noise(200'000, 7) + text(200'000, 8) + noise(150'000, 9),
                                                std::string(500'000, '\0')};
        const std::string head(11, '\0');
        ASSERT_EQ(client.begin(), Rc());
        for (std::size_t i = 0; i < kinds.size(); ++i) {
            const std::u16string own = formatText(u"own%d", i), chunks = formatText(u"chunks%d", i);
            // The first 1500 bytes come with the insert and the rest in parts of at most 70'000:
            // 900'000 bytes become 1500, 12 times 70'000 and 58'500.
            ASSERT_EQ(client.insert(fs, u"\\", own, kinds[i].substr(0, 1500)), Rc());
            for (std::size_t at = 1500; at < kinds[i].size(); at += 70'000)
                ASSERT_EQ(client.data(std::string_view(kinds[i]).substr(at, 70'000)), Rc());
            ASSERT_EQ(client.insert(fs, u"\\", chunks, head), Rc());
            // With a word in front, the chunk is not the same run of bytes as the object inserted
            // just before.
            const std::string other = "chunk" + kinds[i];
            ASSERT_EQ(client.chunk(chunkOf(other), other), Rc());
            contents[own] = kinds[i];
            contents[chunks] = head + other;
        }
        // More than a block in front of its first chunk.
        const std::string before = text(400'000, 10), chunk = text(10'000, 11);
        ASSERT_EQ(client.insert(fs, u"\\", u"late", before), Rc());
        ASSERT_EQ(client.chunk(chunkOf(chunk), chunk), Rc());
        contents[u"late"] = before + chunk;
        // Several blocks, and at their end a verb that is shorter than some headers.
        const std::string large = text(300'000, 12), tail = "tail";
        ASSERT_EQ(client.insert(fs, u"\\", u"small end", large), Rc());
        verb::Data last;
        last.data = bytesOf(tail);
        ASSERT_EQ(send(client.line, last), Rc());
        contents[u"small end"] = large + tail;
        ASSERT_EQ(client.end(), 0);
    }

    std::vector<std::u16string> damaged() {
        StoreCheck check;
        std::vector<std::u16string> names;
        // The check reports a name with the backslash of its directory in front. Without it the
        // names are the keys of contents.
        check.damaged = [&](const DamagedObject& object) { names.push_back(object.name.substr(1)); };
        EXPECT_EQ(server->server().check(check), Rc());
        return names;
    }
    // All come, but for this one.
    void expectAll(const std::u16string& lost = {}) {
        StorageTestClient client;
        ASSERT_EQ(client.open(server->commInfo()), Rc());
        const std::vector<FoundObject> found = client.find(fs, u"\\", u"*");
        ASSERT_EQ(found.size(), contents.size());
        std::vector<std::uint64_t> ids;
        for (const FoundObject& object : found) ids.push_back(object.id);
        const std::vector<std::string> back = client.retrieve(ids);
        ASSERT_EQ(back.size(), found.size());
        for (std::size_t i = 0; i < found.size(); ++i) {
            // Only the lost object may end with a reason, and its content is not compared, since
            // part of it may have come before the damage was met.
            EXPECT_EQ(client.ends[i], found[i].ll == lost ? 236 : 0) << toUtf8(found[i].ll);
            EXPECT_TRUE(found[i].ll == lost || back[i] == contents[found[i].ll]) << toUtf8(found[i].ll);
        }
    }
    std::int64_t ask(const char* question) {
        SqlDatabase sql;
        Rc rc = sql.open(u"C:\\storage\\catalogue.db");
        return rc.ok() ? sql.value(rc, question).value_or(-1) : -2;
    }
    std::string container() {
        // Takes whichever file comes first, so it means something only while the store has a
        // single container.
        return std::filesystem::directory_iterator(process.machine.linuxPath("storage/data"))->path();
    }
};

TEST_F(PackedStore, comesBackWhole) {
    store();
    // Without packing this would be far more: the kinds other than the two of about a block come
    // to 2'302'000 bytes, and each is sent twice.
    EXPECT_LT(ask("SELECT sum(live) FROM containers"), 2'700'000);  // of which 1,3 MB is noise, twice
    EXPECT_GT(ask("SELECT count(*) FROM versions WHERE plain > length"), 5);
    EXPECT_TRUE(damaged().empty());
    expectAll();
}

TEST_F(PackedStore, isKnownFromItsContainersAlone) {
    store();
    const std::int64_t live = ask("SELECT sum(live) FROM containers"),
                       plain = ask("SELECT sum(plain) FROM versions");
    // The server has to let go of the files before they are removed. Both are, so that the repair
    // has nothing but the containers to go by.
    server.reset();
    for (const char* const file : {"catalogue.db", "catalogue.copy"})
        std::filesystem::remove(process.machine.linuxPath("storage/") + file);
    StoreRepair repair;
    ASSERT_EQ(StorageServer(TestStorageServer::directory).repair(repair), Rc());
    server = std::make_unique<TestStorageServer>();
    EXPECT_EQ(ask("SELECT sum(live) FROM containers"), live);
    EXPECT_EQ(ask("SELECT sum(plain) FROM versions"), plain);
    EXPECT_TRUE(damaged().empty());
    expectAll();
}

TEST_F(PackedStore, movesAsItLies) {
    store();
    StorageTestClient client;
    ASSERT_EQ(client.open(server->commInfo()), Rc());
    ASSERT_EQ(client.begin(), Rc());
    // 400 times 9000 bytes that do not pack, each with a seed of its own so that no two are alike.
    // Deleted again, they leave some 3.6 MB for reclaim() to win back.
    for (int i = 0; i < 400; ++i)
        ASSERT_EQ(client.insert(fs, u"\\gone\\", formatText(u"%d", i), noise(9000, 100 + i)), Rc());
    ASSERT_EQ(client.end(), 0);
    verb::ObjectDel del;
    for (const FoundObject& object : client.find(fs, u"\\gone\\", u"*")) {
        del.versId = object.id;
        ASSERT_EQ(client.change(del), 0);
    }
    const std::string before = container();
    // Taken after the deletions. If reclaim() packed anew or lost a stream on the way, the sum
    // could change.
    const std::int64_t live = ask("SELECT sum(live) FROM containers");
    for (int i = 0; i < 3; ++i) EXPECT_EQ(server->server().reclaim(), Rc());
    EXPECT_EQ(ask("SELECT sum(live) FROM containers"), live);
    EXPECT_TRUE(damaged().empty());
    expectAll();
}

TEST_F(PackedStore, aDamagedByteCostsItsObjectAndNoOther) {
    store();
    struct Place {
        std::u16string name;
        std::int64_t start, length;
    };
    std::vector<Place> places;
    {
        SqlDatabase sql;
        ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
        // Packed bytes lie in two places, the streams of versions and the pieces. Each comes with
        // the name of the object that damage there has to hit.
        SqlRows rows = sql.query(
            "SELECT shortName, start, length FROM versions WHERE plain > 0 UNION ALL "
            "SELECT v.shortName, p.start, p.taken FROM pieces p JOIN versions v ON v.id = p.id - 1 "
            "WHERE p.compressed = 2");
        while (rows.next()) {
            const ByteView name = rows.bytes(0);
            places.push_back({{name.begin(), name.end()}, rows.number(1), rows.number(2)});
        }
    }
    // Without places the loop below would pass without testing anything.
    ASSERT_GT(places.size(), 10u);
    std::fstream file(container(), std::ios::in | std::ios::out | std::ios::binary);
    const auto flip = [&](std::int64_t at) {
        // A file stream needs a seek between reading and writing, and the flush brings the byte to
        // the file before the server reads it. The same call twice restores the byte: 0x41 becomes
        // 0x45 and then 0x41 again.
        file.seekg(at);
        const char byte = static_cast<char>(file.get() ^ 4);
        file.seekp(at);
        file.put(byte).flush();
    };
    // The first, middle and last byte: of 100 bytes those at 0, 50 and 99. A stream of several
    // blocks ends with its table of sizes, so damage to that is tried as well.
    for (const Place& place : places)
        for (const std::int64_t at : {std::int64_t{0}, place.length / 2, place.length - 1}) {
            SCOPED_TRACE(toUtf8(place.name) + " at " + std::to_string(at));
            flip(place.start + at);
            EXPECT_EQ(damaged(), std::vector<std::u16string>{place.name});
            expectAll(place.name);
            // Put right before the next one, so that there is only one damaged byte at a time.
            flip(place.start + at);
        }
    EXPECT_TRUE(damaged().empty());
    expectAll();
}

// As a machine reads that runs from its backup.
TEST_F(PackedStore, isReadInPartsFromAnywhere) {
    store();
    StorageTestClient client;
    ASSERT_EQ(client.open(server->commInfo()), Rc());
    std::mt19937 random(1);
    for (const FoundObject& object : client.find(fs, u"\\", u"*")) {
        const std::string whole = contents[object.ll].substr(11);  // without the header
        std::vector<ObjectPart> parts;
        std::string expected;
        // The parts may overlap and come in any order, and each stops at the end of the object: of
        // 1989 bytes, a part from 1980 has at most 9.
        for (int i = 0; i < 30; ++i) {
            const std::size_t offset = random() % whole.size(),
                              length = std::min<std::size_t>(whole.size() - offset, 1 + random() % 9000);
            parts.push_back({offset, length});
            expected += whole.substr(offset, length);
        }
        verb::ObjectRtrvPartial question;
        question.versId = object.id;
        question.repository = Repository::backup;
        question.parts = parts;
        ASSERT_EQ(client.begin(), Rc());
        ASSERT_EQ(send(client.line, question), Rc());
        std::string back;
        // Data come as one of two verbs. read() fails for a verb of another type, so the kinds are
        // tried one after the other, and the data are joined in the order in which they come.
        EXPECT_EQ(client.answers([&](const ReceivedVerb& received) {
            verb::PartialObjDataEnh large;
            verb::PartialObjData small;
            verb::EndObjData end;
            if (received.read(large).ok())
                back.append(large.data.begin(), large.data.end());
            else if (received.read(small).ok())
                back.append(small.data.begin(), small.data.end());
            else if (received.read(end).ok()) {
                EXPECT_EQ(end.abortReasonCode, 0) << toUtf8(object.ll);
            }
        }),
                  0);
        EXPECT_TRUE(back == expected) << toUtf8(object.ll);
    }
}

}  // namespace
}  // namespace zar
