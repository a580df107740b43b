#include "vm/described/folder_host.h"

#include <algorithm>

#include "base/files/files.h"
#include "base/text/format.h"
#include "disks/vhdx/disk_chain.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/system_info.h"
#include "vm/described/backup_note.h"
#include "vm/described/folder_machines.h"
#include "vm/described/wmi_util.h"

namespace zar {
namespace {

constexpr std::uint64_t running = 2, off = 3, isFine = 2;
constexpr std::uint64_t notSupported = 1;  // what methods answer

class FolderHost : public ManagementNamespace {
public:
    explicit FolderHost(const std::vector<FolderMachine>& all) {
        addHost();
        for (const FolderMachine& machine : all) addMachine(machine);
        addMethod(u"ModifySystemSettings", [this](auto, const ManagementObject& in, ManagementObject& out) {
            out.properties[u"ReturnValue"] = changeSettings(in);
            return S_OK;
        });
        addMethod(u"ModifyResourceSettings", [this](auto, const ManagementObject& in, ManagementObject& out) {
            out.properties[u"ReturnValue"] = changeResources(in);
            return S_OK;
        });
        addMethod(u"RequestStateChange", [](auto, const ManagementObject&, ManagementObject& out) {
            out.properties[u"ReturnValue"] = notSupported;
            return S_OK;
        });
    }

private:
    static std::u16string pathOf(std::u16string_view className, std::u16string_view key) {
        return formatText(u"\\\\%s\\%s:%s.Name=\"%s\"", computerName(), hostNamespace, className, key);
    }
    ManagementObject& addNamed(std::u16string_view className, std::u16string_view key) {
        return add(className, pathOf(className, key));
    }

    void addHost();
    void addMachine(const FolderMachine& machine);
    void addDevices(const std::u16string& settings, const std::u16string& id, const FolderMachine& machine);
    void addDisk(const std::u16string& settings, const std::u16string& key, const std::u16string& file);
    bool addSnapshot(const std::u16string& system, const std::u16string& key, const FolderMachine& machine,
                     std::u16string& path);
    static std::uint64_t changeSettings(const ManagementObject& in);
    std::uint64_t changeResources(const ManagementObject& in) const;

    std::u16string service_;
    std::map<std::u16string, std::size_t> copies_;        // by identifier
    std::map<std::u16string, std::u16string> foldersOf_;  // of machines, by the paths of their resources
};

void FolderHost::addHost() {
    ManagementObject& host = addNamed(u"Msvm_ComputerSystem", computerName());
    host.properties = {
        {u"Name", computerName()}, {u"ElementName", computerName()}, {u"EnabledState", running}};
    service_ = addNamed(u"Msvm_VirtualSystemManagementService", u"vmms").path;
    // New machines and their disks lie where the others do.
    const std::vector<std::u16string> folders = machineFolders();
    const std::u16string folder = folders.empty() ? std::u16string() : folders.front();
    addNamed(u"Msvm_VirtualSystemManagementServiceSettingData", u"vmms").properties = {
        {u"DefaultExternalDataRoot", folder},
        {u"DefaultVirtualHardDiskPath", folder},
        {u"MinimumMacAddress", u"00155D000000"},
        {u"MaximumMacAddress", u"00155D0000FF"},
        {u"PrimaryOwnerName", computerName()}};

    // What this computer could give a machine.
    SYSTEM_INFO system;
    GetSystemInfo(&system);
    struct {
        std::u16string_view pool, type;
        std::uint64_t smallest, largest, step;
    } const resources[] = {
        {u"Msvm_ProcessorPool", u"Microsoft:Hyper-V:Processor", 1, system.dwNumberOfProcessors, 1},
        {u"Msvm_ResourcePool", u"Microsoft:Hyper-V:Memory", 32, physicalMemory() >> 20, 2},
    };
    for (const auto& resource : resources) {
        ManagementObject& pool = addNamed(resource.pool, resource.type);
        pool.properties[u"ResourceSubType"] = std::u16string(resource.type);
        const std::u16string capabilities = addNamed(u"Msvm_AllocationCapabilities", resource.type).path;
        connect(pool.path, u"Msvm_ElementCapabilities", capabilities);
        std::uint64_t range = 0;
        for (const std::uint64_t value : {resource.smallest, resource.largest, resource.step}) {
            ManagementObject& setting = addNamed(u"Msvm_ResourceAllocationSettingData",
                                                 formatText(u"%s\\%llu", resource.type, ++range));
            setting.properties[u"VirtualQuantity"] = value;
            connect(capabilities, u"Msvm_SettingsDefineCapabilities", setting.path).properties = {
                {u"ValueRange", range}, {u"PartComponent", setting.path}};
        }
    }
}

void FolderHost::addDisk(const std::u16string& settings, const std::u16string& key,
                         const std::u16string& file) {
    ManagementObject& disk = addNamed(u"Msvm_StorageAllocationSettingData", key);
    disk.properties = {{u"ResourceSubType", std::u16string(virtualDiskType)},
                       {u"InstanceID", key},
                       {u"Parent", settings},
                       {u"HostResource", std::vector<std::u16string>{file}}};
    connect(settings, u"Msvm_VirtualSystemSettingDataComponent", disk.path);
}

void FolderHost::addDevices(const std::u16string& settings, const std::u16string& id,
                            const FolderMachine& machine) {
    std::size_t number = 0;
    for (const std::u16string& file : machine.disks)
        addDisk(settings, formatText(u"%s\\%u", id, number++), file);
    const auto addQuantity = [&](std::u16string_view className, std::uint64_t quantity) {
        ManagementObject& device = addNamed(className, id);
        device.properties[u"InstanceID"] = formatText(u"%s\\%s", id, className);
        // Another host's configuration does not tell.
        device.properties[u"VirtualQuantity"] = quantity ? ManagementValue(quantity) : ManagementValue();
        connect(settings, u"Msvm_VirtualSystemSettingDataComponent", device.path);
        foldersOf_[device.path] = machine.folder;
        return &device;
    };
    addQuantity(u"Msvm_ProcessorSettingData", machine.processors);
    ManagementObject& memory = *addQuantity(u"Msvm_MemorySettingData", machine.memory);
    memory.properties[u"DynamicMemoryEnabled"] = std::uint64_t{0};
    const auto bound = [&](std::uint64_t own) {
        return own ? ManagementValue(own) : memory.properties[u"VirtualQuantity"];
    };
    memory.properties[u"Reservation"] = bound(machine.reservation);
    memory.properties[u"Limit"] = bound(machine.limit);
}

// The note of the last backup. False when the machine's disks are not on top of what it had then.
bool FolderHost::addSnapshot(const std::u16string& system, const std::u16string& key,
                             const FolderMachine& machine, std::u16string& path) {
    const std::optional<BackupNote> note = readBackupNote(machine.id, machine.name);
    if (!note) return false;
    const std::u16string id = key + u"-backup";
    ManagementObject& snapshot = addNamed(u"Msvm_VirtualSystemSettingData", id);
    snapshot.properties = {{u"VirtualSystemType", std::u16string(recoveryType)},
                           {u"ElementName", machine.name},
                           {u"ConfigurationID", machine.id},
                           {u"CreationTime", managementTime(note->time)}};
    path = snapshot.path;
    connect(system, u"Msvm_SnapshotOfVirtualSystem", path);

    // `others`: of disks that hold nothing that was written to last.
    std::vector<VhdxGuid> present, others;
    const auto isNoted = [&](const VhdxGuid& data, bool isLast) {
        return std::ranges::any_of(
            note->files, [&](const NotedFile& file) { return file.isLast == isLast && file.data == data; });
    };
    for (const std::u16string& disk : machine.disks) {
        DiskChain chain;
        static_cast<void>(chain.open(disk));
        std::vector<VhdxGuid> its;
        for (const auto& file : chain.files()) its.push_back(file->facts().data);
        present.insert(present.end(), its.begin(), its.end());
        if (std::ranges::none_of(its, [&](const VhdxGuid& data) { return isNoted(data, true); }))
            others.insert(others.end(), its.begin(), its.end());
    }
    // A disk that was taken out has gone with all of its files; of one that was taken back the older ones are
    // there.
    bool isOnTop = std::ranges::none_of(others, [&](const VhdxGuid& data) { return isNoted(data, false); });
    std::size_t number = 0;
    for (const NotedFile& file : note->files) {
        if (!file.isLast) continue;
        addDisk(path, formatText(u"%s\\%u", id, number++), file.path);
        const bool isPresent = std::ranges::find(present, file.data) != present.end();
        isOnTop = isOnTop && (isPresent || !psFileExists(file.path));
    }
    return isOnTop;
}

void FolderHost::addMachine(const FolderMachine& machine) {
    const std::optional<BackupNote> note = readBackupNote(machine.id, machine.name);
    // Copies of a machine have one identifier.
    const std::size_t copies = copies_[machine.id]++;
    const std::u16string key = copies ? formatText(u"%s-%u", machine.id, copies) : machine.id;
    ManagementObject& system = addNamed(u"Msvm_ComputerSystem", key);
    system.properties = {{u"Name", machine.id},
                         {u"ElementName", machine.name},
                         {u"OperationalStatus", std::vector<std::uint64_t>{isFine}},
                         {u"EnabledState", off},
                         {u"ReplicationMode", std::uint64_t{0}},
                         {u"LastSuccessfulBackupTime",
                          note ? ManagementValue(managementTime(note->time)) : ManagementValue()}};
    connect(system.path, u"Msvm_ServiceAffectsElement", service_);

    ManagementObject& settings = addNamed(u"Msvm_VirtualSystemSettingData", key);
    settings.properties = {
        {u"VirtualSystemType", u"Microsoft:Hyper-V:System:Realized"},
        {u"VirtualSystemIdentifier", machine.id},
        {u"ElementName", machine.name},
        {u"IncrementalBackupEnabled", std::uint64_t{machine.isIncremental}},
        {u"ConfigurationID", machine.id},
        {u"ConfigurationDataRoot", machine.folder},
        {u"ConfigurationFile", machine.configuration.empty()
                                   ? ManagementValue()
                                   : machine.configuration.substr(machine.folder.size() + 1)}};
    connect(system.path, u"Msvm_SettingsDefineState", settings.path);
    addDevices(settings.path, key, machine);
    if (std::u16string snapshot; addSnapshot(system.path, key, machine, snapshot))
        settings.properties[u"Parent"] = snapshot;
}

// A machine is called as its folder.
std::uint64_t FolderHost::changeSettings(const ManagementObject& in) {
    constexpr std::uint64_t done = 0, denied = 32769, failed = 32768;
    ManagementRef settings;
    std::u16string name, folder;
    if (WMIProperty::GetProperty(in, u"SystemSettings", settings).failed() ||
        WMIProperty::GetProperty(*settings, u"ElementName", name).failed() ||
        WMIProperty::GetProperty(*settings, u"ConfigurationDataRoot", folder).failed())
        return failed;
    const std::u16string renamed = folder.substr(0, folder.rfind(u'\\') + 1) + name;
    if (name.find(u'\\') != name.npos || name == u".." || name == u"." || name.empty()) return failed;
    if (renamed != folder && !MoveFileW(folder.c_str(), renamed.c_str()))
        return GetLastError() == ERROR_ACCESS_DENIED ? denied : failed;
    std::uint64_t incremental = 1;
    FolderMachine machine;
    (void)WMIProperty::GetProperty(*settings, u"IncrementalBackupEnabled", incremental);
    if (!readFolderMachine(renamed, machine) || machine.isIncremental == (incremental != 0)) return done;
    machine.isIncremental = incremental != 0;
    return writeConfiguration(machine).ok() ? done : failed;
}

// Only our own configurations can be written.
std::uint64_t FolderHost::changeResources(const ManagementObject& in) const {
    constexpr std::uint64_t done = 0, failed = 32768;
    ManagementRef resource;
    std::uint64_t quantity = 0;
    FolderMachine machine;
    if (WMIProperty::GetProperty(in, u"ResourceSettings", resource).failed() ||
        WMIProperty::GetProperty(*resource, u"VirtualQuantity", quantity).failed())
        return failed;
    const auto folder = foldersOf_.find(resource->path);
    if (folder == foldersOf_.end() || !readFolderMachine(folder->second, machine)) return failed;
    if (resource->className == u"Msvm_ProcessorSettingData") {
        machine.processors = quantity;
    } else {
        const auto bound = [&](std::u16string_view name) {
            std::uint64_t value = 0;
            (void)WMIProperty::GetProperty(*resource, name, value);
            return value == quantity ? 0 : value;
        };
        machine.memory = quantity;
        machine.reservation = bound(u"Reservation");
        machine.limit = bound(u"Limit");
    }
    return writeConfiguration(machine).ok() ? done : failed;
}

}  // namespace

void offerFolderHost(ManagementServices& services) {
    services.offer(std::u16string(hostNamespace), [](std::shared_ptr<ManagementNamespace>& opened) {
        if (!haveFolderMachines()) return WBEM_E_INVALID_NAMESPACE;
        opened = std::make_shared<FolderHost>(readFolderMachines());
        return S_OK;
    });
}

}  // namespace zar
