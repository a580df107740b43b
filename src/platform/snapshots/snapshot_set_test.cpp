/*
 * Takes snapshots of throwaway disks and machines and compares what they show with files changed
 * since. Most tests write "then", take a set, write "now" and read the old text through the
 * snapshot's device name, so snapshot and path map are tried together. Tests with databases run a
 * writer in a forked process and check the sums and the structure of what was caught. Others cover
 * sets that outlive their object, storage systems described by a text, and the store of set
 * records. A disk is declared before the machine that maps it, and a set after both, so that they
 * end in reverse order.
 */
#include "platform/snapshots/snapshot_set.h"

#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/wait.h>

#include <algorithm>

#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/snapshots/text_writer.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/volumes/test_disk.h"

namespace zar {
namespace {

// A machine whose drive D: is a disk.
class DiskMachine {
public:
    // Maps D: to the folder where the disk is mounted. A path built by path() and a name below D:
    // therefore reach the same file, one the Linux way and one through the platform.
    explicit DiskMachine(const TestDisk& disk) : root_(disk.directory()) {
        machine_.machine().paths().mapDrive(u'D', root_);
    }
    void write(const std::string& name, std::string_view text) {
        // Parents are made first, as an ofstream makes no folders. The stream is a temporary, so
        // the text is flushed and the file closed before write() returns, and a snapshot taken
        // next has all of it.
        std::filesystem::create_directories(std::filesystem::path(root_ + "/" + name).parent_path());
        std::ofstream(root_ + "/" + name) << text;
    }
    std::string path(const std::string& name) const { return root_ + "/" + name; }
    TestMachine& machine() { return machine_; }

private:
    TestMachine machine_;
    const std::string root_;
};

// Answers "?" when the file can't be opened or read, which differs from the "" of an empty file.
// At most 1000 bytes are read, enough for the short texts of these tests.
std::string readPath(const std::u16string& name) {
    Handle file = openPath(name);
    std::string text(1000, 0);
    DWORD count = 0;
    if (!file.good() || !ReadFile(file, text.data(), static_cast<DWORD>(text.size()), &count, nullptr))
        return "?";
    text.resize(count);
    return text;
}

std::vector<std::string> namesIn(const std::u16string& directory) {
    std::vector<std::string> names;
    DirectoryReader reader;
    DirectoryEntry entry;
    // A folder that can't be opened gives {"?"}, so a test that expects an empty list fails on it
    // instead of passing by accident.
    if (reader.open(directory) != 0) return {"?"};
    while (reader.next(entry)) names.push_back(toUtf8(entry.name));
    // Folders are listed in no fixed order; sorting lets tests compare with a plain list.
    std::ranges::sort(names);
    return names;
}

void run(const std::string& command) {
    // none
    ASSERT_EQ(std::system(command.c_str()), 0) << command;
}

// Writes to a database from another process until it is ended.
class BusyWriter {
public:
    // Returns only when the child has committed 20 rounds, so there is a filled database to catch.
    // With `exclusive` the child stops writing soon after, but keeps the database open and locked.
    BusyWriter(const std::string& file, const char* journal, const char* synchronous,
               bool exclusive = false) {
        int ready[2];
        if (pipe(ready) != 0) return;
        child_ = fork();
        if (child_ == 0) {
            sqlite3* database = nullptr;
            sqlite3_open(file.c_str(), &database);
            const auto run = [&](const std::string& text) {
                return sqlite3_exec(database, text.c_str(), nullptr, nullptr, nullptr);
            };
            sqlite3_busy_timeout(database, 30000);
            // Comes before the journal mode: SQLite that enters WAL while it locks exclusively
            // keeps the index of the log in its own memory and makes no -shm file.
            if (exclusive) run("PRAGMA locking_mode=EXCLUSIVE");
            run(std::string("PRAGMA journal_mode=") + journal);
            run(std::string("PRAGMA synchronous=") + synchronous);
            // `total` holds the number of rows in `t`. Both change in one transaction, so a copy
            // that mixes two moments shows up as a sum that doesn't match, even where each page is
            // sound.
            run("CREATE TABLE t(id INTEGER PRIMARY KEY, a, b); CREATE INDEX i ON t(a);"
                "CREATE TABLE total(n); INSERT INTO total VALUES(0)");
            for (int round = 0;; ++round) {
                // Rounds count from 0, so the byte goes out after rounds 0 to 19 are committed.
                // The constructor waits for it in read().
                if (round == 20 && ::write(ready[1], "x", 1) < 0) _exit(1);
                run("BEGIN IMMEDIATE");
                // Each round writes 20 rows with ids from 0 to 4999. An id met again replaces its
                // row, so the table never exceeds 5000 rows, and pages all over the file and the
                // index keep changing.
                run("INSERT OR REPLACE INTO t SELECT abs(random())%5000, random(), randomblob(500) FROM "
                    "(WITH RECURSIVE c(x) AS (SELECT 1 UNION ALL SELECT x+1 FROM c WHERE x<20) SELECT x FROM "
                    "c)");
                run("UPDATE total SET n=(SELECT count(*) FROM t)");
                run("COMMIT");
                // Rounds 20 and 21 still run after the byte was sent; then the child sleeps with
                // its lock held. A copier can meet the last writes and must wait for them to end.
                if (exclusive && round > 20) pause();
            }
        }
        char byte = 0;
        EXPECT_EQ(::read(ready[0], &byte, 1), 1);
        ::close(ready[0]);
        ::close(ready[1]);
    }
    ~BusyWriter() {
        // SIGKILL leaves the database as it stands, with no closing and no checkpoint. Waiting for
        // the child makes sure that it writes nothing more when the test goes on to remove its
        // folder.
        kill(child_, SIGKILL);
        waitpid(child_, nullptr, 0);
    }

private:
    pid_t child_ = -1;
};

// "ok" when a copy of the database, with what stands beside it, is sound.
std::string checked(const std::string& folder, const std::string& name) {
    // The process id keeps test programs that run at once apart. What an earlier run left under
    // the same name is removed first, as an old -wal beside a new database would spoil the answer.
    const std::string to = std::filesystem::temp_directory_path() / ("zar-check-" + std::to_string(getpid()));
    std::filesystem::remove_all(to);
    std::filesystem::create_directory(to);
    std::string answer = "nothing";
    // The log or journal goes along because SQLite needs it to finish or undo what was under way.
    // The -shm file is left out: it is only an index, which is built again from the log.
    for (const std::string end : {"", "-wal", "-journal"})
        if (std::filesystem::exists(folder + "/" + name + end))
            std::filesystem::copy_file(folder + "/" + name + end, to + "/" + name + end);
    sqlite3* database = nullptr;
    // If the database file is missing, this makes an empty one. The query then fails on the
    // missing tables, and its message becomes the answer, never "ok".
    sqlite3_open((to + "/" + name).c_str(), &database);
    const auto take = [](void* out, int, char** values, char**) {
        *static_cast<std::string*>(out) = values[0];
        return 0;
    };
    char* message = nullptr;
    sqlite3_exec(database,
                 "SELECT CASE WHEN (SELECT n FROM total)=(SELECT count(*) FROM t) THEN 'ok' ELSE 'sums' END",
                 take, &answer, &message);
    // Runs only after the sums match. Each row of the check overwrites `answer`, so of several
    // complaints the last remains; a sound database gives the single row "ok".
    if (answer == "ok") sqlite3_exec(database, "PRAGMA integrity_check", take, &answer, &message);
    if (message) answer = message;
    sqlite3_free(message);
    sqlite3_close(database);
    std::filesystem::remove_all(to);
    return answer;
}

std::string linuxPathOf(const std::u16string& path) {
    // Copied into a string because the LinuxPath is a temporary, gone when the statement ends.
    return std::string(LinuxPath(path).view());
}

// The database as a snapshot shows it, copied out through the platform's own reading.
std::string checkedIn(const Snapshot& snapshot, const std::string& name) {
    // Named differently from the folder of checked(), which empties its own before it copies from
    // this one.
    const std::string to = std::filesystem::temp_directory_path() / ("zar-taken-" + std::to_string(getpid()));
    std::filesystem::remove_all(to);
    std::filesystem::create_directory(to);
    for (const std::string end : {"", "-wal", "-journal"}) {
        const std::string from = linuxPathOf(snapshot.device + u"\\" + toUtf16(name + end));
        // Which of the files exist depends on the journal mode and the moment, so absent ones are
        // passed over. A missing database still shows, as checked() then answers with an error.
        if (std::filesystem::exists(from)) std::filesystem::copy_file(from, to + "/" + name + end);
    }
    const std::string answer = checked(to, name);
    std::filesystem::remove_all(to);
    return answer;
}

TEST(Snapshots, btrfsShowsTheDriveAsItWas) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    DiskMachine box(disk);
    // A btrfs snapshot stops at subvolumes: in a copy of the parent, a nested one is an empty
    // folder. Two levels make sure that each gets its own copy and is put in place inside that of
    // its parent.
    run("btrfs -q subvolume create " + box.path("nested") + " && btrfs -q subvolume create " +
        box.path("nested/deep"));
    box.write("a/file", "then");
    box.write("nested/file", "then, nested");
    box.write("nested/deep/file", "then, deep");
    {
        SnapshotSet set;
        ASSERT_EQ(set.add(u"D:", {}), 0u);
        ASSERT_EQ(set.take(), 0u);
        box.write("a/file", "now");
        box.write("nested/file", "now");
        box.write("nested/deep/file", "now");
        // Removing the file, not just rewriting it, shows that the snapshot doesn't lean on the
        // live folder's entries.
        std::filesystem::remove(box.path("a/file"));
        const std::u16string device = set.snapshots()[0].device;
        EXPECT_EQ(set.snapshots()[0].provider, "btrfs");
        constexpr DWORD kind = FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_REPARSE_POINT;
        // The root of the device must look like a plain folder; a reparse point there would make
        // programs treat it as a link and not descend.
        EXPECT_EQ(GetFileAttributesW((device + u"\\").c_str()) & kind, FILE_ATTRIBUTE_DIRECTORY);
        EXPECT_EQ(readPath(device + u"\\a\\file"), "then");
        EXPECT_EQ(readPath(device + u"\\nested\\file"), "then, nested");
        EXPECT_EQ(readPath(device + u"\\nested\\deep\\file"), "then, deep");
        // The store can be opened, or this would be {"?"}, yet it lists nothing through the drive
        // while the set lives. Programs that walk D: thus don't meet the copies.
        EXPECT_EQ(namesIn(u"D:\\.zar-snapshots"), std::vector<std::string>());
        EXPECT_EQ(namesIn(device + u"\\nested"), (std::vector<std::string>{"deep", "file"}));
        EXPECT_FALSE(openPath(device + u"\\a\\file", GENERIC_WRITE).good());
    }
    // The set ended with the block above and was not kept, so its destructor has removed the
    // copies and the store's folder as well.
    EXPECT_FALSE(std::filesystem::exists(box.path(".zar-snapshots")));
    EXPECT_EQ(readPath(u"D:\\nested\\file"), "now");
}

TEST(Snapshots, onlyWhatWillBeReadIsTaken) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    DiskMachine box(disk);
    run("btrfs -q subvolume create " + box.path("one") + " && btrfs -q subvolume create " + box.path("two"));
    SnapshotSet set;
    ASSERT_EQ(set.add(u"D:", {box.path("one")}), 0u);
    ASSERT_EQ(set.take(), 0u);
    const std::string sets = box.path(".zar-snapshots/") + set.id();
    EXPECT_TRUE(std::filesystem::exists(sets + "/1"));
    // There are three subvolumes: the drive's root, `one` and `two`. Only `one` is asked for, so
    // the copies end at number 1; a second would mean that the root or `two` was taken for
    // nothing.
    EXPECT_FALSE(std::filesystem::exists(sets + "/2"));
}

// Each takes its time, which others would lose.
TEST(Snapshots, aUserHasNoMoreThanAHundred) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    DiskMachine box(disk);
    run("cd " + box.path("") +
        " && for i in $(seq -w 101); do btrfs -q subvolume create $i; echo then >$i/file; done" +
        " && chown 12345 ???");
    SnapshotSet set;
    ASSERT_EQ(set.add(u"D:", {}), 0u);
    ASSERT_EQ(set.take(), 0u);
    run("cd " + box.path("") + " && for i in ???; do echo now >$i/file; done");
    EXPECT_EQ(readPath(set.snapshots()[0].device + u"\\100\\file"), "then\n");
    // The set is still taken without an error: subvolume 100 has its copy and shows "then", while
    // 101 is past the limit and is read live.
    EXPECT_EQ(readPath(set.snapshots()[0].device + u"\\101\\file"), "now\n");
}

TEST(Snapshots, eachMountOfOneBtrfsHasItsOwn) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    DiskMachine box(disk);
    // The same file system is now seen twice: as the drive's root, where @home is a nested
    // subvolume, and as a mount of its own at home. The snapshot must show the second at its mount
    // point.
    run("btrfs -q subvolume create " + box.path("@home") + " && mkdir " + box.path("home") +
        " && mount -o subvol=@home " + disk.device() + " " + box.path("home"));
    box.write("file", "then");
    box.write("home/file", "then, at home");
    SnapshotSet set;
    ASSERT_EQ(set.add(u"D:", {}), 0u);
    ASSERT_EQ(set.take(), 0u);
    box.write("file", "now");
    box.write("home/file", "now");
    EXPECT_TRUE(set.missing(0).empty());
    EXPECT_EQ(readPath(set.snapshots()[0].device + u"\\file"), "then");
    EXPECT_EQ(readPath(set.snapshots()[0].device + u"\\home\\file"), "then, at home");
}

TEST(Snapshots, whatAKilledRunLeftIsRemovedByTheNext) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer lets no process start threads after a fork";
#endif
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    DiskMachine box(disk);
    box.write("file", "text");
    const pid_t child = fork();
    if (child == 0) {
        SnapshotSet set;
        if (set.add(u"D:", {}) != 0 || set.take() != 0) _exit(1);
        // Ends the child without running any destructor, so set, copies and records stay behind. A
        // failure before it leaves with _exit, which WIFSIGNALED below tells apart.
        kill(getpid(), SIGKILL);
    }
    int status = 0;
    waitpid(child, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));
    ASSERT_FALSE(std::filesystem::is_empty(box.path(".zar-snapshots")));
    struct stat facts;
    ASSERT_EQ(stat(box.path(".zar-snapshots").c_str(), &facts), 0);
    EXPECT_EQ(facts.st_mode & 077u, 0u) << "whoever can open it could lock it for ever";
    {
        SnapshotSet set;
        ASSERT_EQ(set.add(u"D:", {}), 0u);
        ASSERT_EQ(set.take(), 0u);
        const std::filesystem::directory_iterator sets(box.path(".zar-snapshots"));
        // One folder means that take() swept the dead child's set away and made only its own.
        EXPECT_EQ(std::distance(begin(sets), end(sets)), 1);
    }
    EXPECT_FALSE(std::filesystem::exists(box.path(".zar-snapshots")));
    EXPECT_TRUE(std::filesystem::is_empty(box.machine().machine().file("snapshots")));
}

TEST(Snapshots, databasesInUseAreSound) {
    for (const std::string type : {"btrfs", "xfs", "ext4"}) {
        TestDisk disk(type);
        if (!disk.good()) GTEST_SKIP() << disk.needs();
        for (const char* journal : {"WAL", "DELETE"}) {
            DiskMachine box(disk);
            std::filesystem::remove_all(box.path("data"));
            box.write("data/other", "as it is");
            // Killed at the end of each pass, before the next one removes the data folder for the
            // other journal mode.
            const BusyWriter busy(box.path("data/d.db"), journal, "OFF");
            // The writer never stops, so five sets catch it at different points of its
            // transactions.
            for (int round = 0; round < 5; ++round) {
                SnapshotSet set;
                ASSERT_EQ(set.add(u"D:", {box.path("data")}), 0u) << type;
                ASSERT_EQ(set.take(), 0u) << type;
                Snapshot data = set.snapshots()[0];
                // btrfs keeps the whole file system at one moment, so nothing is copied. On xfs
                // and ext4 the database is the one component that has to be copied; the file
                // beside it is read as it is.
                EXPECT_EQ(data.copied, type == "btrfs" ? 0u : 1u);
                EXPECT_EQ(data.restless, std::vector<std::string>());
                data.device += u"\\data";
                EXPECT_EQ(checkedIn(data, "d.db"), "ok") << type << " " << journal;
                EXPECT_EQ(readPath(data.device + u"\\other"), "as it is");
                struct stat live, seen;
                ASSERT_EQ(stat(box.path("data/d.db").c_str(), &live), 0);
                ASSERT_EQ(stat(linuxPathOf(data.device + u"\\d.db").c_str(), &seen), 0);
                // A copy must carry the mode of the original, or a backup would store the wrong
                // rights.
                EXPECT_EQ(live.st_mode, seen.st_mode);
            }
        }
    }
}

TEST(Snapshots, aDatabaseThatItsProgramNeverUnlocksIsCopiedWhileNothingHappens) {
    TestMachine box;
    box.write("data/other", "");
    // This writer holds its lock for as long as it lives, so waiting for the lock would never end.
    // The copy has to succeed because the files stay still after round 21.
    const BusyWriter busy(box.linuxPath("data/d.db"), "WAL", "NORMAL", true);
    SnapshotSet set;
    ASSERT_EQ(set.add(u"C:", {box.linuxPath("data")}), 0u);
    ASSERT_EQ(set.take(), 0u);
    Snapshot data = set.snapshots()[0];
    data.device += u"\\data";
    EXPECT_EQ(checkedIn(data, "d.db"), "ok");
    // Its memory shared among programs is no file to keep.
    EXPECT_EQ(namesIn(data.device), (std::vector<std::string>{"d.db", "d.db-wal", "other"}));
}

TEST(Snapshots, aDriveWithoutAnythingToKeepNeedsNone) {
    TestMachine box;
    box.write("data/file", "");
    SnapshotSet set;
    EXPECT_EQ(set.add(u"C:", {box.linuxPath("data")}), ERROR_NOT_SUPPORTED);
    const BusyWriter busy(box.linuxPath("data/cache.db"), "WAL", "NORMAL", true);
    // Must come before add(), which looks for what is worth keeping. The open database would
    // otherwise count as a component, and add() would answer 0, as it does for the one in the test
    // before.
    set.without([](const std::string& path) { return path.ends_with("/cache.db"); });
    EXPECT_EQ(set.add(u"C:", {box.linuxPath("data")}), ERROR_NOT_SUPPORTED);
}

TEST(Snapshots, aTextTellsHowADiskIsKept) {
    TestDisk array("btrfs");
    if (!array.good()) GTEST_SKIP() << array.needs();
    // The ext4 disk is an image file on the btrfs one, which plays the storage system: `cp
    // --reflink=always` works only where the file system below can share blocks, and ext4 has no
    // snapshots of its own.
    TestDisk disk("ext4", array.directory(), "lun0.img");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    DiskMachine box(disk);
    std::filesystem::create_directory(box.machine().machine().file("outside"));
    // The script freezes the file system before cloning its image, so that the clone holds a
    // settled state, and the trap thaws it even when cp fails. $DISK.$ID names the clone in every
    // later step.
    std::ofstream(box.machine().machine().file("outside/array"))
        << "provider  Array\ntype      hardware\ndisk      " << disk.image() << R"(
take      trap 'fsfreeze -u "$ROOT"' EXIT
          fsfreeze -f "$ROOT" && cp --reflink=always "$DISK" "$DISK.$ID"
place     mount -o ro,loop "$DISK.$ID" "$AT"
back      cp --reflink=always "$DISK.$ID" "$DISK"
remove    rm -f "$DISK.$ID"
device    echo "$DISK.$ID"
)";
    box.write("folder/file", "then");
    {
        SnapshotSet set;
        ASSERT_EQ(set.add(u"D:", {}), 0u);
        ASSERT_EQ(set.take(), 0u);
        box.write("folder/file", "now");
        EXPECT_EQ(set.snapshots()[0].provider, "Array");
        EXPECT_EQ(readPath(set.snapshots()[0].device + u"\\folder\\file"), "then");
    }
    const std::filesystem::directory_iterator left(array.directory());
    // Only lun0.img is left: the `remove` line has deleted the clone when the set ended.
    EXPECT_EQ(std::distance(begin(left), end(left)), 1);
}

// What the file said then; it says something else now.
void keepDrive(DiskMachine& box) {
    box.write("file", "then");
    SnapshotSet set;
    // Said before add(), as the set requires. It also makes the snapshot outlast `set`, which ends
    // with this function.
    set.keep();
    ASSERT_EQ(set.add(u"D:", {}), 0u);
    ASSERT_EQ(set.take(), 0u);
    box.write("file", "now");
}

TEST(Snapshots, aKeptOneCanBeReadLater) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    DiskMachine box(disk);
    keepDrive(box);
    // Sweeping takes only what ended runs left behind without keeping it, so this set must
    // survive.
    SnapshotSet::sweep();
    const std::vector<SetRecord> kept = SnapshotSet::kept();
    ASSERT_EQ(kept.size(), 1u);
    {
        SnapshotSet set;
        ASSERT_EQ(set.open(kept[0]), 0u);
        EXPECT_EQ(readPath(set.snapshots()[0].device + u"\\file"), "then");
    }
    // It goes where the disk goes.
    std::size_t found = 0;
    // Only the machine's knowledge goes; the copies stay on the disk with their record. That is
    // why discover() can bring the same id back, and why remove() is needed at the end to delete
    // them.
    EXPECT_EQ(SnapshotSet::forget(kept[0]), 0u);
    EXPECT_TRUE(SnapshotSet::kept().empty());
    EXPECT_EQ(SnapshotSet::discover(found), 0u);
    const std::vector<SetRecord> again = SnapshotSet::kept();
    // Looked up by id, as discover() without a name may also find sets on other disks of the
    // computer.
    const auto its = std::ranges::find(again, kept[0].id, &SetRecord::id);
    ASSERT_NE(its, again.end());
    {
        SnapshotSet set;
        ASSERT_EQ(set.open(*its), 0u);
        EXPECT_EQ(readPath(set.snapshots()[0].device + u"\\file"), "then");
    }
    for (const SetRecord& other : again)  // of a real disk, which this machine leaves alone
        EXPECT_TRUE(other.id == its->id || SnapshotSet::forget(other) == 0);
    EXPECT_EQ(SnapshotSet::remove(*its), 0u);
    EXPECT_TRUE(SnapshotSet::kept().empty());
    EXPECT_FALSE(std::filesystem::exists(box.path(".zar-snapshots")));
}

// Whoever has made a stick has written what it says of its versions.
TEST(Snapshots, aDiskTellsOfNothingButItsOwnCopies) {
    TestDisk disk("ext4");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    DiskMachine box(disk);
    const std::string id = "11111111-2222-4333-8444-555555555555",
                      store = disk.directory() + "/.zar-snapshots", set = store + "/" + id,
                      own = "piece clones\ndisk x\ncopy " + set + "/1\n",
                      at = "at " + disk.directory() + "/x\n";
    std::filesystem::create_directories(set + "/1");
    // Gives the store the rights that sets give it themselves, with nothing for group and others.
    std::filesystem::permissions(store, std::filesystem::perms::owner_all);
    std::ofstream(set + "/mounted") << disk.directory();
    // `found` counts sets, `shown` the pieces of the set's volume. A set is found when its copy
    // lies in its own folder and its paths stay inside the disk. A copy at /root, one in another
    // set's folder, or a part or place that climbs out with ".." makes it 0. The last row has
    // three pieces: the set is found by its own copy, but only two of them are shown.
    const struct {
        std::string pieces;
        std::size_t found, shown;
    } cases[] = {
        {own + at, 1, 1},
        {"piece clones\ndisk x\ncopy /root\n" + at, 0, 0},
        {"piece clones\ndisk x\ncopy " + store + "/11111111-2222-4333-8444-666666666666/1\n" + at, 0, 0},
        {own + "part /../../../../root\n" + at, 0, 0},
        {own + "at " + disk.directory() + "/x/../../../root\n", 0, 0},
        {"piece\nat\n" + own + "at /root\npiece\nat /root/closed\n", 1, 2},
    };
    for (const auto& row : cases) {
        std::ofstream(set + "/record") << "taken 1\nkeep local version\nvolume C:\ndevice x\ndirectory \n"
                                       << row.pieces;
        std::size_t found = 0;
        // Asks for this id only, so sets on the computer's real disks can't change the count.
        EXPECT_EQ(SnapshotSet::discover(found, id), 0u);
        EXPECT_EQ(found, row.found) << row.pieces;
        // Where nothing was found the list is empty and the body doesn't run. Otherwise the set is
        // forgotten again, so that each row starts with none known.
        for (const SetRecord& record : SnapshotSet::kept()) {
            EXPECT_EQ(record.volumes.at(0).pieces.size(), row.shown) << row.pieces;
            EXPECT_EQ(SnapshotSet::forget(record), 0u);
        }
    }
}

TEST(TextWriter, asksOnlyAboutProgramsThatHaveSomethingInWhatIsRead) {
    std::string name;
    ASSERT_EQ(readWholeFile("/proc/self/comm", name), 0u);
    // The name read from /proc/self/comm ends in a line break, which closes the `runs` line; `lies
    // exe` therefore starts a line of its own. The program named is this test itself.
    TextWriter writer("writer Shop\nruns " + name + "lies exe\nlies fd/*\nlist exit 1\n");
    Wanted wanted;
    wanted.folders = {"/nowhere"};
    EXPECT_TRUE(writer.components(wanted).empty());
    EXPECT_EQ(writer.error(), 0u);
    wanted.folders = {std::filesystem::read_symlink("/proc/self/exe").parent_path()};
    // Empty in both cases, so the list alone proves nothing. `list exit 1` always fails, and the
    // error tells whether it was run: not for /nowhere, but for the folder where this program's
    // own file lies.
    EXPECT_TRUE(writer.components(wanted).empty());
    EXPECT_NE(writer.error(), 0u) << "its list was not asked for";
}

TEST(Snapshots, aKeptOneIsShownToEverybodyUntilThatEnds) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    DiskMachine box(disk);
    keepDrive(box);
    const std::string place = box.machine().linuxPath("shown");
    std::filesystem::create_directory(place);
    // The record is fetched anew for each call, so the later ones work with what is stored after
    // the volume was shown.
    ASSERT_EQ(SnapshotSet::expose(SnapshotSet::kept().at(0), 0, place), 0u);
    EXPECT_EQ(readPath(u"C:\\shown\\file"), "then");
    struct statvfs facts;
    ASSERT_EQ(statvfs(place.c_str(), &facts), 0);
    // All three flags have to be set, hence the comparison with the whole mask and not just a test
    // for nonzero.
    constexpr unsigned long seen = ST_RDONLY | ST_NOSUID | ST_NODEV;
    EXPECT_EQ(facts.f_flag & seen, seen) << "it gives nobody rights";
    EXPECT_EQ(SnapshotSet::expose(SnapshotSet::kept().at(0), 0, {}), 0u);
    // The mount is gone, but the folder that held it stays and is empty as before.
    EXPECT_TRUE(std::filesystem::is_empty(place));
    EXPECT_EQ(SnapshotSet::remove(SnapshotSet::kept().at(0)), 0u);
}

TEST(Snapshots, nothingIsKeptOfOneThatFailed) {
    TestDisk disk("ext4");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    DiskMachine box(disk);
    std::filesystem::create_directory(box.machine().machine().file("outside"));
    std::ofstream(box.machine().machine().file("outside/array"))
        << "provider  Array\ntype      hardware\ndisk      " << disk.device()
        << "\ntake      exit 1\nremove    exit 0\n";
    {
        SnapshotSet set;
        set.keep();
        ASSERT_EQ(set.add(u"D:", {}), 0u);
        // add() succeeds because the text names this device; only `take` fails. A set that
        // outlives its object is made whole or not at all, so the failure is reported and not
        // turned into live reading.
        EXPECT_EQ(set.take(), ERROR_GEN_FAILURE);
    }
    EXPECT_TRUE(SnapshotSet::kept().empty());
}

TEST(Snapshots, whatCannotBeKeptIsReadAsItIsAndNamed) {
    TestDisk outer("ext4"), inner("ext4");
    if (!outer.good() || !inner.good()) GTEST_SKIP() << outer.needs();
    DiskMachine box(outer);
    run("mkdir " + box.path("home") + " && mount " + inner.device() + " " + box.path("home"));
    std::filesystem::create_directory(box.machine().machine().file("outside"));
    // `take` succeeds for the inner disk only, and says "no room" and "on it" on two lines for the
    // outer one. `place` mounts a tmpfs with a file that says "then", so that text can come only
    // from the snapshot, never from the disk.
    std::ofstream(box.machine().machine().file("outside/array"))
        << "provider  Array\ndisk      " << outer.device() << "\ndisk      " << inner.device() << R"(
take      [ "$DISK" = )"
        << inner.device() << R"( ] || { echo "  no room"; echo "  on it"; exit 1; }
place     mount -t tmpfs none "$AT"; echo then >"$AT/file"
remove    exit 0
)";
    box.write("file", "live");
    box.write("home/file", "live");
    SnapshotSet set;
    ASSERT_EQ(set.add(u"D:", {}), 0u);
    // Succeeds although one disk refused, since this set isn't kept: the outer file system is read
    // live and listed as missing.
    ASSERT_EQ(set.take(), 0u);
    EXPECT_EQ(readPath(set.snapshots()[0].device + u"\\file"), "live");
    EXPECT_EQ(readPath(set.snapshots()[0].device + u"\\home\\file"), "then\n");
    ASSERT_EQ(set.missing(0).size(), 1u);
    EXPECT_EQ(set.missing(0)[0].directory, outer.directory());
    // The two lines of the script are trimmed and joined with a space.
    EXPECT_EQ(set.missing(0)[0].why, "no room on it");
}

// Next to every root lies a small file system that the computer starts from.
TEST(Snapshots, aFileSystemWithoutThemIsNamedOnlyWhileFilesThereAreInUse) {
    TestDisk outer("btrfs"), inner("ext4");
    if (!outer.good() || !inner.good()) GTEST_SKIP() << outer.needs();
    DiskMachine box(outer);
    run("mkdir " + box.path("boot") + " && mount " + inner.device() + " " + box.path("boot"));
    // Uses EXPECT because the lambda returns a value, which ASSERT doesn't allow. 99 stands for no
    // snapshot at all and matches neither number expected below.
    const auto named = [] {
        SnapshotSet set;
        EXPECT_EQ(set.add(u"D:", {}), 0u);
        EXPECT_EQ(set.take(), 0u);
        return set.snapshots().empty() ? 99 : set.snapshots()[0].live.size();
    };
    EXPECT_EQ(named(), 0u);
    const BusyWriter writer(box.path("boot/d.db"), "WAL", "OFF");
    // The same mount counts once a database there is in use; before, with nothing open on it, it
    // wasn't worth a mention.
    EXPECT_EQ(named(), 1u);
}

TEST(RecordStore, takesASetWhileAnotherProgramRemovesTheLastOne) {
    const TestMachine machine;
    const std::string directory = machine.folder() + "/sets";
    int looks = 0;
    SetRecord record;
    record.id = "one";
    Descriptor owner;
    // add() calls this with the sets it sees before it writes its own. The first call takes the
    // still empty folder away, so add() has to make it again and look a second time: `looks` ends
    // at 2.
    const auto removedMeanwhile = [&](const std::vector<SetRecord>&) {
        if (++looks == 1) std::filesystem::remove(directory);
    };
    EXPECT_EQ(RecordStore(directory).add(record, owner, removedMeanwhile), 0u);
    EXPECT_EQ(RecordStore(directory).all().size(), 1u);
    EXPECT_EQ(looks, 2);
}

// On somebody's disk another folder can get the name of the store, with links that lead anywhere.
TEST(RecordStore, writesIntoTheFolderThatItHasMade) {
    const TestMachine machine;
    const std::string directory = machine.folder() + "/sets", outside = machine.folder() + "/outside";
    SetRecord record;
    record.id = "one";
    Descriptor owner;
    // Swaps the folder after add() has made it. The record must follow the folder, now named
    // .before, and not the name, where a link waits in its place.
    const auto exchange = [&](const std::vector<SetRecord>&) {
        std::filesystem::rename(directory, directory + ".before");
        std::filesystem::create_directories(directory + "/one");
        std::filesystem::create_symlink(outside, directory + "/one/record");
    };
    EXPECT_EQ(RecordStore(directory).add(record, owner, exchange), 0u);
    EXPECT_EQ(RecordStore(directory + ".before").all().size(), 1u);
    // A write that goes by the name meets the link and must fail. `outside` doesn't exist yet, so
    // following the link would create it, which the next line rules out.
    EXPECT_NE(RecordStore(directory).write(record), 0u);
    EXPECT_FALSE(std::filesystem::exists(outside));
}

// Who takes them for gone would forget the versions that rest on them.
TEST(RecordStore, saysWhenItsSetsCannotBeListed) {
    TestMachine machine;
    const std::string loop = machine.folder() + "/loop";
    // A link to itself can't be opened by anybody, not even root, whom missing rights wouldn't
    // stop. A folder that doesn't exist is different: it simply holds no sets, and `unread` stays
    // false.
    ASSERT_EQ(symlink("loop", loop.c_str()), 0);
    bool unread = false;
    EXPECT_TRUE(RecordStore(machine.folder() + "/missing").all(&unread).empty());
    EXPECT_FALSE(unread);
    EXPECT_TRUE(RecordStore(loop).all(&unread).empty());
    EXPECT_TRUE(unread);
}

}  // namespace
}  // namespace zar
