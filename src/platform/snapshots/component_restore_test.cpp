/*
 * Restores a folder `db` and a file `log` on a test machine, in good order, undone or killed, and
 * compares all that is in both with an expected text. The fixture lays out the old files and
 * describes a program, Shop, that is no more than a file which its commands make and remove.
 * Killed restores run in forked children, which leave without end() or are killed at a chosen
 * system call. The parent shares only the disk with them: it changes files as others would, and
 * endKilledRestores() or the next restore settles the rest.
 */
#include "platform/snapshots/component_restore.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <map>
#include <set>

#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/processes/sync.h"
#include "platform/snapshots/sqlite_writer.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// The calls at whose entry endsBefore() may kill. Some architectures have only the forms that end
// in "at", hence the condition around the others.
const std::set<std::uint64_t> changes = {
#ifdef SYS_rename
    SYS_rename,    SYS_unlink,   SYS_mkdir,    SYS_rmdir,
#endif
    SYS_renameat2, SYS_renameat, SYS_unlinkat, SYS_mkdirat,
};

class ComponentRestores : public testing::Test {
protected:
    ComponentRestores() {
        put("db/one", "old");
        put("db/deep/two", "old");
        put("log", "old");
        // The program "runs" while the file `running` exists: the stop command removes it and the
        // start command makes it, so a test sees from the file which command came last.
        put("../machine/outside/shop", "writer Shop\ncomponent stock\nfiles " + at("db") + "\nfiles " +
                                           at("log") + "\nstop rm '" + at("running") + "'\nstart touch '" +
                                           at("running") + "'\n");
        put("running", "");
    }

    std::string at(const std::string& name) const { return machine_.linuxPath(name); }
    void put(const std::string& name, std::string_view text) { machine_.write(name, text); }
    // Restored files have the times of their originals.
    void bring(const std::string& name) {
        putOlder(name, "new");
        // What tells a restored file from one that somebody moved there is this call, not its
        // time: a file from putOlder() alone counts as somebody else's in
        // takeAwayOnlyWhatTheyHaveBrought.
        const HANDLE file = CreateFileW(pathMap().toWindows(at(name)).c_str(), GENERIC_READ, FILE_SHARE_READ,
                                        nullptr, OPEN_EXISTING, 0, nullptr);
        ReplacedFolders::comes(file);
        CloseHandle(file);
    }
    void putOlder(const std::string& name, std::string_view text) {
        put(name, text);
        fs::last_write_time(at(name), fs::file_time_type::clock::now() - std::chrono::hours(24));
    }
    // Every file with what is in it.
    std::string all() const {
        // The map sorts the names, so equal trees give equal texts. Empty folders don't show in
        // it.
        std::map<std::string, std::string> files;
        for (const std::string top : {"db", "log"})
            if (fs::is_regular_file(at(top))) files[top] = machine_.read(top);
        // This throws where `db` is missing, so tests that expect no folder ask fs::exists()
        // instead.
        for (const auto& entry : fs::recursive_directory_iterator(at("db")))
            if (entry.is_regular_file()) {
                const std::string name = entry.path().lexically_relative(at("")).string();
                files[name] = machine_.read(name);
            }
        std::string text;
        for (const auto& [name, content] : files) text += name + "=" + content + " ";
        return text;
    }
    std::unique_ptr<Writer> shop() const {
        for (std::unique_ptr<Writer>& writer : machineWriters())
            if (writer->name() == "Shop") return std::move(writer);
        return nullptr;
    }
    std::vector<ComponentRestore::Place> places() const {
        return {{at("db"), at("db"), true}, {at("log"), at("log"), false}};
    }
    // Brings fewer files than were there: `db/deep/two` doesn't come back, so a restore that
    // succeeds must also have removed what it did not bring.
    DWORD restore(bool succeeds) {
        ComponentRestore work(nullptr, places());
        if (const DWORD error = work.begin()) return error;
        EXPECT_FALSE(fs::exists(at("db/one")) || fs::exists(at("log")));
        bring("db/one");
        bring("log");
        return work.end(succeeds);
    }
    // A restore that is killed when it is about to rename, make or remove for the n-th time. Whether it came
    // to its end before.
    bool endsBefore(int change) {
        const pid_t child = fork();
        if (child == 0) {
            ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
            // Stops here until the parent has set its options, so that no call of the restore is
            // missed.
            raise(SIGSTOP);
            _exit(restore(true) == 0 ? 0 : 1);
        }
        int status = 0;
        waitpid(child, &status, 0);
        ptrace(PTRACE_SETOPTIONS, child, nullptr, PTRACE_O_TRACESYSGOOD);
        while (WIFSTOPPED(status) && change > 0) {
            // Runs on to the next entry into a system call or the next return from one. Signals on
            // the way are not passed on.
            ptrace(PTRACE_SYSCALL, child, nullptr, nullptr);
            waitpid(child, &status, 0);
            __ptrace_syscall_info call = {};
            if (WIFSTOPPED(status)) ptrace(PTRACE_GET_SYSCALL_INFO, child, sizeof call, &call);
            // Only entries count, or each call would count twice. With `change` 1 the loop ends at
            // the entry of the first rename, which has not happened yet when the kill comes. If
            // the child has ended, `call` is still zero and nothing is counted.
            change -= call.op == PTRACE_SYSCALL_INFO_ENTRY && changes.contains(call.entry.nr);
        }
        if (!WIFSTOPPED(status)) {
            EXPECT_EQ(status, 0);
            return true;
        }
        kill(child, SIGKILL);
        // Once this returns the child's descriptors are closed, and the locks that hung on them
        // are gone, so the caller can settle what is left.
        waitpid(child, &status, 0);
        return false;
    }

    // A restore without an end, which has brought these.
    bool isKilledWith(const std::vector<std::string>& files, std::unique_ptr<Writer> writer) {
        return isKilledWith(files, std::move(writer), places());
    }
    bool isKilledWith(const std::vector<std::string>& files, std::unique_ptr<Writer> writer,
                      const std::vector<ComponentRestore::Place>& to) {
        const pid_t child = fork();
        if (child == 0) {
            ComponentRestore work(std::move(writer), to);
            if (work.begin() != 0) _exit(1);
            for (const std::string& file : files) bring(file);
            // _exit() runs no destructors, so `work` has no chance to put anything back: for the
            // disk this is the same as a kill.
            _exit(0);
        }
        int status = 0;
        waitpid(child, &status, 0);
        return status == 0;
    }
    // Files' times go by a slow clock: it moves on first.
    void putLater(const std::string& name, std::string_view text) {
        const auto write = [&] {
            put(name, text);
            return fs::last_write_time(at(name));
        };
        // Writes again until the time differs from that of the first write. Files that were
        // written before the call are then surely older than this one, even if all happened within
        // one tick.
        for (const auto first = write(); write() == first;) {
        }
    }

    static constexpr char before[] = "db/deep/two=old db/one=old log=old ";
    // Without `db/deep/two`, which restore() does not bring.
    static constexpr char after[] = "db/one=new log=new ";
    TestMachine machine_;
};

// For tests that fork and go on working in the child.
struct KilledRestores : ComponentRestores {
    void SetUp() override {
#ifdef __SANITIZE_THREAD__
        GTEST_SKIP() << "the thread sanitizer lets no process start threads after a fork";
#endif
    }
};

TEST_F(ComponentRestores, replaceAllOrNothing) {
    // This lies in `db` like any other file: an undone restore must leave it, and one that
    // succeeds must take it away with the rest.
    put("db/.zar-before-restore/rest", "of an older program");
    put("../machine/restores/0123456789abcdef.yrekzU", "of one that was killed before it began");
    const std::string then = all();
    EXPECT_EQ(restore(false), 0u);
    EXPECT_EQ(all(), then);
    EXPECT_EQ(restore(true), 0u);
    EXPECT_EQ(all(), after);
    // Now only `log` is there, so one restore has to put one place back and leave the other one
    // empty.
    fs::remove_all(at("db"));
    EXPECT_EQ(restore(false), 0u);
    EXPECT_FALSE(fs::exists(at("db"))) << "what was not there is not there again";
    EXPECT_TRUE(RestoreRecord::all().empty());
    EXPECT_TRUE(fs::is_empty(at("../machine/restores")));
}

TEST_F(ComponentRestores, haveChangedNothingWhereNothingCanBeNoted) {
    // A file stands where the folder of the records belongs, so no record can be made, not even by
    // root. begin() must fail before it moves anything, and end() after that has nothing to undo.
    put("../machine/restores", "as if the disk was full");
    ComponentRestore work(nullptr, places());
    EXPECT_NE(work.begin(), 0u);
    EXPECT_EQ(work.end(false), 0u);
    EXPECT_EQ(work.files(), ComponentRestore::Files::asBefore);
    EXPECT_EQ(all(), before);
}

// Whatever it was just doing.
TEST_F(KilledRestores, endWholeWhereverTheyAreKilled) {
    std::size_t old = 0, made = 0;
    bool ended = false;
    // Each round kills one change later than the one before, until a restore gets to its end.
    // After each the files must be all old or all new, never a mixture, and the old ones are laid
    // out again for the next round.
    for (int change = 1; !ended; ++change) {
        ended = endsBefore(change);
        endKilledRestores();
        ASSERT_TRUE(all() == before || all() == after) << "killed before change " << change << ": " << all();
        ASSERT_TRUE(RestoreRecord::all().empty()) << change;
        ++(all() == before ? old : made);
        fs::remove_all(at("db"));
        put("db/one", "old");
        put("db/deep/two", "old");
        put("log", "old");
    }
    // Both ways must have been taken, or the loop has shown little. The last round was not killed
    // and counts as made, so more than one means that at least one killed restore was brought
    // forward to its end.
    EXPECT_GT(old, 5u);
    EXPECT_GT(made, 1u);
}

// Somebody has found the new files good, and has worked with them for a week.
TEST_F(KilledRestores, leaveWhatWasUsedSinceTheyWereKilled) {
    ASSERT_TRUE(isKilledWith({"db/one", "log"}, nullptr));
    // One file that is younger than the restore is enough to count as use. Then the new files
    // stay, the answer is empty, and the old ones are kept beside them under names with
    // `.before-restore`.
    putLater("db/two", "work of a week");
    EXPECT_TRUE(endKilledRestores().empty());
    EXPECT_EQ(all(), "db/one=new db/two=work of a week log=new ");
    EXPECT_EQ(machine_.read("db.before-restore/one"), "old");
    EXPECT_EQ(machine_.read("db.before-restore/deep/two"), "old");
    EXPECT_EQ(machine_.read("log.before-restore"), "old");
    EXPECT_TRUE(RestoreRecord::all().empty()) << "settled for good";
}

// There it can't go beside the folder, where the next restore would have left it.
TEST_F(KilledRestores, keepWhatWasThereOnADiskOfItsOwn) {
    // The mount hides the old `db`, so `one` is written again below. A mount point can't be
    // renamed, and what was in it can't be renamed to another disk.
    if (mount("none", at("db").c_str(), "tmpfs", 0, "size=1m") != 0) GTEST_SKIP() << "no right to mount";
    put("db/one", "old");
    EXPECT_TRUE(isKilledWith({"db/one", "log"}, nullptr));
    putLater("db/two", "work of a week");
    // Before its own work this restore settles the killed one. `db/two` counts as use, so the
    // older files go to `db/.before-restore`, and undoing this restore leaves `db/two` where it
    // is.
    EXPECT_EQ(restore(false), 0u);
    EXPECT_EQ(machine_.read("db/two"), "work of a week");
    // Replaces all in `db`, `two` included, but not the `.before-restore` that the earlier one
    // left.
    EXPECT_EQ(restore(true), 0u);
    EXPECT_EQ(all(), "db/.before-restore/one=old db/one=new log=new ");
    // Detached, it goes even if something still has a file open there.
    EXPECT_EQ(umount2(at("db").c_str(), MNT_DETACH), 0);
}

// Half a database may start, and lacks the rest.
TEST_F(KilledRestores, leaveNoHalfWhereNothingWas) {
    fs::remove_all(at("db"));
    fs::remove(at("log"));
    // Only one of the two places has come, and there is nothing old to return to. Unused, the half
    // is removed; with later work in it, as below, it stays.
    ASSERT_TRUE(isKilledWith({"db/one"}, nullptr));
    EXPECT_FALSE(endKilledRestores().empty());
    EXPECT_FALSE(fs::exists(at("db")));
    ASSERT_TRUE(isKilledWith({"db/one"}, nullptr));
    putLater("db/two", "work of a week");
    EXPECT_TRUE(endKilledRestores().empty());
    EXPECT_EQ(all(), "db/one=new db/two=work of a week ");
    EXPECT_TRUE(RestoreRecord::all().empty());
    fs::remove_all(at("db"));
    ASSERT_TRUE(isKilledWith({"db/one"}, nullptr));
    ASSERT_EQ(RestoreRecord::all().size(), 1u);
    // The name with the record's id ties the folder to its record, and is there even though
    // nothing had to go aside. Without it the record no longer speaks for this folder, and what is
    // in it stays.
    ASSERT_TRUE(fs::remove(at("db/.zar-before-restore." + RestoreRecord::all().front().id)));
    endKilledRestores();
    EXPECT_EQ(all(), "db/one=new ") << "somebody else has restored it meanwhile";
}

// A program of the folder's owner writes while they come, and so does somebody whose folder she moved there.
TEST_F(KilledRestores, takeAwayNothingThatOthersWrite) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    ComponentRestore work(nullptr, places());
    ASSERT_EQ(work.begin(), 0u);
    bring("db/one");
    // Belongs to the same user as the folder, so it goes when the restore is undone. Being younger
    // does not protect it here, since this restore lives and is ended by end(false).
    putLater("db/hers", "");
    putLater("db/moved/thesis", "his");
    // Another owner makes the difference: this file is kept under `db.put-there-since`, with its
    // path below the folder.
    ASSERT_EQ(chown(at("db/moved/thesis").c_str(), 12345, 12345), 0);
    EXPECT_EQ(work.end(false), 0u);
    EXPECT_EQ(all(), before);
    EXPECT_EQ(machine_.read("db.put-there-since/moved/thesis"), "his");
    EXPECT_FALSE(fs::exists(at("db.put-there-since/hers")));
}

// Somebody has moved them there since, and has not used them yet.
TEST_F(KilledRestores, takeAwayOnlyWhatTheyHaveBrought) {
    ASSERT_TRUE(isKilledWith({"db/one", "db/deep/two", "log"}, nullptr));
    // With a time of yesterday these don't count as use, so the old files come back. They were not
    // announced as restored either, so they must not be removed.
    putOlder("db/deep/moved", "mine");
    putOlder("moved", "mine");
    // Takes the place of the restored `log` under the same name: the name alone doesn't show that
    // a file was brought.
    fs::rename(at("moved"), at("log"));
    EXPECT_FALSE(endKilledRestores().empty());
    EXPECT_EQ(all(), before);
    EXPECT_EQ(machine_.read("db.put-there-since/deep/moved"), "mine");
    EXPECT_FALSE(fs::exists(at("db.put-there-since/one")));
    EXPECT_EQ(machine_.read("log.put-there-since"), "mine");
    fs::remove_all(at("db"));
    fs::remove(at("log"));
    // Nothing was there before, so nothing needs the place: the brought files go, and the moved
    // one stays where it is instead of going to `db.put-there-since`.
    ASSERT_TRUE(isKilledWith({"db/one", "db/deep/two"}, nullptr));
    putOlder("db/deep/moved", "mine");
    EXPECT_FALSE(endKilledRestores().empty());
    EXPECT_EQ(all(), "db/deep/moved=mine ") << "where nothing was";
    EXPECT_TRUE(RestoreRecord::all().empty());
}

// It would spoil any other database that comes beside it.
TEST_F(KilledRestores, leaveNoLogWithoutItsDatabase) {
    const std::string database = at("shop.db"), log = at("shop.db-wal");
    // The database itself never comes and neither file was there before, so the log must go
    // although it is complete in itself.
    ASSERT_TRUE(isKilledWith({"shop.db-wal"}, nullptr, {{database, database, false}, {log, log, false}}));
    EXPECT_TRUE(fs::exists(log));
    EXPECT_FALSE(endKilledRestores().empty());
    EXPECT_FALSE(fs::exists(log));
}

// What is written to a file that was taken away is lost.
TEST_F(KilledRestores, takeNoDatabaseAwayUnderAProgram) {
    ASSERT_TRUE(isKilledWith({"log"}, nullptr));
    // The length 16 takes in the zero byte after the 15 characters, as a SQLite file begins with
    // both.
    const std::string text = std::string("SQLite format 3", 16) + "1234";
    putOlder("log", text);
    // Stands for the program. The file's time is old, so only this open descriptor can keep it
    // from being taken away.
    const Descriptor program(::open(at("log").c_str(), O_RDWR | O_CLOEXEC));
    if (!isDatabaseOpen(at("log").c_str())) GTEST_SKIP() << "this disk does not tell who has a file open";
    EXPECT_TRUE(endKilledRestores().empty());
    EXPECT_EQ(machine_.read("log"), text);
    EXPECT_EQ(machine_.read("log.before-restore"), "old");
}

// Such as one that starts by itself after a power cut.
TEST_F(KilledRestores, letNoProgramStartBeforeAllIsThere) {
    if (geteuid() != 0) GTEST_SKIP() << "only root enters a closed folder";
    const auto rights = [&] { return fs::status(at("db")).permissions(); };
    const fs::perms then = rights();
    // With a writer, the folder has no rights at all from begin() on, and a kill leaves it so.
    // endKilledRestores() has to give them back together with the files.
    ASSERT_TRUE(isKilledWith({"db/one"}, shop()));
    EXPECT_EQ(rights(), fs::perms::none);
    EXPECT_FALSE(endKilledRestores().empty());
    EXPECT_EQ(all(), before);
    EXPECT_EQ(rights(), then);
    ComponentRestore work(shop(), places());
    ASSERT_EQ(work.begin(), 0u);
    bring("db/one");
    bring("log");
    // Still closed when all files have come: only end() opens it.
    EXPECT_EQ(rights(), fs::perms::none);
    EXPECT_EQ(work.end(true), 0u);
    EXPECT_EQ(all(), after);
    EXPECT_EQ(rights(), then);
}

// With half of its files a program does not start, but notes that it has tried.
TEST_F(KilledRestores, bringBackWhatWasThereAfterAStartThatFailed) {
    // `without` and `touched` name what a mere start of this program writes. Younger files there
    // are no work, so they don't keep the half-restored files in place.
    put("../machine/outside/shop", "writer Shop\ncomponent stock\nfiles " + at("db") + "\nfiles " +
                                       at("log") + "\nwithout " + at("db/note") + "\ntouched " +
                                       at("db/wal") + "\nstop rm '" + at("running") + "'\nstart touch '" +
                                       at("running") + "'\n");
    ASSERT_TRUE(isKilledWith({"db/one"}, shop()));
    putLater("db/note", "started");
    putLater("db/wal/1", "began to look at it");
    EXPECT_FALSE(endKilledRestores().empty());
    EXPECT_EQ(all(), before);
    ASSERT_TRUE(isKilledWith({"db/one"}, nullptr));
    // This file is younger too, but empty. `log` was not brought, and a program that makes it anew
    // has not yet put work into it.
    putLater("log", "");
    EXPECT_FALSE(endKilledRestores().empty()) << "a database that is missing is made anew";
    EXPECT_EQ(all(), before);
}

// MariaDB writes to files that all tables share, also when it can't start. Whether there is work among that
// nobody can tell.
TEST_F(KilledRestores, bringBackWhatWasThereAfterAStartOfMariaDb) {
    put("db/ibdata1", "old");
    // Without `db/mysql` among the restored files. The younger `ibdata1` is then no sign of work,
    // and nothing of the new files is kept.
    ASSERT_TRUE(isKilledWith({"db/ibdata1", "db/one"}, nullptr));
    putLater("db/ibdata1", "began to look at it");
    put("db/aria_log.00000001", "began to look at it");
    EXPECT_FALSE(endKilledRestores().empty());
    EXPECT_EQ(all(), "db/deep/two=old db/ibdata1=old db/one=old log=old ");
    EXPECT_FALSE(fs::exists(at("db.half-restored"))) << "without accounts it can't have run";
    // Now the accounts are there, so the program may really have run. The old files still come
    // back, but the new ones are kept in `db.half-restored`.
    ASSERT_TRUE(isKilledWith({"db/ibdata1", "db/one", "db/mysql/db"}, nullptr));
    putLater("db/ibdata1", "began to look at it");
    put("db/ib_logfile0", "began to look at it");
    EXPECT_FALSE(endKilledRestores().empty());
    EXPECT_EQ(all(), "db/deep/two=old db/ibdata1=old db/one=old log=old ");
    EXPECT_EQ(machine_.read("db.half-restored/ibdata1"), "began to look at it");
    EXPECT_EQ(machine_.read("db.half-restored/one"), "new");
    fs::remove_all(at("db.half-restored"));
    ASSERT_TRUE(isKilledWith({"db/ibdata1", "db/mysql/db"}, nullptr));
    putLater("db/ibdata1", "began to look at it");
    ASSERT_EQ(RestoreRecord::all().size(), 1u);
    // Lays out what a kill in the middle of that leaves: the folder with the record's id exists
    // and holds `mysql`, while `ibdata1` is still in its place. The next run must go on from there
    // and bring both parts together.
    const std::string half = at("db/.zar-half-restored." + RestoreRecord::all().front().id);
    ASSERT_TRUE(fs::create_directory(half));
    fs::rename(at("db/mysql"), half + "/mysql");
    EXPECT_FALSE(endKilledRestores().empty()) << "killed once more";
    EXPECT_EQ(all(), "db/deep/two=old db/ibdata1=old db/one=old log=old ");
    EXPECT_EQ(machine_.read("db.half-restored/mysql/db"), "new");
    EXPECT_EQ(machine_.read("db.half-restored/ibdata1"), "began to look at it");
    ASSERT_TRUE(isKilledWith({"db/ibdata1", "db/one"}, nullptr));
    // A table's own file is not shared, so a younger one does count as work, and the new files
    // stay.
    putLater("db/t.ibd", "work of a week");
    EXPECT_TRUE(endKilledRestores().empty());
    EXPECT_EQ(all(), "db/ibdata1=new db/one=new db/t.ibd=work of a week ");
    EXPECT_EQ(machine_.read("db.before-restore/ibdata1"), "old");
}

// Who owns the folder sees in the one name what the other will be.
TEST_F(KilledRestores, moveNothingByALinkOfTheOwners) {
    put("db/ibdata1", "old");
    ASSERT_TRUE(fs::create_directory(at("elsewhere")));
    ASSERT_TRUE(isKilledWith({"db/ibdata1", "db/mysql/db"}, nullptr));
    putLater("db/ibdata1", "began to look at it");
    put("db/ib_logfile0", "began to look at it");
    const std::vector<RestoreRecord> left = RestoreRecord::all();
    ASSERT_EQ(left.size(), 1u);
    // The id can be read from the names in the folder, so this name is known in advance. If the
    // link were followed, the half-restored files would land in `elsewhere`; so nothing is moved,
    // and the answer names no place as brought back.
    fs::create_directory_symlink(at("elsewhere"), at("db/.zar-half-restored." + left.front().id));
    EXPECT_TRUE(endKilledRestores().empty());
    EXPECT_TRUE(fs::is_empty(at("elsewhere")));
}

TEST_F(KilledRestores, bringBackWhatWasThereAfterAStartOfMariaDbWithoutItsAccounts) {
    const auto putOld = [&] {
        for (const std::string name : {"db/ibdata1", "db/#innodb_redo/1", "db/mysql/db", "log"})
            put(name, "old");
    };
    fs::remove_all(at("db"));
    putOld();
    const std::string then = all();
    int started = 0;
    for (int change = 1; !endsBefore(change); ++change) {
        const std::vector<RestoreRecord> left = RestoreRecord::all();
        // Plays a start of the program just when the old files are aside and the accounts have not
        // come. It makes the shared files anew where they are missing, and these must not pass for
        // work.
        if (!left.empty() && left.front().phase != RestoreRecord::Phase::complete &&
            left.front().hasAnythingAside() && !fs::exists(at("db/mysql"))) {
            ++started;
            for (const std::string name : {"db/ibdata1", "db/#innodb_redo/1"})
                if (!fs::exists(at(name))) putLater(name, "made anew");
        }
        endKilledRestores();
        ASSERT_TRUE(all() == then || all() == after) << "killed before change " << change << ": " << all();
        fs::remove_all(at("db"));
        putOld();
    }
    // At least three kills must have hit that state, or the test has not shown what it is for.
    EXPECT_GT(started, 2);
}

TEST_F(ComponentRestores, endWithWhatKilledBackupsHaveLeft) {
    // endKilledRestores() clears this folder as well, but a snapshot is no restore, so the answer
    // stays empty.
    put("../machine/snapshots/673b9508-8e30-4226-bfbb-3923c5170159/0.0/0", "the copy of a database");
    EXPECT_TRUE(endKilledRestores().empty());
    EXPECT_TRUE(fs::is_empty(at("../machine/snapshots")));
}

// A snapshot of a program that ran has the number of its process.
TEST_F(ComponentRestores, startProgramsWithoutWhatTheyNotedThen) {
    const std::string pid = at("db/pid"), running = at("running");
    // The list command names the component only while the program runs. The doubled backslashes
    // reach printf, which makes line ends of them, so `more` has to be written in the same way.
    // The start command does nothing while the pid file exists.
    const auto putWith = [&](const std::string& more) {
        put("../machine/outside/shop", "writer Shop\nruns platform_test\nlist [ ! -e '" + running +
                                           "' ] || printf 'component stock\\nfiles " + at("db") + more +
                                           "\\nwithout " + pid + "\\nwithout " + at("db/one") +
                                           "\\n'\nstop rm '" + running + "'\nstart [ ! -e '" + pid +
                                           "' ] && touch '" + running + "'\n");
    };
    // With `log` the component reaches beyond `db`, so the program is not stopped at all and
    // isAnyLeft() says so.
    putWith("\\nfiles " + at("log"));
    {
        const StoppedPrograms stopped(at("db"));
        EXPECT_TRUE(stopped.isAnyLeft()) << "its log would stay as it is";
        EXPECT_TRUE(fs::exists(running));
    }
    putWith("");
    {
        const StoppedPrograms stopped(at("db"));
        EXPECT_FALSE(stopped.isAnyLeft());
        EXPECT_FALSE(fs::exists(running));
        // Comes as if out of the snapshot while the program is stopped. The destructor must remove
        // it before it starts the program, or the start command would refuse. `db/one` is named by
        // `without` too, but was there at the stop, and stays.
        put("db/pid", "1");
    }
    EXPECT_TRUE(fs::exists(running));
    EXPECT_TRUE(fs::exists(at("db/one"))) << "this stays when it is stopped";
    EXPECT_TRUE(fs::is_empty(at("../machine/stopped")));
}

TEST_F(ComponentRestores, touchNothingOfAProgramThatGivesNoAnswer) {
    // The list command fails, so it can't be known what the program works with. begin() then
    // refuses, with all files in place.
    put("../machine/outside/shop", "writer Shop\nlist exit 1\n");
    EXPECT_EQ(ComponentRestore(shop(), places()).begin(), DWORD{ERROR_BUSY});
    EXPECT_EQ(all(), before);
}

TEST_F(ComponentRestores, takeTurns) {
    const Descriptor reader(::open(at("db").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // Held by this process on the folder itself; begin() must not be hindered by it.
    ASSERT_EQ(flock(reader.number(), LOCK_EX), 0) << "whoever may look into a folder can do that";
    ComponentRestore first(nullptr, places());
    ASSERT_EQ(first.begin(), 0u);
    put("db/one", "new");
    put("log", "new");
    removeLeftNames();  // as each server does whose client shares memory with it
    // The second restore is in the same process, so the turns must hold there as well as between
    // processes.
    EXPECT_EQ(ComponentRestore(nullptr, places()).begin(), DWORD{ERROR_LOCK_VIOLATION});
    EXPECT_TRUE(endKilledRestores().empty()) << "it lives";
    EXPECT_EQ(first.end(true), 0u);
    EXPECT_EQ(all(), after);
}

// It locks the folder itself.
TEST_F(KilledRestores, takeTurnsWithEarlierReleases) {
    int said[2];
    ASSERT_EQ(pipe(said), 0);
    const pid_t earlier = fork();
    if (earlier == 0) {
        const int folder = ::open(at("db").c_str(), O_RDONLY | O_DIRECTORY);
        // Unlike in takeTurns, another process holds this lock, and here begin() must respect it.
        const char isLocked = flock(folder, LOCK_EX) == 0;
        while (write(said[1], &isLocked, 1) == 1) pause();
        _exit(1);
    }
    // With this end closed, the read below gets an end of file instead of waiting forever, should
    // the child die early.
    close(said[1]);
    char isLocked = 0;
    EXPECT_EQ(read(said[0], &isLocked, 1), 1);
    close(said[0]);
    EXPECT_TRUE(isLocked);
    EXPECT_EQ(ComponentRestore(nullptr, places()).begin(), DWORD{ERROR_LOCK_VIOLATION});
    kill(earlier, SIGKILL);
    waitpid(earlier, nullptr, 0);
    EXPECT_EQ(ComponentRestore(nullptr, places()).begin(), 0u);
}

// The one that comes after a killed one starts what that has stopped.
TEST_F(KilledRestores, letProgramsGoOnThatAKilledOneStopped) {
    const pid_t child = fork();
    if (child == 0) {
        ComponentRestore work(shop(), places());
        (void)work.begin();
        _exit(0);  // without an end
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_FALSE(fs::exists(at("running")));
    // Still finds the program stopped by the killed one. It stays stopped while this restore
    // works, and end() starts it.
    ComponentRestore work(shop(), places());
    ASSERT_EQ(work.begin(), 0u);
    put("db/one", "new");
    put("log", "new");
    EXPECT_FALSE(fs::exists(at("running")));
    EXPECT_EQ(work.end(true), 0u);
    EXPECT_TRUE(fs::exists(at("running")));
    EXPECT_EQ(all(), after);
}

// What it had just called to stop a program does so without it.
TEST_F(KilledRestores, letAProgramGoOnThatIsStillBeingStopped) {
    // The stop command reports `stopping`, then waits for `go`, so the test can kill its caller in
    // the middle of it. The command lives on by itself and removes `running` only later.
    put("../machine/outside/shop",
        "writer Shop\ncomponent stock\nfiles " + at("db") + "\nstop cd '" + at("") +
            "'; touch stopping; until [ -e go ]; do sleep 0.01; done; rm running; touch stopped\nstart cd '" +
            at("") + "'; touch running started\n");
    const auto inAChild = [](const auto& work) {
        const pid_t child = fork();
        if (child == 0) {
            work();
            _exit(0);
        }
        return child;
    };
    const auto isThere = [&](const std::string& name) { return fs::exists(at(name)); };
    const auto hasEnded = [](pid_t child) {
        siginfo_t info{};
        // WNOWAIT leaves the child to the waitpid() that follows, and si_pid stays 0 while it
        // runs. The loops below ask this so that they end if a child dies before its sign comes.
        return waitid(P_PID, static_cast<id_t>(child), &info, WEXITED | WNOHANG | WNOWAIT) != 0 ||
               info.si_pid == child;
    };
    const pid_t killed = inAChild([&] { (void)ComponentRestore(shop(), places()).begin(); });
    while (!isThere("stopping") && !hasEnded(killed)) {
    }
    ASSERT_TRUE(isThere("stopping"));
    kill(killed, SIGKILL);
    waitpid(killed, nullptr, 0);
    const pid_t next = inAChild([] { endKilledRestores(); });
    // Looks among the open files of the other process for one whose name ends in `.programs`, the
    // sign that it has come to the stopped programs. Descriptors may close meanwhile, so errors
    // only end or skip the search.
    const auto waits = [&] {
        std::error_code error;
        for (fs::directory_iterator one("/proc/" + std::to_string(next) + "/fd", error), end;
             !error && one != end; one.increment(error))
            if (std::error_code none; fs::read_symlink(*one, none).extension() == ".programs") return true;
        return false;
    };
    while (!waits() && !hasEnded(next)) {
    }
    // Not before the next one has got that far, or it could find the stop already done.
    put("go", "");
    waitpid(next, nullptr, 0);
    // If the start had come before the end of the stop, the late `rm` would have taken `running`
    // away again.
    while (!isThere("stopped")) {
    }
    EXPECT_TRUE(isThere("running"));
    EXPECT_TRUE(RestoreRecord::all().empty());
}

// Somebody may have given the name to another one's folder.
TEST_F(ComponentRestores, whatWasSomebodyElsesStays) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    ASSERT_EQ(chown(at("db").c_str(), 12345, 12345), 0);
    {
        ComponentRestore work(nullptr, places());
        ASSERT_EQ(work.begin(), 0u);
        bring("db/one");
        bring("log");
        // The folder changes hands between begin() and end(). The old files belonged to another
        // user, so success doesn't remove them: they are kept beside it, with their former owner
        // and closed to all others.
        ASSERT_EQ(chown(at("db").c_str(), 23456, 23456), 0);
        EXPECT_EQ(work.end(true), 0u);
    }
    EXPECT_EQ(all(), "db/one=new log=new ");
    EXPECT_EQ(machine_.read("db.before-restore/one") + machine_.read("db.before-restore/deep/two"), "oldold");
    struct stat kept {};
    ASSERT_EQ(lstat(at("db.before-restore").c_str(), &kept), 0);
    EXPECT_EQ(kept.st_uid, 12345u);
    EXPECT_EQ(kept.st_mode & 0777, 0700u);
}

}  // namespace
}  // namespace zar
