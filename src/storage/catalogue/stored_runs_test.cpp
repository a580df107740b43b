#include "storage/catalogue/stored_runs.h"

#include <gtest/gtest.h>

#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(StoredRuns, aMomentMeansWhatWasThereBeforeTheRunThatWasOnItsWay) {
    const TestMachine machine;
    ASSERT_EQ(ObjectCatalogue::create(u"C:\\catalogue.db"), Rc());
    ObjectCatalogue catalogue;
    ASSERT_EQ(catalogue.open(u"C:\\catalogue.db"), Rc());
    constexpr Seconds hour = 3600, day = 24 * hour;
    const Seconds now = secondsNow(), start = now - 10 * day;
    StoredRuns anna(catalogue.sql(), 1, u"anna"), bert(catalogue.sql(), 1, u"bert"),
        all(catalogue.sql(), 1, u"*");
    const auto meant = [](StoredRuns& runs, Seconds date) {
        EXPECT_EQ(runs.findMoment(date), Rc());
        return date;
    };

    EXPECT_EQ(anna.begin(start), Rc());
    EXPECT_EQ(anna.begin(start + hour), Rc());  // with each change; the first one counts
    EXPECT_EQ(anna.end(start + 2 * hour), Rc());
    EXPECT_EQ(bert.begin(start - hour), Rc());
    EXPECT_EQ(bert.end(start + hour), Rc());
    EXPECT_EQ(meant(anna, start + hour), start - 1);
    EXPECT_EQ(meant(anna, start + 2 * hour), start + 2 * hour);
    EXPECT_EQ(meant(bert, start + hour), start + hour);
    EXPECT_EQ(meant(all, start + hour), start - hour - 1) << "another one was on its way when that began";

    // Cut off, and gone on with.
    EXPECT_EQ(anna.begin(now - 2 * day), Rc());
    Seconds began = 0;
    EXPECT_EQ(anna.findOpen(began), Rc());
    EXPECT_EQ(began, now - 2 * day);
    EXPECT_EQ(meant(anna, now - day), now - 2 * day - 1);
    EXPECT_EQ(anna.end(now), Rc());
    EXPECT_EQ(anna.findOpen(began), Rc());
    EXPECT_EQ(began, 0);
    EXPECT_EQ(meant(anna, now - day), now - 2 * day - 1);

    // The clock was years behind when it began.
    EXPECT_EQ(anna.begin(now - 2000 * day), Rc());
    EXPECT_EQ(anna.end(now), Rc());
    EXPECT_EQ(meant(anna, now - 5 * day), now - 5 * day);
}

}  // namespace
}  // namespace zar
