/*
 * Checks the cluster code against a made-up computer or cluster that each test sets up first and
 * that lasts until the test ends. The expected names, letters and states are those that
 * TestCluster holds, so a change there has to be followed here. The tests go from finding the
 * library and the identity of the cluster through disks, groups and nodes to the printed reports.
 */
#include <gtest/gtest.h>

#include "cluster/disks.h"
#include "cluster/groups.h"
#include "cluster/identity.h"
#include "cluster/report.h"
#include "cluster/test_cluster.h"

namespace zar {
namespace {

using Texts = std::vector<std::u16string>;

TEST(ClusterIdentity, withoutALibraryNothingIsThere) {
    TestComputer computer;
    FailoverCluster services;
    const Present<ClusterServices> present(services);
    Cluster cluster;
    const Present<Cluster> clusterPresent(cluster);
    // A missing library does not make the initialisation fail: it returns ok, and the reason is
    // kept for psGetClusterInitMsg().
    ASSERT_TRUE(psInitClusterInfo().ok());
    EXPECT_EQ(psGetClusterInitMsg(), Rc(4604));
    std::u16string text;
    EXPECT_EQ(dsGetMSClusterName(text), clusterFunctionMissing);
    EXPECT_EQ(psGetWitnessDisk(text), clusterFunctionMissing);
    EXPECT_FALSE(psIsClusterVolume(u"F:"));
    // `text` lends only its constant npos here; the text searched is the report.
    EXPECT_TRUE(psShowClusterInfo().find(u"cluster disk map unavailable.") != text.npos);
}

TEST(ClusterIdentity, nobodyMissesWhatAnotherVersionOfTheSystemHas) {
    std::vector<LibraryFunction> functions;
// Registers each function of the list under its own name; `wanted` plays no part here.
#define ADD(name, wanted) functions.push_back(exported(#name, &name));
    ZAR_CLUSTER_FUNCTIONS(ADD)
#undef ADD
    std::erase_if(functions, [](const LibraryFunction& one) {
        // Takes out the functions for saving and loading the database. The load below still has to
        // count as complete without them.
        return std::string_view(one.name).ends_with("ClusterDatabase");
    });
    const TestComputer computer;
    const auto load = [](std::span<const LibraryFunction> present) {
        const LibraryInPlace inPlace(u"clusapi.dll", present);
        // `inPlace` has to exist before this call and until the library is freed. Afterwards the
        // pointers in `found` are tested for presence but not called.
        const HMODULE library = LoadLibraryW(u"clusapi.dll");
        ClusterFunctions found;
        const bool complete = found.dsLoadFuncPtrs(library);
        FreeLibrary(library);
        EXPECT_TRUE(found.OpenCluster);  // those that are there can be used
        EXPECT_FALSE(found.BackupClusterDatabase);
        return complete;
    };
    EXPECT_TRUE(load(functions));
    // With one function left the load is incomplete. That one has to be OpenCluster, since the
    // lambda expects it in both calls.
    EXPECT_FALSE(load(std::span(functions).first(1)));
}

TEST(ClusterIdentity, theOtherProductTellsOfItselfInAFile) {
    TestComputer computer;
    SetEnvironmentVariableW(u"VCS_HOME", u"C:\\vcs");
    VcsCluster cluster;
    EXPECT_FALSE(dsGetVcsClusterInfo(cluster));
    // Mounts a and b both name drive F, in small and capital letters and with and without a folder
    // behind it, and c names G without quotes or colon: together they give "FG". The mounts d and
    // e lie in folders, so they add to `folders` and not to `drives`. The path of e also has a
    // blank, an umlaut and brackets, and its key has a node behind it.
    computer.write("vcs/conf/config/main.cf",
                   std::string("cluster Harbour (\n)\nMount a (\n MountPath = \"f:\\\\data\"\n)\n"
                               "Mount b (\n MountPath = \"F:\"\n)\nMount c ( MountPath = G )\n"
                               "Mount d ( MountPoint = \"") +
                       computer.folder() + "/C/srv/books\" )\nMount e (\n MountPoint @north = \"" +
                       computer.folder() + "/C/srv/alte B\u00fccher (2)\"\n MountOpt = rw\n)\n");
    ASSERT_TRUE(dsGetVcsClusterInfo(cluster));
    EXPECT_EQ(cluster.folders,
              (std::vector<std::u16string>{u"C:\\srv\\books", u"C:\\srv\\alte B\u00fccher (2)"}));
    EXPECT_EQ(cluster.name, u"Harbour");
    EXPECT_EQ(cluster.drives, u"FG");
    EXPECT_TRUE(dsClusterCreateList(cluster.drives).drives['G' - 'A']);
    computer.write("vcs/conf/config/main.cf", "cluster " + std::string(80, 'x'));
    ASSERT_TRUE(dsGetVcsClusterInfo(cluster));
    // The name of 80 letters is cut to 64.
    EXPECT_EQ(cluster.name.size(), 64u);
    // The file main.cf is still there; the mark beside it is enough to make the answer false.
    computer.write("vcs/conf/config/.stale", "");
    EXPECT_FALSE(dsGetVcsClusterInfo(cluster));
    // The environment belongs to the whole process, so the variable must not stay for later tests.
    SetEnvironmentVariableW(u"VCS_HOME", nullptr);
}

// Leaves the partition style at its default, which has to be MBR for the signature to be looked
// at.
dmDiskInfo mbrDisk(std::uint32_t signature) {
    dmDiskInfo disk;
    disk.signature = signature;
    return disk;
}

TEST(ClusterDisksTest, theMapShowsWhatMovesFromNodeToNode) {
    TestCluster cluster;
    const ClusterDisks disks = dsClusterCreateList();
    std::u16string letters;
    for (std::size_t i = 0; i < 26; ++i)
        if (disks.drives[i]) letters += static_cast<char16_t>(u'A' + i);
    EXPECT_EQ(letters, u"FGHS");  // not W, which decides who goes on
    // M: stands here but not among the letters. Its resource tells no drive letter, and the path
    // was found through the name of the volume, which marks no drive.
    EXPECT_EQ(disks.volumes, (Texts{u"F:", u"G:", u"H:", u"M:", u"S:"}));
    EXPECT_TRUE(psIsClusterVolume(u"F:"));
    EXPECT_TRUE(psIsWitnessDisk(u"W:"));

    std::u16string name;
    EXPECT_TRUE(psGetClusDiskResourceName(mbrDisk(0x22), name));
    EXPECT_EQ(name, u"Index Disk");
    dmDiskInfo gptDisk;
    gptDisk.partitionStyle = PartitionStyle::gpt;
    gptDisk.gptId = u"{ab}";
    EXPECT_TRUE(psGetClusDiskResourceName(gptDisk, name));
    EXPECT_EQ(name, u"Index");
    // A signature of 0 is refused before the cluster is asked; 0x99 is looked for and belongs to
    // no resource.
    EXPECT_FALSE(psGetClusDiskResourceName(mbrDisk(0), name));
    EXPECT_FALSE(psGetClusDiskResourceName(mbrDisk(0x99), name));

    // From here to the end of the test the quorum's names are left empty, so W: counts like other
    // disks.
    const TestFlagOn unfiltered(TEST_DISABLEQUORUMFILTER);
    EXPECT_TRUE(dsClusterCreateList().drives['W' - 'A']);
}

TEST(ClusterGroups, areNamedWithTheirDisks) {
    TestCluster cluster;
    Texts all;
    EXPECT_EQ(dsGetAllClusterGroups(all, false), 0u);
    // "Mail" belongs to another node, "Engine" has the scheduler.
    EXPECT_EQ(all, (Texts{u"Books (Books Disk;Index Disk;Index)", u"Available Storage (Spare Disk)"}));
    all.clear();
    EXPECT_EQ(dsGetAllClusterGroups(all, true), 0u);
    EXPECT_EQ(all.size(), 3u);

    Texts volumes;
    dsGetClusterGroups(u"Books (Index Disk)", volumes);  // not "Index", which it begins with
    EXPECT_EQ(volumes, Texts{u"G:"});
    std::u16string group;
    // The brackets may name a part of the group's disks: "Index Disk" is left out here. "Book"
    // below fails because it is just the beginning of a name.
    EXPECT_EQ(dsFindClusterGroup(u"Books (Books Disk;Index)", group), 0u);
    EXPECT_EQ(group, u"Books");
    EXPECT_EQ(dsFindClusterGroup(u"Books (Book)", group), ERROR_NO_MORE_ITEMS);
    Texts disks;
    EXPECT_EQ(GetClusterDisks(u"Books", u"", disks), 0u);
    EXPECT_EQ(disks, (Texts{u"Books Disk", u"Index Disk", u"Index"}));
    EXPECT_EQ(GetClusterAvailGroup(), u"Available Storage");

    // Names count as a whole: "Index" begins "Index Disk" and "Disk" ends it, yet neither is
    // contained.
    EXPECT_FALSE(descriptorContains(u"Books (Books Disk;Index Disk)", u"Index"));
    EXPECT_FALSE(descriptorContains(u"Books (Books Disk;Index Disk)", u"Disk"));
    EXPECT_FALSE(descriptorContains(u"Books (Books Disk)", u""));
}

TEST(ClusterGroups, theFirstNodeThatIsNotUpIsNamed) {
    TestCluster cluster;
    Texts nodes;
    EXPECT_EQ(dsEnumClusterNodes(nodes), 0u);
    EXPECT_EQ(nodes, (Texts{u"PC1", u"south", u"west"}));
    std::u16string notRunning;
    // The result is the state of the node whose name is handed out. South comes before west in the
    // list and is passed over.
    EXPECT_EQ(dsNodesRunningInCluster(notRunning), nodeState::down);
    EXPECT_EQ(notRunning, u"west");
}

TEST(ClusterReport, showsTheWholeCluster) {
    TestCluster cluster;
    const std::string text = toUtf8(describeCluster());
    // Lines are looked for one by one, so their order and further lines between them are not
    // checked.
    for (const char* const line : {"Harbour\n", "node west: down\n", "quorum: Witness on W:\\Cluster\\\n",
                                   "group Mail: online on south\n", "    Index Disk (Physical Disk) G:\n"})
        EXPECT_NE(text.find(line), text.npos) << line << "\n" << text;
    const std::string report = toUtf8(psShowClusterInfo());
    // The map has six letters in a row: four rows take 24 letters, and y and z are left for a
    // fifth. Volumes are counted from 0.
    for (const char* const line :
         {"fsubIsClusterAvailable(): TRUE\n", "software:  Microsoft Cluster Server\n",
          "\na:[ ] b:[ ] c:[ ] d:[ ] e:[ ] f:[+] \n", "\ny:[ ] z:[ ] \n",
          "cluster volume <0> mounted as <F:>\n"})
        EXPECT_NE(report.find(line), report.npos) << line << "\n" << report;
}

}  // namespace
}  // namespace zar
