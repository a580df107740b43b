/*
 * Runs AgentWay on this computer, with root bringing files into the home of another user.
 * NearGuest carries out the programs and copies here and calls beforeStep ahead of each, so that
 * the other user can swap folders or lay links between two steps. The fixture builds a backup, a
 * home and a system folder of root's. Tests bring the files back and then look at the home, the
 * result and the system folder; the last one goes through the kinds of restore instead.
 */
#include "vm/files_back/agent_way.h"

#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>

#include "base/codes.h"
#include "platform/names/path_map.h"
#include "platform/security/token.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "restore/restore_object.h"
#include "session/session.h"
#include "verbs/test_conversation.h"
#include "vm/files_back/files_back.h"
#include "vm/files_back/machine_files.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// This computer is the machine, and its root the login. Somebody else acts before each step.
class NearGuest : public GuestOperations {
public:
    NearGuest() : GuestOperations("root", Secret()) {}

    std::function<void()> beforeStep = [] {};

    Rc StartProgram(const std::string& command, const std::string& parameters, const std::string&, bool,
                    std::int64_t& process) override {
        beforeStep();
        // The script and its words come as one string, each in quotes. For -c "a" "b" the first
        // starts at 4 and ends at the quote at 5; adding 3 skips quote, space and quote, to 8.
        // From the last quote at 9, i goes to 12, past the end.
        std::vector<std::string> words{command, "-c"};
        // -c "script" "word"
        for (std::size_t i = 4; i < parameters.size(); i += 3) {
            std::string& word = words.emplace_back();
            for (; parameters[i] != '"'; ++i) word += parameters[i] == '\\' ? parameters[++i] : parameters[i];
        }
        // The pointers are taken once all words are there: a growing vector moves its strings, and
        // short ones take their characters along.
        std::vector<char*> arguments;
        for (std::string& word : words) arguments.push_back(word.data());
        arguments.push_back(nullptr);
        pid_t child = 0;
        int status = 0;
        if (posix_spawn(&child, command.c_str(), nullptr, nullptr, arguments.data(), environ) != 0 ||
            waitpid(child, &status, 0) != child)
            return rc::systemError;
        // The program has ended by now, so its exit code serves as the process number, and
        // GetProcessExitCode() just hands it back.
        process = WEXITSTATUS(status);
        return {};
    }
    Rc GetProcessExitCode(std::int64_t process, std::int32_t& exitCode) override {
        exitCode = static_cast<std::int32_t>(process);
        return {};
    }
    Rc CopyFileTo(std::u16string_view from, const std::string& to) override {
        beforeStep();
        return copy(typedPathOf(from), to);
    }
    Rc CopyFileFrom(const std::string& from, std::u16string_view to) override {
        beforeStep();
        return copy(from, typedPathOf(to));
    }

    // AgentWay's own code calls none of these, and each refuses rather than seem to have worked.
    Rc TerminateProcess(const std::string&) override { return rc::notFound; }
    Rc TerminateProcess(std::int64_t) override { return rc::notFound; }
    Rc RCopyFilesFromDir(const std::string&, std::u16string_view) override { return rc::notFound; }
    Rc ReadEnvironmentVariable(const std::string&, std::string&) override { return rc::notFound; }
    Rc CheckSession() override { return rc::notFound; }
    Rc DirectoryExists(const std::string&, bool&) override { return rc::notFound; }
    Rc ListDirectory(const std::string&, std::vector<std::string>&) override { return rc::notFound; }
    Rc ListDirectoryEx(const std::string&, std::vector<std::string>&) override { return rc::notFound; }

private:
    static Rc copy(const std::string& from, const std::string& to) {
        std::error_code error;
        fs::copy_file(from, to, fs::copy_options::overwrite_existing, error);
        return error ? rc::writeFailed : rc::success;
    }
};

class RootsFilesGoBack : public testing::Test {
protected:
    static constexpr uid_t anna = 12345;

    void SetUp() override {
        if (geteuid() != 0) GTEST_SKIP() << "Only root can make folders of others.";
        for (const char* const name :
             {"backup/letters/may", "backup/letters/june", "backup/letters/old/april"})
            machine_.write(name, "from the backup");
        machine_.write("home/letters/old/march", "hers");
        machine_.write("system/may", "root's");
        machine_.write("system/parcel", "root's");
        fs::permissions(machine_.folder(), fs::perms(0755));
        for (const char* const name : {"home", "home/letters", "home/letters/old", "home/letters/old/march"})
            ASSERT_EQ(chown(machine_.linuxPath(name).c_str(), anna, anna), 0);
    }

    // As soon as she can.
    void meanwhile(const std::function<void(const fs::path& home)>& act) {
        guest_.beforeStep = [this, act] {
            const FilesOfUser her(anna, anna);
            act(machine_.linuxPath("home"));
        };
    }
    void insteadOfOurs(const std::function<void(const fs::path& home, const std::string& name)>& put) {
        meanwhile([put](const fs::path& home) {
            for (const fs::directory_entry& entry : fs::directory_iterator(home)) {
                const std::string name = entry.path().filename();
                // Before the first step there is none, for that step makes it. Later ours is moved
                // to away, which takes only the right to write in home. Once away exists, nothing
                // more happens.
                if (!name.starts_with(".zar-") || fs::exists(home / "away")) continue;
                fs::rename(entry.path(), home / "away");
                return put(home, name);
            }
        });
    }
    Rc bring() {
        // It goes at the end of this method, and its destructor calls end(), so the cleaning up is
        // over before a test looks.
        AgentWay way(guest_);
        return bringFilesBack(way,
                              {.source = machine_.linuxPath("backup/letters"),
                               .destination = machine_.linuxPath("home/letters")},
                              {}, result_);
    }
    bool isSystemTouched() const {
        // A file added counts as well as one changed. The backup has a may too, so unpacking
        // through a link would overwrite this one.
        const auto count = std::distance(fs::directory_iterator(machine_.linuxPath("system")), {});
        return count != 2 || machine_.read("system/may") != "root's" ||
               machine_.read("system/parcel") != "root's";
    }

    TestMachine machine_;
    NearGuest guest_;
    FilesBackResult result_;
};

TEST_F(RootsFilesGoBack, joinFoldersOfOthers) {
    // june is taken, so the backup's goes beside it; april joins march in the folder old that both
    // sides have.
    machine_.write("home/letters/june", "hers");
    ASSERT_TRUE(bring().ok());
    EXPECT_TRUE(result_.isWhole());
    EXPECT_EQ(result_.beside.size(), 1U);
    EXPECT_EQ(machine_.read("home/letters/june"), "hers");
    EXPECT_EQ(machine_.read("home/letters/old/april"), "from the backup");
    EXPECT_EQ(machine_.read("home/letters/old/march"), "hers");
    EXPECT_EQ(std::distance(fs::directory_iterator(machine_.linuxPath("home")), {}), 1);
}

TEST_F(RootsFilesGoBack, takeNoMoreRoomThanTheirData) {
    constexpr std::size_t megabyte = 1 << 20;
    std::string content(40 * megabyte, '\0');  // not every file system tells of holes
    content.replace(30 * megabyte, 4, "four");
    // 40 MiB is more than the 8 MiB of a parcel, so the file goes in pieces. Each is appended
    // after a truncate to its start, and a last truncate sets the full length, which leaves holes
    // where nothing was sent.
    machine_.write("backup/letters/zeros", content);
    ASSERT_TRUE(bring().ok());
    EXPECT_TRUE(machine_.read("home/letters/zeros") == content);
    struct stat there {};
    ASSERT_EQ(stat(machine_.linuxPath("home/letters/zeros").c_str(), &there), 0);
    // st_blocks counts units of 512 bytes, so the file has to take fewer than 2048 of them.
    EXPECT_LT(there.st_blocks * 512, static_cast<off_t>(megabyte));
}

TEST_F(RootsFilesGoBack, doNotWaitInAFolderThatSomebodyPutThere) {
    // The path is the same, but the folder has another inode than the one noted by begin(), so the
    // next script stops on entering. Otherwise new would lead the backup's may into system.
    insteadOfOurs([&](const fs::path& home, const std::string& name) {
        fs::create_directory(home / name);
        for (const char* const inside : {"new", "aside"})
            fs::create_directory_symlink(machine_.linuxPath("system"), home / name / inside);
        fs::create_symlink(machine_.linuxPath("system/parcel"), home / name / "parcel");
    });
    EXPECT_TRUE(bring().failed());
    EXPECT_FALSE(isSystemTouched());
}

// Where root lets others write, all that they name may be root's.
TEST_F(RootsFilesGoBack, doNotWaitWhereSomebodysLinksLead) {
    // The folder is root's, but her group may write in it, so its owner alone proves nothing.
    ASSERT_EQ(chown(machine_.linuxPath("home").c_str(), 0, anna), 0);
    fs::permissions(machine_.linuxPath("home"), fs::perms(0775));
    insteadOfOurs([&](const fs::path& home, const std::string& name) {
        // The link leads back into home, where own and new stand as they would in our folder, and
        // what own leads to is root's. Device and inode still differ from those noted.
        fs::create_directory_symlink(".", home / name);
        fs::create_symlink(machine_.linuxPath("system/may"), home / ("own" + name));
        fs::create_directory_symlink(machine_.linuxPath("system"), home / "new");
    });
    EXPECT_TRUE(bring().failed());
    EXPECT_FALSE(isSystemTouched());
}

// What was taken there comes beside it, a step later than the others.
TEST_F(RootsFilesGoBack, goThroughNoLinkThatSomebodyPutThere) {
    // Its counterpart from the backup goes aside first and is brought in by settleAs(), after the
    // swap.
    machine_.write("home/letters/june", "hers");
    meanwhile([&](const fs::path& home) {
        // april in its place shows that settle() has put the files there; only then, and once, she
        // swaps letters for a link.
        if (!fs::exists(home / "letters/old/april") || fs::exists(home / "before")) return;
        fs::rename(home / "letters", home / "before");
        fs::create_directory_symlink(machine_.linuxPath("system"), home / "letters");
    });
    ASSERT_TRUE(bring().ok());
    EXPECT_TRUE(machine_.exists("home/before"));
    // On the way to june, letters now leads into system, whose parent isn't home, so the step is
    // refused. The file is told as failed, though the call itself succeeds.
    EXPECT_EQ(result_.failed.size(), 1U);
    EXPECT_FALSE(isSystemTouched());
}

// SQLite would play a log into whatever database it lies beside.
TEST_F(RootsFilesGoBack, keepDatabasesAndTheirLogsTogether) {
    // The length is given because the text holds a NUL; 16 bytes and 496 spaces make 512.
    const std::string database = std::string("SQLite format 3\0", 16) + std::string(496, ' ');
    const std::string log = "\x37\x7f\x06\x82, the backup's";
    for (const char* const name : {"old.db", "free.db", "lost.db"})
        machine_.write(std::string("backup/letters/") + name, database);
    for (const char* const name : {"old.db-wal", "free.db-wal"})
        machine_.write(std::string("backup/letters/") + name, log);
    // old.db is taken itself; lost.db is free, but a log of hers lies where its own would. So both
    // go beside, and only free.db keeps its name.
    machine_.write("home/letters/old.db", "hers");
    machine_.write("home/letters/lost.db-wal", "hers");
    ASSERT_TRUE(bring().ok());
    EXPECT_EQ(machine_.read("home/letters/free.db-wal"), log);
    EXPECT_EQ(machine_.read("home/letters/old.db"), "hers");
    EXPECT_FALSE(machine_.exists("home/letters/old.db-wal"));
    EXPECT_FALSE(machine_.exists("home/letters/lost.db"));
    ASSERT_EQ(result_.beside.size(), 2U);
    for (const auto& [taken, name] : result_.beside) {
        EXPECT_EQ(machine_.read("home/letters/" + name), database) << taken;
        // Of these two only old.db has a log in the backup, and it follows the database to the new
        // name.
        EXPECT_EQ(machine_.exists("home/letters/" + name + "-wal"), taken.ends_with("old.db")) << taken;
    }

    FilesBackResult alone;
    AgentWay way(guest_);
    ASSERT_TRUE(bringFilesBack(way,
                               {.source = machine_.linuxPath("backup/letters/free.db"),
                                .destination = machine_.linuxPath("home/letters/old/")},
                               {}, alone)
                    .ok());
    EXPECT_EQ(machine_.read("home/letters/old/free.db-wal"), log);
    EXPECT_EQ(alone.logs.size(), 1U);
}

TEST_F(RootsFilesGoBack, areKindsOfRestore) {
    Conversation line;
    std::string told;
    // Only finds and failures are written down, so an empty told means that neither came.
    const restNotifyFunc notify = [&](RestoreNews news, restNotifyInfo& info, std::uint32_t value,
                                      std::uint64_t, double, std::uint32_t) {
        if (news == RestoreNews::searchFound) told += toUtf8(info.source.ll) + "\n";
        if (news == RestoreNews::failed) told += "failed " + std::to_string(value) + "\n";
        return Rc();
    };
    restoreObj restObj({std::shared_ptr<SessionObject>(), &line.session()}, RestoreMode::restore, notify);
    BackupKinds backups;
    RestoreKinds restores;
    MachineFiles files;
    files.join(backups, restores);
    const auto run = [&](RestoreFunc func, MachineFilesWish wish) {
        restoreSpec spec;
        spec.func = func;
        spec.extras.get<MachineFilesWish>() = std::move(wish);
        restoreSpec* const unit[] = {&spec};
        return restores.kinds.at(func)->process(restObj, unit);
    };
    const MachineFilesWish letters{.machine = u"web",
                                   .files = {.source = machine_.linuxPath("backup/letters"),
                                             .destination = machine_.linuxPath("home/letters")},
                                   .way = nullptr,
                                   .pattern = "*r*"};
    // Of may, june and april only april has an r. The source itself ends in letters, so a match
    // against whole paths would find all three.
    EXPECT_EQ(run(RestoreFunc::vmFileSearch, letters), Rc());
    EXPECT_EQ(told, letters.files.source + "/old/april\n");
    // way is null here: searching does without one, copying is refused.
    EXPECT_EQ(run(RestoreFunc::vmFileCopy, letters), rc::invalidParameter);
    told.clear();
    MachineFilesWish copied = letters;
    copied.way = std::make_shared<AgentWay>(guest_);
    EXPECT_EQ(run(RestoreFunc::vmFileCopy, copied), Rc());
    EXPECT_EQ(told, "");
    EXPECT_EQ(machine_.read("home/letters/old/april"), "from the backup");
}

}  // namespace
}  // namespace zar
