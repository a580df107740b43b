/*
 * Tests the text and bytes of SIDs, the lookup of accounts, privileges, and acting as another
 * user. Lookups run against the accounts of the machine itself and count on root being there with
 * number 0. The impersonation test needs root and an account called nobody, and is skipped for
 * other users. It logs on through a password check of its own, so no real password is involved.
 */
#include "platform/security/accounts.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/processes/process.h"
#include "platform/test_machine.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

// Accepts one password for whatever user and domain, so the logon test depends on the password
// alone.
class OnePassword : public LogonCheck {
public:
    DWORD check(std::u16string_view, std::u16string_view, std::u16string_view password) override {
        return password == u"right" ? 0 : ERROR_LOGON_FAILURE;
    }
};

TEST(Sids, haveTextAndBytes) {
    struct {
        Sid sid;
        std::u16string_view text;
    } const cases[] = {{Sid(5, {21, 100, 200, 300, 1001}), u"S-1-5-21-100-200-300-1001"},
                       {administrators(), u"S-1-5-32-544"},
                       {Sid(0x010203040506, {0xFFFFFFFF}), u"S-1-0x010203040506-4294967295"},
                       {sidOfUser(1000), u"S-1-22-1-1000"}};
    // An authority that needs more than 32 bits is written in hexadecimal, a smaller one in
    // decimal. Each case must survive the way to bytes and back, and a SID that lacks its last
    // byte must not be read at all.
    for (const auto& c : cases) {
        EXPECT_EQ(c.sid.text(), c.text);
        const std::vector<BYTE> bytes = c.sid.bytes();
        EXPECT_EQ(bytes.size(), c.sid.size());
        EXPECT_EQ(Sid::parse(bytes), c.sid);
        EXPECT_EQ(Sid::parse(std::span(bytes).first(bytes.size() - 1)), std::nullopt);
    }
    EXPECT_EQ(Sid::fromText(u"S-1-5-32-544"), administrators());
    // The last one is 2 to the power of 32, one more than a part can hold; 4294967295 in the cases
    // above still fits.
    for (const std::u16string_view wrong :
         {u"", u"S-1-", u"S-1-5", u"S-1-5-", u"S-1-5-x", u"S-1-5-4294967296"})
        EXPECT_EQ(Sid::fromText(wrong), std::nullopt) << toUtf8(wrong);
    EXPECT_EQ(uidOf(sidOfUser(7)), 7u);
    // User 7 and group 7 have different SIDs, so a group is never taken for the user with its
    // number.
    EXPECT_EQ(uidOf(sidOfGroup(7)), std::nullopt);
    EXPECT_EQ(gidOf(sidOfGroup(7)), 7u);
}

TEST(Accounts, areFoundByNameAndSid) {
    TestMachine machine;
    const std::u16string computer = machine.machine().computerName();
    const auto root = accountByName(u"root");
    ASSERT_TRUE(root);
    EXPECT_EQ(root->sid, sidOfUser(0));
    EXPECT_EQ(root->domain, computer);
    EXPECT_EQ(accountByName(computer + u"\\root")->sid, sidOfUser(0));
    EXPECT_EQ(accountByName(u"BUILTIN\\administrators")->sid, administrators());
    EXPECT_EQ(accountBySid(sidOfUser(0))->name, u"root");
    // A known name under a foreign domain must not fall back to the local account.
    EXPECT_FALSE(accountByName(u"OTHERDOMAIN\\root"));
    EXPECT_EQ(GetLastError(), ERROR_NONE_MAPPED);
    // It counts on no account having this number.
    EXPECT_FALSE(accountBySid(sidOfUser(3'999'999'999)));

    DWORD sidSize = 0;
    DWORD domainSize = 0;
    DWORD use = 0;
    // The first call has no buffers and only asks for the sizes, which the second call then uses.
    EXPECT_FALSE(LookupAccountNameW(nullptr, u"root", nullptr, &sidSize, nullptr, &domainSize, &use));
    EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
    std::vector<BYTE> sid(sidSize);
    std::u16string domain(domainSize, u'\0');
    ASSERT_TRUE(LookupAccountNameW(nullptr, u"root", sid.data(), &sidSize, domain.data(), &domainSize, &use));
    EXPECT_EQ(Sid::parse(sid), sidOfUser(0));
    // 1 is SidTypeUser.
    EXPECT_EQ(use, 1u);
}

TEST(Accounts, privilegesFollowTheProcess) {
    for (const std::u16string_view always : {u"SeBackupPrivilege", u"SeRestorePrivilege"})
        EXPECT_EQ(setProcessSecurityPrivilege(always), ERROR_SUCCESS);
    // This one is granted to root only, while the two above must work for everybody.
    EXPECT_EQ(setProcessSecurityPrivilege(u"SeDebugPrivilege") == ERROR_SUCCESS, geteuid() == 0);
    EXPECT_EQ(setProcessSecurityPrivilege(u"SeNoSuchPrivilege"), ERROR_NO_SUCH_PRIVILEGE);
    HANDLE token = nullptr;
    ASSERT_TRUE(OpenProcessToken(GetCurrentProcess(), 0, &token));
    TOKEN_PRIVILEGES wanted = {1, {{{}, SE_PRIVILEGE_ENABLED}}};
    ASSERT_TRUE(LookupPrivilegeValueW(nullptr, u"SeBackupPrivilege", &wanted.Privileges[0].Luid));
    EXPECT_TRUE(AdjustTokenPrivileges(token, FALSE, &wanted));
    // AdjustTokenPrivileges can return TRUE without having set everything, so the last error has
    // to be looked at as well.
    EXPECT_EQ(GetLastError(), ERROR_SUCCESS);
    CloseHandle(token);
}

TEST(Impersonation, holdsForTheThreadAlone) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    TestMachine machine;
    machine.write("secret", "x");
    // The folder is opened to all, so that it is the mode of the file, 0600, that keeps nobody
    // out.
    chmod(machine.folder().c_str(), 0755);
    chmod(machine.linuxPath("secret").c_str(), 0600);
    OnePassword check;
    const Present<LogonCheck> present(check);
    HANDLE token = nullptr;
    EXPECT_FALSE(LogonUserW(u"nobody", nullptr, u"wrong", LOGON32_LOGON_INTERACTIVE, 0, &token));
    EXPECT_EQ(GetLastError(), ERROR_LOGON_FAILURE);
    ASSERT_TRUE(LogonUserW(u"nobody", u"", u"right", LOGON32_LOGON_INTERACTIVE, 0, &token));

    ASSERT_TRUE(ImpersonateLoggedOnUser(token));
    WCHAR name[32];
    DWORD size = 32;
    EXPECT_TRUE(GetUserNameW(name, &size));
    EXPECT_EQ(std::u16string(name), u"nobody");
    // Six letters and the closing null.
    EXPECT_EQ(size, 7u);
    EXPECT_EQ(machine.read("secret"), "");
    // A new Linux thread starts with the rights of the one that made it, so it has to revert
    // first. It then reads the file while the outer thread, checked again after join(), still
    // can't.
    std::thread([&] {
        EXPECT_TRUE(RevertToSelf());
        EXPECT_EQ(machine.read("secret"), "x");
    }).join();
    EXPECT_EQ(machine.read("secret"), "");
    EXPECT_TRUE(RevertToSelf());
    EXPECT_EQ(machine.read("secret"), "x");
    EXPECT_EQ(tokenUser(), sidOfUser(0));

    // This thread is root again by now, so the name that `id` prints can only come from the token
    // given to the program.
    Program program = commandLine(u"id -un");
    program.output = Program::Output::capture;
    program.user = token;
    const auto result = run(program);
    ASSERT_TRUE(result) << GetLastError();
    EXPECT_EQ(result->output, "nobody\n");
    CloseHandle(token);
}

}  // namespace
}  // namespace zar
