/*
 * Drives a storage server through test clients, which speak its verbs, and checks what comes back
 * and what is left on the disk. The usual path is to open a session, add a file space, then send
 * objects between begin() and end(), whose result is the server's vote: 0 means committed. Then
 * find() gives ids and retrieve() turns these into contents. Some tests reach below the protocol:
 * they change times in the catalogue with SQL, measure the container files under storage/data, or
 * open a second server on the same directory. Such changes must come after the transactions that
 * they are about.
 */
#include "storage/storage_server.h"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <thread>

#include "base/text/dates.h"
#include "base/text/format.h"
#include "session/test_server.h"
#include "settings/codes.h"
#include "storage/catalogue/catalogue.h"
#include "storage/test_client.h"
#include "storage/test_server.h"
#include "system/codes.h"

namespace zar {
namespace {

using std::u16string;

// GoogleTest builds a new fixture for every test, so no test finds another's nodes, objects or
// settings.
class StorageServerTest : public testing::Test {
protected:
    // Must stay before the server: members are built in this order and destroyed in reverse, so
    // the machine with its files outlives the server that uses them.
    TestProcess process;
    TestStorageServer server;

    // Opens a new session at each call. A failed sign-on is recorded but the client is still
    // returned, as ASSERT can't be used in a function that returns a value. Tests that name their
    // own variable "client" have to call it through this.
    std::unique_ptr<StorageTestClient> client(StorageTestUser who = {}) {
        auto client = std::make_unique<StorageTestClient>();
        EXPECT_EQ(client->open(server.commInfo(), who), Rc());
        return client;
    }
    // For the class of the test clients' objects, from the next session on.
    void keepVersions(const char* howMany) {
        // howMany is the rest of a CLASS line, four fields such as "2 1 30 60". The line is
        // applied on top of the settings in force.
        server.server().setSettings(settingsWith(process.machine, std::string("CLASS STANDARD ") + howMany,
                                                 server.server().settings()));
    }
    // Adds up the lengths of the files, in which holes count in full. What the disk really gives
    // up for them is st_blocks, as in zerosTakeNoRoom.
    std::uint64_t containerBytes() const {
        std::uint64_t bytes = 0;
        for (const auto& file :
             std::filesystem::directory_iterator(process.machine.linuxPath("storage/data")))
            bytes += file.file_size();
        return bytes;
    }
};

u16string names(const std::vector<FoundObject>& objects) {
    u16string all;
    for (const FoundObject& object : objects) all += object.hl + object.ll + u' ';
    return all;
}

TEST_F(StorageServerTest, objectsAreFoundAndComeBack) {
    const auto client = this->client();
    EXPECT_EQ(client->limit, 2048);
    // find() and retrieve() below rest on this number. Zero would mean that there is no file
    // space, so the test stops here.
    const std::uint32_t fs = client->addFileSpace(u"\\\\pc\\c$");
    ASSERT_NE(fs, 0u);
    const std::string big(3'000'000, 'x');

    EXPECT_EQ(client->begin(), Rc());
    EXPECT_EQ(client->insert(fs, u"\\", u"", "", ObjType::directory), Rc());
    EXPECT_EQ(client->insert(fs, u"\\", u"a", "", ObjType::directory), Rc());
    EXPECT_EQ(client->insert(fs, u"\\a\\", u"x.txt", "hello"), Rc());
    EXPECT_EQ(client->insert(fs, u"\\a\\", u"\u00FCber \u65E5\u672C.txt", "world"), Rc());
    EXPECT_EQ(client->insert(fs, u"\\a\\b\\", u"x.txt", ""), Rc());
    for (std::size_t at = 0; at < big.size(); at += 1'000'000)
        EXPECT_EQ(client->data(std::string_view(big).substr(at, 1'000'000)), Rc());
    EXPECT_EQ(client->insert(fs, u"\\ab\\", u"X.txt", "other case"), Rc());
    EXPECT_EQ(client->end(), 0);

    const struct {
        const char16_t *hl, *ll;
        ObjType type;
        u16string found;
    } cases[] = {
        {u"\\a\\", u"*", ObjType::filesAndDirs, u"\\a\\x.txt \\a\\\u00FCber \u65E5\u672C.txt "},
        {u"\\a\\", u"x.txt", ObjType::file, u"\\a\\x.txt "},
        {u"\\a\\*", u"x.txt", ObjType::filesAndDirs, u"\\a\\x.txt \\a\\b\\x.txt "},
        {u"*b\\", u"*", ObjType::file, u"\\a\\b\\x.txt \\ab\\X.txt "},
        {u"*", u"x*", ObjType::filesAndDirs, u"\\a\\x.txt \\a\\b\\x.txt "},
        {u"\\", u"", ObjType::directory, u"\\ "},
        {u"*", u"*", ObjType::directory, u"\\ \\a "},
        {u"\\a\\", u"y", ObjType::file, u""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(names(client->find(fs, c.hl, c.ll, ObjState::active, c.type)), c.found)
            << toUtf8(c.hl) << " and " << toUtf8(c.ll);
        // Finding nothing is not a failure of the session, but the transaction then ends with
        // reason 2.
        EXPECT_EQ(client->reason, c.found.empty() ? 2 : 0);
    }

    // The ids are in the order of hl and then ll, and retrieve() answers in the order asked, so
    // the contents can be compared as one list.
    std::vector<std::uint64_t> ids;
    for (const FoundObject& object : client->find(fs, u"*", u"*")) ids.push_back(object.id);
    const std::vector<std::string> contents = client->retrieve(ids);
    EXPECT_EQ(contents, (std::vector<std::string>{"", "", "hello", "world", big, "other case"}));
    // The first two are the directories "\" and "\a", which have no data to send and end with 5.
    // The transaction as a whole still ends with 0.
    EXPECT_EQ(client->ends, (std::vector<int>{5, 5, 0, 0, 0, 0}));
    EXPECT_EQ(client->reason, 0);
}

// Nor do those of a disk that the client has enciphered, and which the server leaves as it is.
TEST_F(StorageServerTest, zerosTakeNoRoom) {
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    // Of 8,000,000 bytes two are not zero, one near the start and one in the middle, so there are
    // long runs of zeros on both sides of the second.
    std::string image(8'000'000, '\0');
    image[5'000'000] = 'x';
    image[3] = 1;  // in the header: enciphered
    EXPECT_EQ(client->begin(), Rc());
    EXPECT_EQ(client->insert(fs, u"\\", u"image", ""), Rc());
    for (std::size_t at = 0; at < image.size(); at += 1'000'000)
        EXPECT_EQ(client->data(std::string_view(image).substr(at, 1'000'000)), Rc());
    EXPECT_EQ(client->end(), 0);
    // The container is longer than the image, so the zeros have their place in it. The room is
    // saved by holes in the file, not by a shorter form of the data.
    EXPECT_GT(containerBytes(), image.size());
    for (const auto& file : std::filesystem::directory_iterator(process.machine.linuxPath("storage/data"))) {
        struct stat facts = {};
        ASSERT_EQ(stat(file.path().c_str(), &facts), 0);
        // st_blocks counts units of 512 bytes whatever the block size of the file system is. The
        // bound is a twentieth of the image, far below what the zeros would take if they were
        // written.
        EXPECT_LT(facts.st_blocks * 512, 400'000);
    }
    const std::vector<FoundObject> found = client->find(fs, u"\\", u"image");
    ASSERT_EQ(found.size(), 1u);
    // The holes must read as zeros again: the comparison covers all 8,000,000 bytes.
    EXPECT_EQ(client->retrieve({found[0].id}), std::vector<std::string>{image});
    EXPECT_EQ(client->ends, std::vector<int>{0});
}

TEST_F(StorageServerTest, onlyCommittedTransactionsAreSeen) {
    const auto client = this->client(), other = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    EXPECT_EQ(client->store(fs, u"\\", u"kept", "1"), 0);

    // The first way not to commit: the client itself votes for abort, and the server confirms this
    // with 3.
    EXPECT_EQ(client->begin(), Rc());
    EXPECT_EQ(client->insert(fs, u"\\", u"aborted", std::string(500'000, 'a')), Rc());
    EXPECT_EQ(client->end(Vote::abort), 3);

    EXPECT_EQ(client->begin(), Rc());
    // The second way: this transaction stays open while the other client looks, and then its line
    // is cut without an end. The other client must see neither this object nor the aborted one.
    EXPECT_EQ(client->insert(fs, u"\\", u"lost", std::string(500'000, 'b')), Rc());
    EXPECT_EQ(names(other->find(fs, u"\\", u"*")), u"\\kept ");
    client->line.abort();

    // The third way: the server refuses the next transaction with the given reason. The one after
    // it goes through, so the refusal holds once.
    server.voteAbort(11);
    EXPECT_EQ(other->store(fs, u"\\", u"refused", "c"), 11);
    EXPECT_EQ(other->store(fs, u"\\", u"next", "d"), 0);
    EXPECT_EQ(names(other->find(fs, u"\\", u"*")), u"\\kept \\next ");
    // The lost client's session ends beside us.
    const auto until = std::chrono::steady_clock::now() + std::chrono::minutes(5);
    while (containerBytes() >= 9000 && std::chrono::steady_clock::now() < until) std::this_thread::yield();
    // Each of the two dropped objects had 500,000 bytes, so less than 9000 means that the room of
    // both has come back. The loop before gives the server up to five minutes, because the end of
    // a lost session is not announced to this test.
    EXPECT_LT(containerBytes(), 9000u);

    // The line goes at the moment the server gets a Ping, so the client must report a failure
    // instead of waiting for the answer.
    server.dropLineAt<verb::Ping>();
    Received<verb::Ping> pong;
    EXPECT_TRUE(ask(other->line, verb::Ping(), pong).failed());
}

// Objects of one transaction meet others of the same transaction under the same name: they
// replace, delete and rename what has not been committed yet. The result must be as if each step
// had been committed by itself.
TEST_F(StorageServerTest, aTransactionSeesItsOwnChanges) {
    keepVersions("2 1 30 60");
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    const auto insert = [&](std::u16string_view hl, std::u16string_view ll, const char* content) {
        EXPECT_EQ(client->insert(fs, hl, ll, content), Rc());
    };
    verb::BackDel del;
    del.fsID = fs;
    del.objType = ObjType::file;
    del.hl = std::u16string_view(u"\\new\\");
    del.ll = std::u16string_view(u"c");
    verb::BackRename rename;
    rename.fsID = fs;
    rename.objType = ObjType::file;
    rename.hl = std::u16string_view(u"\\new\\");
    rename.newhl = std::u16string_view(u"\\new\\");
    rename.ll = std::u16string_view(u"b");
    rename.newll = std::u16string_view(u"x");

    EXPECT_EQ(client->begin(), Rc());
    insert(u"\\new\\", u"b", "b1");
    insert(u"\\new\\", u"c", "c1");
    insert(u"\\new\\", u"a", "a1");
    insert(u"\\new\\", u"c", "c2");
    insert(u"\\new\\", u"a", "a2");
    // Deletion and rename go out between the inserts without waiting for an answer. Rc() here says
    // that they were sent; whether the server accepted them is seen in the vote of end().
    EXPECT_EQ(send(client->line, del, Unicode::yes), Rc());
    EXPECT_EQ(send(client->line, rename, Unicode::yes), Rc());
    insert(u"\\new\\", u"x", "x2");
    // Forty objects under another hl come between the versions of "a", so a2 and a3 are far apart
    // in the transaction and still have to be recognised as one file.
    for (int i = 0; i < 40; ++i) insert(u"\\many\\", formatText(u"%02d", i), "m");
    insert(u"\\new\\", u"a", "a3");
    EXPECT_EQ(client->end(), 0);

    // Versions of one name come oldest first, so each string reads as a history. A plus follows
    // the active version and a space an inactive one.
    std::map<std::u16string, std::string> contents;
    for (const FoundObject& object : client->find(fs, u"\\new\\", u"*", ObjState::any))
        contents[object.ll] +=
            client->retrieve({object.id}).at(0) + (object.state == ObjState::active ? "+" : " ");
    // "a" had three versions and the class keeps two, so a1 is gone. "c" was deleted, which makes
    // c2 inactive but doesn't thin the versions at once. "b" became "x" with its content b1, and
    // x2 then replaced it.
    EXPECT_EQ(contents,
              (std::map<std::u16string, std::string>{{u"a", "a2 a3+"}, {u"c", "c1 c2 "}, {u"x", "b1 x2+"}}));
    EXPECT_EQ(client->find(fs, u"\\many\\", u"*").size(), 40u);
}

TEST_F(StorageServerTest, versionsAreThinnedAndTheirSpaceComesBack) {
    keepVersions("2 1 30 60");
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    for (int version = 1; version <= 5; ++version)
        EXPECT_EQ(client->store(fs, u"\\", u"f", "version " + std::to_string(version)), 0);
    // Five versions were stored and the class keeps two. They come oldest first: found[0] is
    // version 4, inactive, and found[1] is version 5.
    std::vector<FoundObject> found = client->find(fs, u"\\", u"f", ObjState::any);
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0].state, ObjState::inactive);
    EXPECT_EQ(client->retrieve({found[1].id, found[0].id}),
              (std::vector<std::string>{"version 5", "version 4"}));

    EXPECT_EQ(client->expire(fs, u"\\", u"f"), 0);
    EXPECT_EQ(client->expire(fs, u"\\", u"f"), 4);  // there is none any more
    // Expiring ended the active version and removed nothing: both versions are still there, and
    // the newest can still be retrieved.
    found = client->find(fs, u"\\", u"f", ObjState::any);
    ASSERT_EQ(found.size(), 2u) << "it may have been away for a night";
    EXPECT_EQ(client->retrieve({found[1].id}), std::vector<std::string>{"version 5"});

    // Half of all objects go, and with them their space.
    EXPECT_EQ(client->begin(), Rc());
    // The objects have 10,000 bytes each, 4,000,000 together, and are filled with one byte each.
    // The cast wraps at 256, so neighbours differ although some fills come twice.
    for (int i = 0; i < 400; ++i)
        EXPECT_EQ(
            client->insert(fs, u"\\d\\", formatText(u"%03d", i), std::string(10'000, static_cast<char>(i))),
            Rc());
    EXPECT_EQ(client->end(), 0);
    const std::uint64_t before = containerBytes();
    std::vector<std::uint64_t> kept;
    EXPECT_EQ(client->begin(), Rc());
    // find() runs to its end before the loop begins, so the deletions inside don't disturb the
    // list that is gone through.
    for (const FoundObject& object : client->find(fs, u"\\d\\", u"*")) {
        // Objects with odd ids are kept until there are 200, the others go. With consecutive ids
        // this leaves gaps between the kept objects, so the space can't come back by just cutting
        // off the end of a file.
        if (kept.size() >= 200 || object.id % 2 == 0) {
            verb::ObjectDel gone;
            gone.repository = Repository::backup;
            gone.versId = object.id;
            EXPECT_EQ(client->change(gone), 0);
        } else {
            kept.push_back(object.id);
        }
    }
    // Deleting takes the objects out of the catalogue. The files are measured after this call,
    // which gives the room back.
    EXPECT_EQ(server.server().reclaim(), Rc());
    const std::uint64_t freed = before - containerBytes(), deleted = (400 - kept.size()) * 10'000;
    // At least nine tenths of the deleted bytes must come back, written without fractions. With
    // 200 objects deleted that is 1,800,000 of 2,000,000 bytes; the rest may stay as gaps or
    // bookkeeping.
    EXPECT_GE(freed * 10, deleted * 9);
    const std::vector<std::string> contents = client->retrieve(kept);
    ASSERT_EQ(contents.size(), kept.size());
    // Every kept object must still be 10,000 times the same byte, so nothing of a neighbour got
    // into it when space was freed. The question mark avoids reading content[0] of an empty string
    // and makes the comparison fail.
    for (const std::string& content : contents)
        EXPECT_EQ(content, std::string(10'000, content.empty() ? '?' : content[0]));
}

// Who has learned the key of older backups finds nothing on the disk once they are deleted.
TEST_F(StorageServerTest, whatAPersonDeletesIsOverwritten) {
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    // The test looks for these bytes in the container files, so they must lie there just as they
    // were sent. The letter added to each object tells the three apart.
    const std::string secret = "\x80 nobody packs this";
    for (const char16_t* const name : {u"a", u"b", u"c"})
        EXPECT_EQ(client->store(fs, u"\\", name, secret + static_cast<char>(*name)), 0);
    // Reads the container files as raw bytes and not through the server, which would no longer
    // show a deleted object even if its bytes were still there.
    const auto has = [&](char which) {
        std::string all;
        for (const auto& file :
             std::filesystem::directory_iterator(process.machine.linuxPath("storage/data"))) {
            std::ifstream stream(file.path(), std::ios::binary);
            all.append(std::istreambuf_iterator<char>(stream), {});
        }
        return all.find(secret + which) != all.npos;
    };
    // Proves that the search finds a stored object. Without this the EXPECT_FALSE further down
    // could hold just because the bytes never lay there in this form.
    ASSERT_TRUE(has('b'));
    verb::ObjectDel gone;
    gone.repository = Repository::backup;
    gone.versId = client->find(fs, u"\\", u"b").at(0).id;
    EXPECT_EQ(client->change(gone), 0);
    EXPECT_EQ(server.server().reclaim(), Rc());
    EXPECT_FALSE(has('b'));
    // The overwriting must stop at the borders of "b": its neighbours on both sides, "a" and "c",
    // stay as they were.
    EXPECT_TRUE(has('a'));
    EXPECT_EQ(client->retrieve({client->find(fs, u"\\", u"c").at(0).id}),
              std::vector<std::string>{secret + 'c'});
}

TEST_F(StorageServerTest, aTransactionThatComesAgainAfterItsAnswerWasLostIsKnown) {
    keepVersions("2 1 30 60");
    // A client that isn't kept in a variable lives until the end of the statement, so nearly every
    // step of this test has a session of its own.
    const std::uint32_t fs = client()->addFileSpace(u"fs");
    // Gives the contents of all kept versions of "f", oldest first. With two versions kept, a
    // repetition that was taken for news would show as the same content twice.
    const auto versions = [&] {
        const auto client = this->client();
        std::vector<std::uint64_t> ids;
        for (const FoundObject& object : client->find(fs, u"\\", u"f", ObjState::any))
            ids.push_back(object.id);
        return client->retrieve(ids);
    };
    EXPECT_EQ(client()->store(fs, u"\\", u"f", "1"), 0);
    EXPECT_EQ(client()->store(fs, u"\\", u"f", "2"), 0);
    // The server commits and its answer gets lost, so the client reports -1 and can't know what
    // happened. When the same content comes again, it must be answered with 0 and make no new
    // version: "2" is still there, and has not been pushed out by a second "3".
    server.loseNextVote();
    EXPECT_EQ(client()->store(fs, u"\\", u"f", "3"), -1);
    const auto again = client();
    EXPECT_EQ(again->store(fs, u"\\", u"f", "3"), 0);
    EXPECT_EQ(versions(), (std::vector<std::string>{"2", "3"}));
    // A file may become again what it was: that is news, whoever never signed off.
    server.loseNextVote();
    EXPECT_EQ(client()->store(fs, u"\\", u"f", "4"), -1);
    // "5" comes between the lost "4" and its repetition. So the second "4" is a real change and
    // not an echo, and it becomes the newest version.
    EXPECT_EQ(client()->store(fs, u"\\", u"f", "5"), 0);
    EXPECT_EQ(client()->store(fs, u"\\", u"f", "4"), 0);
    EXPECT_EQ(versions(), (std::vector<std::string>{"5", "4"}));
    // So may it be deleted twice.
    for (int i = 0; i < 2; ++i) {
        // The deletion also ends what the server may take for a repetition: the same "3" from the
        // same client is a new version after it, as "f" must exist again.
        EXPECT_EQ(client()->expire(fs, u"\\", u"f"), 0);
        EXPECT_TRUE(client()->find(fs, u"\\", u"f").empty());
        EXPECT_EQ(again->store(fs, u"\\", u"f", "3"), 0);
    }
    // The same once more, by somebody's will.
    EXPECT_EQ(send(again->line, verb::SignOff()), Rc());
    EXPECT_EQ(again->line.flushVerbs(), Rc());
    Received<verb::Ping> pong;
    EXPECT_TRUE(receive(again->line, pong).failed());  // until the server has seen it
    EXPECT_EQ(client()->store(fs, u"\\", u"f", "3"), 0);
    EXPECT_EQ(versions(), (std::vector<std::string>{"3", "3"}));
}

// The write-ahead log of the catalogue can only shrink while nobody reads an older state.
TEST_F(StorageServerTest, aClientThatStopsReadingHoldsNothingUp) {
    const auto client = this->client(), slow = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    // Five directories: i / 7000 gives 0 to 4, the last with 2000 objects. The numbers in ll have
    // leading zeros, so the order of the text is that of the numbers.
    constexpr int objects = 30'000;
    EXPECT_EQ(client->begin(), Rc());
    for (int i = 0; i < objects; ++i)
        EXPECT_EQ(client->insert(fs, formatText(u"\\%d\\", i / 7000), formatText(u"%05d", i % 7000), ""),
                  Rc());
    EXPECT_EQ(client->end(), 0);

    // Asks for every active object, so that the answer is far longer than what is read of it at
    // first.
    verb::BackQryEnhanced3 question;
    question.fsID = fs;
    question.objType = ObjType::filesAndDirs;
    question.hl.setWire(anyName);
    question.ll.setWire(anyName);
    question.objState = ObjState::active;
    EXPECT_EQ(slow->begin(), Rc());
    EXPECT_EQ(send(slow->line, question), Rc());
    // The slow client takes one verb and then stops, while the server still has nearly 30,000
    // answers for it.
    ReceivedVerb first;
    EXPECT_EQ(slow->line.receiveVerb(first), Rc());

    // A change is committed while the long answer is under way. It moves the catalogue on, so a
    // reader that held its old state from before would now block the checkpoint.
    EXPECT_EQ(client->store(fs, u"\\3\\", u"99999", "new"), 0);
    SqlDatabase sql;
    EXPECT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    Rc rc;
    // The first column of the result says whether the checkpoint was blocked. TRUNCATE succeeds
    // when no connection still reads from the log, so 0 shows that the server holds no read open
    // between its answers to the slow client.
    EXPECT_EQ(sql.value(rc, "PRAGMA wal_checkpoint(TRUNCATE)"), 0);  // 1: busy

    std::vector<std::u16string> names;
    EXPECT_EQ(slow->answers([&](const ReceivedVerb& verb) {
        verb::BackQryRespEnhanced3 answer;
        EXPECT_EQ(verb.read(answer), Rc());
        names.push_back(answer.hl.text(TextRules().with(Unicode::byMarker)) +
                        answer.ll.text(TextRules().with(Unicode::byMarker)));
    }),
              0);
    // One object was already read into "first", so 29,999 of the old ones are left. The new one
    // may come too, as it was stored during the answer; the server is free in this, so the test
    // gives a lower bound.
    EXPECT_GE(names.size(), static_cast<std::size_t>(objects - 1));
    // is_sorted fails as soon as the comparison holds for an element and the one before it. With
    // less_equal it also holds for equal names, so the names must be strictly ascending.
    EXPECT_TRUE(std::ranges::is_sorted(names, std::less_equal<>()));  // and none came twice
}

// There are three versions at first: "lives" has an ended and an active one, "gone" has a single
// ended one. The active version must outlast every case.
TEST_F(StorageServerTest, daysEndVersionsToo) {
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    for (const char* const content : {"1", "2"}) EXPECT_EQ(client->store(fs, u"\\", u"lives", content), 0);
    EXPECT_EQ(client->store(fs, u"\\", u"gone", "3"), 0);
    EXPECT_EQ(client->expire(fs, u"\\", u"gone"), 0);

    const struct {
        int days;
        std::size_t versions;
    } cases[] = {{59, 3}, {61, 2}, {364, 2}, {366, 1}};  // 60 for one of several, 365 for the last
    // Waiting for days is replaced by moving the end times in the catalogue. A version that is
    // still active has no end, so the condition leaves it alone.
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    // The cases build on each other and need rising days: what one of them expires is gone for the
    // next. At 61 days "1" goes, as "lives" still has its active version, and at 366 days "gone"
    // loses its last one.
    for (const auto& c : cases) {
        ASSERT_EQ(
            sql.run("UPDATE versions SET ended = ? WHERE ended IS NOT NULL", secondsNow() - c.days * 86400),
            Rc());
        EXPECT_EQ(server.server().expire(), Rc());
        EXPECT_EQ(client->find(fs, u"*", u"*", ObjState::any).size(), c.versions) << c.days;
    }
}

// Before a look that is cut off would have come to the end, it would have begun again.
TEST_F(StorageServerTest, aCleanUpGoesOnWhereTheLastOneStopped) {
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    constexpr Seconds day = 86400;
    // The times are kept well apart: the last complete clean-up was 50 days ago, and the one that
    // was cut off began yesterday.
    const Seconds now = secondsNow(), last = now - 50 * day, begun = now - day;
    // Each file has an ended version "1" and an active "2". The ended ones are dated 100 and 90
    // days back, on either side of the 95 days that the interrupted look is said to have reached.
    for (const auto& [name, days] : {std::pair(u"seen", 100), std::pair(u"unseen", 90)}) {
        for (const char* const content : {"1", "2"}) EXPECT_EQ(client->store(fs, u"\\", name, content), 0);
        // The condition picks the version that has just ended. Without it the second round would
        // also move "seen", which by then lies 100 days back and so before "last".
        ASSERT_EQ(sql.run("UPDATE versions SET ended = ? WHERE ended > ?", now - days * day, last), Rc());
    }
    // The record of an interrupted look: when it began, from which time on it looks, and how far
    // it got. The first two are a day and 110 days ago, the latter being 60 days before the last
    // clean-up. Three times of 8 bytes fill 24 of the 32 bytes; the rest stays zero.
    std::array<std::uint8_t, 32> look{};
    ByteWriter writer(look);
    for (const Seconds time : {begun, last - 60 * day, now - 95 * day})
        writer.u64(static_cast<std::uint64_t>(time));
    ASSERT_EQ(sql.run("INSERT OR REPLACE INTO facts VALUES('cleanedAt', ?)", last), Rc());
    ASSERT_EQ(sql.run("INSERT INTO facts VALUES('lookedAt', ?)", ByteView(look)), Rc());
    EXPECT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
    // The ended version of "seen", 100 days back, lies before the point reached at 95 days. It
    // counts as looked at and stays, though by its age it would go; "unseen" at 90 days comes
    // after that point and loses its version.
    EXPECT_EQ(client->find(fs, u"*", u"seen", ObjState::any).size(), 2U);
    EXPECT_EQ(client->find(fs, u"*", u"unseen", ObjState::any).size(), 1U);
    Rc rc;
    // The finished look counts from the time it began, not from now, so that what changed in
    // between is looked at by the next one. Its record is removed, and a later clean-up begins
    // afresh.
    EXPECT_EQ(sql.value(rc, "SELECT value FROM facts WHERE name = 'cleanedAt'"), begun);
    EXPECT_EQ(sql.value(rc, "SELECT 1 FROM facts WHERE name = 'lookedAt'"), std::nullopt);

    // Also when nothing has changed since.
    ASSERT_EQ(sql.run("UPDATE facts SET value = ? WHERE name = 'cleanedAt'", last), Rc());
    // Both rounds use a new server on the same directory. In the first the clean-up leaves "seen"
    // with its two versions. The fact cleanUpLeft is then written, and with it the second round
    // takes away the old version.
    for (const std::size_t versions : {2U, 1U}) {
        StorageServer next(TestStorageServer::directory, cleanedWhenTold({}));
        ASSERT_EQ(next.listenInProcess(u"next"), Rc());
        EXPECT_EQ(next.cleanUp(std::chrono::hours(1)), Rc());
        EXPECT_EQ(client->find(fs, u"*", u"seen", ObjState::any).size(), versions);
        ASSERT_EQ(sql.run("INSERT OR REPLACE INTO facts VALUES('cleanUpLeft', 1)"), Rc());
    }
}

// Two servers work on one catalogue and one set of containers, and two clients store through them
// at the same time. No transaction may fail because the other server is writing.
TEST_F(StorageServerTest, severalServersShareOneDirectory) {
    StorageServer second(TestStorageServer::directory);
    ASSERT_EQ(second.listenInProcess(u"second"), Rc());
    CommInfo info = server.commInfo();
    // The second server is reached by its own name; the rest of the connection data is shared.
    info.listenerName = u"second";
    const auto one = client();
    StorageTestClient two;
    ASSERT_EQ(two.open(info), Rc());
    const std::uint32_t fs = one->addFileSpace(u"fs");
    std::thread other([&] {
        for (int i = 0; i < 40; ++i) EXPECT_EQ(two.store(fs, u"\\2\\", formatText(u"%02d", i), "two"), 0);
    });
    for (int i = 0; i < 40; ++i) EXPECT_EQ(one->store(fs, u"\\1\\", formatText(u"%02d", i), "one"), 0);
    // The thread uses "two" and refers to local variables, so it has to end before this client is
    // used again.
    other.join();
    std::vector<std::uint64_t> ids;
    for (const FoundObject& object : two.find(fs, u"*", u"*")) ids.push_back(object.id);
    const std::vector<std::string> contents = one->retrieve(ids);
    ASSERT_EQ(contents.size(), 80u);
    for (std::size_t i = 0; i < 80; ++i) EXPECT_EQ(contents[i], i < 40 ? "one" : "two");
}

TEST_F(StorageServerTest, noticesThatANewerProgramHasChangedTheCatalogue) {
    const auto one = client();
    EXPECT_FALSE(server.server().isOutdated());
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u16string(TestStorageServer::directory) + u"\\catalogue.db"), Rc());
    // SQLite keeps user_version in the database itself, so a server that is already running can
    // see the change made through another connection.
    ASSERT_EQ(sql.execute("PRAGMA user_version = 1000"), Rc());
    EXPECT_TRUE(server.server().isOutdated());
}

TEST_F(StorageServerTest, storesNothingWhereNobodyWouldFindIt) {
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"\\\\pc\\c$");
    ASSERT_EQ(client->store(fs, u"\\", u"a", "one"), 0);
    const std::uint64_t stored = client->find(fs, u"\\", u"a").at(0).id;
    EXPECT_FALSE(server.server().isGone());
    const std::string here = process.machine.linuxPath("storage"), away = process.machine.linuxPath("away");
    // Takes every right from the directory, so that for a moment it can't be looked into. This
    // must not be mistaken for its being gone, or a passing trouble would stop the server.
    std::filesystem::permissions(here, std::filesystem::perms::none);
    // On Linux setfsuid changes the rights for files of the calling thread alone and returns the
    // former id. It must be put back before the directory is changed again.
    const auto user = static_cast<uid_t>(setfsuid(65534));  // root may look everywhere
    EXPECT_FALSE(server.server().isGone()) << "it can't be seen for a moment";
    setfsuid(user);
    std::filesystem::permissions(here, std::filesystem::perms::owner_all);
    std::filesystem::rename(here, away);
    EXPECT_TRUE(server.server().isGone());
    EXPECT_NE(client->store(fs, u"\\", u"b", "two"), 0);
    // Same path and same content, but another directory. Storing must still be refused, so the
    // path alone is not what the server goes by.
    std::filesystem::copy(away, here, std::filesystem::copy_options::recursive);  // another one in its place
    EXPECT_NE(client->store(fs, u"\\", u"b", "two"), 0);
    // Empties the container of the copy. If "one" still comes back, it was read from the directory
    // that the server started with, wherever that one is now.
    std::filesystem::resize_file(here + "/data/00000001", 0);
    EXPECT_EQ(client->retrieve({stored}), std::vector<std::string>{"one"}) << "which the other one lacks";
}

TEST_F(StorageServerTest, aContainerThatWasDeletedGetsNoMore) {
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    ASSERT_EQ(client->store(fs, u"\\", u"a", "one"), 0);
    // On Linux a file that is removed while open can still be written to, and is lost with its
    // last user. The next object must therefore go to a file that has a name in the directory.
    ASSERT_TRUE(std::filesystem::remove(process.machine.linuxPath("storage/data/00000001")));
    EXPECT_EQ(client->store(fs, u"\\", u"b", "two"), 0);
    EXPECT_EQ(client->retrieve({client->find(fs, u"\\", u"b").at(0).id}), std::vector<std::string>{"two"});
}

// Six servers at once meet a directory that doesn't exist yet and have to agree on who creates
// what. Five rounds, each with a fresh directory, give the race several chances.
TEST_F(StorageServerTest, severalServersBeginTogether) {
    for (int round = 0; round < 5; ++round) {
        const u16string directory = formatText(u"C:\\fresh%d", round);
        std::vector<std::thread> processes;
        for (int i = 0; i < 6; ++i)
            processes.emplace_back([&, name = formatText(u"%d", i)] {
                // All six register the same node with the same password, and none may fail because
                // another came first. The file spaces bear the names of the servers, so that the
                // stores don't meet.
                StorageServer one(directory);
                EXPECT_EQ(one.registerNode(u"PC", Secret("x")), Rc());
                EXPECT_EQ(one.listenInProcess(name), Rc());
                CommInfo info = server.commInfo();
                info.listenerName = name;
                StorageTestClient first;
                EXPECT_EQ(first.open(info, {u"PC", "x"}), Rc());
                EXPECT_EQ(first.store(first.addFileSpace(name), u"\\", u"f", "data"), 0);
            });
        // The threads refer to "directory", which belongs to this round, so they are joined before
        // it ends. Each has its own copy of "name".
        for (std::thread& process : processes) process.join();
    }
}

TEST_F(StorageServerTest, aMomentInThePastShowsWhatWasActiveThen) {
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    EXPECT_EQ(client->store(fs, u"\\", u"f", "old"), 0);
    EXPECT_EQ(client->store(fs, u"\\", u"f", "new"), 0);
    // As if the first had been stored ten hours ago and replaced five hours ago.
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    const Seconds hour = 3600;
    // The version that has an end is "old"; it lasts from ten to five hours ago. The next
    // statement lets "new" begin where it ends, without a gap.
    ASSERT_EQ(sql.run("UPDATE versions SET inserted = ?, ended = ? WHERE ended IS NOT NULL",
                      secondsNow() - 10 * hour, secondsNow() - 5 * hour),
              Rc());
    ASSERT_EQ(sql.run("UPDATE versions SET inserted = ? WHERE ended IS NULL", secondsNow() - 5 * hour), Rc());

    // Eleven hours ago there was nothing yet, seven hours ago "old" was active and one hour ago
    // "new". The margins of an hour and more keep the run time of the test from mattering.
    const struct {
        int hoursAgo;
        std::vector<std::string> content;
    } cases[] = {{11, {}}, {7, {"old"}}, {1, {"new"}}};
    for (const auto& c : cases) {
        verb::BackQryEnhanced3 question;
        question.fsID = fs;
        question.objType = ObjType::file;
        question.hl = std::u16string_view(u"\\");
        question.ll = std::u16string_view(u"*");
        // The question is for any state because "old" is inactive today. The date then picks the
        // one version that was active at that moment.
        question.objState = ObjState::any;
        question.pitRestDate = verbDate(secondsNow() - c.hoursAgo * hour);
        std::vector<std::uint64_t> ids;
        for (const FoundObject& object : client->find(question)) ids.push_back(object.id);
        EXPECT_EQ(ids.size(), c.content.size()) << c.hoursAgo;
        if (!ids.empty()) {
            EXPECT_EQ(client->retrieve(ids), c.content);
        }
    }
}

TEST_F(StorageServerTest, tellsOfFilesThatAreGone) {
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    // "a" and "c" are stored twice, so they have several versions. This shows whether gone files
    // or their versions are counted.
    for (const char16_t* name : {u"a", u"a", u"b", u"c", u"c", u"d", u"e"})
        EXPECT_EQ(client->store(fs, u"\\", name, "1"), 0);
    for (const char16_t* name : {u"a", u"c", u"d"}) EXPECT_EQ(client->expire(fs, u"\\", name), 0);
    // "c" is active again and must not be told of, although it has ended versions.
    EXPECT_EQ(client->store(fs, u"\\", u"c", "2"), 0);

    verb::BackQryEnhanced3 question;
    question.fsID = fs;
    question.objType = ObjType::filesAndDirs;
    question.hl = std::u16string_view(u"\\");
    question.ll.setWire(anyName);
    question.owner.setWire(anyName);
    question.objState = ObjState::any;
    // With this field set, the answer names files without an active version, one object for each,
    // although "a" has two versions. The number is the most that may come, so 1 cuts the answer
    // short.
    question.mostGone = 10;
    EXPECT_EQ(client->find(question).size(), 2u);  // a and d
    question.mostGone = 1;
    EXPECT_EQ(client->find(question).size(), 1u);
}

TEST_F(StorageServerTest, changesWithoutData) {
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    EXPECT_EQ(client->store(fs, u"\\", u"a", "1"), 0);
    EXPECT_EQ(client->store(fs, u"\\", u"b", "2"), 0);

    verb::BackUpd update;
    update.fsID = fs;
    update.objType = ObjType::file;
    update.hl = std::u16string_view(u"\\");
    update.ll = std::u16string_view(u"a");
    update.actionVector = 2;
    const std::uint8_t info[] = {11, 9, 1, 2, 3};
    update.objInfo = info;
    EXPECT_EQ(client->change(update), 0);
    EXPECT_EQ(client->find(fs, u"\\", u"a").at(0).info, (std::vector<std::uint8_t>{11, 9, 1, 2, 3}));

    verb::BackRenameEnhanced rename;
    rename.fsID = fs;
    rename.objType = ObjType::file;
    rename.hl = std::u16string_view(u"\\");
    rename.newhl = std::u16string_view(u"\\");
    rename.ll = std::u16string_view(u"a");
    rename.newll = std::u16string_view(u"b");
    // The new name is taken by another file. Without merge the rename is refused with 32 and
    // changes nothing, so the same verb can be sent again.
    EXPECT_EQ(client->change(rename), 32);
    rename.merge = 1;
    EXPECT_EQ(client->change(rename), 0);
    // After the merge one active object bears the name, with the content of "a". What "b" was
    // before has become an inactive version, which is deleted below.
    EXPECT_EQ(names(client->find(fs, u"\\", u"*")), u"\\b ");
    EXPECT_EQ(client->retrieve({client->find(fs, u"\\", u"b").at(0).id}), std::vector<std::string>{"1"});

    // Opens the catalogue anew at each call, past the server, and so sees what has been committed
    // by then.
    const auto deletionDate = [&] {
        StoredFileSpace fileSpace;
        ObjectCatalogue catalogue;
        EXPECT_EQ(catalogue.open(u"C:\\storage\\catalogue.db"), Rc());
        EXPECT_EQ(catalogue.findFileSpace(fs, fileSpace), Rc());
        return fileSpace.deletion;
    };
    // Update, rename and merge have not set the date of deletion. Deleting a version by its id
    // does, even an inactive one.
    EXPECT_EQ(deletionDate(), 0);
    verb::ObjectDel one;
    one.repository = Repository::backup;
    one.versId = client->find(fs, u"\\", u"b", ObjState::inactive).at(0).id;
    EXPECT_EQ(client->change(one), 0);
    EXPECT_NE(deletionDate(), 0);

    verb::FSDel del;
    del.fsID = fs;
    // With this the file space itself goes too, so its name leads to no number any more. Emptying
    // it with Repository::backup, as the next test does, leaves it in use.
    del.repository = Repository::all;
    EXPECT_EQ(client->change(del), 0);
    EXPECT_EQ(client->fileSpace(u"fs"), 0u);
    EXPECT_TRUE(client->find(fs, u"*", u"*").empty());
    // Expire comes first and reclaim second, as before the container files are measured. After
    // both, little more than notes may be left in them.
    EXPECT_EQ(server.server().expire(), Rc());
    EXPECT_EQ(server.server().reclaim(), Rc());
    EXPECT_LT(containerBytes(), 4000u);  // only that it is gone
}

TEST_F(StorageServerTest, anEmptiedFileSpaceTakesObjectsInTheSameTransaction) {
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    verb::FSDel empty;
    empty.fsID = fs;
    empty.repository = Repository::backup;
    ASSERT_EQ(client->begin(), Rc());
    ASSERT_EQ(client->insert(fs, u"\\", u"before", "1"), Rc());
    // The order within the transaction counts: the emptying takes "before", which is not committed
    // yet, and must not reach "after", which comes later.
    ASSERT_EQ(send(client->line, empty), Rc());
    ASSERT_EQ(client->insert(fs, u"\\", u"after", "2"), Rc());
    ASSERT_EQ(client->end(), 0);
    EXPECT_EQ(names(client->find(fs, u"*", u"*")), u"\\after ");
}

TEST_F(StorageServerTest, groupsKnowTheirMembers) {
    const auto client = this->client();
    const std::uint32_t fs = client->addFileSpace(u"fs");
    // Objects inserted between open and close become members. The leader comes last, once its
    // members are there, and its id is what the group is asked for by.
    verb::GroupHandler group;
    group.groupType = groupType::peer;
    group.action = GroupAction::open;
    EXPECT_EQ(client->begin(), Rc());
    EXPECT_EQ(send(client->line, group), Rc());
    EXPECT_EQ(client->insert(fs, u"\\g\\", u"1", "one"), Rc());
    EXPECT_EQ(client->insert(fs, u"\\g\\", u"2", "two"), Rc());
    group.action = GroupAction::close;
    EXPECT_EQ(send(client->line, group), Rc());
    EXPECT_EQ(client->insert(fs, u"\\", u"leader", "", ObjType::groupLeader), Rc());
    EXPECT_EQ(client->end(), 0);
    const std::uint64_t leader = client->leader;
    ASSERT_NE(leader, 0u);

    verb::BackQryGroups question;
    question.fsID = fs;
    question.grpLeader = leader;
    question.objType = ObjType::wildcard;
    question.objState = ObjState::any;
    std::vector<FoundObject> members = client->find(question);
    ASSERT_EQ(members.size(), 2u);
    EXPECT_EQ(members[0].group, leader);

    // First a leader that doesn't exist: the transaction is refused with 2 and "late" is not
    // stored. Then the real one takes it, so the group grows from two to three and not to four.
    for (const std::uint64_t of : {leader + 100, leader}) {
        group.action = GroupAction::add;
        group.leaderId = of;
        EXPECT_EQ(client->begin(), Rc());
        EXPECT_EQ(send(client->line, group), Rc());
        EXPECT_EQ(client->insert(fs, u"\\", u"late", "three"), Rc());
        EXPECT_EQ(client->end(), of == leader ? 0 : 2);
    }
    EXPECT_EQ(client->find(question).size(), 3u);

    // Removing takes a member out of the group and doesn't delete it. That is why \g\1 is the one
    // object left when the leader is deleted, while "2" and "late" go with it.
    group.action = GroupAction::remove;
    const std::vector<std::uint64_t> first = {members[0].id};
    group.objList = first;
    EXPECT_EQ(client->change(group), 0);
    EXPECT_EQ(client->find(question).size(), 2u);

    // The rest of the group goes with its leader.
    verb::ObjectDel del;
    del.repository = Repository::backup;
    del.versId = leader;
    EXPECT_EQ(client->change(del), 0);
    EXPECT_EQ(names(client->find(fs, u"*", u"*", ObjState::any, ObjType::wildcard)), u"\\g\\1 ");
}

// --- Strangers ---

TEST_F(StorageServerTest, nodesNeverSeeEachOther) {
    // The node is registered in small letters and signs on in capitals: names of nodes don't
    // depend on case.
    ASSERT_EQ(server.server().registerNode(u"other", Secret("x")), Rc());
    const auto mine = client(), other = client({u"OTHER", "x"});
    const std::uint32_t fs = mine->addFileSpace(u"fs");
    EXPECT_EQ(mine->store(fs, u"\\", u"secret", "data"), 0);
    const std::uint64_t id = mine->find(fs, u"\\", u"*").at(0).id;

    EXPECT_EQ(other->fileSpace(u"*"), 0u);
    EXPECT_TRUE(other->find(fs, u"*", u"*").empty());
    // Asks by id and names no file space. Knowing an id must not be enough; it has to belong to a
    // node that the session may act for.
    verb::BackQryEnhanced3 byId;
    byId.versId = id;
    byId.objState = ObjState::any;
    byId.objType = ObjType::wildcard;
    EXPECT_TRUE(other->find(byId).empty());
    // The number of the other node's file space is known here and still refused, with the same 2
    // that a missing object gets. So the answer doesn't tell that it exists.
    EXPECT_EQ(other->store(fs, u"\\", u"intruder", "data"), 2);
    verb::ObjectDel del;
    del.repository = Repository::backup;
    del.versId = id;
    EXPECT_EQ(other->change(del), 2);

    // After a retrieval that is refused the server closes the session as well, so this has to be
    // the last thing asked through "other".
    EXPECT_TRUE(other->retrieve({id}).empty());
    EXPECT_EQ(other->reason, 2);
    Received<verb::Ping> pong;
    EXPECT_TRUE(ask(other->line, verb::Ping(), pong).failed());  // that was the last answer
    // The failed attempts, the deletion among them, have left the object whole.
    EXPECT_EQ(mine->retrieve({id}), std::vector<std::string>{"data"});
}

TEST_F(StorageServerTest, onlyWhoKnowsThePasswordComesIn) {
    // Both ciphers are tried, and with each both kinds of sign-on, 3 and 4. A wrong password ends
    // the session, so the Ping gets no answer.
    for (const bool aes : {true, false}) {
        StorageTestClient wrong;
        EXPECT_EQ(wrong.open(server.commInfo(), {u"TESTNODE", "guess", 4, true, aes}),
                  rc::authenticationFailure);
        Received<verb::Ping> pong;
        EXPECT_TRUE(ask(wrong.line, verb::Ping(), pong).failed());
        for (const std::uint8_t type : {3, 4})
            EXPECT_EQ(
                StorageTestClient().open(server.commInfo(), {u"TESTNODE", "testpassword1", type, true, aes}),
                Rc());
    }
    StorageSettings settings = server.server().settings();
    // With registration closed, an unknown node gets 53 even when it signs on with type 2, the
    // kind that may register itself otherwise.
    settings.openRegistration = false;
    server.server().setSettings(settings);
    EXPECT_EQ(StorageTestClient().open(server.commInfo(), {u"NEW", "x"}), Rc(53));
    EXPECT_EQ(StorageTestClient().open(server.commInfo(), {u"NEW", "x", 2}), Rc(53));
}

TEST_F(StorageServerTest, aNewNodeRegistersItselfAndChangesItsPassword) {
    // Even with open registration an unknown node can't just sign on. It first has to come with
    // type 2, and a name with a line break is refused there too.
    EXPECT_EQ(StorageTestClient().open(server.commInfo(), {u"NEW", "first"}), Rc(53));
    EXPECT_EQ(StorageTestClient().open(server.commInfo(), {u"NEW\nLINE", "", 2}), Rc(53));
    const auto stranger = client({u"NEW", "", 2});
    verb::OpenReg registration;
    registration.verifier = std::string_view("FIRST");
    // The password is registered in capitals and used in small letters below, so case doesn't
    // count in it.
    EXPECT_EQ(stranger->change(registration), 0);
    EXPECT_EQ(stranger->begin(), Rc());
    verb::FSQry question;
    EXPECT_EQ(send(stranger->line, question), Rc());
    // A session of this kind exists to register. Any other question ends in -1, which stands for
    // no proper answer.
    EXPECT_EQ(stranger->answers([](const ReceivedVerb&) {}), -1);  // it may do nothing else

    const auto node = client({u"NEW", "first"});
    // Both passwords travel enciphered with the key of this very session, so the update is made
    // for "node" and can't be sent through another client.
    const auto changeTo = [&](std::string_view before, std::string_view after) {
        Secret old, next;
        EXPECT_EQ(sessionCipher(CipherMode::encrypt, node->cipherType, node->sessionKey,
                                passwordForServer(Secret(before), CS_ASCII, true).revealBytes(), old),
                  Rc());
        EXPECT_EQ(sessionCipher(CipherMode::encrypt, node->cipherType, node->sessionKey,
                                passwordForServer(Secret(after), CS_ASCII, true).revealBytes(), next),
                  Rc());
        verb::VerUpd update;
        update.oldVerifier = old;
        update.newVerifier = next;
        return node->change(update);
    };
    // A wrong old password is answered with 6 and leaves the password as it is: the next line can
    // still change it from "first".
    EXPECT_EQ(changeTo("guess", "second"), 6);
    EXPECT_EQ(changeTo("first", "second"), 0);
    EXPECT_EQ(StorageTestClient().open(server.commInfo(), {u"NEW", "first"}), rc::authenticationFailure);
    EXPECT_EQ(StorageTestClient().open(server.commInfo(), {u"NEW", "second"}), Rc());
}

TEST_F(StorageServerTest, onlyTheOwnerLetsANodeActForAnother) {
    ASSERT_EQ(server.server().registerNode(u"AGENT", Secret("x")), Rc());
    const std::uint32_t fs = client()->addFileSpace(u"fs");
    verb::ProxyNodeBegin begin;
    begin.targetNode = std::u16string_view(u"TESTNODE");
    Received<verb::ProxyNodeOpResp> answer;
    const auto refused = client({u"AGENT", "x"});
    // The question itself succeeds; the refusal is in opRc. Both have to be looked at, as the
    // lambda further down does.
    EXPECT_EQ(ask(refused->line, begin, answer), Rc());
    EXPECT_NE(answer->opRc, 0);
    EXPECT_EQ(refused->fileSpace(u"fs"), 0u);

    StorageSettings settings = server.server().settings();
    settings.proxies = {{u"AGENT", u"TESTNODE"}};
    server.server().setSettings(settings);
    const auto agent = client({u"AGENT", "x"});
    EXPECT_EQ(ask(agent->line, begin, answer), Rc());
    EXPECT_EQ(answer->opRc, 0);
    // While it acts for TESTNODE, the agent sees that node's file spaces under their own numbers.
    // After ProxyNodeEnd it sees just its own again.
    EXPECT_EQ(agent->fileSpace(u"fs"), fs);
    EXPECT_EQ(agent->store(fs, u"\\", u"f", "by the agent"), 0);
    EXPECT_EQ(ask(agent->line, verb::ProxyNodeEnd(), answer), Rc());
    EXPECT_EQ(agent->fileSpace(u"fs"), 0u);

    // A name that nobody has, or has had, gives nobody a right, until the line is written once more.
    settings.proxies.push_back({u"LATER", u"TESTNODE"});
    // The line for LATER is set while no node has that name. Registering the name afterwards must
    // not bring the right with it, or whoever took the name first would get it.
    server.server().setSettings(settings);
    ASSERT_EQ(server.server().registerNode(u"LATER", Secret("x")), Rc());
    const auto later = client({u"LATER", "x"});
    const auto lets = [&] { return ask(later->line, begin, answer).ok() && answer->opRc == 0; };
    EXPECT_FALSE(lets());
    // Setting the same list again changes nothing. A further line with the same pair counts as
    // written anew, and by now the node exists, so the right is given.
    server.server().setSettings(settings);
    EXPECT_FALSE(lets());
    settings.proxies.push_back({u"LATER", u"TESTNODE"});
    server.server().setSettings(settings);
    EXPECT_TRUE(lets());
    EXPECT_EQ(later->fileSpace(u"fs"), fs);
    // An emptied list works on the open session too: the next attempt is refused without a new
    // sign-on.
    settings.proxies.clear();
    server.server().setSettings(settings);
    EXPECT_FALSE(lets());
}

// --- What is announced ---

TEST_F(StorageServerTest, olderFunctionMapsServeOlderClients) {
    using enum ServerFunction;
    // From a server that announces nothing to one with most of the functions named here. The
    // client has to choose its verbs by them, and storing and retrieving must work with each.
    const ServerFunctions maps[] = {
        {},
        {version3},
        {version3, version3_5, utf8Names},
        {version3, version3_5, signOnEnhanced2, objectGroups, utf8Names, version5_1},
    };
    std::uint32_t fs = client()->addFileSpace(u"fs");
    int round = 0;
    for (const ServerFunctions& map : maps) {
        // Must come before the session is opened, as the client learns there what the server can
        // do.
        server.announce(map);
        const auto client = this->client();
        // The number of the round makes each content different, so an object of an earlier round
        // can't pass for this one. The 30,000 dots make it longer than a short verb.
        const std::string content = "round " + std::to_string(++round) + std::string(30'000, '.');
        EXPECT_EQ(client->store(fs, u"\\", u"f", content), 0);
        verb::BackQry question;
        question.fsID = fs;
        question.objType = ObjType::file;
        question.hl = std::u16string_view(u"\\");
        question.ll = std::u16string_view(u"*");
        question.owner.setWire(anyName);
        question.objState = ObjState::active;
        EXPECT_EQ(client->begin(), Rc());
        EXPECT_EQ(send(client->line, question, Unicode::yes), Rc());
        // Stays 0 if no answer comes, and then the retrieval below fails instead of taking an old
        // id.
        std::uint64_t id = 0;
        EXPECT_EQ(client->answers([&](const ReceivedVerb& verb) {
            verb::BackQryResp answer;
            EXPECT_EQ(verb.read(answer), Rc());
            id = answer.versId;
        }),
                  0);
        EXPECT_EQ(client->retrieve({id}), std::vector<std::string>{content}) << round;
    }
    // A client with small verbs gets what one with large verbs has stored.
    server.announce(servedFunctions());
    const std::string big(200'000, 'b');
    const auto large = client();
    EXPECT_EQ(large->store(fs, u"\\", u"big", big), 0);
    const std::uint64_t id = large->find(fs, u"\\", u"big").at(0).id;
    EXPECT_EQ(client({.large = false})->retrieve({id}), std::vector<std::string>{big});
}

TEST_F(StorageServerTest, settingsFileIsReadWholeOrNotAtAll) {
    process.machine.write("server.opt",
                          "* a server for the family\nSERVERNAME attic\nREGISTRATION closed\n"
                          "CLASS DOCS 10 5 365 NOLIMIT DEFAULT\nFORCEOPTION COMPRESSION YES\n");
    StorageSettings settings;
    u16string problem;
    EXPECT_EQ(readStorageSettings(u"C:\\server.opt", settings, problem), Rc()) << toUtf8(problem);
    EXPECT_EQ(settings.serverName, u"ATTIC");
    EXPECT_FALSE(settings.openRegistration);
    // DOCS from the file and the class that was there before. The word DEFAULT at the end of the
    // line makes DOCS the default, so its 10 versions show up there.
    ASSERT_EQ(settings.policy.classes.size(), 2u);
    EXPECT_EQ(settings.policy.defaultClass->backup->versionsExists, 10);
    ASSERT_EQ(settings.options.size(), 1u);
    EXPECT_TRUE(settings.options[0].force);

    // One line of each kind that must be refused: a number out of range, a field too few, a word
    // for a number, an unknown keyword and an option that can't be set here.
    for (const char* line :
         {"CLASS A 0 1 1 1", "CLASS A 1 1 1", "TXNGROUPMAX many", "NOSUCH 1", "OPTION NODENAME X"}) {
        // A correct line comes before the bad one. The name stays ATTIC, so nothing of a file with
        // an error is taken over, not even what was read before it.
        process.machine.write("server.opt", std::string("SERVERNAME other\n") + line + "\n");
        EXPECT_EQ(readStorageSettings(u"C:\\server.opt", settings, problem), rc::optionInvalid) << line;
        EXPECT_EQ(settings.serverName, u"ATTIC");
    }

    process.machine.write("server.opt", "CLASS Default 3 3 30 30\n");
    // Begins with fresh settings, so the 3 can't come from the file read above. Here the class is
    // named Default and the line doesn't end with that word.
    StorageSettings another;
    EXPECT_EQ(readStorageSettings(u"C:\\server.opt", another, problem), Rc());
    EXPECT_EQ(another.policy.defaultClass->backup->versionsExists, 3);
}

}  // namespace
}  // namespace zar
