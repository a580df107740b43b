#include "vm/described/folder_host.h"

#include <algorithm>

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
    for (const std::u16string_view limit : {u"Reservation", u"Limit"})
        memory.properties[std::u16string(limit)] = memory.properties[u"VirtualQuantity"];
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
                           {u"CreationTime", managementTime(note->time)}};
    path = snapshot.path;
    connect(system, u"Msvm_SnapshotOfVirtualSystem", path);

    std::vector<VhdxGuid> present;
    for (const std::u16string& disk : machine.disks) {
        DiskChain chain;
        static_cast<void>(chain.open(disk));
        for (const auto& file : chain.files()) present.push_back(file->facts().data);
    }
    std::size_t number = 0;
    bool isOnTop = true;
    for (const NotedFile& file : note->files) {
        if (!file.isLast) continue;
        addDisk(path, formatText(u"%s\\%u", id, number++), file.path);
        isOnTop = isOnTop && std::ranges::find(present, file.data) != present.end();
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
        {u"IncrementalBackupEnabled", std::uint64_t{1}},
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
    if (renamed == folder || MoveFileW(folder.c_str(), renamed.c_str())) return done;
    return GetLastError() == ERROR_ACCESS_DENIED ? denied : failed;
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
    (resource->className == u"Msvm_ProcessorSettingData" ? machine.processors : machine.memory) = quantity;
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
