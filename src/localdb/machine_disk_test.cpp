// Databases on a real disk, with real processes that are killed.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <random>
#include <thread>

#include "base/text/format.h"
#include "localdb/cache_object.h"
#include "localdb/codes.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

constexpr std::uint16_t dataSize = 300;
const std::u16string_view name = u"C:\\db";

std::vector<std::uint8_t> recordOf(std::uint32_t value) {
    std::vector<std::uint8_t> record(dataSize, static_cast<std::uint8_t>(value));
    std::memcpy(record.data(), &value, sizeof value);
    return record;
}
std::u16string keyOf(std::uint32_t value) {
    return formatText(u"C:\\home\\%08x", value * 2654435761u);
}

// A process that inserts the keys from "first" on and tells each one that was
// acknowledged, until it is killed.
class Writer {
public:
    Writer(std::uint8_t id, std::uint32_t first, std::size_t cacheSize) {
        if (pipe(pipe_) != 0) ADD_FAILURE();
        process_ = fork();
        if (process_ != 0) {
            close(pipe_[1]);
            return;
        }
        cacheObject db(dataSize, 100, id);
        db.dbSetCacheSize(cacheSize);
        std::uint32_t key = first;
        if (db.dbOpen(name).ok())
            for (tell(key); db.dbUpdEntry(keyOf(key), recordOf(key)).ok();) tell(++key);
        _exit(1);
    }

    // Kills it once the database is open and this many keys but one are acknowledged, a little
    // later to meet it at its work. Answers the first key that was not acknowledged; 0 when the
    // database was not even open.
    std::uint32_t kill(std::uint32_t steps, std::chrono::microseconds later) {
        std::uint32_t key = 0;
        while (steps-- > 0) EXPECT_EQ(read(pipe_[0], &key, sizeof key), static_cast<ssize_t>(sizeof key));
        std::this_thread::sleep_for(later);
        ::kill(process_, SIGKILL);
        int status = 0;
        waitpid(process_, &status, 0);
        EXPECT_TRUE(WIFSIGNALED(status));
        while (read(pipe_[0], &key, sizeof key) == sizeof key) {
        }
        close(pipe_[0]);
        return key;
    }

private:
    void tell(std::uint32_t key) const {
        if (write(pipe_[1], &key, sizeof key) != sizeof key) _exit(2);
    }

    int pipe_[2];
    pid_t process_;
};

TEST(MachineDisk, aRepositoryOutlivesItsKilledProcesses) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "a forked process has no threads of the sanitizer";
#endif
    TestMachine machine;
    std::mt19937 random(5);
    std::uint32_t known = 1;
    for (int round = 0; round < 120; ++round) {
        const std::uint32_t steps = round % 8 == 0 ? 0 : random() % 40;  // 0: as it opens
        const std::chrono::microseconds later(random() % 3000);
        const std::uint32_t told = Writer(dbid::objects, known, 300'000).kill(steps, later);
        known = std::max(known, told);
        cacheObject db(dataSize, 100, dbid::objects);
        ASSERT_TRUE(db.dbOpen(name).ok()) << round;
        std::vector<std::uint8_t> record(dataSize);
        for (std::uint32_t key = round % 20 == 0 ? 1 : std::max(1u, known - std::min(known, 500u));
             key < known; ++key) {
            ASSERT_TRUE(db.dbQueryEntry(keyOf(key), record).ok())
                << round << " lost " << key << " of " << known;
            ASSERT_EQ(record, recordOf(key));
        }
        // Half of the next processes find a file that was closed.
        if (round % 2 == 0) {
            ASSERT_TRUE(db.dbClose().ok());
        }
    }
    EXPECT_GT(known, 1000u);
}

TEST(MachineDisk, aCacheOfAKilledProcessIsRefused) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "a forked process has no threads of the sanitizer";
#endif
    TestMachine machine;
    for (int round = 0; round < 20; ++round) {
        cacheObject db(dataSize, 100, dbid::inventoryCache);
        const bool opened =
            Writer(dbid::inventoryCache, 1, 100'000)
                .kill(static_cast<std::uint32_t>(round % 4), std::chrono::microseconds(round * 100)) != 0;
        const Rc rc = db.dbOpen(name);
        EXPECT_TRUE(rc == rc::dbNotClosed || (!opened && rc.ok())) << rc.number();
        EXPECT_TRUE(db.dbRestart(false).ok());
        EXPECT_TRUE(db.dbDelete().ok());
    }
}

TEST(MachineDisk, theLockHoldsBetweenProcessesAndObjects) {
    TestMachine machine;
    cacheObject first(dataSize, 100, dbid::snapshotLog), second(dataSize, 100, dbid::snapshotLog);
    const DbOpenMode locked{.lock = true, .lockRetries = 2, .lockRetryDelay = std::chrono::milliseconds(1)};
    ASSERT_TRUE(first.dbOpen(name, locked).ok());
    EXPECT_EQ(second.dbOpen(name, locked), rc::dbLocked);
    const pid_t process = fork();
    if (process == 0) {
        cacheObject other(dataSize, 100, dbid::snapshotLog);
        _exit(other.dbOpen(name, locked) == rc::dbLocked ? 0 : 1);
    }
    int status = 1;
    waitpid(process, &status, 0);
    EXPECT_EQ(status, 0);
    // Asking for the lock did not take it away from its holder.
    EXPECT_EQ(second.dbOpen(name, locked), rc::dbLocked);
    ASSERT_TRUE(first.dbClose().ok());
    EXPECT_TRUE(second.dbOpen(name, locked).ok());
    EXPECT_TRUE(second.dbReclaimSpace().ok());
    EXPECT_EQ(first.dbOpen(name, locked), rc::dbLocked);
    EXPECT_EQ(second.dbGetSize(), 4208u);
}

}  // namespace
}  // namespace zar
