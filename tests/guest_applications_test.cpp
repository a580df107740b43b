// Databases of Windows machines stand still for a backup: against a guest that a folder plays.
#include <gtest/gtest.h>

#include <regex>
#include <thread>

#include "engine/test_engine.h"
#include "folder_windows_guest.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/password_utilities.h"
#include "settings/client_options.h"
#include "storage/test_server.h"
#include "system/machine/installation.h"
#include "vm/backup/codes.h"
#include "vm/backup/machine_backup.h"
#include "vm/guest/codes.h"
#include "vm/model/test_host.h"

namespace zar {
namespace {

using namespace std::string_literals;
using Steps = std::vector<std::string>;

class GuestApplicationsTest : public ::testing::Test {
protected:
    GuestApplicationsTest() {
        writeGuestPrograms(engine.machine());
        for (const char16_t* const entry : {u"ALLVM", u"WEB"})
            EXPECT_TRUE(pswdFSetOtherPswd(StoredKind::vmGuest, entry, {u"anna", Secret("secret")}).ok());
        tools.makeGuest = guest.maker();
        tools.installation = u"C:\\programs";
        describeWindows(machine, u"web");
    }

    TestEngine engine{"COMMMETHOD TSMEM\nVMBACKDIR C:\\machines\nINCLUDE.VMKRVVSS web\n",
                      {"-TESTFLAGS=VMSCAN_ALLVM"}};
    WindowsGuest guest{engine.machine().linuxPath("guest")};
    GuestMarks marks{std::chrono::milliseconds(1)};
    AcmTools tools{marks};
    viEntry machine{};
    const MachineFolder folder{u"C:\\machines", u"web", u"1"};
};

TEST_F(GuestApplicationsTest, standStillForTheSnapshotAndLeaveNothing) {
    for (const std::string temp : {"C:\\Temp", "C:\\My Temp & more"}) {
        guest.variables["TEMP"] = temp;
        engine.machine().write("guest/My", "somebody's");
        std::filesystem::create_directories(guest.at(temp));
        const std::size_t before = guest.steps().size();
        ACM acm(machine, folder, tools);
        ASSERT_EQ(acm.Init({"disk-2"}), Rc()) << engine.shown();
        EXPECT_EQ(acm.detected(), guestApp::sql2008 | guestApp::sql2014);
        EXPECT_EQ(acm.Freeze(), Rc());
        EXPECT_EQ(acm.Thaw(), Rc());
        EXPECT_EQ(acm.Complete(true, false, nullptr, nullptr), Rc());
        EXPECT_EQ(acm.CleanUp(false), Rc());
        Steps steps = guest.steps();
        steps.erase(steps.begin(), steps.begin() + static_cast<long>(before));
        std::erase(steps, "BackupMon.exe UpdateVMStillInUse");
        EXPECT_EQ(steps, (Steps{"mkdir", "BackupMon.exe MarkVMInUse", "DeleteACMFiles.bat", "CheckEnv.exe",
                                "cscript.exe", "ProxyBAServer.exe", "DummyBAProxy.exe", "REG",
                                "ProxyBAClient.exe PreConsistency", "thaw", "ProxyBAClient.exe PostSnapshot",
                                "KrvMSSqlLogTruncation.bat", "DeleteACMFiles.bat", "rmdir"}));
        EXPECT_TRUE(std::filesystem::is_empty(guest.at(temp)));
        EXPECT_TRUE(engine.machine().exists("guest/My"));
        EXPECT_FALSE(engine.machine().exists("machines/web-1/vmkrvvss"));
    }
}

TEST_F(GuestApplicationsTest, areNotWaitedForLongerThanTheOptionsSay) {
    EXPECT_EQ(optCurrentSet()->change([](clientOptions& options) {
        options.vmTimeout = 1;
        return Rc();
    }),
              Rc());
    guest.afterFreeze = "working on it";
    ACM acm(machine, folder, tools);
    ASSERT_EQ(acm.Init({}), Rc());
    EXPECT_EQ(acm.Freeze(), rc::freezeFailed);
    EXPECT_EQ(acm.Thaw(), Rc());
}

TEST_F(GuestApplicationsTest, goOnWhateverFails) {
    struct {
        const char *frozen, *thawed;
        Rc freeze, thaw;
    } const cases[] = {{"Freeze failed", "thaw successful", rc::freezeFailed, {}},
                       {"Freeze timeout", "thaw successful", rc::freezeFailed, {}},
                       {"Freeze succeeded", "thaw failed", {}, rc::thawFailed},
                       {"Freeze succeeded", "snapshot timeout", {}, rc::thawFailed}};
    for (const auto& c : cases) {
        guest.afterFreeze = c.frozen;
        guest.afterThaw = c.thawed;
        guest.variables["KRV_VM_SNAP_STATE"] = "Freeze succeeded";  // of yesterday
        ACM acm(machine, folder, tools);
        ASSERT_EQ(acm.Init({}), Rc());
        EXPECT_EQ(acm.Freeze(), c.freeze) << c.frozen;
        EXPECT_EQ(acm.Thaw(), c.thaw) << c.thawed;
    }
    const std::size_t thawed = guest.count("thaw");
    {
        ACM forgotten(machine, folder, tools);
        ASSERT_EQ(forgotten.Init({}), Rc());
        (void)forgotten.Freeze();
    }
    EXPECT_EQ(guest.count("thaw"), thawed + 1);
    EXPECT_TRUE(std::filesystem::is_empty(guest.at("C:\\Temp")));
}

TEST_F(GuestApplicationsTest, keepTheirLogsAfterABackupThatFailed) {
    ACM acm(machine, folder, tools);
    ASSERT_EQ(acm.Init({}), Rc());
    EXPECT_EQ(acm.Complete(false, false, nullptr, nullptr), Rc());
    EXPECT_EQ(acm.Complete(true, true, nullptr, nullptr), Rc());
    EXPECT_EQ(guest.count("KrvMSSqlLogTruncation.bat"), 0u);
    guest.afterCut = "one was in use";
    EXPECT_EQ(acm.Complete(true, false, nullptr, nullptr), rc::completionFailed);
}

TEST_F(GuestApplicationsTest, areLeftToWhoIsThereFirst) {
    engine.machine().write("guest/Temp/KRV/BackupHeartBeat.txt", "theirs");
    engine.machine().write("guest/Temp/KRVSCAN/BackupHeartBeat.txt", "theirs");
    EXPECT_EQ(ACM(machine, folder, tools).Init({}), rc::guestTaken);
    EXPECT_EQ(ACM(machine, folder, tools).InitVMScan(nullptr), rc::guestNotMarked);
    for (const char* const place : {"KRV", "KRVSCAN"})
        EXPECT_EQ(engine.machine().read(std::string("guest/Temp/") + place + "/BackupHeartBeat.txt"),
                  "theirs");
    EXPECT_EQ(guest.count("rmdir"), 0u);
}

TEST_F(GuestApplicationsTest, areFoundByAScan) {
    ACM acm(machine, folder, tools);
    ASSERT_EQ(acm.InitVMScan(nullptr), Rc()) << engine.shown();
    EXPECT_EQ(acm.GetAppsDetected(),
              u"MS SQL:2008:Microsoft SQL Server 2008, MS SQL:2014:Microsoft SQL Server 2014");
    EXPECT_EQ(acm.GetGuestGuid(), u"1234");
    EXPECT_EQ(acm.CleanUpVMScan(false), Rc());
    EXPECT_TRUE(std::filesystem::is_empty(guest.at("C:\\Temp")));
    machine.vmPowerState = host::powerState::off;
    const std::size_t steps = guest.steps().size();
    EXPECT_EQ(ACM(machine, folder, tools).InitVMScan(nullptr), rc::machineNotRunning);
    EXPECT_EQ(guest.steps().size(), steps);
}

// The programs for guests, and Wine, which needs neither a display nor an installation of its own for them.
class Wine {
public:
    explicit Wine(const TestMachine& machine) : folder_(machine.linuxPath("wine")) {
        std::filesystem::create_directories(drive() / "windows");
        std::ofstream(folder_ / ".update-timestamp") << "disable\n";
        const std::filesystem::path libraries("/usr/lib/x86_64-linux-gnu/wine/x86_64-windows");
        std::filesystem::create_directory_symlink(libraries, drive() / "windows/system32");
        isThere_ = std::filesystem::exists(libraries) && psFileExists(psGetGuestProgramDir() + u"vmkrvvss");
        if (isThere_) (void)inside("/usr/lib/wine/wineserver -p");  // who begins while it ends fails
    }
    ~Wine() { (void)inside("/usr/lib/wine/wineserver -k"); }

    bool isThere() const { return isThere_; }
    std::filesystem::path drive() const { return folder_ / "drive_c"; }
    std::int32_t run(const std::string& command, const std::string& parameters) const {
        const std::string words = std::regex_replace(parameters, std::regex(R"(\\)"), R"(\\)");
        // On a busy computer Wine sometimes ends with 1 before the program has begun.
        std::int32_t status = 1;
        for (int tries = 5; tries > 0 && status == 1; --tries)
            status = inside("/usr/lib/wine/wine64 '" + command + "' " + words);
        return status;
    }

private:
    std::int32_t inside(const std::string& command) const {
        const int status = std::system(("cd / && env -i HOME='" + folder_.string() + "' TMPDIR='" +
                                        folder_.string() + "' WINEPREFIX='" + folder_.string() +
                                        "' WINEDEBUG=-all " + command + " >/dev/null 2>&1")
                                           .c_str());
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    const std::filesystem::path folder_;
    bool isThere_ = false;
};

TEST_F(GuestApplicationsTest, areFoundByTheProgramsThemselves) {
    const Wine wine(engine.machine());
    if (!wine.isThere()) {
        ASSERT_EQ(std::getenv("CI"), nullptr);
        GTEST_SKIP() << "needs wine64 and gcc-mingw-w64-x86-64-win32";
    }
    WindowsGuest windows(wine.drive());
    windows.runs = [&](const std::string& command, const std::string& parameters) {
        return wine.run(command, parameters);
    };
    const AcmTools installed{marks, windows.maker()};
    const auto scanned = [&] {
        ACM acm(machine, folder, installed);
        EXPECT_EQ(acm.InitVMScan(nullptr), Rc()) << engine.shown();
        const std::u16string found = acm.GetAppsDetected() + u'|' + acm.GetGuestGuid();
        EXPECT_EQ(acm.CleanUpVMScan(false), Rc());
        EXPECT_TRUE(std::filesystem::is_empty(windows.at("C:\\Temp")));
        return toUtf8(found);
    };
    EXPECT_EQ(scanned(), "|");

    const std::string microsoft = "HKLM\\SOFTWARE\\Microsoft\\", system = "HKLM\\SYSTEM\\CurrentControlSet\\",
                      instances = '"' + microsoft + R"(Microsoft SQL Server\Instance Names\SQL")";
    for (const std::string& value :
         {"HKLM\\SOFTWARE\\Velmar\\Guid /v Velmarguid /t REG_BINARY /d 00112233445566778899aabbccddeeff"s,
          instances + " /v OLD /d MSSQL10_50.OLD", instances + " /v SHOP /d MSSQL12.SHOP",
          instances + " /v NEW /d MSSQL13.NEW",  // has no name in reports
          microsoft + "ExchangeServer\\v14\\Setup /v MsiProductMajor /t REG_DWORD /d 14",
          microsoft + "ExchangeServer\\v15\\Setup /v MsiProductMajor /t REG_DWORD /d 15",
          microsoft + "ExchangeServer\\v15\\Setup /v MsiProductMinor /t REG_DWORD /d 2",
          system + "Services\\MSExchangeIS /v Start /t REG_DWORD /d 2",
          system + "Control\\ProductOptions /v ProductType /d LanmanNT"})
        ASSERT_EQ(wine.run("reg.exe", "add " + value + " /f"), 0) << value;
    EXPECT_EQ(scanned(),
              "MS Active Directory:2008 R2:Windows Server 2008 R2 Active Directory Domain Controller, "
              "MS SQL:2014:Microsoft SQL Server 2014, MS SQL:2008 R2:Microsoft SQL Server 2008 R2, "
              "MS Exchange:2010:Microsoft Exchange Server 2010|00112233-4455-6677-8899-aabbccddeeff");

    // Another computer is at work there, or was.
    const std::filesystem::path mark = windows.at("C:\\Temp\\KRVSCAN\\BackupHeartBeat.txt");
    std::filesystem::create_directories(mark.parent_path());
    std::ofstream(mark) << "theirs";
    EXPECT_EQ(ACM(machine, folder, installed).InitVMScan(nullptr), rc::guestNotMarked);
    EXPECT_TRUE(std::filesystem::exists(mark));
    std::filesystem::last_write_time(mark, std::filesystem::last_write_time(mark) - std::chrono::minutes(11));
    scanned();
}

// Wine has no service for snapshots: the programs say so, and what Windows would ask is there.
TEST_F(GuestApplicationsTest, areToldByTheProgramsWhenNothingStandsStill) {
    const Wine wine(engine.machine());
    if (!wine.isThere()) {
        ASSERT_EQ(std::getenv("CI"), nullptr);
        GTEST_SKIP() << "needs wine64 and gcc-mingw-w64-x86-64-win32";
    }
    std::filesystem::copy(LinuxPath(psGetGuestProgramDir() + u"vmkrvvss").c_str(), wine.drive() / "KRV");
    EXPECT_EQ(wine.run("C:\\KRV\\ProxyBAClient.exe", "PreConsistency 1"), 1);
    EXPECT_EQ(wine.run("reg.exe", "query HKCU\\Environment /v KRV_VM_SNAP_STATE"), 0);
    EXPECT_EQ(wine.run("regsvr32.exe", "/s C:\\KRV\\KrvVmwareDpVSS.dll"), 0);
    EXPECT_EQ(
        wine.run("reg.exe", "query HKLM\\SOFTWARE\\Classes\\AppID\\{5C1F7A04-3D1B-4F0E-9A64-0E5D2B7C91A3}"),
        0);
}

TEST_F(GuestApplicationsTest, areNotAskedForWhereNothingCanBeDone) {
    machine.guestFullName.put(u"Debian GNU/Linux 12");
    EXPECT_EQ(ACM(machine, folder, tools).Init({}), rc::guestUnprotected);
    machine.guestFullName.put(u"Microsoft Windows 10 (64-bit)");
    EXPECT_EQ(ACM(machine, folder, tools).Init({}), rc::guestUnprotected);
    describeWindows(machine, u"web");
    guest.report = "OSmajor=6\nOSminor=1\nAD=1\n";
    EXPECT_EQ(ACM(machine, folder, tools).Init({}), rc::guestUnprotected);
    tools.installation = u"C:\\elsewhere";
    EXPECT_EQ(ACM(machine, folder, tools).Init({}), rc::guestUnprotected);
}

TEST_F(GuestApplicationsTest, ofTenMachinesAtOnceAreKeptApart) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 10; ++i)
        threads.emplace_back([&, i] {
            const std::string name = "web" + std::to_string(i);
            WindowsGuest own(engine.machine().linuxPath(name));
            AcmTools ownTools{marks, own.maker(), tools.installation};
            viEntry one{};
            describeWindows(one, toUtf16(name));
            const MachineFolder place(u"C:\\machines", toUtf16(name), u"1");
            ACM acm(one, place, ownTools);
            EXPECT_EQ(acm.Init({name}), Rc());
            std::ifstream settings(own.at("C:\\Temp\\KRV\\vmkrvvss.ini"));
            const std::string text(std::istreambuf_iterator<char>(settings), {});
            EXPECT_EQ(text, "trace:no\nexclude.vmdisk:" + name + " \n");
            EXPECT_EQ(acm.Freeze(), Rc());
            EXPECT_EQ(acm.Thaw(), Rc());
            own.waitFor("BackupMon.exe UpdateVMStillInUse", 3);
            EXPECT_EQ(acm.CleanUp(false), Rc());
        });
    for (std::thread& thread : threads) thread.join();
}

// --- A whole backup, with a host that is made up ---

WindowsGuest* playedGuest = nullptr;
host::ObjectStore* store = nullptr;

Reference referenceTo(const std::string& type) {
    auto* const object = store->make<host::ManagedObjectReference>();
    object->type = object->value = type;
    return object;
}

class WholeBackup : public GuestApplicationsTest, protected ApplicationProtection {
protected:
    WholeBackup() {
        playedGuest = &guest;
        store = &store_;
        session->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
        visdkFunctionTable& functions = fake.functions;
        functions.visdkCreateUniqueVmSnapshotMoRef = [](VimBinding*, const std::string&, const std::string&,
                                                        Reference, Reference& snapshot, std::int32_t, bool) {
            playedGuest->happens("snapshot");
            snapshot = referenceTo("VirtualMachineSnapshot");
            return Rc();
        };
        // It copies the disks first.
        functions.visdkGetVMDKHardwareDeviceInfo = [](VimBinding*, Reference of, std::vector<VmDiskDevice>&,
                                                      const VmDisks*) {
            if (copiesLeft == 0 || of->type != "VirtualMachineSnapshot") return Rc();
            playedGuest->happens("copy");
            return --copiesLeft == 0 ? Rc() : Rc(rc::timedOut);
        };
        functions.visdkGetVmSnapshotMoRef = [](VimBinding*, const std::string&, Reference) {
            return isLost ? nullptr : referenceTo("VirtualMachineSnapshot");
        };
        functions.visdkCopyFileFromDatastore = [](VimBinding*, const std::string&, const std::u16string&) {
            return Rc(rc::notFound);
        };
        functions.visdkGetObjectProperties = [](VimBinding*, Reference, std::int32_t,
                                                const std::vector<std::string>& paths,
                                                host::Answer<host::ObjectContents>& answer) {
            if (paths.size() < 2) return Rc();
            auto* const config = store->make<host::VirtualMachineConfigInfo>();
            config->name = "web";
            config->uuid = "1-2";
            config->changeVersion = changeVersion;
            auto* const content = store->make<host::ObjectContent>();
            for (const host::HostObject* const value :
                 {static_cast<const host::HostObject*>(config),
                  static_cast<const host::HostObject*>(store->make<host::VirtualMachineConfigSummary>()),
                  static_cast<const host::HostObject*>(store->make<host::ArrayOfVirtualDevice>())}) {
                auto* const property = store->make<host::DynamicProperty>();
                property->val = value;
                content->propSet.push_back(property);
            }
            answer = std::make_shared<host::ObjectContents>(1, content);
            return Rc();
        };
        fake.begin();
        about.apiType = "VirtualCenter";
        about.apiVersion = about.version = "6.0";
        service.about = &about;
        binding.serviceContent = &service;
        fake.library.binding = &binding;
        machine.vmMoRefP = referenceTo("VirtualMachine");
    }

    Rc begin(const viEntry& one, const MachineFolder& place, const std::vector<std::string>& disks,
             std::unique_ptr<GuestApplications>& found) override {
        auto acm = std::make_unique<ACM>(one, place, tools);
        const Rc rc = acm->Init(disks);
        if (rc.ok()) found = std::move(acm);
        return rc;
    }
    Rc backUp(VmOperation operation = VmOperation::ifFull) {
        MachineNews news{[this](VmMessageKind, const std::u16string& text) {
                             said += toUtf8(text);
                             return Rc();
                         },
                         [](std::uint64_t, double) { return Rc(); }};
        EXPECT_EQ(utility.vmStartUtilityThread(), Rc());
        const Rc rc = vmVddkBackupVM({machine, operation, session, utility, news});
        utility.vmEndUtilityThread();
        return rc;
    }
    Steps stepsOfMoment() const {
        Steps steps = guest.steps();
        std::erase_if(steps, [](const std::string& step) {
            return step != "snapshot" && step != "copy" && step != "thaw" &&
                   !step.starts_with("ProxyBAClient") && step != "KrvMSSqlLogTruncation.bat" &&
                   step != "rmdir";
        });
        return steps;
    }

    static inline bool isLost = false;
    static inline int copiesLeft = 0;
    static inline std::string changeVersion;
    host::ObjectStore store_;
    host::AboutInfo about;
    host::ServiceContent service;
    VimBinding binding;
    FakeHost fake;
    TestStorageServer server;
    std::shared_ptr<SessionObject> session = new_SessionObject();
    DiskUtilityThread utility;
    Present<ApplicationProtection> present{*this};
    std::string said;
};

TEST_F(WholeBackup, holdsTheDatabasesForItsSnapshot) {
    isLost = false;
    EXPECT_EQ(backUp(), Rc()) << said << engine.shown();
    EXPECT_EQ(stepsOfMoment(),
              (Steps{"ProxyBAClient.exe PreConsistency", "snapshot", "thaw", "ProxyBAClient.exe PostSnapshot",
                     "KrvMSSqlLogTruncation.bat", "rmdir"}));
    EXPECT_NE(said.find("stood still"), said.npos) << said;
}

TEST_F(WholeBackup, letsThemGoBeforeTheDisksAreCopied) {
    isLost = false;
    copiesLeft = 2;
    EXPECT_EQ(backUp(), Rc()) << said << engine.shown();
    EXPECT_EQ(stepsOfMoment(),
              (Steps{"ProxyBAClient.exe PreConsistency", "snapshot", "thaw", "copy", "copy",
                     "ProxyBAClient.exe PostSnapshot", "KrvMSSqlLogTruncation.bat", "rmdir"}));
}

TEST_F(WholeBackup, knowsAHostThatIsTooOldForAScan) {
    about.apiVersion = "4.1";
    EXPECT_EQ(ACM(machine, folder, tools).InitVMScan(nullptr), rc::hostTooOld);
}

TEST_F(WholeBackup, ofATemplateIsMadeOnceForEachStateOfIt) {
    isLost = false;
    machine.isTemplate = 1;
    changeVersion = "first";
    EXPECT_NE(backUp(), Rc());
    EXPECT_NE(said.find("VMENABLETEMPLATEBACKUPS"), said.npos) << said;
    EXPECT_EQ(optCurrentSet()->change([](clientOptions& options) {
        options.vmEnableTemplateBackups = true;
        return Rc();
    }),
              Rc());
    const auto snapshots = [&] { return std::ranges::count(guest.steps(), std::string("snapshot")); };
    for (const char* const version : {"first", "first", "second", "second"}) {
        const bool isNew = changeVersion != version || snapshots() == 0;
        const auto before = snapshots();
        changeVersion = version;
        EXPECT_EQ(backUp(VmOperation::ifIncr), Rc()) << said << engine.shown();
        EXPECT_EQ(snapshots() - before, isNew ? 1 : 0) << version;
    }
    changeVersion.clear();
}

TEST_F(WholeBackup, thatFailsLeavesTheirLogs) {
    isLost = true;  // somebody has ended the snapshot
    EXPECT_NE(backUp(), Rc());
    EXPECT_EQ(stepsOfMoment(), (Steps{"ProxyBAClient.exe PreConsistency", "snapshot", "thaw", "rmdir"}))
        << said;
}

}  // namespace
}  // namespace zar
