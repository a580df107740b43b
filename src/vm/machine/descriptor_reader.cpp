#include <algorithm>
#include <new>
#include <type_traits>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "vm/machine/descriptor.h"
#include "vm/machine/descriptor_text.h"
#include "vm/machine/device_properties.h"
#include "vm/machine/settings_list.h"

namespace zar {
namespace {

class Reader {
public:
    Reader(std::string_view text, visdkVmDeviceOptions& options) : in_(text), options_(options) {}

    Rc read();

private:
    Rc section();
    Rc virtualSystem();
    Rc virtualSystemLine();
    bool identity();
    bool block();
    Rc extraConfig();
    Rc operatingSystem();
    Rc hardware();
    Rc item();
    Rc quantity(int kind);
    Rc device(visdkVirtualDevice& device);
    void deriveStatus(visdkVirtualDevice& device) const;
    void worldWideNames(std::vector<std::int64_t>& names);
    void cpuFeatureMask();
    void bootOptions();

    // The result of a block that may be missing its end.
    Rc lines(std::string_view tag, auto&& visit) { return in_.eachLineOf(tag, visit) ? Rc() : rc::refused; }
    // Whether the line is one of the group's settings.
    bool setting(auto& group) {
        bool found = false;
        eachSetting(group, [&](std::string_view tag, auto member) {
            if (found || tag != in_.tag()) return;
            found = true;
            if constexpr (requires { worldWideNames(group.*member); })
                worldWideNames(group.*member);
            else if (const std::optional<std::string_view> text = in_.value())
                set(holderOf(group, member, &store_)->*member, *text);
        });
        return found;
    }
    void settings(std::string_view tag, auto& group) {
        (void)in_.eachLineOf(tag, [&] { (void)setting(group); });
    }
    // A group of settings for each item of a list; false when its end is missing.
    bool list(std::string_view tag, std::string_view itemTag, auto&& add) {
        return in_.eachLineOf(tag, [&] {
            if (in_.tag() == itemTag) settings(itemTag, add());
        });
    }
    template <class Value, class Part>
    bool property(visdkVirtualDevice& device, std::string_view tag, Value Part::*member) {
        if (tag != in_.tag()) return false;
        const std::optional<std::string_view> text = in_.value();
        Part* const part = text ? partOf(device, member, &store_) : nullptr;
        if (!part) return false;
        set(part->*member, *text);
        return true;
    }
    template <class Value>
    void set(Value& value, std::string_view text) {
        if constexpr (std::is_pointer_v<Value>)
            value = store_.keep(OvfReader::valueOf<std::remove_cv_t<std::remove_pointer_t<Value>>>(text));
        else
            value = OvfReader::valueOf<Value>(text);
    }

    OvfReader in_;
    visdkVmDeviceOptions& options_;
    host::ObjectStore& store_ = options_.devices.store;
    // Disks have it from the last device that named one.
    std::int32_t fileOperation_ = host::fileOperation::create;
};

Rc Reader::read() {
    bool isInside = false;
    Rc result;
    while (in_.getNextOvfLine()) {
        if (!isInside)
            isInside = StriCmp(in_.tag(), "Envelope") == 0;
        else if (StriCmp(in_.tag(), "/Envelope") == 0)
            isInside = false;
        else if (!in_.tag().empty())
            result = section();
    }
    return result;
}

Rc Reader::section() {
    const std::string_view tag = in_.tag();
    if (StriCmp(tag, "VirtualSystem") == 0) return virtualSystem();
    for (const std::string_view one : {"References", "DiskSection", "NetworkSection"})
        if (StriCmp(tag, one) == 0) return lines(one, [] {});
    ZAR_TRACE(TR_VMOVF, "ovfGetConfiguration(): Not Processing line -> '%s'\n", in_.line());
    return {};
}

Rc Reader::virtualSystem() {
    if (const auto name = in_.attribute("ovf:id")) options_.name = *name;
    Rc result;
    const Rc end = lines("VirtualSystem", [&] {
        if (const Rc rc = virtualSystemLine(); result.ok()) result = rc;
    });
    return end.failed() ? end : result;
}

bool Reader::identity() {
    const std::pair<std::string_view, std::string*> texts[] = {
        {"Name", &options_.name},
        {"krv:DataCenterName", &options_.datacenterName},
        {"krv:HostName", &options_.hostName},
        {"krv:VmPathName", &options_.vmPathName},
        {"krv:Uuid", &options_.uuid},
        {"krv:InstanceUuid", &options_.instanceUuid},
        {"krv:Annotation", &options_.annotation},
        {"krv:ChangeVersion", &options_.changeVersion},
        {"krv:FolderPath", &options_.folderPath},
        {"krv:ResourcePoolPath", &options_.resourcePoolPath},
        {"krv:vAppPath", &options_.vAppPath},
    };
    for (const auto& [tag, text] : texts)
        if (in_.read(tag, *text)) {
            if (text == &options_.annotation) *text = ovfXmlUnescape(*text);
            return true;
        }
    if (in_.tag() == "krv:InFailoverCluster") {
        options_.inFailoverCluster = in_.value().value_or("false").find("false") == std::string_view::npos;
        return true;
    }
    return in_.read("krv:VmTemplate", options_.isTemplate);
}

void Reader::worldWideNames(std::vector<std::int64_t>& names) {
    const std::string tag(in_.tag());
    (void)in_.eachLineOf(tag, [&] {
        std::int64_t name = 0;
        if (in_.read("krv:WorldWideName", name)) names.push_back(name);
    });
}

// Null for a name that no device has.
host::VirtualMachineBootOptionsBootableDevice* bootDevice(std::string_view name, std::string_view key,
                                                          host::ObjectStore& store) {
    using namespace host;
    const auto withKey = [&](auto* device) {
        device->deviceKey = OvfReader::valueOf<std::int32_t>(key);
        return device;
    };
    if (name == "BootableDiskDevice")
        return withKey(store.make<VirtualMachineBootOptionsBootableDiskDevice>());
    if (name == "BootableEthernetDevice")
        return withKey(store.make<VirtualMachineBootOptionsBootableEthernetDevice>());
    if (name == "BootableFloppyDevice") return store.make<VirtualMachineBootOptionsBootableFloppyDevice>();
    if (name == "BootableCdromDevice") return store.make<VirtualMachineBootOptionsBootableCdromDevice>();
    return nullptr;
}

void Reader::bootOptions() {
    visdkVirtualMachineBootOptions& boot = *options_.settings.bootOptions;
    std::vector<host::VirtualMachineBootOptionsBootableDevice*> order;
    std::optional<std::string> device;
    (void)in_.eachLineOf("back:BootOptions", [&] {
        const std::optional<std::string> last = std::exchange(device, std::nullopt);
        std::string key;
        if (in_.read("back:bootOrderDevice", device)) return;
        if (in_.read("back:bootOrderKey", key)) {
            if (auto* const made = last ? bootDevice(*last, key, store_) : nullptr) order.push_back(made);
        } else if (in_.closes("back:bootOrder")) {
            boot.bootOrder = std::move(order);
        } else {
            (void)setting(boot);
        }
    });
}

void Reader::cpuFeatureMask() {
    std::vector<host::VirtualMachineCpuIdInfoSpec*> masks;
    const auto add = [&]() -> host::HostCpuIdInfo& {
        auto* const change = masks.emplace_back(store_.make<host::VirtualMachineCpuIdInfoSpec>());
        change->operation = &host::deviceOperation::add;
        return *(change->info = store_.make<host::HostCpuIdInfo>());
    };
    if (list(in_.tag(), "krv:CpuFeatureMask", add)) options_.settings.cpuFeatureMask = std::move(masks);
}

bool Reader::block() {
    const std::string_view tag = in_.tag();
    const auto is = [tag](std::string_view block) { return tag == block; };
    host::VirtualMachineConfigSpec& its = options_.settings;
    if (is("krv:MemoryAllocation"))
        settings(tag, *its.memoryAllocation);
    else if (is("krv:CpuAllocation"))
        settings(tag, *its.cpuAllocation);
    else if (is("krv:Flags"))
        settings(tag, *its.flags);
    else if (is("krv:DefaultPowerOps"))
        settings(tag, *its.powerOpInfo);
    else if (is("krv:Tools"))
        settings(tag, *its.tools);
    else if (is("back:upgradeInfo"))
        settings(tag,
                 *(its.scheduledHardwareUpgradeInfo = store_.make<host::ScheduledHardwareUpgradeInfo>()));
    else if (is("back:latencySensitivity"))
        settings(tag, *(its.latencySensitivity = store_.make<host::LatencySensitivity>()));
    else if (is("back:BootOptions"))
        bootOptions();
    else if (is("krv:ArrayOfCpuFeatureMasks"))
        cpuFeatureMask();
    else
        return false;
    return true;
}

Rc Reader::virtualSystemLine() {
    if (in_.tag().empty() || identity() || setting(options_.settings) || block()) return {};
    const std::string_view tag = in_.tag();
    if (tag == "krv:ArrayOfCustomAttributes") {
        std::vector<visdkCustomAttribute> attributes;
        if (!list(
                tag, "krv:CustomAttribute", [&]() -> auto& { return attributes.emplace_back(); }))
            return {};
        for (visdkCustomAttribute& attribute : attributes)
            for (std::optional<std::string>* const text : {&attribute.name, &attribute.value})
                if (*text) *text = ovfXmlUnescape(**text);
        options_.customAttributes = std::move(attributes);
    } else if (tag == "krv:CpuAffinity") {
        (void)in_.eachLineOf(tag, [this] {
            std::string processors;
            if (!in_.read("krv:AffinitySet", processors)) return;
            std::string_view rest = processors;
            while (const auto one = StrTok(rest, ",")) {
                auto*& affinity = options_.settings.cpuAffinity;
                if (!affinity) affinity = store_.make<host::VirtualMachineAffinityInfo>();
                affinity->affinitySet.push_back(OvfReader::valueOf<std::int32_t>(*one));
            }
        });
    } else if (tag == "krv:ExtraConfig") {
        return extraConfig();
    } else if (tag == "OperatingSystemSection") {
        return operatingSystem();
    } else if (tag == "VirtualHardwareSection") {
        return hardware();
    } else {
        ZAR_TRACE(TR_VMOVF,
                  "ovfRetrieveVirtualSystemInfo(): Not processing Virtual System Info for line -> '%s'\n",
                  in_.line());
    }
    return {};
}

// What other products and an old licence have left there would disturb the new machine.
bool isForeign(const std::string& key) {
    if (!testFlag(TEST_VMRESTORE_SKIP_VEEAM))
        return key.find("guestinfo.") != key.npos && key.find(".clientLicenseState") != key.npos;
    std::string upper = key;
    std::ranges::transform(upper, upper.begin(), [](char byte) { return CharToUpper(byte); });
    return upper.find("VEEAM") != upper.npos;
}

Rc Reader::extraConfig() {
    std::vector<host::OptionValue*> entries;
    bool isSound = true;
    const Rc rc = lines("krv:ExtraConfig", [&] {
        if (in_.tag() != "Item") return;
        isSound = isSound && in_.attribute("krv:id");
        std::string key, value;
        const bool isWhole = in_.eachLineOf("Item", [&] {
            if (!in_.read("extra:key", key)) (void)in_.read("extra:value", value);
        });
        if (!isWhole || isForeign(key)) return;
        host::OptionValue* const entry = entries.emplace_back(store_.make<host::OptionValue>());
        entry->key = std::move(key);
        entry->value = store_.text(std::move(value));
    });
    if (rc.failed() || !isSound) return rc::refused;
    options_.settings.extraConfig = std::move(entries);
    return {};
}

Rc Reader::operatingSystem() {
    if (const auto id = in_.attribute("vmw:osType")) options_.guestId = *id;
    return lines("OperatingSystemSection", [this] { (void)in_.read("Description", options_.guestFullName); });
}

Rc Reader::hardware() {
    Rc result;
    const Rc end = lines("VirtualHardwareSection", [&] {
        Rc rc;
        if (in_.tag() == "System")
            rc = lines("System", [this] {
                if (!in_.read("vssd:VirtualSystemIdentifier", options_.name) &&
                    !in_.read("vssd:VirtualSystemType", options_.version))
                    (void)in_.read("vssd:VirtualSystemVersion", options_.virtualSystemVersion);
            });
        else if (in_.tag() == "Item")
            rc = item();
        if (result.ok()) result = rc;
    });
    return end.failed() ? end : result;
}

Rc Reader::item() {
    if (in_.line().find("krv:id=\"") == std::string_view::npos) return {};
    const std::optional<std::string_view> id = in_.attribute("krv:id");
    if (!id) return rc::refused;
    const auto kind = OvfReader::valueOf<std::int32_t>(*id);
    if (kind == 0 || kind == 1) return quantity(kind);
    visdkVirtualDevice* const made = options_.devices.add(DeviceKind{kind});
    return made ? device(*made) : Rc();
}

Rc Reader::quantity(int kind) {
    return lines("Item", [this, kind] {
        if (kind == 0)
            (void)in_.read("rasd:VirtualQuantity", options_.numCPUs);
        else
            (void)in_.read("rasd:VirtualQuantity", options_.memoryMB);
    });
}

Rc Reader::device(visdkVirtualDevice& device) {
    bool statusRead = false;
    const Rc rc = lines("Item", [&] {
        if (device.isDisk()) {
            if (in_.read("back:status", device.diskStatus)) {
                statusRead = true;
                return;
            }
            if (in_.read("back:datastoreName", device.datastoreName)) return;
            if (property(device, "back:fileName", &host::VirtualDeviceFileBackingInfo::fileName)) {
                if (device.kind == DeviceKind::flatDisk)
                    device.change->fileOperation = options_.devices.store.keep(fileOperation_);
                return;
            }
        }
        bool found = false;
        eachProperty(device, [&](std::string_view tag, auto member) {
            found = found || property(device, tag, member);
        });
        if (in_.tag() == "rasd:fileOperation" && device.change->fileOperation)
            fileOperation_ = *device.change->fileOperation;
        if (device.isDisk() && !statusRead) deriveStatus(device);
    });
    if (device.kind == DeviceKind::flatDisk) {
        const auto* const file = host::as<host::VirtualDiskFlatVer2BackingInfo>(device.device->backing);
        if (file->thinProvisioned && *file->thinProvisioned) options_.thinDiskFound = true;
    }
    return rc;
}

// Older descriptors don't say what was left out.
void Reader::deriveStatus(visdkVirtualDevice& device) const {
    constexpr std::int64_t largest = std::int64_t{2} << 40;
    const std::string_view tag = in_.tag(), value = in_.value().value_or("");
    const auto number = OvfReader::valueOf<std::int64_t>(value);
    if ((tag == "back:capacityInKB" && number > largest / 1024) ||
        (tag == "back:capacityInBytes" && number > largest))
        device.diskStatus = VmDisk::tooLarge;
    else if (tag == "back:diskMode" && value.starts_with("independent_"))
        device.diskStatus = VmDisk::independent;
    else if (tag == "back:compatibilityMode" && value == "physicalMode")
        device.diskStatus = VmDisk::physicalMapping;
}

}  // namespace

Rc ovfGetConfiguration(std::string_view text, visdkVmDeviceOptions& options) {
    try {
        return Reader(text, options).read();
    } catch (const std::bad_alloc&) {
        nlPrintf(1075, "descriptor_reader.cpp", 0);
        return rc::noMemory;
    }
}

}  // namespace zar
