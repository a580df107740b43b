/*
 * Tests file access, whole replacement, lock files and path names against a real file system. Each
 * test has its own TestMachine, whose C: drive is a Linux directory: the tests act through Windows
 * paths and check the outcome through linuxPath(), or prepare it there. Failures are produced for
 * real, by file modes, small and read-only mounts and killed child processes, so several tests
 * depend on the order of their steps.
 */
#include "base/files/files.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>
#include <sys/fsuid.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <thread>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/lock_file.h"
#include "base/files/long_path.h"
#include "platform/files/files.h"
#include "platform/system_info.h"
#include "platform/test_machine.h"
#include "platform/text/text_bytes.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

class Files : public testing::Test {
protected:
    // Counts entries of every kind, so a temporary file left beside the tested one shows.
    std::size_t filesIn(std::string_view directory) const {
        const std::filesystem::directory_iterator entries(machine_.linuxPath(directory));
        return static_cast<std::size_t>(std::distance(begin(entries), end(entries)));
    }
    unsigned modeOf(std::string_view name) const {
        struct stat facts = {};
        EXPECT_EQ(stat(machine_.linuxPath(name).c_str(), &facts), 0) << name;
        // Drops the file type and keeps the permission bits, so results compare with plain modes
        // such as 0640.
        return facts.st_mode & 07777;
    }

    TestMachine machine_;
};

// Runs a child process that is killed or ends by itself.
class Child {
public:
    // fork() returns 0 in the child, which does the work inside this constructor and never leaves
    // it. _exit skips destructors and exit handlers, which would otherwise run a second time on
    // copies of the parent's objects.
    explicit Child(const std::function<void()>& work) : id_(fork()) {
        if (id_ != 0) return;
        work();
        _exit(0);
    }
    ~Child() { end(); }
    void end() {
        // A failed fork leaves -1 here, and kill(-1, ...) would signal every process it may reach.
        // 0 means already ended, which lets the destructor follow an explicit end().
        if (id_ <= 0) return;
        kill(id_, SIGKILL);
        // Waiting makes sure that the process is gone, and its files and locks with it, before the
        // test goes on.
        waitpid(id_, nullptr, 0);
        id_ = 0;
    }

private:
    pid_t id_;
};

TEST_F(Files, keepWhatWasWrittenUnderNamesOfAnyLength) {
    std::u16string path = u"C:";
    while (path.size() < 5900) path.append(u"\\").append(99, u'd');
    ASSERT_EQ(psFileCreateDir(path), rc::success);
    ASSERT_EQ(psFileCreateDir(path), rc::success);  // all of it exists
    const std::u16string name = path + u"\\colon\uF03A and b\xE4r", renamed = path + u"\\renamed";

    FileHandle file;
    ASSERT_TRUE(psFileOpen(file, name, GENERIC_READ | GENERIC_WRITE, 0, CREATE_NEW).ok());
    ASSERT_TRUE(psFileWrite(file, bytesOf("0123456789")).ok());
    std::uint64_t position = 0;
    // Four back from the end of ten bytes is position 6. The buffer of eight then gets only four
    // bytes, which is a success.
    ASSERT_TRUE(psFileSeekEx(file, -4, SeekFrom::end, &position).ok());
    EXPECT_EQ(position, 6u);
    std::uint8_t buffer[8];
    std::size_t read = 0;
    ASSERT_TRUE(psFileReadFull(file, buffer, read).ok());
    EXPECT_EQ(std::string(buffer, buffer + read), "6789");
    // The file was opened without sharing, so it must be closed before it can be renamed.
    ASSERT_TRUE(file.close().ok());

    ASSERT_TRUE(psFileRename(name, renamed).ok());
    EXPECT_FALSE(psFileExists(name));
    std::uint64_t size = 0;
    ASSERT_TRUE(psFileGetFileSize(renamed, size).ok());
    EXPECT_EQ(size, 10u);
    DWORD error = 0;
    EXPECT_TRUE(uc_DeleteFile(renamed, error));
    EXPECT_EQ(psFileGetFileSize(renamed, size), rc::notFound);
    EXPECT_EQ(psFileExists(u"C:\\" + std::u16string(6254, u'x')), false);
    // psFileExists itself only answers false; the cause has to be read before another call
    // replaces it.
    EXPECT_EQ(GetLastError(), ERROR_FILENAME_EXCED_RANGE);
}

// Real causes, made in a mount namespace of one thread that nobody else sees.
TEST_F(Files, reportTheCauseOfAFailure) {
    const auto open = [](std::u16string_view path, DWORD access, DWORD disposition) {
        FileHandle file;
        return psFileOpen(file, path, access, 0, disposition);
    };
    machine_.write("busy", "x");
    machine_.write("forbidden", "x");
    chmod(machine_.linuxPath("forbidden").c_str(), 0);
    for (const char* directory : {"fixed", "small"})
        std::filesystem::create_directory(machine_.linuxPath(directory));

    EXPECT_EQ(open(u"C:\\missing", GENERIC_READ, OPEN_EXISTING), Rc(104));
    EXPECT_EQ(open(u"C:\\missing\\too", GENERIC_WRITE, CREATE_ALWAYS), Rc(104));
    FileHandle holder;
    // The holder shares nothing and stays open, so the next open meets a sharing conflict.
    ASSERT_TRUE(psFileOpen(holder, u"C:\\busy", GENERIC_READ, 0, OPEN_EXISTING).ok());
    EXPECT_EQ(open(u"C:\\busy", GENERIC_READ, OPEN_EXISTING), Rc(933));

    bool allowed = true;
    std::thread([&] {
        // Root passes over file modes, so the check needs another user. setfsuid acts on the
        // calling thread alone, and is undone because mounting needs root again.
        if (geteuid() == 0) setfsuid(65534);
        EXPECT_EQ(open(u"C:\\forbidden", GENERIC_READ, OPEN_EXISTING), Rc(106));
        if (geteuid() == 0) setfsuid(0);

        // The order matters: first a namespace of its own, then private propagation, and only then
        // the mounts, which would otherwise show up outside the thread.
        allowed = unshare(CLONE_NEWNS) == 0 &&
                  mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                  mount("fixed", machine_.linuxPath("fixed").c_str(), "tmpfs", MS_RDONLY, nullptr) == 0 &&
                  mount("small", machine_.linuxPath("small").c_str(), "tmpfs", 0, "size=64k") == 0;
        if (!allowed) return;
        EXPECT_EQ(open(u"C:\\fixed\\f", GENERIC_WRITE, CREATE_ALWAYS), Rc(158));

        // A replacement that fails leaves the old file and nothing beside it.
        const std::string much(100000, 'n');
        EXPECT_TRUE(replaceFile(u"C:\\small\\f", "old").ok());
        // 64k are 65536 bytes: the three of "old" fit, the 100000 of the new content do not.
        EXPECT_EQ(replaceFile(u"C:\\small\\f", much), Rc(111));
        EXPECT_TRUE(machine_.read("small/f") == "old");
        EXPECT_EQ(filesIn("small"), 1u);

        FileHandle file;
        EXPECT_TRUE(psFileOpen(file, u"C:\\small\\f", GENERIC_WRITE, 0, CREATE_ALWAYS).ok());
        EXPECT_EQ(psFileWrite(file, bytesOf(much)), Rc(111));
    }).join();
    // GTEST_SKIP returns only from the function it stands in, so the thread hands its result over
    // in a flag. The checks made before the mounts still count.
    if (!allowed) GTEST_SKIP() << "no right to mount: a full disk and a read-only one were not tried";
}

TEST_F(Files, areReplacedWhole) {
    // The contents differ in length and letter, so a cut or mixed file equals neither.
    const std::string contents[] = {std::string(300000, 'a'), std::string(500000, 'b')};
    machine_.write("dir/f", contents[0]);
    for (int round = 0; round < 20; ++round) {
        Child writer([&] {
            for (int i = 0;; ++i) static_cast<void>(replaceFile(u"C:\\dir\\f", contents[i % 2]));
        });
        // The delay grows from 0 to 9.5 ms over the rounds, so the kill strikes at different
        // stages of a replacement.
        std::this_thread::sleep_for(std::chrono::microseconds(500 * round));
        writer.end();
        const std::string found = machine_.read("dir/f");
        ASSERT_TRUE(found == contents[0] || found == contents[1]) << found.size();
    }
}

TEST_F(Files, keepTheirReadersWhenTheyAreReplaced) {
    machine_.write("f", "old");
    chmod(machine_.linuxPath("f").c_str(), 0640);
    ASSERT_TRUE(replaceFile(u"C:\\f", "new").ok());
    EXPECT_EQ(machine_.read("f"), "new");
    EXPECT_EQ(modeOf("f"), 0640u);
    // Replacing through a link must change the file it points to and leave the link itself in
    // place.
    std::filesystem::create_symlink(machine_.linuxPath("f"), machine_.linuxPath("link"));
    ASSERT_TRUE(replaceFile(u"C:\\link", "newer").ok());
    EXPECT_TRUE(std::filesystem::is_symlink(machine_.linuxPath("link")));
    EXPECT_EQ(machine_.read("f"), "newer");
    EXPECT_EQ(modeOf("f"), 0640u);
    // Removed so that the count below finds "f" alone.
    std::filesystem::remove(machine_.linuxPath("link"));
    ASSERT_TRUE(replaceFile(u"C:\\f", "secret", FileReplacement::Readers::owner).ok());
    EXPECT_EQ(modeOf("f"), 0600u);
    {
        // The object ends with its new content never put in place; the old content must remain and
        // the temporary file must vanish.
        FileReplacement given_up;
        ASSERT_TRUE(given_up.begin(u"C:\\f").ok());
        ASSERT_TRUE(given_up.write("never").ok());
    }
    EXPECT_EQ(machine_.read("f"), "secret");
    EXPECT_EQ(filesIn(""), 1u);

    FileHandle file;
    std::u16string path;
    ASSERT_TRUE(psCreateTempFile(file, path, u"C:\\").ok());
    // substr(3) drops "C:\", leaving the name below the machine's root.
    EXPECT_EQ(modeOf(toUtf8(path.substr(3))), 0600u);
}

TEST_F(Files, excludeProcessesByALockFileUntilTheHolderEnds) {
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const std::u16string name = u"C:\\a.lck";
    Child holder([&] {
        psLockFile lock;
        const bool locked = lock.open(name).ok() && lock.lock(psLockFile::Wait::no).ok();
        // The byte reports the result only after the attempt to lock, and pause() then holds the
        // lock until the process is killed. Without it, the parent could try before the child has
        // locked.
        if (write(ready[1], locked ? "y" : "n", 1) == 1) pause();
    });
    char locked = 0;
    ASSERT_EQ(read(ready[0], &locked, 1), 1);
    ASSERT_EQ(locked, 'y');

    psLockFile lock, neighbour;
    ASSERT_TRUE(lock.open(name).ok());
    EXPECT_EQ(modeOf("a.lck"), 0600u) << "whoever may read it could lock it";
    EXPECT_EQ(lock.lock(psLockFile::Wait::no), rc::fileInUse);
    // isLocked() is true although this object failed to get the lock: it tells whether anyone
    // holds it.
    EXPECT_TRUE(lock.isLocked());
    // The holder dies while this thread already waits, which shows that the end of a process frees
    // its lock.
    std::thread killer([&] { holder.end(); });
    Rc rc;
    do rc = lock.lock(psLockFile::Wait::tenSeconds);  // the other thread may be kept from its work
    while (rc == rc::fileInUse);
    EXPECT_EQ(rc, Rc());
    killer.join();
    EXPECT_TRUE(lock.isLocked());

    ASSERT_TRUE(neighbour.open(name).ok());  // in the same process, too
    EXPECT_EQ(neighbour.lock(psLockFile::Wait::no), rc::fileInUse);
    lock.close();
    // The neighbour sees the lock go as soon as the other object closes, without an unlock of its
    // own.
    EXPECT_FALSE(neighbour.isLocked());
    EXPECT_TRUE(neighbour.lock(psLockFile::Wait::no).ok());
    for (const int end : ready) close(end);
}

TEST_F(Files, areLockedForTheWholeProcess) {
    const std::u16string name = u"C:\\b.lck";
    const std::shared_ptr<gtex> one = gtex::gtexCreate(name), same = gtex::gtexCreate(name);
    EXPECT_EQ(one, same);
    psLockFile other;  // stands for another process
    ASSERT_TRUE(other.open(name).ok() && other.lock(psLockFile::Wait::no).ok());
    // The lock file is held by another object, so a wait of zero seconds gives up at once.
    EXPECT_EQ(one->Lock(std::chrono::seconds(0)), rc::timedOut);
    other.unlock();
    ASSERT_TRUE(one->Lock(std::chrono::hours(1)).ok());
    // Both pointers lead to one object, which is now locked twice. The unlocks come from other
    // threads, so the lock belongs to the process, not to a thread; the file stays locked after
    // the first and is free after the second.
    ASSERT_TRUE(same->Lock(std::chrono::seconds(0)).ok());
    std::thread([&] { same->Unlock(); }).join();
    EXPECT_EQ(other.lock(psLockFile::Wait::no), rc::fileInUse);
    std::thread([&] { one->Unlock(); }).join();
    EXPECT_TRUE(other.lock(psLockFile::Wait::no).ok());
    // By now the lock belongs to the other object, and the surplus unlock must not take it away.
    one->Unlock();
    EXPECT_EQ(one->Lock(std::chrono::seconds(0)), rc::timedOut) << "one too many does nothing";
}

TEST_F(Files, showAnyPartOfThemselvesInMemory) {
    std::string content(200000, '\0');
    // Neighbouring bytes mostly differ, so a view that starts one byte off does not match.
    for (std::size_t i = 0; i < content.size(); ++i) content[i] = static_cast<char>(i * 7 >> 3);
    machine_.write("f", content);
    machine_.write("empty", "");
    struct {
        std::uint64_t offset;
        // At 199990 only 10 of 50 bytes are left before the end at 200000; at or past the end,
        // success comes with none. 65537 lies one byte past a usual view boundary.
        std::size_t length, seen;
    } const cases[] = {{0, 10, 10}, {65537, 70000, 70000}, {199990, 50, 10}, {200000, 1, 0}, {1000000, 1, 0}};
    FileView view;
    for (const auto& c : cases) {
        ASSERT_TRUE(psFileMap(view, u"C:\\f", c.offset, c.length).ok()) << c.offset;
        const std::string seen(view.bytes().begin(), view.bytes().end());
        // substr throws for a start beyond the end, as at 1000000, so cases without bytes compare
        // with an empty string.
        EXPECT_EQ(seen, c.seen ? content.substr(c.offset, c.seen) : "") << c.offset;
    }
    ASSERT_TRUE(psFileMap(view, u"C:\\f").ok());
    EXPECT_EQ(view.bytes().size(), content.size());
    ASSERT_TRUE(psFileMap(view, u"C:\\empty").ok());
    EXPECT_TRUE(view.bytes().empty());
    EXPECT_EQ(psFileMap(view, u"C:\\missing"), rc::notFound);
}

TEST_F(Files, haveLocalNamesWhereTheShareIsADrive) {
    // The real name of this computer, as another server's share has no local form.
    const std::u16string server = u"\\\\" + computerName();
    const struct {
        std::u16string path;
        std::optional<std::u16string> local;
    } cases[] = {
        {u"C:\\a", u"C:\\a"},
        {server + u"\\c$\\a", u"c:\\a"},
        {server + u"\\c$", u"c:"},
        {server + u"\\share\\a$b", std::nullopt},
        {server + u"\\ab$\\x", std::nullopt},
        {server, std::nullopt},
        {u"\\\\another\\c$\\a", std::nullopt},
        {u"name", std::nullopt},
        {u".name", std::nullopt},
        {u"", std::nullopt},
    };
    for (const auto& c : cases) EXPECT_EQ(psFileLocalName(c.path), c.local) << toUtf8(c.path);
    // The whole way through the share: the name becomes "c:\made\here" and both directories appear
    // on the C: drive.
    EXPECT_EQ(psFileCreateDir(server + u"\\c$\\made\\here"), rc::success);
    EXPECT_TRUE(machine_.exists("made/here"));
    EXPECT_EQ(psFileCreateDir(u"made"), rc::invalidParameter);
}

TEST_F(Files, areNamedAsTheFileSystemSpellsThem) {
    machine_.write("Dir/File", "");
    std::u16string spelled;
    EXPECT_TRUE(psFileCheckPathCase(u"C:", u"\\Dir\\File", spelled).ok());
    EXPECT_EQ(spelled, u"\\Dir\\File");
    EXPECT_TRUE(psFileCheckPathCase(u"C:", u"\\Dir\\missing\\x", spelled).ok());
    EXPECT_EQ(spelled, u"\\Dir\\missing\\x");
    // Taken as a pattern, '*' would find "File"; it has to come back as given.
    EXPECT_TRUE(psFileCheckPathCase(u"C:", u"\\Dir\\*", spelled).ok());
    EXPECT_EQ(spelled, u"\\Dir\\*");
    // The path must begin with a backslash, whether or not the name exists.
    EXPECT_EQ(psFileCheckPathCase(u"C:", u"Dir", spelled), rc::spelledOtherwise);
}

TEST_F(Files, getTemporaryNamesThatNobodyHas) {
    const std::u16string first = psGetAccessibleTempName(u"C:", u"report");
    const std::u16string second = psGetAccessibleTempName(u"C:", u"report", true);
    EXPECT_NE(first, second);
    EXPECT_TRUE(first.starts_with(u"\\$KRV.") && first.ends_with(u".report")) << toUtf8(first);
    EXPECT_TRUE(second.starts_with(u"\\$KRVInUse.")) << toUtf8(second);
    // 250 bytes with 18 for the numbers and 5 for the marker make 273, over the limit of 255, so
    // the given name is left out and about 23 characters remain.
    EXPECT_LT(psGetAccessibleTempName(u"C:", std::u16string(250, u'n')).size(), 60u);
    EXPECT_FALSE(psGetAccessibleTempName(u"C:", {}).ends_with(u'.')) << "disks for Windows refuse that";
}

}  // namespace
}  // namespace zar
