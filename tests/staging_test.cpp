// What backups keep here for a while goes with their process, and nothing else does.
#include "backup/staging.h"
#include "base/codes.h"
#include "system/codes.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/current.h"
#include "base/files/files.h"
#include "engine/test_engine.h"
#include "filedata/directory_creation.h"
#include "platform/names/path_map.h"

namespace zar {
namespace {

// Sets up staging folders of other processes beside its own and checks which of them a clean-up
// takes away. Asking for a folder with CleanUp::yes sweeps on the way, and
// baCleanupStagingDirectory sweeps by itself. A folder goes if its number belongs to no process
// and its dismount succeeds.
TEST(Staging, ofDeadProcessesGoes) {
    TestEngine engine;
    const std::u16string root = baGetStagingRoot();
    const std::u16string dead = root + u"psID_99999999", mounted = root + u"psID_99999998",
                         other = root + u"psID_x";
    // The first two numbers lie above the highest process id Linux gives out, so no process can
    // have them. The third name has no number.
    for (const std::u16string& directory : {dead, mounted, other})
        ASSERT_EQ(fioMakeDirs(directory + u"\\in"), Rc());
    StagingCleanUps cleanUps;
    cleanUps.dismount.push_back([&](std::u16string_view directory) {
        return directory == mounted ? rc::fileInUse : rc::success;  // it can't be dismounted
    });
    const Present<StagingCleanUps> present(cleanUps);
    std::u16string mine, again;
    // The refused dismount does not spoil this call. The clean-up that is asked for by itself
    // reports it below.
    ASSERT_EQ(baGetStagingDirectory(u"changes", StagingOf::process, CleanUp::yes, mine), Rc());
    EXPECT_TRUE(psFileExists(mine));
    EXPECT_FALSE(psFileExists(dead));
    EXPECT_TRUE(psFileExists(mounted) && psFileExists(other));
    EXPECT_EQ(baCleanupStagingDirectory(), rc::fileInUse);
    EXPECT_TRUE(psFileExists(mine));
    // Giving a folder to another user takes root.
    if (geteuid() == 0) {
        const std::string folder = typedPathOf(root.substr(0, root.size() - 1));
        ASSERT_EQ(chown(folder.c_str(), 12345, 12345), 0);
        EXPECT_EQ(baGetStagingDirectory(u"changes", StagingOf::process, CleanUp::no, again),
                  rc::accessDenied);
        ASSERT_EQ(fioMakeDirs(dead), Rc());
        EXPECT_EQ(baCleanupStagingDirectory(), Rc());
        EXPECT_TRUE(psFileExists(dead)) << "its owner may have moved there what somebody else has";
        // Root gets the folder back, so the last call meets nothing but the name of 1279
        // characters.
        ASSERT_EQ(chown(folder.c_str(), 0, 0), 0);
    }
    EXPECT_EQ(baGetStagingDirectory(std::u16string(1279, u'x'), StagingOf::all, CleanUp::no, again),
              rc::pathTooLong);
}

}  // namespace
}  // namespace zar
