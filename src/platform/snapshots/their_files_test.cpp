#include "platform/snapshots/their_files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "platform/test_machine.h"
#include "platform/volumes/test_silent_mount.h"

namespace zar {
namespace {

// In mounts of its own there is a file system at "hers/mnt" whose program never answers.
int lookWhereNobodyAnswers(const std::string& hers) {
    constexpr int isMissing = 77;
    if (!mountSilent(hers + "/mnt")) return isMissing;
    if (!lookFor(hers + "/file").open()) return 1;
    for (const std::string name : {"/mnt", "/mnt/x", "//mnt/./x", "/../hers/mnt/x"})
        if (lookFor(hers + name).open() || errno != EHOSTDOWN) return 2;
    const Descriptor folder = lookFor(hers);
    if (lookFor("mnt/x", &folder).open() || errno != EHOSTDOWN) return 3;
    std::vector<std::string> links;
    if (chdir(hers.c_str()) != 0 || !linksOf("self", "cwd/links/*", links) ||
        links != std::vector<std::string>{"/x"})
        return 4;
    return linksOf("self", "cwd/led/*", links) ? 5 : 0;  // it leads there
}

TEST(TheirFiles, areFoundWithoutAskingTheirOwnFileSystems) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    const std::string hers = box.linuxPath("hers");
    std::filesystem::create_directories(hers + "/mnt");
    std::filesystem::create_directories(hers + "/links");
    std::filesystem::create_symlink("/x", hers + "/links/1");
    std::filesystem::create_symlink(hers + "/mnt", hers + "/led");
    box.write("hers/file", "");
    const int answer = answerOfProcess([&] { return lookWhereNobodyAnswers(hers); });
    ASSERT_NE(answer, -1) << "it waited for an answer";
    if (answer == 77) GTEST_SKIP() << "needs FUSE and mounts of its own";
    EXPECT_EQ(answer, 0);
}

TEST(TheirFiles, areThoseThatAProgramHasOpen) {
    const TestMachine box;
    box.write("file", "");
    const Descriptor file(::open(box.linuxPath("file").c_str(), O_RDONLY | O_CLOEXEC));
    std::vector<std::string> links;
    EXPECT_TRUE(linksOf("self", "fd/*", links));
    EXPECT_EQ(std::ranges::count(links, box.linuxPath("file")), 1);
}

TEST(TheirFiles, areNotBehindLinksOfOthers) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    box.write("real/file", "");
    std::filesystem::create_symlink("real", box.linuxPath("link"));
    EXPECT_TRUE(lookFor(box.linuxPath("link/file")).open());
    ASSERT_EQ(lchown(box.linuxPath("link").c_str(), 12345, 12345), 0);
    EXPECT_FALSE(lookFor(box.linuxPath("link/file")).open());
    EXPECT_EQ(errno, EXDEV);
}

}  // namespace
}  // namespace zar
