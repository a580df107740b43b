#include "storage/catalogue/sqlite.h"

#include <gtest/gtest.h>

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
        EXPECT_TRUE(sql.run("INSERT OR ROLLBACK INTO t VALUES(?)", 1).failed());
        EXPECT_TRUE(sql.run("INSERT INTO t VALUES(?)", 2).failed())
            << "it would be alone, and wait for itself";
        EXPECT_TRUE(transaction.commit().failed());
    }
    SqlTransaction transaction(sql);
    EXPECT_EQ(sql.run("INSERT INTO t VALUES(?)", 3), Rc());
    EXPECT_EQ(transaction.commit(), Rc());
    Rc rc;
    EXPECT_EQ(sql.value(rc, "SELECT sum(a) FROM t"), 3);
}

}  // namespace
}  // namespace zar
