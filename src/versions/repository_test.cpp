/*
 * Tests the local repository through its public calls, against real files in the directory of a
 * TestMachine. Most cases lock, change and commit, then compare what a fresh read of the files
 * returns, so the content has to pass through the disk. Waiting, kills and full disks are played
 * out in forked children, which work on the same files and report by exit status or a pipe. The
 * last test leaves the repository alone and opens a version whose files lie in a snapshot folder
 * of a mapped drive.
 */
#include "versions/repository.h"
#include "base/text/dates.h"

#include <sched.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <set>

#include "base/messages/test_messages.h"
#include "filedata/codes.h"
#include "platform/test_machine.h"
#include "versions/records.h"
#include "versions/version_files.h"

namespace zar {
namespace {

using enum LmProperty;

// The same place that the tests reach on the Linux side as "versions/LSM_REP_LOG_VOL_SNAP". Both
// spellings have to change together.
const std::u16string directory = u"C:\\versions\\LSM_REP_LOG_VOL_SNAP";

// One volume for each version. The snapshot id is fixed, and whatCantBeReadIsNotMissing looks for
// it again after the state file is gone.
SnapVolumeList volumes(std::u16string source) {
    krvSnapVolumeList_t volume;
    volume.sourceName = std::move(source);
    volume.targetName = u"\\\\?\\GLOBALROOT\\Device\\HarddiskVolumeShadowCopy1";
    volume.snapshotId = u"set";
    return {volume};
}

// One whole change: lock, add, commit. The lock goes with the local object on return, so calls can
// follow one another and two processes can take turns. The result is that of the lock if it fails,
// else that of the commit.
LsmResult addVersion(std::u16string_view date) {
    RepositoryLock repository;
    const LsmResult result = repository.lsmLockLocalRepository(directory);
    if (result != LsmResult::ok) return result;
    repository.lsmCreateDataContainer(u"FSSNAPDC_", volumes(u"C:"))
        .setProperty(LM_BACKUP_DATE, std::u16string(date));
    return repository.lsmCommit();
}

// Reads from disk without the lock, so it shows what is committed, even while a test holds
// uncommitted changes.
std::vector<CDataContainer> all() {
    std::vector<CDataContainer> containers;
    EXPECT_EQ(lsmRead(directory, containers), LsmResult::ok);
    return containers;
}

// Another process, which ends by itself with this status or is killed.
pid_t process(const std::function<int()>& work) {
    const pid_t child = fork();
    // _exit runs no destructors or exit handlers, so the child can't tear down the fixture that
    // the parent still uses. Only the low eight bits of the result arrive.
    if (child == 0) _exit(work());
    return child;
}
int statusOf(pid_t child) {
    int status = 0;
    waitpid(child, &status, 0);
    // -1 stands for a child that a signal ended. No exit status can be mistaken for it, as those
    // are 0 to 255.
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

struct RepositoryTest : testing::Test {
    TestMachine machine;
    TestMessages messages;
};

// Each text is stored twice, as a property in the state file and as a volume's source name in
// MatchingList, so the quoting of both files is tried. Among them are a quote alone, a line break,
// something that looks like an escape already, and half of a surrogate pair, which has no valid
// UTF-8 form.
TEST_F(RepositoryTest, allTextsSurvive) {
    const std::u16string texts[] = {
        u"plain",     u"Data 1",  u"two  blanks",  u" at its ends ", u"\"quoted\"", u"a \"b\" c", u"-",
        u"line\nend", u"%=25%20", u"Größe Ελλάδα", u"\xDC80",        u"\"",         u"#",         u"a\tb",
    };
    RepositoryLock repository;
    ASSERT_EQ(repository.lsmLockLocalRepository(directory), LsmResult::ok);
    for (const std::u16string& text : texts)
        repository.lsmCreateDataContainer(u"VSSDC_", volumes(text)).setProperty(LM_BACKUP_OBJNAME, text);
    ASSERT_EQ(repository.lsmCommit(), LsmResult::ok);
    const std::vector<CDataContainer> found = all();
    ASSERT_EQ(found.size(), std::size(texts));
    for (std::size_t i = 0; i < found.size(); ++i) {
        EXPECT_EQ(found[i].getProperty(LM_BACKUP_OBJNAME), texts[i]) << i;
        ASSERT_EQ(found[i].matchingList.size(), 1U) << i;
        EXPECT_EQ(found[i].matchingList[0].sourceName, texts[i]) << i;
    }
}

TEST_F(RepositoryTest, readsWhatWasWrittenBefore) {
    // Only the one complete section counts. The line before it, the comment with an odd quote and
    // the section without an end must neither fail the read nor add a container, so VSSDC_3
    // doesn't appear. Two blanks between fields count as one separator.
    machine.write("versions/LSM_REP_LOG_VOL_SNAP/TargetSetsState",
                  "lost\n>>> TARGET_SETS_STATE\n# \" each record\"\n"
                  "TARGET_SET: VSSDC_2  VSSDC_2 2 - - - - - - \"Data 1\" 20261223185500\n"
                  "<<< TARGET_SETS_STATE\n>>> NEVER_ENDED\nTARGET_SET: VSSDC_3\n");
    // The volumes are found by the container's id, which names the section here.
    machine.write("versions/LSM_REP_LOG_VOL_SNAP/MatchingList",
                  ">>> VSSDC_2\nTARGET_VOLUME T01 \"Data 1\" 512_Bytes -\n<<< VSSDC_2\n");
    const std::vector<CDataContainer> found = all();
    ASSERT_EQ(found.size(), 1U);
    EXPECT_EQ(found[0].number(), 2);
    EXPECT_EQ(found[0].getProperty(LM_BACKUP_OBJNAME), u"Data 1");
    EXPECT_EQ(found[0].matchingList.at(0).targetName, u"T01");
    // A record that was cut short takes every property.
    RepositoryLock repository;
    ASSERT_EQ(repository.lsmLockLocalRepository(directory), LsmResult::ok);
    repository.containers[0].setProperty(LM_EXPIRE_MARK, u"EXPIRE");
    ASSERT_EQ(repository.lsmCommit(), LsmResult::ok);
    EXPECT_EQ(all().at(0).getProperty(LM_EXPIRE_MARK), u"EXPIRE");
}

// Ids and numbers start out as 1, 2 and 3. With FSSNAPDC_2 gone, the next container fills that gap
// but gets number 4. The one after finds 1 to 3 taken, so it becomes FSSNAPDC_4 with number 5.
TEST_F(RepositoryTest, usesIdsAgainButNoNumber) {
    for (int i = 0; i < 3; ++i) ASSERT_EQ(addVersion(u"20260101000000"), LsmResult::ok);
    RepositoryLock repository;
    ASSERT_EQ(repository.lsmLockLocalRepository(directory), LsmResult::ok);
    repository.lsmDestroyDataContainer(u"FSSNAPDC_2");
    const auto made = [&] {
        // The reference holds only until the next container comes, so id and number are copied out
        // at once.
        const CDataContainer& container = repository.lsmCreateDataContainer(u"FSSNAPDC_", {});
        return std::pair(container.getDcId(), container.number());
    };
    EXPECT_EQ(made(), std::pair(std::u16string(u"FSSNAPDC_2"), 4));
    EXPECT_EQ(made(), std::pair(std::u16string(u"FSSNAPDC_4"), 5));
    EXPECT_EQ(all().size(), 3U);  // nothing was committed

    // The highest number has to be stored even when no container is left to carry it. 5 was given
    // out last, so the next is 6, while the id starts at 1 again.
    repository.containers.clear();
    ASSERT_EQ(repository.lsmCommit(), LsmResult::ok);
    // Gives up the lock and forgets the numbers in memory, so the next lock has to learn them from
    // the files.
    repository = {};
    ASSERT_EQ(repository.lsmLockLocalRepository(directory), LsmResult::ok);
    EXPECT_EQ(made(), std::pair(std::u16string(u"FSSNAPDC_1"), 6)) << "also once all are gone";
}

TEST_F(RepositoryTest, aDateIsFourteenDigits) {
    struct {
        const char16_t* text;
        bool good;
    } const cases[] = {{u"20261223185500", true},
                       {u"", false},
                       {u"..", false},
                       {u"2026122318550x", false},
                       {u"20261323185500", false}};
    // A bad text has to give the default date: empty, too short, with a letter among the digits,
    // or with month 13.
    for (const auto& c : cases)
        EXPECT_EQ(parseBackupDateString(c.text), c.good ? dateFromWString(c.text) : dsDate());
}

// Both processes add 25 versions at the same time. Unless the lock covers reading and writing
// together, one would overwrite the other's version or give out its number again, and the set
// would hold fewer than 50.
TEST_F(RepositoryTest, processesWaitForEachOther) {
    constexpr int each = 25;
    const auto work = [] {
        for (int i = 0; i < each; ++i)
            if (addVersion(u"20260101000000") != LsmResult::ok) return 1;
        return 0;
    };
    const pid_t other = process(work);
    EXPECT_EQ(work(), 0);
    EXPECT_EQ(statusOf(other), 0);
    std::set<int> numbers;
    for (const CDataContainer& container : all()) numbers.insert(container.number());
    EXPECT_EQ(numbers.size(), 2U * each);
}

TEST_F(RepositoryTest, whoCantHaveItKeepsNothing) {
    RepositoryLock first, second;
    ASSERT_EQ(first.lsmLockLocalRepository(directory), LsmResult::ok);
    // Waiting zero seconds makes the answer immediate. The same object gets the lock below, once
    // the first has let go, so the failed try left nothing behind that hinders it.
    EXPECT_EQ(second.lsmLockLocalRepository(directory, std::chrono::seconds(0)), LsmResult::inUse);
    first = {};
    EXPECT_EQ(second.lsmLockLocalRepository(directory, std::chrono::seconds(0)), LsmResult::ok);
}

TEST_F(RepositoryTest, survivesAKillAtAnyMoment) {
    for (int round = 0; round < 30; ++round) {
        // Before the first round there is no repository that could be read.
        const std::size_t before = round == 0 ? 0 : all().size();
        int told[2];
        ASSERT_EQ(pipe(told), 0);
        const pid_t child = process([&] {
            while (addVersion(u"20260101000000") == LsmResult::ok)
                if (write(told[1], ".", 1) != 1) return 1;
            return 0;
        });
        char first;
        // Blocks until the child has committed once, so the kill can't come before there is
        // anything to count. This byte is why the count below starts at 1.
        EXPECT_EQ(read(told[0], &first, 1), 1);
        // Moves the kill through the child's work, by 0 to 2999 microseconds: 311 in round 1, 110
        // in round 10.
        usleep(static_cast<useconds_t>(round * 311 % 3000));
        kill(child, SIGKILL);
        EXPECT_EQ(statusOf(child), -1);
        // The loop below ends at end of file, which comes only when no write end is open. The
        // child's went with it, and this is the other.
        close(told[1]);
        std::size_t committed = 1;
        for (char more; read(told[0], &more, 1) == 1;) ++committed;
        close(told[0]);
        const std::size_t now = all().size() - before;
        // One more than was told is right too: the kill may fall between a commit and its byte.
        // Fewer would be a lost commit.
        EXPECT_TRUE(now == committed || now == committed + 1) << now << " of " << committed;
    }
}

TEST_F(RepositoryTest, aFullDiskLeavesTheOldContent) {
    ASSERT_EQ(addVersion(u"20260101000000"), LsmResult::ok);
    // Files may not grow beyond the size that both have now.
    const auto onFullDisk = [] {
        // Without this the signal would end the child at the limit. Ignored, it lets the write
        // fail with an error that the commit can report.
        signal(SIGXFSZ, SIG_IGN);
        const rlimit small{250, 250};
        setrlimit(RLIMIT_FSIZE, &small);
        return static_cast<int>(addVersion(u"20260102000000"));
    };
    // The limit belongs to the process, so it is set in a child and the parent can go on writing.
    const int failed = statusOf(process(onFullDisk));
    EXPECT_TRUE(failed == 11 || failed == 109) << failed;
    EXPECT_EQ(all().size(), 1U);

    const auto withLittleRoom = [this] {
        const std::string place = machine.linuxPath("versions");
        // The small file system is mounted in a mount namespace of the child's own, made private
        // so that the parent never sees it. That needs rights a test run may lack. Status 2 says
        // so and is accepted, while 1 means that the commit gave another result than noRoom.
        if (unshare(CLONE_NEWNS) != 0 || mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) != 0 ||
            mount("none", place.c_str(), "tmpfs", 0, "size=4m") != 0)
            return 2;
        return addVersion(u"20260102000000") == LsmResult::noRoom ? 0 : 1;
    };
    const int status = statusOf(process(withLittleRoom));
    EXPECT_NE(status, 1);
}

TEST_F(RepositoryTest, whatCantBeReadIsNotMissing) {
    ASSERT_EQ(addVersion(u"20260101000000"), LsmResult::ok);
    const std::filesystem::path files = machine.linuxPath("versions/LSM_REP_LOG_VOL_SNAP");
    for (const char* name : {"TargetSetsState", "MatchingList"}) {
        const std::filesystem::path file = files / name, away = files / "away";
        std::filesystem::rename(file, away);
        std::filesystem::create_directory(file);  // there, but no file that opens
        // Taking an unreadable file for a missing one would start an empty repository, and the
        // commit would then replace the old content. The count after the file is back shows that
        // nothing was written.
        EXPECT_EQ(addVersion(u"20260102000000"), LsmResult::cannotRead) << name;
        std::filesystem::remove(file);
        std::filesystem::rename(away, file);
        EXPECT_EQ(all().size(), 1U);
    }
    // Killed between the two steps of a commit.
    std::filesystem::rename(files / "TargetSetsState", files / "TargetSetsState.sav");
    // The reader has to fall back on the saved copy when the state file itself is missing.
    EXPECT_EQ(all().size(), 1U);
    // Gone for good: numbers and snapshots stay known.
    std::filesystem::remove(files / "TargetSetsState.sav");
    // Now MatchingList is the only source. The container comes back from it with its volumes, but
    // not as one in use.
    ASSERT_EQ(all().size(), 1U);
    EXPECT_FALSE(all()[0].isInUse());
    EXPECT_EQ(all()[0].matchingList.at(0).snapshotId, u"set");
}

// They lie in a folder of the volume.
TEST(VersionFiles, areReadFromAFilersSnapshot) {
    TestMachine machine;
    machine.machine().paths().mapDrive(u'F', machine.linuxPath("filer"));
    CDataContainer version(u"FSSNAPDC_1", volumes(u"vol1"));
    version.setProperty(LM_PROVIDER_TYPE, u"11");
    version.setProperty(LM_BACKUP_OBJNAME, u"F:");
    version.setProperty(LM_FOLDER, u"\\docs");
    // The share path has to be found again through the drive: the part after "f$" is looked up on
    // F:, and LM_FOLDER is added below it. So the files are expected in "F:\~snapshot\snap1\docs".
    version.setProperty(LM_SNAPSHOTSET_ID, u"\\\\pc1\\f$\\~snapshot\\snap1");
    VersionFiles files;
    // The snapshot's folder doesn't exist yet. Writing a file into it makes it, and the same
    // object must then open without a trace of the failure.
    EXPECT_EQ(files.open(version), rc::snapshotGone);
    machine.write("filer/~snapshot/snap1/docs/letter", "then");
    ASSERT_EQ(files.open(version), Rc());
    EXPECT_EQ(files.volumeOf(u"F:\\docs\\letter"), u"F:\\~snapshot\\snap1");
    // Outside the version's folder there is no volume to name, so the answer is empty.
    EXPECT_EQ(files.volumeOf(u"F:\\other"), u"");
}

}  // namespace
}  // namespace zar
