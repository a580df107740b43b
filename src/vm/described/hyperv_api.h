// Machines of the second family of hosts, as their host's management service tells of them.
//
//     std::unique_ptr<HyperVApi> host;
//     Rc rc = psCreateHyperVWMIObject(host);
//     MachineRecords machines;
//     if (rc.ok()) rc = host->QueryVirtualMachines(u"web*", {.disks = true}, machines);
//
// What keeps a machine from being backed up stands in its record and is no failure; one that can't be read is
// there with the reason. Records outlive the connection. One thread at a time.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "vm/described/clustered_machines.h"
#include "vm/described/machine_record.h"
#include "vm/described/wmi_util.h"

namespace zar {

enum class HyperVHost { beforeServer2012, server2012, server2012R2, server2016 };

struct QueryFlags {
    bool all = false;      // no name counts
    bool byId = false;     // the name is an identifier
    bool byPath = false;   // or the path of the machine's object
    bool planned = false;  // machines that are being imported
    bool disks = false;    // tells the files of their disks, too
};

// How long to wait for what the host does by itself: first after growing times, then evenly.
struct JobWaits {
    std::uint32_t growing = 6;
    std::chrono::milliseconds first{1000};
    std::uint32_t factor = 2;
    std::chrono::milliseconds interval{60000};
    std::uint32_t polls = 15;
};

class HyperVApi : public WMIUtil {
public:
    // An empty name is this computer.
    Rc connect(std::u16string_view computer = {});

    HyperVHost hostVersion = HyperVHost::server2016;
    JobWaits waits;
    std::function<void(std::chrono::milliseconds)> sleep;  // in place of waiting

    // --- Machines ---

    // Adds those that it finds.
    Rc QueryVirtualMachines(std::u16string_view name, const QueryFlags& flags, MachineRecords& machines);
    Rc EnumVirtualMachines(MachineRecords& machines) {
        return QueryVirtualMachines({}, {.all = true}, machines);
    }
    Rc RefreshVirtualMachine(WMIVM& machine, const QueryFlags& flags = {});

    // --- Changes ---

    // Gives the machine at the host the name and the change tracking of the record.
    Rc ModifyVirtualMachine(const WMIVM& machine);
    Rc powerOnVM(const WMIVM& machine, std::uint16_t requestedState);  // 2 on, 3 off
    // rc::jobRunsOn when it did not end in time.
    Rc WaitForJob(const ManagementObject& answer);
    static Rc TranslateJobErrorCode(std::uint32_t code);
    // The messages of what went wrong in a job.
    std::vector<std::u16string> TraceErrorObjectsOfJob(std::u16string_view jobPath);

    // --- The state of the last backup ---

    // The machine's current settings when it has none.
    Rc GetMostRecentRecoverySnapshot(const WMIVM& machine, ManagementRef& snapshot);
    static bool IsRecoverySnapshotCurrentSettings(const WMIVM& machine, const ManagementObject& snapshot);
    // Somebody has taken the machine back to an older state.
    bool IsCurrentSettingsOffBackupBranch(const WMIVM& machine);

    // --- What machines have, and could have ---

    Rc GetCPUSettingsOfGuest(const WMIVM& machine, ManagementRef& settings,
                             std::u16string_view snapshotPath = {});
    Rc GetMemorySettingsOfGuest(const WMIVM& machine, ManagementRef& settings,
                                std::u16string_view snapshotPath = {});
    Rc GetAmountOfvCPUOfGuest(const WMIVM& machine, std::uint64_t& count,
                              std::u16string_view snapshotPath = {});
    struct Memory {
        bool dynamic = false;
        std::uint64_t startup = 0, minimum = 0, maximum = 0;
    };
    Rc GetAmountOfMemmoryOfGuest(const WMIVM& machine, Memory& memory, std::u16string_view snapshotPath = {});
    enum class Resource { processor = 3, memory = 4 };
    struct Range {
        std::uint64_t minimum = 0, maximum = 0, increment = 0;
    };
    Rc GetResourceMinMaxIncrement(Resource resource, Range& range);
    // What the host gives new machines: 0 their folder, 1 that of their disks, 2 and 3 the first and last
    // address of network cards, 4 to 6 those of storage networks, 7 and 8 who owns them, 9 a mark.
    Rc GetDefaultValue(int selection, std::u16string& value);
    Rc SetCPUSettingsOfGuest(const WMIVM& machine, std::uint64_t count);
    // In megabytes; a bound that is odd, 0 or none that hosts know stays as it is.
    Rc SetMemorySettingsOfGuest(const WMIVM& machine, std::uint64_t startup, std::uint64_t minimum = 0,
                                std::uint64_t maximum = 0);

    // What this host can't give is brought down to what it can; rc::readFailed when it can't be told.
    struct Fitted {
        std::uint64_t before = 0, now = 0;
    };
    Rc ModifyCPUsIfNeeded(const WMIVM& machine, Fitted& processors);
    Rc ModifyMemoryIfNeeded(const WMIVM& machine, Fitted& memory);

private:
    using ClusterPlaces = std::vector<bool>;  // of the machine's files

    Rc ReadVirtualMachine(const ManagementObject& system, WMIVM& machine, const QueryFlags& flags,
                          std::u16string_view pattern);
    Rc ReadComputerSystem(const ManagementObject& system, WMIVM& machine, std::u16string_view pattern);
    Rc ReadSettings(const ManagementObject& settings, WMIVM& machine, ClusterPlaces& places);

    Rc GetBackupDisks(WMIVM& machine, ClusterPlaces& places);
    Rc ReadStorageSettings(const ManagementObject& settings, std::vector<std::u16string>& paths);
    static Rc readDisk(const std::u16string& path, WMIVM& machine, ClusterPlaces& places,
                       const std::vector<std::u16string>& atLastBackup);
    bool IsVMHavePRDVMDisk(const WMIVM& machine);

    Rc finish(std::string_view what, const ManagementObject& answer);
    Rc settingsOfGuest(std::u16string_view className, const WMIVM& machine, ManagementRef& settings,
                       std::u16string_view snapshotPath);
    Rc changeSettings(const ManagementRef& settings, std::u16string_view method = u"ModifySystemSettings",
                      std::u16string_view parameter = u"SystemSettings");

    WMIVirtualMachineCluster cluster_;
};

// --- For those who hold the connection only as a pointer ---

Rc psCreateHyperVWMIObject(std::unique_ptr<HyperVApi>& host, std::u16string_view computer = {});
Rc wmiChangeHyperVName(HyperVApi& host, std::u16string_view name, WMIVM& machine);

}  // namespace zar
