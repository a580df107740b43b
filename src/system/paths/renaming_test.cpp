#include "system/paths/renaming.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "platform/files/files.h"
#include "system/machine/test_network.h"

namespace zar {
namespace {

TEST(Renaming, anExistingTargetGivesWayToAFinishedRenameOnly) {
    TestComputer computer;
    computer.write("new", "new");
    computer.write("old", "old");
    EXPECT_EQ(psFileRenameEx(u"C:\\new", u"C:\\old", ExistingTarget::keep), rc::ioFailure);
    EXPECT_EQ(computer.read("old"), "old");
    EXPECT_EQ(psFileRenameEx(u"C:\\missing", u"C:\\old", ExistingTarget::replace), rc::ioFailure);
    EXPECT_EQ(computer.read("old"), "old");

    // The move is refused while somebody uses the source.
    {
        const HANDLE busy = CreateFileW(u"C:\\new", GENERIC_READ, 0, nullptr, OPEN_EXISTING, 0, nullptr);
        ASSERT_NE(busy, INVALID_HANDLE_VALUE);
        EXPECT_EQ(psFileRenameEx(u"C:\\new", u"C:\\old", ExistingTarget::replace), rc::ioFailure);
        EXPECT_EQ(computer.read("old"), "old");
        CloseHandle(busy);
    }

    ASSERT_TRUE(SetFileAttributesW(u"C:\\old", FILE_ATTRIBUTE_READONLY));
    EXPECT_TRUE(psFileRenameEx(u"C:\\new", u"C:\\old", ExistingTarget::replace).ok());
    EXPECT_EQ(computer.read("old"), "new");
    EXPECT_FALSE(computer.exists("new"));
}

}  // namespace
}  // namespace zar
