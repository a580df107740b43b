/*
 * Runs the change journal against real files: the fixture makes a small folder tree, watches its
 * file system, and the tests change files around pretended backups made of begins, ended and
 * release. What the journal reports is shortened to names such as old/a and compared as sets. No
 * server takes part; the owners and times it would supply are plain arguments. Later tests cover
 * backups that are broken off or compete, and a journal taken up again from its file.
 */
#include "journal/change_journal.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/text/text.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// A folder whose file system is watched. It has one of its own where that can be: on a slow machine others
// may change more files meanwhile than any journal keeps.
class ChangeJournalTest : public ::testing::Test {
protected:
    // The files are written before the watch opens, so that making them is no change a test would
    // see. Without a watch the test body is skipped, but TearDown still runs.
    void SetUp() override {
        std::string name = fs::temp_directory_path() / "zar-test-XXXXXX";
        top_ = fs::canonical(mkdtemp(name.data()));
        // A static is initialised once, so the process changes its namespace a single time. The
        // mounts are made private, else one made here could spread to the namespace the process
        // came from.
        static const bool hasOwnMounts =
            unshare(CLONE_NEWNS) == 0 && mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) == 0;
        isMounted_ = hasOwnMounts && mount("none", top_.c_str(), "tmpfs", 0, "size=8m") == 0;
        for (const char* folder : {"docs/old", "docs/quiet"}) fs::create_directories(top_ / folder);
        for (const char* file : {"old/a", "old/b", "quiet/c", "d"}) write(file);
        if (!watch_.open() || watch_.watch(top_) == 0) GTEST_SKIP() << "needs root and Linux 6.5";
    }
    void TearDown() override {
        if (isMounted_) umount2(top_.c_str(), MNT_DETACH);
        fs::remove_all(top_);
    }

    void write(const std::string& name) { std::ofstream(top_ / "docs" / name, std::ios::app) << name; }

    // The rules are the last part of the owner's name: docs() and docs(u"2") are the same folder
    // and file space under two owners.
    ChangeJournal::Folder docs(std::u16string rules = u"1") const {
        return {{u"SERVER#SPACE#" + std::move(rules), u"NODE"},
                commonPathOf(u"C:" + windows((top_ / "docs").string()))};
    }
    static std::u16string windows(std::string path) {
        std::ranges::replace(path, '/', '\\');
        return toUtf16(path);
    }
    static void backUp(ChangeJournal& journal, const ChangeJournal::Folder& folder,
                       std::set<std::u16string> left = {}) {
        // Time 0 means that the server's last use is not known, so nothing is compared with what
        // an earlier backup left.
        const ChangeJournal::Mark mark = journal.begins(folder, 0);
        journal.ended(folder, mark, std::move(left), 1);
        journal.release(mark);
    }
    // "old/a", and "new/*" for a folder with all below it. "?" when it can't tell.
    static std::set<std::string> changes(ChangeJournal& journal, const ChangeJournal::Folder& folder) {
        std::vector<ChangedPath> paths;
        if (!journal.changes(folder, paths)) return {"?"};
        std::set<std::string> names;
        for (const ChangedPath& change : paths) {
            std::string name = toUtf8(change.path.substr(folder.path.size()));
            std::ranges::replace(name, '\\', '/');
            // What follows the folder's path begins with a slash, which is cut off: /old/a becomes
            // old/a. The folder itself stays the empty name.
            names.insert(name.substr(name.empty() ? 0 : 1) + (change.withAllBelow ? "/*" : ""));
        }
        return names;
    }

    fs::path top_;
    bool isMounted_ = false;
    ChangeWatch watch_;
};

using Names = std::set<std::string>;

TEST_F(ChangeJournalTest, tellsWhatHasChangedSinceTheLastBackupBegan) {
    ChangeJournal journal(watch_);
    EXPECT_EQ(journal.state(docs()), JnlEventCode::journalInvalidActive);
    EXPECT_EQ(changes(journal, docs()), Names{"?"});
    write("old/b");
    const ChangeJournal::Mark mark = journal.begins(docs(), 0);
    write("d");
    journal.ended(docs(), mark, {}, 1);
    journal.release(mark);
    EXPECT_EQ(changes(journal, docs()), Names{"d"}) << "it may have come too late for the backup";
    EXPECT_EQ(journal.state(docs()), JnlEventCode::journalValid);

    backUp(journal, docs());
    EXPECT_EQ(changes(journal, docs()), Names{});
    fs::create_hard_link(top_ / "docs/old/a", top_ / "elsewhere");
    fs::rename(top_ / "docs/old", top_ / "docs/new");
    std::ofstream(top_ / "elsewhere") << "the same file";
    EXPECT_EQ(changes(journal, docs()), (Names{"", "old/*", "new/*", "new/a"}));
}

TEST_F(ChangeJournalTest, keepsWhatNoBackupHasDealtWith) {
    ChangeJournal journal(watch_);
    backUp(journal, docs(), {docs().path + u"\\quiet\\c"});
    EXPECT_EQ(changes(journal, docs()), Names{"quiet/c/*"}) << "it could not be read";
    write("d");
    // Released without ended, so neither d nor the unread file counts as dealt with.
    journal.release(journal.begins(docs(), 0));
    EXPECT_EQ(changes(journal, docs()), (Names{"d", "quiet/c/*"})) << "that backup was broken off";
    backUp(journal, docs());
    EXPECT_EQ(changes(journal, docs()), Names{});
}

// Whoever backs up one folder leaves a new time at the server, which says nothing of what the others lack
// there.
TEST_F(ChangeJournalTest, forgetsAllFoldersWhenTheServerIsNotAsLeft) {
    ChangeJournal journal(watch_);
    ChangeJournal::Folder quiet = docs(), old = docs();
    quiet.path += u"\\quiet";
    old.path += u"\\old";
    const auto backUpAt = [&](const ChangeJournal::Folder& folder, std::int64_t before, std::int64_t after) {
        const ChangeJournal::Mark mark = journal.begins(folder, before);
        const std::int64_t last = journal.lastBackup(folder);
        journal.ended(folder, mark, {}, after);
        EXPECT_EQ(journal.lastBackup(folder), last) << "another one of its run may ask now";
        journal.release(mark);
        return last;
    };
    EXPECT_EQ(backUpAt(quiet, 1, 5), 0);
    EXPECT_EQ(backUpAt(old, 5, 6), 5);
    EXPECT_EQ(changes(journal, quiet), Names{});
    // The last backup left 6, but the server now says 5, so quiet can't rely on its earlier
    // backup. old can be told again because this very backup has looked at it.
    EXPECT_EQ(backUpAt(old, 5, 7), 6) << "an earlier catalogue";
    EXPECT_EQ(changes(journal, old), Names{});
    EXPECT_EQ(changes(journal, quiet), Names{"?"});

    const ChangeJournal::Folder network{docs().owner, u"C:\\nowhere"};  // nobody can watch it
    // Its time counts although the folder has no watch: the next backup of old finds the 8 left
    // here, and old stays known.
    EXPECT_EQ(backUpAt(network, 7, 8), 7);
    EXPECT_EQ(journal.state(network), JnlEventCode::FSNotJournaled);
    EXPECT_EQ(backUpAt(old, 8, 9), 8);
    EXPECT_EQ(changes(journal, old), Names{});
}

// By other rules objects are taken from the server that have not changed here.
TEST_F(ChangeJournalTest, trustsNoServerThatOthersHaveChanged) {
    ChangeJournal journal(watch_);
    backUp(journal, docs());
    const ChangeJournal::Mark first = journal.begins(docs(), 0);
    backUp(journal, docs(u"2"));
    journal.ended(docs(), first, {}, 1);
    journal.release(first);
    EXPECT_EQ(changes(journal, docs()), Names{"?"});
    EXPECT_EQ(changes(journal, docs(u"2")), Names{"?"}) << "the other one ran at the same time";

    backUp(journal, docs());
    EXPECT_EQ(changes(journal, docs()), Names{});
    journal.forgetServer({u"OTHER", u"NODE"});
    EXPECT_EQ(changes(journal, docs()), Names{});
    journal.forgetServer({u"SERVER", u"NODE"});
    EXPECT_EQ(changes(journal, docs()), Names{"?"});
}

TEST_F(ChangeJournalTest, outlivesItsProcess) {
    const std::string file = top_ / "journal";
    const auto again = [&](bool sawAll) {
        // The duplicate refers to the same open watch, so events that no journal has read yet wait
        // there for the next one, as they would between two processes.
        ChangeWatch watch(Descriptor(dup(watch_.descriptor().number())));
        ChangeJournal journal(watch);
        journal.keepIn(file, sawAll);
        return changes(journal, docs());
    };
    {
        ChangeWatch watch(Descriptor(dup(watch_.descriptor().number())));
        ChangeJournal journal(watch);
        journal.keepIn(file, false);
        backUp(journal, docs(), {docs().path + u"\\d"});
        write("old/a");
        journal.collect();
    }
    // No journal exists at this moment: old/a was already collected, while this change can come
    // only from the watch.
    write("old/b");
    EXPECT_EQ(again(true), (Names{"old/a", "old/b", "d/*"}));
    write("quiet/c");
    EXPECT_EQ(again(true), (Names{"old/a", "old/b", "quiet/c", "d/*"}));
    std::ofstream(file, std::ios::app) << "killed while it wrote";
    EXPECT_EQ(again(true), Names{"?"});
    EXPECT_EQ(again(true), Names{"?"}) << "what was lost does not come back";
    EXPECT_EQ(again(false), Names{"?"});
}

}  // namespace
}  // namespace zar
