/*
 * Plays the runs of two users through one catalogue and checks which of them list gives for chosen
 * moments. `at` turns an answer into names, with a question mark behind those that have not ended.
 * Rows stay from step to step, so the later checks look for a single name or mark instead of the
 * whole text.
 */
#include "storage/catalogue/stored_runs.h"

#include <gtest/gtest.h>

#include "platform/test_machine.h"
#include "platform/text/text_bytes.h"

namespace zar {
namespace {

TEST(StoredRuns, areThoseByWhichAMomentIsUnderstood) {
    const TestMachine machine;
    ASSERT_EQ(ObjectCatalogue::create(u"C:\\catalogue.db"), Rc());
    ObjectCatalogue catalogue;
    ASSERT_EQ(catalogue.open(u"C:\\catalogue.db"), Rc());
    constexpr Seconds hour = 3600, day = 24 * hour;
    const Seconds now = secondsNow(), start = now - 10 * day;
    StoredRuns anna(catalogue.sql(), 1, u"anna"), bert(catalogue.sql(), 1, u"bert"),
        all(catalogue.sql(), 1, u"*");
    const auto at = [](StoredRuns& runs, Seconds moment) {
        std::vector<StoredRuns::Run> found;
        EXPECT_EQ(runs.list(moment, found), Rc());
        std::string text;
        for (const StoredRuns::Run& run : found)
            text += std::string(run.name.begin(), run.name.end()) + (run.ended != 0 ? " " : "? ");
        return text;
    };

    EXPECT_EQ(anna.begin(bytesOf("docs"), start), Rc());
    EXPECT_EQ(anna.begin(bytesOf("docs"), start + hour), Rc());  // with each change; the first one counts
    EXPECT_EQ(anna.end(bytesOf("docs"), start + 2 * hour), Rc());
    EXPECT_EQ(bert.begin(bytesOf("mail"), start - hour), Rc());
    EXPECT_EQ(bert.end(bytesOf("mail"), start + hour), Rc());
    // Only mail was underway then, and that is bert's.
    EXPECT_EQ(at(anna, start - 1), "");
    EXPECT_EQ(at(anna, start + hour), "docs ");
    // docs takes `first` back to start - 1, when mail was underway, and mail takes it to start -
    // hour - 1. Mail had also ended a second before the moment, so it comes again as the first of
    // its name.
    EXPECT_EQ(at(all, start + hour + 1), "docs mail mail ")
        << "on its way when the other began, and the first";

    // Cut off; another one of its name goes on with it, or one of the folder above.
    for (const auto& [days, next] : {std::pair(3, "docs\\a"), {2, "docs"}}) {
        EXPECT_EQ(anna.begin(bytesOf("docs\\a"), now - days * day), Rc());
        // Neither call may end it: docs\a doesn't begin with doc\, and docs\a\b lies below it, not
        // above.
        EXPECT_EQ(anna.end(bytesOf("doc"), now), Rc());
        EXPECT_EQ(anna.end(bytesOf("docs\\a\\b"), now), Rc());
        EXPECT_TRUE(at(anna, now).find("docs\\a?") != std::string::npos);
        EXPECT_EQ(anna.end(bytesOf(next), now), Rc());
        EXPECT_TRUE(at(anna, now).find('?') == std::string::npos);
    }

    // Of long ago: an archive is never complete by itself.
    EXPECT_EQ(anna.begin(bytesOf("tax"), now - 2000 * day), Rc());
    // The limit of 30 days holds for runs that have ended; one still open is listed at any age.
    EXPECT_TRUE(at(anna, now).find("tax?") != std::string::npos);
}

}  // namespace
}  // namespace zar
