#include "vm/host/machines/machine_devices.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <string_view>

#include "vm/host/libvirt/networks.h"

namespace zar {
namespace {

using namespace host;

// Makes the devices of one machine. Those of a kind are counted.
class DeviceMaker {
public:
    DeviceMaker(const MachineSource& machine, ObjectStore& store) : machine_(machine), store_(store) {}

    std::vector<VirtualDevice*> make() {
        for (const XmlNode& node : machine_.xml["devices"].all("controller")) controller(node);
        for (const XmlNode& node : machine_.xml["devices"].all("video")) video(node);
        for (const MachineDisk& disk : machine_.disks)
            if (!disk.isAbsent) this->disk(disk);
        for (const XmlNode& node : machine_.xml["devices"].all()) {
            const std::string_view name = node.name();
            if (name == "disk") drive(node);
            if (name == "interface") card(node);
            if (name == "sound") sound(node);
            if (name == "serial")
                port<VirtualSerialPort, VirtualSerialPortFileBackingInfo, VirtualSerialPortDeviceBackingInfo>(
                    node, 9000, "Serial port");
            if (name == "parallel")
                port<VirtualParallelPort, VirtualParallelPortFileBackingInfo,
                     VirtualParallelPortDeviceBackingInfo>(node, 10000, "Parallel port");
            if (name == "hostdev") passed(node);
            if (name == "input") input(node);
        }
        return std::move(devices_);
    }

private:
    template <class Device>
    Device* add(std::int32_t firstKey, const std::string& label, const std::string& summary) {
        auto* const device = store_.make<Device>();
        const int number = ++counts_[firstKey];
        device->key = firstKey + number - 1;
        device->deviceInfo = store_.make<Description>();
        device->deviceInfo->label = label + ' ' + std::to_string(number);
        device->deviceInfo->summary = summary;
        devices_.push_back(device);
        return device;
    }
    template <class Backing>
    Backing* back(VirtualDevice* device) {
        auto* const backing = store_.make<Backing>();
        device->backing = backing;
        return backing;
    }
    void connect(VirtualDevice* device, bool connected) {
        device->connectable = store_.make<VirtualDeviceConnectInfo>();
        device->connectable->startConnected = device->connectable->connected = connected;
        device->connectable->allowGuestControl = true;
    }

    template <class Controller>
    void controller(const XmlNode& node, std::int32_t firstKey, const char* label) {
        auto* const made = add<Controller>(firstKey, label, node.get("model"));
        made->busNumber = std::atoi(node.get("index").c_str());
        keys_[node.get("type") + node.get("index")] = made->key;
    }
    void controller(const XmlNode& node) {
        const std::string type = node.get("type"), model = node.get("model");
        if (type == "ide") return controller<VirtualIDEController>(node, 200, "IDE");
        if (type == "pci") return controller<VirtualPCIController>(node, 100, "PCI controller");
        if (type == "sata") return controller<VirtualAHCIController>(node, 15000, "SATA controller");
        if (type == "usb")
            return model.ends_with("xhci")
                       ? controller<VirtualUSBXHCIController>(node, 14000, "USB xHCI controller")
                       : controller<VirtualUSBController>(node, 7000, "USB controller");
        if (type != "scsi") return;
        if (model == "buslogic") return controller<VirtualBusLogicController>(node, 1000, "SCSI controller");
        if (model == "lsilogic") return controller<VirtualLsiLogicController>(node, 1000, "SCSI controller");
        if (model.starts_with("lsisas"))
            return controller<VirtualLsiLogicSASController>(node, 1000, "SCSI controller");
        controller<ParaVirtualSCSIController>(node, 1000, "SCSI controller");
    }

    void disk(const MachineDisk& disk) {
        auto* const device = store_.make<VirtualDisk>();
        devices_.push_back(device);
        device->key = disk.key();
        device->deviceInfo = store_.make<Description>();
        device->deviceInfo->label = disk.label();
        device->deviceInfo->summary = disk.target + " (" + disk.bus + ", " + disk.format + ')';
        const std::uint64_t size = sizeOf(machine_.domain, disk).value_or(0);
        device->capacityInKB = static_cast<std::int64_t>(size / 1024);
        device->capacityInBytes = store_.keep(static_cast<std::int64_t>(size));
        const DatastorePath path = machine_.datastores.pathOf(disk.file);
        const std::string mode = disk.isPassing ? "independent_nonpersistent" : "persistent";
        if (disk.isMapping) {
            auto* const mapping = back<VirtualDiskRawDiskMappingVer1BackingInfo>(device);
            place(*mapping, path);
            mapping->deviceName = store_.keep(disk.file);
            mapping->diskMode = store_.keep(mode);
            mapping->compatibilityMode = store_.keep(std::string("physicalMode"));
            return;
        }
        auto* const file = back<VirtualDiskFlatVer2BackingInfo>(device);
        place(*file, path);
        file->diskMode = mode;
        file->thinProvisioned = store_.keep(disk.format != "raw");
        file->uuid = store_.keep(disk.uuid);
    }
    void place(VirtualDeviceFileBackingInfo& backing, const DatastorePath& path) {
        backing.fileName = path.text();
        backing.datastore = machine_.datastore(path.datastore);
    }

    void drive(const XmlNode& node) {
        const std::string device = node.get("device"), file = node["source"].get("file");
        if (device == "cdrom") {
            auto* const drive = add<VirtualCdrom>(3000, "CD/DVD drive", file);
            if (file.empty())
                back<VirtualCdromRemotePassthroughBackingInfo>(drive);
            else
                place(*back<VirtualCdromIsoBackingInfo>(drive), machine_.datastores.pathOf(file));
            connect(drive, !file.empty());
        } else if (device == "floppy") {
            auto* const drive = add<VirtualFloppy>(8000, "Floppy drive", file);
            if (file.empty())
                back<VirtualFloppyRemoteDeviceBackingInfo>(drive);
            else
                place(*back<VirtualFloppyImageBackingInfo>(drive), machine_.datastores.pathOf(file));
            connect(drive, !file.empty());
        }
    }

    void card(const XmlNode& node) {
        const XmlNode source = node["source"];
        std::string network = source.get("network");
        for (const char* const other : {"bridge", "dev"})
            if (network.empty()) network = source.get(other);
        const std::string model = node["model"].get("type");
        VirtualEthernetCard* card = nullptr;
        const auto make = [&]<class Card>(Card*) { card = add<Card>(4000, "Network adapter", network); };
        if (model == "e1000")
            make(static_cast<VirtualE1000*>(nullptr));
        else if (model == "e1000e")
            make(static_cast<VirtualE1000e*>(nullptr));
        else if (model == "pcnet")
            make(static_cast<VirtualPCNet32*>(nullptr));
        else
            make(static_cast<VirtualVmxnet3*>(nullptr));  // virtio and the like
        if (const std::string group = source.get("portgroup"); !group.empty()) {
            auto* const port = store_.make<DistributedVirtualSwitchPortConnection>();
            port->switchUuid = network;
            port->portgroupKey = store_.keep(PortGroup{network, group}.key());
            back<VirtualEthernetCardDistributedVirtualPortBackingInfo>(card)->port = port;
        } else {
            back<VirtualEthernetCardNetworkBackingInfo>(card)->deviceName = network;
        }
        card->addressType = store_.keep(std::string("manual"));
        if (const std::string mac = node["mac"].get("address"); !mac.empty())
            card->macAddress = store_.keep(mac);
        connect(card, node["link"].get("state") != "down");
    }

    void sound(const XmlNode& node) {
        const std::string model = node.get("model");
        VirtualSoundCard* card;
        if (model == "es1370")
            card = add<VirtualEnsoniq1371>(5000, "Sound card", model);
        else if (model == "sb16")
            card = add<VirtualSoundBlaster16>(5000, "Sound card", model);
        else
            card = add<VirtualHdAudioCard>(5000, "Sound card", model);
        back<VirtualSoundCardDeviceBackingInfo>(card);
    }

    void video(const XmlNode& node) {
        const XmlNode model = node["model"];
        if (model.get("type") == "none") return;
        auto* const card = add<VirtualMachineVideoCard>(500, "Video card", model.get("type"));
        if (const long memory = std::atol(model.get("vram").c_str()))
            card->videoRamSizeInKB = store_.keep(std::int64_t{memory});
        if (const int heads = std::atoi(model.get("heads").c_str()))
            card->numDisplays = store_.keep(std::int32_t{heads});
        card->enable3DSupport = store_.keep(model["acceleration"].get("accel3d") == "yes");
    }

    template <class Port, class File, class Device>
    void port(const XmlNode& node, std::int32_t firstKey, const char* label) {
        const std::string type = node.get("type"), path = node["source"].get("path");
        auto* const port = add<Port>(firstKey, label, type);
        if (type == "file")
            back<File>(port)->fileName = path;
        else if (type == "dev")
            back<Device>(port)->deviceName = path;
        else
            back<VirtualSerialPortPipeBackingInfo>(port)->pipeName = path;
    }

    void passed(const XmlNode& node) {
        const std::string type = node.get("type");
        if (type == "usb") {
            auto* const device = add<VirtualUSB>(7500, "USB device", "");
            const XmlNode source = node["source"];
            const auto number = [&](const char* name) {
                return store_.keep(
                    static_cast<std::int32_t>(std::strtol(source[name].get("id").c_str(), nullptr, 0)));
            };
            device->vendor = number("vendor");
            device->product = number("product");
            device->connected = true;
            back<VirtualUSBUSBBackingInfo>(device);
        } else if (type == "scsi") {
            auto* const device = add<VirtualSCSIPassthrough>(6000, "SCSI device", "");
            back<VirtualSCSIPassthroughDeviceBackingInfo>(device)->deviceName =
                node["source"]["adapter"].get("name");
        }
    }

    void input(const XmlNode& node) {
        if (node.get("type") == "keyboard")
            add<VirtualKeyboard>(600, "Keyboard", "");
        else
            add<VirtualPointingDevice>(700, "Pointing device", "");
    }

    const MachineSource& machine_;
    ObjectStore& store_;
    std::vector<VirtualDevice*> devices_;
    std::map<std::int32_t, int> counts_;
    std::map<std::string, std::int32_t> keys_;
};

std::int64_t memoryOf(const XmlNode& xml) {  // in MiB; libvirt answers in KiB
    return std::atoll(xml["memory"].text().c_str()) / 1024;
}
int processorsOf(const XmlNode& xml) {
    return std::max(1, std::atoi(xml["vcpu"].text().c_str()));
}

std::string firmwareOf(const XmlNode& os) {
    return os.get("firmware") == "efi" || os["loader"].get("type") == "pflash" ? "efi" : "bios";
}

VirtualMachineBootOptions* bootOptionsOf(const MachineSource& machine, ObjectStore& store) {
    auto* const options = store.make<VirtualMachineBootOptions>();
    const XmlNode menu = machine.xml["os"]["bootmenu"];
    if (const long delay = std::atol(menu.get("timeout").c_str()))
        options->bootDelay = store.keep(std::int64_t{delay});
    return options;
}

}  // namespace

std::vector<VirtualDevice*> devicesOf(const MachineSource& machine, ObjectStore& store) {
    return DeviceMaker(machine, store).make();
}

DatastorePath placeOf(const MachineSource& machine) {
    const std::string file = machine.xml["name"].text() + ".xml";
    for (const MachineDisk& disk : machine.disks)
        if (!disk.file.empty()) return {machine.datastores.pathOf(disk.file).datastore, file};
    const auto& pools = machine.datastores.pools();
    return {pools.empty() ? "" : pools.back().name, file};
}

VirtualMachineConfigInfo* configurationOf(const MachineSource& machine, ObjectStore& store) {
    const XmlNode& xml = machine.xml;
    auto* const info = store.make<VirtualMachineConfigInfo>();
    info->name = xml["name"].text();
    info->version = xml["os"]["type"].get("machine");
    info->uuid = xml["uuid"].text();
    info->instanceUuid = store.keep(info->uuid);
    if (const XmlNode description = xml["description"]) info->annotation = store.keep(description.text());
    info->firmware = store.keep(firmwareOf(xml["os"]));
    info->hardware = store.make<VirtualHardware>();
    info->hardware->numCPU = processorsOf(xml);
    info->hardware->memoryMB = static_cast<std::int32_t>(memoryOf(xml));
    if (const int cores = std::atoi(xml["cpu"]["topology"].get("cores").c_str()))
        info->hardware->numCoresPerSocket = store.keep(std::int32_t{cores});
    info->bootOptions = bootOptionsOf(machine, store);
    info->files = store.make<VirtualMachineFileInfo>();
    info->files->vmPathName = placeOf(machine).text();
    return info;
}

VirtualMachineConfigSummary* summaryOf(const MachineSource& machine, ObjectStore& store) {
    const XmlNode& xml = machine.xml;
    auto* const summary = store.make<VirtualMachineConfigSummary>();
    summary->name = xml["name"].text();
    summary->memorySizeMB = store.keep(static_cast<std::int32_t>(memoryOf(xml)));
    summary->numCpu = store.keep(std::int32_t{processorsOf(xml)});
    summary->vmPathName = placeOf(machine).text();
    return summary;
}

}  // namespace zar
