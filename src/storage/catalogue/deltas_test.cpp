// Differences stand in the place of a file, and the version that they were made to stays for them.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

#include "session/test_server.h"
#include "storage/catalogue/catalogue.h"
#include "storage/containers/store_check.h"
#include "storage/test_client.h"
#include "storage/test_server.h"

namespace zar {
namespace {

// Each test has its own server and a client with one file space. Storing and removing go through
// the client, while rows() opens the catalogue itself and so also counts bases that the client's
// questions no longer find.
class StoredDeltas : public testing::Test {
protected:
    StoredDeltas() {
        signOn();
        fs_ = client_->addFileSpace(u"fs");
    }

    void signOn() {
        client_ = std::make_unique<StorageTestClient>();
        EXPECT_EQ(client_->open(server_.commInfo()), Rc());
    }
    // The number fills a token of 32 bytes. Equal numbers make equal tokens, and that is what ties
    // a delta to its base.
    int store(std::string_view content, ObjType type, std::uint8_t token) {
        client_->token.assign(32, token);
        return client_->store(fs_, u"\\", u"file", content, type);
    }
    std::vector<FoundObject> versions() { return client_->find(fs_, u"\\", u"*", ObjState::any); }
    void remove(std::uint64_t id) {
        verb::ObjectDel del;
        del.repository = Repository::backup;
        del.versId = id;
        EXPECT_EQ(client_->change(del), 0);
    }
    // The text goes into the statement as it stands, so a condition may follow the name of the
    // table. -1 means that the query gave no value.
    std::int64_t rows(const char* table) {
        ObjectCatalogue catalogue;
        EXPECT_EQ(catalogue.open(u"C:\\storage\\catalogue.db"), Rc());
        Rc rc;
        return catalogue.sql().value(rc, (std::string("SELECT count(*) FROM ") + table).c_str()).value_or(-1);
    }

    // What storing a delta gives when no undamaged version of the same name has its token.
    static constexpr int noSuchBase = 44;
    TestProcess process_;
    TestStorageServer server_;
    std::unique_ptr<StorageTestClient> client_;
    std::uint32_t fs_ = 0;
};

TEST_F(StoredDeltas, belongToTheVersionWithTheirToken) {
    EXPECT_EQ(store("early", ObjType::delta, 1), noSuchBase);
    EXPECT_EQ(store("whole", ObjType::file, 1), 0);
    EXPECT_EQ(store("strange", ObjType::delta, 2), noSuchBase);
    // The token is right here but the name is another, and findBase() wants both to match.
    client_->token.assign(32, 1);
    EXPECT_EQ(client_->store(fs_, u"\\", u"another", "strange", ObjType::delta), noSuchBase);
    EXPECT_EQ(store("changes", ObjType::delta, 1), 0);

    const std::vector<FoundObject> found = versions();
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[1].type, ObjType::delta);
    // The group of a delta is the id of its base, so a client knows from the delta alone what else
    // it has to retrieve.
    EXPECT_EQ(found[1].group, found[0].id);
    EXPECT_EQ(client_->retrieve({found[1].group, found[1].id}),
              (std::vector<std::string>{"whole", "changes"}));
}

TEST_F(StoredDeltas, keepTheirBaseUntilTheLastOneGoes) {
    EXPECT_EQ(store("whole", ObjType::file, 1), 0);
    EXPECT_EQ(store("one", ObjType::delta, 1), 0);
    EXPECT_EQ(store("two", ObjType::delta, 1), 0);
    std::vector<FoundObject> found = versions();
    ASSERT_EQ(found.size(), 3u);
    // The whole file was stored first and is found first.
    const std::uint64_t base = found[0].id;

    // letGo() makes it a BASE instead of removing it: the client finds two versions instead of
    // three, but the content can still be retrieved by its id.
    remove(base);
    found = versions();
    ASSERT_EQ(found.size(), 2u) << "people have deleted it";
    EXPECT_EQ(client_->retrieve({base}), std::vector<std::string>{"whole"}) << "it is still needed";
    EXPECT_EQ(store("three", ObjType::delta, 1), 0) << "also for new ones";
    // The base isn't among these. It goes with the last delta, by way of findLeftBases(), and that
    // is why both tables end up empty.
    for (const FoundObject& version : versions()) remove(version.id);
    EXPECT_TRUE(versions().empty());
    EXPECT_EQ(rows("versions"), 0);
    EXPECT_EQ(rows("members"), 0);
    EXPECT_EQ(store("four", ObjType::delta, 1), noSuchBase);
}

TEST_F(StoredDeltas, areThinnedLikeOtherVersions) {
    server_.server().setSettings(
        settingsWith(process_.machine, "CLASS STANDARD 2 0 0 0", server_.server().settings()));
    signOn();

    EXPECT_EQ(store("whole", ObjType::file, 1), 0);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(store("changes", ObjType::delta, 1), 0);
    // The one row more is the base: the rules have let it go as a version, but the deltas that are
    // left still need it.
    EXPECT_EQ(rows("versions"), static_cast<std::int64_t>(versions().size()) + 1);
    EXPECT_EQ(store("whole again", ObjType::file, 2), 0);
    EXPECT_EQ(client_->expire(fs_, u"\\", u"file"), 0);
    // A delta that was left would need its base and make two rows, so the single one is the new
    // whole file. The old base went with its deltas.
    EXPECT_EQ(rows("versions"), 1) << "it may come back";
}

TEST_F(StoredDeltas, areDamagedWithTheirBase) {
    EXPECT_EQ(store("this is the whole file", ObjType::file, 1), 0);
    EXPECT_EQ(store("changes", ObjType::delta, 1), 0);
    const std::uint64_t base = versions().at(0).id;
    // Changes the content of the base on the disk. The new word is as long as the old one, so
    // everything behind it keeps its position.
    for (const auto& file : std::filesystem::directory_iterator(process_.machine.linuxPath("storage/data"))) {
        std::fstream container(file.path(), std::ios::in | std::ios::out | std::ios::binary);
        std::string bytes(std::istreambuf_iterator<char>(container), {});
        const std::size_t at = bytes.find("whole");
        if (at == bytes.npos) continue;
        container.clear();
        container.seekp(static_cast<std::streamoff>(at));
        container << "WHOLE";
    }
    StoreCheck check;
    EXPECT_EQ(server_.server().check(check), Rc());
    // Only bytes of the base were changed, yet the delta counts too, because it makes no file
    // without its base.
    EXPECT_EQ(check.damages, 2u);
    static_cast<void>(client_->retrieve({base}));
    EXPECT_EQ(client_->ends, std::vector<int>{236});
    // The token still matches, but findBase() passes over damaged versions.
    EXPECT_EQ(store("more changes", ObjType::delta, 1), noSuchBase) << "nobody could restore them";
    EXPECT_EQ(rows("versions WHERE flags & 8"), 2);
}

}  // namespace
}  // namespace zar
