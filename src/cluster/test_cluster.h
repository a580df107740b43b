// A machine that is a node of a cluster, for tests.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <optional>
#include <string>

#include "base/trace/trace_flags.h"
#include "cluster/failover_cluster.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "platform/volumes/volumes.h"
#include "settings/client_options.h"
#include "system/machine/cluster.h"
#include "system/machine/test_network.h"

namespace zar {

inline constexpr char threeNodes[] = R"(cluster   Harbour
quorum    Witness
spare     Available Storage
node      PC1
node      south
node      west
state     down
group     Cluster Group
resource  Cluster Name
type      Network Name
resource  Witness
type      Physical Disk
signature 0x10
volume    W:
group     Books
resource  Books Disk
type      Physical Disk
signature 0x21
volume    F:
resource  Index Disk
type      Physical Disk
signature 0x22
volume    G:
resource  Index
type      physical disk of others
guid      {ab}
group     Mail
owner     south
resource  Mail Disk
type      Physical Disk
signature 0x31
volume    H:
resource  Folder Disk
type      Physical Disk
signature 0x32
volume    @M
group     Engine
resource  Engine Disk
type      Physical Disk
signature 0x41
resource  Scheduler
type      Generic Service
property  ServiceName Scheduler
property  startupparameters C:\zar\ZARCSVC.EXE
group     Available Storage
resource  Spare Disk
type      Physical Disk
signature 0x51
volume    S:
)";

class TestCluster : public TestComputer {
public:
    // "@M" in the text is the volume of drive M: by its own name.
    explicit TestCluster(std::string text = threeNodes) {
        mapDrive(u'M', "M");
        WCHAR volume[64];
        EXPECT_TRUE(GetVolumeNameForVolumeMountPointW(u"M:\\", volume, std::size(volume)));
        if (const std::size_t at = text.find("@M"); at != text.npos) text.replace(at, 2, toUtf8(volume));
        std::filesystem::create_directory(machine().file("outside"));
        std::ofstream(machine().file("outside/cluster")) << text;
        setOptions([](clientOptions& options) { options.clusterResType = u"physical DISK of others"; });
        EXPECT_TRUE(psInitClusterInfoOnce().ok());
        EXPECT_TRUE(psIsClusterNodeActive()) << psGetClusterInitMsg().number();
        psSetClusterNodeOption(1);
    }

private:
    FailoverCluster services_;
    Present<ClusterServices> servicesPresent_{services_};
    Cluster cluster_;
    Present<Cluster> clusterPresent_{cluster_};
};

class TestFlagOn {
public:
    explicit TestFlagOn(TestFlag flag) : flag_(flag) { setTestFlag(flag); }
    ~TestFlagOn() { setTestFlag(flag_, false); }

private:
    const TestFlag flag_;
};

}  // namespace zar
