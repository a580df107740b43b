#include "vm/files_back/files_back.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/text/dates.h"
#include "vm/files_back/codes.h"

namespace zar {
namespace {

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
    web.Volumes = {volume("/m/data", "/"), volume("/m/data/srv", "/srv"), volume("/m/data/Volume1", "")};
    const std::vector<vmFileLevelRestoreDataSet> all = {web, other};
    EXPECT_EQ(findMountOf(all, "/m/data/x"), &all[0]);
    EXPECT_EQ(findMountOf(all, "/m/data/inner/x"), &all[1]);
    EXPECT_EQ(findMountOf(all, "/m/data2/x"), nullptr);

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

}  // namespace
}  // namespace zar
