// Removing, listing, measuring and copying trees, and what links do to that.
#include <gtest/gtest.h>
#include <sys/xattr.h>

#include <chrono>
#include <filesystem>
#include <set>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/volumes/mounts.h"
#include "system/codes.h"
#include "system/paths/backup_copy.h"
#include "system/paths/directory_listing.h"
#include "system/paths/file_removal.h"
#include "system/paths/tree_walk.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// Each test gets a machine of its own, whose "C:\" is the root for the relative names used here:
// "t/a.txt" is "C:\t\a.txt".
class Trees : public testing::Test {
protected:
    // The target is stored as it is given, so a relative one counts from the link's own directory:
    // "../../outside" in t/sub leads to "outside" at the root.
    void link(const char* target, const char* name) { fs::create_symlink(target, machine.linuxPath(name)); }

    std::set<std::string> listed(EntryKinds kinds = EntryKinds::all, const char16_t* pattern = u"*") {
        std::vector<FoundEntry> entries;
        EXPECT_TRUE(psFileEnumEntries(entries, u"C:\\t", pattern, Subdirectories::yes, kinds).ok());
        std::set<std::string> names;
        // substr(5) drops "C:\t\". A path reported twice would fail the insertion, which the set
        // alone would hide.
        for (const FoundEntry& entry : entries)
            EXPECT_TRUE(names.insert(toUtf8(entry.path.substr(5))).second);
        return names;
    }

    TestMachine machine;
};

TEST_F(Trees, removalLeavesWhatLinksLeadTo) {
    machine.write("outside/keep.txt", "kept");
    machine.write("t/sub/deep/a.txt", "a");
    machine.write("t/read-only.txt", "r");
    link("../../outside", "t/sub/link");
    link("../outside/keep.txt", "t/file-link");
    link("nowhere", "t/dangling");
    link("t", "way-in");
    DWORD error = 0;
    ASSERT_TRUE(uc_SetFileAttributes(u"C:\\t\\read-only.txt", FILE_ATTRIBUTE_READONLY, error));

    // Here the link is the start of the removal: only the link goes, and the tree it leads to
    // stays.
    EXPECT_TRUE(psFileRemoveDirEx(u"C:\\way-in").ok());
    EXPECT_FALSE(machine.exists("way-in"));
    EXPECT_TRUE(machine.exists("t/sub/deep/a.txt"));

    EXPECT_TRUE(psFileRemoveDirEx(u"C:\\t").ok());
    EXPECT_FALSE(machine.exists("t"));
    EXPECT_EQ(machine.read("outside/keep.txt"), "kept");
    EXPECT_TRUE(psFileRemoveDirEx(u"C:\\t").ok()) << "what is gone is removed";
}

TEST_F(Trees, filesAndDirectoriesGoAlone) {
    machine.write("t/a.txt", "12345");
    machine.write("t/b.txt", "");
    machine.write("t/b.doc", "");
    // Not zero beforehand, so the zero expected for a missing file has to be written by the call.
    std::uint64_t size = 99;
    EXPECT_TRUE(psFileRemove(u"C:\\t\\none", &size).ok());
    EXPECT_EQ(size, 0u);
    EXPECT_TRUE(psFileRemove(u"C:\\t\\a.txt", &size).ok());
    EXPECT_EQ(size, 5u);
    EXPECT_EQ(psFileRemoveDir(u"C:\\t"), rc::ioFailure);
    EXPECT_TRUE(psFileRemoveEx(u"C:\\t", u"*.txt").ok());
    // The directory is there but nothing matches any more, which is a failure; a missing
    // directory, further down, is none.
    EXPECT_EQ(psFileRemoveEx(u"C:\\t", u"*.txt"), rc::ioFailure);
    EXPECT_TRUE(machine.exists("t/b.doc"));
    link("t", "link");
    // Unlike the removal of a tree, this one works through a link given as the directory.
    EXPECT_TRUE(psFileRemoveEx(u"C:\\link", u"*.doc").ok());
    EXPECT_FALSE(machine.exists("t/b.doc"));
    EXPECT_TRUE(psFileRemoveEx(u"C:\\none", u"*").ok());
}

TEST_F(Trees, listsByPatternAndKind) {
    machine.write("t/a.txt", "1");
    machine.write("t/b/a.TXT", "22");
    machine.write("t/b/c.doc", "333");
    machine.write("other/x.txt", "");
    link("../other", "t/link");
    using Names = std::set<std::string>;
    // The link shows up but "link\x.txt" doesn't: it is named and not entered.
    EXPECT_EQ(listed(), (Names{"a.txt", "b", "b\\a.TXT", "b\\c.doc", "link"}));
    // b is searched as well, yet "a.TXT" stays out: the case of the pattern counts.
    EXPECT_EQ(listed(EntryKinds::files, u"*.txt"), (Names{"a.txt"}));
    // A link to a directory isn't counted as a directory when links aren't entered.
    EXPECT_EQ(listed(EntryKinds::directories), (Names{"b"}));

    std::vector<FoundEntry> entries;
    EXPECT_TRUE(psFileEnumEntries(entries, u"C:\\t\\link", u"*", Subdirectories::yes, EntryKinds::all).ok());
    EXPECT_TRUE(entries.empty()) << "a link is not followed";
    EXPECT_EQ(psFileEnumEntries(entries, u"", u"*", Subdirectories::no, EntryKinds::all),
              rc::invalidParameter);
    EXPECT_EQ(psFileEnumEntries(entries, u"C:\\none", u"*", Subdirectories::no, EntryKinds::all),
              rc::notOpened);
    // What the callback answers ends the listing and becomes its result.
    EXPECT_EQ(psFileEnumEntries(entries, u"C:\\t", u"*", Subdirectories::no, EntryKinds::all,
                                [] { return rc::abortedByUser; }),
              rc::abortedByUser);

    DirectorySize size;
    EXPECT_TRUE(psFileGetDirSize(u"C:\\t\\b", Subdirectories::yes, size).ok());
    EXPECT_EQ(size.files, 2u);
    EXPECT_EQ(size.bytes, 5u);
}

TEST_F(Trees, loopsEndAndEveryFileIsFound) {
    machine.write("t/a/1.txt", "");
    machine.write("t/b/2.txt", "");
    machine.write("elsewhere/3.txt", "");
    link("..", "t/a/up");
    link("../b", "t/a/aside");
    link("../../elsewhere", "t/b/out");
    link("../t", "elsewhere/back");
    std::multiset<std::string> files;
    std::size_t directories = 0;
    const Rc rc =
        psFileEnumEntries(u"C:\\t", u"*", Subdirectories::yes, EntryKinds::all,
                          [&](std::u16string_view path, std::uint64_t, FILETIME, bool isDirectory) -> Rc {
                              if (isDirectory)
                                  ++directories;
                              else
                                  files.insert(toUtf8(path.substr(path.rfind(u'\\') + 1)));
                              return {};
                          });
    EXPECT_TRUE(rc.ok());
    EXPECT_EQ(files.count("1.txt"), 1u);
    EXPECT_EQ(files.count("2.txt"), 2u) << "below t and through the link beside it";
    // Reached as "t\b\out" and as "t\a\aside\out".
    EXPECT_EQ(files.count("3.txt"), 2u);
    EXPECT_EQ(files.size(), 5u);
    EXPECT_LT(directories, 20u);
}

TEST_F(Trees, unreadableDirectoriesAreReported) {
    machine.write("t/open/a.txt", "");
    machine.write("t/unmounted/b.txt", "");
    machine.machine().mounts().remember(machine.linuxPath("t/unmounted"));
    std::vector<FoundEntry> entries;
    EXPECT_EQ(psFileEnumEntries(entries, u"C:\\t", u"*.txt", Subdirectories::yes, EntryKinds::all),
              rc::notOpened);
    EXPECT_EQ(entries.size(), 1u);
    // What can't be looked into must not be deleted along with the tree.
    EXPECT_TRUE(psFileRemoveDirEx(u"C:\\t").failed());
    EXPECT_TRUE(machine.exists("t/unmounted/b.txt"));
}

TEST_F(Trees, veryDeepOnesAreWalkedAndRemoved) {
    std::u16string path = u"C:\\t";
    DWORD error = 0;
    ASSERT_TRUE(uc_CreateDirectory(path, error));
    // The path grows to 4 + 2 * 1500 = 3004 characters, far beyond the 260 of MAX_PATH, and the
    // walk recurses once per level.
    for (int i = 0; i < 1500; ++i) {
        path += u"\\d";
        ASSERT_TRUE(uc_CreateDirectory(path, error)) << i << ": " << error;
    }
    std::size_t count = 0;
    const auto visit = [&](const TreeEntry&) {
        ++count;
        return Rc();
    };
    EXPECT_TRUE(walkTree(u"C:\\t", {}, visit).ok());
    // The start itself isn't visited, so the count is that of the "d" directories.
    EXPECT_EQ(count, 1500u);
    EXPECT_TRUE(psFileRemoveDirEx(u"C:\\t").ok());
    EXPECT_FALSE(machine.exists("t"));
}

TEST_F(Trees, aCopyEqualsItsSource) {
    const std::string big(3'000'000, 'b');
    struct {
        const char* name;
        std::string before, after;
    } const cases[] = {
        {"over a longer file", big + "tail", big},
        {"over a shorter one", "x", big},
        {"of an empty file", "something", ""},
    };
    for (const auto& c : cases) {
        machine.write("from", c.after);
        machine.write("to", c.before);
        // The copy has to replace the attributes of the old target too, not merely its bytes; six
        // is the length of "of old" without a terminator.
        ASSERT_EQ(setxattr(machine.linuxPath("to").c_str(), "user.extra", "of old", 6, 0), 0);
        EXPECT_TRUE(psFileBackupCopy(u"C:\\from", u"C:\\to", CopyTimes::yes).ok()) << c.name;
        EXPECT_EQ(machine.read("to"), c.after) << c.name;
        // A size of 0 only asks for the length; -1 means that the attribute is gone.
        EXPECT_EQ(getxattr(machine.linuxPath("to").c_str(), "user.extra", nullptr, 0), -1) << c.name;
        const auto difference =
            fs::last_write_time(machine.linuxPath("from")) - fs::last_write_time(machine.linuxPath("to"));
        // File times on Windows are counted in steps of 100 ns, so finer digits may be lost.
        EXPECT_LT(std::chrono::abs(difference), std::chrono::nanoseconds(100)) << c.name;
    }
    EXPECT_EQ(psFileBackupCopy(u"C:\\none", u"C:\\to", CopyTimes::no), rc::notFound);

    machine.write("from", big);
    std::uint64_t told = 0;
    const auto count = [&](std::u16string_view, std::u16string_view, std::uint32_t bytes) {
        told += bytes;
        return Rc();
    };
    EXPECT_TRUE(psFileBackupCopy(u"C:\\from", u"C:\\new", CopyTimes::no, count).ok());
    EXPECT_GE(told, big.size());
    // A source that can't be read to its end is no copy, whatever arrived.
    const auto shorten = [&](std::u16string_view, std::u16string_view, std::uint32_t) {
        fs::resize_file(machine.linuxPath("from"), 1000);
        return Rc();
    };
    EXPECT_TRUE(psFileBackupCopy(u"C:\\from", u"C:\\new", CopyTimes::no, shorten).failed());
    machine.write("from", big);
    const auto stop = [](std::u16string_view, std::u16string_view, std::uint32_t) {
        return rc::abortedByUser;
    };
    EXPECT_EQ(psFileBackupCopy(u"C:\\from", u"C:\\new", CopyTimes::no, stop), rc::abortedByUser);
    // An aborted copy leaves nothing under the target's name.
    EXPECT_FALSE(machine.exists("new"));
}

}  // namespace
}  // namespace zar
