#include "backup/walk/folders_read.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>

#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(FoldersRead, tellInWhichOnesNamesCameSince) {
    TestMachine machine;
    const auto open = [](const std::u16string& path) {
        DWORD error = 0;
        return Folder::open(u"C:" + path, Folder::Links::refuse, error);
    };
    const std::u16string paths[] = {u"\\docs", u"\\docs\\a", u"\\docs\\a\\deeper", u"\\docs\\b", u"\\else"};
    for (const char* const folder : {"docs/a/deeper", "docs/b", "else"})
        std::filesystem::create_directories(machine.linuxPath(folder));
    const auto date = [&](const char* folder, std::chrono::hours ago) {  // whatever the clock does meanwhile
        std::filesystem::last_write_time(machine.linuxPath(folder),
                                         std::filesystem::file_time_type::clock::now() - ago);
    };
    for (const char* const folder : {"docs", "docs/a", "docs/a/deeper", "docs/b", "else"})
        date(folder, std::chrono::hours(2));
    constexpr auto all = FoldersRead::Which::all;
    FoldersRead read;
    for (const std::u16string& path : paths) {
        const FolderPtr folder = open(path);
        ASSERT_TRUE(folder);
        read.add(path, *folder, path != u"\\else");
        EXPECT_TRUE(read.has(path, folder->facts().stx_ino));
        EXPECT_FALSE(read.has(path + u"x", folder->facts().stx_ino));
    }
    EXPECT_TRUE(read.takeChanged(all, open).empty());
    for (const char* const folder : {"docs/a/deeper", "else"}) date(folder, std::chrono::hours(1));
    std::filesystem::remove(machine.linuxPath("docs/b"));
    EXPECT_EQ(read.takeChanged(FoldersRead::Which::withNews, open),
              (std::vector<std::u16string>{u"\\docs", u"\\docs\\a\\deeper"}));
    EXPECT_EQ(read.takeChanged(all, open), std::vector<std::u16string>{u"\\else"});
    EXPECT_TRUE(read.takeChanged(all, open).empty()) << "they are read again, and added";
}

}  // namespace
}  // namespace zar
