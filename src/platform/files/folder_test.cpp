/*
 * Checks on real files in a TestMachine that an open folder stays itself while names around it are
 * exchanged, that links are refused in it, and which errors tell why one cannot be entered.
 * identityOf() gives the identity that a listing would have shown, which enter() then compares.
 */
#include "platform/files/folder.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "platform/errors.h"
#include "platform/files/directory_reader.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "platform/volumes/test_silent_mount.h"

namespace zar {
namespace {

Folder::Identity identityOf(std::u16string_view name) {
    DirectoryEntry entry;
    EXPECT_EQ(readEntry(name, entry), 0u);
    return {entry.volume, entry.fileIndex, entry.posix};
}

TEST(Folder, staysTheSameWhateverItsNameLeadsTo) {
    const TestMachine box;
    box.write("team/hers/f", "hers");
    box.write("team/his/f", "his");
    box.write("team/his/new", "his");
    const std::filesystem::path team = box.linuxPath("team");
    // These rights have to differ from those of "hers": with equal ones enter() below would accept
    // this folder as the other one made anew.
    std::filesystem::permissions(team / "his", std::filesystem::perms::owner_all);
    DWORD error = 0;
    const FolderPtr above = Folder::open(u"\\\\?\\C:\\team\\", Folder::Links::refuse, error);
    ASSERT_TRUE(above);
    EXPECT_EQ(above->path(), u"\\\\?\\C:\\team");
    const Folder::Identity seen = identityOf(u"C:\\team\\hers");
    const FolderPtr hers = above->enter(u"hers", seen, error);
    ASSERT_TRUE(hers);

    // After these two steps the path team\hers leads to his files, while the open folder still
    // leads to hers.
    std::filesystem::rename(team / "hers", team / "x");
    std::filesystem::rename(team / "his", team / "hers");
    EXPECT_EQ(take(openPath(hers->nameOf(u"f"))), "hers");
    EXPECT_EQ(take(openPath(u"C:\\team\\hers\\f")), "his");
    DirectoryEntry entry;
    // His folder alone has this file; finding it would mean that the name was followed by path.
    EXPECT_EQ(readEntry(hers->nameOf(u"new"), entry), ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(readEntry(hers->nameOf(), entry), 0u);
    EXPECT_EQ(entry.fileIndex, seen.number);
    DirectoryReader reader;
    ASSERT_EQ(reader.open(hers), 0u);
    EXPECT_TRUE(reader.next(entry) && entry.name == u"f" && !reader.next(entry));

    EXPECT_FALSE(above->enter(u"hers", seen, error));
    EXPECT_EQ(error, ERROR_FILE_INVALID);
    const FolderPtr closed = hers->closed();
    // Another folder lies at its path now, so opened() gives null.
    EXPECT_FALSE(closed->isOpen() || Folder::opened(closed));
    EXPECT_EQ(readEntry(closed->nameOf(u"f"), entry), ERROR_PATH_NOT_FOUND);
    // Made anew, with the same rights, it counts as the same.
    std::filesystem::permissions(team / "hers", std::filesystem::status(team / "x").permissions());
    EXPECT_TRUE(above->enter(u"hers", seen, error));
    // But not where one that was closed meanwhile is opened by its path: a link may lead to any.
    EXPECT_FALSE(Folder::opened(closed));
    // The first folder goes back to its path, where opened() must find it to be the same.
    std::filesystem::rename(team / "hers", team / "his");
    std::filesystem::rename(team / "x", team / "hers");
    EXPECT_TRUE(Folder::opened(closed));
}

TEST(Folder, namesInItLeadThroughNoLink) {
    const TestMachine box;
    box.write("store/data/f", "its own");
    box.write("other/f", "another one's");
    std::filesystem::create_directory_symlink(box.linuxPath("other"), box.linuxPath("store/link"));
    DWORD error = 0;
    const FolderPtr store = Folder::open(u"C:\\store", Folder::Links::refuse, error);
    ASSERT_TRUE(store);
    EXPECT_EQ(take(openPath(store->nameOf(u"data\\f"))), "its own");
    DirectoryEntry entry;
    // The file behind the link exists, so the failure comes from the link alone.
    EXPECT_NE(readEntry(store->nameOf(u"link\\f"), entry), 0u);
    EXPECT_EQ(readEntry(store->nameOf(u"gone\\f"), entry), ERROR_PATH_NOT_FOUND);
    EXPECT_EQ(typedPathOf(store->nameOf(u"data\\f")), box.linuxPath("store/data/f"));
}

TEST(Folder, isReadByWhomItLetsReadAlone) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    box.write("closed/f", "f");
    // Otherwise user 65534 could not get as far as the folder under test.
    std::filesystem::permissions(box.folder(), std::filesystem::perms(0755));
    // Others get r without x: they may list the names but not reach what these stand for.
    std::filesystem::permissions(box.linuxPath("closed"), std::filesystem::perms(0744));
    EXPECT_EQ(answerOfProcess([] {
                  // 1 tells that the user was not changed, 2 that the listing failed, so the two
                  // can be told apart.
                  if (setuid(65534) != 0) return 1;
                  DirectoryReader reader;
                  DirectoryEntry entry;
                  return reader.open(u"C:\\closed") == 0 && reader.next(entry) && entry.name == u"f" ? 0 : 2;
              }),
              0);
}

TEST(Folder, isNoLink) {
    const TestMachine box;
    box.write("real/f", "f");
    std::filesystem::create_directory_symlink("real", box.linuxPath("link"));
    DWORD error = 0;
    const FolderPtr top = Folder::open(u"C:\\", Folder::Links::refuse, error);
    ASSERT_TRUE(top);
    const auto why = [&](std::u16string_view name) {
        // An empty identity has the number 0, which isStill() takes for any folder, so what lies
        // at the name decides alone.
        return top->enter(name, {}, error) ? ERROR_SUCCESS : error;
    };
    EXPECT_EQ(why(u"real"), ERROR_SUCCESS);
    EXPECT_EQ(why(u"link"), ERROR_DIRECTORY);
    EXPECT_EQ(why(u"none"), ERROR_PATH_NOT_FOUND);
    EXPECT_FALSE(Folder::open(u"C:\\link", Folder::Links::refuse, error));
    EXPECT_TRUE(Folder::open(u"C:\\link", Folder::Links::follow, error));
}

}  // namespace
}  // namespace zar
