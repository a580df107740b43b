/*
 * Tests the lookups, the removal and the bringing back of other people's files on real folders,
 * links and processes. Several need root, as they give files to other user numbers or start a
 * child that takes one on, and are skipped without it. What might wait forever for a silent mount
 * runs in a process of its own, which answers with a number. Children that hold a file or a
 * working directory sit in pause until the test kills them and waits for their end.
 */
#include "platform/snapshots/their_files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <filesystem>

#include "platform/errors.h"
#include "platform/test_machine.h"
#include "platform/volumes/test_silent_mount.h"

namespace zar {
namespace {

// In mounts of its own there is a file system at "hers/mnt" whose program never answers.
int lookWhereNobodyAnswers(const std::string& hers) {
    // Each number that is returned stands for the step that failed, and 0 for success. This one
    // says that such a mount can't be made here, and the test is skipped.
    constexpr int isMissing = 77;
    if (!mountSilent(hers + "/mnt")) return isMissing;
    if (!lookFor(hers + "/file").open()) return 1;
    for (const std::string name : {"/mnt", "/mnt/x", "//mnt/./x", "/../hers/mnt/x"})
        if (lookFor(hers + name).open() || errno != EHOSTDOWN) return 2;
    const Descriptor folder = lookFor(hers);
    if (lookFor("mnt/x", &folder).open() || errno != EHOSTDOWN) return 3;
    ProgramsNow programs;
    std::vector<std::string> links;
    if (chdir(hers.c_str()) != 0 || !linksOf(programs, "self", "cwd/links/*", links) ||
        links != std::vector<std::string>{"/x"})
        return 4;
    // led is a link to the silent mount. As the last name it is not followed: lookFor gives the
    // link itself, and findLinks answers false for it.
    return linksOf(programs, "self", "cwd/led/*", links) ? 5 : 0;  // it leads there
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

// Who owns the folder may have moved it to where it is removed.
TEST(TheirFiles, goOnlyAsFarAsTheirOwnerMayRemoveThem) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    constexpr uid_t her = 12345, his = 12346;
    const TestMachine box;
    for (const char* const file : {"old/hers/file", "old/closed/letter", "other", "gone/deep/file"})
        box.write(file, "");
    const auto give = [&](const std::string& name, uid_t user) {
        ASSERT_EQ(lchown(box.linuxPath(name).c_str(), user, user), 0);
    };
    for (const char* const name : {"old", "old/hers", "old/hers/file", "gone", "gone/deep", "gone/deep/file"})
        give(name, her);
    // The letter stays root's, and the folder around it is his, with rights for nobody but him. So
    // she can neither list nor empty it, though it lies in her own folder.
    give("old/closed", his);
    std::filesystem::permissions(box.linuxPath("old/closed"), std::filesystem::perms::owner_all);
    const Descriptor top = lookFor(box.linuxPath("."));
    const auto remove = [&](const std::string& folder) {
        struct stat facts {};
        EXPECT_EQ(lstat(box.linuxPath(folder).c_str(), &facts), 0);
        return removeTheirs(top, folder, facts.st_ino);
    };
    // The folder is hers but lies in one that is not, so without a number the owners differ, and 1
    // is not its number. Both must be refused.
    for (const std::optional<std::uint64_t> number : {std::optional<std::uint64_t>(), {1}})
        EXPECT_EQ(removeTheirs(top, "gone", number), DWORD(ERROR_ACCESS_DENIED)) << "another one";
    EXPECT_EQ(remove("gone"), 0u);
    EXPECT_EQ(removeTheirs(top, "other", {}), 0u);
    EXPECT_EQ(removeTheirs(top, "missing", {}), 0u);
    EXPECT_FALSE(std::filesystem::exists(box.linuxPath("gone")));
    EXPECT_FALSE(std::filesystem::exists(box.linuxPath("other")));
    // The number is right this time, but the removal with her rights stops at the closed folder,
    // so the call fails and the letter is still there.
    EXPECT_EQ(remove("old"), DWORD(ERROR_ACCESS_DENIED));
    EXPECT_TRUE(std::filesystem::exists(box.linuxPath("old/closed/letter")));
}

TEST(TheirFiles, areThoseThatAProgramHasOpen) {
    const TestMachine box;
    box.write("file", "");
    Descriptor file(::open(box.linuxPath("file").c_str(), O_RDONLY | O_CLOEXEC));
    ProgramsNow programs;
    std::vector<std::string> links, again;
    EXPECT_TRUE(linksOf(programs, "self", "fd/*", links));
    EXPECT_EQ(std::ranges::count(links, box.linuxPath("file")), 1);
    // For each of many folders on a line nobody looks once more.
    file.close();
    EXPECT_TRUE(linksOf(programs, "self", "fd/*", again));
    EXPECT_EQ(again, links);
}

// Each costs a look at the disk, and a program may have a million of one file.
TEST(TheirFiles, countOnceForAProgramHoweverOftenItHasThemOpen) {
    const TestMachine box;
    box.write("file", "");
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t child = fork();
    if (child == 0) {
        const int file = ::open(box.linuxPath("file").c_str(), O_RDONLY);
        // Three descriptors of one file: the opened one and two copies. The byte is written only
        // when all are there, so that the parent's read keeps it from counting too early.
        if (dup(file) >= 0 && dup(file) >= 0 && write(ready[1], "y", 1) == 1) pause();
        _exit(0);
    }
    char is = 0;
    EXPECT_EQ(read(ready[0], &is, 1), 1);
    ProgramsNow programs;
    EXPECT_EQ(std::ranges::count(programs.openFiles(), box.linuxPath("file"), &ProgramsNow::OpenFile::path),
              1);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    for (const int end : ready) close(end);
}

// Where a program of hers says that its files are.
TEST(TheirFiles, areNotLookedForBehindLinksWithoutEnd) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    std::filesystem::create_directory(box.linuxPath("links"));
    const auto add = [&](int from, int to) {
        for (int i = from; i < to; ++i)
            std::filesystem::create_symlink("/x", box.linuxPath("links/") + std::to_string(i));
    };
    add(0, 3);
    const pid_t child = fork();
    if (child == 0) {
        // The folder is entered while the child is still root; then all three user ids change, so
        // that its links are those of a program of user 12345.
        if (chdir(box.linuxPath("").c_str()) == 0 && setresuid(12345, 12345, 12345) == 0) pause();
        _exit(0);
    }
    const std::string process = std::to_string(child);
    while (Owner::whoRuns(process).value_or(Owner{}).user == 0) usleep(1000);
    // Two objects, since a single one would give the 3 remembered links again after more were
    // added.
    ProgramsNow few, many;
    std::vector<std::string> links, none;
    EXPECT_TRUE(linksOf(few, process, "cwd/links/*", links));
    EXPECT_EQ(links.size(), 3u);
    // Numbers 3 to 10000 join the first three, which makes 10001 links. They are refused by their
    // count, before one of them is read, so that none stays empty.
    add(3, 10'001);
    EXPECT_FALSE(linksOf(many, process, "cwd/links/*", none));
    EXPECT_TRUE(none.empty());
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

TEST(TheirFiles, areNotBehindLinksOfOthers) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    box.write("real/file", "");
    std::filesystem::create_symlink("real", box.linuxPath("link"));
    EXPECT_TRUE(lookFor(box.linuxPath("link/file")).open());
    // lchown changes the owner of the link and not of what it leads to, so the failure below comes
    // from the link alone.
    ASSERT_EQ(lchown(box.linuxPath("link").c_str(), 12345, 12345), 0);
    EXPECT_FALSE(lookFor(box.linuxPath("link/file")).open());
    EXPECT_EQ(errno, EXDEV);
}

// Her database comes back, and his folder in there is his.
TEST(TheirFiles, outliveTheFolderOfSomebodyElse) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    constexpr uid_t her = 12345, his = 12346, theirs = 12347;
    const TestMachine box;
    // Each file holds the name of the side that it was written on, so its text tells later which
    // of the two is in place.
    for (const std::string folder : {"before/", "now/"}) {
        for (const std::string name : {"table", "in/table", "in/his", "in/roots", "in/given"})
            box.write(folder + name, folder);
        for (const auto& one : std::filesystem::recursive_directory_iterator(box.linuxPath(folder)))
            ASSERT_EQ(lchown(one.path().c_str(), her, her), 0);
        ASSERT_EQ(lchown(box.linuxPath(folder).c_str(), her, her), 0);
        ASSERT_EQ(lchown(box.linuxPath(folder + "in/roots").c_str(), 0, 0), 0);
    }
    EXPECT_FALSE(holdsOthersFiles(box.linuxPath("before")));
    box.write("before/only/then/his", "before/");
    ASSERT_EQ(lchown(box.linuxPath("before/only/then/his").c_str(), his, his), 0);
    for (const std::string folder : {"before/", "now/"})
        ASSERT_EQ(lchown(box.linuxPath(folder + "in/his").c_str(), his, his), 0);
    EXPECT_TRUE(holdsOthersFiles(box.linuxPath("before")));
    // His in the old folder, but hers in the new one: so it is a part of what was restored, and
    // must stay as it is there.
    ASSERT_EQ(lchown(box.linuxPath("before/in/given").c_str(), his, his), 0);
    // By now she has moved a closed folder of somebody else's to where his file is to come.
    box.write("before/in/moved", "before/");
    box.write("now/in/moved/thesis", "");
    ASSERT_EQ(lchown(box.linuxPath("before/in/moved").c_str(), his, his), 0);
    ASSERT_EQ(lchown(box.linuxPath("now/in/moved").c_str(), theirs, theirs), 0);
    const Descriptor before = lookFor(box.linuxPath("before")), now = lookFor(box.linuxPath("now"));
    // The second round meets the names that the first one made with ".replaced", and must leave
    // them where they are.
    for (const char* const time : {"first", "after a kill"}) {
        EXPECT_EQ(bringOthersFiles(before, now), 0u) << time;
        EXPECT_EQ(box.read("now/in/his"), "before/") << time;
        EXPECT_EQ(box.read("now/in/moved"), "before/") << time;
        EXPECT_EQ(box.read("now/only/then/his"), "before/") << time;
        for (const std::string name : {"now/table", "now/in/table", "now/in/roots", "now/in/given"})
            EXPECT_EQ(box.read(name), "now/") << time << name;
    }
    // The folder in the way had to make room for his file, but went to the old folder under
    // another name: the thesis is still there, once.
    const std::filesystem::recursive_directory_iterator kept(box.linuxPath("before")), end;
    EXPECT_EQ(std::count_if(kept, end, [](const auto& one) { return one.path().filename() == "thesis"; }), 1);
    // From here on the old folder is his and the new one hers, so nothing may move, not even a
    // file that the new one lacks.
    box.write("before/late", "");
    for (const std::string name : {"before", "before/late"})
        ASSERT_EQ(lchown(box.linuxPath(name).c_str(), his, his), 0);
    EXPECT_EQ(bringOthersFiles(before, now), 0u);
    EXPECT_FALSE(box.exists("now/late")) << "the whole had another owner, and was replaced";
}

}  // namespace
}  // namespace zar
