/*
 * Tests the translation of Win32 errors, first the bare table, then the replacements by snapshot
 * and test flag, and the error texts. The rest tests the questions about the Windows version, on
 * made-up versions and on the one the test platform reports.
 */
#include "base/win32_rc.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/os_version.h"
#include "base/trace/trace_flags.h"

namespace zar {
namespace {

TEST(Win32Rc, mapsEachCodeToOneReturnCode) {
    // Many cases sit at the edge of a row: 1304 and 1309 enclose the row 1305 to 1308, 6009 is the
    // gap between two rows, and 15999 and 16000 lie on both sides of the limit. 131 is a system
    // error, 114 an unmapped one.
    const struct {
        std::uint32_t error;
        std::int32_t rc;
    } cases[] = {
        {0, 0},      {1, 131},     {2, 104},     {3, 104},    {5, 106},    {32, 933},
        {112, 111},  {206, 119},   {484, 131},   {485, 131},  {994, 106},  {1304, 131},
        {1309, 131}, {1314, 268},  {1921, 104},  {2403, 131}, {4350, 164}, {6009, 131},
        {6016, 106}, {15999, 131}, {16000, 114}, {~0u, 114},
    };
    for (const auto& c : cases) EXPECT_EQ(TransWin32Err(c.error), Rc(c.rc)) << c.error;
}

TEST(Win32Rc, callersChooseWhatAnUnknownErrorIs) {
    EXPECT_EQ(TransWin32RC(485, u"test"), rc::systemError);
    EXPECT_EQ(TransWin32RC(485, u"test", SnapshotErrors::yes), Rc(653));
    EXPECT_EQ(TransWin32RC(5, u"test", SnapshotErrors::yes), rc::accessDenied);
    // The flag stays on until clearTestFlags, so the checks above it have to come first. It wins
    // over the snapshot setting, and codes that have a row are not touched.
    setTestFlag(TEST_CONTINUEWITHUNKNOWNRC);
    EXPECT_EQ(TransWin32RC(485, u"test", SnapshotErrors::yes), rc::accessDenied);
    EXPECT_EQ(TransWin32RC(16000, u"test"), rc::accessDenied);
    EXPECT_EQ(TransWin32RC(2, u"test"), rc::notFound);
    clearTestFlags();
}

TEST(Win32Rc, errorsHaveTexts) {
    EXPECT_EQ(psGetErrorText(2), u"There is no such file");
    EXPECT_EQ(psGetErrorText(485), u"");
}

OsVersion version(unsigned major, unsigned minor, ProductType type) {
    OsVersion made;
    made.major = static_cast<std::uint16_t>(major);
    made.minor = static_cast<std::uint16_t>(minor);
    // The product type counts only in an extended version, so made-up versions are extended unless
    // a test takes that back.
    made.isNT = made.extended = true;
    made.productType = type;
    return made;
}

TEST(OsVersion, tellsTheGenerationsApart) {
    const OsVersion xp = version(5, 2, ProductType::workstation);
    // Version 5.2 is shared, and the workstation type keeps it from being Windows Server 2003.
    // From 6.0 on a client counts as later than that too.
    EXPECT_TRUE(psIsWinXPOrLater(xp));
    EXPECT_FALSE(psIsWin2003OrLater(xp));
    const OsVersion vista = version(6, 0, ProductType::workstation);
    EXPECT_TRUE(psIsWin6OrLater(vista) && psIsVistaClient(vista) && psIsWin2003OrLater(vista));
    EXPECT_FALSE(psIsWin7OrLater(vista));
    const OsVersion newest = version(10, 0, ProductType::server);
    EXPECT_TRUE(psIsWin7OrLater(newest) && psIsWin81OrLater(newest) && psIsServer2016OrLater(newest));
    EXPECT_FALSE(psIsServer2012OrLater(version(10, 0, ProductType::workstation)));
    OsVersion unasked = newest;
    unasked.extended = false;  // the platform gave only its number
    // The number alone answers this question; the ones below also need the extended part.
    EXPECT_TRUE(psIsWin6OrLater(unasked));
    EXPECT_FALSE(psIsWin2000OrLater(unasked) || psIsVistaOrLater(unasked) || psIsWinXPOrLater(unasked));

    EXPECT_EQ(psGetOsLevelName(vista), u"WIN:Windows Vista");
    EXPECT_EQ(psGetOsLevelName(newest), u"WIN:Windows Server 2016");
    EXPECT_EQ(psGetOsLevelName(version(6, 4, ProductType::server)), u"WIN:unknown");
}

TEST(OsVersion, ofThePlatformIsAServer) {
    EXPECT_TRUE(psIsWinNT() && psIsServer2012R2OrLater());
    EXPECT_EQ(psGetOsVersionText(), u"WinNT 6.03");
    EXPECT_FALSE(psIs32BitProcess());
}

}  // namespace
}  // namespace zar
