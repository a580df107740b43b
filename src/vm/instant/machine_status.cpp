/*
 * Asks the host about one machine while the object is being made, and keeps the answers for its
 * getters. GatherStatusInformation() finds the machine by its UUID and reads name and power state,
 * GatherHardware() adds the disks, and GatherPaths() completes the raw ones if there are any. A
 * failure in a later step becomes the result, but what the steps before it have learned stays
 * readable. The constructor traces the whole, whether it succeeded or not.
 */
#include "vm/instant/machine_status.h"

#include <algorithm>

#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "vm/instant/codes.h"
#include "vm/machine/lookups.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"

namespace zar {

using namespace host;

namespace {

// The host leaves out optional texts by a null pointer; here that becomes an empty text.
std::string textOf(const std::string* optional) {
    return optional ? *optional : std::string();
}

VirtualMachineDiskInfo describe(const VirtualDisk& device) {
    VirtualMachineDiskInfo disk;
    disk.key = device.key;
    // Not every answer has the size in bytes. Without it the kilobytes are used: 4 KB become 4096.
    disk.capacity = device.capacityInBytes ? *device.capacityInBytes : device.capacityInKB * 1024;
    if (device.deviceInfo) {
        disk.label = device.deviceInfo->label;
        disk.summary = device.deviceInfo->summary;
    }
    // A backing of neither kind leaves the type unknown and the file name empty, but the disk is
    // still listed.
    if (const auto* const file = as<VirtualDiskFlatVer2BackingInfo>(device.backing)) {
        disk.type = VirtualMachineDiskInfo::Type::file;
        disk.diskMode = file->diskMode;
        disk.fileName = file->fileName;
        disk.uuid = textOf(file->uuid);
    } else if (const auto* const raw = as<VirtualDiskRawDiskMappingVer1BackingInfo>(device.backing)) {
        disk.type = VirtualMachineDiskInfo::Type::rawDevice;
        disk.diskMode = textOf(raw->diskMode);
        disk.fileName = raw->fileName;
        disk.deviceName = textOf(raw->deviceName);
        // For a raw device this is the UUID of the LUN, not of the mapping file, because
        // GatherPaths() compares it with the ids of the host's units.
        disk.uuid = textOf(raw->lunUuid);
    }
    return disk;
}

}  // namespace

std::string VirtualMachineDiskInfo::print() const {
    const char* const kind = type == Type::file ? "Physical" : type == Type::rawDevice ? "RDM" : "Unknow";
    return formatNarrow(
        "Disktype = %s\nDiskMode = \"%s\"\nFileName = \"%s\"\nLabel = \"%s\"\nSummary = \"%s\"\n"
        "DeviceName = \"%s\"\nuuid = \"%s\"\nPathActive = %s\nAddress = \"%s\"\niScsiName = \"%s\"\n",
        kind, diskMode, fileName, label, summary, deviceName, uuid, pathActive ? "true" : "false", address,
        iScsiName);
}

// result_ is set by a call that already fills vm_, name_, powerState_ and disks_. Members are
// initialized in the order of their declaration, so result_ must stay declared after them;
// otherwise their own initializers would run later and wipe out what was gathered.
VirtualMachineStatus::VirtualMachineStatus(VimBinding* binding, std::string_view uuid)
    : binding_(binding), powerState_(powerState::unknown), result_(GatherStatusInformation(uuid)) {
    ZAR_TRACE(TR_VMRESTFILE, "%s: rc = %d, discovered information:\n%s\n", __func__, result_, print());
}

Rc VirtualMachineStatus::GatherStatusInformation(std::string_view uuid) {
    // The search may have put something into vm_ even when it reports the machine missing, so vm_
    // is cleared, for found() tests nothing else. A name that can't be read is no failure; an
    // unknown power state is.
    const Rc rc = visdk()->visdkFindVmByUuid(binding_, toUtf16(uuid), vm_, false);
    if (rc == rc::machineMissing) vm_ = nullptr;
    if (rc.failed()) return rc == rc::machineMissing ? Rc() : rc;
    (void)visdk()->visdkGetMoRefName(binding_, vm_, name_);
    if (const Rc asked = visdk()->visdkGetVmPowerStateProp(binding_, vm_, powerState_); asked.failed())
        return asked;
    return GatherHardware();
}

Rc VirtualMachineStatus::GatherHardware() {
    Answer<ObjectContents> answer;
    // One request brings both the devices and the host on which the machine runs, which is needed
    // later for the paths.
    if (const Rc rc =
            visdk()->visdkGetObjectProperties(binding_, vm_, 0, {"config.hardware", "runtime"}, answer);
        rc.failed())
        return rc;
    Reference computer = nullptr;
    if (answer)
        for (const ObjectContent* const content : *answer)
            for (const DynamicProperty* const property : content->propSet) {
                // The properties are told apart by the type of their value, so the order in which
                // the host sends them does not matter.
                if (const auto* const runtime = as<VirtualMachineRuntimeInfo>(property->val))
                    computer = runtime->host;
                if (const auto* const hardware = as<VirtualHardware>(property->val))
                    for (const VirtualDevice* const device : hardware->device)
                        if (const auto* const disk = as<VirtualDisk>(device))
                            disks_.push_back(describe(*disk));
            }
    // The host's storage is asked for only when there is a raw device, so a machine with plain
    // files can't fail for lack of it.
    const bool anyRaw =
        std::ranges::count(disks_, VirtualMachineDiskInfo::Type::rawDevice, &VirtualMachineDiskInfo::type);
    return anyRaw ? GatherPaths(computer) : Rc();
}

// Only raw devices have paths.
Rc VirtualMachineStatus::GatherPaths(Reference computer) {
    Answer<HostStorageDeviceInfo> storage;
    // The disks are already in the list and stay there; only their path fields keep their
    // defaults.
    if (!computer || visdkQueryHostStorageDeviceInfo(binding_, computer, storage).failed() || !storage ||
        !storage->multipathInfo)
        return rc::noStorageInformation;
    for (const HostMultipathInfoLogicalUnit* const unit : storage->multipathInfo->lun) {
        // The host lists its units for all machines, so most likely some belong to none of these
        // disks. They are passed over, as are units without a path.
        const auto disk = std::ranges::find(disks_, unit->id, &VirtualMachineDiskInfo::uuid);
        if (disk == disks_.end() || unit->path.empty()) continue;
        disk->pathActive = unit->path.front()->state == "active";
        // Only an iSCSI transport has an address and a name; with another kind both stay empty.
        if (const auto* const target = as<HostInternetScsiTargetTransport>(unit->path.front()->transport)) {
            if (!target->address.empty()) disk->address = target->address.front();
            disk->iScsiName = target->iScsiName;
        }
    }
    return {};
}

// A power state other than the three, such as unknown, adds no line.
std::string VirtualMachineStatus::print() const {
    std::string text = "VirtualMachineStatus:\nVMName = " + name_ + '\n';
    if (powerState_ == powerState::off) text += "Machinestate = OFF\n";
    if (powerState_ == powerState::on) text += "Machinestate = ON\n";
    if (powerState_ == powerState::suspended) text += "Machinestate = SUSPENDED\n";
    for (const VirtualMachineDiskInfo& disk : disks_) text += "\nDisk : \n" + disk.print();
    return text;
}

}  // namespace zar
