/*
 * Connects to a host's management service and turns its objects into machine records. Each system
 * that a query finds is read in two steps: the system object gives name, state and first
 * obstacles, then its settings give the configuration files and, on request, the way to the disks.
 * Obstacles are noted in the record, while a system that isn't wanted is dropped by a code of its
 * own. A refresh takes the same path, starting from the object path that the first reading stored.
 * hostVersion steers both the namespace and the properties that are read, so it has to be right
 * before connecting.
 */
#include "vm/described/hyperv_api.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "disks/vhdx/disk_chain.h"
#include "vm/described/codes.h"
#include "vm/described/folder_host.h"

namespace zar {
namespace {

// In UTF-16 units. A machine with a longer name is marked as unfit when it is read, and renaming
// to one is refused.
constexpr std::size_t longestName = 255;

// What the host calls a machine's state, as ours.
std::int32_t stateOf(std::uint32_t enabledState) {
    // The result is always one of 1, 2, 3, 6, 9 and 11. Other values are folded onto these: 32777
    // becomes 2, 4 becomes 3, and one that isn't listed, such as 5, becomes 1.
    switch (enabledState) {
        case 1:
        case 2:
        case 3:
        case 6:
        case 9:
        case 11:
            return static_cast<std::int32_t>(enabledState);
        case 4:
            return 3;
        case 10:
        case 32777:
            return 2;
        case 32773:
        case 32779:
        case 32780:
            return 6;
        case 32776:
            return 9;
        default:
            return 1;
    }
}

// Something else has, or wants, a snapshot of the machine.
bool preventsSnapshot(std::int32_t status) {
    // 32771 lies within the range but is no obstacle. Neither is 0, which the record gets when the
    // host reports no second status.
    return status >= 32768 && status <= 32774 && status != 32771;
}

// An empty name isn't plain either. One forbidden character is enough: "web:1" fails.
bool isPlain(std::u16string_view name) {
    return !name.empty() && name.find_first_of(u":;'\"*?,<>/\\|") == name.npos;
}

}  // namespace

Rc HyperVApi::connect(std::u16string_view computer) {
    const std::u16string_view local = hostVersion == HyperVHost::beforeServer2012
                                          ? std::u16string_view(u"root\\virtualization")
                                          : hostNamespace;
    // For another computer the namespace gets its name in front, as in \\name\root\virtualization;
    // without a name the bare namespace means this one.
    const std::u16string path =
        computer.empty() ? std::u16string(local) : formatText(u"\\\\%s\\%s", computer, local);
    return ConnectNamespace(path, Missing::isQuiet);
}

Rc HyperVApi::QueryVirtualMachines(std::u16string_view name, const QueryFlags& flags,
                                   MachineRecords& machines) {
    // Only a query for all machines may go without a name.
    if (!flags.all && name.empty()) return rc::invalidParameter;
    std::vector<ManagementRef> systems;
    Rc rc;
    // Here the name is an object's path and is fetched directly; byId and planned have no effect.
    if (flags.byPath) {
        ManagementRef system;
        rc = GetObject(name, system);
        if (rc.ok()) systems.push_back(std::move(system));
    } else {
        std::u16string query = formatText(
            u"select * from %s", flags.planned ? u"Msvm_PlannedComputerSystem" : u"Msvm_ComputerSystem");
        if (!flags.all)
            query += formatText(u" Where %s LIKE '%s' ", flags.byId ? u"Name" : u"ElementName",
                                ConvertMatchString(name));
        rc = PerformQuery(query, systems);
    }
    if (rc.failed()) return rc;

    // Only names of machines are compared a second time, in ReadComputerSystem, because LIKE takes
    // no account of case. Identifiers and paths have no need of it.
    const bool isPattern = !flags.all && !flags.byId && !flags.byPath;
    for (const ManagementRef& system : systems) {
        auto machine = std::make_unique<WMIVM>();
        const Rc read =
            ReadVirtualMachine(*system, *machine, flags, isPattern ? name : std::u16string_view());
        // No failure: the host itself, or a name that doesn't match after all.
        if (read == rc::notOurMachine) continue;
        // The others are there all the same.
        if (read.failed() && machine->FatalErrors.ok()) machine->FatalErrors = read;
        // A cluster that can't be asked costs no machine its place in the list.
        if (cluster_.IsVMClustered(machine->guidName, machine->IsClustered).failed())
            ZAR_TRACE(TR_WMI, "whether %s belongs to a cluster can't be told\n", machine->vssCaption);
        machines.push_back(std::move(machine));
    }
    // Success means that the query worked. Whether a single machine could be read stands in its
    // FatalErrors.
    return {};
}

Rc HyperVApi::RefreshVirtualMachine(WMIVM& machine, const QueryFlags& flags) {
    if (machine.WMISystemPath.empty()) return rc::invalidParameter;
    ManagementRef system;
    if (const Rc rc = GetObject(machine.WMISystemPath, system); rc.failed()) return rc;
    // ReadComputerSystem sets FatalErrors only when it finds an obstacle, so without this an old
    // one would outlast its cause.
    machine.FatalErrors = machine.BacktoFullRC = rc::success;
    // Without a pattern, so a machine that has been renamed meanwhile is still read. Unlike in a
    // query, a failure goes to the caller and not into the record.
    return ReadVirtualMachine(*system, machine, flags, {});
}

// The order matters: ReadComputerSystem stores the path from which the settings are looked up, and
// ReadSettings stores the settings' own path and adds the first entry to places.
Rc HyperVApi::ReadVirtualMachine(const ManagementObject& system, WMIVM& machine, const QueryFlags& flags,
                                 std::u16string_view pattern) {
    ClusterPlaces places;
    if (const Rc rc = ReadComputerSystem(system, machine, pattern); rc.failed()) return rc;
    std::vector<ManagementRef> settings;
    Rc rc = AssociationQuery(machine.WMISystemPath, u"Msvm_SettingsDefineState",
                             u"Msvm_VirtualSystemSettingData", settings);
    if (rc.ok() && !settings.empty()) rc = ReadSettings(*settings.front(), machine, places);
    if (rc.failed()) return rc;
    if (hostVersion != HyperVHost::beforeServer2012) {
        if (flags.disks) {
            // A failure here doesn't end the reading; the checks below still run, and rc is
            // returned after them.
            rc = GetBackupDisks(machine, places);
            if (IsVMHavePRDVMDisk(machine)) machine.FatalErrors = rc::hasPhysicalDisk;
        }
        if (IsCurrentSettingsOffBackupBranch(machine)) machine.BacktoFullRC = rc::takenBack;
    }
    // Two neighbours that differ exist exactly when some files are on the cluster and some are
    // not. An empty list, or one with a single entry, passes. This verdict replaces any earlier
    // one.
    if (std::ranges::adjacent_find(places, std::not_equal_to()) != places.end())
        machine.FatalErrors = rc::partlyOnCluster;
    ZAR_TRACE(TR_WMI,
              "machine '%s', %s, in %s, backed up %04d-%02d-%02d: state %d, unfit %d, to full %d, rc = %d\n",
              machine.vssCaption, machine.guidName, machine.ConfigDir, machine.LastBackupTime.year(),
              machine.LastBackupTime.month, machine.LastBackupTime.day, machine.State, machine.FatalErrors,
              machine.BacktoFullRC, rc);
    return rc;
}

Rc HyperVApi::ReadComputerSystem(const ManagementObject& system, WMIVM& machine,
                                 std::u16string_view pattern) {
    std::u16string name;
    // Stored before anything can fail, so a record with an error can still be refreshed.
    machine.WMISystemPath = system.path;
    if (const Rc rc = WMIProperty::GetProperty(system, u"Name", machine.guidName); rc.failed()) return rc;
    if (const Rc rc = WMIProperty::GetProperty(system, u"ElementName", name); rc.failed()) return rc;
    if (StriCmp(name, machine.guidName) == 0) return rc::notOurMachine;  // the host itself
    if (!pattern.empty() && !testFlag(TEST_CASEINSENSITIVE) && !StrWildMatch(name, pattern))
        return rc::notOurMachine;
    machine.vssCaption = name;

    std::vector<std::uint32_t> status;
    // The list may have one entry or two; the second, when there is one, tells whether a snapshot
    // is prevented. If it can't be read, both fields stay as they were.
    if (WMIProperty::GetProperty(system, u"OperationalStatus", status).ok() && !status.empty()) {
        machine.OpStatus = static_cast<std::int32_t>(status[0]);
        machine.SnapsStatus = status.size() > 1 ? static_cast<std::int32_t>(status[1]) : 0;
    }
    constexpr std::int32_t inService = 11;
    if (machine.OpStatus == inService || preventsSnapshot(machine.SnapsStatus))
        machine.FatalErrors = rc::noSnapshotNow;
    std::uint32_t state = 0;
    if (WMIProperty::GetProperty(system, u"EnabledState", state).ok()) machine.State = stateOf(state);

    // Cleared first, so that a refresh doesn't keep an old date when the host no longer tells one.
    machine.LastBackupTime = {};
    if (hostVersion == HyperVHost::beforeServer2012) return {};
    std::u16string time;
    if (WMIProperty::GetProperty(system, u"LastSuccessfulBackupTime", time).ok())
        static_cast<void>(psConvertUTCTimeStringToGMT(time, machine.LastBackupTime));
    std::uint16_t replication = 0;
    // If the property is missing, replication stays 0, and the machine doesn't count as a replica.
    static_cast<void>(WMIProperty::GetProperty(system, u"ReplicationMode", replication));
    // Being a replica is noted only where no other obstacle is, while a bad name below replaces
    // whatever was found. 255 units still pass, 256 don't.
    if (replication >= 2 && replication <= 4 && machine.FatalErrors.ok()) machine.FatalErrors = rc::isReplica;
    if (!isPlain(name) || name.size() > longestName) machine.FatalErrors = rc::nameNotAllowed;
    return {};
}

Rc HyperVApi::ReadSettings(const ManagementObject& settings, WMIVM& machine, ClusterPlaces& places) {
    machine.WMISettingsPath = settings.path;
    // These are emptied before the early returns below, so a refresh can't leave files from the
    // last reading behind.
    machine.IncrementalOn = false;
    machine.configFilePath.clear();
    machine.ConfigVMRSFilePath.clear();
    std::uint16_t incremental = 0;
    if (hostVersion == HyperVHost::beforeServer2012 ||
        WMIProperty::GetProperty(settings, u"IncrementalBackupEnabled", incremental).failed())
        return {};
    machine.IncrementalOn = incremental;
    // Without this folder the machine counts as unreadable, whereas a missing configuration file
    // is accepted further down.
    if (const Rc rc = WMIProperty::GetProperty(settings, u"ConfigurationDataRoot", machine.ConfigDir);
        rc.failed())
        return rc;
    places.push_back(IsPathOnCluster(machine.ConfigDir));

    std::u16string file;
    const Rc rc = WMIProperty::GetProperty(settings, u"ConfigurationFile", file);
    if (rc == rc::valueMissing) return {};  // a machine that was copied without one
    if (rc.failed()) return rc;
    machine.configFilePath = machine.ConfigDir + u'\\' + file;
    // The second file lies beside the first and differs only in its extension: a.vmcx leads to
    // a.vmrs. For other hosts the path stays empty.
    if (hostVersion == HyperVHost::server2016)
        machine.ConfigVMRSFilePath =
            spelledHere(machine.configFilePath.substr(0, machine.configFilePath.rfind(u'.')) + u".vmrs");
    return {};
}

// --- For those who hold the connection only as a pointer ---

Rc psCreateHyperVWMIObject(std::unique_ptr<HyperVApi>& host, std::u16string_view computer) {
    // The caller's pointer is replaced only after connecting has succeeded, so a failure leaves it
    // as it was. hostVersion still has its default at this point.
    auto made = std::make_unique<HyperVApi>();
    const Rc rc = made->connect(computer);
    if (rc.ok()) host = std::move(made);
    return rc;
}

Rc wmiChangeHyperVName(HyperVApi& host, std::u16string_view name, WMIVM& machine) {
    if (name.empty() || name.size() > longestName) return rc::invalidParameter;
    // The host is given the name that stands in the record, so the record has to change first. The
    // old name is kept to put it back if the host refuses.
    const std::u16string old = std::exchange(machine.vssCaption, std::u16string(name));
    const Rc rc = host.ModifyVirtualMachine(machine);
    ZAR_TRACE(TR_WMI, "'%s' renamed to '%s', rc = %d\n", old, name, rc);
    if (rc.failed()) machine.vssCaption = old;
    return rc;
}

}  // namespace zar
