/*
 * Restores from a folder that plays the snapshot and compares what arrives at the live place.
 * Files written with had lie below then/, to which the snapshot's device is mapped; restore and
 * list both go through ask, which builds a new session, run and request for each call. What a test
 * wants to be different it sets beforehand in source_, replace_ or answers_, and the notify
 * function counts the news and gives the prepared answers. The last two tests work with real disks
 * and are skipped where there can be none.
 */
#include "snapshot/local_restore.h"

#include <sys/fsuid.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <vector>

#include "base/answer.h"
#include "base/codes.h"
#include "base/threads/thread_manager.h"
#include "filedata/test_objects.h"
#include "platform/volumes/test_disk.h"
#include "restore/choosing/selection.h"
#include "restore/request_steps.h"
#include "restore/test_unit.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "snapshot/test_snapshot.h"
#include "snapshot/volume_revert.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// A folder stands for the snapshot of drive C:.
class RestoreFromSnapshot : public ::testing::Test {
protected:
    RestoreFromSnapshot() {
        // Names on the device lead into then/, so had("docs/letter") makes the snapshot's version
        // of C:\docs\letter.
        machine_.machine().paths().mapVolume(device, machine_.linuxPath("then"));
        // Stands in for a call of join.
        restores_.local = &local_;
    }

    void had(const std::string& name, std::string_view content) { machine_.write("then/" + name, content); }
    std::string read(const std::string& name) const { return machine_.read(name); }

    Rc restore(std::u16string_view source, const std::optional<fileSpec_t>& destination = {}) {
        return ask(source, destination, restoreUnit);
    }

    // What there is below a folder, and how much of it can't be read.
    Rc list(std::u16string_view source, std::vector<std::u16string>& names, std::size_t& unreadable) {
        return ask(source, {},
                   [&](restoreObj& restObj, const std::vector<std::shared_ptr<restoreSpec>>& unit) {
                       restoreSpec& spec = *unit.front();
                       // query uses the selection of the spec without a check, so it has to be
                       // settled first.
                       settleSelection(spec);
                       const auto take = [&names](BackupObject& object) {
                           names.push_back(object.hl + object.ll);
                           return Rc();
                       };
                       return local_.query(restObj, spec,
                                           {.spec = spec.srcFileSpec, .objType = ObjType::filesAndDirs}, take,
                                           unreadable);
                   });
    }

    template <class Work>
    Rc ask(std::u16string_view source, const std::optional<fileSpec_t>& destination, Work&& work) {
        SessionObject session(std::make_shared<OptionSet>(), Counted::no);
        // Shares no ownership: the pointer leads to the session on the stack and deletes nothing.
        // Nothing that keeps it may outlive this call.
        const std::shared_ptr<SessionObject> shared(std::shared_ptr<SessionObject>(), &session);
        SharedByRun run;
        run.globalData->replaceMode = replace_;
        restoreObj restObj(shared, RestoreMode::restore, notify_, run);
        auto spec = std::make_shared<restoreSpec>();
        spec->initSpec(session, specOf(source), destination, RestoreFunc::restore);
        // Needed for what lies in deeper folders, and without it no request counts as a whole
        // volume that can be reverted.
        spec->subdir = true;
        spec->extras.get<LocalSource>() = source_;
        return work(restObj, {spec});
    }

    static constexpr char16_t device[] = u"\\\\?\\GLOBALROOT\\Device\\Then";
    TestMachine machine_;
    thrdMgr threads_;
    Present<thrdMgr> threadsPresent_{threads_};
    LocalSource source_{device};
    RestoreKinds restores_;
    LocalRestore local_;
    Present<RestoreKinds> kindsPresent_{restores_};
    Replace replace_ = Replace::yes;
    std::map<RestoreNews, int> news_;
    std::map<RestoreNews, Rc> answers_;
    restNotifyFunc notify_ = [this](RestoreNews news, restNotifyInfo&, std::uint32_t, std::uint64_t, double,
                                    std::uint32_t) {
        // Counts add up over all restores of a test. News without a prepared answer are met with
        // success.
        ++news_[news];
        const auto answer = answers_.find(news);
        return answer == answers_.end() ? rc::success : answer->second;
    };
};

TEST_F(RestoreFromSnapshot, bringsAFolderBackAsItWas) {
    const std::string large(3000000, 'l');
    had("docs/letter", "then");
    had("docs/deep/er/large", large);
    had("docs/deep/empty", "");
    had("other/file", "not asked for");
    ASSERT_EQ(chmod(machine_.linuxPath("then/docs/letter").c_str(), 0640), 0);
    // Its target doesn't exist, so the test passes only if the link itself is brought back and not
    // followed.
    fs::create_directory_symlink("nowhere", machine_.linuxPath("then/docs/link"));
    const fs::file_time_type date(std::chrono::hours(-100));
    // Set after the files were made, since each new one changes the date of its folder. The
    // comparison below holds only if the restore, too, sets it after writing.
    fs::last_write_time(machine_.linuxPath("then/docs/deep"), date);
    machine_.write("docs/letter", "now");
    // Not in the snapshot: files are copied over the folder, which isn't emptied first.
    machine_.write("docs/newer", "stays");

    ASSERT_EQ(restore(u"C:\\docs\\*"), Rc());
    EXPECT_EQ(read("docs/letter"), "then");
    EXPECT_TRUE(read("docs/deep/er/large") == large);
    EXPECT_TRUE(machine_.exists("docs/deep/empty"));
    EXPECT_EQ(read("docs/newer"), "stays");
    EXPECT_FALSE(machine_.exists("other"));
    EXPECT_EQ(fs::read_symlink(machine_.linuxPath("docs/link")), "nowhere");
    EXPECT_EQ(fs::last_write_time(machine_.linuxPath("docs/deep")), date);
    struct stat facts;
    ASSERT_EQ(stat(machine_.linuxPath("docs/letter").c_str(), &facts), 0);
    EXPECT_EQ(facts.st_mode & 0777, 0640u);
    EXPECT_EQ(news_[RestoreNews::failed], 0);

    // With a pattern and another destination the folder docs is made anew below back. The link
    // doesn't match let* and stays away.
    ASSERT_EQ(restore(u"C:\\docs\\let*", fmNewFileSpec(u"C:", u"\\back", u"\\")), Rc());
    EXPECT_EQ(read("back/docs/letter"), "then");
    EXPECT_FALSE(machine_.exists("back/docs/link"));
    // A name without wildcards is looked up directly, and a missing one ends as noMatch.
    EXPECT_EQ(restore(u"C:\\docs\\missing"), Rc(abortReason::noMatch));
}

TEST_F(RestoreFromSnapshot, aClosedFolderHoldsUpNothingElse) {
    had("docs/a", "");
    had("docs/b/closed", "");
    had("docs/c/d", "");
    fs::permissions(machine_.linuxPath("then/docs/b"), fs::perms::none);
    // The other user must get through this folder to reach the snapshot at all.
    fs::permissions(machine_.folder(), fs::perms::all);
    std::vector<std::u16string> names;
    std::size_t unreadable = 0;
    const int before = setfsuid(65534);  // of this thread alone: root reads everything
    EXPECT_EQ(list(u"C:\\docs\\*", names, unreadable), Rc());
    // Put back before the comparisons, which need no foreign rights.
    setfsuid(static_cast<uid_t>(before));
    std::ranges::sort(names);
    // The closed folder itself is in the list, because its entry is read from docs. Only what lies
    // in it is missing, and d shows that the walk went on.
    EXPECT_EQ(names,
              (std::vector<std::u16string>{u"\\docs\\a", u"\\docs\\b", u"\\docs\\c", u"\\docs\\c\\d"}));
    EXPECT_EQ(unreadable, 1u);
    // Otherwise only root could clear the folder away.
    fs::permissions(machine_.linuxPath("then/docs/b"), fs::perms::owner_all);
}

TEST_F(RestoreFromSnapshot, leavesWhatTheUserWantsToKeep) {
    had("docs/one", "then");
    machine_.write("docs/one", "now");
    replace_ = Replace::prompt;
    answers_[RestoreNews::fileExists] = answer::skip;
    (void)restore(u"C:\\docs\\*");
    EXPECT_EQ(read("docs/one"), "now");
    EXPECT_EQ(news_[RestoreNews::fileExists], 1);
    // The same file and the same question with another answer: now the old content comes.
    answers_[RestoreNews::fileExists] = answer::replace;
    EXPECT_EQ(restore(u"C:\\docs\\*"), Rc());
    EXPECT_EQ(read("docs/one"), "then");

    // With an earlier catalogue all later backups would be lost. In a folder for all anybody can make one.
    had("docs/shared/two", "then");
    // These make the live folder look like one with a catalogue. The walk doesn't enter it, so two
    // stays away, yet the restore succeeds.
    for (const char* const name : {"data/1", "catalogue.db", "key"})
        machine_.write(std::string("docs/shared/") + name, "");
    EXPECT_EQ(restore(u"C:\\docs\\*"), Rc());
    EXPECT_FALSE(machine_.exists("docs/shared/two"));
    // Only root can give a file to another user, which the rest needs.
    if (geteuid() != 0) return;
    const std::string shared = machine_.linuxPath("docs/shared");
    ASSERT_EQ(chmod(shared.c_str(), 01777), 0);
    // Now anybody may write to the folder and the key is a stranger's, so the same files no longer
    // keep the restore out.
    ASSERT_EQ(chown((shared + "/key").c_str(), 12345, 12345), 0);
    EXPECT_EQ(restore(u"C:\\docs\\*"), Rc());
    EXPECT_EQ(read("docs/shared/two"), "then");
}

// Of two requests for one volume the first reverts it. Where that can't be, its files are copied.
TEST_F(RestoreFromSnapshot, revertsAVolumeOrCopiesItsFiles) {
    const TestDisk disk("btrfs");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    // The first round has a subvolume that can be reverted, the second works with the top of the
    // disk, where files are copied.
    for (const bool hasSubvolume : {true, false}) {
        const std::string volume = disk.directory() + (hasSubvolume ? "/data" : "");
        ASSERT_TRUE(!hasSubvolume || std::system(("btrfs -q subvolume create " + volume).c_str()) == 0);
        machine_.machine().paths().mapDrive(u'D', volume);
        // The temporary stream closes at the end of the statement, so the content is written
        // before the snapshot is taken.
        std::ofstream(volume + "/file") << "then";
        const TestSnapshot snapshot(u"D:");
        std::ofstream(volume + "/file") << "now";
        std::ofstream(volume + "/new") << "new";
        source_ = {snapshot.device, std::make_shared<VolumeRevert>(snapshot.id)};
        ASSERT_EQ(restore(u"D:\\*"), Rc());
        // A revert takes away what came after the snapshot, copying leaves it.
        EXPECT_EQ(fs::exists(volume + "/new"), !hasSubvolume);
        // The second restore uses the same VolumeRevert. It must not revert again, or this file
        // would be lost.
        std::ofstream(volume + "/later") << "later";
        ASSERT_EQ(restore(u"D:\\*"), Rc());
        EXPECT_TRUE(fs::exists(volume + "/later"));
        std::string text;
        std::ifstream(volume + "/file") >> text;
        EXPECT_EQ(text, "then");
    }
}

// The copy of a storage system is written onto a disk that nobody works with.
TEST_F(RestoreFromSnapshot, aStorageSystemBringsAVolumeBack) {
    // The image lies in the machine's folder, so the provider's commands can copy it as a plain
    // file.
    const TestDisk disk("ext4", machine_.folder(), "lun0.img");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    // As tables of machines are: what is unmounted here goes from the snapshot's own one, too.
    ASSERT_EQ(mount("", "/", "", MS_REC | MS_SHARED, nullptr), 0);
    const std::string& volume = disk.directory();
    fs::create_directory(machine_.machine().file("outside"));
    // Writes the provider's description anew: take copies the image, place mounts that copy
    // read-only and remove deletes it. A line for the way back comes only through more.
    const auto provider = [&](const std::string& more) {
        std::ofstream(machine_.machine().file("outside/array"))
            << "provider  Array\ntype      hardware\ndisk      " << disk.image()
            << "\ntake      sync -f \"$ROOT\"; cp \"$DISK\" \"$DISK.$ID\""
               "\nplace     mount -o ro,noload,loop \"$DISK.$ID\" \"$AT\""
               "\nremove    rm -f \"$DISK.$ID\"\n"
            << more;
    };
    provider("");
    machine_.machine().paths().mapDrive(u'D', volume);
    std::ofstream(volume + "/file") << "then";
    // Taken once: all three restores below go back to this state.
    const TestSnapshot snapshot(u"D:");
    const auto restored = [&] {
        std::ofstream(volume + "/file") << "now";
        std::ofstream(volume + "/new") << "new";
        // A new VolumeRevert each time, so that no attempt knows of the one before.
        source_ = {snapshot.device, std::make_shared<VolumeRevert>(snapshot.id)};
        return restore(u"D:\\*");
    };
    const auto content = [&] {
        std::string text;
        std::ifstream(volume + "/file") >> text;
        return text + (fs::exists(volume + "/new") ? " new" : "");
    };
    EXPECT_EQ(restored(), Rc()) << "its provider can't do it";
    // Without a way back the files are copied: the old content returns and the new file stays.
    EXPECT_EQ(content(), "then new");

    provider("back      cp \"$DISK.$ID\" \"$DISK\"\n");
    {
        // An open file keeps the volume in use. The revert is refused, and the content shows that
        // nothing was copied in its place.
        const std::ofstream busy(volume + "/busy");
        EXPECT_EQ(restored(), rc::volumeLocked);
        EXPECT_EQ(content(), "now new");
    }
    EXPECT_EQ(restored(), Rc());
    // The file that was open is closed by now. With the disk written back, the new file is gone as
    // well.
    EXPECT_EQ(content(), "then");
}

}  // namespace
}  // namespace zar
