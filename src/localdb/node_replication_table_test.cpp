#include "localdb/node_replication_table.h"

#include <gtest/gtest.h>

#include "base/current.h"
#include "localdb/cache_object.h"
#include "platform/test_machine.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

using NodeReplicationTable::DataType;

const std::u16string_view path = u"C:\\tables\\krvnrtable.DB";

struct Installation {
    Installation() { limit(0); }
    void limit(std::uint32_t megabytes) {
        clientOptions options;
        options.nrTablePath = u"C:\\tables";
        options.nrTableSize = megabytes;
        set.publish(options);
    }
    bool store(std::uint8_t day, std::u16string_view fileSpace = u"\\\\pc\\c$",
               DataType type = DataType::backup) {
        return NodeReplicationTable::setLastStoreDate(type, fileSpace, u"SERVER", u"NODE",
                                                      dsDate(2024, 5, day));
    }
    // 0 when there is no date.
    int day(std::u16string_view fileSpace = u"\\\\pc\\c$", DataType type = DataType::backup) {
        dsDate date(2000, 1, 1);
        const bool found = NodeReplicationTable::getLastStoreDate(type, u"SERVER", u"NODE", fileSpace, date);
        EXPECT_EQ(found, !date.isZero());
        return date.day;
    }

    TestMachine machine;
    OptionSet set;
    Present<OptionSet> present{set};
};

TEST(NodeReplicationTable, keepsTheLatestDate) {
    Installation here;
    EXPECT_EQ(here.day(), 0);
    EXPECT_TRUE(here.store(10) && here.store(12) && here.store(11) && here.store(3, u"other"));
    EXPECT_EQ(here.day(), 12);
    EXPECT_EQ(here.day(u"other"), 3);
    EXPECT_EQ(here.day(u"other", DataType::archive), 0);
    EXPECT_FALSE(here.store(1, u""));
    EXPECT_FALSE(here.store(1, std::u16string(570, u'x')));

    cacheObject::ControlRecord record;
    ASSERT_TRUE(cacheObject::dbReadCtrlRec(path, record).ok());
    EXPECT_EQ(record.state, DbState::closed);
    const std::vector<std::uint8_t> begin(record.userData.begin(), record.userData.begin() + 25);
    EXPECT_EQ(begin, (std::vector<std::uint8_t>{1, 0, 0, 0, 1, 0, 0, 0, 0, 0,  0, 0,  0,   // version, limit
                                                0, 0, 0, 0, 0, 0, 0, 2, 2, 63, 2, 168}));  // next, 575, 680

    EXPECT_TRUE(here.store(1, u"other", DataType::all));
    EXPECT_EQ(here.day(u"other"), 0);
    EXPECT_TRUE(NodeReplicationTable::dump(u"C:\\report"));
    EXPECT_NE(here.machine.read("report").find("   Key NodeName     : NODE\n"), std::string::npos);
}

TEST(NodeReplicationTable, beginsAnewWhenItIsDamagedOrTooLarge) {
    Installation here;
    EXPECT_TRUE(here.store(10));
    {
        // A process that ended without closing it.
        cacheObject db(680, 575, dbid::replicationTable);
        ASSERT_TRUE(db.dbOpen(path).ok());
        here.machine.write("left open", here.machine.read("tables/krvnrtable.DB"));
    }
    EXPECT_EQ(here.day(), 10);
    here.machine.write("tables/krvnrtable.DB", here.machine.read("left open"));
    EXPECT_EQ(here.day(), 0);
    EXPECT_TRUE(here.store(11));

    // Cut short, or something else: it would never keep a date again.
    const std::string content = here.machine.read("tables/krvnrtable.DB");
    for (const std::string& damaged : {content.substr(0, 20), std::string(content.size(), 'x')}) {
        here.machine.write("tables/krvnrtable.DB", damaged);
        EXPECT_EQ(here.day(), 0);
        EXPECT_TRUE(here.store(12));
        EXPECT_EQ(here.day(), 12);
    }
}

TEST(NodeReplicationTable, aSmallerLimitEmptiesIt) {
    Installation here;
    {
        // Grown beyond a megabyte.
        ASSERT_TRUE(here.store(10));
        cacheObject db(680, 575, dbid::replicationTable);
        ASSERT_TRUE(db.dbOpen(path).ok());
        std::vector<std::uint8_t> record(680);
        for (char16_t i = 1; i < 1500; ++i) ASSERT_TRUE(db.dbUpdEntry({&i, 1}, record).ok());
    }
    EXPECT_EQ(here.day(), 10);
    here.limit(1);
    EXPECT_EQ(here.day(), 0);
    EXPECT_TRUE(here.store(12));
    EXPECT_EQ(here.day(), 12);
}

}  // namespace
}  // namespace zar
