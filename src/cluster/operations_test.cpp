// What changes a cluster, against one of three nodes that a text describes.
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <fstream>

#include "base/codes.h"
#include "base/threads/threads.h"
#include "cluster/database.h"
#include "cluster/groups.h"
#include "cluster/maintenance.h"
#include "cluster/nodes.h"
#include "cluster/properties.h"
#include "cluster/restore_checks.h"
#include "cluster/scheduler_resource.h"
#include "cluster/snapshot_restore.h"
#include "cluster/test_cluster.h"
#include "cluster/virtual_machines.h"
#include "cluster/waiting.h"
#include "platform/cluster/described_cluster.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/test_disk.h"
#include "system/machine/sys_info.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
using Texts = std::vector<std::u16string>;

// Waits take no time, and are counted.
class NoWaiting : public ClusterClock {
public:
    // Success every time lets the polling loops run to their limits without delay.
    Rc wait(std::chrono::milliseconds time) override {
        waited += time;
        return {};
    }
    // Adds up over the clock's whole life, so a test that checks it needs a clock of its own.
    std::chrono::milliseconds waited{};

private:
    Present<ClusterClock> present_{*this};
};

std::string with(std::string text, const std::string& line, const std::string& more) {
    // The line break is part of the search, so "type      Virtual Machine" does not match the
    // longer "type      Virtual Machine Configuration". The text before it is not checked, and the
    // first match wins.
    const std::size_t at = text.find(line + "\n");
    EXPECT_NE(at, text.npos) << line;
    return text.insert(at + line.size() + 1, more + "\n");
}

// Points into the living description, so each call sees the present state. It is null when there
// is no such resource, which the tests use to check that one is gone.
ClusterItem* resource(std::u16string_view name) {
    return describedCluster()->find(clusterItem::resource, name);
}
bool unwatched(std::u16string_view name) {
    // The resource has to exist, as the pointer is not checked.
    return resource(name)->maintenance.inMaintenance != 0;
}

// --- Maintenance ---

TEST(ClusterMaintenanceMode, isEnteredAndLeft) {
    NoWaiting clock;
    // Makes the disk with signature 0x22, which is "Index Disk", refuse maintenance.
    TestCluster cluster(with(threeNodes, "signature 0x22", "maintain echo 5; exit 1"));
    EXPECT_EQ(psSetClusterMaintMode(u"Books Disk", MaintenanceMode::normal, true), Rc());
    EXPECT_TRUE(unwatched(u"Books Disk"));
    // The extended mode is entered straight from the normal one, without leaving that first.
    EXPECT_EQ(psSetClusterMaintMode(u"Books Disk", MaintenanceMode::extended, true), Rc());
    EXPECT_EQ(resource(u"Books Disk")->maintenance.internalState, resourceState::offline);
    EXPECT_EQ(psSetClusterMaintMode(u"Books Disk", MaintenanceMode::extended, false), Rc());
    EXPECT_FALSE(unwatched(u"Books Disk"));
    // Both come out as the same code, though the first fails at the control request and the second
    // already when the resource is opened.
    EXPECT_EQ(psSetClusterMaintMode(u"Index Disk", MaintenanceMode::normal, true), Rc(276));
    EXPECT_EQ(psSetClusterMaintMode(u"No Disk", MaintenanceMode::normal, true), Rc(276));
    // The name is rejected here because a cluster is active; without one the same call would
    // succeed.
    EXPECT_EQ(psSetClusterMaintMode(u"", MaintenanceMode::normal, true), rc::invalidParameter);
}

TEST(ClusterMaintenanceMode, isNothingWithoutACluster) {
    TestComputer computer;
    // Callers may ask for any disk without first checking for a cluster.
    EXPECT_EQ(psSetClusterMaintMode(u"Books Disk", MaintenanceMode::normal, true), Rc());
}

// Is appended to the description of the three nodes. It has no line break at its end, so the tests
// add one, which with() needs to find a last line. The property is spelled "vmid" in one resource
// and "VmID" in the other.
constexpr char machine[] = R"(
group     web
resource  Virtual Machine web
type      Virtual Machine
property  vmid 8D1F
resource  Virtual Machine Configuration web
type      Virtual Machine Configuration
property  VmID 8D1F)";

TEST(ClusterMachines, goOfflineBeforeTheyAreRestored) {
    NoWaiting clock;
    // Each resource is asked for its state at most ten times. "slow 4" gets offline within that,
    // "slow 40" does not, and 4608 is expected whichever of the two stays online or refuses.
    struct {
        const char* configuration;
        const char* itself;
        Rc rc;
    } const cases[] = {
        {"slow 0", "slow 0", {}},    {"slow 4", "slow 4", {}},           {"slow 0", "slow 40", 4608},
        {"slow 40", "slow 0", 4608}, {"offline exit 1", "slow 0", 4608},
    };
    for (const auto& c : cases) {
        TestCluster cluster(
            with(with(std::string(threeNodes) + machine + "\n", "type      Virtual Machine", c.itself),
                 "type      Virtual Machine Configuration", c.configuration));
        EXPECT_EQ(psVerifyClusteringStateBeforeVMRestore(u"\\web\\FULL\\", u"\\web"), c.rc)
            << c.configuration << ", " << c.itself;
    }
    TestCluster cluster(std::string(threeNodes) + machine + "\n");
    // Neither resource of "mail" exists. One of them would be enough to avoid this answer.
    EXPECT_EQ(psTakeVMResourcesOffline(u"mail"), rc::refused);
    EXPECT_EQ(psVerifyClusteringStateBeforeVMRestore(u"\\web\\INCR\\", u"\\web"), Rc());
    EXPECT_EQ(psVerifyClusteringStateBeforeVMRestore(u"\\web\\FULL\\", u""), rc::refused);
}

TEST(ClusterMachines, areFoundRemovedAndMadeAgain) {
    NoWaiting clock;
    TestCluster cluster(with(std::string(threeNodes) + machine + "\n", "group     web", "slow 3"));
    EXPECT_TRUE(psIsClusterHyperVMachine(u"web"));
    // The beginning of a machine's name is not enough.
    EXPECT_FALSE(psIsClusterHyperVMachine(u"we"));
    const std::string list = toUtf8(ShowMSCSHyperVMachines());
    EXPECT_NE(list.find("Group : web contains 2 resources.\n  +-- Resource : Virtual Machine web.\n"
                        "   L--- Has 1 properties.\n    L-- <vmid>=<8D1F>\n"),
              list.npos)
        << list;
    // The name fits but the identifier does not: the answer is success, and yet the machine is
    // kept, as the check further down shows.
    EXPECT_EQ(OfflineAndDestroyClusterHyperVVM(u"web", u"other", true), Rc());
    // Here the identifier fits, in other case, but the name does not. Nothing is removed either.
    EXPECT_EQ(OfflineAndDestroyClusterHyperVVM(u"none", u"8d1f", true), Rc(4612));
    EXPECT_TRUE(psIsClusterHyperVMachine(u"web"));
    // Name and identifier both fit, "8d1f" matching "8D1F". Despite the nonzero code the machine
    // is gone afterwards.
    EXPECT_EQ(OfflineAndDestroyClusterHyperVVM(u"web", u"8d1f", true), Rc(4609));
    EXPECT_FALSE(psIsClusterHyperVMachine(u"web"));

    ASSERT_EQ(
        dsCreateClusterHyperVVM({u"web", u"77", u"C:\\vms\\web", {u"C:\\a.vhdx", u"M:\\b.vhdx", u"C:\\c"}}),
        0u);
    EXPECT_TRUE(psIsClusterHyperVMachine(u"web"));
    OpenedCluster opened;
    OpenedResource itself;
    ASSERT_EQ(dsOpenCluster(opened), 0u);
    ASSERT_EQ(dsOpenClusterResource(opened, u"Virtual Machine web", itself), 0u);
    EXPECT_TRUE(dsWalkVmResourceProperties(itself, u"VMID", u"77"));
    std::size_t volumes = 0;
    (void)forEachProperty(itself, [&](const std::u16string& name, const ListedValue& value, bool) {
        // The size is in bytes: half of it is the number of UTF-16 units, and each volume takes 37
        // of these.
        if (name == u"DependsOnSharedVolumes") volumes = value.data.size() / 2 / 37;
        return true;
    });
    // Three files on two drives, C: and M:, give two volumes, not three.
    EXPECT_EQ(volumes, 2u);
    EXPECT_EQ(resource(u"Virtual Machine web")->needs.size(), 1u);
}

// --- The service on the nodes ---

TEST(ClusterNodes, startWhereTheServiceIsInstalled) {
    NoWaiting clock;
    // Leaves a file behind when the cluster's name is taken offline, so the test can tell that it
    // happened.
    TestCluster cluster(with(threeNodes, "type      Network Name", "offline touch \"$MACHINE/offline\""));
    // "west" is down in the description and is listed because the walk started it.
    EXPECT_EQ(psEnumNodesAndResources(), (Texts{u"PC1", u"south", u"west"}));
    EXPECT_TRUE(std::filesystem::exists(cluster.machine().file("offline")));
    EXPECT_TRUE(psStopMSClusterService(u"west"));
    std::u16string stopped;
    EXPECT_EQ(dsNodesRunningInCluster(stopped), nodeState::down);
    // The unknown node comes first on purpose: its failure must not keep "west" from being
    // started.
    psStartClusterServices({u"nowhere", u"west"});
    EXPECT_EQ(dsNodesRunningInCluster(stopped), 0u);
}

TEST(ClusterNodes, thatNeverStartAreWaitedForAtMostTenMinutes) {
    NoWaiting clock;
    // 24 is the error that psStartMSClusterService() takes as a reason to wait, and the state
    // stays down however often it is asked.
    TestCluster cluster(with(threeNodes, "state     down", "start     echo 24; exit 1"));
    EXPECT_FALSE(psStartMSClusterService(u"west"));
    // 300 pauses of 2 s each. The clock is read before the next call, which waits for "west" once
    // more.
    EXPECT_EQ(clock.waited, 10min);
    EXPECT_EQ(psEnumNodesAndResources(), (Texts{u"PC1", u"south"}));
}

TEST(ClusterNodes, aPausedClusterIsAskedFourTimes) {
    NoWaiting clock;
    // 70 is ERROR_SHARING_PAUSED. It comes before any item is listed, so the walk may be repeated.
    TestCluster cluster(with(threeNodes, "cluster   Harbour", "list      echo 70; exit 1"));
    EXPECT_EQ(psEnumNodesAndResources(), Texts());
    // Four attempts have three pauses of 5 s between them.
    EXPECT_EQ(clock.waited, 15s);
}

TEST(ClusterDatabaseRestoreTest, startsTheServiceForItAlone) {
    NoWaiting clock;
    TestCluster cluster;
    // The check has to cope with a service that does not run at the start.
    ASSERT_TRUE(psStopMSClusterService(u"PC1"));
    ClusterDatabaseRestore restore;
    EXPECT_EQ(psVerifyClusterForRestore(2, restore), Rc());
    EXPECT_FALSE(restore.authoritative);
    // The first check succeeded, yet no cluster is running after it. The service comes back with
    // restartCluster() at the end.
    EXPECT_FALSE(psVerifyClusterExist());
    EXPECT_EQ(psVerifyClusterForRestore(1, restore), Rc());
    EXPECT_TRUE(restore.authoritative);
    EXPECT_EQ(restore.nodes.size(), 3u);
    restartCluster(restore);
    EXPECT_TRUE(psVerifyClusterExist());
}

// --- The scheduler ---

TEST(SchedulerInACluster, followsItsDisks) {
    NoWaiting clock;
    TestCluster cluster;
    // The group is given as it is listed: its name, then the resources in parentheses.
    const SchedulerResource forSpare{u"NODE1", u"Night Backup", u"Available Storage (Spare Disk)"};
    ASSERT_EQ(dsCreateGenericService(forSpare), 0u);
    // The disk has moved from "Available Storage" into a group named after the scheduler.
    EXPECT_EQ(resource(u"Spare Disk")->home->name, u"Night Backup");
    EXPECT_EQ(resource(u"Spare Disk")->home->needs.size(), 3u);  // any node may have it
    Texts groups;
    EXPECT_EQ(dsGetAllClusterGroups(groups, false), 0u);
    EXPECT_EQ(groups, Texts{u"Books (Books Disk;Index Disk;Index)"});
    ASSERT_EQ(dsDeleteGenericService(u"Night Backup"), 0u);
    // Deleting gives the disk back to the group it came from, and the scheduler's own group
    // disappears.
    EXPECT_EQ(resource(u"Spare Disk")->home->name, u"Available Storage");
    EXPECT_FALSE(describedCluster()->find(clusterItem::group, u"Night Backup"));

    // This time the service joins the group that exists, so deleting it must leave that group's
    // disks alone.
    ASSERT_EQ(dsCreateGenericService({u"NODE1", u"Book Backup", u"Books (Books Disk;Index)", true}), 0u);
    EXPECT_EQ(resource(u"Book Backup")->home->name, u"Books");
    EXPECT_EQ(resource(u"Book Backup")->needs.size(), 3u);
    ASSERT_EQ(dsDeleteGenericService(u"Book Backup"), 0u);
    EXPECT_FALSE(resource(u"Book Backup"));
    EXPECT_TRUE(resource(u"Books Disk"));
    EXPECT_EQ(dsCreateGenericService({u"", u"x", u"Books (Index)"}), 109u);
    // The refused creation has left nothing behind that could be deleted.
    EXPECT_EQ(dsDeleteGenericService(u"x"), ERROR_NO_MORE_ITEMS);
}

// --- Disks around the restore of a snapshot ---

// Drive C: lies on three disks of the cluster.
struct ThreeDisks : DiskTable {
    DWORD sectorSize(std::uint32_t disk, std::uint32_t& bytes) override {
        bytes = 512;
        // Disks 0 to 3 exist. The error from 4 on also guards layout(), which uses the number as
        // an index without a check.
        return disk < 4 ? 0 : ERROR_FILE_NOT_FOUND;
    }
    DWORD layout(std::uint32_t disk, DiskLayout& layout) override {
        // Disks 1, 2 and 3 carry the signatures of "Books Disk", "Index Disk" and "Mail Disk";
        // 0x99 on disk 0 belongs to none of these.
        constexpr std::uint32_t signatures[] = {0x99, 0x21, 0x22, 0x31};
        layout = {PartitionStyle::mbr, signatures[disk], {}};
        // The layout is filled in even for the broken disk; the error alone tells.
        return disk == broken ? ERROR_ACCESS_DENIED : 0;
    }
    DWORD setLayout(std::uint32_t, const DiskLayout&) override { return 0; }
    // Sets the number and answers success in one step, as both are 0.
    DWORD logicalUnit(std::uint32_t, std::uint32_t& number) override { return number = 0; }
    DWORD inquiry(std::uint32_t disk, std::optional<BYTE> page, InquiryData& data) override {
        data.fill(0);
        if (!page) return 0;
        // Byte 3 is the length of the page's text, which follows from byte 4. Disk 1 thus answers
        // "S1", the name by which the tests ask for it.
        data[3] = 2;
        data[4] = 'S';
        data[5] = static_cast<BYTE>('0' + disk);
        return 0;
    }
    DWORD volume(std::u16string_view, VolumeOnDisks& found) override {
        // Every name gives this volume. Its 3000 sectors of 512 bytes are 1536000 bytes, which is
        // what the three pieces of 512000 add up to.
        found = {u"Volume1", 3000 * 512, {{1, {0, 512000}}, {2, {0, 512000}}, {3, {0, 512000}}}, 4096};
        return 0;
    }
    DWORD readPartitions(std::uint32_t disk) override {
        // Keeps the order, one digit for each disk: "12" is disk 1, then disk 2.
        read += std::to_string(disk);
        return 0;
    }
    DWORD dismount(std::u16string_view) override { return 0; }

    // No disk has this number, so none is broken until a test names one.
    std::uint32_t broken = 99;
    std::string read;
};

struct OldSystem {
    OldSystem() { info.wMajor = 5; }
    SystemInfo info;
    Present<SystemInfo> present{info};
};

class SnapshotRestore : public testing::Test {
protected:
    // One digit for each disk in the order Books, Index, Mail: "010" would mean that the cluster
    // has stopped watching just "Index Disk".
    static std::string unwatchedDisks() {
        std::string names;
        for (const char16_t* const name : {u"Books Disk", u"Index Disk", u"Mail Disk"})
            names += unwatched(name) ? '1' : '0';
        return names;
    }
    NoWaiting clock_;
    ThreeDisks disks_;
    // Refers to disks_, so it has to be declared after it.
    Present<DiskTable> disksPresent_{disks_};
};

TEST_F(SnapshotRestore, keepsTheClusterFromWatchingTheDisks) {
    TestCluster cluster;
    FileHandle locked;
    ASSERT_EQ(psPrepareVolForSnapRestore(u"C:", snapshotOwner::system, locked), Rc());
    // For a snapshot of the system's own the volume is prepared without the cluster's maintenance
    // mode.
    EXPECT_EQ(unwatchedDisks(), "000");
    // Gives the first lock back, so that the same volume can be prepared again for the disk array.
    psResetVolOnFail(u"C:", snapshotOwner::system, std::move(locked));
    ASSERT_EQ(psPrepareVolForSnapRestore(u"C:", snapshotOwner::diskArray, locked), Rc());
    EXPECT_TRUE(locked.isOpen());
    EXPECT_EQ(unwatchedDisks(), "111");
    dmDiskList disks;
    ASSERT_EQ(psPrepareDiskForSnapRestore({u"S1", u"S2"}, disks), Rc());
    // "S2" is disk 2, whose signature 0x22 leads to this resource.
    EXPECT_EQ(disks[1].clusterResource, u"Index Disk");
    EXPECT_EQ(psConfigDisksAfterSnapRestore(disks), Rc());
    EXPECT_EQ(psConfigVolAfterSnapRestore(u"C:", snapshotOwner::diskArray, std::move(locked)), Rc());
    EXPECT_EQ(unwatchedDisks(), "000");
}

TEST_F(SnapshotRestore, leavesNoDiskUnwatchedWhenTheSecondRefuses) {
    // "Books Disk" has already entered the mode when "Index Disk" refuses, so it has to be taken
    // out again.
    TestCluster cluster(with(threeNodes, "signature 0x22", "maintain exit 1"));
    FileHandle locked;
    EXPECT_EQ(psPrepareVolForSnapRestore(u"C:", snapshotOwner::diskArray, locked), Rc(276));
    EXPECT_FALSE(locked.isOpen());
    EXPECT_EQ(unwatchedDisks(), "000");
}

TEST_F(SnapshotRestore, leavesNoDiskUnwatchedWhenTheVolumeIsInUse) {
    TestCluster cluster;
    FileHandle first, second;
    // Holds the volume through the rest of the test, so the second attempt cannot lock it.
    ASSERT_EQ(psPrepareVolForSnapRestore(u"C:", snapshotOwner::system, first), Rc());
    std::stop_source stop;  // nobody waits for the lock
    stop.request_stop();
    const std::stop_token token = stop.get_token();
    // The shared pointer leads to a local token, so the old one has to be put back before the test
    // ends.
    const std::stop_token* const before = std::exchange(managedStopToken, &token);
    EXPECT_EQ(psPrepareVolForSnapRestore(u"C:", snapshotOwner::diskArray, second), rc::ioFailure);
    managedStopToken = before;
    EXPECT_FALSE(second.isOpen());
    EXPECT_EQ(unwatchedDisks(), "000");
}

TEST_F(SnapshotRestore, takesDisksOfAnOlderSystemOffline) {
    const OldSystem old;
    TestCluster cluster;
    FileHandle locked;
    ASSERT_EQ(psPrepareVolForSnapRestore(u"C:", snapshotOwner::diskArray, locked), Rc());
    // On the older system preparing the volume succeeds without a lock; the disks go offline in
    // the next step.
    EXPECT_FALSE(locked.isOpen());
    dmDiskList disks;
    ASSERT_EQ(psPrepareDiskForSnapRestore({u"S1", u"S2", u"S3"}, disks), Rc());
    EXPECT_EQ(resource(u"Mail Disk")->maintenance.internalState, resourceState::offline);
    // Undone in the reverse order of the preparation: first the disks, then the volume.
    psResetDisksOnFail(disks);
    psResetVolOnFail(u"C:", snapshotOwner::diskArray, {});
    EXPECT_EQ(unwatchedDisks(), "000");
}

TEST_F(SnapshotRestore, readsThePartitionsOfItsDisksAnew) {
    TestCluster cluster;
    dmDiskList disks(3);
    // The first two entries share a signature, so they stand for one disk. The third has no
    // resource of the cluster.
    disks[0].signature = disks[1].signature = 0x21;
    disks[0].clusterResource = u"Books Disk";
    disks[2].signature = 0x22;
    EXPECT_EQ(RescanDisks(disks, true), Rc());
    // The disk listed twice is read once, and the one without a resource is passed over.
    EXPECT_EQ(disks_.read, "1");
    disks_.broken = 0;
    EXPECT_EQ(RescanDisks(disks, false), Rc(6051));  // the others are read all the same
    // One digit is from the first call, the other two are from this one.
    EXPECT_EQ(disks_.read.size(), 3u);
    // An empty list gives the same code while disk 0 is still broken.
    EXPECT_EQ(RescanDisks({}, false), Rc(6051));
}

TEST(SnapshotRestoreOfARealDisk, mountsItAnew) {
    const TestDisk disk("ext4");
    // Needs a real disk to mount; where that cannot be had, the test is skipped instead of
    // failing.
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestComputer computer;
    computer.machine().paths().mapDrive(u'D', disk.directory());
    std::ofstream(disk.directory() + "/a") << "kept";
    FileHandle locked;
    ASSERT_EQ(psPrepareVolForSnapRestore(u"D:", snapshotOwner::system, locked), Rc());
    EXPECT_EQ(psConfigVolAfterSnapRestore(u"D:", snapshotOwner::system, std::move(locked)), Rc());
    // The volume is back at the directory where it was, and the file written before is still on
    // it.
    EXPECT_EQ(mountsOf(disk.directory()).front().directory, disk.directory());
    EXPECT_TRUE(std::filesystem::exists(disk.directory() + "/a"));
    VolumeOnDisks volume;
    ASSERT_EQ(theDisks().volume(u"D:\\", volume), 0u);
    EXPECT_EQ(theDisks().readPartitions(volume.extents.front().disk), 0u);
}

// --- The cluster's database ---

TEST(ClusterDatabase, isWrittenThroughAShareThatGoes) {
    TestCluster cluster(
        with(threeNodes, "cluster   Harbour",
             "save      echo hive >\"$TO/chk1A.tmp\"\nload      cp \"$FROM\"/* \"$MACHINE\""));
    EXPECT_EQ(clusterBackupPath(), u"C:\\velk.sys\\CLUSTERDB\\Harbour");
    ASSERT_EQ(processClusterDB(clusterBackupPath()), Rc());
    EXPECT_EQ(cluster.read("velk.sys/CLUSTERDB/Harbour/chk1A.tmp"), "hive\n");
    // The share through which the cluster wrote must be gone once the backup is done.
    EXPECT_TRUE(cluster.network.extraShares.empty());

    EXPECT_EQ(processRestoreClusDB(clusterBackupPath()), Rc());
    EXPECT_TRUE(std::filesystem::exists(cluster.machine().file("chk1A.tmp")));

    cluster.write("Windows/cluster/cluster_backup/chk1A.tmp", "hive");
    cluster.write("Windows/cluster/cluster_backup/quolog.log", "log");
    // Lies in a folder below the backup, to show that its content is not copied beside the
    // database.
    cluster.write("Windows/cluster/cluster_backup/more/x", "");
    cluster.write("Windows/cluster/CLUSDB", "old");
    EXPECT_EQ(processRestoreClusDBWin2003(), Rc());
    // The file chk1A.tmp takes the place of the old CLUSDB, while quolog.log keeps its name.
    EXPECT_EQ(cluster.read("Windows/cluster/CLUSDB"), "hive");
    EXPECT_EQ(cluster.read("Windows/cluster/quolog.log"), "log");
    EXPECT_FALSE(cluster.exists("Windows/cluster/x"));
}

TEST(ClusterDatabase, leavesNoShareWhenTheServiceFails) {
    TestCluster cluster(with(threeNodes, "cluster   Harbour", "save      exit 1"));
    EXPECT_EQ(processClusterDB(clusterBackupPath()), Rc(276));
    // The share has to go on the failing path, too.
    EXPECT_TRUE(cluster.network.extraShares.empty());
}

}  // namespace
}  // namespace zar
