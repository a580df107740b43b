/*
 * Checks RunHistory without a server: each test adds runs by hand and asks what a day means, which
 * run is still open or which image is needed. The runs of one test share a history, so adding one
 * can change the answer for any folder that it meets. Dates are small numbers turned into days by
 * day(), which keeps the order of events easy to read.
 */
#include "verbs/run_history.h"

#include <gtest/gtest.h>

#include "base/text/dates.h"

namespace zar {
namespace {

// Months have 28 days here, so each number gives a valid date and a greater number a later one: 27
// is January 28, 28 is February 1, 60 is March 5.
dsDate day(unsigned number) {
    return dsDate(2026, static_cast<std::uint8_t>(1 + number / 28),
                  static_cast<std::uint8_t>(1 + number % 28));
}

TEST(RunHistory, aDayMeansWhatWasThereBeforeTheBackupOfThatFolderThatWasOnItsWay) {
    RunHistory runs;
    runs.add({runName(u"\\docs"), day(1), day(2)});
    runs.add({runName(u"\\docs"), day(10), day(11)});
    runs.add({runName(u"\\videos\\"), day(3), day(9)});  // the first one
    runs.add({runName(u"\\photos"), day(1), day(2)});
    // On its way when the run of "\\photos" below begins, so day 20 goes back in two steps, to 13
    // and then to 12.
    runs.add({runName(u"\\photos\\2026"), day(12), day(14)});
    runs.add({runName(u"\\photos"), day(13), dsDate()});  // cut off, after the other had begun
    runs.add({runName(u"\\old"), day(1), day(2)});
    // From day 3 to day 60 are more than the 30 days for which an open run counts, so day 60
    // stays.
    runs.add({runName(u"\\old"), day(3), dsDate()});  // nobody has gone on with it
    // An archive of the same folder, open since day 3: it must not move day 5 of "\\docs".
    runs.add({archiveName(u"tax", u"\\docs"), day(3), dsDate()});
    runs.add({runName(u"\\home"), day(1), day(2)});
    runs.add({runName(u"\\home"), day(7), dsDate()});  // cut off, while a part of it is backed up daily
    runs.add({runName(u"\\home\\anna"), day(8), day(9)});
    runs.add({runName(u"\\home\\otto"), day(8), day(9)});
    runs.add({runName(u"\\home\\anna\\mail"), day(10), dsDate()});
    runs.add({runName(u"\\home\\anna"), day(15), dsDate()});
    // The bounds are tried on purpose: day 9 is the end of the videos, day 13 the moment before
    // "\\photos" began.
    struct {
        const char16_t* folder;
        dsDate asked, meant;
        bool isPart;
    } const cases[] = {
        {u"\\docs", day(2), day(2), false},
        {u"\\docs", day(5), day(5), false},  // while videos are on their way
        {u"\\docs\\letter", day(11), day(11), false},
        {u"\\documents", day(5), day(5), false},
        {u"\\videos", day(5), day(5), true},
        {u"\\videos\\a", day(9), day(9), false},
        {u"\\photos\\2026", day(13), day(12), false},
        {u"\\photos\\2025", day(14), day(13), false},
        {u"\\photos", day(20), day(12), false},  // before the other, too
        {u"\\home\\anna", day(8), day(7), false},
        {u"\\home\\anna", day(10), day(9), false},
        {u"\\home\\anna\\letters", day(14), day(9), false},
        {u"\\home\\anna\\mail", day(16), day(9), false},
        {u"\\home", day(16), day(7), false},
        {u"\\old", day(60), day(60), false},
        {u"\\old", dsDate(), dsDate(), false},
        {u"\\", day(5), day(5), true},
    };
    for (const auto& c : cases) {
        const RunHistory::Day found = runs.dayOf(c.folder, c.asked);
        EXPECT_EQ(found.moment, c.meant) << testing::PrintToString(std::u16string(c.folder));
        EXPECT_EQ(found.isPart, c.isPart) << testing::PrintToString(std::u16string(c.folder));
    }
    EXPECT_EQ(runs.openOne(u"\\docs"), nullptr);
    // The open run of "\\photos" covers what lies below it, and no whole backup came later.
    ASSERT_NE(runs.openOne(u"\\photos\\a"), nullptr);
    EXPECT_EQ(runs.openOne(u"\\photos\\a")->before, day(13));
    // "\\home" was cut off, but otto was backed up completely after that had begun.
    EXPECT_EQ(runs.openOne(u"\\home\\otto"), nullptr);
}

TEST(RunHistory, aListNamesNoFolderThatWouldBeAPart) {
    RunHistory runs;
    // A run without a name meets "\\docs" and is open, yet dayOf can't call it a first backup.
    runs.add({"", day(1), dsDate()});
    EXPECT_FALSE(runs.dayOf(u"\\docs", day(3)).isPart);
    EXPECT_NE(runs.openOne(u"\\docs"), nullptr);
}

TEST(RunHistory, whatCameAfterAnImageIsNoWholeFolder) {
    RunHistory runs;
    runs.add({runAfterImage(u"\\srv"), day(6), day(7)});
    EXPECT_TRUE(runs.needsImage(u"\\srv\\books", {}));
    // The whole file space contains "\\srv" and so needs the image as well.
    EXPECT_TRUE(runs.needsImage(u"\\", {}));
    // The run had not ended on day 4, so it does not count for that day.
    EXPECT_FALSE(runs.needsImage(u"\\srv", day(4)));
    EXPECT_FALSE(runs.needsImage(u"\\home", {}));
    EXPECT_EQ(runs.openAfterImage(u"\\srv", day(5), {}), nullptr);

    // Lies below "\\srv", began after the image of day 5 and has not ended.
    runs.add({runName(u"\\srv\\books"), day(8), dsDate()});  // cut off
    ASSERT_NE(runs.openAfterImage(u"\\srv", day(5), {}), nullptr);
    EXPECT_EQ(runs.openAfterImage(u"\\srv", day(5), day(7)), nullptr);
    // One step after the noted moment is within the allowance for a slow answer, so the run counts
    // as begun after what was asked.
    const dsDate began = dateFromTime(dateToTime(day(8)) + 1);
    EXPECT_EQ(runs.openAfterImage(u"\\srv", day(5), began), nullptr) << "nothing of it was there yet";
    EXPECT_EQ(runs.openAfterImage(u"\\srv", day(9), {}), nullptr) << "a newer image has all of that";
    // The same kind of run, begun later and ended, takes the place of the one cut off on day 8.
    runs.add({runAfterImage(u"\\srv"), day(10), day(11)});
    EXPECT_EQ(runs.openAfterImage(u"\\srv", day(5), {}), nullptr);

    // A whole backup of the books frees only them from the image; the rest of "\\srv" still needs
    // it.
    runs.add({runName(u"\\srv\\books"), day(12), day(13)});
    EXPECT_FALSE(runs.needsImage(u"\\srv\\books", {}));
    EXPECT_TRUE(runs.needsImage(u"\\srv", {}));
}

TEST(RunHistory, anArchiveIsCompleteWhenItHasEnded) {
    RunHistory runs;
    runs.add({archiveName(u"tax", u"\\docs"), day(1), dsDate()});
    // Has ended, so neither "m*" nor its folder may find it.
    runs.add({archiveName(u"may", u"\\mail"), day(1), day(2)});
    const std::vector<std::u16string> tax = {u"tax"}, none;
    EXPECT_EQ(runs.openArchives(u"tax", {}), tax);
    EXPECT_EQ(runs.openArchives(u"t*", {}), tax);
    // A folder below that of the archive is enough: files of it may be missing there.
    EXPECT_EQ(runs.openArchives({}, u"\\docs\\2026"), tax);
    EXPECT_EQ(runs.openArchives(u"tax", u"\\mail"), none);
    EXPECT_EQ(runs.openArchives(u"m*", {}), none);
    EXPECT_FALSE(runs.dayOf(u"\\docs", day(3)).isPart) << "it is no backup";
}

}  // namespace
}  // namespace zar
