#include "vm/guest/guest_report.h"

#include <gtest/gtest.h>

#include "platform/test_machine.h"
#include "vm/guest/guest_commands.h"

namespace zar {
namespace {

TEST(GuestReport, tellsWhatAGuestHas) {
    constexpr std::uint64_t directory = guestApp::directory;
    struct {
        const char* lines;
        std::uint64_t applications;
        const char* text;
    } const cases[] = {
        {"* a comment\nOSmajor=6\nOSminor=1\nAD=1\n", directory,
         "MS Active Directory:2008 R2:Windows Server 2008 R2 Active Directory Domain Controller"},
        {"AD=1\nOSmajor=6\nOSminor=1\n", directory, ""},
        {"SQL=10,12\n", guestApp::sql2008 | guestApp::sql2014,
         "MS SQL:2008:Microsoft SQL Server 2008, MS SQL:2014:Microsoft SQL Server 2014"},
        {"SQL=10.50\nnothing known\n", guestApp::sql2008, "MS SQL:2008:Microsoft SQL Server 2008"},
        {"EXCHANGE=15\n", guestApp::exchange2013, "MS Exchange:2013:Microsoft Exchange Server 2013"},
    };
    const TestMachine machine;
    for (const auto& c : cases) {
        machine.write("report", c.lines);
        GuestReport report;
        ASSERT_TRUE(readGuestReport(u"C:\\report", report).ok());
        EXPECT_EQ(report.applications, c.applications) << c.lines;
        EXPECT_EQ(report.text, c.text) << c.lines;
    }
    machine.write("report", "PTFLevel=7.1.3 DpExchPath=C:\\Progs\\Exch\nVelmarguid=" + std::string(60, 'g'));
    GuestReport report;
    ASSERT_TRUE(readGuestReport(u"C:\\report", report).ok());
    EXPECT_EQ(report.mailboxClient, "C:\\Progs\\Exch");
    EXPECT_EQ(report.mailboxClientLevel, 713);
    EXPECT_EQ(report.guid, std::string(47, 'g'));
    EXPECT_EQ(describeApplications(guestApp::sql2008 | guestApp::exchange2010, guestApp::sql2008, u"alone"),
              u"MS SQL 2008 alone, MS Exchange 2010");
    EXPECT_EQ(
        versionsIn("MS SQL:2008:Microsoft SQL Server 2008, MS Exchange:2010:x, MS SQL:2012:y", "MS SQL"),
        "2008, 2012");
}

TEST(GuestCommands, quoteWhatNeedsIt) {
    EXPECT_EQ(cmdParameters({"rmdir", "/S", "/Q", "C:\\TEMP\\KRV"}), "/c rmdir /S /Q C:\\TEMP\\KRV");
    EXPECT_EQ(cmdParameters({"rmdir", "/S", "/Q", "C:\\My Temp\\KRV"}),
              "/c \"rmdir /S /Q \"C:\\My Temp\\KRV\"\"");
    EXPECT_EQ(guestCommand({"C:\\a&b.bat", "", "1>>", "C:\\l.log", "2>&1"}),
              "\"C:\\a&b.bat\" 1>> C:\\l.log 2>&1");
    EXPECT_FALSE(isGuestFolder("C:\\x\" & del C:\\"));
}

}  // namespace
}  // namespace zar
