/*
 * Plays restores on real files in a TestMachine and checks what RestoreNotes later says of them.
 * Most tests bring files in an inner scope, let that object go and make another one named "1",
 * which has to learn from the records on the disk. In between, files are changed, moved or
 * replaced as a user would do it. Answers rest on change times, so nextTick must stand between two
 * steps whose order the notes have to tell.
 */
#include "platform/files/restore_notes.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <vector>

#include "platform/files/folder.h"
#include "platform/files/unnamed_file.h"
#include "platform/security/security.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

using Found = RestoreNotes::Found;
using Folder = RestoreNotes::Folder;

constexpr DWORD ownerGroupAndDacl =
    OWNER_SECURITY_INFORMATION | GROUP_SECURITY_INFORMATION | DACL_SECURITY_INFORMATION;

class RestoreNotesTest : public testing::Test {
protected:
    // As a restore does it
    void bring(RestoreNotes& notes, const std::string& name) {
        // The order matters: replaces is called while the old file still has the name, and comes
        // before the rename, so that a run that ends in between has left its note. The rename
        // changes the change time of the files, so stands follows it.
        box_.write(name + ".new", "restored");
        notes.replaces(windowsName(name));
        notes.comes(windowsName(name + ".new"));
        std::filesystem::rename(box_.linuxPath(name + ".new"), box_.linuxPath(name));
        notes.stands(windowsName(name));
    }
    // Files that are changed from now on have a later time.
    void nextTick() {
        const auto changed = [&] {
            box_.write("probe", "");
            std::filesystem::permissions(box_.linuxPath("probe"), std::filesystem::perms::owner_all);
            struct stat facts {};
            EXPECT_EQ(stat(box_.linuxPath("probe").c_str(), &facts), 0);
            // Counted in steps of 10 ms, since file times may move in coarse ticks: 123'456'789 ns
            // gives 12, and the loop below ends once a probe falls into another step.
            return std::pair(facts.st_ctim.tv_sec, facts.st_ctim.tv_nsec / 10'000'000);
        };
        for (const auto before = changed(); changed() == before;) {
        }
    }
    // As the next run finds it.
    void mountAnew() {
        std::fstream notes(box_.machine().file("interrupted/1"),
                           std::ios::in | std::ios::out | std::ios::binary);
        // One record is 32 bytes, in the order of Note: kind, first, second, third.
        std::array<std::uint64_t, 4> note;
        for (std::streamoff at = 0; notes.seekg(at).read(reinterpret_cast<char*>(&note), sizeof note);
             at += sizeof note) {
            constexpr std::uint64_t mounted = 9;
            if (note[0] != mounted) continue;
            // Another number for the mount makes the disk look as if it had been away since;
            // records of other kinds stay as they were.
            ++note[2];
            // Reading has moved the position behind the record, so it goes back to its start
            // before writing.
            notes.seekp(at).write(reinterpret_cast<const char*>(&note), sizeof note);
        }
    }
    static std::u16string windowsName(const std::string& name) {
        std::u16string path = u"C:\\";
        for (const char letter : name) path += letter == '/' ? u'\\' : static_cast<char16_t>(letter);
        return path;
    }
    // Each call is a run of its own, so nothing comes from the memory of an earlier object.
    Found find(const std::string& name) { return RestoreNotes("1").find(windowsName(name)); }

    TestMachine box_;
};

TEST_F(RestoreNotesTest, knowTheirOwnFilesLater) {
    box_.write("docs/before", "old");
    box_.write("docs/linked", "old");
    // One file with two names: when bring replaces docs/linked, the old file lives on as
    // docs/other, with a new change time from the lost link.
    std::filesystem::create_hard_link(box_.linuxPath("docs/linked"), box_.linuxPath("docs/other"));
    nextTick();
    {
        RestoreNotes notes("1");
        EXPECT_TRUE(notes.isSameDisk(u"C:\\docs"));
        bring(notes, "docs/whole");
        bring(notes, "docs/edited");
        bring(notes, "docs/linked");
    }
    nextTick();
    box_.write("docs/edited", "by hand!");
    box_.write("docs/new", "by hand!");
    EXPECT_EQ(find("docs/whole"), Found::ours);
    EXPECT_EQ(find("docs/linked"), Found::ours);
    EXPECT_EQ(find("docs/other"), Found::before) << "it only lost a name";
    EXPECT_EQ(find("docs/before"), Found::before);
    EXPECT_EQ(find("docs/edited"), Found::others);
    EXPECT_EQ(find("docs/new"), Found::others);
    EXPECT_EQ(find("docs/missing"), Found::nothing);

    // With its notes gone, the restore begins anew at the next call, and docs/whole is older than
    // that.
    RestoreNotes::remove("1");
    EXPECT_EQ(find("docs/whole"), Found::before) << "nothing is known of it any more";
}

// A kill takes nothing from the memory of the system.
TEST_F(RestoreNotesTest, vouchForAllOnADiskThatHasStayed) {
    {
        RestoreNotes killed("1");
        bring(killed, "whole");
    }
    RestoreNotes notes("1");
    EXPECT_TRUE(notes.isSameDisk(u"C:\\"));
    EXPECT_FALSE(notes.mayHaveLost());
    EXPECT_EQ(notes.find(u"C:\\whole"), Found::ours);
}

// Somebody may have taken the disk away, or the power, before all was on it.
TEST_F(RestoreNotesTest, vouchForNothingThatWasNotSynced) {
    {
        RestoreNotes killed("1");
        bring(killed, "whole");
        bring(killed, "edited");
    }
    mountAnew();
    nextTick();
    // A later change shows in the file itself, so it counts even where the notes are in doubt.
    box_.write("edited", "by hand!");
    RestoreNotes notes("1");
    EXPECT_TRUE(notes.mayHaveLost());
    EXPECT_EQ(notes.find(u"C:\\whole"), Found::unproven);
    EXPECT_EQ(notes.find(u"C:\\edited"), Found::others);
    bring(notes, "new");
    EXPECT_EQ(notes.find(u"C:\\new"), Found::ours);
}

// Files that come without a name: whether one was changed since is known without another look at it.
TEST_F(RestoreNotesTest, knowNewFilesByTheirHandles) {
    const std::vector<BYTE> security = securityOf({geteuid(), getegid(), S_IFREG | 0644});
    DWORD error = 0;
    const FolderPtr folder = zar::Folder::open(u"C:\\", zar::Folder::Links::refuse, error);
    ASSERT_TRUE(folder);
    RestoreNotes notes("1");
    for (const std::u16string_view name : {u"a", u"b", u"c"}) {
        const Handle file(createUnnamedFile(*folder, WRITE_DAC));
        EXPECT_TRUE(SetKernelObjectSecurity(file, ownerGroupAndDacl, security));
        notes.comes(file);
        EXPECT_EQ(giveName(file, folder->nameOf(name)), 0u);
        notes.stands(file);
    }
    nextTick();
    // Only the change time tells of this one: content, size and time of writing stay the same.
    std::filesystem::permissions(box_.linuxPath("b"), std::filesystem::perms::owner_all);
    box_.write("c", "by hand!");
    EXPECT_EQ(notes.find(u"C:\\a"), Found::ours);
    EXPECT_EQ(notes.find(u"C:\\b"), Found::others);
    EXPECT_EQ(notes.find(u"C:\\c"), Found::others);
}

TEST_F(RestoreNotesTest, knowAFileThatWasAboutToTakeItsName) {
    box_.write("coming", "restored");
    {
        RestoreNotes notes("1");
        EXPECT_TRUE(notes.isSameDisk(u"C:\\"));
        notes.comes(windowsName("coming"));
    }
    nextTick();
    // The rename moves the change time past the one noted. It may have been the restore's own last
    // step or somebody else's, hence touched and not ours.
    std::filesystem::rename(box_.linuxPath("coming"), box_.linuxPath("here"));
    EXPECT_EQ(find("here"), Found::touched);
}

// Disks give the number of a file that is gone to the next one.
TEST_F(RestoreNotesTest, takeNoNewFileForTheirOwn) {
    box_.write("coming", "restored");
    {
        RestoreNotes killed("1");
        killed.comes(windowsName("coming"));
    }
    nextTick();
    std::filesystem::remove(box_.linuxPath("coming"));
    // It may or may not get the freed number; the answer has to be the same in both cases.
    box_.write("mine", "by hand!");
    EXPECT_EQ(find("mine"), Found::others);
}

TEST_F(RestoreNotesTest, noticeAFolderThatWasExchanged) {
    box_.write("mine/file", "of before the restore");
    box_.write("docs/a/file", "");
    nextTick();
    {
        RestoreNotes notes("1");
        notes.standsFolder(u"C:\\docs", u"C:\\docs");
        notes.standsFolder(u"C:\\docs\\a", u"C:\\docs\\a");
    }
    std::filesystem::remove_all(box_.linuxPath("docs/a"));
    // Moving a folder leaves the times of the files in it alone, so the file still looks as it did
    // before the restore.
    std::filesystem::rename(box_.linuxPath("mine"), box_.linuxPath("docs/a"));
    RestoreNotes notes("1");
    EXPECT_EQ(notes.findFolder(u"C:\\docs"), Folder::same);
    // Before findFolder has looked at docs\a, find judges the file alone. After that call the same
    // question gives others, so the folder has to be asked for first.
    EXPECT_EQ(notes.find(u"C:\\docs\\a\\file"), Found::before);
    EXPECT_EQ(notes.findFolder(u"C:\\docs\\a"), Folder::ofOthers);
    EXPECT_EQ(notes.find(u"C:\\docs\\a\\file"), Found::others);
    EXPECT_EQ(notes.findFolder(u"C:\\docs\\missing"), Folder::same);
    EXPECT_FALSE(notes.mayHaveLost());
}

TEST_F(RestoreNotesTest, tellWhenAPowerCutHasTakenThem) {
    // One nanosecond after 1970 lies before the computer's last start, and there are no notes
    // under the name: together that looks like a restore whose notes were lost.
    constexpr std::uint64_t longAgo = 1;
    RestoreNotes notes("1", longAgo);
    box_.write("file", "");
    EXPECT_TRUE(notes.mayHaveLost());
    EXPECT_EQ(notes.find(u"C:\\file"), Found::unnoted);
}

TEST_F(RestoreNotesTest, areForThisProcessWithoutAName) {
    RestoreNotes notes;
    bring(notes, "file");
    EXPECT_EQ(notes.find(u"C:\\file"), Found::ours);
    EXPECT_FALSE(std::filesystem::exists(box_.machine().file("interrupted")));
}

}  // namespace
}  // namespace zar
