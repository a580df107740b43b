#include "vm/machine/machine_order.h"

#include <algorithm>
#include <iterator>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "vm/machine/codes.h"
#include "vm/machine/lookups.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

using namespace host;

bool isOneOf(const std::string& version, std::initializer_list<std::string_view> versions) {
    return std::ranges::find(versions, version) != versions.end();
}

// What older hosts don't know is not sent.
void vSphereAPIVersionReinspection(visdkVirtualDevice& device, const std::string& version) {
    if (device.kind == DeviceKind::rawDisk) {
        if (isOneOf(version, {"2.5", "4.0", "4.1", "5.0", "5.5"}))
            as<VirtualDiskRawDiskMappingVer1BackingInfo>(device.device->backing)->sharing = nullptr;
    } else if (auto* const disk = as<VirtualDisk>(device.device)) {
        if (isOneOf(version, {"2.5", "4.0", "4.1", "5.0", "5.1"})) {
            disk->capacityInBytes = nullptr;
            disk->vFlashCacheConfigInfo = nullptr;
        }
    } else if (auto* const card = as<VirtualEthernetCard>(device.device)) {
        if (isOneOf(version, {"2.5", "4.0", "4.1", "5.0", "5.5"})) card->uptCompatibilityEnabled = nullptr;
    } else if (auto* const video = as<VirtualMachineVideoCard>(device.device)) {
        if (isOneOf(version, {"2.5", "4.0", "4.1", "5.0"})) video->use3dRenderer = nullptr;
        if (isOneOf(version, {"2.5", "4.0", "4.1", "5.0", "5.5"})) video->graphicsMemorySizeInKB = nullptr;
    }
}

// A card that finds its memory by itself takes no other size than this.
void settleVideoMemory(VirtualMachineVideoCard& card, ObjectStore& store) {
    constexpr std::int64_t usual = 4096;
    if (!card.videoRamSizeInKB) return;
    if (testFlag(TEST_VMRESTORE_SETVIDEORAMSIZE)) {
        const std::int32_t size = testFlagNumber(TEST_VMRESTORE_SETVIDEORAMSIZE);
        card.videoRamSizeInKB = store.keep<std::int64_t>(size ? size : usual);
    } else if (card.useAutoDetect && *card.useAutoDetect) {
        card.videoRamSizeInKB = store.keep(usual);
    }
}

const std::string& labelOf(const VirtualDeviceConfigSpec* change) {
    static const std::string none;
    return change->device->deviceInfo ? change->device->deviceInfo->label : none;
}

constexpr DeviceKind controllers[] = {DeviceKind::videoCard,
                                      DeviceKind::lsiLogicSasController,
                                      DeviceKind::lsiLogicController,
                                      DeviceKind::scsiPassthrough,
                                      DeviceKind::paraVirtualScsiController,
                                      DeviceKind::busLogicController,
                                      DeviceKind::sataController,
                                      DeviceKind::ahciController};
constexpr DeviceKind others[] = {
    DeviceKind::cdromRemotePassthrough, DeviceKind::cdromRemoteAtapi,   DeviceKind::usbController,
    DeviceKind::usbXhciController,      DeviceKind::parallelPortDevice, DeviceKind::serialPortDevice,
    DeviceKind::floppyRemoteDevice,     DeviceKind::ensoniq1371,        DeviceKind::hdAudio,
    DeviceKind::soundBlaster16};
constexpr DeviceKind cards[] = {DeviceKind::e1000,  DeviceKind::e1000e,  DeviceKind::pcNet32,
                                DeviceKind::vmxnet, DeviceKind::vmxnet2, DeviceKind::vmxnet3};
constexpr DeviceKind distributedCards[] = {DeviceKind::e1000Distributed,   DeviceKind::e1000eDistributed,
                                           DeviceKind::pcNet32Distributed, DeviceKind::vmxnetDistributed,
                                           DeviceKind::vmxnet2Distributed, DeviceKind::vmxnet3Distributed};
constexpr DeviceKind usbDevices[] = {DeviceKind::usbRemoteClient, DeviceKind::usbRemoteHost,
                                     DeviceKind::usbHost};

}  // namespace

MachineOrder::MachineOrder(VimBinding* binding, visdkVmDeviceOptions& options, const ConfigTarget& target,
                           MachineOrderKind kind, const CreationWishes& wishes)
    : binding_(binding),
      options_(options),
      target_(target),
      kind_(kind),
      wishes_(wishes),
      apiVersion_(binding->serviceContent->about->apiVersion),
      store_(options.devices.store) {}

void MachineOrder::begin(const std::string& datastore) {
    const auto ifAny = [](const std::string& text) { return text.empty() ? nullptr : &text; };
    auto* const files = store_.make<VirtualMachineFileInfo>();
    files->vmPathName = files->snapshotDirectory = '[' + datastore + ']';
    if (!options_.fileName.empty()) files->vmPathName += ' ' + options_.fileName;
    spec_ = options_.settings;
    for (VirtualMachineConfigSpec* const spec : {&spec_, &least_}) {
        spec->name = &options_.name;
        spec->version = &options_.version;
        spec->guestId = &options_.guestId;
        spec->memoryMB = &options_.memoryMB;
        spec->numCPUs = &options_.numCPUs;
        spec->uuid = ifAny(options_.uuid);
        spec->instanceUuid = ifAny(options_.instanceUuid);
        spec->annotation = ifAny(options_.annotation);
        spec->files = files;
    }
}

void MachineOrder::add(visdkVirtualDevice& device) {
    if (!device.isDisk()) device.change->operation = store_.keep(static_cast<std::int32_t>(kind_));
    if (auto* const video = as<VirtualMachineVideoCard>(device.device)) settleVideoMemory(*video, store_);
    vSphereAPIVersionReinspection(device, apiVersion_);
    spec_.deviceChange.push_back(device.change);
}

void MachineOrder::addDevice(std::span<const DeviceKind> kinds) {
    for (const DeviceKind kind : kinds)
        options_.devices.each(kind, [this](visdkVirtualDevice& device) { add(device); });
}

void MachineOrder::addControllers() {
    addDevice(controllers);
}

// --- Disks ---

void MachineOrder::trimShares(VirtualDisk& disk) const {
    const bool least = testFlag(TEST_VMRESTORE_MIN_CONFIG);
    if (least || options_.hostManaged) disk.shares = nullptr;
    if (least || !options_.vFlashCapable) disk.vFlashCacheConfigInfo = nullptr;
}

// What somebody has chosen counts, then where the disk was, then where its machine was.
std::string MachineOrder::datastoreFor(const std::string& ofDisk) const {
    if (!options_.datastoreName.empty()) return options_.datastoreName;
    return ofDisk.empty() ? std::string(datastoreOf(options_.vmPathName)) : ofDisk;
}

// The host names the new file.
void MachineOrder::place(visdkVirtualDevice& disk, const std::string& datastore, std::int32_t blockSizeInMB) {
    if (blockSizeInMB >= 1 && blockSizeInMB <= 8) disk.alignVMDKDiskSize(store_, blockSizeInMB);
    trimShares(*as<VirtualDisk>(disk.device));
    as<VirtualDeviceFileBackingInfo>(disk.device->backing)->fileName = '[' + datastore + ']';
    add(disk);
}

Rc MachineOrder::addVMDKDevice(visdkVirtualDevice& disk, Reference datacenter) {
    // It is shown to the machine as a disk of the network, and is no file yet.
    if (options_.instantRestore && !disk.diskStatus && disk.backupExists) return {};
    auto* const backing = as<VirtualDiskFlatVer2BackingInfo>(disk.device->backing);
    if (wishes_.takesRoomAtOnce || testFlag(TEST_VMRESTORE_FORCE_THICK)) {
        backing->thinProvisioned = store_.keep(false);
        backing->eagerlyScrub = store_.keep(true);
    }
    if (testFlag(TEST_VMRESTORE_FORCE_THIN)) {
        backing->thinProvisioned = store_.keep(true);
        backing->eagerlyScrub = store_.keep(false);
    }
    std::string datastore = datastoreFor(disk.datastoreName);
    FoundDatastore found;
    const Rc rc = visdkFindVMDatastore(binding_, datacenter, datastore, found);
    if (!found.isAccessible) {
        options_.inaccessibleDatastore = datastore;
        if (rc.failed() && rc != rc::datastoreUnusable) return rc;
        datastore = datastoreFor("");
        (void)visdkFindVMDatastore(binding_, datacenter, datastore, found);
        if (!found.isAccessible) return rc::datastoreUnusable;
        nlPrintf(24840, disk.label(), datastore);
    } else if (rc.failed()) {
        return rc;
    }
    if (found.isVvol) options_.vvolDatastore = true;
    place(disk, datastore, found.blockSizeInMB);
    return {};
}

visdkVirtualDevice& MachineOrder::flatDiskOf(const visdkVirtualDevice& mapping) {
    const auto* const from = as<VirtualDisk>(mapping.device);
    const auto* const mapped = as<VirtualDiskRawDiskMappingVer1BackingInfo>(from->backing);
    visdkVirtualDevice& disk = *options_.devices.add(DeviceKind::flatDisk);
    auto* const made = as<VirtualDisk>(disk.device);
    made->key = from->key;
    made->deviceInfo = from->deviceInfo;
    made->controllerKey = from->controllerKey;
    made->unitNumber = from->unitNumber;
    made->capacityInKB = from->capacityInKB;
    made->capacityInBytes = from->capacityInBytes;
    disk.change->operation = &deviceOperation::add;
    disk.change->fileOperation = &fileOperation::create;
    disk.datastoreName = mapping.datastoreName;
    const bool isIndependent = mapped->diskMode && mapped->diskMode->starts_with("independent_");
    auto* const file = as<VirtualDiskFlatVer2BackingInfo>(made->backing);
    file->fileName = mapped->fileName;
    file->diskMode = isIndependent ? "independent_persistent" : "persistent";
    file->thinProvisioned = store_.keep(true);
    disk.diskStatus = isIndependent ? VmDisk::independent : 0;
    disk.backupExists = !isIndependent;
    return disk;
}

Rc MachineOrder::addRDMDevice(visdkVirtualDevice& disk, Reference datacenter) {
    auto* const backing = as<VirtualDiskRawDiskMappingVer1BackingInfo>(disk.device->backing);
    const std::string mode = backing->compatibilityMode ? *backing->compatibilityMode : "";
    if ((wishes_.noPhysicalMappings && mode == "physicalMode") ||
        (wishes_.noVirtualMappings && mode == "virtualMode"))
        return addVMDKDevice(flatDiskOf(disk), datacenter);
    if (target_.scsiDisk.empty()) {
        nlPrintf(1746);
        return rc::refused;
    }
    const auto found = std::ranges::find_if(target_.scsiDisk, [backing](const auto* one) {
        return backing->lunUuid && one->disk && one->disk->uuid == *backing->lunUuid;
    });
    if (found == target_.scsiDisk.end()) {
        nlPrintf(1748, backing->deviceName ? *backing->deviceName : disk.label());
        return rc::vmLunMissing;
    }
    backing->deviceName = store_.keep((*found)->disk->deviceName);
    const std::string datastore = datastoreFor(disk.datastoreName);
    FoundDatastore place;
    (void)visdkFindVMDatastore(binding_, datacenter, datastore, place);
    this->place(disk, datastore, place.blockSizeInMB);
    return {};
}

// The backup shows its disks in the network; the machine gets them as disks of its host.
Rc MachineOrder::switchToRDMDevice(Reference computer) {
    Rc result;
    options_.devices.each(DeviceKind::flatDisk, [&](visdkVirtualDevice& disk) {
        if (result.failed() || disk.diskStatus || !disk.backupExists) return;
        const auto* const from = as<VirtualDisk>(disk.device);
        const auto* const file = as<VirtualDiskFlatVer2BackingInfo>(from->backing);
        if (file->diskMode.starts_with("independent_")) {
            nlPrintf(2032, file->fileName);
            return;
        }
        ScsiLun lun;
        result = getScsiLunForiScsiTarget(binding_, computer,
                                          visdkMakeIscsiName(options_.name + '-' + disk.label()), lun);
        if (result.failed()) return;
        visdkVirtualDevice& mapping = *options_.devices.add(DeviceKind::rawDisk);
        auto* const made = as<VirtualDisk>(mapping.device);
        made->key = from->key;
        made->controllerKey = from->controllerKey;
        made->unitNumber = from->unitNumber;
        made->deviceInfo = from->deviceInfo;
        made->connectable = from->connectable;
        made->shares = from->shares;
        made->capacityInKB = from->capacityInKB;
        mapping.change->operation = &deviceOperation::add;
        mapping.change->fileOperation = &fileOperation::create;
        mapping.datastoreName = disk.datastoreName;
        auto* const backing = as<VirtualDiskRawDiskMappingVer1BackingInfo>(made->backing);
        backing->fileName = file->fileName;
        backing->deviceName = store_.keep("vml." + lun.uuid);
        backing->uuid = backing->lunUuid = store_.keep(lun.uuid);
        backing->diskMode = store_.keep(std::string("persistent"));
        backing->compatibilityMode = store_.keep(std::string("virtualMode"));
    });
    return result;
}

Rc MachineOrder::addDisks(Reference datacenter, Reference computer) {
    options_.vvolDatastore = false;
    const std::size_t first = spec_.deviceChange.size();
    if (options_.instantRestore)
        if (const Rc rc = switchToRDMDevice(computer); rc.failed()) return rc;
    FirstFailure failure;
    const auto adds = [&](DeviceKind kind, Rc (MachineOrder::*addDisk)(visdkVirtualDevice&, Reference)) {
        options_.devices.each(kind, [&](visdkVirtualDevice& disk) {
            if (failure.result().ok()) failure.note((this->*addDisk)(disk, datacenter));
        });
    };
    adds(DeviceKind::flatDisk, &MachineOrder::addVMDKDevice);
    adds(DeviceKind::rawDisk, &MachineOrder::addRDMDevice);
    // "Hard Disk 2" before "Hard Disk 10".
    std::stable_sort(spec_.deviceChange.begin() + static_cast<std::ptrdiff_t>(first),
                     spec_.deviceChange.end(), [](const auto* a, const auto* b) {
                         const std::string &one = labelOf(a), &other = labelOf(b);
                         return one.size() != other.size() ? one.size() < other.size() : one < other;
                     });
    return failure.result();
}

// --- Network cards ---

// One that is missing here leaves the card there, and not plugged in.
void MachineOrder::choosePlainNetwork(visdkVirtualDevice& card) {
    auto* const backing = as<VirtualEthernetCardNetworkBackingInfo>(card.device->backing);
    if (!backing || backing->deviceName.empty()) return;
    const auto isHere = [this](const std::string& name) {
        return std::ranges::find(target_.network, name, &VirtualMachineNetworkInfo::name) !=
               target_.network.end();
    };
    if (isHere(backing->deviceName)) return;
    if (!wishes_.defaultNetwork.empty()) backing->deviceName = wishes_.defaultNetwork;
    if (isHere(backing->deviceName)) return;
    std::string known;
    for (const VirtualMachineNetworkInfo* const one : target_.network)
        known += (known.empty() ? "" : ", ") + one->name;
    nlPrintf(24459, backing->deviceName, known.empty() ? "-" : known);
}

void MachineOrder::addCards() {
    for (const DeviceKind kind : cards)
        options_.devices.each(kind, [this](visdkVirtualDevice& card) { choosePlainNetwork(card); });
    addDevice(cards);
    for (const DeviceKind kind : distributedCards)
        options_.devices.each(kind, [this](visdkVirtualDevice& card) { addDistributedCard(card); });
}

void MachineOrder::addDistributedCard(visdkVirtualDevice& card) {
    const auto& groups = target_.distributedVirtualPortgroup;
    auto* const backing = as<VirtualEthernetCardDistributedVirtualPortBackingInfo>(card.device->backing);
    if (!backing || !backing->port) return;
    const std::string key = backing->port->portgroupKey ? *backing->port->portgroupKey : "";
    if (key.empty()) nlPrintf(1787);
    auto found = std::ranges::find(groups, key, &DistributedVirtualPortgroupInfo::portgroupKey);
    if (found == groups.end() && !wishes_.defaultPortGroup.empty())
        found = std::ranges::find_if(groups, [this](const DistributedVirtualPortgroupInfo* group) {
            return (wishes_.defaultSwitch.empty() ||
                    StriCmp(group->switchName, wishes_.defaultSwitch) == 0) &&
                   StriCmp(group->portgroupName, wishes_.defaultPortGroup) == 0;
        });
    if (found == groups.end()) {
        // The same card on a plain network, or not plugged in.
        auto* const plain = store_.make<VirtualEthernetCardNetworkBackingInfo>();
        plain->deviceName = wishes_.defaultNetwork;
        if (plain->deviceName.empty()) {
            plain->deviceName = key + '/';
            groups.empty() ? nlPrintf(1789, card.label()) : nlPrintf(1788, card.label());
        }
        card.device->backing = plain;
        add(card);
        return;
    }
    auto* const port = store_.make<DistributedVirtualSwitchPortConnection>();
    port->switchUuid = (*found)->portgroupKey == key ? backing->port->switchUuid : (*found)->switchUuid;
    port->portgroupKey = store_.keep((*found)->portgroupKey);
    backing->port = port;
    nlPrintf(1745);
    add(card);
}

// --- Settings ---

void MachineOrder::visdkLoadVMConfigSpecMaxOrMin(bool most) {
    if (most)
        loadMost();
    else
        loadLeast();
    visdkConfigSpecAPIVersionReinspection();
}

void MachineOrder::loadMost() {
    if (options_.hostManaged) {
        spec_.memoryReservationLockedToMax = nullptr;
        spec_.memoryAllocation = spec_.cpuAllocation = nullptr;
    }
    spec_.bootOptions = store_.make<VirtualMachineBootOptions>(*spec_.bootOptions);  // to be changed
    addDevice(others);
    addCards();
    addDevice(usbDevices);
}

// Only what it needs to start.
void MachineOrder::loadLeast() {
    options_.memoryMB = 1024;
    options_.numCPUs = 1;
    VirtualMachineConfigSpec least = least_;
    constexpr HostType kept[] = {HostType::ParaVirtualSCSIController, HostType::VirtualAHCIController,
                                 HostType::VirtualBusLogicController, HostType::VirtualDisk,
                                 HostType::VirtualLsiLogicController, HostType::VirtualLsiLogicSASController,
                                 HostType::VirtualSATAController,     HostType::VirtualSCSIPassthrough,
                                 HostType::VirtualMachineVideoCard};
    for (VirtualDeviceConfigSpec* const change : spec_.deviceChange) {
        if (std::ranges::find(kept, change->device->typeCode()) == std::end(kept)) continue;
        if (auto* const disk = as<VirtualDisk>(change->device)) {
            disk->shares = nullptr;
            disk->vFlashCacheConfigInfo = nullptr;
        }
        least.deviceChange.push_back(change);
    }
    spec_ = least;
    if (options_.customAttributes) options_.customAttributes->clear();
}

void MachineOrder::visdkConfigSpecAPIVersionReinspection() {
    VirtualMachineBootOptions nothing;
    VirtualMachineBootOptions& boot = spec_.bootOptions ? *spec_.bootOptions : nothing;
    if (isOneOf(apiVersion_, {"2.5", "4.0"})) boot.bootRetryEnabled = nullptr, boot.bootRetryDelay = nullptr;
    if (isOneOf(apiVersion_, {"2.5", "4.0", "4.1"})) {
        spec_.firmware = nullptr;
        spec_.maxMksConnections = nullptr;
        spec_.guestAutoLockEnabled = nullptr;
        spec_.memoryReservationLockedToMax = nullptr;
        spec_.numCoresPerSocket = nullptr;
        spec_.virtualCH7MPresent = nullptr;
        spec_.virtualSMCPresent = nullptr;
        boot.bootOrder.clear();
    }
    if (isOneOf(apiVersion_, {"2.5", "4.0", "4.1", "5.0"})) {
        spec_.latencySensitivity = nullptr;
        spec_.nestedHVEnabled = nullptr;
        spec_.scheduledHardwareUpgradeInfo = nullptr;
        spec_.vPMCEnabled = nullptr;
    }
    if (isOneOf(apiVersion_, {"2.5", "4.0", "4.1", "5.0", "5.1", "5.5"})) {
        spec_.messageBusTunnelEnabled = nullptr;
        boot.networkBootProtocol.clear();
    }
}

}  // namespace zar
