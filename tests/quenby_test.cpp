// Volumes that the product Quenby protects on other machines. A small program stands in for its shell: it
// obeys the same commands, and its repositories are folders.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "base/codes.h"
#include "engine/test_engine.h"
#include "image/quenby/quenby_backup.h"
#include "image/quenby/quenby_scripts.h"
#include "platform/registry/registry.h"
#include "session/codes.h"
#include "session/sign_on/password_utilities.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

constexpr std::string_view shell = R"--(#!/bin/sh
# In "dump" beside it stand server, repository, policy, client and volume; snapshots lie in REPOSITORY/CLIENT.
own=$(dirname "$0") drive=$(dirname "$0")/../..
echo "$*" >>"$own/calls"
here() { printf '%s' "$1" | sed 's/^[A-Z]://; s,\\,/,g; s,^,'"$drive"','; }
command="$2 $3"; shift 3
while [ $# -gt 0 ]; do
    case $1 in
        -rep) rep=$2 ;; -file) file=$2 ;; -target) target=$(here "$2") ;; -server) server=$2 ;;
        -volume) volume=$2 ;; -pass) cat "$(here "$2")" >>"$own/logins"; stat -c %a "$(here "$2")" >>"$own/logins" ;;
    esac
    shift
done
case $command in
    "mount dump") grep -F "$rep" "$own/dump" >"$(here "$file")" ;;
    "mount add")
        [ -d "$target" ] && exit 5
        mkdir -p "$(dirname "$target")"
        cp -r "$(here "$rep")/$server" "$target" || exit 19 ;;
    "mount del") rm -r "$target" && exit 10 || exit 11 ;;
esac
)--";

class Quenby : public testing::Test {
protected:
    Quenby() {
        set(u"SOFTWARE\\OKV\\Quenby", u"InstallPath", u"C:\\quenby");
        for (const char16_t* service : {u"QuenbyMount", u"QuenbyServer"})
            set(std::u16string(u"SYSTEM\\CurrentControlSet\\Services\\") + service, u"x", u"");
        engine.machine().write("quenby/shell/QuenbyShell.exe", shell);
        engine.machine().write("quenby/mount/QuenbyMount.exe", "");
        std::filesystem::permissions(engine.machine().linuxPath("quenby/shell/QuenbyShell.exe"),
                                     std::filesystem::perms::owner_all);
        const std::string repository = "C:\\ProgramData\\Velmar\\KRV\\Quenby\\server";
        std::string dump;
        for (const char* row : {"daily\tweb1\tC:\\", "daily\twebsrv1[WEB]\tC:\\", "daily\tsrv1\tC:\\",
                                "daily\tsrv1\tD:\\", "weekly\tsrv1\tE:\\"})
            dump += "QSERVER\t" + repository + "\t" + row + "\n";
        engine.machine().write("quenby/shell/dump", dump);
        for (const char* client : {"web1", "websrv1[WEB]", "srv1"})
            engine.machine().write("ProgramData/Velmar/KRV/Quenby/server/" + std::string(client) + "/file",
                                   client);
    }

    static void set(const std::u16string& key, const std::u16string& name, const std::u16string& text) {
        HKEY handle = nullptr;
        DWORD error = 0;
        ASSERT_TRUE(RegCreatePathEx(HKEY_LOCAL_MACHINE, key, handle, error));
        EXPECT_TRUE(
            setRegValue(handle, name, text.c_str(), REG_SZ, static_cast<DWORD>(text.size() + 1) * 2, error));
        RegCloseKey(handle);
    }
    static void setOptions(const std::u16string& policies, const std::u16string& clients,
                           const std::u16string& volumes) {
        EXPECT_EQ(optCurrentSet()->change([&](clientOptions& options) {
            options.qjServer = u"qserver";
            options.qjPolicyName = policies;
            options.qjClientName = clients;
            options.qjVolumeName = volumes;
            return Rc();
        }),
                  Rc());
    }
    static void keepLogin() {
        EXPECT_EQ(
            pswdFSetOtherPswd(StoredKind::snapshotServer, u"QSERVER", {u"dom : anna", Secret("hidden")}),
            Rc());
    }

    TestEngine engine;
};

TEST_F(Quenby, whatOptionsNameMustGoTogether) {
    const struct {
        std::u16string policies, clients, volumes;
        const char* told;
    } cases[] = {
        {u"", u"", u"", "Option QJPolicyName is missing"},
        {u"a", u"", u"C:", "without a client"},
        {u"1,2,3,4,5,6,7,8,9,10,11", u"", u"", "Option QJPolicyName is missing or not valid"},
        {u"a, b", u"srv1", u"", "Options QJClientName and QJPolicyName"},
        {u"a", u"b,c", u"C:", "Options QJVolumeName and QJClientName"},
    };
    QjRequest request;
    setOptions(u"a", u"", u"");
    EXPECT_EQ(qjBackupInit(request), rc::invalidParameter);
    EXPECT_TRUE(engine.shows("No password is stored for server qserver")) << engine.shown();
    keepLogin();
    for (const auto& one : cases) {
        setOptions(one.policies, one.clients, one.volumes);
        EXPECT_EQ(qjBackupInit(request), rc::invalidParameter) << one.told;
        EXPECT_TRUE(engine.shows(one.told)) << one.told << "\n" << engine.shown();
    }
    setOptions(u"daily , weekly", u"", u"");
    EXPECT_EQ(qjBackupInit(request), Rc());
    EXPECT_EQ(request.policies, (std::vector<std::u16string>{u"daily", u"weekly"}));
}

TEST_F(Quenby, machinesAreMountedAndDismounted) {
    keepLogin();
    setOptions(u"DAILY,none", u"", u"");
    QjRequest request;
    ASSERT_EQ(qjBackupInit(request), Rc()) << engine.shown();
    std::vector<QuenbyMachine> machines;
    ASSERT_EQ(qjGetQJClientList(request, machines), Rc());
    ASSERT_EQ(machines.size(), 3u) << engine.shown();  // "srv1" is not lost behind "websrv1"
    EXPECT_TRUE(engine.shows("Policy 'none' was not found")) << engine.shown();
    EXPECT_EQ(machines[1].krvNodeName, u"WEB");
    EXPECT_EQ(machines[1].vmName, u"websrv1");
    QuenbyMachine& last = machines[2];
    EXPECT_EQ(last.krvNodeName, u"srv1");
    const std::string mounted = toUtf8(last.vmMountpointDirStringfilelevel).substr(3);
    std::string place = mounted + "\\D";
    std::ranges::replace(place, '\\', '/');
    EXPECT_EQ(engine.machine().read(place + "/file"), "srv1");

    const std::string calls = engine.machine().read("quenby/shell/calls");
    EXPECT_EQ(calls.find("hidden"), std::string::npos) << "a password among the arguments: " << calls;
    EXPECT_TRUE(engine.machine().read("quenby/shell/logins").starts_with("anna\nhidden\ndom\n600\n"));
    EXPECT_TRUE(std::filesystem::is_empty(engine.machine().linuxPath("QuenbyKRVScripts")));

    last.vmFSList = {{u"C:", u"", last.vmMountpointDirStringfilelevel + u"\\C"},
                     {u"E:", u"", last.vmMountpointDirStringfilelevel + u"\\E"}};
    EXPECT_EQ(qjEndOffloadMount(last), rc::refused);
    EXPECT_TRUE(engine.shows("E: could not be dismounted")) << engine.shown();
    EXPECT_TRUE(engine.machine().exists(place));
    const std::u16string staging =
        last.vmMountpointDirString.substr(0, last.vmMountpointDirString.find(u"\\krvQuenbyDir"));
    EXPECT_EQ(qjCleanupLingeringMounts(staging), Rc());
    EXPECT_FALSE(engine.machine().exists(place));
}

TEST_F(Quenby, hubsHaveRepositoriesOfTheirOwn) {
    Rc rc;
    const auto quenby = psQuenbyHlpr::instance(rc);
    ASSERT_TRUE(quenby);
    std::vector<std::u16string> found;
    EXPECT_EQ(quenby->getHubLocations(found), Rc());
    EXPECT_TRUE(found.empty());
    engine.machine().write("quenby/drhub/QuenbyDRHubServer.ini",
                           "[hub]\r\n FTPRootPath = C:\\one\\ \r\nFTPRootPath=C:\\two\r\n");
    EXPECT_EQ(quenby->getHubLocations(found), Rc());
    EXPECT_EQ(found, (std::vector<std::u16string>{u"C:\\one", u"C:\\two"}));

    set(u"SYSTEM\\CurrentControlSet\\Services\\QuenbyDRHubServer", u"x", u"");
    engine.machine().write("one/REP_other/x", "");
    engine.machine().write("two/REP_Main/x", "");
    keepLogin();
    setOptions(u"daily", u"", u"");
    QjRequest request;
    EXPECT_EQ(qjBackupInit(request), rc::invalidParameter);  // no branch
    EXPECT_EQ(
        optCurrentSet()->change([](clientOptions& options) { return options.qjBranch = u"main", Rc(); }),
        Rc());
    EXPECT_EQ(qjBackupInit(request), Rc()) << engine.shown();
    EXPECT_EQ(request.repository, u"C:\\two\\REP_Main");
}

TEST_F(Quenby, schedulesGetScriptsWithoutPasswords) {
    Rc rc;
    const auto quenby = psQuenbyHlpr::instance(rc);
    ASSERT_TRUE(quenby);
    KrvScripts scripts{.repositoryDir = u"C:\\rep",
                       .policy = u"daily",
                       .client = u"my srv",
                       .volumes = u"[C:\\, D:\\]",
                       .serverNodeName = u"QJ NODE"};
    ASSERT_EQ(createKrvScripts(*quenby, scripts), Rc());
    const std::string directory = "QuenbyKRVScripts/daily/my_srv/";
    const std::string mount = engine.machine().read(directory + "C/mount.bat");
    EXPECT_TRUE(
        mount.starts_with("@echo off\nrem \nrem MOUNTING THE 'C:\\' VOLUME BEFORE THE BACKUP\n"
                          "echo>>\"C:\\QuenbyKRVScripts\\daily\\my_srv\\C\\Mount.log\" ***"))
        << mount;
    EXPECT_NE(mount.find("-target \"C:\\QuenbyMountedVolumes\\daily\\my_srv\\C\" -policy \"daily\""),
              mount.npos)
        << mount;
    const std::string backup = engine.machine().read(directory + "D/krv.bat");
    EXPECT_NE(backup.find("\nzarc.exe Incremental \"D:\\*\" -sub=yes -asnode=my_srv -snapshotroot="),
              backup.npos)
        << backup;
    for (const std::string name : {"C/dismount.bat", "D/scheduler.bat"})
        EXPECT_EQ(engine.machine().read(directory + name).find('{'), std::string::npos);

    // No command interpreter for them is here, and nothing secret stays.
    scripts.runScheduler = true;
    EXPECT_EQ(createKrvScripts(*quenby, scripts), rc::unexpected);
    scripts.adminId = u"anna";
    scripts.adminPassword = scripts.clientNodePassword = Secret("hidden");
    EXPECT_EQ(createKrvScripts(*quenby, scripts), rc::refused);
    EXPECT_EQ(
        std::distance(std::filesystem::directory_iterator(engine.machine().linuxPath(directory + "C")), {}),
        4);

    for (const char16_t* bad : {u"a\" & del", u"..\\a", u""}) {
        scripts.policy = bad;
        EXPECT_EQ(createKrvScripts(*quenby, scripts), rc::unexpected);
    }
    scripts.policy = u"daily";
    scripts.serverNodeName.clear();
    EXPECT_EQ(createKrvScripts(*quenby, scripts), Rc(423));
}

}  // namespace
}  // namespace zar
