// The catalogue over the years: older ones go up the ladder, classes keep their numbers.
#include "storage/catalogue/catalogue.h"
#include "base/codes.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sqlite3.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <string>

#include "base/text/format.h"
#include "localdb/codes.h"
#include "session/test_server.h"
#include "status/codes.h"
#include "storage/catalogue/schema.h"
#include "storage/containers/containers.h"
#include "storage/test_client.h"
#include "storage/test_clock.h"
#include "storage/test_server.h"
#include "storage/test_store.h"

namespace zar {
namespace {

// The settings are held in a local while the result of the lookup is read. That result is
// dereferenced unchecked, so name must be a class that the server's settings define.
std::uint32_t numberOfClass(TestStorageServer& server, std::u16string_view name) {
    const StorageSettings settings = server.server().settings();
    return psqGetMCByName(&settings.policy, name)->number;
}

// --- The ladder ---

constexpr int oldObjects = 300;

// Differs for each number, so that an object read from the wrong place in the container shows up
// as wrong text and not merely as some text.
std::string contentOf(int number) {
    return "what object " + std::to_string(number) + " held";
}

// A store as the first version of this server left it.
void makeFirstStore(const TestProcess& process) {
    // Builds the store by hand with SQL at version 1 of the schema, so that later changes to the
    // server can't alter what the tests start from. Returns nothing because ASSERT_EQ can only
    // leave a void function.
    const std::string folder = process.machine.linuxPath("storage");
    std::filesystem::create_directories(folder + "/data");
    // An empty file is a valid empty database for SQLite, and the ladder starts on it from version
    // 0.
    process.machine.write("storage/catalogue.db", "");
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    ASSERT_EQ(schema::climb(sql, 0, 1), Rc());
    // The journal mode can't be changed inside a transaction, so it is set before BEGIN. The
    // transaction stays open over the loop below and is closed by the COMMIT at the end: all 300
    // rows are written at once.
    ASSERT_EQ(sql.execute("PRAGMA application_id = 0x5A415243; PRAGMA journal_mode = WAL; BEGIN;"
                          "INSERT INTO nodes VALUES(1, 'TESTNODE', x'', '', '', 0, 0, 0);"
                          "INSERT INTO fileSpaces VALUES(1, 1, x'6673', x'', x'', 92, 0, 0, 0, 0, 0, 0, 0, 0,"
                          "0, 0, 0, 0, x'', x'', x'', x'', 0, 0);"
                          "INSERT INTO directories VALUES(1, 1, x'5c')"),
              Rc());
    // Collects the written verbs of all objects back to back, as one container. Its size before an
    // object is appended is the offset at which that object begins.
    std::string data;
    for (int i = 0; i < oldObjects; ++i) {
        const std::string name = std::to_string(i), content = contentOf(i);
        verb::Data verb;
        verb.data = {reinterpret_cast<const std::uint8_t*>(content.data()), content.size()};
        // Larger than needed: the longest content, "what object 299 held", has 20 bytes. After
        // writing, the size is read from the verb itself, and the rest of the buffer is cut off
        // before it can get into the container or the checksum.
        std::vector<std::uint8_t> room(1000);
        ASSERT_EQ(writeVerb(verb, room), Rc());
        const ByteView bytes = ByteView(room).first(VerbView::of(room)->size());
        // Object i gets the number i + 1, so the numbers run from 1 to 300. Every third row, 100
        // of them, carries the present time where the others have NULL, so both kinds have to get
        // through the ladder. The last three values bound are the offset, the length and the
        // checksum of the bytes.
        ASSERT_EQ(sql.run("INSERT INTO versions VALUES(?, 1, ?, 1, 2, 1, 1, ?, 1, ?, ?, ?, 0, x'', x'')",
                          i + 1, ByteView(reinterpret_cast<const std::uint8_t*>(name.data()), name.size()),
                          i % 3 == 0 ? std::optional(secondsNow()) : std::nullopt, data.size(), bytes.size(),
                          streamChecksum(bytes, 0)),
                  Rc());
        // Must come after the row is written, for the row takes data.size() as the place where
        // this object starts.
        data.append(bytes.begin(), bytes.end());
    }
    ASSERT_EQ(sql.run("INSERT INTO containers VALUES(1, ?1, ?1)", data.size()), Rc());
    // The objects have taken 1 to 300, so 301 is the next free number. anOldOneKeepsEveryVersion
    // counts on it when it retrieves its first new object as 301.
    ASSERT_EQ(sql.execute("UPDATE facts SET value = 301; COMMIT"), Rc());
    process.machine.write("storage/data/00000001", data);
}

// Looks through a plain SqlDatabase and not through ObjectCatalogue, whose open() would climb the
// ladder itself and change what is asked for. If no value comes back the answer is 0, which is
// neither version 1 nor the top one, so the comparisons in the tests fail.
std::int64_t versionOfCatalogue() {
    SqlDatabase sql;
    Rc rc = sql.open(u"C:\\storage\\catalogue.db");
    return sql.value(rc, "PRAGMA user_version").value_or(0);
}

// A disk may have been in a stranger's hands.
TEST(Catalogue, runsNothingThatSomebodyElseHasPutThere) {
    TestProcess process;
    const std::u16string path = u"C:\\catalogue.db";
    // Each program is valid SQL that leaves the version number as it was, so only a comparison of
    // the schema itself can find it. The recursive view has no end and would hang whoever counts
    // its rows; the unique index would refuse a second version in the same directory. The dropped
    // index changes no answer, and must be noticed all the same.
    const char* const programs[] = {
        "CREATE TRIGGER t AFTER INSERT ON nodes BEGIN DELETE FROM versions; END",
        "DROP VIEW objects; CREATE VIEW objects AS WITH RECURSIVE r(id) AS (SELECT 1 UNION ALL SELECT id + 1 "
        "FROM r) SELECT id FROM r",
        "CREATE UNIQUE INDEX i ON versions(directory)",
        "DROP INDEX versionsEnded",
        // Newer versions of a file would not be stored, and nothing would say so.
        "DROP TABLE classes; CREATE TABLE classes(number INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE ON "
        "CONFLICT IGNORE)",
    };
    for (const char* const program : programs) {
        ASSERT_EQ(ObjectCatalogue::create(path), Rc());
        // Shows that the catalogue is accepted before it is changed, so that the refusal further
        // down can only come from the program.
        ASSERT_EQ(ObjectCatalogue().open(path), Rc());
        {
            SqlDatabase sql;
            ASSERT_EQ(sql.open(path), Rc());
            // ANALYZE makes SQLite add statistics tables of its own to the schema. These are no
            // foreign parts, and the catalogue must still open with them.
            ASSERT_EQ(sql.execute("ANALYZE"), Rc());
            ASSERT_EQ(ObjectCatalogue().open(path), Rc());
            ASSERT_EQ(sql.execute(program), Rc());
        }
        EXPECT_EQ(ObjectCatalogue().open(path), rc::dbCorrupt) << program;
        std::filesystem::remove(process.machine.linuxPath("catalogue.db"));
    }
}

// Those of an earlier version may have come up step by step, through other versions of SQLite.
TEST(Catalogue, knowsWhatEachVersionHas) {
    TestProcess process;
    process.machine.write("steps.db", "");
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\steps.db"), Rc());
    for (std::int64_t version = 1; version <= schema::top; ++version) {
        ASSERT_EQ(schema::climb(sql, version - 1, version), Rc());
        EXPECT_EQ(schema::check(sql, version), Rc()) << version;
        // A step of the ladder may be an empty string and change nothing. With news, the schema
        // must no longer pass as the version before; without, there is nothing to tell the two
        // apart, and the check above is simply repeated. Version 1 has none before it to compare
        // with.
        const bool hasNews = version > 1 && *schema::ladder[version - 1] != 0;
        EXPECT_EQ(schema::check(sql, hasNews ? version - 1 : version), hasNews ? rc::dbCorrupt : rc::success)
            << version;
    }
    // The note is of this one. Others may write the same down differently, and check() then compares.
    constexpr int noted = 3040;
    // The library's number holds the patch release in its last three digits: 3.40.1 is 3040001,
    // and divided by 1000 it gives 3040. With any other minor version the test ends here, after
    // the checks above.
    if (sqlite3_libversion_number() / 1000 != noted) return;
    Sha256Value onTop;
    ASSERT_EQ(schema::digestOfParts(sql, onTop), Rc());
    EXPECT_EQ(onTop, schema::partsOnTop) << "a new step: schema.h notes this one";
}

TEST(Catalogue, anOldOneKeepsEveryVersion) {
    TestProcess process;
    makeFirstStore(process);
    TestStorageServer server;
    // Starting the server on the old store is what took the catalogue up the ladder; nothing else
    // in this test does.
    EXPECT_EQ(versionOfCatalogue(), schema::top);
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    // Expiry runs before anything is read. If a step of the ladder made old rows look as if their
    // time was over, objects would be missing below.
    EXPECT_EQ(server.server().expire(), Rc());
    for (int i = 0; i < oldObjects; ++i)
        EXPECT_EQ(client.retrieve({static_cast<std::uint64_t>(i + 1)}),
                  std::vector<std::string>{contentOf(i)});
    // New versions come on top of the old ones.
    EXPECT_EQ(client.store(1, u"\\", u"new", "data"), 0);
    EXPECT_EQ(client.retrieve({301}), std::vector<std::string>{"data"});
}

// --- Whoever may change the folder around a store exchanges it for one of his ---

std::string placeOfBackups;  // from where they go once

// SQLite calls this for each connection that is opened in the process while it is registered. The
// first call moves the folder to "-away" and puts "-other" in its place; emptying the path marks
// that as done, so later connections change nothing.
int exchangeBackups(sqlite3*, char**, const void*) {
    if (placeOfBackups.empty()) return SQLITE_OK;
    std::filesystem::rename(placeOfBackups, placeOfBackups + "-away");
    std::filesystem::rename(placeOfBackups + "-other", placeOfBackups);
    placeOfBackups.clear();
    return SQLITE_OK;
}

// As soon as the next catalogue is open: its log and the containers are still to come.
class ExchangesBackups {
public:
    // The path is set before the function is registered, since the next connection to open makes
    // use of it.
    explicit ExchangesBackups(const std::string& folder) {
        placeOfBackups = folder;
        sqlite3_auto_extension(exchange_);
    }
    // An empty path proves that a catalogue was opened and the folders were exchanged. Without
    // this check a test could pass though nothing had been exchanged.
    ~ExchangesBackups() {
        sqlite3_cancel_auto_extension(exchange_);
        EXPECT_TRUE(placeOfBackups.empty());
    }

private:
    // SQLite takes the function as one without parameters but calls it with three, hence the cast.
    // Cancelling finds it by the same pointer.
    void (*const exchange_)() = reinterpret_cast<void (*)()>(exchangeBackups);
};

// Makes two catalogues that differ in one number, and exchanges their folders while the first is
// being opened. Each has its number once in the main file and once only in the log, so a file of
// one read with the log of the other would give different numbers.
TEST(Catalogue, isReadWithTheLogOfItsOwnFolder) {
    TestProcess process;
    const std::string making = process.machine.linuxPath("making"),
                      folder = process.machine.linuxPath("storage");
    for (const int number : {1, 2}) {
        std::filesystem::create_directories(making);
        const std::u16string path = u"C:\\making\\catalogue.db";
        ASSERT_EQ(ObjectCatalogue::create(path), Rc());
        SqlDatabase sql;
        ASSERT_EQ(sql.open(path), Rc());
        ASSERT_EQ(sql.run("INSERT INTO classes VALUES(?, 'whole')", number), Rc());
        // Moves the class into the main file and empties the log. The fact inserted next is then
        // in the log alone.
        ASSERT_EQ(sql.execute("PRAGMA wal_checkpoint(TRUNCATE)"), Rc());
        ASSERT_EQ(sql.run("INSERT INTO facts VALUES('logged', ?)", number), Rc());
        // As a killed program leaves it.
        std::filesystem::copy(making, number == 1 ? folder : folder + "-other");
        // May only be closed after the copy: when the last connection closes, SQLite writes the
        // log into the file and removes it, and the copy would have had no log to test.
        sql.close();
        std::filesystem::remove_all(making);
    }
    SqlDatabase sql;
    {
        const ExchangesBackups exchanges(folder);
        ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    }
    Rc rc;
    // Both answers must be 1, from the catalogue that was there when opening began, although its
    // path now leads to number 2.
    EXPECT_EQ(sql.value(rc, "SELECT number FROM classes"), 1);
    EXPECT_EQ(sql.value(rc, "SELECT value FROM facts WHERE name = 'logged'"), 1);
    EXPECT_TRUE(sql.isGone());
}

TEST(Catalogue, nothingGoesToBackupsThatTakeTheirPlace) {
    TestProcess process;
    const std::string folder = process.machine.linuxPath("storage"), other = folder + "-other";
    // Maps each file's path within the store to its bytes. Comparing two such maps finds files
    // that were changed, added or removed, and does so wherever the store lies by then.
    const auto contentOfAll = [](const std::string& store) {
        std::map<std::string, std::string> all;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(store))
            if (entry.is_regular_file()) {
                std::ifstream file(entry.path(), std::ios::binary);
                all[entry.path().lexically_relative(store)] = {std::istreambuf_iterator<char>(file), {}};
            }
        return all;
    };
    std::uint32_t fs = 0;
    // Both stores are made in the same place by the same steps and then moved aside. So fs, which
    // keeps the number from the second round, is used for either of them.
    for (const char* const whose : {"his", "hers"}) {
        {
            TestStorageServer server;
            StorageTestClient client;
            ASSERT_EQ(client.open(server.commInfo()), Rc());
            fs = client.addFileSpace(u"fs");
            ASSERT_EQ(client.store(fs, u"\\", u"f", whose), 0);
        }
        std::filesystem::rename(folder, whose == std::string("his") ? folder + "-his" : other);
    }
    std::filesystem::rename(folder + "-his", folder);
    const auto before = contentOfAll(other);
    {
        // Optional, so that the exchange can be ended as soon as the server has started, which
        // also checks that it took place. From here on the server's path leads to her store, while
        // his lies in "-away".
        std::optional<ExchangesBackups> exchanges(folder);
        TestStorageServer server;
        exchanges.reset();
        StorageTestClient client;
        ASSERT_EQ(client.open(server.commInfo()), Rc());
        EXPECT_EQ(client.retrieve({client.find(fs, u"\\", u"f").at(0).id}), std::vector<std::string>{"his"});
        // He would look for it where hers are.
        EXPECT_NE(client.store(fs, u"\\", u"new", std::string(100'000, 'n')), 0);
        EXPECT_TRUE(server.server().isGone());
    }
    // Compared only once the server has been destroyed, so that whatever it writes while stopping
    // counts too.
    EXPECT_EQ(contentOfAll(folder), before);
    // Takes the exchange back. His store must have the one file it had, so the refused one left no
    // entry, and it must take new files again.
    std::filesystem::rename(folder, other);
    std::filesystem::rename(folder + "-away", folder);
    TestStorageServer server;
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    EXPECT_EQ(client.find(fs, u"\\", u"*").size(), 1u);
    EXPECT_EQ(client.store(fs, u"\\", u"new", "n"), 0);
}

TEST(Catalogue, anOldOneIsReadFromADiskThatIsReadOnly) {
    TestProcess process;
    const std::string folder = process.machine.linuxPath("storage");
    std::filesystem::create_directories(folder);
    // Has to be mounted before the store is made, because a mount hides what the folder held
    // before. The store is then written while that is still possible, and the disk made read-only
    // afterwards.
    if (mount("tmpfs", folder.c_str(), "tmpfs", 0, "size=20m") != 0) GTEST_SKIP() << "no right to mount";
    makeFirstStore(process);
    ASSERT_EQ(mount(nullptr, folder.c_str(), nullptr, MS_REMOUNT | MS_RDONLY, nullptr), 0);
    {
        StoreFolder store(TestStorageServer::directory);
        ASSERT_EQ(store.open(), Rc());
        CataloguePool pool(store);
        CataloguePool::Lease catalogue;
        ASSERT_EQ(pool.borrow(catalogue), Rc());
        Rc rc;
        // The query needs the table of classes as well as that of versions. As a join it
        // multiplies the rows: 300 versions times no classes gives 0, where a query that failed
        // would give no value at all.
        EXPECT_EQ(catalogue->sql().value(rc, "SELECT count(*) FROM versions, classes"), 0);
        EXPECT_EQ(catalogue->sql().value(rc, "SELECT count(*) FROM versions"), oldObjects);
        EXPECT_EQ(catalogue->sql().run("DELETE FROM versions"), rc::readOnlyFileSystem);
    }
    EXPECT_EQ(umount2(folder.c_str(), MNT_DETACH), 0);
}

TEST(Catalogue, tellsThatADiskHasNoRoomForItsLog) {
    TestProcess process;
    const std::string folder = process.machine.linuxPath("storage");
    std::filesystem::create_directories(folder);
    // The limit that matters is that of 20 inodes, and not the size. The folder and the catalogue
    // take some of them, and the loop below uses up the rest, so no log can be created although
    // there are bytes left.
    if (mount("tmpfs", folder.c_str(), "tmpfs", 0, "size=20m,nr_inodes=20") != 0)
        GTEST_SKIP() << "no right to mount";
    const std::u16string path = u"C:\\storage\\catalogue.db";
    EXPECT_EQ(ObjectCatalogue::create(path), Rc());
    for (int i = 0; i < 20; ++i) std::ofstream(folder + "/" + std::to_string(i));  // the last ones fail
    {
        SqlDatabase sql;
        // Opening is expected to succeed; the missing room has to be reported by the first
        // statement that writes.
        EXPECT_EQ(sql.open(path), Rc());
        EXPECT_EQ(sql.run("DELETE FROM classes"), rc::diskFull);
    }
    EXPECT_EQ(umount2(folder.c_str(), MNT_DETACH), 0);
}

// Ends the process after as many steps of SQLite as ZAR_KILL_AFTER says.
int countDown(void* left) {
    // Counts down first and compares then: with 1, the first call goes on and the second one
    // kills. SIGKILL can't be caught, so neither destructors nor SQLite get to tidy up. Returning
    // 0 lets the statement continue; anything else would interrupt it.
    if (--*static_cast<int*>(left) < 0) raise(SIGKILL);
    return 0;
}

int watchSteps(sqlite3* database, char**, const void*) {
    // Static, so that one count runs on across all connections of the process instead of starting
    // again with each. ZAR_KILL_AFTER must be set before the first one opens.
    static int left = std::atoi(std::getenv("ZAR_KILL_AFTER"));
    sqlite3_progress_handler(database, 1, countDown, &left);
    return SQLITE_OK;
}

// Not a test by itself but the child process of aKillOnTheLadderLeavesItOldOrNew, which asks for
// it by name and with disabled tests allowed. Without ZAR_KILL_FOLDER it does nothing.
TEST(Catalogue, DISABLED_openUntilKilled) {
    const char* const folder = std::getenv("ZAR_KILL_FOLDER");
    if (!folder) return;
    sqlite3_auto_extension(reinterpret_cast<void (*)()>(watchSteps));
    Machine machine(std::string(folder) + "/machine");
    Present<Machine> present(machine);
    ObjectCatalogue catalogue;
    EXPECT_EQ(catalogue.open(u"C:\\storage\\catalogue.db"), Rc());
}

TEST(Catalogue, aKillOnTheLadderLeavesItOldOrNew) {
    TestProcess process;
    makeFirstStore(process);
    int kills = 0;
    // Each child gets the store as the one before left it, log included, and a few more steps to
    // live: 1, 2, 3, 5, 7, 10, 14, 19 and so on. Early steps are tried closely and later ones more
    // loosely, until the catalogue has reached the top.
    for (int steps = 1; versionOfCatalogue() < schema::top; steps += 1 + steps / 3) {
        const pid_t child = fork();
        if (child == 0) {
            setenv("ZAR_KILL_FOLDER", process.machine.folder().c_str(), 1);
            setenv("ZAR_KILL_AFTER", std::to_string(steps).c_str(), 1);
            // Starts the same program afresh, so that the child has no SQLite state that it
            // inherited through fork().
            execl("/proc/self/exe", "storage_test", "--gtest_also_run_disabled_tests",
                  "--gtest_filter=Catalogue.DISABLED_openUntilKilled", "--gtest_brief=1", nullptr);
            // Reached only if execl() failed. It leaves without running the exit handlers copied
            // from the parent, and isn't counted as a kill.
            _exit(1);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        kills += WIFSIGNALED(status);
        const std::int64_t version = versionOfCatalogue();
        EXPECT_TRUE(version == 1 || version == schema::top) << version;
    }
    // Without this the test would also pass if the very first child had got through, and no
    // interruption had been tried.
    EXPECT_GT(kills, 3);
    StorageServer server(TestStorageServer::directory);
    EXPECT_EQ(server.open(), Rc());
}

// --- The clock ---

// What is removed can't be had again once the clock is right.
TEST(Catalogue, daysPassWhateverTheClockDoes) {
    constexpr Seconds hour = 60 * 60, day = 24 * hour, year = 365 * day;
    struct {
        const char* clock;
        Seconds begun, stored;  // how far ahead it was
    } const cases[] = {
        {"right", 0, 0},
        {"two hours behind", 0, -2 * hour},
        {"a year behind", 0, -year},
        {"a year behind, and before", -year, -year},
        {"in 2016, and before", -10 * year, -10 * year},
        {"two hours ahead", 0, 2 * hour},
        {"a year ahead", 0, year},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.clock);
        TestProcess process;
        WrongClock clock;
        clock.ahead = one.begun;
        // The clock is already wrong when the server first starts, by as much as the case says in
        // begun; stored takes over only once the session and the file spaces exist.
        TestStorageServer server(
            settingsWith(process.machine, "CLASS TEN 9 9 10 10 DEFAULT\nARCHIVE TEN 10\n"));
        StorageTestClient client;
        ASSERT_EQ(client.open(server.commInfo()), Rc());
        client.mgmtClass = numberOfClass(server, u"TEN");
        const std::uint32_t fs = client.addFileSpace(u"fs"), others = client.addFileSpace(u"others");
        clock.ahead = one.stored;
        // "changed" comes twice, so that its first version is replaced while the clock is wrong,
        // just as "deleted" goes while it is.
        for (const std::u16string_view name : {u"changed", u"deleted", u"changed"})
            ASSERT_EQ(client.store(fs, u"\\", name, "x"), 0);
        ASSERT_EQ(client.expire(fs, u"\\", u"deleted"), 0);
        verb::ArchIns archive;
        archive.fsID = fs;
        archive.objType = ObjType::file;
        archive.hl = std::u16string_view(u"\\");
        archive.ll = std::u16string_view(u"archived");
        archive.mgmtClass = client.mgmtClass;
        ASSERT_EQ(client.change(archive), 0);

        // A second connection beside the server's reads the rows directly, so that backups and the
        // archive are counted by one query.
        ObjectCatalogue catalogue;
        ASSERT_EQ(catalogue.open(u"C:\\storage\\catalogue.db"), Rc());
        // The active one, what was there before, the deleted file, which may come back for longer, and the
        // archive.
        for (const auto& [days, versions] : {std::pair(0, 4), {1, 4}, {9, 4}, {11, 2}, {31, 1}}) {
            // Replaces the error of the clock, so from here on it is right but for the days that
            // pass. By day 11 the replaced version and the archive have had their ten days; by day
            // 31 the deleted file is gone too, and the active one is left.
            clock.ahead = days * day;
            // Goes into a file space of its own, so that it doesn't change the count for fs.
            ASSERT_EQ(client.store(others, u"\\", u"f", "x"), 0);
            EXPECT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
            Rc rc;
            EXPECT_EQ(catalogue.sql().value(rc, "SELECT count(*) FROM objects WHERE fileSpace = ?", fs),
                      versions)
                << days << " days later";
        }
    }
}

// A computer that was off for a week wakes with an empty battery, and is put right later.
TEST(Catalogue, aPauseBeforeAJumpMakesNothingOlder) {
    constexpr Seconds day = 24 * 60 * 60;
    TestProcess process;
    WrongClock clock;
    TestStorageServer server(settingsWith(process.machine, "CLASS TEN 9 9 10 10\n"));
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    client.mgmtClass = numberOfClass(server, u"TEN");
    const std::uint32_t fs = client.addFileSpace(u"fs");
    ASSERT_EQ(client.store(fs, u"\\", u"f", "old"), 0);
    clock.ahead = -3650 * day;
    ASSERT_EQ(client.store(fs, u"\\", u"f", "new"), 0);
    // The old version was replaced while the clock was ten years behind. The jump from there to
    // day 8 must not count as age, so its ten days run from day 8: 8 + 10 = 18, and it is there on
    // day 17 and gone on day 19.
    for (const auto& [days, versions] : {std::pair(8, 2u), {17, 2u}, {19, 1u}}) {
        clock.ahead = days * day;
        ASSERT_EQ(client.store(fs, u"\\", u"other", "x"), 0);
        EXPECT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
        EXPECT_EQ(client.find(fs, u"\\", u"f", ObjState::any).size(), versions) << days << " days later";
    }
}

// Also right after a jump, when nothing was stored since.
TEST(Catalogue, aDateMeansWhatTheClockShowedLast) {
    constexpr Seconds hour = 60 * 60, year = 365 * 24 * hour;
    TestProcess process;
    WrongClock clock;
    TestStorageServer server;
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    const std::uint32_t fs = client.addFileSpace(u"fs");
    Seconds third = 0;
    for (const auto& [ahead, content] : {std::pair(Seconds(), "1"), {-year, "2"}, {hour, "3"}}) {
        clock.ahead = ahead;
        ASSERT_EQ(client.store(fs, u"\\", u"f", content), 0);
        // Overwritten in each round, so that it ends as the time the clock showed just after "3"
        // was stored.
        third = secondsNow();
    }
    // The same date is asked for with the clock as it was, ten years behind and ten years ahead.
    // It must find the third version each time, although the second was stored under an earlier
    // date than the first.
    for (const Seconds ahead : {hour, -10 * year, 10 * year}) {
        SCOPED_TRACE(ahead);
        clock.ahead = ahead;
        verb::BackQryEnhanced3 question;
        question.fsID = fs;
        question.objType = ObjType::file;
        question.objState = ObjState::any;
        question.hl = std::u16string_view(u"\\");
        question.ll = std::u16string_view(u"f");
        question.pitRestDate = verbDate(third);
        const std::vector<FoundObject> found = client.find(question);
        ASSERT_EQ(found.size(), 1u);
        EXPECT_EQ(client.retrieve({found[0].id}), std::vector<std::string>{"3"});
    }
}

// --- Management classes ---

TEST(Catalogue, editedSettingsThinNothing) {
    TestProcess process;
    const auto settingsOf = [&](std::string_view lines) { return settingsWith(process.machine, lines); };
    const char* const many = "CLASS MANY 9 9 NOLIMIT NOLIMIT\n";
    const char* const one = "CLASS ONE 1 1 NOLIMIT NOLIMIT\n";
    const std::string first = std::string(many) + one, swapped = std::string(one) + many;

    TestStorageServer server(settingsOf(first.c_str()));
    const auto numberOfMany = [&] { return numberOfClass(server, u"MANY"); };
    const std::uint32_t number = numberOfMany();
    const dsDate activation = server.server().settings().policy.activation;
    // Setting the same lines again is no change, so the policy must keep its activation date. The
    // real changes below must move it forward.
    server.server().setSettings(settingsOf(first.c_str()));
    EXPECT_EQ(server.server().settings().policy.activation, activation);
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    const std::uint32_t fs = client.addFileSpace(u"fs");
    client.mgmtClass = number;
    // Six versions fit into the 9 of MANY but not into the 1 of ONE or OTHER. If a class were
    // known by its line, the swapped settings would leave a single one.
    for (int i = 0; i < 6; ++i) EXPECT_EQ(client.store(fs, u"\\", u"f", std::to_string(i)), 0);

    // Two lines swapped; a class removed, and its place taken; no settings at all.
    for (const std::string& lines : {swapped, one + std::string("CLASS OTHER 1 1 0 0\n"), std::string()}) {
        server.server().setSettings(settingsOf(lines.c_str()));
        StorageTestClient later;
        ASSERT_EQ(later.open(server.commInfo()), Rc());
        EXPECT_EQ(server.server().expire(), Rc());
        EXPECT_EQ(later.find(fs, u"\\", u"f", ObjState::any).size(), 6u) << lines;
        EXPECT_GT(server.server().settings().policy.activation, activation);
    }
    // The class is back after having been absent from the settings, and must get the number that
    // the stored versions still carry.
    server.server().setSettings(settingsOf(many));
    EXPECT_EQ(numberOfMany(), number);
}

TEST(Catalogue, keepsEachVersionOfADeletedFileForItsDays) {
    constexpr Seconds day = 24 * 60 * 60;
    TestProcess process;
    WrongClock clock;
    TestStorageServer server(settingsWith(process.machine, "CLASS LONG 9 9 20 5\n"));
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    client.mgmtClass = numberOfClass(server, u"LONG");
    const std::uint32_t fs = client.addFileSpace(u"fs");
    for (const char* content : {"1", "2", "3"}) ASSERT_EQ(client.store(fs, u"\\", u"f", content), 0);
    ASSERT_EQ(client.expire(fs, u"\\", u"f"), 0);
    // The class says 20 and 5. The two older versions go between day 19 and day 21; the last one
    // is still there on day 29 and gone by day 31, so it isn't cut short by the 5.
    for (const auto& [days, versions] :
         {std::pair(4, 3u), {10, 3u}, {19, 3u}, {21, 1u}, {29, 1u}, {31, 0u}}) {
        clock.ahead = days * day;
        ASSERT_EQ(client.store(fs, u"\\", u"other", "x"), 0);
        EXPECT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
        EXPECT_EQ(client.find(fs, u"\\", u"f", ObjState::any).size(), versions) << days << " days later";
    }
}

// Its days begin when it goes, and not when its class has changed.
TEST(Catalogue, keepsWhatWasDeletedAfterAChangeOfItsClass) {
    constexpr Seconds day = 24 * 60 * 60;
    TestProcess process;
    WrongClock clock;
    TestStorageServer server(settingsWith(process.machine, "CLASS LONG 9 9 30 365\nCLASS NONE 9 0 30 0\n"));
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    client.mgmtClass = numberOfClass(server, u"LONG");
    const std::uint32_t fs = client.addFileSpace(u"fs");
    for (const char* content : {"1", "2"}) ASSERT_EQ(client.store(fs, u"\\", u"f", content), 0);
    verb::BackRebind rebind;
    rebind.fsID = fs;
    rebind.objType = ObjType::file;
    rebind.hl = std::u16string_view(u"\\");
    rebind.ll = std::u16string_view(u"f");
    // Moves the file to a class that has 0 both for versions of a deleted file and for the days of
    // the last one. Neither may make it vanish at once.
    rebind.newMgmtClass = numberOfClass(server, u"NONE");
    ASSERT_EQ(client.begin(), Rc());
    ASSERT_EQ(send(client.line, rebind, Unicode::yes), Rc());
    ASSERT_EQ(client.end(), 0);

    clock.ahead = 29 * day;
    // Deleted on day 29, long after it was stored. Its 30 days count from here: 29 + 30 = 59, so
    // it is there on day 58 and gone on day 60.
    ASSERT_EQ(client.expire(fs, u"\\", u"f"), 0);
    for (const auto& [days, isThere] : {std::pair(31, true), {58, true}, {60, false}}) {
        clock.ahead = days * day;
        ASSERT_EQ(client.store(fs, u"\\", u"other", "x"), 0);
        EXPECT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
        EXPECT_EQ(!client.find(fs, u"\\", u"f", ObjState::any).empty(), isThere) << days << " days later";
    }
}

TEST(Catalogue, givesItsRoomBackOnceMostOfItHasGone) {
    TestProcess process;
    TestStorageServer server;
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    const std::uint32_t fs = client.addFileSpace(u"fs");
    ASSERT_EQ(client.store(fs, u"\\", u"f", "x"), 0);
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    // Deleting the large value leaves its pages in the file as free ones. The catalogue is then
    // mostly empty room, which cleanUp() is to give back.
    ASSERT_EQ(sql.execute("INSERT INTO facts VALUES('large', zeroblob(20000000));"
                          "DELETE FROM facts WHERE name = 'large'"),
              Rc());
    EXPECT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
    Rc rc;
    // If the query fails, the default of a million pages makes the comparison fail as well.
    EXPECT_LT(sql.value(rc, "PRAGMA page_count").value_or(1'000'000), 3000);
    // The smaller catalogue may so far be in the log only, and the file itself shrinks at a
    // checkpoint. The 0 says that no other connection blocked it, so the size measured next is the
    // final one.
    EXPECT_EQ(sql.value(rc, "PRAGMA wal_checkpoint(TRUNCATE)"), 0);
    EXPECT_LT(std::filesystem::file_size(process.machine.linuxPath("storage/catalogue.db")), 6'000'000u);
    EXPECT_EQ(client.find(fs, u"\\", u"f", ObjState::any).size(), 1u);
}

TEST(Catalogue, fewerVersionsHoldForFilesThatStayAsTheyAre) {
    TestProcess process;
    TestStorageServer server(settingsWith(process.machine, "CLASS SOME 9 9 NOLIMIT 365\n"));
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    client.mgmtClass = numberOfClass(server, u"SOME");
    const std::uint32_t fs = client.addFileSpace(u"fs");
    for (const char* content : {"1", "2", "3", "4"}) ASSERT_EQ(client.store(fs, u"\\", u"f", content), 0);
    server.server().setSettings(settingsWith(process.machine, "CLASS SOME 2 2 NOLIMIT 365\n"));
    // Something else is stored, and "f" itself isn't touched after the change. Its four versions
    // must be cut to two by the cleaning alone.
    ASSERT_EQ(client.store(fs, u"\\", u"other", "x"), 0);
    EXPECT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
    EXPECT_EQ(client.find(fs, u"\\", u"f", ObjState::any).size(), 2u);
}

// What comes back of an earlier day needs the folder with the rights of that day.
TEST(Catalogue, keepsFoldersAsLongAsWhatMayLieInThem) {
    TestProcess process;
    TestStorageServer server(settingsWith(process.machine, "CLASS FEW 2 1 30 365\n"));
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    client.mgmtClass = numberOfClass(server, u"FEW");
    const std::uint32_t fs = client.addFileSpace(u"fs");
    for (const char* content : {"1", "2", "3", "4"}) {
        ASSERT_EQ(client.store(fs, u"\\", u"f", content), 0);
        ASSERT_EQ(client.store(fs, u"\\", u"folder", content, ObjType::directory), 0);
    }
    EXPECT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
    EXPECT_EQ(client.find(fs, u"\\", u"f", ObjState::any).size(), 2u);
    // The file is cut to the 2 versions of its class, but all 4 of the folder stay: an older
    // version of the file may need any of them.
    EXPECT_EQ(client.find(fs, u"\\", u"folder", ObjState::any).size(), 4u);
}

// What is left of an object without its active version is that of a deleted one.
TEST(Catalogue, keepsNoMoreThanOfADeletedFileBehindADeletedVersion) {
    TestProcess process;
    TestStorageServer server(settingsWith(process.machine, "CLASS FEW 4 1 NOLIMIT NOLIMIT\n"));
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    client.mgmtClass = numberOfClass(server, u"FEW");
    const std::uint32_t fs = client.addFileSpace(u"fs");
    for (const char* content : {"1", "2", "3", "4"}) ASSERT_EQ(client.store(fs, u"\\", u"f", content), 0);
    // Cleans up before it lists, so that each count shows what the limits leave and not just what
    // was deleted by hand.
    const auto versions = [&] {
        EXPECT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
        return client.find(fs, u"\\", u"f", ObjState::any);
    };
    const auto remove = [&](std::uint64_t id) {
        verb::ObjectDel del;
        del.repository = Repository::backup;
        del.versId = id;
        return client.change(del);
    };
    const std::vector<FoundObject> all = versions();
    ASSERT_EQ(all.size(), 4u);
    ASSERT_EQ(remove(all[1].id), 0);  // an older one
    EXPECT_EQ(versions().size(), 3u);
    // Takes away the active version, "4". Of "1" and "3", which are left, the limit for deleted
    // files keeps one, and it must be the newer.
    ASSERT_EQ(remove(all[3].id), 0);
    const std::vector<FoundObject> left = versions();
    ASSERT_EQ(left.size(), 1u);
    EXPECT_EQ(client.retrieve({left[0].id}), std::vector<std::string>{"3"});
}

}  // namespace
}  // namespace zar
