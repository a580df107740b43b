/*
 * Tests that mount a live folder at a second place and look at who can reach it there. The first
 * closes the mount to others, then reads its mode and a file as root; the second tries to mount
 * through a link that belongs to another user. Both skip without root or where mounting fails.
 */
#include "platform/snapshots/frozen_tree.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/names/fences.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

// Somebody may have closed since what a snapshot still shows as it was.
TEST(FrozenTree, isShownToNobodyButRoot) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    box.write("then/sub/letter", "hers");
    const std::string at = box.linuxPath("open:all");
    std::filesystem::create_directories(at);
    if (mountLive(box.linuxPath("then"), at) != 0) GTEST_SKIP() << "needs mounts of its own";
    const DWORD error = closeToOthers(at);
    struct stat top {};
    EXPECT_EQ(stat(at.c_str(), &top), 0);
    std::string letter;
    std::getline(std::ifstream(at + "/sub/letter") >> std::ws, letter);
    // Unmounted before the skip and the checks below, so that the mount is gone whichever way the
    // test ends.
    EXPECT_EQ(unmountAll(at), 0u);
    if (std::system("grep -qw overlay /proc/filesystems") != 0) GTEST_SKIP() << "needs overlay";
    EXPECT_EQ(error, 0u);
    EXPECT_EQ(top.st_mode & 07777, 0700u);
    EXPECT_EQ(letter, "hers");
}

// She may have exchanged a folder in the moment in which its snapshot was taken.
TEST(FrozenTree, showsNothingBehindLinksOfOthers) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    box.write("closed/sub/letter", "root's");
    const std::string link = box.linuxPath("hers"), at = box.linuxPath("at");
    std::filesystem::create_directory(at);
    std::filesystem::create_directory_symlink(box.linuxPath("closed"), link);
    // lchown changes the link itself; chown would follow it and give away the closed folder.
    ASSERT_EQ(lchown(link.c_str(), 12345, 12345), 0);
    // The direct path comes first: it shows that mounts work here, so that the failures below come
    // from the link.
    if (mountLive(box.linuxPath("closed/sub"), at) != 0) GTEST_SKIP() << "needs mounts of its own";
    EXPECT_EQ(unmountAll(at), 0u);
    EXPECT_EQ(mountLive(link + "/sub", at), DWORD{ERROR_UNTRUSTED_MOUNT_POINT});
    EXPECT_NE(mountLive(link, at), 0u);
    EXPECT_TRUE(std::filesystem::is_empty(at));
}

}  // namespace
}  // namespace zar
