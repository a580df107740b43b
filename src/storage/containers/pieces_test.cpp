// Chunks that clients send once and refer to afterwards.
#include "storage/containers/pieces.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "session/test_server.h"
#include "storage/test_client.h"
#include "storage/test_server.h"
#include "wire/dedup_verbs.h"
#include "wire/object_info.h"

namespace zar {
namespace {

// Each test gets a server of its own and one client with a file space. The tests look at both
// ends: what clients read back, and the rows in the catalogue's file, which count() opens beside
// the running server. An object is a short "head", sent as plain data, followed by chunks.
class Pieces : public testing::Test {
protected:
    TestProcess process;
    TestStorageServer server;
    StorageTestClient client;
    std::uint32_t fs = 0;

    void SetUp() override {
        ASSERT_EQ(client.open(server.commInfo()), Rc());
        fs = client.addFileSpace(u"fs");
    }

    enum class Travels : bool { byName, whole };
    // byName sends the ChunkId alone, as a client does that believes the server has the chunk.
    Rc chunk(const ChunkId& name, std::string_view content, Travels how, bool compressed = false) {
        return client.chunk(name, how == Travels::whole ? std::optional(content) : std::nullopt, compressed);
    }
    // Objects of a head and these chunks.
    int store(std::u16string_view name, std::vector<std::string> chunks, Travels how = Travels::whole) {
        // One transaction for the whole object; its chunks are judged at the end, whose reason is
        // returned, 0 for success.
        EXPECT_EQ(client.begin(), Rc());
        EXPECT_EQ(client.insert(fs, u"\\", name, "head"), Rc());
        for (const std::string& content : chunks) EXPECT_EQ(chunk(chunkOf(content), content, how), Rc());
        return client.end();
    }
    bool isKnown(StorageTestClient& asker, std::string_view content, DigestType type = DigestType::sha256) {
        const ChunkId name = chunkOf(content, type);
        verb::DedupChunkQry question;
        if (type == DigestType::sha256) question.version = verb::withSha256;
        question.chunkLength = name.size;
        question.SHAvalue = name.digest;
        Received<verb::DedupChunkQryResp> answer;
        EXPECT_EQ(ask(asker.line, question, answer), Rc());
        return answer->found != 0;
    }
    std::string contentOf(std::u16string_view name) {
        const auto found = client.find(fs, u"\\", name);
        // Empty unless exactly one version is found, so a leftover version fails a comparison as a
        // missing one does.
        return found.size() == 1 ? client.retrieve({found[0].id}).at(0) : "";
    }
    std::int64_t count(const char* question) {
        SqlDatabase sql;
        Rc rc = sql.open(u"C:\\storage\\catalogue.db");
        // Neither value can pass for a count: -1 stands for no result, -2 for a catalogue that
        // can't be opened.
        return rc.ok() ? sql.value(rc, question).value_or(-1) : -2;
    }
    void remove(std::u16string_view name) {
        verb::ObjectDel del;
        del.versId = client.find(fs, u"\\", name).at(0).id;
        EXPECT_EQ(client.change(del), 0);
    }
};

// As rotated logs do; only one version of each is kept.
TEST_F(Pieces, stayWhenFilesExchangeTheirContentsInOneTransaction) {
    server.server().setSettings(
        settingsWith(process.machine, "CLASS STANDARD 1 0 0 0", server.server().settings()));
    StorageTestClient rotator;
    ASSERT_EQ(rotator.open(server.commInfo()), Rc());
    const std::string a(100'000, 'a'), b(70'000, 'b');
    EXPECT_EQ(store(u"one", {a}), 0);
    EXPECT_EQ(store(u"two", {b}), 0);
    EXPECT_EQ(rotator.begin(), Rc());
    EXPECT_EQ(rotator.insert(fs, u"\\", u"one", "head"), Rc());
    // Replacing "one" takes away the last version that had `a`, which the next object still needs
    // by name. The piece must outlast that moment within the transaction.
    EXPECT_EQ(rotator.chunk(chunkOf(b)), Rc());
    EXPECT_EQ(rotator.insert(fs, u"\\", u"two", "head"), Rc());
    EXPECT_EQ(rotator.chunk(chunkOf(a)), Rc());
    EXPECT_EQ(rotator.end(), 0);
    EXPECT_EQ(contentOf(u"one"), "head" + b);
    EXPECT_EQ(contentOf(u"two"), "head" + a);
    EXPECT_EQ(count("SELECT count(*) FROM pieces WHERE uses = 1"), 2);
    remove(u"one");
    EXPECT_EQ(count("SELECT count(*) FROM pieces"), 1);
}

TEST_F(Pieces, areStoredOnceAndGoWithTheLastWhoUsesThem) {
    const std::string a(100'000, 'a'), b(70'000, 'b'), c = "c";
    EXPECT_EQ(store(u"one", {a, b, a}), 0);
    EXPECT_EQ(store(u"two", {b, a}, Travels::byName), 0);
    EXPECT_EQ(store(u"three", {a, c}), 0);  // sent although it is known
    // Seven chunks were named, `a` twice within one object, but there are three different
    // contents.
    EXPECT_EQ(count("SELECT count(*) FROM pieces"), 3);
    EXPECT_EQ(contentOf(u"one"), "head" + a + b + a);
    EXPECT_EQ(contentOf(u"two"), "head" + b + a);
    EXPECT_EQ(contentOf(u"three"), "head" + a + c);

    remove(u"one");
    EXPECT_EQ(contentOf(u"two"), "head" + b + a);
    remove(u"three");
    // Only `c` went with "three"; "two" still holds `a` and `b`, though it never sent them.
    EXPECT_EQ(count("SELECT count(*) FROM pieces"), 2);
    remove(u"two");
    EXPECT_EQ(count("SELECT count(*) FROM pieces"), 0);
    EXPECT_EQ(count("SELECT count(*) FROM streams"), 0);
    EXPECT_EQ(count("SELECT sum(live) FROM containers"), 0);
    EXPECT_FALSE(isKnown(client, a));
}

TEST_F(Pieces, madeWithTheirOnlyFileNeedNoRowOfTheirOwn) {
    EXPECT_EQ(store(u"one", {"small"}), 0);
    EXPECT_EQ(count("SELECT count(*) FROM streams"), 0);
    EXPECT_EQ(store(u"two", {"small"}, Travels::byName), 0);
    // "two" made no piece itself and needs a row to say which one it uses.
    EXPECT_EQ(count("SELECT count(*) FROM streams"), 1);
    EXPECT_EQ(contentOf(u"one"), "headsmall");
    remove(u"one");
    EXPECT_EQ(contentOf(u"two"), "headsmall");
    remove(u"two");
    EXPECT_EQ(count("SELECT count(*) FROM pieces"), 0);
}

TEST_F(Pieces, areNotTakenFromLiars) {
    const std::string content = "what it is";
    const ChunkId name = chunkOf(content);
    // The order matters: the refused ones come first, and the last case works only because "the
    // truth" has stored the chunk. The real content has 10 bytes: "what it was" has 11 and is
    // found out by its size, "what is it" has 10 and only the digest gives it away.
    struct {
        const char* what;
        ChunkId name;
        std::string_view sent;
        Travels how;
        bool compressed;
        int reason;
    } const cases[] = {
        {"other bytes", name, "what it was", Travels::whole, false, 236},
        {"as many other bytes", name, "what is it", Travels::whole, false, 236},
        {"half of them", name, "what", Travels::whole, false, 236},
        {"none", name, "", Travels::whole, false, 236},
        {"a compressed stream that is none", name, content, Travels::whole, true, 236},
        {"a name that nobody knows", name, "", Travels::byName, false, 254},
        {"the truth", name, content, Travels::whole, false, 0},
        {"its name", name, "", Travels::byName, false, 0},
    };
    for (const auto& c : cases) {
        ASSERT_EQ(client.begin(), Rc());
        ASSERT_EQ(client.insert(fs, u"\\", u"f", "head"), Rc());
        // Sending succeeds even for false data; the verdict comes with the end of the transaction,
        // 236 for bytes that fail the proof and 254 for a name without a chunk.
        ASSERT_EQ(chunk(c.name, c.sent, c.how, c.compressed), Rc());
        EXPECT_EQ(client.end(), c.reason) << c.what;
        // A refused chunk must not become known, or a later object could refer to it.
        EXPECT_EQ(isKnown(client, content), c.reason == 0) << c.what;
    }
}

TEST_F(Pieces, belongToOneNode) {
    EXPECT_EQ(store(u"f", {"secret"}), 0);
    EXPECT_TRUE(isKnown(client, "secret"));
    EXPECT_EQ(server.server().registerNode(u"OTHER", Secret("TestPassword2")), Rc());
    StorageTestClient other;
    ASSERT_EQ(other.open(server.commInfo(), {.node = u"OTHER", .password = "TestPassword2"}), Rc());
    EXPECT_FALSE(isKnown(other, "secret"));
    const std::uint32_t theirs = other.addFileSpace(u"fs");
    ASSERT_EQ(other.begin(), Rc());
    ASSERT_EQ(other.insert(theirs, u"\\", u"f", "head"), Rc());
    ASSERT_EQ(other.chunk(chunkOf("secret")), Rc());
    // The same reason as for a chunk that nobody has, so the answer doesn't give away that another
    // node has it.
    EXPECT_EQ(other.end(), 254);
}

// A file of an older client, whose digest at the end is that of `content`.
TEST_F(Pieces, ofOlderClientsStayKnownToAll) {
    // `sent` goes by its SHA-1, while the MD5 at the end is made from `content`. Where the two
    // differ, the object stands for one whose chunk shared its SHA-1 with another.
    const auto storeOld = [&](std::u16string_view name, std::string_view sent, Travels how,
                              std::string_view content) {
        EXPECT_EQ(client.begin(), Rc());
        EXPECT_EQ(client.insert(fs, u"\\", name, "head"), Rc());
        EXPECT_EQ(chunk(chunkOf(sent, DigestType::sha1), sent, how), Rc());
        Md5Value digest;
        EXPECT_EQ(digestOf(DigestType::md5,
                           {reinterpret_cast<const std::uint8_t*>(content.data()), content.size()}, digest),
                  Rc());
        verb::EndDataStream end;
        end.MD5Value = digest;
        EXPECT_EQ(send(client.line, end), Rc());
        return client.end();
    };
    const std::string a(100'000, 'a'), b(100'000, 'b');
    EXPECT_EQ(storeOld(u"one", a, Travels::whole, a), 0);
    EXPECT_EQ(storeOld(u"two", a, Travels::byName, a), 0);
    EXPECT_EQ(contentOf(u"two"), "head" + a);

    // As large, but not the same.
    EXPECT_FALSE(isKnown(client, b));
    EXPECT_TRUE(isKnown(client, a, DigestType::sha1));
    // Asked by SHA-256 for a chunk stored under SHA-1: at 100000 bytes it is over leastNamedAnew,
    // so it is known by its data and gets the new digest.
    EXPECT_TRUE(isKnown(client, a));
    EXPECT_EQ(store(u"new", {a}, Travels::byName), 0);
    EXPECT_EQ(count("SELECT count(*) FROM pieces"), 1);
    EXPECT_EQ(contentOf(u"new"), "head" + a);
    EXPECT_EQ(contentOf(u"one"), "head" + a);

    // One whose chunk had the same SHA-1 as another is found as long as it is there.
    StoreCheck sound;
    EXPECT_EQ(server.server().check(sound), Rc());
    EXPECT_EQ(sound.damages, 0u);
    EXPECT_EQ(storeOld(u"other", b, Travels::whole, b), 0);
    // Accepted now, since the name is known; only the check finds that the data is `b` where `a`
    // was meant.
    EXPECT_EQ(storeOld(u"lost", b, Travels::byName, a), 0);
    // Twice, because the first check must not change what the second one finds. Names are strung
    // together, so one reported twice would show, too.
    for (int i = 0; i < 2; ++i) {
        StoreCheck check;
        std::u16string damaged;
        check.damaged = [&](const DamagedObject& object) { damaged += object.name; };
        EXPECT_EQ(server.server().check(check), Rc());
        EXPECT_EQ(damaged, u"\\lost");
    }
    // Also once the other one is known by more than that.
    EXPECT_EQ(storeOld(u"too late", b, Travels::byName, a), 0);
    EXPECT_TRUE(isKnown(client, b));
    StoreCheck again;
    EXPECT_EQ(server.server().check(again), Rc());
    // These are "lost" and "too late"; giving `b` its SHA-256 must not hide them.
    EXPECT_EQ(again.damages, 2u);
    EXPECT_EQ(store(u"lost", {a}), 0);
}

// Restores come in parts of some size, over several sessions.
TEST_F(Pieces, countWhereObjectsAreRestored) {
    const std::string content(5000, 'c');
    ObjectInfo info;
    info.fileSize = content.size();
    std::array<std::uint8_t, 64> room{};
    verb::BackInsEnhanced insert;
    insert.fsID = fs;
    insert.objType = ObjType::file;
    insert.hl = std::u16string_view(u"\\");
    insert.ll = std::u16string_view(u"f");
    insert.mgmtClass = client.mgmtClass;
    insert.copyGroup = 1;
    insert.objInfo = ByteView(room).first(info.write(room));
    ASSERT_EQ(client.begin(), Rc());
    ASSERT_EQ(send(client.line, insert, Unicode::yes), Rc());
    ASSERT_EQ(client.data("head"), Rc());
    ASSERT_EQ(client.chunk(chunkOf(content), content), Rc());
    ASSERT_EQ(client.end(), 0);
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    SqlRows row = sql.query("SELECT * FROM objects");
    ASSERT_TRUE(row.next());
    // 5000 is the size that the object info names, neither the 4 bytes sent beside the chunk nor
    // the 5004 sent in all.
    EXPECT_EQ(restoredSize(readVersion(row)), content.size());
}

// The next backup sends the file again, and asks for which pieces that can be spared.
TEST_F(Pieces, ofADamagedFileAreNotReferredToWhenTheyAreDamagedToo) {
    const std::string a(100'000, 'a'), b(70'000, 'b');
    EXPECT_EQ(store(u"f", {a, b}), 0);
    EXPECT_EQ(store(u"other", {b}, Travels::byName), 0);
    // The catalogue still names the pieces, but none of their bytes are left.
    for (const auto& container :
         std::filesystem::directory_iterator(process.machine.linuxPath("storage/data")))
        std::filesystem::resize_file(container, 0);
    // No check runs here: the failed read has to suffice for `a` and `b` not to be offered any
    // more, though "other" uses `b`, too.
    EXPECT_NE(contentOf(u"f"), "head" + a + b);
    EXPECT_FALSE(isKnown(client, a));
    EXPECT_FALSE(isKnown(client, b));
    EXPECT_EQ(store(u"f", {a, b}), 0);
    EXPECT_EQ(contentOf(u"f"), "head" + a + b);
}

TEST_F(Pieces, takeNoMemoryForNumbersThatNoFileHas) {
    const std::string a(100'000, 'a'), b(70'000, 'b');
    EXPECT_EQ(store(u"f", {a}), 0);
    EXPECT_EQ(store(u"other", {b}), 0);
    // The changes add up, and the one of `size` has to be last: after it the WHERE finds no row.
    // 4294967295 is far beyond largestPiece, 67108864.
    for (const char* const number : {"UPDATE pieces SET length = 1 << 50 WHERE size = 100000",
                                     "UPDATE pieces SET length = 1 << 50, compressed = 2 WHERE size = 100000",
                                     "UPDATE pieces SET size = 4294967295 WHERE size = 100000"}) {
        SCOPED_TRACE(number);
        {
            SqlDatabase sql;
            ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
            ASSERT_EQ(sql.execute(number), Rc());
        }
        EXPECT_NE(contentOf(u"f"), "head" + a);
        EXPECT_EQ(contentOf(u"other"), "head" + b);
        StoreCheck check;
        EXPECT_EQ(server.server().check(check), Rc());
        EXPECT_EQ(check.damages, 1u);
    }
}

TEST_F(Pieces, moveWithTheirContainers) {
    std::vector<std::string> contents;
    for (int i = 0; i < 60; ++i) contents.push_back(std::string(40'000, static_cast<char>('A' + i)) + "end");
    // Object i also uses the content of i / 4, so pieces outlive the object that brought them: 56
    // uses 14, whose own object is removed below.
    for (int i = 0; i < 60; ++i)
        EXPECT_EQ(store(std::u16string(1, static_cast<char16_t>(u'A' + i)), {contents[i], contents[i / 4]}),
                  0);
    for (int i = 0; i < 60; i += 1)
        if (i % 4 != 0) remove(std::u16string(1, static_cast<char16_t>(u'A' + i)));
    // Fifteen objects are left, with 26 of the 60 contents: 15 of their own and 0 to 14, of which
    // 0, 4, 8 and 12 are in both. The second run meets what the first has moved.
    EXPECT_EQ(server.server().reclaim(), Rc());
    EXPECT_EQ(server.server().reclaim(), Rc());
    for (int i = 0; i < 60; i += 4)
        EXPECT_EQ(contentOf(std::u16string(1, static_cast<char16_t>(u'A' + i))),
                  "head" + contents[i] + contents[i / 4]);
    StoreCheck check;
    EXPECT_EQ(server.server().check(check), Rc());
    EXPECT_EQ(check.damages, 0u);
}

TEST(PackedPieces, comeBack) {
    // A run, a step back from 103 to 7, and the largest number followed by 0, where the expected
    // number wraps round to just that; 102 comes a second time. The order has to survive, so
    // nothing may be sorted or made unique.
    const std::vector<std::uint64_t> pieces = {101, 102, 103, 7, 8, ~std::uint64_t{0}, 0, 102};
    const std::vector<std::uint8_t> packed = packPieces(100, pieces);
    std::vector<std::uint64_t> back;
    EXPECT_TRUE(unpackPieces(100, packed, back));
    EXPECT_EQ(back, pieces);
}

}  // namespace
}  // namespace zar
