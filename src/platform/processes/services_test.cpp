/*
 * Checks the answers for absent services, the lines and the change of the event log, and the
 * shares of the network. Tests that need a machine directory make a TestMachine first, whose
 * folder then holds the log files that they read back. Events go through the public calls, from
 * registering a source to closing it.
 */
#include "platform/processes/services.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/errors.h"
#include "platform/network/network.h"
#include "platform/security/accounts.h"
#include "platform/test_machine.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

TEST(Services, areAbsent) {
    const SC_HANDLE manager = OpenSCManagerW(nullptr, nullptr, 0);
    ASSERT_NE(manager, nullptr);
    EXPECT_EQ(OpenServiceW(manager, u"VSS", 0), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_SERVICE_DOES_NOT_EXIST);
    EXPECT_TRUE(CloseServiceHandle(manager));
    // Begins as TRUE, so that the test notices when the call leaves it alone.
    BOOL installed = TRUE;
    EXPECT_TRUE(IsServiceInstalled(nullptr, u"VSS", installed));
    EXPECT_FALSE(installed || IsServiceStarted(nullptr, u"lanmanserver"));
}

TEST(Events, areLinesOfALog) {
    TestMachine machine;
    const HANDLE log = RegisterEventSourceW(nullptr, u"VelkClientService");
    // The line break in the first text must come out as a space, and " | " must part the two.
    const WCHAR* const texts[] = {u"one\ntwo", u"three"};
    const std::vector<BYTE> user = sidOfUser(0).bytes();
    EXPECT_TRUE(ReportEventW(log, EVENTLOG_WARNING_TYPE, 0, 0x80001002, user.data(), 2, 0, texts, nullptr));
    // With neither user nor texts the record ends after "-", without a colon.
    EXPECT_TRUE(ReportEventW(log, EVENTLOG_ERROR_TYPE, 0, 0xC0001003, nullptr, 0, 0, nullptr, nullptr));
    EXPECT_TRUE(DeregisterEventSource(log));
    std::string text;
    ASSERT_EQ(readWholeFile(machine.machine().file("events.log"), text), 0u);
    EXPECT_NE(text.find(" VelkClientService warning 0x80001002 root: one two | three\n"), std::string::npos)
        << text;
    EXPECT_NE(text.find(" VelkClientService error 0xC0001003 -\n"), std::string::npos) << text;
}

TEST(Events, aFullLogMakesRoom) {
    TestMachine machine;
    const std::string path = machine.machine().file("events.log"),
                      old = machine.machine().file("events.old.log");
    const HANDLE log = RegisterEventSourceW(nullptr, u"VelkClientService");
    // The second round finds an old log already there and must replace it: "second" has to stand
    // where "first" was.
    for (const char* content : {"first", "second"}) {
        ASSERT_EQ(replaceFile(path, content), 0u);
        // Filled up with zero bytes to exactly the size at which a log counts as full, so one byte
        // less would not do.
        std::filesystem::resize_file(path, 4 << 20);
        EXPECT_TRUE(ReportEventW(log, EVENTLOG_ERROR_TYPE, 0, 0xC0001003, nullptr, 0, 0, nullptr, nullptr));
        std::string text;
        ASSERT_EQ(readWholeFile(old, text), 0u);
        EXPECT_TRUE(text.starts_with(content));
        // The new log holds the one record only, which shows that it was written after the
        // renaming.
        EXPECT_LT(std::filesystem::file_size(path), 200u);
    }
    EXPECT_TRUE(DeregisterEventSource(log));
}

TEST(Network, sharesOnlyTheDrives) {
    TestMachine machine;
    Share share;
    EXPECT_EQ(NetShareGetInfo(u"", u"c$", share), NERR_Success);
    EXPECT_NE(share.type, STYPE_DISKTREE);  // no ordinary share
    EXPECT_EQ(share.path, u"C:\\");
    // This computer's own name after two backslashes means the same as no name, and the case of
    // the share's letter doesn't matter.
    EXPECT_EQ(NetShareGetInfo(u"\\\\" + machine.machine().computerName(), u"C$", share), NERR_Success);
    EXPECT_EQ(NetShareGetInfo(u"other", u"c$", share), NERR_NetNameNotFound);
    EXPECT_EQ(NetShareGetInfo(u"", u"data", share), NERR_NetNameNotFound);
    std::vector<Connection> connections;
    EXPECT_EQ(NetUseEnum(connections), NERR_Success);
    EXPECT_TRUE(connections.empty());
}

}  // namespace
}  // namespace zar
