/*
 * Turns the options of a virtual machine into the text of its descriptor, one line after another
 * in a fixed order. ovfPutConfiguration makes a Writer for a single run; write() puts down the
 * head, three sections and then the machine, whose parts the other methods add in turn. Lines
 * gather in out_. Where the caller brings a finished section, what has gathered moves to text_
 * first and the section goes behind it, which keeps the order. Device values are found through the
 * shared property list, and an absent object or null value there leaves no line.
 */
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

// Good for one descriptor: text_ is not cleared at the end of write(), so with ready sections a
// second run on the same object would begin with the text of the first.
class Writer {
public:
    // The sections are pointed to, not copied, and must live until write() has returned. Null
    // means that there are none.
    explicit Writer(const ReadySections* ready) : ready_(ready) {}
    std::string write(const visdkVmDeviceOptions& options);

private:
    void virtualSystem(const visdkVmDeviceOptions& options);
    void blocks(const host::VirtualMachineConfigSpec& settings);
    void bootOptions(const visdkVirtualMachineBootOptions& boot);
    void extraConfig(const std::vector<host::OptionValue*>& entries);
    void operatingSystem(const visdkVmDeviceOptions& options);
    void hardware(const visdkVmDeviceOptions& options);
    void quantity(int kind, std::string_view description, std::string_view unit, std::int64_t value);
    void ovfStoreDevice(const visdkVirtualDevice& device);
    template <class Value, class Part>
    void property(const visdkVirtualDevice& device, std::string_view tag, Value Part::*member) {
        // The class of the member decides which object of the device is asked. No store is passed,
        // so writing makes no objects.
        const Part* const part = partOf(device, member);
        if (!part) return;
        if constexpr (std::is_pointer_v<Value>) {
            // A null pointer is a value that was not set and gives no line; a false or 0 that it
            // points to is written.
            if (part->*member) out_.element(8, tag, *(part->*member));
        } else {
            out_.element(8, tag, part->*member);
        }
    }

    void settings(int indent, auto& group) {
        eachSetting(group, [&](std::string_view tag, auto member) {
            const auto* const part = holderOf(group, member);
            if (!part) return;
            const auto& value = part->*member;
            // Texts and lists are left out when empty, pointers when null. An optional has no
            // empty() and is no pointer, so it reaches the last branch, where OvfWriter leaves it
            // out if it holds nothing. A plain number or bool is written even when it is 0 or
            // false.
            if constexpr (requires { value.empty(); }) {
                if (!value.empty()) out_.element(indent, tag, value);
            } else if constexpr (std::is_pointer_v<std::remove_cvref_t<decltype(value)>>) {
                if (value) out_.element(indent, tag, *value);
            } else {
                out_.element(indent, tag, value);
            }
        });
    }
    void block(std::string_view tag, auto* group) {
        // A missing group leaves no trace, not even the blank line. One that is there but has
        // nothing set still gives its opening and closing tags.
        if (!group) return;
        out_.emptyLine();
        out_.open(4, tag);
        settings(6, *group);
        out_.close(4, tag);
    }
    // groupOf turns an item into the object whose settings are written. It has to return a
    // reference, as the callers' lambdas do with "auto&", or the object would be copied for each
    // item.
    void list(std::string_view tag, std::string_view itemTag, const auto& items, auto groupOf) {
        out_.open(4, tag);
        for (const auto& item : items) {
            out_.open(6, itemTag);
            settings(8, groupOf(item));
            out_.close(6, itemTag);
        }
        out_.close(4, tag);
    }
    void bootDevice(std::string_view name, const auto& key) {
        out_.element(8, "back:bootOrderDevice", name);
        out_.element(8, "back:bootOrderKey", key);
    }
    void addReady(std::string ReadySections::*section) {
        if (!ready_) return;
        // The gathered lines have to move over before the section is added, otherwise it would
        // land ahead of the tag that opens it.
        text_ += out_.take();
        text_ += ready_->*section;
    }
    void ifAny(std::string_view tag, const std::string& value) {
        if (!value.empty()) out_.element(4, tag, value);
    }

    const ReadySections* ready_;
    std::string text_;  // as far as it is whole
    OvfWriter out_;
};

std::string Writer::write(const visdkVmDeviceOptions& options) {
    out_.storeNextOvfLine(0, ovfDeclaration);
    out_.storeNextOvfLine(0, ovfEnvelope);
    // Without ready sections, or with null for lines, the tags are still written and enclose
    // nothing, so the descriptor has the same sections either way.
    const auto section = [&](std::string_view tag, std::string ReadySections::*lines) {
        out_.open(2, tag);
        if (lines) addReady(lines);
        out_.close(2, tag);
    };
    section("References", &ReadySections::references);
    section("DiskSection", &ReadySections::disks);
    section("NetworkSection", nullptr);
    virtualSystem(options);
    out_.close(0, "Envelope");
    // text_ reaches as far as the last ready section; what came after it is still in out_. Without
    // ready sections text_ is empty and out_ has the whole.
    return text_ + out_.take();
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
    // This is a copy on purpose: names and values are escaped in place below, and the options are
    // const. The other two fields of an attribute stay as they are.
    if (std::optional<std::vector<visdkCustomAttribute>> attributes = options.customAttributes) {
        for (visdkCustomAttribute& attribute : *attributes)
            for (std::optional<std::string>* const text : {&attribute.name, &attribute.value})
                if (*text) *text = ovfXmlEscape(**text);
        list(
            "krv:ArrayOfCustomAttributes", "krv:CustomAttribute", *attributes,
            [](const visdkCustomAttribute& attribute) -> auto& { return attribute; });
    }
    ifAny("krv:ChangeVersion", options.changeVersion);
    ifAny("krv:FolderPath", options.folderPath);
    ifAny("krv:ResourcePoolPath", options.resourcePoolPath);
    ifAny("krv:vAppPath", options.vAppPath);
    out_.element(4, "krv:InFailoverCluster", options.inFailoverCluster);
    blocks(options.settings);
    settings(4, options.settings);
    out_.emptyLine();
    if (const auto& masks = options.settings.cpuFeatureMask; !masks.empty())
        list(
            "krv:ArrayOfCpuFeatureMasks", "krv:CpuFeatureMask", masks,
            [](const auto* change) -> auto& { return *change->info; });
    // Each number is followed by a comma, the last one too: processors 0 and 2 become "0,2,". An
    // empty set still gives the block, with an empty value.
    if (const auto* affinity = options.settings.cpuAffinity) {
        std::string processors;
        for (const std::int32_t one : affinity->affinitySet) processors += std::to_string(one) + ',';
        out_.emptyLine();
        out_.open(4, "krv:CpuAffinity");
        out_.element(6, "krv:AffinitySet", processors);
        out_.close(4, "krv:CpuAffinity");
        out_.emptyLine();
    }
    out_.element(4, "krv:VmTemplate", options.isTemplate);
    extraConfig(options.settings.extraConfig);
    operatingSystem(options);
    hardware(options);
    out_.close(2, "VirtualSystem");
}

void Writer::blocks(const host::VirtualMachineConfigSpec& settings) {
    // block() copes with a null group. The constructor of the options makes the objects of the
    // first five, but not those for the upgrade and the latency.
    block("krv:MemoryAllocation", settings.memoryAllocation);
    block("krv:CpuAllocation", settings.cpuAllocation);
    block("krv:Flags", settings.flags);
    block("krv:DefaultPowerOps", settings.powerOpInfo);
    block("krv:Tools", settings.tools);
    block("back:upgradeInfo", settings.scheduledHardwareUpgradeInfo);
    block("back:latencySensitivity", settings.latencySensitivity);
    // Boot options are dereferenced without a test. The constructor of the options makes them, and
    // whoever replaces the pointer has to keep it non-null.
    bootOptions(*settings.bootOptions);
}

void Writer::bootOptions(const visdkVirtualMachineBootOptions& boot) {
    out_.emptyLine();
    out_.open(4, "back:BootOptions");
    settings(6, boot);
    // The entries are of different types, so they are told apart here. Each known one becomes a
    // pair of lines, device and key, and the sequence of the pairs is the boot order. An entry of
    // another type adds no lines.
    if (!boot.bootOrder.empty()) {
        out_.open(6, "back:bootOrder");
        for (const host::VirtualMachineBootOptionsBootableDevice* const device : boot.bootOrder) {
            using namespace host;
            if (const auto* disk = as<VirtualMachineBootOptionsBootableDiskDevice>(device))
                bootDevice("BootableDiskDevice", disk->deviceKey);
            else if (const auto* card = as<VirtualMachineBootOptionsBootableEthernetDevice>(device))
                bootDevice("BootableEthernetDevice", card->deviceKey);
            else if (as<VirtualMachineBootOptionsBootableFloppyDevice>(device))
                bootDevice("BootableFloppyDevice", "nokey");
            else if (as<VirtualMachineBootOptionsBootableCdromDevice>(device))
                bootDevice("BootableCdromDevice", "nokey");
        }
        out_.close(6, "back:bootOrder");
    }
    out_.close(4, "back:BootOptions");
    out_.emptyLine();
}

void Writer::extraConfig(const std::vector<host::OptionValue*>& entries) {
    out_.open(4, "krv:ExtraConfig");
    for (const host::OptionValue* const entry : entries) {
        const std::string& key = entry->key;
        // The word may stand anywhere in the key, so "scsi0:0.ctkEnabled" is left out as well as
        // "ctkEnabled". Upper and lower case count.
        if (key.find("ctkEnabled") != key.npos) {  // of the old machine's disks
            ZAR_TRACE(TR_VMOVF, "ovfStoreVirtualSystemInfo(): skipping CBT extraConfig key: '%s'\n", key);
            continue;
        }
        out_.storeNextOvfLine(6, "<Item krv:id=\"43\">");
        out_.element(8, "extra:key", key);
        out_.element(8, "extra:value", host::as<host::XsdString>(entry->value)->text);
        out_.close(6, "Item");
    }
    out_.close(4, "krv:ExtraConfig");
}

void Writer::operatingSystem(const visdkVmDeviceOptions& options) {
    // A start tag with attributes is put together by hand, since open() takes a bare name; close()
    // needs just that name. The number is derived from the full name of the guest system, while
    // its id goes in as it is.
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
    // A ready hardware section replaces everything below: processors, memory and devices of the
    // options are then not written.
    if (ready_) {
        addReady(&ReadySections::hardware);
        out_.close(4, "VirtualHardwareSection");
        return;
    }
    out_.open(6, "System");
    out_.element(8, "vssd:ElementName", "Virtual Hardware Family");
    out_.element(8, "vssd:InstanceID", "0");
    out_.element(8, "vssd:VirtualSystemIdentifier", options.name);
    out_.element(8, "vssd:VirtualSystemType", options.version);
    out_.element(8, "vssd:VirtualSystemVersion", options.virtualSystemVersion);
    out_.close(6, "System");
    quantity(0, "Number of Virtual CPUs", "virtual CPU(s)", options.numCPUs);
    quantity(1, "Memory Size", "MB of memory", options.memoryMB);
    // The kinds are gone through one by one, so the order in the descriptor is that of deviceOrder
    // and not that in which devices were added. A new kind needs an entry there to be written.
    for (const int kind : deviceOrder)
        options.devices.each(DeviceKind{kind},
                             [this](const visdkVirtualDevice& device) { ovfStoreDevice(device); });
    out_.close(4, "VirtualHardwareSection");
}

// The ids follow from the kind: 0 gives instance 1 and resource type 3, 1 gives instance 2 and
// resource type 4. Devices begin at kind 2, so their item ids do not clash with these.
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
        // A disk's file name is written here because eachPropertyOfDisk leaves it out; the
        // datastore can then stand right behind it.
        out_.element(8, "back:status", device.diskStatus);
        write("back:fileName", &host::VirtualDeviceFileBackingInfo::fileName);
        // The datastore is taken from the path of the file, not from device.datastoreName. The
        // backing of a disk must be one with a file, as it is dereferenced untested.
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

Rc ovfPutConfiguration(const visdkVmDeviceOptions& options, std::string& text, const ReadySections* ready) {
    try {
        // text is assigned when the whole descriptor is done, so it keeps its old content if
        // memory runs out.
        text = Writer(ready).write(options);
        return {};
    } catch (const std::bad_alloc&) {
        return rc::noMemory;
    }
}

}  // namespace zar
