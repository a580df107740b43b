/*
 * Checks the restore list and its neighbours: which entries survive sorting, when an addition is
 * refused, which names a destination accepts, how restart options are read, and what each failure
 * does to the rest of the work. The list tests share a fixture in which add() fills an entry that
 * points at a request and hands it to the list, and order() sorts the list and renders what is
 * left as text. The remaining tests need no fixture and call their functions directly.
 */
#include "restore/choosing/restore_list.h"

#include <gtest/gtest.h>

#include <string>

#include "base/answer.h"
#include "base/codes.h"
#include "filedata/codes.h"
#include "options/codes.h"
#include "platform/text/text.h"
#include "restore/choosing/destination_names.h"
#include "restore/choosing/restart_list.h"
#include "restore/choosing/selection.h"
#include "restore/failure_actions.h"
#include "status/restore_event.h"
#include "system/codes.h"

namespace zar {
namespace {

struct Object {
    const char16_t* hl;
    const char16_t* ll;
    int year = 2020;
    std::uint32_t order = 0;
    bool directory = false;
    const char16_t* destHl = u"";
    std::uint64_t version = 0;
};

class RestoreLists : public testing::Test {
protected:
    RestoreLists() { spec.srcFileSpec.space.edit().bIsFSCaseSensitive = true; }

    void add(const Object& object) { add(object, spec); }
    // The entry holds the address of the request, not a copy, so a second request passed here must
    // live as long as the list is being used.
    void add(const Object& object, restoreSpec& request) {
        restListEntry entry;
        entry.spec = &request;
        entry.fsID = 1;
        entry.hl = object.hl;
        entry.ll = entry.destLl = object.ll;
        entry.destHl = object.destHl;
        entry.insDate = dsDate(static_cast<std::uint16_t>(object.year), 1, 1);
        entry.versId = object.version;
        // Only index 4 of the order is set by the tests, so their small numbers are compared
        // there.
        entry.restoreOrder[4] = object.order;
        entry.attrib.type = object.directory ? objectType::directory : objectType::file;
        EXPECT_EQ(list.rpAdd(entry), Rc());
    }
    // "name year" of what is left to do, in order.
    std::string order(const RestoreList::Order& how) {
        // Sorting also marks entries as ignored, so count() may exceed what is rendered, and
        // indexes taken before this call may mean other entries after it.
        list.order(how);
        std::string text;
        for (std::size_t i = 0; i < list.count(); ++i) {
            if (list.isIgnored(i)) continue;
            const restListEntry entry = list.entry(i);
            for (const char16_t unit : std::u16string(entry.hl) + std::u16string(entry.ll))
                text += static_cast<char>(unit);
            // Each piece ends in a blank, the last one too, which is why the expected strings do.
            text += ' ' + std::to_string(entry.insDate.year()) + ' ';
        }
        return text;
    }

    restoreSpec spec;
    RestoreList list;
};

TEST_F(RestoreLists, keepsTheNewestVersionOfEachExactName) {
    // The newest is found by version, not by date: of the two "\a" the one of 2021 with version 4
    // beats that of 2023 with version 1. "\a" and "\A" stay apart because the fixture makes the
    // file space case sensitive. The survivors then follow their order numbers 2, 3 and 4.
    for (const Object& object : std::initializer_list<Object>{{u"\\d", u"\\a", 2023, 5, false, u"", 1},
                                                              {u"\\d", u"\\A", 2020, 4, false, u"", 3},
                                                              {u"\\d", u"\\a", 2021, 3, false, u"", 4},
                                                              {u"\\d", u"\\A", 2018, 1, false, u"", 2},
                                                              {u"\\d", u"\\b", 2018, 2}})
        add(object);
    EXPECT_EQ(order({.latest = true}), "\\d\\b 2018 \\d\\a 2021 \\d\\A 2020 ");
}

// The system would grant it, and then end this program or another one.
TEST_F(RestoreLists, endsBeforeTheMachinesMemoryDoes) {
    constexpr std::size_t many = 70'000;
    for (const bool isEnough : {true, false}) {
        // The function given to the list reports the memory that is left, so both outcomes can be
        // had on any machine: 2^30 is enough for all 70,000 entries, 2^20 is not.
        list = isEnough ? RestoreList([] { return std::uint64_t{1} << 30; })
                        : RestoreList([] { return std::uint64_t{1} << 20; });
        restListEntry entry;
        entry.spec = &spec;
        entry.ll = entry.destLl = u"\\a";
        Rc rc;
        std::size_t taken = 0;
        // The counter also advances for the call that is refused, because rc is looked at only
        // before the next round.
        for (; taken < many && rc.ok(); ++taken) rc = list.rpAdd(entry);
        EXPECT_EQ(rc, isEnough ? Rc() : rc::noMemory);
        // A refusal for want of memory empties the list; it does not keep the part that had
        // fitted.
        EXPECT_EQ(list.count(), isEnough ? many : 0);
        EXPECT_GT(taken, 1000u) << "a short list fits into any machine";
    }
}

TEST_F(RestoreLists, followsTheServersOrderWithDirectoriesInFront) {
    // Directories are added child before parent and with equal order numbers, so only their names
    // can bring "\a" before "\a\b" and "\a\b\c". The files follow by number, 2 before 7, and the
    // repeated "\a\b" appears once.
    add({u"\\a", u"\\file", 2020, 7});
    add({u"\\a\\b", u"\\c", 2020, 0, true});
    add({u"", u"\\a", 2020, 0, true});
    add({u"\\a", u"\\other", 2020, 2});
    add({u"\\a", u"\\b", 2020, 0, true});
    add({u"\\a", u"\\b", 2020, 0, true});  // two queries have brought it
    EXPECT_EQ(order({}), "\\a 2020 \\a\\b 2020 \\a\\b\\c 2020 \\a\\other 2020 \\a\\file 2020 ");
}

TEST_F(RestoreLists, bringsObjectsOnceToEachPlaceThatWasAskedFor) {
    restoreSpec other = spec;
    // Both requests get the same destination, so an object counts as a repetition by its source
    // and place, whichever request brought it.
    spec.destFileSpec = other.destFileSpec = spec.srcFileSpec;
    add({.hl = u"\\a\\b", .ll = u"\\f", .destHl = u"\\a\\b"});
    add({.hl = u"\\a\\b", .ll = u"\\g", .destHl = u"\\a\\b"});
    add({.hl = u"\\a\\b", .ll = u"\\f", .destHl = u"\\a\\b"}, other);  // it is on its way there
    add({.hl = u"\\a\\b", .ll = u"\\g", .destHl = u"\\b"}, other);
    add({.hl = u"\\c", .ll = u"\\f", .destHl = u"\\a\\b"}, other);  // another one, for the same place
    // Four of five are left: "\a\b\f" was asked for twice at one place and comes once, while
    // "\a\b\g" goes to two places and stays twice.
    EXPECT_EQ(order({}), "\\a\\b\\f 2020 \\a\\b\\g 2020 \\a\\b\\g 2020 \\c\\f 2020 ");
    int taken = 0;
    for (std::size_t i = 0; i < list.count(); ++i) taken += list.entry(i).placeTaken;
    // "\a\b\f" and "\c\f" both want the place "\a\b\f". Neither is dropped from the list, but one
    // mark records the clash.
    EXPECT_EQ(taken, 1);
}

TEST_F(RestoreLists, takesNothingWhileItIsInUse) {
    add({u"\\a", u"\\b"});
    {
        // The guard lives in its own block, so it has ended before the list is checked. The
        // refused addition costs the earlier entry too: "\a\b" was taken, yet the list is empty
        // afterwards.
        const RestoreList::Use use(list);
        restListEntry entry;
        entry.spec = &spec;
        EXPECT_EQ(list.rpAdd(entry), rc::systemError);
    }
    EXPECT_TRUE(list.empty());
}

TEST(Destinations, refuseNamesThatLeadElsewhere) {
    restoreSpec spec;
    spec.destFileSpec.emplace().hl = u"\\out";
    spec.preservePath = PreservePath::complete;
    RestoredName name;
    // The length is given because a construction from the literal alone would stop at the zero and
    // yield the harmless "\a".
    const std::u16string zero(u"\\a\0b", 4);
    // In turn: a step upwards, a second level within the last name, an embedded zero, a missing
    // leading delimiter, and the other kind of slash.
    for (const std::u16string& ll : {std::u16string(u"\\.."), std::u16string(u"\\a\\b"), zero,
                                     std::u16string(u"name"), std::u16string(u"\\a/b")})
        EXPECT_EQ(rpBuildOneFile(spec, u"\\x", ll, name), rc::nameInvalid);
    EXPECT_EQ(rpBuildOneFile(spec, u"\\x\\..\\..", u"\\f", name), rc::nameInvalid);
    settleSelection(spec);
    // One delimiter and longestRestorePath - 5 letters make longestRestorePath - 4 units, and
    // "\out" adds the last 4. That is exactly the limit and passes; one letter more fails. The
    // "\f" is not counted, or the first call would fail as well.
    const std::u16string longest = u"\\" + std::u16string(longestRestorePath - 5, u'x');  // with \out
    EXPECT_EQ(rpBuildOneFile(spec, longest, u"\\f", name), Rc());
    EXPECT_EQ(rpBuildOneFile(spec, longest + u"x", u"\\f", name), rc::pathTooLong);
}

TEST(RestartEntries, readTheirOptionsWithinBounds) {
    RestartableRestore restore;
    restore.options = {1, 2, 1, 0, 6, 'C', 0, ':', 0, 0, 0, 0, 0, 1};
    restartEntry entry;
    ASSERT_EQ(createRestartEntry(restore, entry), Rc());
    EXPECT_EQ(entry.source, u"C:");
    EXPECT_TRUE(entry.destination.empty());
    EXPECT_TRUE(entry.subdir && entry.restoreIfNewer);
    EXPECT_EQ(entry.replaceMode, Replace::yes);
    // A byte is removed before each call, so every shorter prefix is tried, from 13 bytes down to
    // none. Each must be refused rather than read past its end.
    while (!restore.options.empty()) {
        restore.options.pop_back();
        EXPECT_EQ(createRestartEntry(restore, entry), rc::outOfSequence) << restore.options.size();
    }
}

TEST(Failures, endTheListOnlyWhenTheyConcernAll) {
    // One code may get a different verdict depending on where it is met. For example, accessDenied
    // in a batch leads to trying objects alone, and met alone it lets the list go on, so one
    // object does not end the others. A code without a row of its own gets the same verdicts here
    // as notDirectory.
    struct {
        Rc rc;
        Verdict place, batch, alone, stream;
    } const cases[] = {
        {rc::abortedByUser, Verdict::stop, Verdict::stop, Verdict::stop, Verdict::stop},
        {rc::accessDenied, Verdict::goOn, Verdict::alone, Verdict::goOn, Verdict::goOn},
        {rc::alreadyExists, Verdict::alone, Verdict::alone, Verdict::goOn, Verdict::goOn},
        {rc::notDirectory, Verdict::goOn, Verdict::stop, Verdict::stop, Verdict::stop},
        {answer::retry, Verdict::alone, Verdict::alone, Verdict::again, Verdict::stop},
        {300, Verdict::goOn, Verdict::stop, Verdict::stop, Verdict::stop},  // without a row
    };
    for (const auto& c : cases) {
        EXPECT_EQ(verdictOn(c.rc, MetAt::place), c.place) << c.rc.number();
        EXPECT_EQ(verdictOn(c.rc, MetAt::batch), c.batch) << c.rc.number();
        EXPECT_EQ(verdictOn(c.rc, MetAt::alone), c.alone) << c.rc.number();
        EXPECT_EQ(verdictOn(c.rc, MetAt::stream), c.stream) << c.rc.number();
    }
}

}  // namespace
}  // namespace zar
