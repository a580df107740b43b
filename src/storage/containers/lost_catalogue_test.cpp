// Catalogues that are damaged, older than the data, or gone altogether.
#include <gtest/gtest.h>

#include <filesystem>

#include "base/codes.h"
#include "base/text/format.h"
#include "localdb/codes.h"
#include "platform/files/files.h"
#include "reduction/lzw.h"
#include "session/test_server.h"
#include "storage/catalogue/facts.h"
#include "storage/containers/store_repair.h"
#include "storage/test_client.h"
#include "storage/test_clock.h"
#include "storage/test_server.h"
#include "wire/access_verbs.h"
#include "wire/archive_verbs.h"

namespace zar {
namespace {

namespace files = std::filesystem;

// Fixture for a storage server in a directory that the tests may damage between two runs. A test
// fills it, stops the server by resetting `server`, changes files beside it, and starts or repairs
// it again. What everything() gives before and after is then compared as text.
class LostCatalogue : public testing::Test {
protected:
    // Stands before the server, so that it is made first and destroyed last: the directory that
    // the server works in belongs to it.
    TestProcess process;
    std::unique_ptr<TestStorageServer> server = std::make_unique<TestStorageServer>();
    std::uint32_t fs = 0, other = 0;

    // The same directory that the databases are opened in as C:\storage, here by the path that
    // std::filesystem takes. An empty name gives the directory itself.
    std::string file(const char* name) { return process.machine.linuxPath("storage/") + name; }

    // A new session with the server that runs now. Since the tests replace the server, a client
    // made before that must not be used after it; most calls therefore take a fresh one and drop
    // it at the end of the statement.
    std::unique_ptr<StorageTestClient> client() {
        auto client = std::make_unique<StorageTestClient>();
        EXPECT_EQ(client->open(server->commInfo()), Rc());
        return client;
    }
    // Serves backup and archive verbs alike, as both name a file by the same four fields. The path
    // is fixed to the root, so it fits only files stored under a single backslash.
    template <class Verb>
    static Verb named(std::uint32_t fs, std::u16string_view ll) {
        Verb verb;
        verb.fsID = fs;
        verb.objType = ObjType::file;
        verb.hl = std::u16string_view(u"\\");
        verb.ll = ll;
        return verb;
    }

    void makeSomething() {
        // The `this->` is needed: within its own initializer the name already means the new
        // variable, not the method.
        const auto client = this->client();
        fs = client->addFileSpace(u"fs");
        other = client->addFileSpace(u"other");
        for (int i = 0; i < 30; ++i)
            EXPECT_EQ(client->store(fs, u"\\", formatText(u"%02d", i), "first " + std::to_string(i)), 0);
        // These 300 go into one transaction, unlike the 30 before. Every fifth is empty, which
        // makes 60 objects without data, and i / 100 spreads them over the paths d0 to d2.
        EXPECT_EQ(client->begin(), Rc());
        for (int i = 0; i < 300; ++i)
            EXPECT_EQ(client->insert(fs, formatText(u"\\d%d\\", i / 100), formatText(u"%03d", i),
                                     i % 5 == 0 ? "" : std::string(3000, 'd')),
                      Rc());
        EXPECT_EQ(client->end(), 0);
        // The one object of the second file space, which changeEverything removes as a whole.
        EXPECT_EQ(client->store(other, u"\\", u"gone with its file space", "x"), 0);
        makePieces(*client);
    }
    // Stores two objects that share three pieces: one a plain small piece, one a plain large one,
    // one that the client has packed itself. The first object brings the data, the second names
    // the pieces by their digests alone and in another order, so their data has to be found from
    // the first.
    void makePieces(StorageTestClient& client) {
        const std::string small(3000, 's'), large(100'000, 'l'), packed(50'000, 'p');
        std::string room(packed.size(), ' ');
        cmCompressObj compressor;
        compressor.init();
        ByteView input(reinterpret_cast<const std::uint8_t*>(packed.data()), packed.size()), noMore;
        std::span<std::uint8_t> output(reinterpret_cast<std::uint8_t*>(room.data()), room.size());
        // Each call moves `output` on past what it wrote. The first takes all input and asks for
        // more; the empty second one tells the compressor that nothing follows, and it writes its
        // rest.
        EXPECT_EQ(compressor.process(input, output), CmStatus::needInput);
        EXPECT_EQ(compressor.process(noMore, output), CmStatus::finished);
        // What is left of `output` is room that was not used, so the difference is the packed
        // length. With 50000 bytes of room and 49000 left, 1000 stay.
        room.resize(room.size() - output.size());

        EXPECT_EQ(client.begin(), Rc());
        EXPECT_EQ(client.insert(fs, u"\\pieces\\", u"whole", "head"), Rc());
        EXPECT_EQ(client.chunk(chunkOf(small), small), Rc());
        EXPECT_EQ(client.chunk(chunkOf(large), large), Rc());
        // The digest is that of the plain bytes while the packed ones are sent, which the last
        // argument says. That way the second object can ask for the piece by its plain content.
        EXPECT_EQ(client.chunk(chunkOf(packed), room, true), Rc());
        EXPECT_EQ(client.insert(fs, u"\\pieces\\", u"by name", "head"), Rc());
        for (const std::string& known : {packed, small, large}) EXPECT_EQ(client.chunk(chunkOf(known)), Rc());
        EXPECT_EQ(client.end(), 0);
    }
    // One of each kind of change.
    void changeEverything() {
        const auto client = this->client();
        // Each change has files of its own, so that none hides another: 00 to 09 get a second
        // version, 11 is deleted by name, 12 to 14 are altered, 15 is deleted by its id, and 16
        // leads a group of 17 and 18.
        for (int i = 0; i < 10; ++i)
            EXPECT_EQ(client->store(fs, u"\\", formatText(u"%02d", i), "second " + std::to_string(i)), 0);
        EXPECT_EQ(client->change(named<verb::BackDel>(fs, u"11")), 0);
        auto update = named<verb::BackUpd>(fs, u"12");
        update.actionVector = 2;
        const std::uint8_t info[] = {11, 9, 1, 2, 3};
        update.objInfo = info;
        EXPECT_EQ(client->change(update), 0);
        auto rename = named<verb::BackRename>(fs, u"13");
        rename.newhl = std::u16string_view(u"\\new\\");
        rename.newll = std::u16string_view(u"name");
        EXPECT_EQ(client->change(rename), 0);
        auto rebind = named<verb::BackRebind>(fs, u"14");
        rebind.newMgmtClass = 7;
        EXPECT_EQ(client->change(rebind), 0);
        verb::ObjectDel del;
        // at() throws when nothing is found, which fails the test here instead of sending a
        // made-up id.
        del.versId = client->find(fs, u"\\", u"15").at(0).id;
        EXPECT_EQ(client->change(del), 0);
        verb::GroupHandler group;
        group.groupType = groupType::peer;
        group.action = GroupAction::assignTo;
        const std::vector<std::uint64_t> members = {client->find(fs, u"\\", u"17").at(0).id,
                                                    client->find(fs, u"\\", u"18").at(0).id};
        group.leaderId = client->find(fs, u"\\", u"16").at(0).id;
        group.objList = members;
        EXPECT_EQ(client->change(group), 0);
        // Comes before the removal of the other file space and uses a session of its own, while
        // this one stays open.
        archive();
        verb::FSDel removal;
        removal.fsID = other;
        removal.repository = Repository::all;
        EXPECT_EQ(client->change(removal), 0);
    }

    // Three archives: one gets another description, one is held, one goes. And a rule.
    void archive() {
        const auto client = this->client();
        // Reads the catalogue beside the running server, because the ids of the new archives are
        // taken from the table and not from an answer to the client.
        SqlDatabase sql;
        EXPECT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
        std::vector<std::uint64_t> ids;
        for (const char16_t* const name : {u"1", u"2", u"3"}) {
            auto insert = named<verb::ArchIns>(fs, name);
            insert.mgmtClass = 1;
            insert.descr = std::u16string_view(u"for ever");
            EXPECT_EQ(client->begin(), Rc());
            EXPECT_EQ(send(client->line, insert, Unicode::yes), Rc());
            EXPECT_EQ(client->data("archived"), Rc());
            EXPECT_EQ(client->end(), 0);
            Rc rc;
            // Relies on the newest archive having the highest version, and so has to be asked
            // after each end() and before the next insert. A failed query gives 0, which names
            // none of the archives.
            ids.push_back(
                static_cast<std::uint64_t>(sql.value(rc, "SELECT max(version) FROM archives").value_or(0)));
        }
        verb::ArchUpd update;
        update.versId = ids[0];
        update.actionVector = 4;
        update.descr = std::u16string_view(u"for a day");
        EXPECT_EQ(client->change(update), 0);
        verb::ObjectSignal hold;
        hold.signalType = 2;
        const std::vector<std::uint64_t> held = {ids[1]};
        hold.versIdList = held;
        EXPECT_EQ(client->change(hold), 0);
        verb::ArchDel del;
        del.versId = ids[2];
        EXPECT_EQ(client->change(del), 0);
        verb::AuthDef rule;
        rule.repository = Repository::archive;
        rule.node = TestStorageServer::node;
        EXPECT_EQ(client->change(rule), 0);
    }

    // All that a catalogue says but for the places of data; what is stored comes with it.
    std::string everything() {
        std::string all;
        SqlDatabase sql;
        EXPECT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
        for (const char* const question :
             {"SELECT id, fileSpace, repository, hex(path), hex(name), type, mgmtClass, "
              "copyGroup, inserted, ended, length, "
              "crc, flags, hex(info) FROM objects ORDER BY id",
              "SELECT id, name, hex(keys), platform FROM nodes ORDER BY id",
              "SELECT id, node, hex(name), hex(type), delimiter, codePage, "
              "deletion > 0 FROM fileSpaces WHERE node IS "
              "NOT NULL ORDER BY id",
              "SELECT leader, member, type FROM members ORDER BY leader, member",
              "SELECT id, node, hex(digest), size, compressed, uses, damaged, digestType FROM pieces ORDER "
              "BY id",
              "SELECT number, name FROM classes ORDER BY number", "SELECT * FROM accessRules ORDER BY number",
              "SELECT version, hex(description), lastDay, held FROM archives ORDER BY version"}) {
            // A table or column added to the catalogue is compared only once it is named in these
            // queries. Of a file space's deletion only the fact is asked, not the value.
            SqlRows rows = sql.query(question);
            while (rows.next()) {
                for (int i = 0; i < rows.columns(); ++i) all += std::string(rows.text(i)) + ' ';
                all += '\n';
            }
            EXPECT_EQ(rows.result(), Rc());
        }
        const auto client = this->client();
        std::vector<std::uint64_t> ids;
        // Takes older versions too, not just the current ones. Their data is fetched through the
        // server, so places that were rebuilt wrongly show here although the queries leave them
        // out.
        for (const FoundObject& object : client->find(fs, u"*", u"*", ObjState::any, ObjType::wildcard))
            ids.push_back(object.id);
        for (const std::string& content : client->retrieve(ids)) all += content.substr(0, 20) + '\n';
        EXPECT_EQ(client->reason, 0);
        return all;
    }
    // Expiry has to come before reclaiming, which then finds the room of what has just been let
    // go.
    void removeDeleted() {
        EXPECT_EQ(server->server().expire(), Rc());
        EXPECT_EQ(server->server().reclaim(), Rc());
    }
    // Stops the server first, since a repair answers rc::fileInUse while somebody has the storage
    // open. Afterwards a new server runs on the result, so callers can go on with client() at
    // once.
    StoreRepair repaired() {
        server.reset();
        StoreRepair repair;
        EXPECT_EQ(StorageServer(TestStorageServer::directory).repair(repair), Rc());
        server = std::make_unique<TestStorageServer>();
        return repair;
    }
};

TEST_F(LostCatalogue, containersAndKeyAreEnough) {
    makeSomething();
    changeEverything();
    {
        SqlDatabase sql;
        Rc rc = sql.open(u"C:\\storage\\catalogue.db");
        // Makes sure that the test covers what it is meant to: with both flags in the mask, only
        // versions that are packed but not in pieces are counted.
        EXPECT_GT(sql.value(rc, "SELECT count(*) FROM versions WHERE flags & ? = ?",
                            StoredVersion::isPacked | StoredVersion::hasPieces, StoredVersion::isPacked),
                  0);
    }
    // The second round begins with the catalogue that the first one rebuilt, and cleans up twice
    // before the comparison. It thus also shows that a rebuilt catalogue can be lost and rebuilt
    // again.
    for (const bool moved : {false, true}) {
        SCOPED_TRACE(moved);
        if (moved) removeDeleted();
        removeDeleted();
        const std::string before = everything();
        server.reset();
        for (const auto& entry : files::directory_iterator(file("")))
            if (entry.path().filename() != "data" && entry.path().filename() != "key") files::remove(entry);
        // Data without a catalogue has to be refused. A server that began an empty catalogue here
        // would treat all the containers as if they held nothing.
        EXPECT_EQ(StorageServer(TestStorageServer::directory).open(), rc::dbCorrupt);
        const StoreRepair repair = repaired();
        // Neither the old catalogue nor its copy was there, so all that follows comes from the
        // containers.
        EXPECT_FALSE(repair.wasSound || repair.fromCopy);
        EXPECT_TRUE(repair.taken.untold.empty());
        EXPECT_EQ(everything(), before);
    }
    EXPECT_EQ(client()->store(fs, u"\\", u"next", "goes on"), 0);

    server.reset();
    for (const char* const lost : {"catalogue.db", "catalogue.copy"}) files::remove(file(lost));
    // With every container cut to 0 bytes there is no transaction left to take. The repair still
    // has to succeed and leave a storage that can be used, in which the file space must be
    // registered anew.
    for (const auto& container : files::directory_iterator(file("data"))) files::resize_file(container, 0);
    EXPECT_EQ(repaired().taken.transactions, 0u);
    fs = client()->addFileSpace(u"fs");
    EXPECT_EQ(client()->store(fs, u"\\", u"first", "begins anew"), 0);
}

TEST_F(LostCatalogue, whatNobodyTellsAnyMoreIsSaidToBeMissing) {
    makeSomething();
    // Stored last and in a transaction of its own, so what tells of it stands near the end of the
    // container, where the byte is changed below.
    EXPECT_EQ(client()->store(fs, u"\\", u"lost", "x"), 0);
    server.reset();
    files::remove(file("catalogue.db"));
    std::string container = process.machine.read("storage/data/00000001");
    container[container.size() - 60] ^= 1;
    process.machine.write("storage/data/00000001", container);
    // The repair itself succeeds, but it has to name container 1 as one that could not tell all it
    // held. The object must be absent then, not there with false data.
    EXPECT_EQ(repaired().taken.untold, std::set<std::uint32_t>{1});
    EXPECT_TRUE(client()->find(fs, u"\\", u"lost").empty());
}

// Clients know their passwords by it.
TEST_F(LostCatalogue, theServerKeepsItsName) {
    makeSomething();
    const std::u16string name = server->server().settings().serverName;
    // std::size counts the closing zero, so the name must have at least 11 characters: more than
    // the bare word, hence something that a new catalogue would not come up with by itself.
    EXPECT_GT(name.size(), std::size("ZARSERVER"));
    server.reset();
    files::remove(file("catalogue.db"));
    EXPECT_FALSE(repaired().fromCopy);
    EXPECT_EQ(server->server().settings().serverName, name);
}

// An empty battery, found after a week: what the clock had been before is known only once it is right again.
TEST_F(LostCatalogue, itStaysKnownHowTheClockWent) {
    constexpr std::int64_t day = 24 * 60 * 60;
    WrongClock clock;
    fs = client()->addFileSpace(u"fs");
    // The clock jumps twice between the three stores, from 0 to 3650 days back and from there to 8
    // days ahead, and two rows are expected for it.
    for (const std::int64_t days : {0, -3650, 8}) {
        clock.ahead = days * day;
        EXPECT_EQ(client()->store(fs, u"\\", u"f", std::to_string(days)), 0);
    }
    const auto clocks = [] {
        std::vector<std::pair<std::int64_t, std::int64_t>> found;
        SqlDatabase sql;
        EXPECT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
        SqlRows rows = sql.query("SELECT number, ahead FROM clocks ORDER BY number");
        while (rows.next()) found.emplace_back(rows.number(0), rows.number(1));
        return found;
    };
    server.reset();
    const auto before = clocks();
    EXPECT_EQ(before.size(), 2u);
    files::remove(file("catalogue.db"));
    // The rows were lost with the catalogue, and the clock stays 8 days ahead during the repair.
    // Equal numbers therefore have to come from the containers.
    repaired();
    EXPECT_EQ(clocks(), before);
}

// Also when the room of its last version was given back, in its place or with its container.
TEST_F(LostCatalogue, whatWasDeletedStaysDeleted) {
    StorageSettings settings = settingsWith(process.machine, "CLASS STANDARD 1 0 0 0");
    settings.containerSize = 100'000;
    // Has to go before the next line: make_unique builds the new server before the assignment
    // destroys the old one, and both would be on one directory.
    server.reset();
    server = std::make_unique<TestStorageServer>(settings);
    fs = client()->addFileSpace(u"fs");
    for (const char16_t* name : {u"kept", u"in place", u"with its container"})
        EXPECT_EQ(client()->store(fs, u"\\", name, "first"), 0);
    // The second versions are larger than a container is meant to be, so the versions of one name
    // don't all lie side by side with the small first ones.
    for (const char16_t* name : {u"in place", u"with its container"})
        EXPECT_EQ(client()->store(fs, u"\\", name, std::string(200'000, 's')), 0);
    for (const char16_t* name : {u"in place", u"with its container"})
        for (const FoundObject& version : client()->find(fs, u"\\", name)) {
            verb::ObjectDel del;
            del.repository = Repository::backup;
            del.versId = version.id;
            EXPECT_EQ(client()->change(del), 0);
        }
    removeDeleted();
    // Proves that a container really went as a whole, without which the second case would not be
    // tested.
    EXPECT_FALSE(files::exists(file("data/00000002")));
    server.reset();
    files::remove(file("catalogue.db"));
    repaired();
    const std::vector<FoundObject> found = client()->find(fs, u"*", u"*");
    // Neither a first version, whose successor is gone, nor a second one may come back: only the
    // object that was never deleted is found.
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].ll, u"kept");
}

// On a disk that fails, one container can't be read today, and another one tomorrow.
TEST_F(LostCatalogue, whatWasDeletedStaysDeletedWhileNotAllCanBeRead) {
    StorageSettings settings;
    settings.containerSize = 100'000;
    server.reset();
    server = std::make_unique<TestStorageServer>(settings);
    fs = client()->addFileSpace(u"fs");
    for (const char16_t* name : {u"kept", u"secret"}) EXPECT_EQ(client()->store(fs, u"\\", name, "first"), 0);
    EXPECT_EQ(client()->store(fs, u"\\", u"large", std::string(200'000, 's')), 0);
    verb::ObjectDel del;
    del.versId = client()->find(fs, u"\\", u"secret").at(0).id;
    EXPECT_EQ(client()->change(del), 0);
    EXPECT_EQ(client()->store(fs, u"\\", u"larger", std::string(200'000, 's')), 0);
    EXPECT_EQ(client()->store(fs, u"\\", u"last", "last"), 0);
    const std::string before = everything();
    server.reset();
    std::vector<std::u16string> containers;
    for (const auto& entry : files::directory_iterator(file("data")))
        containers.push_back(u"C:\\storage\\data\\" + entry.path().filename().u16string());
    // Three are the least with which a container remains that is read in both repairs of a round.
    ASSERT_GE(containers.size(), 3u);
    // Runs through all ordered pairs, so three containers make six rounds. Each round starts
    // without catalogue and copy, but keeps the catalogue between its two repairs, as the second
    // has to build on what the first learned.
    for (const std::u16string& first : containers)
        for (const std::u16string& second : containers) {
            if (first == second) continue;
            SCOPED_TRACE(toUtf8(first + u" " + second));
            server.reset();
            files::remove(file("catalogue.db"));
            files::remove(file("catalogue.copy"));
            bool isTold = false;  // by the second container
            for (const std::u16string& unread : {first, second}) {
                // Once true it stays true. With 2 and then 3 unread, the first repair still finds
                // the object and the second removes it; with 1 and then 2, the deletion is known
                // from the first repair and must hold although container 2 can't be read any more.
                isTold = isTold || !unread.ends_with(u'2');
                FileHandle held;
                // A share mode of 0 keeps all others from opening the file. The handle ends with
                // the loop's body, so the next container is held alone.
                ASSERT_EQ(psFileOpen(held, unread, GENERIC_READ, 0, OPEN_EXISTING), Rc());
                EXPECT_EQ(repaired().taken.unread.size(), 1u);
                EXPECT_EQ(client()->find(fs, u"\\", u"secret", ObjState::any).empty(), isTold);
            }
            EXPECT_TRUE(repaired().taken.unread.empty());
            EXPECT_EQ(everything(), before);
        }
}

// No repair is asked for here: starting the server on the older catalogue has to be enough to take
// in the later changes from the containers.
TEST_F(LostCatalogue, anOlderOneLearnsWhatItMissed) {
    makeSomething();
    server.reset();
    // Copied only after the server has stopped, so that the single file is a complete catalogue.
    files::copy(file("catalogue.db"), file("old"));
    server = std::make_unique<TestStorageServer>();
    changeEverything();
    removeDeleted();
    const std::string before = everything();
    server.reset();
    files::copy(file("old"), file("catalogue.db"), files::copy_options::overwrite_existing);
    server = std::make_unique<TestStorageServer>();
    removeDeleted();
    EXPECT_EQ(everything(), before);
}

TEST_F(LostCatalogue, aDamagedOneIsSetAsideForItsCopy) {
    makeSomething();
    ObjectStore store(TestStorageServer::directory, 1 << 30);
    ASSERT_EQ(store.open(), Rc());
    EXPECT_EQ(copyCatalogue(store), Rc());
    EXPECT_FALSE(files::exists(file("catalogue.copy")));  // on the first day
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    // Moves the last copy so far into the past that the next one is due. The third call then finds
    // a fresh copy and must leave it, which its unchanged time shows.
    ASSERT_EQ(sql.run("UPDATE facts SET value = 1 WHERE name = 'copiedAt'"), Rc());
    sql.close();
    EXPECT_EQ(copyCatalogue(store), Rc());
    const auto made = files::last_write_time(file("catalogue.copy"));
    EXPECT_EQ(copyCatalogue(store), Rc());
    EXPECT_EQ(files::last_write_time(file("catalogue.copy")), made);
    StoreRepair refused;
    EXPECT_EQ(StorageServer(TestStorageServer::directory).repair(refused), rc::fileInUse);
    store.close();
    // Made after the copy, so the copy knows nothing of these changes. The repair has to take them
    // from the containers to pass the comparison.
    changeEverything();
    removeDeleted();
    const std::string before = everything();
    server.reset();
    std::string damaged = process.machine.read("storage/catalogue.db");
    damaged[damaged.size() / 2] ^= 1;
    process.machine.write("storage/catalogue.db", damaged);
    const StoreRepair repair = repaired();
    EXPECT_TRUE(repair.fromCopy);
    // The damaged file is kept byte for byte under another name, not overwritten.
    EXPECT_EQ(process.machine.read("storage/catalogue.db.damaged1"), damaged);
    removeDeleted();
    EXPECT_EQ(everything(), before);
    EXPECT_TRUE(repaired().wasSound);
}

// Whose data can't be found is not damaged, and is there again with its page.
TEST_F(LostCatalogue, aDamagedPageOfThePiecesSaysNothingOfTheData) {
    std::vector<std::uint64_t> ids;
    std::vector<std::string> before;
    {
        const auto client = this->client();
        fs = client->addFileSpace(u"fs");
        makePieces(*client);
        EXPECT_EQ(client->store(fs, u"\\", u"without pieces", "x"), 0);
        for (const FoundObject& object : client->find(fs, u"*", u"*")) ids.push_back(object.id);
        before = client->retrieve(ids);
        // Three zeros, one for each object: the two in pieces and the one without.
        ASSERT_EQ(client->ends, std::vector<int>(3));
    }
    server.reset();
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    Rc rc;
    const auto page = sql.value(rc, "SELECT rootpage FROM sqlite_schema WHERE name = 'pieces'");
    const auto size = sql.value(rc, "PRAGMA page_size");
    ASSERT_TRUE(page && size);
    sql.close();
    const auto exchangeByte = [&] {
        std::string all = process.machine.read("storage/catalogue.db");
        // Pages count from 1, so this is 100 bytes before the end of the table's root page. For
        // page 5 of 4096 bytes it is byte 20380, within 16384 to 20479. Exchanging the same bit
        // twice restores the file.
        all.at(static_cast<std::size_t>(*page * *size - 100)) ^= 1;
        process.machine.write("storage/catalogue.db", all);
    };
    exchangeByte();
    server = std::make_unique<TestStorageServer>();
    {
        const auto client = this->client();
        (void)client->retrieve(ids);
        // The two objects in pieces fail, while the one without is still delivered.
        EXPECT_EQ(std::ranges::count(client->ends, abortReason::system), 2);
        EXPECT_EQ(std::ranges::count(client->ends, 0), 1);
    }
    server.reset();
    exchangeByte();
    server = std::make_unique<TestStorageServer>();
    const auto client = this->client();
    EXPECT_EQ(client->retrieve(ids), before);
    EXPECT_EQ(client->ends, std::vector<int>(3));
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    // The failed reads above must not have marked anything as damaged, as such a mark would
    // outlast the restored page.
    EXPECT_EQ(sql.value(rc, "SELECT count(*) FROM versions WHERE flags & ?", StoredVersion::isDamaged), 0);
}

TEST_F(LostCatalogue, oneOfANewerProgramStaysAsItIs) {
    makeSomething();
    server.reset();
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    ASSERT_EQ(sql.execute("PRAGMA user_version = 1000"), Rc());
    sql.close();
    const std::string before = process.machine.read("storage/catalogue.db");
    StoreRepair repair;
    EXPECT_EQ(StorageServer(TestStorageServer::directory).repair(repair), rc::dbDownlevel);
    // Compares the whole file, so even a harmless write by the repair would be noticed.
    EXPECT_EQ(process.machine.read("storage/catalogue.db"), before);
    EXPECT_FALSE(files::exists(file("catalogue.db.damaged1")));
}

// Writes facts of a kind, a number and bytes, reads them back from the plain and the packed form,
// and then from beginnings of both. The texts share long beginnings with their neighbours or are
// empty.
TEST(Facts, comeBackAndEndAtDamage) {
    std::vector<std::string> texts = {"",
                                      "letter 1.txt",
                                      "letter 2.txt",
                                      "letter",
                                      std::string(300, 'x'),
                                      std::string(299, 'x') + "y",
                                      "letter 2.txt and more",
                                      ""};
    for (int i = 0; i < 200; ++i) texts.push_back("picture " + std::to_string(i * i) + ".jpg");
    FactWriter writer;
    std::uint64_t number = 1;
    // The product wraps at 64 bits, which gives numbers of very different sizes that the reading
    // loop can repeat from the same start of 1.
    const auto numberAfter = [](std::uint64_t value) { return value * 0x9E3779B97F4A7C15 + 1; };
    for (const std::string& text : texts) {
        // The kind is 1 or 2 and never 0, because 0 is how the reader says that nothing follows.
        writer.begin(text.size() % 2 + 1);
        writer(number = numberAfter(number));
        writer(ByteView(reinterpret_cast<const std::uint8_t*>(text.data()), text.size()));
    }
    const std::vector<std::uint8_t> packed = writer.packed();
    // Packed it must take less than four fifths: 1000 bytes have to become fewer than 800.
    EXPECT_LT(packed.size() * 5, writer.bytes().size() * 4);
    for (const ByteView written : {writer.bytes(), ByteView(packed)}) {
        number = 1;
        FactReader reader(written);
        for (const std::string& text : texts) {
            EXPECT_EQ(reader.begin(), text.size() % 2 + 1);
            std::uint64_t read = 0;
            ByteView bytes;
            reader(read);
            reader(bytes);
            EXPECT_EQ(read, number = numberAfter(number));
            EXPECT_EQ(std::string(bytes.begin(), bytes.end()), text);
        }
        EXPECT_EQ(reader.begin(), 0);
        EXPECT_TRUE(reader.ok());

        // Cuts at every seventh length. What is read is not compared; the loop ends only when
        // begin() gives 0, so a reader that did not stop at a cut would hang here.
        for (std::size_t size = 0; size < written.size(); size += 7) {
            FactReader cut(written.first(size));
            while (cut.begin()) {
                std::uint64_t read = 0;
                ByteView bytes;
                cut(read);
                cut(bytes);
            }
        }
    }
}

}  // namespace
}  // namespace zar
