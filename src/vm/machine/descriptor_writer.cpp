#include <new>
#include <type_traits>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "vm/machine/descriptor.h"
#include "vm/machine/descriptor_text.h"
#include "vm/machine/device_properties.h"
#include "vm/machine/guest_systems.h"
#include "vm/machine/settings_list.h"

namespace zar {
namespace {

using namespace std::string_view_literals;

// Controllers come before what hangs on them, disks last.
constexpr int deviceOrder[] = {2,  3,  4,  5,  6,  7,  8,  10, 11, 12, 13, 40, 26, 27,
                               14, 15, 16, 17, 18, 19, 20, 41, 42, 43, 21, 38, 22, 23,
                               24, 25, 33, 39, 34, 35, 36, 37, 30, 31, 32, 28, 29};

class Writer {
public:
    std::string write(const visdkVmDeviceOptions& options);

private:
    void virtualSystem(const visdkVmDeviceOptions& options);
    void blocks(const visdkVmDeviceOptions& options);
    void bootOptions(const visdkVirtualMachineBootOptions& boot);
    void extraConfig(const visdkVmDeviceOptions& options);
    void operatingSystem(const visdkVmDeviceOptions& options);
    void hardware(const visdkVmDeviceOptions& options);
    void quantity(int kind, std::string_view description, std::string_view unit, std::int64_t value);
    void ovfStoreDevice(const visdkVirtualDevice& device);
    template <class Value, class Part>
    void property(const visdkVirtualDevice& device, std::string_view tag, Value Part::*member) {
        const Part* const part = partOf(device, member);
        if (!part) return;
        if constexpr (std::is_pointer_v<Value>) {
            if (part->*member) out_.element(8, tag, *(part->*member));
        } else {
            out_.element(8, tag, part->*member);
        }
    }

    void settings(int indent, const auto& record) {
        eachSetting(record, [&](std::string_view tag, const auto& ours, auto...) {
            if constexpr (std::is_same_v<decltype(ours), const std::string&>)
                if (ours.empty()) return;
            out_.element(indent, tag, ours);
        });
    }
    void block(std::string_view tag, const auto& record) {
        out_.emptyLine();
        out_.open(4, tag);
        settings(6, record);
        out_.close(4, tag);
    }
    template <class Record>
    void list(std::string_view tag, std::string_view itemTag,
              const std::optional<std::vector<Record>>& records) {
        if (!records) return;
        out_.open(4, tag);
        for (const Record& record : *records) {
            out_.open(6, itemTag);
            settings(8, record);
            out_.close(6, itemTag);
        }
        out_.close(4, tag);
    }
    void ifAny(std::string_view tag, const std::string& value) {
        if (!value.empty()) out_.element(4, tag, value);
    }

    OvfWriter out_;
};

std::string Writer::write(const visdkVmDeviceOptions& options) {
    out_.storeNextOvfLine(0, ovfDeclaration);
    out_.storeNextOvfLine(0, ovfEnvelope);
    for (const std::string_view section : {"References"sv, "DiskSection"sv, "NetworkSection"sv}) {
        out_.open(2, section);
        out_.close(2, section);
    }
    virtualSystem(options);
    out_.close(0, "Envelope");
    return out_.take();
}

void Writer::virtualSystem(const visdkVmDeviceOptions& options) {
    out_.storeNextOvfLine(2, "<VirtualSystem ovf:id=\"" + options.name + "\">");
    out_.element(4, "Info", "A virtual machine");
    out_.element(4, "Name", options.name);
    out_.element(4, "krv:DataCenterName", options.datacenterName);
    out_.element(4, "krv:HostName", options.hostName);
    out_.element(4, "krv:VmPathName", options.vmPathName);
    out_.element(4, "krv:Uuid", options.uuid);
    out_.element(4, "krv:InstanceUuid", options.instanceUuid);
    ifAny("krv:Annotation", ovfXmlEscape(options.annotation));
    if (std::optional<std::vector<visdkCustomAttribute>> attributes = options.customAttributes) {
        for (visdkCustomAttribute& attribute : *attributes)
            for (std::optional<std::string>* const text : {&attribute.name, &attribute.value})
                if (*text) *text = ovfXmlEscape(**text);
        list("krv:ArrayOfCustomAttributes", "krv:CustomAttribute", attributes);
    }
    ifAny("krv:ChangeVersion", options.changeVersion);
    ifAny("krv:FolderPath", options.folderPath);
    ifAny("krv:ResourcePoolPath", options.resourcePoolPath);
    ifAny("krv:vAppPath", options.vAppPath);
    out_.element(4, "krv:InFailoverCluster", options.inFailoverCluster);
    blocks(options);
    eachSetting<host::VirtualMachineConfigInfo, host::VirtualHardware>(
        options, [this](std::string_view tag, const auto& ours, auto) { out_.element(4, tag, ours); });
    out_.emptyLine();
    list("krv:ArrayOfCpuFeatureMasks", "krv:CpuFeatureMask", options.cpuFeatureMask);
    if (!options.cpuAffinity.empty()) {
        std::string processors;
        for (const std::int32_t one : options.cpuAffinity) processors += std::to_string(one) + ',';
        out_.emptyLine();
        out_.open(4, "krv:CpuAffinity");
        out_.element(6, "krv:AffinitySet", processors);
        out_.close(4, "krv:CpuAffinity");
        out_.emptyLine();
    }
    out_.element(4, "krv:VmTemplate", options.isTemplate);
    extraConfig(options);
    operatingSystem(options);
    hardware(options);
    out_.close(2, "VirtualSystem");
}

void Writer::blocks(const visdkVmDeviceOptions& options) {
    block("krv:MemoryAllocation", options.memoryAllocation);
    block("krv:CpuAllocation", options.cpuAllocation);
    block("krv:Flags", options.flags);
    block("krv:DefaultPowerOps", options.defaultPowerOps);
    block("krv:Tools", options.tools);
    if (options.scheduledHardwareUpgradeInfo)
        block("back:upgradeInfo", *options.scheduledHardwareUpgradeInfo);
    if (options.latencySensitivity) block("back:latencySensitivity", *options.latencySensitivity);
    bootOptions(options.bootOptions);
}

void Writer::bootOptions(const visdkVirtualMachineBootOptions& boot) {
    out_.emptyLine();
    out_.open(4, "back:BootOptions");
    settings(6, boot);
    if (!boot.bootOrder.empty()) {
        out_.open(6, "back:bootOrder");
        for (const auto& [device, key] : boot.bootOrder) {
            out_.element(8, "back:bootOrderDevice", device);
            out_.element(8, "back:bootOrderKey", key);
        }
        out_.close(6, "back:bootOrder");
    }
    out_.close(4, "back:BootOptions");
    out_.emptyLine();
}

void Writer::extraConfig(const visdkVmDeviceOptions& options) {
    out_.open(4, "krv:ExtraConfig");
    for (const auto& [key, value] : options.extraConfig) {
        if (key.find("ctkEnabled") != key.npos) {  // of the old machine's disks
            ZAR_TRACE(TR_VMOVF, "ovfStoreVirtualSystemInfo(): skipping CBT extraConfig key: '%s'\n", key);
            continue;
        }
        out_.storeNextOvfLine(6, "<Item krv:id=\"43\">");
        out_.element(8, "extra:key", key);
        out_.element(8, "extra:value", value);
        out_.close(6, "Item");
    }
    out_.close(4, "krv:ExtraConfig");
}

void Writer::operatingSystem(const visdkVmDeviceOptions& options) {
    out_.storeNextOvfLine(4, "<OperatingSystemSection ovf:id=\"" +
                                 std::to_string(cimOsType(options.guestFullName)) + "\"  vmw:osType=\"" +
                                 options.guestId + "\">");
    out_.element(6, "Info", "The kind of installed guest operating system");
    out_.element(6, "Description", options.guestFullName);
    out_.close(4, "OperatingSystemSection");
}

void Writer::hardware(const visdkVmDeviceOptions& options) {
    out_.open(4, "VirtualHardwareSection");
    out_.element(6, "Info", "Virtual hardware requirements");
    out_.open(6, "System");
    out_.element(8, "vssd:ElementName", "Virtual Hardware Family");
    out_.element(8, "vssd:InstanceID", "0");
    out_.element(8, "vssd:VirtualSystemIdentifier", options.name);
    out_.element(8, "vssd:VirtualSystemType", options.version);
    out_.element(8, "vssd:VirtualSystemVersion", options.virtualSystemVersion);
    out_.close(6, "System");
    quantity(0, "Number of Virtual CPUs", "virtual CPU(s)", options.numCPUs);
    quantity(1, "Memory Size", "MB of memory", options.memoryMB);
    for (const int kind : deviceOrder)
        options.devices.each(DeviceKind{kind},
                             [this](const visdkVirtualDevice& device) { ovfStoreDevice(device); });
    out_.close(4, "VirtualHardwareSection");
}

void Writer::quantity(int kind, std::string_view description, std::string_view unit, std::int64_t value) {
    out_.storeNextOvfLine(6, "<Item krv:id=\"" + std::to_string(kind) + "\">");
    out_.element(8, "rasd:Description", description);
    out_.element(8, "rasd:ElementName", unit);
    out_.element(8, "rasd:InstanceID", kind + 1);
    out_.element(8, "rasd:ResourceType", kind + 3);
    out_.element(8, "rasd:VirtualQuantity", value);
    out_.close(6, "Item");
}

void Writer::ovfStoreDevice(const visdkVirtualDevice& device) {
    out_.storeNextOvfLine(6, "<Item krv:id=\"" + std::to_string(static_cast<int>(device.kind)) + "\">");
    const auto write = [&](std::string_view tag, auto member) { property(device, tag, member); };
    eachCommonProperty(write);
    if (device.isDisk()) {
        out_.element(8, "back:status", device.diskStatus);
        write("back:fileName", &host::VirtualDeviceFileBackingInfo::fileName);
        if (const std::string_view datastore =
                datastoreOf(host::as<host::VirtualDeviceFileBackingInfo>(device.device->backing)->fileName);
            !datastore.empty())
            out_.element(8, "back:datastoreName", datastore);
        eachPropertyOfDisk(device.kind, write);
    } else {
        eachPropertyOfItsKind(write);
    }
    out_.close(6, "Item");
}

}  // namespace

Rc ovfPutConfiguration(const visdkVmDeviceOptions& options, std::string& text) {
    try {
        text = Writer().write(options);
        return {};
    } catch (const std::bad_alloc&) {
        return rc::noMemory;
    }
}

}  // namespace zar
