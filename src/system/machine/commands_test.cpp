#include "system/machine/commands.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "base/codes.h"
#include "base/messages/test_messages.h"
#include "platform/files/files.h"
#include "platform/security/accounts.h"
#include "platform/test_machine.h"
#include "system/codes.h"
#include "system/machine/processes.h"
#include "system/machine/users.h"

namespace zar {
namespace {

TEST(Commands, giveStatusAndWholeOutput) {
    TestMachine machine;
    ProgramResult result;
    Program program{{u"printf", u"%s|", u"a \"b\" 'c'", u"$(id) ; x", u""}};
    program.output = Program::Output::capture;
    ASSERT_TRUE(psCmdExecute(program, result).ok());
    EXPECT_EQ(result.output, "a \"b\" 'c'|$(id) ; x||");

    ASSERT_TRUE(psCmdExecute(u"echo out; echo err >&2; exit 7", result, Program::Output::capture).ok());
    EXPECT_EQ(result.status, 7);
    EXPECT_EQ(result.output, "out\nerr\n");

    ASSERT_TRUE(psCmdExecute(u"head -c 20000000 /dev/zero", result, Program::Output::capture).ok());
    EXPECT_EQ(result.output.size(), 20'000'000u);
}

TEST(Commands, thatDoNotStartAreReported) {
    TestMachine machine;
    TestMessages messages;
    ProgramResult result;
    EXPECT_EQ(psCmdExecute(Program{{u"no-such-program"}}, result), rc::notStarted);
    EXPECT_TRUE(messages.shows("KMQ2720E")) << messages.shown();
    EXPECT_EQ(psCmdExecute(Program{}, result), rc::invalidParameter);
    EXPECT_EQ(psCmdExecuteAsUser(Program{{u"id"}}, u"", Secret("x"), result), rc::invalidParameter);
}

TEST(Commands, aFileReplacedAtTheNextStartIsNeverMissing) {
    TestMachine machine;
    machine.write("old.dll", "old");
    machine.write("new.dll", "new");
    ASSERT_TRUE(psReplaceOnReboot(u"C:\\old.dll", u"C:\\new.dll").ok());
    EXPECT_EQ(machine.read("old.dll"), "old");
    std::filesystem::remove(machine.linuxPath("new.dll"));
    applyPendingRenames();
    EXPECT_EQ(machine.read("old.dll"), "old") << "the new file was gone";

    machine.write("new.dll", "new");
    ASSERT_TRUE(psReplaceOnReboot(u"C:\\old.dll", u"C:\\new.dll").ok());
    EXPECT_EQ(applyPendingRenames(), 0u);
    EXPECT_EQ(machine.read("old.dll"), "new");
    EXPECT_FALSE(machine.exists("new.dll"));
}

TEST(Processes, areFoundByNumberAndName) {
    EXPECT_TRUE(psIsProcessAlive(static_cast<std::uint32_t>(getpid())));
    EXPECT_FALSE(psIsProcessAlive(0x7FFFFFF0));
    EXPECT_TRUE(psIsProcessRunningByName(u"system_test"));
    EXPECT_FALSE(psIsProcessRunningByName(u"System_Test"));
    std::string_view state;
    EXPECT_EQ(psCheckServiceStatus(u"MSiSCSI", state), Rc(6571));
    EXPECT_EQ(state, "Unknown");
}

// Knows one user of a domain, and says why others are refused.
class OneUser : public LogonCheck {
public:
    DWORD check(std::u16string_view user, std::u16string_view domain, std::u16string_view password) override {
        if (user != u"root") return 1909;  // locked
        return domain == u"DOM" && password == u"right" ? 0 : 1326;
    }
};

TEST(Users, areCheckedWithTheirDomain) {
    TestMachine machine;
    OneUser users;
    const Present<LogonCheck> present(users);
    const std::u16string longDomain(5000, u'd');
    EXPECT_EQ(psValidateWindowsUser(u"root", Secret("right")), Rc(6516)) << "no domain";
    EXPECT_EQ(psValidateWindowsUser(machine.machine().computerName() + u"\\root", Secret("right")), Rc(6516))
        << "an account of this computer";
    EXPECT_EQ(psValidateWindowsUser(longDomain + u"\\root", Secret("right")), Rc(6516));
    Impersonation as;
    EXPECT_TRUE(psImpersonateUser(as, longDomain + u"\\root", Secret("right")).failed());
    EXPECT_TRUE(psImpersonateUser(as, u"DOM\\root", Secret("wrong")).failed());
    std::u16string name;
    EXPECT_TRUE(psGetOwnerEx(name).ok());
    EXPECT_NE(name.find(u'\\'), std::u16string::npos);
    EXPECT_EQ(psIsUserInAdminGroup(), geteuid() == 0);
}

}  // namespace
}  // namespace zar
