/*
 * Checks two promises of the database wrapper on real files: that a transaction which SQLite has
 * rolled back by itself takes no further statement, and that a log file lying there beforehand
 * isn't handed to the owner of the database.
 */
#include "storage/catalogue/sqlite.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/files/descriptor.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

// As after a failed write, which a test can't have here.
TEST(SqlTransaction, hearsNothingMoreOnceSqliteHasTakenItBack) {
    const TestMachine machine;
    machine.write("t.db", "");
    WriteTurns turns;
    const std::atomic<bool> stop{false};
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\t.db"), Rc());
    sql.queueAt(turns, stop);
    ASSERT_EQ(sql.execute("CREATE TABLE t(a UNIQUE)"), Rc());
    {
        SqlTransaction transaction(sql);
        ASSERT_EQ(sql.run("INSERT INTO t VALUES(?)", 1), Rc());
        // The second 1 breaks UNIQUE, and OR ROLLBACK ends the whole transaction, not just this
        // statement. SQLite is back in autocommit while isChanging_ still holds, which is what
        // isTakenBack looks for.
        EXPECT_TRUE(sql.run("INSERT OR ROLLBACK INTO t VALUES(?)", 1).failed());
        EXPECT_TRUE(sql.run("INSERT INTO t VALUES(?)", 2).failed())
            << "it would be alone, and wait for itself";
        EXPECT_TRUE(transaction.commit().failed());
    }
    // The block above has to end first: the destructor there gives back the turn and clears
    // isChanging_.
    SqlTransaction transaction(sql);
    EXPECT_EQ(sql.run("INSERT INTO t VALUES(?)", 3), Rc());
    EXPECT_EQ(transaction.commit(), Rc());
    Rc rc;
    // Only the 3 is left. Had the 1 or the 2 stayed, the sum would be at least 4.
    EXPECT_EQ(sql.value(rc, "SELECT sum(a) FROM t"), 3);
}

// Who has a catalogue can move what is closed to him there, where he may change names.
TEST(SqlDatabase, givesItsOwnerNoFileThatHasTheNameOfALog) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can give anything away";
    const TestMachine machine;
    machine.write("t.db", "");
    const std::string file = machine.linuxPath("t.db"), log = file + "-wal";
    const auto use = [](const std::string& statement) {
        SqlDatabase sql;
        EXPECT_EQ(sql.open(u"C:\\t.db"), Rc());
        EXPECT_EQ(sql.execute(statement.c_str()), Rc()) << statement;
    };
    // WAL mode is kept in the database file, so the later use writes to a log without asking for
    // it.
    use("PRAGMA journal_mode = WAL; CREATE TABLE t(a)");
    constexpr uid_t anna = 1234;
    ASSERT_EQ(chown(file.c_str(), anna, anna), 0);
    machine.write("t.db-wal", "only root knows");
    // Opened before the database is used again: the descriptor stays with this very file, even if
    // its name is removed or goes to another one.
    const Descriptor secret(::open(log.c_str(), O_RDONLY | O_CLOEXEC));
    use("INSERT INTO t VALUES(1)");
    struct stat facts {};
    ASSERT_EQ(fstat(secret.number(), &facts), 0);
    EXPECT_EQ(facts.st_uid, 0U);
}

}  // namespace
}  // namespace zar
