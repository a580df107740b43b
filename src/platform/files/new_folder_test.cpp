/*
 * Checks that makeFolder hands back the folder it made, with the wanted protection, and not
 * another that has its name by then. Folders are compared by inode number, since names prove
 * nothing here. The second case lets a thread exchange names while the main one makes folders, and
 * repeats that to hit the short moments between making and opening.
 */
#include "platform/files/new_folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <string>
#include <thread>

#include "platform/errors.h"
#include "platform/security/changed_security.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

class NewFolder : public testing::Test {
protected:
    Descriptor open(const std::string& name) const {
        return Descriptor(openat(top_.number(), name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    }
    static ino_t numberOf(const Descriptor& folder) {
        struct stat facts {};
        return fstat(folder.number(), &facts) == 0 ? facts.st_ino : 0;
    }

    const TestMachine machine_;
    // Declared after machine_, whose folder it opens, because members are initialised in this
    // order. O_PATH is enough for the calls that take a folder's number.
    const Descriptor top_{::open(machine_.folder().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)};
};

TEST_F(NewFolder, isOpenAndHasItsProtection) {
    DWORD error = 0;
    const Descriptor plain = makeFolder(top_.number(), "plain", 0750),
                     closed = makeFolder(top_.number(), "closed", unfinishedFolderSecurity(), error);
    EXPECT_EQ(error, 0u);
    EXPECT_EQ(numberOf(plain), numberOf(open("plain")));
    struct stat facts {};
    ASSERT_EQ(fstat(closed.number(), &facts), 0);
    // The whole mode is compared: a protected folder has the owner's rights and the sticky bit,
    // and nothing for group or others.
    EXPECT_EQ(facts.st_mode, mode_t{S_IFDIR | S_ISVTX | S_IRWXU});
    // A folder that is already there is refused, not opened as if it were new.
    EXPECT_FALSE(makeFolder(top_.number(), "plain", 0750).open());
    EXPECT_EQ(errno, EEXIST);
}

// Somebody exchanges names all the time: with a closed folder that stays, and with what another restore has
// made a moment before.
TEST_F(NewFolder, isNeverAnotherOneThatGetsItsName) {
    const Descriptor theirs = makeFolder(top_.number(), "theirs", 0700);
    // The letter keeps theirs from being removed: the clearing at the end of each round takes
    // empty folders only, whatever name this one has by then.
    ASSERT_EQ(mkdirat(theirs.number(), "letter", 0700), 0);
    std::atomic<bool> isOver{false};
    std::thread exchanging([&] {
        while (!isOver)
            for (const char* const name : {"theirs", "other"})
                renameat2(top_.number(), name, top_.number(), "new", RENAME_EXCHANGE);
    });
    for (int i = 0; i < 2000; ++i) {
        // Who has made it has let go of it. Held like this, it keeps its number.
        const Descriptor other(
            ::open(makeFolder(top_.number(), "other", 0700).path().c_str(), O_PATH | O_CLOEXEC));
        const Descriptor made = makeFolder(top_.number(), "new", 0700);
        if (made.open()) {  // else the name was taken
            EXPECT_NE(numberOf(made), numberOf(other));
            EXPECT_NE(numberOf(made), numberOf(theirs));
        }
        // Which of the names exist depends on the exchanges, so failures are ignored.
        for (const char* const name : {"new", "other", "theirs"}) unlinkat(top_.number(), name, AT_REMOVEDIR);
    }
    // The thread ends only by this, so it has to come before the join.
    isOver = true;
    exchanging.join();
    // Looked up through the open folder, because its name may be any of the three.
    EXPECT_EQ(faccessat(theirs.number(), "letter", F_OK, 0), 0);
}

}  // namespace
}  // namespace zar
