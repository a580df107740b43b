/*
 * Checks the choice with hand-made candidates whose ids follow from their dates, so the expected
 * order can be read off the calendar. One test has several backups compete for the same folder and
 * lets an old one be given up, the other has components share a settings file. Both go through the
 * public functions and look at the wanted and the given up lists.
 */
#include "vss/restore_choice.h"

#include <gtest/gtest.h>

#include "platform/text/text.h"

namespace zar {
namespace {

VssCandidate backup(std::u16string path, int month, int day, std::u16string place, bool isThere = true) {
    VssCandidate one;
    one.backup.component.componentFullPath = path;
    // Without a backslash rfind() gives npos, and npos + 1 is 0, so the whole path is the name.
    one.backup.component.componentName = path.substr(path.rfind(u'\\') + 1);
    one.backup.component.backupTime = dsDate(2026, month, day);
    // November 30 becomes 1130 and December 1 becomes 1201, so within one year a later date has
    // the higher id.
    one.backup.id = month * 100u + day;  // as the server numbers them
    one.places = {std::move(place)};
    one.isThere = isThere;
    return one;
}

// "15\a\data" is what an older program called "15\data".
TEST(RestoreChoice, bringsTheNewestToEachPlace) {
    // In falling order the ids are 1201, 1130, 1129, 302 and 301. 1130 finds its only folder taken
    // by 1201 and appears in neither list; 302 is old, but its folder is still there.
    const std::vector<VssCandidate> all = {
        backup(u"15\\data", 11, 30, u"C:\\a\\data"), backup(u"15\\a\\data", 12, 1, u"C:\\a\\data"),
        backup(u"15\\data", 11, 29, u"C:\\b\\data"), backup(u"9\\old", 3, 1, u"C:\\old", false),
        backup(u"15\\idle", 3, 2, u"C:\\idle"),
    };
    const struct {
        std::u16string_view name;
        std::vector<std::u16string> places;
        bool isAmbiguous;
    } cases[] = {
        {u"", {u"C:\\a\\data", u"C:\\b\\data", u"C:\\idle"}, false},
        {u"C:\\b\\data", {u"C:\\b\\data"}, false},
        {u"C:\\old", {u"C:\\old"}, false},
    };
    for (const auto& one : cases) {
        const VssRestoreChoice choice = vssChooseRestores(all, one.name);
        std::vector<std::u16string> places;
        for (const VssCandidate& wanted : choice.wanted) places.push_back(wanted.places.front());
        EXPECT_EQ(places, one.places) << toUtf8(one.name);
        // Only the empty name gives "9\old" up. With a place typed, candidates from elsewhere are
        // skipped before they could reach either list.
        EXPECT_EQ(choice.givenUp.size(), one.name.empty() ? 1u : 0u) << toUtf8(one.name);
    }
    const std::vector<VssCandidate> wanted = vssChooseRestores(all, u"").wanted;
    EXPECT_EQ(wanted.front().backup.component.componentFullPath, u"15\\a\\data");
    // "15\a\data" and "15\data" are both wanted, from different folders, and both end in "data".
    EXPECT_TRUE(vssIsAmbiguous(wanted, u"data"));
    EXPECT_FALSE(vssIsAmbiguous(wanted, u"a/data"));
    EXPECT_FALSE(vssIsAmbiguous(wanted, u"15")) << "a group means all that is in it";
}

TEST(RestoreChoice, bringsAllThatShareAFile) {
    VssCandidate books = backup(u"books", 12, 1, u"C:\\books"), till = backup(u"till", 12, 1, u"C:\\till"),
                 former = backup(u"former", 11, 1, u"C:\\former");
    // The settings file is the second place of all three, so none of them is wholly taken when
    // only that file is.
    for (VssCandidate* const one : {&books, &till, &former}) one->places.push_back(u"C:\\settings");
    const VssRestoreChoice choice = vssChooseRestores({books, till, former}, u"");
    ASSERT_EQ(choice.wanted.size(), 2u);
    // Both have id 1201 and the same time, so the second may share the file and gets turn 1 after
    // turn 0.
    EXPECT_NE(choice.wanted[0].turn, choice.wanted[1].turn);
    // The older one has a free folder of its own and is therefore not dropped, but its time
    // differs from that of whoever holds the settings.
    ASSERT_EQ(choice.givenUp.size(), 1u) << "it would bring older settings";
    EXPECT_EQ(choice.givenUp.front().backup.component.componentName, u"former");
}

}  // namespace
}  // namespace zar
