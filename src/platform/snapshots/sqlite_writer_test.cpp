/*
 * Lets a SqliteWriter hold, copy and list a real database that somebody else is using, has just
 * closed or was killed over. That somebody is a forked process that runs SQL, reports through a
 * pipe and ends when told, or a descriptor of the test's own with locks where SQLite has its. The
 * database exists only once such a process has made it. The tests then compare the folder before
 * and after, count rows, or look at what the writer lists.
 */
#include "platform/snapshots/sqlite_writer.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <functional>
#include <map>
#include <thread>

#include "platform/files/descriptor.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

int run(sqlite3* database, const char* text) {
    return sqlite3_exec(database, text, nullptr, nullptr, nullptr);
}

// Does something with a database in another process, and the rest of it when told.
class OtherProgram {
public:
    // Returns once the child has run the text and reported it, so that a test starts from a known
    // state. No byte ever comes through the second pipe: the child's read() ends when the parent
    // closes the write end, which is why the child must close its own copy of that end first.
    OtherProgram(const std::string& file, const char* text, const std::function<void(sqlite3*)>& end) {
        int ready[2], go[2];
        if (pipe(ready) != 0 || pipe(go) != 0) return;
        child_ = fork();
        if (child_ == 0) {
            sqlite3* database = nullptr;
            char byte = 0;
            ::close(go[1]);
            const bool good =
                sqlite3_open(file.c_str(), &database) == SQLITE_OK && run(database, text) == SQLITE_OK;
            if (::write(ready[1], good ? "+" : "-", 1) != 1 || ::read(go[0], &byte, 1) < 0) _exit(1);
            end(database);
            // Skips the destructors and exit handlers that the fork copied from the test. A
            // connection that is still open is just dropped, as in a killed program.
            _exit(0);
        }
        go_ = go[1];
        ::close(go[0]);
        ::close(ready[1]);
        char byte = 0;
        EXPECT_TRUE(::read(ready[0], &byte, 1) == 1 && byte == '+');
        ::close(ready[0]);
    }
    ~OtherProgram() { finish(); }
    void finish() {
        // Covers a failed fork (-1) and a second call: the first leaves 0, so the destructor
        // closes nothing twice.
        if (child_ <= 0) return;
        ::close(go_);
        waitpid(std::exchange(child_, 0), nullptr, 0);
    }

private:
    pid_t child_ = -1;
    int go_ = -1;
};

std::string rowsOf(const std::string& file) {
    sqlite3* database = nullptr;
    std::string rows = "?";
    sqlite3_open(file.c_str(), &database);
    // The callback runs once a row and overwrites what was there, so the "ok" of the check gives
    // way to the count. Without any row, "?" stays.
    sqlite3_exec(
        database, "PRAGMA integrity_check; SELECT count(*) FROM t",
        [](void* out, int, char** values, char**) {
            *static_cast<std::string*>(out) = values[0];
            return 0;
        },
        &rows, nullptr);
    sqlite3_close(database);
    return rows;
}

class ReadingDatabases : public testing::Test {
protected:
    void SetUp() override {
#ifdef __SANITIZE_THREAD__
        GTEST_SKIP() << "the thread sanitizer lets no process start threads after a fork";
#endif
        // SQLite creates a database file but not its folder.
        machine_.write("data/other", "");
        std::filesystem::create_directory(machine_.linuxPath("copy"));
    }
    // The "-shm" files are left out because mere readers of a database in WAL mode change them,
    // too.
    std::map<std::string, std::string> content() const {
        std::map<std::string, std::string> all;
        for (const auto& entry : std::filesystem::directory_iterator(machine_.linuxPath("data")))
            if (!entry.path().string().ends_with("-shm"))
                all[entry.path().filename()] = machine_.read("data/" + entry.path().filename().string());
        return all;
    }

    TestMachine machine_;
    // Members are initialized in this order: the path needs the machine, and the component needs
    // the path.
    const std::string file_ = machine_.linuxPath("data/d.db");
    const Component component_{.name = "d.db", .files = {file_}};
    SqliteWriter writer_;
};

TEST_F(ReadingDatabases, leavesTheLogToItsOwnersWhoeverEndsLast) {
    OtherProgram owner(file_, "PRAGMA journal_mode=WAL; CREATE TABLE t(a); INSERT INTO t VALUES(1)",
                       sqlite3_close);
    // Taken while the owner still has the database open, so its log is there. The last connection
    // to close would normally move the log into the database and delete it.
    const auto before = content();
    {
        const auto hold = writer_.hold(component_, std::chrono::steady_clock::now() + 1h);
        ASSERT_TRUE(hold);
        owner.finish();
    }
    EXPECT_EQ(content(), before);
    // Only after the comparison, for this opens and closes the database itself and may clear the
    // log away.
    EXPECT_EQ(rowsOf(file_), "1");
}

TEST_F(ReadingDatabases, copiesTheJournalOfAKilledProgramAndPlaysNothingBack) {
    {
        // More than its memory takes has reached the file.
        OtherProgram killed(
            file_,
            "CREATE TABLE t(a); INSERT INTO t VALUES(1); PRAGMA cache_size=2; BEGIN;"
            "INSERT INTO t SELECT randomblob(3000) FROM (WITH RECURSIVE c(x) AS (SELECT 1 UNION ALL "
            "SELECT x+1 FROM c WHERE x<200) SELECT x FROM c)",
            [](sqlite3*) {});
    }
    // 200 rows of 3000 bytes, some 600,000 in all, can't stay in a cache of two pages. So the file
    // has pages of a transaction that never ended, and only the journal can undo them.
    const auto before = content();
    ASSERT_GT(before.at("d.db-journal").size(), 0U);
    // Who may only read the database has put a lock where writers have theirs.
    const Descriptor reader(::open(file_.c_str(), O_RDONLY | O_CLOEXEC));
    // Zeroed, since the F_OFD commands refuse a lock whose l_pid is not 0.
    struct flock lock {};
    lock.l_type = F_RDLCK;
    lock.l_start = 0x40000001;  // SQLite's
    lock.l_len = 1;
    // Such a lock belongs to the open file and not to the process, so it also conflicts with locks
    // that SQLite takes in this same process.
    ASSERT_EQ(fcntl(reader.number(), F_OFD_SETLK, &lock), 0);
    std::vector<Copied> copies;
    ASSERT_EQ(
        writer_.copy(component_, machine_.linuxPath("copy"), std::chrono::steady_clock::now() + 1h, copies),
        0U);
    EXPECT_EQ(content(), before);
    // Only the row from before BEGIN counts. The 200 others have to be undone in the copy, as the
    // original must stay as it was.
    EXPECT_EQ(rowsOf(machine_.linuxPath("copy/database")), "1");
}

// Web pages do so: between two of them nobody has it open.
TEST_F(ReadingDatabases, findsOneThatSomebodyHasJustClosed) {
    OtherProgram(file_, "CREATE TABLE t(a)", sqlite3_close).finish();
    Wanted named;
    named.folders = {file_};
    EXPECT_EQ(writer_.components(named).size(), 1U);
    named.isReplaced = true;
    EXPECT_EQ(writer_.components(named).size(), 0U) << "nobody keeps a restore from it";
    named.isReplaced = false;
    // Nothing but the age differs from the first question, so it is a recent change that makes a
    // closed database count.
    std::filesystem::last_write_time(file_, std::filesystem::file_time_type::clock::now() - 2h);
    EXPECT_EQ(writer_.components(named).size(), 0U);
}

// Somebody's database may be called so that files of others seem to belong to it.
TEST_F(ReadingDatabases, leavesAloneWhatOnlyHasSuchAName) {
    OtherProgram(file_, "CREATE TABLE t(a)", sqlite3_close).finish();
    machine_.write("data/d.db-journal/monday", "it rains");
    machine_.write("data/d.db-shm", "precious");
    machine_.write("data/d.db-wal", "precious");
    std::vector<Copied> copies;
    // Once with nobody writing, and once with a lock that makes it look as if somebody were, when
    // a journal would be expected.
    for (const bool writes : {false, true}) {
        const Descriptor writer(::open(file_.c_str(), O_RDWR | O_CLOEXEC));
        struct flock lock {};
        lock.l_type = F_WRLCK;
        lock.l_start = 0x40000001;  // SQLite's
        lock.l_len = 1;
        ASSERT_EQ(writes ? fcntl(writer.number(), F_OFD_SETLK, &lock) : 0, 0);
        std::filesystem::remove_all(machine_.linuxPath("copy"));
        std::filesystem::create_directory(machine_.linuxPath("copy"));
        copies.clear();
        ASSERT_EQ(writer_.copy(component_, machine_.linuxPath("copy"), std::chrono::steady_clock::now() + 1h,
                               copies),
                  0U);
        for (const Copied& one : copies) {
            EXPECT_NE(one.at, file_ + "-journal") << "it is a folder";
            EXPECT_FALSE(one.copy.empty()) << one.at;
        }
    }
    EXPECT_EQ(writer_.endsOfCompanions(file_), std::vector<std::string>()) << "a restore would move them";
    // The folder has to go before a file can take its name. That file then begins like a database
    // and not like a journal.
    std::filesystem::remove_all(file_ + "-journal");
    std::filesystem::copy_file(file_, file_ + "-journal");
    EXPECT_EQ(writer_.endsOfCompanions(file_), std::vector<std::string>()) << "it is a database by itself";
}

// A large one is copied while it changes, and then made like it. Its owner can do that with all who read it,
// and make it as long as he likes: it takes no room.
TEST_F(ReadingDatabases, outlivesAFileThatIsCutShortMeanwhile) {
    OtherProgram(file_, "PRAGMA page_size=4096; CREATE TABLE t(a)", sqlite3_close).finish();
    // Not every file system has files of such a length, and tells where nothing is in them.
    constexpr off_t longest = off_t{1} << 40;
    // Stays at 1 TiB if a search for data from an eighth of it finds none. Where holes are not
    // told, lseek() returns the offset itself, and 300 MiB must do.
    const Descriptor trial(::open(file_.c_str(), O_RDWR | O_CLOEXEC));
    const bool tellsHoles =
        ftruncate(trial.number(), longest) == 0 && lseek(trial.number(), longest / 8, SEEK_DATA) < 0;
    const off_t length = tellsHoles ? longest : 300 << 20;
    ASSERT_EQ(ftruncate(trial.number(), length), 0);
    const std::jthread owner([&](const std::stop_token& stop) {
        const Descriptor file(::open(file_.c_str(), O_RDWR | O_CLOEXEC));
        while (!stop.stop_requested()) {
            struct flock readers {};
            readers.l_type = F_WRLCK;
            readers.l_start = 0x40000002;  // SQLite's
            readers.l_len = 510;
            // Sets no lock, only asks whether one could be had: l_type becomes F_UNLCK if nobody
            // has a conflicting one, and otherwise describes that one.
            fcntl(file.number(), F_OFD_GETLK, &readers);
            const bool isRead = readers.l_type != F_UNLCK;
            // Cut to a quarter just while it is read, 1 TiB to 256 GiB: whoever has the rest
            // mapped gets SIGBUS on touching it.
            EXPECT_EQ(ftruncate(file.number(), isRead ? length / 4 : length), 0);
            std::this_thread::sleep_for(1ms);
            EXPECT_EQ(ftruncate(file.number(), length), 0);  // sets the time, too
            std::this_thread::sleep_for(1ms);
        }
    });
    struct stat facts {};
    while (facts.st_size < length) ASSERT_EQ(stat(file_.c_str(), &facts), 0);
    for (int round = 0; round < 30; ++round) {
        const std::string at = "copy/" + std::to_string(round);
        std::vector<Copied> copies;
        std::filesystem::create_directory(machine_.linuxPath(at));
        // Any result will do, for the file never keeps still. What counts is that the process
        // survives all 30 rounds.
        static_cast<void>(
            writer_.copy(component_, machine_.linuxPath(at), std::chrono::steady_clock::now() + 1s, copies));
    }
}

}  // namespace
}  // namespace zar
