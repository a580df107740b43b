#include "vm/machine/capture.h"

#include <new>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "vm/machine/lookups.h"
#include "vm/machine/settings_list.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"

namespace zar {
namespace {

using namespace host;

// What the host has, if it has it.
template <class Ours, class Theirs>
void take(Ours& ours, const Theirs& theirs) {
    if constexpr (std::is_pointer_v<Theirs>) {
        if (theirs) ours = *theirs;
    } else if constexpr (requires { theirs.empty(); }) {
        if (!theirs.empty()) ours = theirs;
    } else {
        ours = theirs;
    }
}

template <class Record, class Object>
void takeAll(Record& record, const Object* object) {
    if (!object) return;
    eachSetting(record, [object](std::string_view, auto& ours, auto member) { take(ours, object->*member); });
}

void takeAllocation(visdkResourceAllocationInfo& ours, const ResourceAllocationInfo* theirs) {
    if (!theirs) return;
    eachSetting(ours, [theirs]<class Object, class Value>(std::string_view, auto& one, Value Object::*member) {
        if constexpr (std::is_same_v<Object, ResourceAllocationInfo>)
            take(one, theirs->*member);
        else if (theirs->shares)
            take(one, theirs->shares->*member);
    });
}

void takeBootOrder(visdkVirtualMachineBootOptions& boot, const VirtualMachineBootOptions* theirs) {
    if (!theirs) return;
    for (const VirtualMachineBootOptionsBootableDevice* const device : theirs->bootOrder) {
        if (const auto* disk = as<VirtualMachineBootOptionsBootableDiskDevice>(device))
            boot.bootOrder.emplace_back("BootableDiskDevice", std::to_string(disk->deviceKey));
        else if (const auto* card = as<VirtualMachineBootOptionsBootableEthernetDevice>(device))
            boot.bootOrder.emplace_back("BootableEthernetDevice", std::to_string(card->deviceKey));
        else if (as<VirtualMachineBootOptionsBootableFloppyDevice>(device))
            boot.bootOrder.emplace_back("BootableFloppyDevice", "nokey");
        else if (as<VirtualMachineBootOptionsBootableCdromDevice>(device))
            boot.bootOrder.emplace_back("BootableCdromDevice", "nokey");
    }
}

void takeConfiguration(visdkVmDeviceOptions& options, const VirtualMachineConfigInfo& config) {
    options.name = config.name;
    options.guestFullName = config.guestFullName;
    options.version = config.version;
    options.uuid = config.uuid;
    take(options.instanceUuid, config.instanceUuid);
    take(options.annotation, config.annotation);
    takeAllocation(options.memoryAllocation, config.memoryAllocation);
    takeAllocation(options.cpuAllocation, config.cpuAllocation);
    takeAll(options.flags, config.flags);
    takeAll(options.defaultPowerOps, config.defaultPowerOps);
    takeAll(options.tools, config.tools);
    if (config.scheduledHardwareUpgradeInfo)
        takeAll(options.scheduledHardwareUpgradeInfo.emplace(), config.scheduledHardwareUpgradeInfo);
    if (config.latencySensitivity) takeAll(options.latencySensitivity.emplace(), config.latencySensitivity);
    takeAll(options.bootOptions, config.bootOptions);
    takeBootOrder(options.bootOptions, config.bootOptions);
    eachSetting<VirtualMachineConfigInfo, VirtualHardware>(
        options, [&config]<class Object, class Value>(std::string_view, auto& ours, Value Object::*member) {
            if constexpr (std::is_base_of_v<Object, VirtualMachineConfigInfo>)
                take(ours, config.*member);
            else if (config.hardware)
                take(ours, config.hardware->*member);
        });
    options.cpuFeatureMask.emplace();
    for (const HostCpuIdInfo* const mask : config.cpuFeatureMask)
        takeAll(options.cpuFeatureMask->emplace_back(), mask);
    if (config.cpuAffinity) options.cpuAffinity = config.cpuAffinity->affinitySet;
    for (const OptionValue* const entry : config.extraConfig)
        if (const auto* text = as<XsdString>(entry->value)) options.extraConfig.emplace_back(entry->key, text->text);
    options.isTemplate = config.template_;
    options.changeVersion = config.changeVersion;
}

void takeSummary(visdkVmDeviceOptions& options, const VirtualMachineConfigSummary& summary) {
    options.memoryMB = summary.memorySizeMB ? *summary.memorySizeMB : 1024;
    options.numCPUs = summary.numCpu ? *summary.numCpu : 1;
    take(options.guestId, summary.guestId);
    options.vmPathName = summary.vmPathName;
    take(options.annotation, summary.annotation);
}

// Where in the host's inventory the machine stands.
Rc takePlace(VimBinding* binding, Reference vm, visdkVmDeviceOptions& options, const std::string& type) {
    constexpr std::uint8_t folder = 0, pool = 1, vApp = 2;
    if (options.jqtVm) return {};
    std::int32_t unused = 0;
    const auto take = [&](std::uint8_t kind, std::string& path) {
        return visdk()->visdkBuildVMInventoryPath(binding, vm, kind, path, unused);
    };
    if (type == "VirtualMachine" || type == "VirtualApp") return take(vApp, options.vAppPath);
    if (type == "ResourcePool") return take(pool, options.resourcePoolPath);
    if (type == "Folder") return take(folder, options.folderPath);
    ZAR_TRACE(TR_VMDEV, "visdkQueryVmForDeviceOptions: unhandled moref parent type '%s'\n", type);
    return {};
}

Rc capture(VimBinding* binding, Reference vm, visdkVmDeviceOptions& options, MacAddress* lowest) {
    const AboutInfo& about = *binding->serviceContent->about;
    std::vector<std::string> paths = {"parent", "resourcePool", "config", "summary.config",
                                      "config.hardware.device"};
    if (about.apiVersion != "2.5" && about.apiVersion != "4.0") paths.emplace_back("parentVApp");
    if (about.apiType == "VirtualCenter") {
        std::vector<visdkCustomAttribute> attributes;
        if (visdkGetCustomAttributes(binding, vm, &attributes, nullptr).ok())
            options.customAttributes = std::move(attributes);
    }
    Answer<ObjectContents> answer;
    if (const Rc rc = visdk()->visdkGetObjectProperties(binding, vm, 0, paths, answer); rc.failed()) return rc;
    options.virtualSystemVersion = about.version;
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
    return failure.result();
}

}  // namespace

Rc visdkQueryVmForDeviceOptions(VimBinding* binding, Reference vm, visdkVmDeviceOptions& options,
                                MacAddress* lowest) {
    Rc rc;
    const TraceScope scope("visdkQueryVmForDeviceOptions", &rc);
    if (!vm || !binding || !binding->serviceContent) {
        nlPrintf(3411, "visdkQueryVmForDeviceOptions");
        return rc = rc::invalidParameter;
    }
    try {
        return rc = capture(binding, vm, options, lowest);
    } catch (const std::bad_alloc&) {
        nlPrintf(1075, "capture.cpp", 0);
        return rc = rc::noMemory;
    }
}

}  // namespace zar
