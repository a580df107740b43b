#include "vm/restore/restore_destination.h"

#include <gtest/gtest.h>

#include "platform/text/text.h"
#include "settings/client_options.h"

namespace zar {
namespace {

TEST(RestoreDestination, isBelowWhatSomebodyHasNamed) {
    clientOptions options;
    options.vmBackDir = u"E:\\vmb";
    struct {
        const char16_t *named, *machine, *folder;
    } const cases[] = {
        {u"D:\\restore\\", u"\\vm1", u"D:\\restore\\fullvm\\vm1\\"},
        {u"", u"vm1", u"E:\\vmb\\fullvm\\vm1\\"},
    };
    for (const auto& c : cases) {
        std::u16string plain = c.named, dated = c.named;
        EXPECT_TRUE(vmGetRestoreDestination(options, c.machine, plain, true).ok());
        EXPECT_EQ(toUtf8(plain), toUtf8(c.folder));
        EXPECT_TRUE(vmGetRestoreDestination(options, c.machine, dated, false).ok());
        EXPECT_EQ(toUtf8(dated.substr(0, plain.size() + 13)), toUtf8(plain + u"RESTORE_DATE_"));
        EXPECT_EQ(dated.size(), plain.size() + std::size("RESTORE_DATE_2014_05_07[13-45-09]\\") - 1);
    }
    std::u16string outside = u"D:\\restore";
    EXPECT_TRUE(vmGetRestoreDestination(options, u"..\\..\\x", outside, true).ok());
    EXPECT_EQ(outside.find(u"\\..\\"), outside.npos) << toUtf8(outside);
}

}  // namespace
}  // namespace zar
