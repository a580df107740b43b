/*
 * Compares what SnapshotSet::differences reports with what a plain walk of both snapshots finds,
 * on a btrfs test disk. Random file operations change a live folder between snapshots, and a path
 * whose inode, mode or ctime is not the same in both walks has to be covered by the report. Two
 * further tests expect exact results for a few known changes, and look at a folder that was
 * replaced or is reached over a symbolic link. The drive D: has to be mapped to the disk's
 * directory before a set is taken, since sets are asked for by that drive. Without a usable btrfs
 * disk the tests are skipped.
 */
#include <gtest/gtest.h>
#include <linux/btrfs.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <algorithm>
#include <map>
#include <random>

#include "platform/names/path_map.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "platform/volumes/test_disk.h"

namespace zar {
namespace {

namespace fs = std::filesystem;
using What = Difference::What;

// What a walk sees of each object: whatever is done to one changes its ctime.
using Facts = std::tuple<ino_t, mode_t, time_t, long>;

// The keys are relative to top and begin with a slash, so walks of two snapshots that stand at
// different places can be compared: with top "/s/in", the file "/s/in/a/two" becomes "/a/two". The
// top itself gets no entry. Links are recorded as links, neither followed by the iterator nor by
// lstat.
std::map<std::string, Facts> walk(const std::string& top) {
    std::map<std::string, Facts> all;
    for (const auto& entry : fs::recursive_directory_iterator(top)) {
        struct stat facts;
        if (lstat(entry.path().c_str(), &facts) != 0) continue;
        all[entry.path().string().substr(top.size())] = {facts.st_ino, facts.st_mode, facts.st_ctim.tv_sec,
                                                         facts.st_ctim.tv_nsec};
    }
    return all;
}

// Does to a folder whatever people and programs do.
class Tormentor {
public:
    // The seed fixes the sequence of random numbers, but which object a number picks also depends
    // on the order in which the directories are listed.
    Tormentor(std::string root, unsigned seed) : root_(std::move(root)), random_(seed) {}

    // Actions that can't be done, such as moving a folder into itself, fail without notice and
    // change nothing. That does no harm to the test, which judges by what the walks find and not
    // by what was tried.
    void doSomething() {
        const std::string name = any(), other = any();
        std::error_code error;
        // Looks at the link itself: through a link, the cases for files would write to its target.
        const bool isFile = fs::is_regular_file(fs::symlink_status(name, error));
        switch (random_() % 14) {
            case 0:
            case 1:
                // Makes 0 to 8999 bytes. If the name is in use by a file, that one is emptied and
                // written again under its old inode; if it is one of the dangling links of case
                // 12, the open creates the link's target.
                std::ofstream(fresh()) << std::string(random_() % 9000, 'a');
                break;
            case 2:
                fs::create_directory(fresh(), error);
                break;
            case 3:
            case 4:
                if (isFile) std::ofstream(name, std::ios::app) << random_();
                break;
            case 5:
                if (isFile) writeMapped(name);
                break;
            case 6:
                // The owner keeps all rights, so folders can still be listed and files opened
                // later: with 025 drawn for the others the mode becomes 0725.
                chmod(name.c_str(), 0700 | (random_() & 077));
                break;
            case 7:
                // Stores the first 0 to 5 letters of the value, so a repeated call can change an
                // attribute that is already there: a size of 3 leaves "val".
                setxattr(name.c_str(), "user.x", "value", random_() % 6, 0);
                break;
            case 8:
                // From here on a change made by one name shows in the ctime under the others too,
                // so each of these paths has to be reported. Between two subvolumes btrfs refuses
                // the link.
                if (isFile) fs::create_hard_link(name, fresh(), error);
                break;
            case 9:
                fs::remove_all(name, error);
                break;
            case 10:
                // What lies below a moved folder keeps its inode and ctime but has new paths. The
                // report has to cover them by the folder that came and the one that went.
                fs::rename(name, fresh(), error);
                break;
            case 11:  // also one kind of object in place of another
                // Both paths exist before and after, and only what stands there differs. It fails
                // if one of them lies below the other.
                renameat2(AT_FDCWD, name.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE);
                break;
            case 12:
                fs::create_symlink("nowhere", fresh(), error);
                break;
            case 13:
                // A btrfs snapshot does not take in the subvolumes nested in it, so what is put in
                // here later is not seen by the walk of a snapshot of the outer one.
                subvolume(fresh());
                break;
        }
    }

private:
    // With directories set, gives the folders in which something can be created, links to folders
    // left out. The folder "in" is put in first, so that list is not empty; the iteration finds it
    // a second time, which doubles its chance to be picked. Without directories, gives objects of
    // all kinds but not "in" itself.
    std::vector<std::string> everything(bool directories) const {
        std::vector<std::string> all = {root_ + "/in"};
        for (const auto& entry : fs::recursive_directory_iterator(root_))
            if (!directories || (entry.is_directory() && !entry.is_symlink())) all.push_back(entry.path());
        // Without this, actions could remove or move the compared folder itself, or reach into the
        // store of the snapshots.
        std::erase_if(all, [&](const std::string& path) {
            return path == root_ + "/in" ? !directories : path.starts_with(root_ + "/.zar-snapshots");
        });
        return all;
    }
    // While nothing has been made yet, this gives a path that does not exist, and the actions on
    // it fail.
    std::string any() {
        const std::vector<std::string> all = everything(false);
        return all.empty() ? root_ + "/nothing" : all[random_() % all.size()];
    }
    // Only 40 names are possible in a folder, so many are in use already: a creation then
    // overwrites or fails, and a rename may replace what was there. With the folder "in/7" and a
    // remainder of 12 the result ends with "in/7/12".
    std::string fresh() {
        const std::vector<std::string> all = everything(true);
        return all[random_() % all.size()] + "/" + std::to_string(random_() % 40);
    }
    // Changes the first byte through memory, without a write call and without a new size.
    static void writeMapped(const std::string& name) {
        const Descriptor file(::open(name.c_str(), O_RDWR | O_CLOEXEC));
        std::uint64_t size = 0;
        // An empty file can't be mapped: mmap refuses a length of zero.
        if (!file.open() || !file.size(size) || size == 0) return;
        // Only a shared mapping carries the change into the file; a private one would keep it in
        // this process. The store that follows is volatile, so it is not optimized away.
        void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file.number(), 0);
        if (memory == MAP_FAILED) return;
        *static_cast<volatile char*>(memory) = 'm';
        // Does not wait for the disk: the changed page may still be only in the page cache when
        // the next snapshot is taken.
        munmap(memory, size);
    }
    // The request goes to the parent folder and names only the last part: for "/r/in/5" the folder
    // "/r/in" is opened and "5" is handed over.
    static void subvolume(const std::string& path) {
        const std::size_t slash = path.rfind('/');
        const Descriptor folder(::open(path.substr(0, slash).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        btrfs_ioctl_vol_args wanted = {};
        // At most one byte less than the field is copied, and the structure was zeroed, so the
        // name stays terminated.
        path.copy(wanted.name, sizeof wanted.name - 1, slash + 1);
        ioctl(folder.number(), BTRFS_IOC_SUBVOL_CREATE, &wanted);
    }

    const std::string root_;
    std::mt19937 random_;
};

// The walk is kept beside its set because a comparison needs both: the set's record for the
// report, and the facts to judge it by.
struct Taken {
    SnapshotSet set;
    std::map<std::string, Facts> seen;
};

// The folder has to be "in" directly below the directory that D: is mapped to, for the walk looks
// at that path in the snapshot whatever folder is given.
std::unique_ptr<Taken> take(const std::string& folder) {
    auto taken = std::make_unique<Taken>();
    // Fatal assertions of GoogleTest work only in functions that return nothing, so a failure here
    // is noted and the test goes on.
    EXPECT_EQ(taken->set.add(u"D:", {folder}), 0u);
    EXPECT_EQ(taken->set.take(), 0u);
    // Walks the snapshot and not the live folder, which the next actions change.
    taken->seen = walk(std::string(LinuxPath(taken->set.snapshots()[0].device + u"\\in").view()));
    return taken;
}

// The order matters: what is only in the second set came, and what is only in the first went. The
// paths found are those of the live folder, not of a snapshot.
std::vector<Difference> differences(const Taken& before, const Taken& after, const std::string& folder) {
    std::vector<Difference> found;
    EXPECT_EQ(SnapshotSet::differences(before.set.record(), after.set.record(), folder, found), 0u);
    return found;
}

// A folder that came, went or was replaced stands for all below it, but a changed one only for
// itself. The added slash keeps neighbours apart: "/r/in/a" covers "/r/in/a/b" and not "/r/in/ab".
bool covers(const std::vector<Difference>& found, const std::string& path) {
    return std::ranges::any_of(found, [&](const Difference& one) {
        return one.path == path ||
               (one.isDirectory && one.what != What::changed && path.starts_with(one.path + "/"));
    });
}

// Checks one direction only: whatever the walks find must be reported, while a report of more than
// that does not fail here.
TEST(SnapshotDifferences, nameAllThatAWalkFinds) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    // Declared after the disk and so destroyed before it.
    TestMachine machine;
    const std::string root = disk.directory(), folder = root + "/in";
    machine.machine().paths().mapDrive(u'D', root);
    fs::create_directories(folder);
    // The second seed goes on with the tree that the first one left, since nothing is removed in
    // between.
    for (unsigned seed = 1; seed <= 2; ++seed) {
        Tormentor tormentor(root, seed);
        // Builds a tree before the first snapshot, so the later actions have something to change
        // and to remove.
        for (int i = 0; i < 60; ++i) tormentor.doSomething();
        std::unique_ptr<Taken> before = take(folder);
        for (int round = 0; round < 4; ++round) {
            for (int i = 0; i < 12; ++i) tormentor.doSomething();
            std::unique_ptr<Taken> after = take(folder);
            const std::vector<Difference> found = differences(*before, *after, folder);
            // Takes both new paths and those with other facts. A file in a folder that was moved
            // has its old facts, but its path was not there before, so it needs a report as well.
            for (const auto& [path, facts] : after->seen) {
                const auto was = before->seen.find(path);
                const bool same = was != before->seen.end() && was->second == facts;
                EXPECT_TRUE(same || covers(found, folder + path)) << "seed " << seed << ": " << path;
            }
            // The loop above sees only what exists now. Here only the paths that have vanished are
            // left to check.
            for (const auto& [path, facts] : before->seen)
                EXPECT_TRUE(after->seen.contains(path) || covers(found, folder + path))
                    << "seed " << seed << ": " << path << " is gone";
            // The next round compares with this snapshot, so each report has to cover just the 12
            // actions since then. The older set is destroyed by the assignment.
            before = std::move(after);
        }
    }
}

TEST(SnapshotDifferences, nameNothingElse) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine machine;
    const std::string root = disk.directory(), folder = root + "/in";
    machine.machine().paths().mapDrive(u'D', root);
    fs::create_directories(folder + "/a/b");
    for (const char* name : {"one", "a/two", "a/b/three"}) std::ofstream(folder + "/" + name) << name;
    const auto first = take(folder);
    // Lies on the same disk but outside of the folder, so the disk has changed between the two
    // sets while the report for the folder has to stay empty.
    std::ofstream(root + "/outside") << "not asked for";
    const auto same = take(folder);
    EXPECT_TRUE(differences(*first, *same, folder).empty());

    // Rewrites the file under its old inode and name. The entries of its folder stay as they were,
    // so "a" itself must not be reported.
    std::ofstream(folder + "/a/two") << "changed";
    // The temporary set lives until the end of the whole expression, so its record is there for
    // the comparison.
    std::vector<Difference> found = differences(*same, *take(folder), folder);
    // Fatal, because the next line reads the first element.
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0], (Difference{folder + "/a/two", What::changed, false}));

    // Moved out of the folder, but still on the disk: seen from the folder, it went.
    fs::rename(folder + "/a/b", root + "/b");
    found = differences(*same, *take(folder), folder);
    // Still compared with the set from before the rewriting, so "a/two" is among the differences
    // too. Therefore only this entry is counted, and it has to be there exactly once.
    EXPECT_TRUE(std::ranges::count(found, Difference{folder + "/a/b", What::went, true}) == 1);
}

// Where it was moved away and another one came, nothing in it can be compared.
TEST(SnapshotDifferences, tellOfAnotherFolderInItsPlace) {
    TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine machine;
    const std::string root = disk.directory(), folder = root + "/up/in";
    machine.machine().paths().mapDrive(u'D', root);
    fs::create_directories(folder);
    SnapshotSet before, after, reached;
    ASSERT_EQ(before.add(u"D:", {folder}), 0u);
    ASSERT_EQ(before.take(), 0u);
    // Only the parent is moved: the old "in" keeps its inode below "old", and a new folder takes
    // its path.
    fs::rename(root + "/up", root + "/old");
    fs::create_directories(folder);
    ASSERT_EQ(after.add(u"D:", {folder}), 0u);
    ASSERT_EQ(after.take(), 0u);
    std::vector<Difference> found;
    ASSERT_EQ(SnapshotSet::differences(before.record(), after.record(), folder, found), 0u);
    // No such file was ever there, so it can be covered only by a report that the folder, or one
    // above it, came, went or was replaced as a whole.
    EXPECT_TRUE(covers(found, folder + "/anything"));

    // A way over a symbolic link can lead anywhere.
    fs::create_directory_symlink("old", root + "/link");
    // This way leads to "old/in", the folder of the first set. Taking it succeeds; only the
    // comparison has to be refused.
    ASSERT_EQ(reached.add(u"D:", {root + "/link/in"}), 0u);
    ASSERT_EQ(reached.take(), 0u);
    EXPECT_NE(SnapshotSet::differences(after.record(), reached.record(), root + "/link/in", found), 0u);
}

}  // namespace
}  // namespace zar
