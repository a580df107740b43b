/*
 * Checks that takeChanged() hands back just those folders whose change time has moved since they
 * were added. Five folders are recorded, two get a new change time and one is removed; then the
 * list is asked for those with news, for all, and once more.
 */
#include "backup/walk/folders_read.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/current.h"
#include "platform/test_machine.h"
#include "platform/time.h"

namespace zar {
namespace {

// By it all folders were made long before.
struct LateClock : Clock {
    std::uint64_t wall() override { return Clock::wall() + 3600 * stepsPerSecond; }
};

TEST(FoldersRead, tellInWhichOnesNamesCameSince) {
    TestMachine machine;
    const auto open = [](const std::u16string& path) {
        DWORD error = 0;
        return Folder::open(u"C:" + path, Folder::Links::refuse, error);
    };
    const std::u16string paths[] = {u"\\docs", u"\\docs\\a", u"\\docs\\a\\deeper", u"\\docs\\b", u"\\else"};
    for (const char* const folder : {"docs/a/deeper", "docs/b", "else"})
        std::filesystem::create_directories(machine.linuxPath(folder));
    constexpr auto all = FoldersRead::Which::all;
    LateClock late;
    // Current before read is made, as read takes its first moment from this clock: with the real
    // one the new folders could count as changed at once.
    const Present<Clock> present(late);
    FoldersRead read;
    for (const std::u16string& path : paths) {
        const FolderPtr folder = open(path);
        ASSERT_TRUE(folder);
        read.add(path, *folder, path != u"\\else");
        EXPECT_TRUE(read.has(path) && read.isStill(path, *folder));
        EXPECT_FALSE(read.has(path + u"x") || read.isStill(u"\\docs\\a\\deep", *folder));
    }
    EXPECT_TRUE(read.takeChanged(all, open).empty());
    for (const char* const folder : {"docs/a/deeper", "else"})
        std::filesystem::last_write_time(machine.linuxPath(folder), {});  // whatever the clock does meanwhile
    std::filesystem::remove(machine.linuxPath("docs/b"));
    // \docs has lost the name b, and deeper has a new change time. \docs\b can't be opened and is
    // left out, and \else was added without news, so it is not looked at yet.
    EXPECT_EQ(read.takeChanged(FoldersRead::Which::withNews, open),
              (std::vector<std::u16string>{u"\\docs", u"\\docs\\a\\deeper"}));
    EXPECT_EQ(read.takeChanged(all, open), std::vector<std::u16string>{u"\\else"});
    EXPECT_TRUE(read.takeChanged(all, open).empty()) << "they are read again, and added";
}

}  // namespace
}  // namespace zar
