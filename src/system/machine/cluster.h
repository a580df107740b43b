// The failover cluster that this machine may be a node of. Disks of a cluster are backed
// up under the cluster's name, for they move from node to node.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "platform/processes/libraries.h"

namespace zar {

enum class ClusterService : std::uint32_t { none = 0, windows = 1, other = 2 };

struct ClusterDisks {
    std::array<bool, 26> drives{};
    std::vector<std::u16string> volumes;  // "X:", or a mount path without a backslash at its end
};

// The cluster's own interfaces (src/sysstate/). Without them this machine is in none.
// Errors are Win32 codes.
class ClusterServices {
public:
    virtual ~ClusterServices() = default;

    virtual ClusterService service() = 0;             // the one that runs
    virtual bool loadFunctions(HMODULE library) = 0;  // false: some are missing
    virtual DWORD clusterName(ClusterService service, std::u16string& name) = 0;
    virtual ClusterDisks disks(ClusterService service) = 0;
    virtual DWORD witnessDisk(std::u16string& device) = 0;

    // The volume "C:\ClusterStorage\Volume1\" that a path lies on, when all nodes share it.
    virtual std::optional<std::u16string> sharedVolume(std::u16string_view path) = 0;
};

// What is known of it, for the process. The engine holds one in place from start to
// stop; other threads read it after the start.
class Cluster : NoCopy {
public:
    ~Cluster();

    Rc detect();
    void load();  // so that the cluster can be asked, also by who takes no part in it
    // The disks of the cluster, asked for once. Null where none runs.
    const ClusterDisks* disks();
    const ClusterDisks* knownDisks();  // null when nobody asked yet

    bool hasLibrary() const { return library_ != nullptr; }

    // These change when the options file is read again.
    std::atomic<std::uint32_t> nodeOption = 0;
    std::atomic<bool> disksOnly = false;
    std::atomic<bool> disksOnlySettled = false;  // by the options; else detection switches it on
    std::atomic<bool> skipDiskMap = false;

    std::recursive_mutex detecting;  // who looks for it may ask for what it has found so far
    bool detected = false;
    std::atomic<bool> active = false;  // once the name is there, for who asks meanwhile
    std::u16string name;
    Rc message;
    DWORD error = 0;

private:
    HMODULE library_ = nullptr;
    std::mutex mutex_;  // guards the disks
    std::optional<ClusterDisks> disks_;
};

// Finds out whether this machine is an active node. Never fails a start by itself:
// psGetClusterInitMsg tells why there is no cluster.
Rc psInitClusterInfo();
Rc psInitClusterInfoOnce();

Rc psGetClusterInitMsg();
DWORD psGetClusterInitRc();  // the error behind rc::clusterNameUnreadable
bool psIsClusterNodeActive();
bool psIsClusterLibraryLoaded();
std::u16string psGetClusterName();
std::u16string psGetClusterNameLower();

// CLUSTERNODE and CLUSTERDISKSONLY, stored here when the options are settled.
std::uint32_t psGetClusterNodeOption();
void psSetClusterNodeOption(std::uint32_t value);
bool psGetClusterDisksOnly();
void psSetClusterDisksOnly(bool on);
// While a shadow copy works on cluster disks nobody looks at their list.
bool psGetSkipClusterDiskMap();
void psSetSkipClusterDiskMap(bool on);

// CLUSTERNODE is on and this machine is an active node.
bool psUseClusterNodeName();

bool psIsClusterDisk(char16_t driveLetter);  // upper case
bool psIsClusterVolume(std::u16string_view volume);
bool psIsWitnessDisk(std::u16string_view volume);
std::optional<std::u16string> clusterSharedVolume(std::u16string_view path);
// The folder "C:\srv\books" that a path lies in, when a disk of the cluster is mounted there and its files go
// by the cluster's name.
std::optional<std::u16string> clusterFolder(std::u16string_view path);

}  // namespace zar
