#include "vm/described/folder_list.h"

#include <algorithm>

#include "base/messages/messages.h"
#include "platform/names/path_map.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "vm/described/folder_machines.h"
#include "vm/described/new_folder.h"
#include "vm/model/host_functions.h"

namespace zar {
namespace {

std::int8_t powerStateOf(std::int32_t state) {
    switch (state) {
        case 2:
        case 11:
            return host::powerState::on;
        case 3:
            return host::powerState::off;
        case 6:
        case 9:
            return host::powerState::suspended;
        default:
            return host::powerState::unknown;
    }
}

std::unique_ptr<vmEntry> entryOf(WMIVM record) {
    auto entry = std::make_unique<vmEntry>();
    viEntry& vi = entry->vi;
    static_cast<void>(vi.hostSystem.put(computerName()));
    if (!vi.vmName.put(record.vssCaption) || !vi.DisplayName.put(record.vssCaption)) return nullptr;
    static_cast<void>(vi.uuid.put(record.guidName));
    static_cast<void>(vi.pathName.put(record.configFilePath));
    // Where people find it, in place of a datastore.
    static_cast<void>(vi.datastore.put(toUtf16(typedPathOf(record.ConfigDir))));
    vi.vmPowerState = powerStateOf(record.State);
    vi.changeTrackingEnabled = record.IncrementalOn;
    for (const HyperVDiskBase& disk : record.VirtualDisks)
        for (const HyperVDiskChain& file : disk.subDisks)
            if (!file.path.ends_with(u"-CHILDVHD.AVHDX")) vi.totalDiskSize += file.physicalSize;  // of a copy
    entry->vmBackupType = VmBackupType::hyperVFull;
    entry->vmFinalRCInternal = record.FatalErrors;
    entry->extras.get<WMIVM>() = std::move(record);
    return entry;
}

// Who asks for it hears why it can't be backed up; nobody else does. It may have disks that can be read.
void addUnread(const UnreadMachine& unread, VmList& machines) {
    const auto listed = std::ranges::find_if(machines, [&](const std::unique_ptr<vmEntry>& entry) {
        return entry->extras.get<WMIVM>().ConfigDir == unread.folder;
    });
    if (listed != machines.end()) {
        (*listed)->vmFinalRCInternal = unread.why;
        return;
    }
    WMIVM record;
    record.vssCaption = nameOfMachineIn(unread.folder);
    record.ConfigDir = unread.folder;
    record.FatalErrors = unread.why;
    if (std::unique_ptr<vmEntry> entry = entryOf(std::move(record))) machines.push_back(std::move(entry));
}

}  // namespace

FolderHosts::FolderHosts() {
    if (MachineHosts* const hosts = current<MachineHosts>()) hosts->joinFolders(*this);
}

bool FolderHosts::isThere() const {
    return haveFolderMachines();
}

Rc FolderHosts::begin(const clientOptions&, MachineTask) {
    return {};
}

Rc FolderHosts::list(const clientOptions&, VmList& machines) {
    for (const std::u16string& folder : machineFolders()) NewFolder::settleLeft(folder);
    for (const UnreadFolder& unread : unreadMachineFolders())
        nlPrintf(24470, typedPathOf(unread.folder), unread.why);
    std::unique_ptr<HyperVApi> host;
    MachineRecords records;
    if (const Rc rc = psCreateHyperVWMIObject(host); rc.failed()) return rc;
    if (const Rc rc = host->QueryVirtualMachines({}, {.all = true, .disks = true}, records); rc.failed())
        return rc;
    for (const auto& record : records)
        if (std::unique_ptr<vmEntry> entry = entryOf(std::move(*record)))
            machines.push_back(std::move(entry));
    for (const UnreadMachine& unread : unreadMachines()) addUnread(unread, machines);
    return {};
}

}  // namespace zar
