/*
 * Checks on disks made for the test that a volume goes back to a snapshot whole or not at all, and
 * that a file system which is taken away for a while returns to where it was mounted. The tests of
 * the first kind map a folder as drive D, take a set of it, change the files and call
 * SnapshotSet::bringBack. The others unmount with whileUnmounted or UnmountedFileSystem and look
 * at the mounts afterwards. Each test skips itself when its disk can't be had. Many refusals are
 * tested as well: there the error matters as much as that the files are still what they were.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "platform/errors.h"
#include "platform/snapshots/commands.h"
#include "platform/snapshots/component_restore.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "platform/volumes/remount.h"
#include "platform/volumes/test_disk.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// ASSERT_EQ returns from this function only: after a command that failed the test is marked as
// such, but its next line still runs.
void run(const std::string& command) {
    ASSERT_EQ(std::system(command.c_str()), 0) << command;
}
// A file that can't be opened gives an empty text, just as an empty one does.
std::string contentOf(const std::string& file) {
    std::ifstream in(file);
    return {std::istreambuf_iterator<char>(in), {}};
}

TEST(SnapshotRevert, givesAVolumeItsStateBack) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine machine;
    // The same file system is seen twice: `top` shows all its subvolumes by their names, `volume`
    // only what is mounted as "data". So the test can exchange names in one and look at the result
    // in the other.
    const std::string top = disk.directory(), volume = machine.folder() + "/volume";
    run("btrfs -q subvolume create " + top + "/data");
    // A Btrfs snapshot stops at subvolumes inside it and shows an empty folder there, so this one
    // has to be copied and brought back by itself.
    run("btrfs -q subvolume create " + top + "/data/inner");
    fs::create_directory(volume);
    ASSERT_EQ(mount(disk.device().c_str(), volume.c_str(), "btrfs", MS_NOSUID, "subvol=data"), 0);
    machine.machine().paths().mapDrive(u'D', volume);
    std::ofstream(volume + "/file") << "then";
    std::ofstream(volume + "/inner/file") << "inner then";

    SnapshotSet set;
    set.keep();
    ASSERT_EQ(set.add(u"D:", {}), 0u);
    ASSERT_EQ(set.take(), 0u);
    std::ofstream(volume + "/file") << "now";
    std::ofstream(volume + "/inner/file") << "inner now";
    std::ofstream(volume + "/new") << "new";

    {
        // Opened to append, so that the content stays; one open writer is enough for ERROR_BUSY.
        // The file "new" is still there afterwards: the refusal comes before anything is changed.
        const std::ofstream busy(volume + "/file", std::ios::app);
        EXPECT_EQ(SnapshotSet::bringBack(set.record(), volume), DWORD{ERROR_BUSY});
        EXPECT_EQ(contentOf(volume + "/new"), "new");
    }
    ASSERT_EQ(SnapshotSet::bringBack(set.record(), volume), 0u);
    EXPECT_EQ(contentOf(volume + "/file"), "then");
    EXPECT_EQ(contentOf(volume + "/inner/file"), "inner then");
    EXPECT_FALSE(fs::exists(volume + "/new"));
    // Written through the mount and read by name from the top: what is mounted must be the
    // subvolume that is called "data" now, not the one that had the name before.
    std::ofstream(volume + "/file") << "goes on";
    EXPECT_EQ(contentOf(top + "/data/file"), "goes on");

    // One was killed when it had exchanged the names; and somebody has removed what was in it.
    const std::string copy = top + "/" + set.record().volumes.front().pieces.front().copy;
    // Without -r the snapshot can be written to, as one that is to become the volume must be.
    run("btrfs -q subvolume snapshot " + copy + " " + copy + ".back");
    // A mount stays with its subvolume whatever that is called later. Only a new one, after the
    // names are exchanged, shows what "data" is by then.
    umount2(volume.c_str(), MNT_DETACH);
    run("mv " + top + "/data " + top + "/was && mv " + copy + ".back " + top + "/data && mv " + top +
        "/was " + copy + ".back");
    // The old subvolume, now named ".back", still has the real "inner" in it, while the new "data"
    // has only an empty folder there. The next call has to end with "inner then" all the same, not
    // with this text.
    std::ofstream(copy + ".back/inner/file") << "inner later";
    ASSERT_EQ(mount(disk.device().c_str(), volume.c_str(), "btrfs", MS_NOSUID, "subvol=data"), 0);
    ASSERT_EQ(SnapshotSet::bringBack(set.record(), volume), 0u);
    EXPECT_EQ(contentOf(volume + "/file"), "then");
    EXPECT_EQ(contentOf(volume + "/inner/file"), "inner then");
    // Here the inner subvolume is missing altogether, so that there is nothing to exchange its
    // copy with.
    run("btrfs -q subvolume delete " + top + "/data/inner");
    ASSERT_EQ(SnapshotSet::bringBack(set.record(), volume), 0u);
    EXPECT_EQ(contentOf(volume + "/inner/file"), "inner then");
    EXPECT_EQ(SnapshotSet::remove(set.record()), 0u);
    EXPECT_FALSE(fs::exists(top + "/.zar-snapshots"));
    umount2(volume.c_str(), MNT_DETACH);
}

// What was a filled folder then is a subvolume now, in one of two.
TEST(SnapshotRevert, bringsBackAllOrNothing) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine machine;
    const std::string top = disk.directory(), outer = top + "/data", inner = outer + "/inner";
    run("btrfs -q subvolume create " + outer);
    run("btrfs -q subvolume create " + inner);
    fs::create_directory(inner + "/box");
    for (const std::string& folder : {outer, inner, inner + "/box"})
        std::ofstream(folder + "/file") << "then";
    machine.machine().paths().mapDrive(u'D', outer);
    SnapshotSet set;
    set.keep();
    ASSERT_EQ(set.add(u"D:", {}), 0u);
    ASSERT_EQ(set.take(), 0u);
    // In the snapshot "box" is a folder with a file, part of the copy of "inner"; from here on it
    // is a subvolume of its own at the same place.
    fs::remove_all(inner + "/box");
    run("btrfs -q subvolume create " + inner + "/box");
    for (const std::string& folder : {outer, inner, inner + "/box"}) std::ofstream(folder + "/file") << "now";

    // Only "box" is in the way, yet "outer" and "inner" must say "now" as well: no piece may go
    // back before it is known that all can.
    EXPECT_EQ(SnapshotSet::bringBack(set.record(), outer), DWORD{ERROR_NOT_SUPPORTED});
    for (const std::string& folder : {outer, inner, inner + "/box"})
        EXPECT_EQ(contentOf(folder + "/file"), "now") << folder;
    // With the subvolume gone nothing stands where the filled folder belongs, and the same set can
    // be brought back.
    run("btrfs -q subvolume delete " + inner + "/box");
    EXPECT_EQ(SnapshotSet::bringBack(set.record(), outer), 0u);
    for (const std::string& folder : {outer, inner, inner + "/box"})
        EXPECT_EQ(contentOf(folder + "/file"), "then") << folder;
    EXPECT_EQ(SnapshotSet::remove(set.record()), 0u);
}

TEST(SnapshotRevert, leavesNothingUnmountedWhenItIsKilled) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "it forks";
#endif
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine machine;
    std::ofstream(disk.directory() + "/file") << "there";
    const Descriptor device(
        ::open(disk.device().c_str(), O_RDONLY | O_CLOEXEC));  // it goes with its last user
    // The child takes the file system away and is killed while its command still runs. The parent
    // then has to find the disk unmounted and get it back with endKilledRestores().
    const pid_t child = fork();
    const std::string begun = machine.folder() + "/begun", ended = machine.folder() + "/ended";
    if (child == 0) {
        UnmountedFileSystem gone;
        std::string output;
        if (gone.unmount(mountsOf(disk.directory()).front()) != 0) _exit(1);
        (void)runCommand({.line = "touch \"$BEGUN\"; sleep 0.5; touch \"$ENDED\"",
                          .variables = {{"BEGUN", begun}, {"ENDED", ended}},
                          .lock = lockOfChanges()},
                         output);
        // _exit runs no destructors, so `gone` does nothing at this point, either.
        _exit(0);
    }
    siginfo_t info{};
    // WNOHANG answers at once and leaves si_pid at 0 while the child runs; WNOWAIT leaves an ended
    // child to be collected by waitpid below. Without this check the loop would wait for ever for
    // a child that failed before its command began.
    const auto lives = [&] {
        return waitid(P_PID, static_cast<id_t>(child), &info, WEXITED | WNOHANG | WNOWAIT) == 0 &&
               info.si_pid != child;
    };
    while (!fs::exists(begun) && lives()) {
    }
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    ASSERT_TRUE(fs::exists(begun));
    // The kill has really left the disk unmounted; otherwise the rest would prove nothing.
    ASSERT_FALSE(fs::exists(disk.directory() + "/file"));
    // The command sleeps for half a second after "begun" and outlives the child. "ended" can be
    // there right after this call only if the call has waited for it, which it must before it
    // mounts a device that is still being worked with.
    endKilledRestores();
    EXPECT_TRUE(fs::exists(ended)) << "it went on with the device";
    EXPECT_EQ(contentOf(disk.directory() + "/file"), "there");
}

TEST(SnapshotRevert, mountsAFolderOfTheDiskAsThatFolder) {
    for (const char* const type : {"ext4", "btrfs"}) {
        TestDisk disk(type);
        if (!disk.good()) GTEST_SKIP() << disk.needs();
        TestMachine machine;
        const std::string seen = machine.folder() + "/seen", folder = disk.directory() + "/folder";
        fs::create_directory(seen);
        fs::create_directory(folder);
        std::ofstream(folder + "/file") << "there";
        ASSERT_EQ(mount(folder.c_str(), seen.c_str(), nullptr, MS_BIND, nullptr), 0);
        // The answer of the work is the check: a file that is still seen gives 1, which would come
        // back as an error, and one that is gone gives 0.
        EXPECT_EQ(whileUnmounted(disk.device(), [&]() -> DWORD { return fs::exists(seen + "/file"); }), 0u);
        // Had the whole disk been mounted here instead of its folder, the file would be at
        // "folder/file".
        EXPECT_EQ(contentOf(seen + "/file"), "there") << type;
        EXPECT_EQ(contentOf(folder + "/file"), "there") << type;
        umount2(seen.c_str(), MNT_DETACH);
    }
}

// Whose folder it was mounted in has put a link to one of root's in its place, or in that of a folder above.
TEST(SnapshotRevert, mountsNothingWhereALinkOfOthersLeads) {
    TestDisk disk("ext4");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine machine;
    const std::string her = machine.folder() + "/her", roots = machine.folder() + "/roots",
                      seen = her + "/sub/disk";
    // With 711 user 12345 can pass through the machine's folder to his own.
    run("chmod 711 " + machine.folder() + "; mkdir -p " + seen + ' ' + roots + "/disk; chown -R 12345 " +
        her);
    std::ofstream(disk.directory() + "/file") << "hers";
    // The first change puts a link in place of the mount's own folder, the second in place of the
    // one above it; both lead to roots/disk.
    for (const std::string change :
         {"rmdir sub/disk; ln -s ../../roots/disk sub", "mv sub was; ln -s ../roots sub"}) {
        ASSERT_EQ(mount(disk.device().c_str(), seen.c_str(), "ext4", MS_NOSUID, nullptr), 0);
        // The work itself answers 0, so an error can only come from mounting again.
        EXPECT_NE(whileUnmounted(disk.device(),
                                 [&]() -> DWORD {
                                     run("cd " + her + "; " + change + "; chown -h 12345 sub sub/disk");
                                     return 0;
                                 }),
                  0u);
        EXPECT_TRUE(fs::is_empty(roots + "/disk")) << change;
        EXPECT_EQ(contentOf(disk.directory() + "/file"), "hers");
        // Takes away a mount that went astray, if there is one, and makes the folders anew for the
        // next change.
        run("umount " + roots + "/disk 2>/dev/null; rm -r " + her + "/*; mkdir -p " + seen +
            "; chown -R 12345 " + her);
    }
}

// Nor does what goes back come to where such a link leads.
TEST(SnapshotRevert, bringsNothingWhereALinkOfOthersLeads) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine machine;
    const std::string her = disk.directory() + "/her", units = her + "/own/units";
    run("mkdir -p " + her + "/own " + disk.directory() + "/roots && btrfs -q subvolume create " + units);
    std::ofstream(units + "/file") << "hers";
    machine.machine().paths().mapDrive(u'D', units);
    SnapshotSet set;
    set.keep();
    ASSERT_EQ(set.add(u"D:", {}), 0u);
    ASSERT_EQ(set.take(), 0u);
    // From now on the path of the volume, her/own/units, leads to roots/units, while the subvolume
    // itself is in her/was.
    run("cd " + her + " && mv own was && ln -s ../roots own && chown -hR 12345 .");
    EXPECT_NE(SnapshotSet::bringBack(set.record(), units), 0u);
    EXPECT_TRUE(fs::is_empty(disk.directory() + "/roots"));
    EXPECT_EQ(contentOf(her + "/was/units/file"), "hers");
    EXPECT_EQ(SnapshotSet::remove(set.record()), 0u);
}

// Others have their files at the top, too.
TEST(SnapshotRevert, leavesWhatCantBeExchanged) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine machine;
    machine.machine().paths().mapDrive(u'D', disk.directory());
    SnapshotSet set;
    ASSERT_EQ(set.add(u"D:", {}), 0u);
    ASSERT_EQ(set.take(), 0u);
    std::ofstream(disk.directory() + "/new") << "new";
    // The drive is the top of the file system here, which has no name in a folder above that a
    // copy could take over.
    EXPECT_EQ(SnapshotSet::bringBack(set.record(), disk.directory()), DWORD{ERROR_NOT_SUPPORTED});
    EXPECT_EQ(contentOf(disk.directory() + "/new"), "new");
}

}  // namespace
}  // namespace zar
