/*
 * Three things are tested: names that carry a date, the way from a path below a mount to the
 * machine's own path, and that the search for a free name ends. The first two feed tables to plain
 * functions; the last runs bringFilesBack() against a GuestWay that stores nothing.
 */
#include "vm/files_back/files_back.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/text/dates.h"
#include "platform/test_machine.h"
#include "vm/files_back/codes.h"

namespace zar {
namespace {

// The stamp goes before the first dot, so "a.tar.gz" keeps ".tar.gz" whole, or to the end of a
// name without a dot. Number 0 adds nothing to it, 1 adds "_1". A date without a time, as in
// "report.2012-01-02.doc", is no stamp and stays.
TEST(RestoredNames, carryOneStamp) {
    struct {
        const char *name, *plain, *dated, *second;
    } const cases[] = {
        {"report.doc", "report.doc", "report.2015-03-02-10-20-30.doc", "report.2015-03-02-10-20-30_1.doc"},
        {"notes", "notes", "notes.2015-03-02-10-20-30", "notes.2015-03-02-10-20-30_1"},
        {"a.tar.gz", "a.tar.gz", "a.2015-03-02-10-20-30.tar.gz", "a.2015-03-02-10-20-30_1.tar.gz"},
        {"report.2012-01-02-03-04-05_2.doc", "report.doc", "report.2015-03-02-10-20-30.doc",
         "report.2015-03-02-10-20-30_1.doc"},
        {"report.2012-01-02.doc", "report.2012-01-02.doc", "report.2015-03-02-10-20-30.2012-01-02.doc",
         "report.2015-03-02-10-20-30_1.2012-01-02.doc"},
    };
    const std::int64_t changed = dateToTime(dateFromHost({2015, 3, 2, 10, 20, 30}));
    for (const auto& c : cases) {
        const std::string plain = stripRestoreDateSuffix(c.name);
        EXPECT_EQ(plain, c.plain);
        EXPECT_EQ(datedRestoreName(plain, changed, 0), c.dated);
        EXPECT_EQ(datedRestoreName(plain, changed, 1), c.second);
    }
    EXPECT_EQ(stripRestoreDateSuffix("report.2015-03-02-10-20-30"), "report.2015-03-02-10-20-30");
}

TEST(FilesBack, knowsWhereTheMachineHasAFile) {
    vmFileLevelRestoreDataSet web, other;
    web.MountPoint = "/m/data";
    other.MountPoint = "/m/data/inner";
    const auto volume = [](const char* folder, const char* place) {
        vmFileLevelRestoreVolumeData one;
        one.MountDir = folder;
        one.OriginalMountPoint = place;
        one.VolumeMountStatus = volumeStatus::mounted;
        return one;
    };
    // The third volume has no place in the machine, so paths below it have no answer, although
    // "/m/data" around it is the machine's root.
    web.Volumes = {volume("/m/data", "/"), volume("/m/data/srv", "/srv"), volume("/m/data/Volume1", "")};
    const std::vector<vmFileLevelRestoreDataSet> all = {web, other};
    // The result points into the vector, so addresses are compared. Both mounts fit
    // "/m/data/inner/x", and the deeper one wins.
    EXPECT_EQ(findMountOf(all, "/m/data/x"), &all[0]);
    EXPECT_EQ(findMountOf(all, "/m/data/inner/x"), &all[1]);
    EXPECT_EQ(findMountOf(all, "/m/data2/x"), nullptr);

    // "/m/data/srv2/a" belongs to the root's volume, since "srv2" is another name than "srv". The
    // mount's own folder has no answer, though "/m/data/srv" has one.
    struct {
        const char *source, *place;  // null: nobody knows
    } const cases[] = {{"/m/data/etc/fstab", "/etc/fstab"},
                       {"/m/data/srv/a", "/srv/a"},
                       {"/m/data/srv", "/srv"},
                       {"/m/data/srv2/a", "/srv2/a"},
                       {"/m/data", nullptr},
                       {"/m/data/Volume1/a", nullptr},
                       {"/m/data2/x", nullptr}};
    for (const auto& c : cases) {
        std::string place;
        EXPECT_EQ(placeInMachine(web, c.source, place), c.place ? rc::success : rc::outsideOfMount)
            << c.source;
        EXPECT_EQ(place, c.place ? c.place : "");
    }
}

// Somebody else may rule the machine.
class StubbornWay final : public GuestWay {
public:
    Rc begin(std::span<const std::string>, std::size_t& found) override {
        found = 0;
        return {};
    }
    Rc findTaken(std::span<const std::string> names, std::vector<std::string>& taken) override {
        taken.assign(names.begin(), names.end());
        return {};
    }
    Rc add(archive_entry*, archive*) override { return {}; }
    Rc settle(std::vector<UnsettledFile>& unsettled) override {
        unsettled = {{"letter", "1", true}};
        return {};
    }
    // Hands back what it was given, so a caller that tried until a name fits would never come to
    // an end.
    Rc settleAs(std::span<const UnsettledFile> files, std::vector<UnsettledFile>& unsettled) override {
        unsettled.assign(files.begin(), files.end());
        return {};
    }
    void end() override {}
};

TEST(FilesBack, endsWhenAMachineSaysOfEachNameThatItIsTaken) {
    TestMachine machine;
    machine.write("letter", "text");
    // 15 letters and 497 zeros make 512 bytes; the first zero completes the 16 bytes that a SQLite
    // file begins with.
    machine.write("accounts.db", std::string("SQLite format 3").append(497, '\0'));
    for (const char* const name : {"letter", "accounts.db"}) {
        StubbornWay way;
        FilesBackResult result;
        // Names that stay taken are no error of the call: it succeeds and lists them in `failed`.
        EXPECT_EQ(
            bringFilesBack(way, {.source = machine.linuxPath(name), .destination = "/srv/"}, {}, result),
            Rc());
        EXPECT_FALSE(result.failed.empty()) << name;
    }
}

}  // namespace
}  // namespace zar
