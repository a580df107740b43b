/*
 * Reads a machine from the host into visdkVmDeviceOptions, a description from which one like it
 * can be ordered. capture() asks for all properties in one request and hands each, by the type of
 * its value, to the function for the place, the configuration, the summary or the devices. Much is
 * taken over as pointers into the host's answer, so the answer is kept in the options' own store
 * and lives as long as they do. A part that fails is noted while the others are still read, and
 * visdkQueryVmForDeviceOptions() turns a lack of memory into a return code.
 */
#include "vm/machine/capture.h"

#include <algorithm>
#include <iterator>
#include <new>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "vm/machine/device_properties.h"
#include "vm/machine/lookups.h"
#include "vm/machine/settings_list.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"

namespace zar {
namespace {

using namespace host;

// What the host has, if it has it.
void take(auto& ours, const auto* theirs) {
    if (theirs) ours = *theirs;
}

// The options must come with their usual settings already in place, for these fill the gaps that
// the host leaves.
void takeConfiguration(visdkVmDeviceOptions& options, const VirtualMachineConfigInfo& config) {
    options.name = config.name;
    options.guestFullName = config.guestFullName;
    options.version = config.version;
    options.uuid = config.uuid;
    take(options.instanceUuid, config.instanceUuid);
    take(options.annotation, config.annotation);
    options.isTemplate = config.template_;
    options.changeVersion = config.changeVersion;

    // What an order for a machine names as the host does. Where the host says nothing, the usual stays.
    VirtualMachineConfigSpec& settings = options.settings;
    // The copy has to be made first: the next assignment overwrites the whole common part, also
    // with null pointers where the host says nothing, and orUsual() then puts the usual ones back.
    const VirtualMachineSettings usual = settings;
    static_cast<VirtualMachineSettings&>(settings) = config;
    const auto orUsual = [](auto*& its, auto* usualOne) {
        if (!its) its = usualOne;
    };
    orUsual(settings.memoryAllocation, usual.memoryAllocation);
    orUsual(settings.cpuAllocation, usual.cpuAllocation);
    orUsual(settings.flags, usual.flags);
    orUsual(settings.tools, usual.tools);
    // An affinity that names no processor is the same as none.
    if (config.cpuAffinity && config.cpuAffinity->affinitySet.empty()) settings.cpuAffinity = nullptr;
    // Only entries with a text as their value are kept; those of another type are dropped.
    std::erase_if(settings.extraConfig,
                  [](const OptionValue* entry) { return !as<XsdString>(entry->value); });
    // The assignment above has put the host's object here. The usual one comes back, and what the
    // host has set is written into it value by value, so that the rest keeps its usual values.
    settings.bootOptions = usual.bootOptions;
    if (const VirtualMachineBootOptions* const boot = config.bootOptions) {
        eachSetting(*boot, [&](std::string_view, auto member) {
            // Members that can be dereferenced are optional, and a null one is skipped. A plain
            // member has no such sign of absence and is always copied.
            if constexpr (requires { *(boot->*member); })
                if (!(boot->*member)) return;
            settings.bootOptions->*member = boot->*member;
        });
        settings.bootOptions->bootOrder = boot->bootOrder;
    }

    // What it names otherwise, or elsewhere.
    if (config.defaultPowerOps) settings.powerOpInfo = config.defaultPowerOps;
    // This points at the text within the answer itself, one of the reasons why capture() must keep
    // the answer.
    if (!config.alternateGuestName.empty()) settings.alternateGuestName = &config.alternateGuestName;
    if (const VirtualHardware* const hardware = config.hardware) {
        settings.numCoresPerSocket = hardware->numCoresPerSocket;
        settings.virtualCH7MPresent = hardware->virtualCH7MPresent;
        settings.virtualSMCPresent = hardware->virtualSMCPresent;
    }
    // An order takes changes, not bare masks, so each mask is wrapped in one that adds it. The
    // wrappers are made in the options' store, as they have to outlive this function.
    for (HostCpuIdInfo* const mask : config.cpuFeatureMask) {
        auto* const change = options.devices.store.make<VirtualMachineCpuIdInfoSpec>();
        change->operation = &deviceOperation::add;
        change->info = mask;
        settings.cpuFeatureMask.push_back(change);
    }
}

void takeSummary(visdkVmDeviceOptions& options, const VirtualMachineConfigSummary& summary) {
    // Where the summary is silent, the machine gets 1024 MB and one processor.
    options.memoryMB = summary.memorySizeMB ? *summary.memorySizeMB : 1024;
    options.numCPUs = summary.numCpu ? *summary.numCpu : 1;
    take(options.guestId, summary.guestId);
    options.vmPathName = summary.vmPathName;
    take(options.annotation, summary.annotation);
}

// A drive whose content is from elsewhere, as a CD that lies in a file, comes back empty.
constexpr std::pair<DeviceKind, DeviceKind> emptied[] = {
    {DeviceKind::cdromIso, DeviceKind::cdromRemotePassthrough},
    {DeviceKind::cdromAtapi, DeviceKind::cdromRemotePassthrough},
    {DeviceKind::floppyImage, DeviceKind::floppyRemoteDevice},
    {DeviceKind::floppyDevice, DeviceKind::floppyRemoteDevice}};
// Every machine has these by itself.
constexpr HostType ofAll[] = {HostType::VirtualIDEController,    HostType::VirtualKeyboard,
                              HostType::VirtualPCIController,    HostType::VirtualPS2Controller,
                              HostType::VirtualPointingDevice,   HostType::VirtualSIOController,
                              HostType::VirtualMachineVMCIDevice};

// Is called with one member after another and copies its value from the host's device to ours, if
// the host's has the part to which the member belongs.
class Copy {
public:
    Copy(const VirtualDevice& from, visdkVirtualDevice& to, ObjectStore& store) : to_(to), store_(store) {
        // The host's device is wrapped in the same type as ours, so that partOf() can search both
        // alike. That type wants a pointer that is not const, but this class only reads through
        // it.
        from_.device = const_cast<VirtualDevice*>(&from);
        // This points into the object itself, so a copy of it must not outlive the original.
        from_.change = &nothing_;
    }

    template <class Value, class Part>
    void operator()(std::string_view, Value Part::*member) {
        const Part* const from = partOf(from_, member);
        if (!from) return;
        // A null pointer from the host must not replace what our device already has. Plain values
        // are copied as they are.
        if constexpr (std::is_pointer_v<Value>)
            if (!(from->*member)) return;
        // Only on our side is the store passed, for parts that have to be made; what the host
        // lacks was already skipped above.
        partOf(to_, member, &store_)->*member = from->*member;
    }

private:
    visdkVirtualDevice from_;
    VirtualDeviceConfigSpec nothing_;
    visdkVirtualDevice& to_;
    ObjectStore& store_;
};

// Follows the parents to the file that has none: from "web-000002.vmdk" over "web-000001.vmdk" to
// "web.vmdk". The result is null when the backing is of another kind.
template <class Backing>
const Backing* lowestOf(const VirtualDeviceBackingInfo* backing) {
    const Backing* lowest = as<Backing>(backing);
    while (lowest && lowest->parent) lowest = lowest->parent;
    return lowest;
}

// With snapshots a disk is a chain of files. The new one is that at its end.
Rc placeDisk(VimBinding* binding, const VirtualDevice& from, visdkVirtualDevice& disk, ObjectStore& store) {
    const VirtualDeviceFileBackingInfo* const own = as<VirtualDeviceFileBackingInfo>(from.backing);
    const VirtualDeviceFileBackingInfo* base = lowestOf<VirtualDiskFlatVer2BackingInfo>(from.backing);
    if (!base) base = lowestOf<VirtualDiskRawDiskMappingVer1BackingInfo>(from.backing);
    // A flat disk gets the name of the lowest file, so that a new one is not called after a
    // snapshot. Other disks keep the name that they have now.
    as<VirtualDeviceFileBackingInfo>(disk.device->backing)->fileName =
        disk.kind == DeviceKind::flatDisk ? base->fileName : own->fileName;
    disk.change->fileOperation = store.keep(fileOperation::create);
    // Without a datastore there is nothing to look up, and its name stays as it was.
    if (!base->datastore) return {};
    return visdk()->visdkGetMoRefName(binding, base->datastore, disk.datastoreName);
}

// The lowest is found by comparing texts, so one that ends in "0a" comes before one that ends in
// "1b" if the rest is equal. The first address is taken in any case, and a caller who passes null
// wants none.
void noteAddress(const visdkVirtualDevice& device, MacAddress* lowest) {
    const auto* const card = as<VirtualEthernetCard>(device.device);
    if (!lowest || !card || !card->macAddress || card->macAddress->empty()) return;
    const std::u16string address = toUtf16(*card->macAddress);
    if (lowest->empty() || address < lowest->view()) (void)lowest->put(address);
}

// Adds the devices that can be made again.
Rc visdkProcessVmDeviceVector(VimBinding* binding, const std::vector<VirtualDevice*>& devices,
                              visdkVmDeviceOptions& options, MacAddress* lowest) {
    // A disk whose datastore can't be named does not stop the loop: the devices after it are still
    // added, and the failure is returned at the end.
    FirstFailure failure;
    ObjectStore& store = options.devices.store;
    for (const VirtualDevice* const from : devices) {
        if (!from) continue;
        const std::optional<DeviceKind> kind = deviceKindOf(*from);
        // Ports that write to a file are left out like devices of an unknown kind. Neither is a
        // failure; a trace is written unless every machine has the device anyway.
        if (!kind || kind == DeviceKind::parallelPortFile || kind == DeviceKind::serialPortFile) {
            if (std::ranges::find(ofAll, from->typeCode()) == std::end(ofAll))
                ZAR_TRACE(TR_VMDEV, "visdkProcessVmDeviceVector: unhandled device type '%s'\n",
                          nameOf(from->typeCode()));
            continue;
        }
        const auto* const drive =
            std::ranges::find(emptied, *kind, &std::pair<DeviceKind, DeviceKind>::first);
        // A CD in an ISO file, for example, becomes a remote passthrough drive. Its old backing
        // does not fit the new kind, so only the common properties are copied; other devices get
        // all of theirs.
        const bool isEmptied = drive != std::end(emptied);
        visdkVirtualDevice& device = *options.devices.add(isEmptied ? drive->second : *kind);
        device.change->operation = store.keep(deviceOperation::add);
        Copy copy(*from, device, store);
        if (isEmptied)
            eachCommonProperty(copy);
        else
            eachProperty(device, copy);
        // Must follow the copying, which brings the file name of the topmost snapshot and would
        // otherwise overwrite the one chosen here. The network address below is read from the copy
        // as well.
        if (device.isDisk()) failure.note(placeDisk(binding, *from, device, store));
        noteAddress(device, lowest);
    }
    return failure.result();
}

// Where in the host's inventory the machine stands.
Rc takePlace(VimBinding* binding, Reference vm, visdkVmDeviceOptions& options, const std::string& type) {
    // Tells visdkBuildVMInventoryPath() which path to build. The path is always that of the
    // machine; the reference that the host sent only decides, by its type, which one is wanted.
    constexpr std::uint8_t folder = 0, pool = 1, vApp = 2;
    if (options.jqtVm) return {};
    std::int32_t unused = 0;
    const auto take = [&](std::uint8_t kind, std::string& path) {
        return visdk()->visdkBuildVMInventoryPath(binding, vm, kind, path, unused);
    };
    if (type == "VirtualMachine" || type == "VirtualApp") return take(vApp, options.vAppPath);
    if (type == "ResourcePool") return take(pool, options.resourcePoolPath);
    if (type == "Folder") return take(folder, options.folderPath);
    // An unknown type of parent leaves the paths as they are and is traced, not treated as a
    // failure.
    ZAR_TRACE(TR_VMDEV, "visdkQueryVmForDeviceOptions: unhandled moref parent type '%s'\n", type);
    return {};
}

Rc capture(VimBinding* binding, Reference vm, visdkVmDeviceOptions& options, MacAddress* lowest) {
    // Relies on the caller to have checked the binding and its service content.
    const AboutInfo& about = *binding->serviceContent->about;
    std::vector<std::string> paths = {"parent", "resourcePool", "config", "summary.config",
                                      "config.hardware.device"};
    // The two older interfaces do not know this property, and asking for an unknown one can spoil
    // the whole request.
    if (about.apiVersion != "2.5" && about.apiVersion != "4.0") paths.emplace_back("parentVApp");
    // Custom attributes belong to vCenter, so a single host is not asked. If they can't be read,
    // the options keep what they had, and the capture goes on.
    if (about.apiType == "VirtualCenter") {
        std::vector<visdkCustomAttribute> attributes;
        if (visdkGetCustomAttributes(binding, vm, &attributes, nullptr).ok())
            options.customAttributes = std::move(attributes);
    }
    Answer<ObjectContents> answer;
    if (const Rc rc = visdk()->visdkGetObjectProperties(binding, vm, 0, paths, answer); rc.failed())
        return rc;
    (void)options.devices.store.keep(answer);  // the options point into it
    options.virtualSystemVersion = about.version;
    // Collects what goes wrong in single properties, so that one bad part does not keep the others
    // from being read.
    FirstFailure failure;
    if (answer)
        for (const ObjectContent* const content : *answer)
            for (const DynamicProperty* const property : content->propSet) {
                if (const auto* reference = as<ManagedObjectReference>(property->val))
                    failure.note(takePlace(binding, vm, options, reference->type));
                else if (const auto* config = as<VirtualMachineConfigInfo>(property->val))
                    takeConfiguration(options, *config);
                else if (const auto* summary = as<VirtualMachineConfigSummary>(property->val))
                    takeSummary(options, *summary);
                else if (const auto* devices = as<ArrayOfVirtualDevice>(property->val))
                    failure.note(visdkProcessVmDeviceVector(binding, devices->devices, options, lowest));
            }
    // A machine that has gone meanwhile answers with nothing.
    if (options.name.empty()) failure.note(rc::machineMissing);
    // After a failure the options may be partly filled. The test for a missing machine works only
    // if their name was empty at the start.
    return failure.result();
}

}  // namespace

Rc visdkQueryVmForDeviceOptions(VimBinding* binding, Reference vm, visdkVmDeviceOptions& options,
                                MacAddress* lowest) {
    // The trace scope holds the address of rc, so each return assigns to it first; rc is declared
    // before the scope and so outlives it.
    Rc rc;
    const TraceScope scope("visdkQueryVmForDeviceOptions", &rc);
    // capture() follows these pointers without a test. lowest is not checked, since it may be
    // null.
    if (!vm || !binding || !binding->serviceContent) {
        nlPrintf(3411, "visdkQueryVmForDeviceOptions");
        return rc = rc::invalidParameter;
    }
    try {
        // Lists and texts grow at many places below, so running out of memory is caught once here.
        // Callers get a code instead of an exception, and should not use the half-filled options.
        return rc = capture(binding, vm, options, lowest);
    } catch (const std::bad_alloc&) {
        nlPrintf(1075, "capture.cpp", 0);
        return rc = rc::noMemory;
    }
}

}  // namespace zar
