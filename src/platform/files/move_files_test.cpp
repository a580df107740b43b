#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <filesystem>

#include "platform/files/files.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"

namespace zar {
namespace {

TEST(MoveFile, neverOverwritesUnlessTold) {
    TestMachine box;
    box.write("a", "a");
    box.write("b", "b");
    box.write("d/x", "x");
    EXPECT_FALSE(MoveFileW(u"C:\\a", u"C:\\b"));
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    EXPECT_FALSE(MoveFileW(u"C:\\none", u"C:\\c"));
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    // The source is there but the target's folder isn't, which gives another code than the missing
    // source above.
    EXPECT_FALSE(MoveFileW(u"C:\\a", u"C:\\none\\c"));
    EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
    // Leave to replace covers files only: d is a folder, so the move is refused and a must survive
    // for the next one.
    EXPECT_FALSE(MoveFileExW(u"C:\\a", u"C:\\d", MOVEFILE_REPLACE_EXISTING));
    EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
    EXPECT_TRUE(MoveFileExW(u"C:\\a", u"C:\\b", MOVEFILE_REPLACE_EXISTING));
    EXPECT_EQ(box.read("b"), "a");
    EXPECT_FALSE(box.exists("a"));
    EXPECT_TRUE(MoveFileW(u"C:\\d", u"C:\\e"));
    EXPECT_EQ(box.read("e/x"), "x");
}

// POSIX rename does nothing and reports success when both names are links to one file, so a bare
// rename would leave a in place. The move must remove it, yet keep the file when source and target
// are the same name.
TEST(MoveFile, ontoAnotherNameOfTheSameFileLeavesOne) {
    TestMachine box;
    box.write("a", "data");
    ASSERT_EQ(link(box.linuxPath("a").c_str(), box.linuxPath("b").c_str()), 0);
    EXPECT_TRUE(MoveFileExW(u"C:\\a", u"C:\\b", MOVEFILE_REPLACE_EXISTING));
    EXPECT_FALSE(box.exists("a"));
    EXPECT_EQ(box.read("b"), "data");
    EXPECT_TRUE(MoveFileExW(u"C:\\b", u"C:\\b", MOVEFILE_REPLACE_EXISTING));
    EXPECT_EQ(box.read("b"), "data");
}

// /dev/shm is a file system of its own on every Linux.
class OtherVolume {
public:
    explicit OtherVolume(TestMachine& box) {
        std::string name = "/dev/shm/zar-test-XXXXXX";
        // mkdtemp writes the final name over the X's in place. If it fails, folder_ stays empty,
        // which the test takes as its sign to skip and the destructor as nothing to remove.
        if (mkdtemp(name.data())) folder_ = name;
        box.machine().paths().mapDrive(u'D', folder_);
    }
    ~OtherVolume() {
        if (!folder_.empty()) std::filesystem::remove_all(folder_);
    }
    const std::string& folder() const { return folder_; }

private:
    std::string folder_;
};

TEST(MoveFile, copiesToAnotherVolumeWithAllThatBelongsToTheFile) {
    TestMachine box;
    const OtherVolume other(box);
    if (other.folder().empty()) GTEST_SKIP() << "no second file system";
    box.write("f", std::string(300000, 'x'));
    const std::string path = box.linuxPath("f");
    // Lengthens the file from 300000 to 5000000 bytes without writing, so that the rest is a hole.
    ASSERT_EQ(truncate(path.c_str(), 5000000), 0);
    ASSERT_EQ(chmod(path.c_str(), 0640), 0);
    ASSERT_EQ(setxattr(path.c_str(), "user.note", "n", 1, 0), 0);
    const timespec times[2] = {{1000, 100}, {2000, 200}};
    // Set last, because changing the length above would give the file a new modification time.
    ASSERT_EQ(utimensat(AT_FDCWD, path.c_str(), times, 0), 0);
    const std::string before = box.read("f");

    EXPECT_FALSE(MoveFileExW(u"C:\\f", u"D:\\f", 0));  // without leave to copy
    EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
    ASSERT_TRUE(MoveFileW(u"C:\\f", u"D:\\f")) << GetLastError();
    EXPECT_FALSE(box.exists("f"));
    EXPECT_EQ(readPath(u"D:\\f"), before);
    struct stat facts;
    ASSERT_EQ(stat((other.folder() + "/f").c_str(), &facts), 0);
    EXPECT_EQ(facts.st_mode & 0777, 0640u);
    EXPECT_EQ(facts.st_mtim.tv_sec, 2000);
    // st_blocks counts units of 512 bytes. The 300000 written bytes need a little more than that
    // on disk, while a copy with the hole filled in would take about 5000000.
    EXPECT_LT(facts.st_blocks * 512, 1000000);  // the hole stays one
    // A single entry shows that the copying left no helper file beside the target.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(other.folder()), {}), 1);
}

TEST(CopyFile, copiesStreamsAndRefusesToReplace) {
    TestMachine box;
    box.write("a", "data");
    ASSERT_TRUE(writePath(u"C:\\a:s", "stream"));
    EXPECT_TRUE(CopyFileW(u"C:\\a", u"C:\\b", TRUE));
    EXPECT_FALSE(CopyFileW(u"C:\\a", u"C:\\b", TRUE));
    EXPECT_EQ(GetLastError(), ERROR_FILE_EXISTS);
    EXPECT_EQ(box.read("b"), "data");
    EXPECT_EQ(readPath(u"C:\\b:s"), "stream");
    box.write("a", "newer");
    EXPECT_TRUE(CopyFileW(u"C:\\a", u"C:\\b", FALSE));
    EXPECT_EQ(box.read("b"), "newer");
    EXPECT_FALSE(CopyFileW(u"C:\\none", u"C:\\c", FALSE));
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
}

TEST(MoveFile, waitsForTheNextStartWhenAsked) {
    TestMachine box;
    box.write("new", "new");
    box.write("old", "old");
    box.write("gone", "x");
    EXPECT_TRUE(MoveFileExW(u"C:\\gone", nullptr, MOVEFILE_DELAY_UNTIL_REBOOT));
    EXPECT_TRUE(MoveFileExW(u"C:\\new", u"C:\\old", MOVEFILE_DELAY_UNTIL_REBOOT | MOVEFILE_REPLACE_EXISTING));
    // Asked for last, so old holds "new" by the time it is tried. Its target folder doesn't exist:
    // the move can't be done, yet it must neither lose old nor make applyPendingRenames report an
    // error.
    EXPECT_TRUE(MoveFileExW(u"C:\\old", u"C:\\none\\x", MOVEFILE_DELAY_UNTIL_REBOOT));
    EXPECT_TRUE(box.exists("gone"));
    EXPECT_EQ(box.read("old"), "old");
    Machine next(box.machine().directory());  // the engine starts again
    const Present<Machine> present(next);
    EXPECT_EQ(applyPendingRenames(), 0u);
    EXPECT_FALSE(box.exists("gone"));
    EXPECT_EQ(box.read("old"), "new");
    EXPECT_FALSE(box.exists("new"));
    EXPECT_EQ(applyPendingRenames(), 0u);
}

}  // namespace
}  // namespace zar
