/*
 * Checks which texts LentSnapshot refuses, which disks it names before it is opened, and which
 * folders it says it holds. The first three tests write their texts by hand, a line for the piece
 * and its maker and then one for each value; the last one takes a real snapshot on a btrfs disk
 * and lends it. Where root, mounts or that disk are missing, the tests concerned skip.
 */
#include "platform/snapshots/lent_snapshot.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "platform/errors.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/test_machine.h"
#include "platform/volumes/test_disk.h"

namespace zar {
namespace {

// The text comes from another machine: it must not lead to anything but the snapshot's disk.
TEST(LentSnapshot, takesNoTextThatLeadsElsewhere) {
    // open() gives the same error when there is no machine, so without this one the cases would
    // pass for the wrong reason.
    TestMachine machine;
    // Used where the place or the part is what must be refused, so that the copy's name is not the
    // reason.
    const std::string copy = ".zar-snapshots/01234567-89ab-4def-8123-456789abcdef/0";
    const struct {
        const char* what;
        std::string text;
    } cases[] = {
        {"nothing", ""},
        {"a live directory", "piece\ndisk /dev/null\nof /\ncopy x\nat /srv\n"},
        {"a maker that nobody knows", "piece nobody\ndisk /dev/null\nof /\ncopy x\nat /srv\n"},
        {"a way out of the disk", "piece btrfs\ndisk /dev/null\nof /\ncopy ../../etc\nat /srv\n"},
        {"a way out of the tree",
         "piece btrfs\ndisk /dev/null\nof /\ncopy " + copy + "\nat /srv/../../etc\n"},
        {"a directory that may be a link",
         "piece btrfs\ndisk /dev/null\nof /\ncopy " + copy + "\npart /link\nat /srv\n"},
        {"what is no snapshot", "piece btrfs\ndisk /dev/null\nof /\ncopy home\nat /srv\n"},
        {"a snapshot of somebody else",
         "piece LVM\ndisk /dev/null\nof /dev/vg/data\ncopy daily-1 ext4 /\nat /srv\n"},
        {"a folder in place of a clone",
         "piece clones\ndisk /dev/null\nof /srv\ncopy /srv/secret\nat /srv\n"},
    };
    for (const auto& c : cases) {
        LentSnapshot snapshot(c.text);
        EXPECT_EQ(snapshot.open(), DWORD{ERROR_NOT_SUPPORTED}) << c.what;
        EXPECT_TRUE(snapshot.device().empty()) << c.what;
    }
}

// Its owner decides by them whether the sender may have it read.
TEST(LentSnapshot, saysWhatWouldBeRead) {
    if (geteuid() != 0) GTEST_SKIP() << "only root takes snapshots";
    TestMachine machine;
    const std::vector<std::string> read = {"/etc"};
    // The path after "copy" is what gets read, so that is reported and not the folder after "of".
    // Nothing is opened for it.
    EXPECT_EQ(LentSnapshot("piece clones\ndisk /dev/null\nof /srv/open\ncopy /etc\nat /srv\n").disks(), read);
}

// Its place was looked at when the owner was asked, and somebody who lives there has a link in it since.
TEST(LentSnapshot, readsNoCloneBehindALink) {
    if (geteuid() != 0) GTEST_SKIP() << "only root takes snapshots";
    TestMachine machine;
    const std::string id = "01234567-89ab-4def-8123-456789abcdef";
    const std::string folder = machine.linuxPath("open") + "/.zar-snapshots/";
    std::filesystem::create_directories(folder + id + "/0");
    std::filesystem::create_directory_symlink("/etc", folder + id + "/1");
    // The object is a temporary: its tree and its device name are gone before the next text is
    // tried.
    const auto opens = [](const std::string& copy) {
        return LentSnapshot("piece clones\ndisk /dev/null\nof /srv\ncopy " + copy + "\nat /srv\n").open();
    };
    // The plain directory goes first. Once it opens, the failures below can only come from the
    // links.
    if (opens(folder + id + "/0") != 0) GTEST_SKIP() << "needs mounts of its own";
    EXPECT_NE(opens(folder + id + "/1"), 0u);
    // Now the link is higher up: the real folder moves away and a link takes its name. The path
    // still leads to the same directory "0", which opened before.
    std::filesystem::rename(folder, machine.linuxPath("other"));
    // The slash at the end is cut off, as a link can't be made under a name that ends in one.
    std::filesystem::create_directory_symlink(machine.linuxPath("other"),
                                              folder.substr(0, folder.size() - 1));
    EXPECT_NE(opens(folder + id + "/0"), 0u);
}

// Nor do its folders: a link that is absolute would be one of the machine that reads it.
TEST(LentSnapshot, hasNoFoldersBehindLinks) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine machine;
    machine.machine().paths().mapDrive(u'D', disk.directory());
    const std::string folder = disk.directory() + "/data";
    std::filesystem::create_directories(folder + "/in");
    std::filesystem::create_directory_symlink("/etc", folder + "/out");
    SnapshotSet set;
    ASSERT_EQ(set.add(u"D:", {folder}), 0u);
    ASSERT_EQ(set.take(), 0u);
    std::string text;
    ASSERT_EQ(lendSnapshot(set.id(), folder, text), 0u);
    LentSnapshot lent(text);
    ASSERT_EQ(lent.open(), 0u);
    // The top of the volume counts as held although only "data" was lent, because the directories
    // above are made too. Names start at the drive, not at the disk's place on this machine.
    for (const char16_t* const held : {u"\\", u"\\data", u"\\data\\in\\"}) EXPECT_TRUE(lent.holds(held));
    // The link itself, a path through it, a name that doesn't exist, and a step out of the tree.
    for (const char16_t* const other : {u"\\data\\out", u"\\data\\out\\ssl", u"\\data\\none", u"\\.."})
        EXPECT_FALSE(lent.holds(other));
}

}  // namespace
}  // namespace zar
