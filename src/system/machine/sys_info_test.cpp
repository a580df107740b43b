// What the machine is, and what of Windows is missing on it.
#include "system/machine/sys_info.h"
#include "base/codes.h"
#include "system/codes.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <optional>

#include "base/trace/trace_flags.h"
#include "platform/registry/registry.h"
#include "platform/system_info.h"
#include "platform/test_machine.h"
#include "settings/current_options.h"
#include "system/machine/companion_products.h"
#include "system/machine/directory_overrides.h"
#include "system/machine/file_subsystem.h"
#include "system/machine/installation.h"
#include "system/machine/system_objects.h"
#include "system/plugins/snapshot_providers.h"
#include "system/plugins/storage_agent.h"

#include "platform/network/directory_service.h"
#include "platform/security/crypt.h"
#include "settings/client_options.h"

namespace zar {
namespace {

// Creates the key below HKEY_LOCAL_MACHINE if need be and stores one REG_SZ value in it. A failed
// ASSERT_TRUE leaves this helper alone: the test that called it is marked as failed but runs on
// without the value.
void writeText(const std::u16string& key, const std::u16string& name, const std::u16string& text) {
    HKEY handle = nullptr;
    DWORD error = 0;
    ASSERT_TRUE(RegCreatePathEx(HKEY_LOCAL_MACHINE, key, handle, error)) << error;
    // The size is in bytes and includes the closing null: "C:\opt\zar" has 10 characters, so (10 +
    // 1) * 2 = 22 bytes are stored.
    EXPECT_TRUE(
        setRegValue(handle, name, text.c_str(), REG_SZ, static_cast<DWORD>(text.size() + 1) * 2, error));
    RegCloseKey(handle);
}

// Gathers the facts into a local object and makes that one current, so psGetSysInfo() answers from
// it until the test ends.
TEST(SysInfo, tellsMachineAndUser) {
    TestMachine machine;
    EXPECT_EQ(psGetSysInfo().osLevel, u"6.03") << "known without an engine";
    SystemInfo info;
    info.gather();
    const Present<SystemInfo> present(info);
    EXPECT_EQ(psGetSysInfo().szComputerName, machine.machine().computerName());
    EXPECT_EQ(psGetSysInfo().wProductType, ProductType::server);
    EXPECT_FALSE(psGetSysInfo().isDomainController);
    EXPECT_TRUE(psGetSysInfo().guidStatus.ok());
    EXPECT_TRUE(psGetSysInfo().szUserSid.starts_with(u"S-1-"));
    EXPECT_TRUE(psSysInfoInit(ProgramType::backup).ok());
    // backup is 1 and restore is 2, so 3 means that both were granted. security (4) and debug (8)
    // are masked out, since the engine may start without them.
    EXPECT_EQ(info.privilegesMask & 3, 3);
    setTestFlag(TEST_SKIPVSSASR, false);

    clientOptions options;
    options.runAsService = true;
    psSysInfoSettle(options);
    // A service has nobody to ask, so settling must end in Replace::no; asrMode stays off because
    // this machine isn't being rebuilt.
    EXPECT_EQ(options.replace, Replace::no);
    EXPECT_FALSE(options.asrMode);
}

// Optional libraries may be absent without init() or startupError showing a failure. Callers have
// to ask isLoaded() or test the function pointer before they use such a library.
TEST(FileSubsystem, libraryMissingIsANormalAnswer) {
    TestMachine machine;
    FileSubsystem subsystem;
    const Present<FileSubsystem> present(subsystem);
    EXPECT_TRUE(subsystem.init().ok());
    EXPECT_TRUE(subsystem.startupError.ok());
    EXPECT_TRUE(subsystem.libraries.isLoaded(SystemLibrary::versions));
    EXPECT_FALSE(subsystem.libraries.isLoaded(SystemLibrary::shadowCopy));
    EXPECT_EQ(subsystem.libraries.function<void()>(SystemLibrary::com, "CoUninitialize"), nullptr);
    // File names are appended straight to this directory, so the closing backslash is part of what
    // init() promises.
    EXPECT_TRUE(subsystem.temporaryDirectory.ends_with(u'\\'));
    EXPECT_TRUE(psFsInfoIsObjectPresent(systemObject::registry));
    for (const std::uint32_t kind : {systemObject::sysFiles, systemObject::wmi, systemObject::rsm,
                                     systemObject::certServerDb, systemObject::clusterDb, 0x10u})
        EXPECT_FALSE(psFsInfoIsObjectPresent(kind)) << kind;
}

// The two libraries fail in different ways. Without ad_dll.dll init() still succeeds and the cause
// is kept in startupError and startupErrorText; an incomplete Version.dll makes init() itself
// fail.
TEST(FileSubsystem, needsTwoLibraries) {
    TestMachine machine;
    {
        // With an empty list of functions the library counts as missing, not as incomplete. The
        // inner block takes this replacement away before the next one is set up.
        const LibraryInPlace none(u"ad_dll.dll", {});
        FileSubsystem subsystem;
        EXPECT_TRUE(subsystem.init().ok());
        EXPECT_EQ(subsystem.startupError, rc::libraryMissing);
        EXPECT_EQ(subsystem.startupErrorText, u"ad_dll.dll");
    }
    // One of the eight names that are required of Version.dll is there, so seven are missing. The
    // address of setenv merely has to be non-null, as nothing calls it here.
    const LibraryFunction few[] = {exported("VerQueryValueW", &setenv)};
    const LibraryInPlace incomplete(u"Version.dll", few);
    EXPECT_EQ(FileSubsystem().init(), rc::functionMissing);
}

TEST(Installation, isFoundInEnvironmentAndRegistry) {
    TestMachine machine;
    EXPECT_EQ(psGetKRVDir(), std::nullopt);
    // The path is stored without a closing backslash and comes back with one, so callers can
    // append a file name directly.
    writeText(u"SOFTWARE\\OKV\\VELK\\CurrentVersion\\BackupClient", u"Path", u"C:\\opt\\zar");
    EXPECT_EQ(psGetRegInstallPath(InstalledPart::backupClient), u"C:\\opt\\zar\\");
    EXPECT_EQ(psGetZarDir(), u"C:\\opt\\zar\\");
    EXPECT_EQ(psGetVCBInstallLocation(), std::nullopt);
    // An empty InstallPath counts as none. For Consolidated Backup the search then goes on to the
    // Wow6432Node key and finds D:\vcb; for the Converter there is no second entry, so the answer
    // is nullopt.
    writeText(u"SOFTWARE\\VMware, Inc.\\VMware Converter", u"InstallPath", u"");
    writeText(u"SOFTWARE\\VMware, Inc.\\VMware Consolidated Backup", u"InstallPath", u"");
    writeText(u"SOFTWARE\\Wow6432Node\\VMware, Inc.\\VMware Consolidated Backup", u"InstallPath", u"D:\\vcb");
    EXPECT_EQ(psGetVCBInstallLocation(), u"D:\\vcb\\");
    EXPECT_EQ(psGetVCBConverterInstallLocation(), std::nullopt);

    // The service's key alone doesn't prove that the shell is there. The answer turns to true once
    // InstallPath is known and QuenbyShell.exe lies in the shell directory below it.
    writeText(u"SYSTEM\\CurrentControlSet\\Services\\QuenbyServer", u"x", u"");
    EXPECT_FALSE(psQuenbyShellExists());
    writeText(u"SOFTWARE\\OKV\\Quenby", u"InstallPath", u"C:\\q\\");
    machine.write("q/shell/QuenbyShell.exe", "");
    EXPECT_TRUE(psQuenbyShellExists());
    EXPECT_FALSE(psIsQuenbyMountInstalled());

    // Entries have to be compared whole: C:\a is contained in C:\ab, yet must still be added. The
    // second C:\a is a true duplicate and leaves the list as it is.
    for (const char16_t* directory : {u"C:\\ab", u"C:\\a", u"C:\\b", u"C:\\a"})
        EXPECT_TRUE(psUpdateEnv(u"ZAR_TEST_LIST", directory).ok());
    EXPECT_EQ(environmentVariable(u"ZAR_TEST_LIST"), u"C:\\ab;C:\\a;C:\\b");
    // 32760 characters alone would fit into the 32767 that Windows allows for a variable, but with
    // the 15 that are already in the list they don't.
    EXPECT_EQ(psUpdateEnv(u"ZAR_TEST_LIST", std::u16string(32760, u'x')), rc::refused);
    // The environment belongs to the process and would carry the list over into later tests.
    unsetenv("ZAR_TEST_LIST");
}

// A directory service that knows the node at two servers.
int start(int, int, AdSession* session, int) {
    *session = session;
    // Zero means success in these fake functions. The session handed out is the address of the
    // caller's own variable: non-null, and with nothing for end() to release.
    return 0;
}
int end(AdSession) {
    return 0;
}
// "none" stands between two servers that know the node, so the search must get past a server with
// no match.
int servers(AdSession, std::vector<std::string>& names) {
    names = {"one", "none", "two"};
    return 0;
}
int nodes(AdSession, const std::string& server, std::vector<std::string>& names) {
    // "other" comes first and "node1" is in lower case, while the option says NODE1: the caller
    // has to look through all names and ignore case. For "none" the call succeeds with nothing
    // added.
    if (server != "none") names = {"other", "node1"};
    return 0;
}
// Address and port are filled in even where -1 is returned, so the return value decides, not the
// strings. TCP/IP thus works for "one" and fails for "two", which leaves named pipes for the
// latter.
int tcp(AdSession, const std::string& server, std::string& address, std::string& port) {
    address = "10.0.0.1";
    port = "1600";
    return server == "one" ? 0 : -1;
}
int pipe(AdSession, const std::string&, std::string& name) {
    name = "\\\\.\\pipe\\two";
    return 0;
}

TEST(DirectoryOverrides, takeTheLastServerThatKnowsTheNode) {
    TestMachine machine;
    clientOptions options;
    options.nodeName = u"NODE1";
    {
        FileSubsystem subsystem;
        const Present<FileSubsystem> present(subsystem);
        ASSERT_TRUE(subsystem.init().ok());
        // A failure must leave the communication method as it was, so that the client can go on
        // with its own options.
        EXPECT_TRUE(psUseDirectoryOverrides(options).failed()) << "no domain here";
        EXPECT_EQ(options.commMethod, CommMethod::tcpip);
    }
    // Six of the nine functions listed for ad_dll.dll are supplied. init() succeeds all the same,
    // so an incomplete directory library doesn't stop the start.
    const LibraryFunction functions[] = {
        exported("krvAdSessionStart", &start),        exported("krvAdSessionEnd", &end),
        exported("krvAdGetKRVServerlistA", &servers), exported("krvAdGetKRVNodeInfolistA", &nodes),
        exported("krvAdgetTcpInfoA", &tcp),           exported("krvAdgetNamedPipeInfoA", &pipe),
    };
    const LibraryInPlace library(u"ad_dll.dll", functions);
    FileSubsystem subsystem;
    const Present<FileSubsystem> present(subsystem);
    ASSERT_TRUE(subsystem.init().ok());
    EXPECT_TRUE(psUseDirectoryOverrides(options).ok());
    // Address and port stay set although named pipes win in the end: the last server's method is
    // put beside the earlier values and doesn't clear them.
    EXPECT_EQ(options.tcpServerAddress, u"10.0.0.1");
    EXPECT_EQ(options.tcpPort, 1600);
    EXPECT_EQ(options.commMethod, CommMethod::namedPipes);
    EXPECT_EQ(options.namedPipeName, u"\\\\.\\pipe\\two");
}

TEST(SnapshotProviders, comeFromTheRegistry) {
    TestMachine machine;
    ProviderAnswer answer;
    // With nothing registered, the provider that is handed in comes back as the answer: none gives
    // none here, and vss gives vss for the image feature below.
    EXPECT_TRUE(
        psQuerySnapshotProviderForFeature(SnapshotFeature::openFiles, SnapshotProvider::none, answer).ok());
    EXPECT_EQ(answer.provider, SnapshotProvider::none);
    EXPECT_TRUE(
        psQuerySnapshotProviderForFeature(SnapshotFeature::image, SnapshotProvider::vss, answer).ok());
    EXPECT_EQ(answer.provider, SnapshotProvider::vss);
    // After this the query that gave none above gives ruru with the same arguments, so a recorded
    // registration outweighs the provider handed in.
    EXPECT_TRUE(psSnapshotFeatureRegister(Registration::record, SnapshotFeature::openFiles).ok());
    EXPECT_TRUE(
        psQuerySnapshotProviderForFeature(SnapshotFeature::openFiles, SnapshotProvider::none, answer).ok());
    EXPECT_EQ(answer.provider, SnapshotProvider::ruru);
    EXPECT_TRUE(answer.legacy);
    EXPECT_TRUE(psSnapshotFeatureRegister(Registration::remove, SnapshotFeature::openFiles).ok());
}

TEST(StorageAgent, deciphersItsPassword) {
    TestMachine machine;
    StorageAgent agent;
    EXPECT_EQ(psGetOKVPellucidInfo(agent), rc::refused) << "nothing configured";

    // What the provider's configuration does, with a key made up for this test.
    const std::u16string key = u"00000000-1111-2222-3333-444444444444";
    std::u16string secret = u"Geheim-\x00FC";
    HCRYPTPROV context = nullptr;
    HCRYPTHASH hash = nullptr;
    HCRYPTKEY cipher = nullptr;
    ASSERT_TRUE(CryptAcquireContextW(&context, nullptr, nullptr, PROV_RSA_FULL, CRYPT_VERIFYCONTEXT));
    ASSERT_TRUE(CryptCreateHash(context, CALG_MD5, nullptr, 0, &hash));
    // The hash covers the 36 characters of the key as UTF-16, 36 * 2 = 72 bytes, without the
    // closing null. One byte more or less would derive another cipher key.
    ASSERT_TRUE(CryptHashData(hash, reinterpret_cast<const BYTE*>(key.data()), 72, 0));
    ASSERT_TRUE(CryptDeriveKey(context, CALG_RC4, hash, CRYPT_EXPORTABLE, &cipher));
    DWORD size = static_cast<DWORD>(secret.size() * 2);
    // RC4 is a stream cipher, so the result is as long as the input. The eight characters are
    // encrypted in place within their 16 bytes and the buffer needn't grow.
    ASSERT_TRUE(CryptEncrypt(cipher, nullptr, true, 0, reinterpret_cast<BYTE*>(secret.data()), &size, size));
    // Key and hash belong to the context, so they are destroyed before it is released.
    CryptDestroyKey(cipher);
    CryptDestroyHash(hash);
    CryptReleaseContext(context, 0);

    const std::u16string provider = u"SOFTWARE\\OKV\\OKV Pellucid QZN Hardware Provider for VSS VDS";
    writeText(provider, u"cimomHost", u"ds1");
    // The encrypted units are no longer text and may contain nulls. writeText() takes the length
    // from the string itself, so nothing is cut off.
    writeText(provider, u"secret", secret);
    writeText(u"SOFTWARE\\OKV\\VELK\\CurrentVersion\\BackupClient", u"ProviderKey", key);
    EXPECT_TRUE(psGetOKVPellucidInfo(agent).ok());
    EXPECT_EQ(agent.cimomHost, u"ds1");
    // No copy rate was written above, so 50 is the default.
    EXPECT_EQ(agent.cimomCopyRate, 50u);
    // The password went in as UTF-16 and is revealed as UTF-8: U+00FC becomes the two bytes C3 BC.
    EXPECT_EQ(agent.cimomSecret.reveal(), "Geheim-\xC3\xBC");
}

// Answers queries about one hotfix.
class OneHotfix : public ManagementQueries {
public:
    Rc count(std::u16string_view, std::u16string_view query, std::size_t& objects) override {
        // Looks at the end of the query alone, which lets the last check below tell whether a
        // quote in the name got into the query unchanged.
        objects = query.ends_with(u"HotFixID='KB1'") ? 1 : 0;
        return {};
    }
};

TEST(Hotfixes, areAskedForByName) {
    // Without a ManagementQueries object the answer is a plain false; a caller can't tell it from
    // a hotfix that isn't installed.
    EXPECT_FALSE(psIsHotfixInstalled(u"KB1")) << "nobody to ask";
    OneHotfix queries;
    const Present<ManagementQueries> present(queries);
    EXPECT_TRUE(psIsHotfixInstalled(u"KB1"));
    // Pasted in as it stands, this name would make the query end in HotFixID='KB1' and count one
    // object. A name with quotes must not be able to add a condition.
    EXPECT_FALSE(psIsHotfixInstalled(u"KB2' or HotFixID='KB1"));
}

}  // namespace
}  // namespace zar
