/*
 * Checks, as root, who owns what after root has worked in a folder that belongs to user 1234. The
 * fixture makes that folder in a temporary place, gives it away and hides any SUDO_UID of the real
 * run. Tests in which she is the caller set the variable themselves before they make a
 * LeftToOwner. Those objects stand in inner braces, because files change hands only in their
 * destructor, and the owners are looked at afterwards.
 */
#include "platform/files/home.h"

#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

#include <cstdlib>
#include <optional>

#include "platform/errors.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

constexpr uid_t anna = 1234;

// Root works in a folder of anna's. SUDO_UID says that she has called him.
class FolderOfAnna : public testing::Test {
protected:
    void SetUp() override {
        if (geteuid() != 0) GTEST_SKIP() << "only root can give anything away";
        if (const char* const caller = std::getenv("SUDO_UID")) caller_ = caller;
        // Run under "sudo" the variable is there already, and would turn the tests without a
        // caller into tests with one. TearDown puts the saved value back.
        unsetenv("SUDO_UID");
        std::filesystem::create_directory(folder_);
        give(folder_);
    }
    void TearDown() override { caller_ ? setenv("SUDO_UID", caller_->c_str(), 1) : unsetenv("SUDO_UID"); }
    // Changes a link itself, not what it leads to. The test that puts a link in place of the
    // folder relies on this: else the call would give her the secret folder.
    static void give(const std::string& path) { ASSERT_EQ(lchown(path.c_str(), anna, anna), 0) << path; }
    uid_t ownerOf(const std::string& name) const {
        struct stat facts {};
        EXPECT_EQ(lstat(box_.linuxPath(name).c_str(), &facts), 0) << name;
        return facts.st_uid;
    }

    TestMachine box_;
    const std::string folder_ = box_.linuxPath("store");
    std::optional<std::string> caller_;
};

TEST_F(FolderOfAnna, getsWhatRootMadeThereForHer) {
    setenv("SUDO_UID", std::to_string(anna).c_str(), 1);
    box_.write("secret/file", "");
    // One file with two names: giving away "store/named" would give away "secret/file" too.
    ASSERT_EQ(link(box_.linuxPath("secret/file").c_str(), (folder_ + "/named").c_str()), 0);
    box_.write("store/before", "");
    timespec before{}, now{};
    clock_gettime(CLOCK_REALTIME, &before);  // a file may have this one, ahead of the other clock
    // Waits until the coarse clock has passed the fine one. With 5.003 s read from the fine clock
    // and 5.000 s from the coarse one, it goes on until the latter shows, say, 5.004 s. So
    // "store/before" has an earlier date than what is made after the loop.
    while (now.tv_sec < before.tv_sec || (now.tv_sec == before.tv_sec && now.tv_nsec <= before.tv_nsec))
        clock_gettime(CLOCK_REALTIME_COARSE, &now);
    {
        const LeftToOwner left(folder_);
        box_.write("store/sub/new", "");
    }
    EXPECT_EQ(ownerOf("store/sub"), anna);
    EXPECT_EQ(ownerOf("store/sub/new"), anna);
    EXPECT_EQ(ownerOf("secret/file"), 0u) << "it has another name in there";
    EXPECT_EQ(ownerOf("store/before"), 0u) << "she may have moved it there";
    EXPECT_EQ(strangerOwning(folder_), "");
}

TEST_F(FolderOfAnna, holdsBackupsThatAreHers) {
    for (const char* const name : {"store/catalogue.db", "store/key"}) {
        // Asked before each file is made: first with an empty folder, then with the catalogue
        // alone. Neither may be enough.
        EXPECT_FALSE(holdsBackups(folder_)) << name;
        box_.write(name, "");
        give(box_.linuxPath(name));
    }
    EXPECT_TRUE(holdsBackups(folder_));
    EXPECT_EQ(lchown(folder_.c_str(), 0, 0), 0);
    EXPECT_TRUE(holdsBackups(folder_)) << "nobody else can have made them";
    EXPECT_EQ(chmod(folder_.c_str(), 01777), 0);
    EXPECT_FALSE(holdsBackups(folder_)) << "everybody can";
    // Now her group may write there, but not everybody, so the files that are hers count again.
    EXPECT_EQ(lchown(folder_.c_str(), 0, anna), 0);
    EXPECT_EQ(chmod(folder_.c_str(), 0775), 0);
    EXPECT_TRUE(holdsBackups(folder_)) << "a folder of root's where she may keep them";
}

TEST_F(FolderOfAnna, getsTheFoldersThatAreMadeInIt) {
    setenv("SUDO_UID", std::to_string(anna).c_str(), 1);
    box_.write("secret/file", "");
    {
        // Neither folder is there yet. The first is then made and has to be given away with what
        // is in it; "linked" becomes a link out of the store, and nothing behind it may change
        // hands.
        const LeftToOwner left(folder_ + "/new/backups/"), linked(folder_ + "/linked/backups");
        box_.write("store/new/backups/data", "");
        std::filesystem::create_directory_symlink("../secret", folder_ + "/linked");
    }
    for (const char* const name : {"store/new", "store/new/backups", "store/new/backups/data"})
        EXPECT_EQ(ownerOf(name), anna) << name;
    EXPECT_EQ(ownerOf("secret"), 0u);
    EXPECT_EQ(ownerOf("secret/file"), 0u);
}

TEST_F(FolderOfAnna, becomesALinkMeanwhile) {
    setenv("SUDO_UID", std::to_string(anna).c_str(), 1);
    box_.write("secret/file", "");
    std::filesystem::create_directory(folder_ + "/sub");
    {
        const LeftToOwner left(folder_);
        std::filesystem::remove(folder_ + "/sub");
        std::filesystem::create_directory_symlink("../secret", folder_ + "/sub");
        // By now "sub" is a link, and here the folder's own name becomes one as well. Going by the
        // path again at the end would lead into "secret".
        std::filesystem::rename(folder_, folder_ + "-moved");
        std::filesystem::create_directory_symlink("secret", folder_);
        give(folder_);
    }
    EXPECT_EQ(ownerOf("secret"), 0u);
    EXPECT_EQ(ownerOf("secret/file"), 0u);
}

// Who was about to make the home himself would work by her options.
TEST_F(FolderOfAnna, isNobodyElsesHome) {
    constexpr uid_t bob = 4321;
    std::filesystem::create_directory(folder_ + "/machine");
    for (const std::string& folder : {folder_, folder_ + "/machine"})
        EXPECT_EQ(chmod(folder.c_str(), 0777), 0);
    // Others may pass through the outer folder but not list it, so bob can reach the home by its
    // path.
    EXPECT_EQ(chmod(box_.folder().c_str(), 0711), 0);
    for (const uid_t user : {bob, uid_t{0}}) {
        // The home belongs to the user who asks, but the folder around it is still hers, and that
        // alone must be enough for a refusal.
        EXPECT_EQ(lchown((folder_ + "/machine").c_str(), user, user), 0);
        ASSERT_EQ(seteuid(user), 0);
        const DWORD error = Machine(folder_ + "/machine").error();
        // Root's rights must be back before the next round, for bob could not give the folder
        // away.
        ASSERT_EQ(seteuid(0), 0);
        EXPECT_EQ(error, ERROR_INVALID_OWNER) << user;
    }
}

TEST_F(FolderOfAnna, getsNothingOfRootsOwn) {
    EXPECT_EQ(strangerOwning(folder_), "user 1234");
    // The folders "new" and "backups" are not there, so the nearest one that exists is named.
    EXPECT_EQ(exposedPlaceText(folder_ + "/new/backups"), folder_ + " belongs to user 1234");
    box_.write("store/planted", "");
    give(folder_ + "/planted");
    {
        // No SUDO_UID is set here, so the new file stays root's although the folder is hers.
        const LeftToOwner left(folder_);
        box_.write("store/more", "");
    }
    EXPECT_EQ(ownerOf("store/more"), 0u);
}

}  // namespace
}  // namespace zar
