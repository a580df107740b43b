#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/strings.h"
#include "disks/vhdx/codes.h"
#include "disks/vhdx/test_disks.h"
#include "localdb/codes.h"
#include "platform/security/access_list.h"
#include "platform/text/text.h"
#include "system/machine/test_network.h"
#include "vm/described/backup_note.h"
#include "vm/described/chosen_machines.h"
#include "vm/described/codes.h"
#include "vm/described/folder_host.h"
#include "vm/described/hyperv_api.h"
#include "vm/described/volumes_and_shares.h"

namespace zar {
namespace {

constexpr std::u16string_view id = u"0A0B0C0D-1111-2222-3333-444455556666";

class FolderHostTest : public testing::Test {
protected:
    FolderHostTest() {
        std::filesystem::create_directories(machine_.folder() + "/machine/outside");
        std::ofstream(machine_.folder() + "/machine/outside/host")
            << "host Folder\nmachines " << at("") << "\n";
        offerFolderHost(services_);
    }

    std::string at(const std::string& name) const { return machine_.linuxPath("vms/" + name); }
    static std::u16string path(std::u16string_view name) { return u"C:\\vms\\" + std::u16string(name); }

    void makeDisk(const std::string& name, std::uint64_t size = 3 << 20) {
        std::filesystem::create_directories(std::filesystem::path(at(name)).parent_path());
        NewVhdx disk;
        disk.size = size;
        std::u16string windows = windowsPathOf(at(name));
        ASSERT_TRUE(VhdxFile::create(windows, disk).ok());
    }
    MachineRecords machines(std::u16string_view name = u"*") {
        MachineRecords found;
        std::unique_ptr<HyperVApi> host;
        EXPECT_EQ(psCreateHyperVWMIObject(host), Rc());
        if (!host) return found;
        EXPECT_EQ(host->QueryVirtualMachines(name, {.disks = true}, found), Rc());
        return found;
    }

    TestMachine machine_;
    ManagementServices services_;
    Present<ManagementServices> present_{services_};
};

TEST_F(FolderHostTest, aFolderWithDisksIsAMachine) {
    makeDisk("web/Virtual Hard Disks/system.vhdx");
    makeChild(path(u"web\\Virtual Hard Disks\\system_1.avhdx"),
              path(u"web\\Virtual Hard Disks\\system.vhdx"));
    makeDisk("web/Virtual Hard Disks/data.vhdx");
    machine_.write("vms/web/Virtual Machines/0A0B0C0D-1111-2222-3333-444455556666.vmcx", "theirs");
    makeDisk("copied/disk.vhdx");
    machine_.write("vms/letters/a.txt", "no machine");

    const MachineRecords all = machines();
    ASSERT_EQ(all.size(), 2u);
    EXPECT_EQ(all[0]->vssCaption, u"copied");
    EXPECT_EQ(all[0]->guidName.size(), id.size());
    const WMIVM& web = *all[1];
    EXPECT_EQ(web.guidName, id);
    EXPECT_EQ(web.FatalErrors, Rc());
    EXPECT_EQ(web.BacktoFullRC, rc::neverBackedUp);
    EXPECT_TRUE(web.configFilePath.ends_with(u".vmcx"));
    ASSERT_EQ(web.VirtualDisks.size(), 2u);
    ASSERT_EQ(web.VirtualDisks[1].subDisks.size(), 2u);
    EXPECT_EQ(web.VirtualDisks[1].subDisks[1].path, path(u"web\\Virtual Hard Disks\\system_1.avhdx"));
}

TEST_F(FolderHostTest, whatKeepsAMachineFromBackupIsTold) {
    makeDisk("orphan/base.vhdx");
    makeChild(path(u"orphan\\child.avhdx"), path(u"orphan\\base.vhdx"));
    std::filesystem::remove(at("orphan/base.vhdx"));
    machine_.write("vms/other/disk.vhdx", "of another format");
    makeDisk("large/disk.vhdx", std::uint64_t{3} << 40);
    makeDisk("a:b/disk.vhdx");
    makeDisk("gone/disk.vhdx");
    machine_.write(
        "vms/gone/Virtual Machines/0A0B0C0D-1111-2222-3333-444455556666.xml",
        "<zarmachine memory=\"2048\" processors=\"2\"><disk file=\"..\\lost.vhdx\"/></zarmachine>");
    const struct {
        std::u16string_view name;
        Rc unfit;
    } cases[] = {
        {u"orphan", rc::parentDiskMissing}, {u"other", rc::notVhdx},        {u"large", rc::diskAbove2TB},
        {u"a:b", rc::nameNotAllowed},       {u"gone", rc::diskFileMissing},
    };
    for (const auto& c : cases) {
        const MachineRecords found = machines(c.name);
        ASSERT_EQ(found.size(), 1u) << toUtf8(c.name);
        EXPECT_EQ(found[0]->FatalErrors, c.unfit) << toUtf8(c.name);
    }
    EXPECT_EQ(machines().size(), std::size(cases));
}

TEST_F(FolderHostTest, namesAreData) {
    for (const char* name : {"it's", "100%", "a_b", "axb", "[x]", "x"})
        makeDisk(name + std::string("/disk.vhdx"));
    for (const std::u16string_view name : {u"it's", u"100%", u"a_b", u"[x]"}) {
        const MachineRecords found = machines(name);
        ASSERT_EQ(found.size(), 1u) << toUtf8(name);
        EXPECT_EQ(found[0]->vssCaption, name);
    }
    EXPECT_EQ(machines(u"a?b").size(), 2u);
    EXPECT_TRUE(machines(u"' or Name LIKE '%").empty());
}

TEST_F(FolderHostTest, theLastBackupTellsWhatIsNew) {
    makeDisk("web/disk.vhdx");
    makeChild(path(u"web\\1.avhdx"), path(u"web\\disk.vhdx"));
    const auto note = [&](const char16_t* file) {
        VhdxFile first, last;
        ASSERT_TRUE(first.open(path(u"web\\disk.vhdx")).ok());
        ASSERT_TRUE(last.open(path(file)).ok());
        const BackupNote backup{
            dateGetCurrentUtc(),
            {{first.path(), first.facts().data, false}, {last.path(), last.facts().data, true}}};
        ASSERT_TRUE(writeBackupNote(machines()[0]->guidName, u"web", backup).ok());
    };
    note(u"web\\1.avhdx");
    makeChild(path(u"web\\2.avhdx"), path(u"web\\1.avhdx"));
    MachineRecords found = machines();
    EXPECT_EQ(found[0]->BacktoFullRC, Rc());
    EXPECT_FALSE(found[0]->LastBackupTime.isZero());
    const auto& files = found[0]->VirtualDisks.at(0).subDisks;
    ASSERT_EQ(files.size(), 3u);
    EXPECT_TRUE(files[2].bIncremental);
    EXPECT_FALSE(files[1].bIncremental);

    std::filesystem::remove(at("web/2.avhdx"));
    std::filesystem::remove(at("web/1.avhdx"));
    EXPECT_EQ(machines()[0]->BacktoFullRC, rc::takenBack);
}

TEST_F(FolderHostTest, theHostTellsWhatItCouldGive) {
    makeDisk("web/disk.vhdx");
    machine_.write("vms/web/Virtual Machines/0A0B0C0D-1111-2222-3333-444455556666.xml",
                   "<zarmachine memory=\"2048\" processors=\"2\"/>");
    std::unique_ptr<HyperVApi> host;
    ASSERT_TRUE(psCreateHyperVWMIObject(host).ok());
    const MachineRecords web = machines();
    std::uint64_t processors = 0;
    HyperVApi::Memory memory;
    HyperVApi::Range range;
    EXPECT_TRUE(host->GetAmountOfvCPUOfGuest(*web[0], processors).ok());
    EXPECT_EQ(processors, 2u);
    EXPECT_TRUE(host->GetAmountOfMemmoryOfGuest(*web[0], memory).ok());
    EXPECT_EQ(memory.startup, 2048u);
    EXPECT_TRUE(host->GetResourceMinMaxIncrement(HyperVApi::Resource::memory, range).ok());
    EXPECT_EQ(range.minimum, 32u);
    EXPECT_GT(range.maximum, 32u);
    EXPECT_EQ(range.increment, 2u);
    std::u16string folder;
    EXPECT_TRUE(host->GetDefaultValue(1, folder).ok());
    EXPECT_FALSE(folder.empty()) << "where new disks go";
    EXPECT_EQ(host->GetDefaultValue(10, folder), rc::invalidParameter);
    HyperVApi::Fitted fitted;
    ASSERT_TRUE(host->ModifyCPUsIfNeeded(*web[0], fitted).ok());
    EXPECT_TRUE(host->SetCPUSettingsOfGuest(*web[0], 1000000).ok());
    EXPECT_TRUE(host->SetMemorySettingsOfGuest(*web[0], 16).ok());
    ASSERT_TRUE(psCreateHyperVWMIObject(host).ok()) << "tells what has been written";
    EXPECT_TRUE(host->ModifyCPUsIfNeeded(*web[0], fitted).ok());
    EXPECT_EQ(std::pair(fitted.before, fitted.now), std::pair(std::uint64_t{1000000}, std::uint64_t{1}));
    EXPECT_TRUE(host->ModifyMemoryIfNeeded(*web[0], fitted).ok());
    EXPECT_EQ(std::pair(fitted.before, fitted.now), std::pair(std::uint64_t{16}, std::uint64_t{32}));
    EXPECT_TRUE(wmiChangeHyperVName(*host, u"shop", *web[0]).ok());
    EXPECT_TRUE(std::filesystem::exists(at("shop/disk.vhdx")));
    EXPECT_TRUE(host->powerOnVM(*web[0], 2).failed()) << "nobody runs these machines here";

    EXPECT_EQ(psCreateHyperVWMIObject(host, u"OTHER"), rc::namespaceMissing);
}

TEST_F(FolderHostTest, chosenMachinesThatAreGoneAreNamed) {
    makeDisk("web/disk.vhdx");
    makeDisk("shop/disk.vhdx");
    std::unique_ptr<HyperVApi> host;
    ASSERT_TRUE(psCreateHyperVWMIObject(host).ok());
    MachineRecords all = machines();
    for (const auto& machine : all) machine->IncrementalOn = false;
    std::u16string lower = all[0]->guidName;
    StrLwr(lower);
    HyperVComponentInfo chosen[] = {
        {lower, u"shop", true}, {std::u16string(id), u"gone", true}, {all[1]->guidName, u"web", false}};
    EXPECT_EQ(psSetHyperVIncremental(*host, chosen, all, true), rc::machineNotListed);
    EXPECT_TRUE(all[0]->IncrementalOn);
    EXPECT_FALSE(all[1]->IncrementalOn) << "nobody has chosen it";
    EXPECT_EQ(wmiVerifySelectedVMList(chosen, all), std::vector<std::u16string>{u"gone"});
    EXPECT_TRUE(chosen[0].selected);
    EXPECT_FALSE(chosen[1].selected);
    EXPECT_EQ(psSetHyperVIncremental(*host, chosen, all, false), Rc());
}

// A host whose one method begins a job.
class JobHost : public ManagementNamespace {
public:
    JobHost() {
        ManagementObject& job = add(u"Msvm_ConcreteJob", u"job");
        job.properties = {{u"JobState", std::uint64_t{4}}, {u"ErrorCode", std::uint64_t{0}}};
        job_ = &job;
        add(u"Msvm_ComputerSystem", u"web");
        addMethod(u"RequestStateChange", [](auto, const ManagementObject&, ManagementObject& out) {
            out.properties = {{u"ReturnValue", std::uint64_t{4096}}, {u"Job", std::u16string(u"job")}};
            return S_OK;
        });
    }
    void end(std::uint64_t state, std::uint64_t error) {
        job_->properties = {{u"JobState", state}, {u"ErrorCode", error}};
    }

private:
    ManagementObject* job_;
};

TEST(HyperVJobs, endAsTheHostSays) {
    constexpr std::uint64_t completed = 7, killed = 9;
    const struct {
        std::uint64_t state, error;
        Rc result;
    } cases[] = {{completed, 0, Rc()},
                 {killed, 0, rc::refused},
                 {completed, 32775, rc::wrongMachineState},
                 {4, 0, rc::jobRunsOn}};
    for (const auto& c : cases) {
        ManagementServices services;
        const Present<ManagementServices> present(services);
        const auto table = std::make_shared<JobHost>();
        services.offer(std::u16string(hostNamespace), [&](std::shared_ptr<ManagementNamespace>& opened) {
            opened = table;
            return S_OK;
        });
        HyperVApi host;
        ASSERT_TRUE(host.connect().ok());
        std::vector<std::int64_t> pauses;
        host.sleep = [&](std::chrono::milliseconds time) {
            pauses.push_back(time.count());
            if (pauses.size() == 3) table->end(c.state, c.error);
        };
        WMIVM web;
        web.WMISystemPath = u"web";
        EXPECT_EQ(host.powerOnVM(web, 2), c.result) << c.state;
        EXPECT_EQ(pauses.size(), c.state == 4 ? 21u : 3u);
        EXPECT_EQ(pauses[2], 4000);
    }
}

TEST(Shares, areForOneAccount) {
    TestNetwork network;
    const Present<NetworkTable> present(network);
    WMIGetVolumes shares;
    EXPECT_EQ(shares.connect(u"OTHER"), rc::hostNotReached);
    ASSERT_TRUE(shares.connect().ok());
    EXPECT_EQ(shares.CreateShare("back", "C:\\back", u""), rc::invalidParameter);
    EXPECT_TRUE(shares.CreateShare("back", "C:\\back", u"nobody of that name").failed());
    EXPECT_TRUE(network.extraShares.empty());
    ASSERT_TRUE(shares.CreateShare("back", "C:\\back", u"root").ok());
    SecurityBytes list;
    BOOL there = FALSE;
    ASSERT_TRUE(GetSecurityDescriptorDacl(network.extraShares.at(0).security, &there, &list));
    const auto entries = readAccessList(list);
    ASSERT_TRUE(there && entries && entries->size() == 1);
    EXPECT_EQ(entries->front().sid, accountByName(u"root")->sid);
    EXPECT_TRUE(shares.DeleteShare("back").ok());
    EXPECT_EQ(shares.DeleteShare("back"), rc::pathNotFound);
}

TEST(ManagementTime, isReadAtUtc) {
    dsDate time;
    ASSERT_TRUE(psConvertUTCTimeStringToGMT(u"20260301003000.000000+060", time).ok());
    EXPECT_EQ(time, dsDate(2026, 2, 28, 23, 30, 0));
    EXPECT_EQ(managementTime(time), u"20260228233000.000000+000");
    EXPECT_TRUE(psConvertUTCTimeStringToGMT(u"20261301003000.000000+060", time).failed());
}

}  // namespace
}  // namespace zar
