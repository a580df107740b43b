#include "system/paths/reparse_points.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "system/paths/mount_points.h"

namespace zar {
namespace {

// A junction as the system keeps it, with any offset and length.
std::vector<std::uint8_t> junction(std::u16string_view text, unsigned offset, unsigned length) {
    std::vector<std::uint8_t> data = {3, 0, 0, 0xA0, 0, 0, 0, 0};
    const auto put = [&](unsigned value) {
        data.push_back(static_cast<std::uint8_t>(value));
        data.push_back(static_cast<std::uint8_t>(value >> 8));
    };
    for (const unsigned value : {offset, length, 0u, 0u}) put(value);
    for (const char16_t unit : text) put(unit);
    return data;
}

TEST(ReparsePoints, junctionTargetsStayInsideTheirData) {
    const std::u16string text = u"\\??\\D:\\data";
    const auto bytes = static_cast<unsigned>(2 * text.size());
    struct {
        const char* what;
        std::vector<std::uint8_t> data;
        const char16_t* target;
        Rc rc;
    } const cases[] = {
        {"whole", junction(text, 0, bytes), u"D:\\data", {}},
        {"with an offset", junction(u"xx" + text, 4, bytes), u"D:\\data", {}},
        {"oversized", junction(text, 0, 65534), u"before", rc::readFailed},
        {"beyond its end", junction(text, 65000, bytes), u"before", rc::readFailed},
        {"2 bytes", junction(text, 0, 2), u"before", rc::readFailed},
        {"half a unit", junction(text, 0, bytes - 1), u"before", rc::readFailed},
        {"no header", {3, 0, 0, 0xA0, 0, 0}, u"before", rc::readFailed},
        {"a symbolic link", {0xC, 0, 0, 0xA0, 0, 0, 0, 0}, u"before", {}},
        {"nothing", {}, u"before", {}},
    };
    for (const auto& c : cases) {
        std::u16string target = u"before";
        EXPECT_EQ(junctionTarget(c.data, target), c.rc) << c.what;
        EXPECT_EQ(toUtf8(target), toUtf8(c.target)) << c.what;
    }
}

TEST(ReparsePoints, linksShowTheirData) {
    TestMachine machine;
    machine.write("file", "x");
    std::filesystem::create_symlink("file", machine.linuxPath("link"));
    ReparsePoint point;
    EXPECT_TRUE(GetReparsePoint(u"C:\\link", point).ok());
    EXPECT_EQ(point.tag, 0xA000000Cu);
    EXPECT_TRUE(point.isLink);
    EXPECT_FALSE(HasFileWinDedupReparseTag(u"C:\\link"));

    EXPECT_TRUE(GetReparsePoint(u"C:\\missing", point).ok());
    EXPECT_TRUE(point.data.empty());
    EXPECT_TRUE(GetReparsePoint(u"C:\\file", point).failed());

    std::u16string target = u"before";
    EXPECT_TRUE(GetReparsePointTarget(u"C:\\link", target).ok());
    EXPECT_EQ(target, u"before");
    EXPECT_TRUE(GetReparsePointTarget(u"C:\\missing", target).failed());
}

TEST(ReparsePoints, stubsAreKnownByTheirTags) {
    EXPECT_TRUE(isHSMReparseTag(0x13));
    EXPECT_TRUE(isHSMReparseTag(0x40000020));
    EXPECT_FALSE(isHSMReparseTag(0x25));
    EXPECT_TRUE(isHSMReparseTag(0x25, 0x25));
    EXPECT_FALSE(isHSMReparseTag(0));
    setTestFlag(TEST_HSMREPARSETAG, true, 0x25);
    EXPECT_TRUE(isHSMReparseTag(0x25));
    clearTestFlags();
    EXPECT_TRUE(psAttribHasParvexReparseTag(0x400, 0x13));
    EXPECT_FALSE(psAttribHasParvexReparseTag(0x20, 0x13));
}

TEST(MountPoints, aVolumeInsideItselfIsALoop) {
    const std::vector<VolMountPoint> list = {{u"C:\\d\\", u"{D}"}};
    EXPECT_TRUE(IsNewMountLoop(list, u"C:\\mnt\\self\\", u"{c}", u"{C}"));
    EXPECT_TRUE(IsNewMountLoop(list, u"C:\\d\\x\\", u"{D}", u"{C}"));
    EXPECT_FALSE(IsNewMountLoop(list, u"C:\\other\\", u"{D}", u"{C}"));

    TestMachine machine;
    std::vector<VolMountPoint> found;
    QueryVolMountPoints(found, u"C:\\", u"{C}");
    EXPECT_TRUE(found.empty());
}

}  // namespace
}  // namespace zar
