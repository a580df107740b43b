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
TEST(FrozenTree, isShownToNobodyButRootWhereAllCanGo) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    box.write("then/sub/letter", "hers");
    struct stat then {};
    ASSERT_EQ(stat(box.linuxPath("then").c_str(), &then), 0);
    for (std::filesystem::path above = box.folder(); above != "/";) {
        above = above.parent_path();
        if ((std::filesystem::status(above).permissions() & std::filesystem::perms::others_exec) ==
            std::filesystem::perms::none)
            GTEST_SKIP() << above << " is closed";
    }
    for (const char* const place : {"open:all", "closed/here"}) {
        const std::string at = box.linuxPath(place);
        std::filesystem::create_directories(at);
        const bool isClosed = place[0] == 'c';
        for (std::filesystem::path above = std::filesystem::path(at).parent_path(); above != "/";
             above = above.parent_path())
            if (above.string().starts_with(box.folder()))
                std::filesystem::permissions(above, std::filesystem::perms(isClosed ? 0750 : 0755));
        if (mountLive(box.linuxPath("then"), at) != 0) GTEST_SKIP() << "needs mounts of its own";
        const DWORD error = closeToOthers(at);
        struct stat top {};
        EXPECT_EQ(stat(at.c_str(), &top), 0);
        std::string letter;
        std::getline(std::ifstream(at + "/sub/letter") >> std::ws, letter);
        EXPECT_EQ(unmountAll(at), 0u);
        if (std::system("grep -qw overlay /proc/filesystems") != 0) GTEST_SKIP() << "needs overlay";
        EXPECT_EQ(error, 0u);
        EXPECT_EQ(top.st_mode & 07777, isClosed ? then.st_mode & 07777 : 0700u) << place;
        EXPECT_EQ(letter, "hers");
    }
}

// She may have exchanged a folder in the moment in which its snapshot was taken.
TEST(FrozenTree, showsNothingBehindLinksOfOthers) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    box.write("closed/sub/letter", "root's");
    const std::string link = box.linuxPath("hers"), at = box.linuxPath("at");
    std::filesystem::create_directory(at);
    std::filesystem::create_directory_symlink(box.linuxPath("closed"), link);
    ASSERT_EQ(lchown(link.c_str(), 12345, 12345), 0);
    if (mountLive(box.linuxPath("closed/sub"), at) != 0) GTEST_SKIP() << "needs mounts of its own";
    EXPECT_EQ(unmountAll(at), 0u);
    EXPECT_EQ(mountLive(link + "/sub", at), DWORD{ERROR_UNTRUSTED_MOUNT_POINT});
    EXPECT_NE(mountLive(link, at), 0u);
    EXPECT_TRUE(std::filesystem::is_empty(at));
}

}  // namespace
}  // namespace zar
