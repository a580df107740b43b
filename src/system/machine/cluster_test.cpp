#include "system/machine/cluster.h"

#include <gtest/gtest.h>

#include "base/current.h"
#include "platform/text/text.h"
#include "system/machine/test_network.h"
#include "system/paths/path_parsing.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

class FakeCluster : public ClusterServices {
public:
    ClusterService service() override { return running; }
    bool loadFunctions(HMODULE) override { return hasFunctions; }
    DWORD clusterName(ClusterService, std::u16string& name) override {
        name = u"BigCluster";
        return nameError;
    }
    ClusterDisks disks(ClusterService) override {
        ++asked;
        ClusterDisks disks;
        disks.drives['F' - 'A'] = true;
        disks.volumes = {u"F:", u"C:\\mnt\\data"};
        return disks;
    }
    DWORD witnessDisk(std::u16string& device) override {
        device = u"W:\\quorum";
        return 0;
    }
    std::optional<std::u16string> sharedVolume(std::u16string_view) override { return std::nullopt; }

    ClusterService running = ClusterService::windows;
    bool hasFunctions = true;
    DWORD nameError = 0;
    int asked = 0;
};

void aFunction() {}

class ClusterTest : public testing::Test {
protected:
    TestComputer computer_;
    FakeCluster services_;
    Present<ClusterServices> servicesPresent_{services_};
    Cluster cluster_;
    Present<Cluster> clusterPresent_{cluster_};
};

TEST_F(ClusterTest, detectionTellsWhatIsMissing) {
    ASSERT_TRUE(psInitClusterInfoOnce().ok());
    EXPECT_EQ(psGetClusterInitMsg(), Rc(4602));  // no library

    const LibraryFunction functions[] = {exported("OpenCluster", aFunction)};
    const LibraryInPlace library(u"clusapi.dll", functions);
    services_.hasFunctions = false;
    static_cast<void>(psInitClusterInfo());
    EXPECT_EQ(psGetClusterInitMsg(), Rc(4601));
    services_.hasFunctions = true;
    services_.nameError = 5;
    ASSERT_TRUE(psInitClusterInfo().ok());
    EXPECT_EQ(psGetClusterInitMsg(), Rc(4606));
    EXPECT_EQ(psGetClusterInitRc(), 5u);
    EXPECT_FALSE(psIsClusterNodeActive());
    services_.running = ClusterService::none;
    ASSERT_TRUE(psInitClusterInfo().ok());
    EXPECT_EQ(psGetClusterInitMsg(), Rc(4604));
    EXPECT_FALSE(psIsClusterDisk(u'F'));
    EXPECT_EQ(services_.asked, 0);
}

TEST_F(ClusterTest, itsDisksGoByItsName) {
    services_.running = ClusterService::other;  // needs no library
    ASSERT_TRUE(psInitClusterInfo().ok());
    EXPECT_TRUE(psIsClusterNodeActive());
    struct {
        const char16_t* volume;
        bool isCluster;
    } const cases[] = {
        {u"F:", true},
        {u"f:\\", true},
        {u"\\\\node1\\f$\\data", true},
        {u"C:\\MNT\\data\\x", true},
        {u"C:\\mnt\\database", false},
        {u"E:", false},
        {u"\\\\node1\\share\\f$", false},
        {u"\\\\?\\Volume{1}\\", false},
        {u"", false},
    };
    for (const auto& c : cases) EXPECT_EQ(psIsClusterVolume(c.volume), c.isCluster) << toUtf8(c.volume);
    EXPECT_EQ(services_.asked, 1);
    EXPECT_FALSE(psIsClusterDisk(u'f'));
    EXPECT_TRUE(psIsWitnessDisk(u"w:"));
    EXPECT_FALSE(psIsWitnessDisk(u"F:"));

    std::u16string name;
    ASSERT_TRUE(psGetUncName(u"F:\\Data", name).ok());
    EXPECT_EQ(name, u"\\\\bigcluster\\f$\\Data");
    EXPECT_EQ(psParseLocalFS(u"C:\\Data").fs, u"\\\\pc1\\c$");

    psSetClusterNodeOption(1);
    psSetClusterDisksOnly(false);
    EXPECT_FALSE(psIsClusterVolume(u"F:"));
    EXPECT_EQ(psParseLocalFS(u"C:\\Data").fs, u"\\\\bigcluster\\c$");
    EXPECT_EQ(psParseLocalFS(u"\\\\BigCluster\\c$\\Data").record.driveLetter, u'C');
}

}  // namespace
}  // namespace zar
