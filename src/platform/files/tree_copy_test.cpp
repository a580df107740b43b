/*
 * Builds a small tree with a hard link, a symbolic link, a pipe, a folder closed for writing and a
 * folder to leave out, copies it and compares both sides. Contents, modes and dates must agree,
 * the hard link must still join two names, and the symbolic link must be copied as a link. A
 * second copy is stopped before it starts.
 */
#include "platform/files/tree_copy.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "platform/test_machine.h"

namespace zar {
namespace {

struct stat factsOf(const std::string& path) {
    struct stat facts {};
    // lstat, so that "/led" is judged as the link it is and not by what it points to.
    EXPECT_EQ(lstat(path.c_str(), &facts), 0) << path;
    return facts;
}

TEST(TreeCopy, hasAllAsItIsAndGoesThroughNoLink) {
    const TestMachine box;
    box.write("secret/key", "secret");
    box.write("from/open/a", "text");
    box.write("from/closed/b", "more");
    box.write("from/clones/1", "");
    const std::string from = box.linuxPath("from"), copy = box.linuxPath("to/copy");
    std::filesystem::create_directory(box.linuxPath("to"));
    ASSERT_EQ(link((from + "/open/a").c_str(), (from + "/closed/c").c_str()), 0);
    ASSERT_EQ(symlink("../secret", (from + "/led").c_str()), 0);
    ASSERT_EQ(mkfifo((from + "/pipe").c_str(), 0620), 0);
    // Not every file system takes such attributes; where this one does not, the copy is expected
    // to have none either.
    const bool hasAttributes = setxattr((from + "/open").c_str(), "user.color", "red", 3, 0) == 0;
    // The 5000 ns show whether the part below a second survives.
    constexpr timespec times[2] = {{1'000'000'000, 0}, {1'000'000'000, 5000}};
    // The dates are set after the names are made, since a new name in a folder dates it anew.
    for (const char* const one : {"/open/a", "/open", "/led"})
        ASSERT_EQ(utimensat(AT_FDCWD, (from + one).c_str(), times, AT_SYMLINK_NOFOLLOW), 0);
    // Its copy has to receive two files all the same, so this fails if the mode is set before the
    // folder is filled.
    ASSERT_EQ(chmod((from + "/closed").c_str(), 0500), 0);

    const Descriptor to(open(box.linuxPath("to").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)),
        object(open(from.c_str(), O_PATH | O_CLOEXEC));
    ASSERT_EQ(TreeCopy(to, TreeCopy::Mounts::stayEmpty).add(object, "copy", "clones"), 0);
    EXPECT_EQ(box.read("to/copy/open/a") + box.read("to/copy/closed/b"), "textmore");
    // Equal inode numbers mean one file with two names, not two equal files.
    EXPECT_EQ(factsOf(copy + "/open/a").st_ino, factsOf(copy + "/closed/c").st_ino);
    EXPECT_EQ(std::filesystem::read_symlink(copy + "/led"), "../secret");
    EXPECT_FALSE(box.exists("to/copy/clones"));
    for (const char* const one : {"/open/a", "/open", "/closed", "/led", "/pipe"}) {
        const struct stat then = factsOf(from + one), now = factsOf(copy + one);
        EXPECT_EQ(now.st_mode, then.st_mode) << one;
        EXPECT_EQ(now.st_mtim.tv_sec, then.st_mtim.tv_sec) << one;
        EXPECT_EQ(now.st_mtim.tv_nsec, then.st_mtim.tv_nsec) << one;
    }
    char color[4] = {};
    EXPECT_EQ(getxattr((copy + "/open").c_str(), "user.color", color, 3), hasAttributes ? 3 : -1);

    EXPECT_EQ(TreeCopy(to, TreeCopy::Mounts::stayEmpty, [] { return false; }).add(object, "none"), ECANCELED);
    // Without the right to write in them, only a privileged user could remove what these folders
    // hold.
    for (const std::string& one : {from, copy}) chmod((one + "/closed").c_str(), 0700);
}

}  // namespace
}  // namespace zar
