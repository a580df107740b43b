// Machines are made, changed, started, ended and deleted.
#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <utility>

#include "base/codes.h"
#include "platform/files/home.h"
#include "platform/processes/service_folder.h"
#include "vm/host/disks/disk_files.h"
#include "vm/host/disks/disk_rights.h"
#include "vm/host/disks/disks_in_use.h"
#include "vm/host/disks/enciphered_disk.h"
#include "vm/host/disks/made_disks.h"
#include "vm/host/disks/new_disk.h"
#include "vm/host/exports.h"
#include "vm/host/host.h"
#include "vm/host/libvirt/networks.h"
#include "vm/host/machines/host_things.h"
#include "vm/host/machines/machine_removal.h"
#include "vm/host/machines/machine_text.h"
#include "vm/host/services.h"
#include "vm/model/codes.h"
#include "vm/model/host_notes.h"

namespace zar {
namespace {

// The first card has key 4000, the second 4001 and so on, by their order in the XML. setAddresses
// and Writing::cards must count alike, or a change meets the wrong card.
constexpr std::int32_t firstCardKey = 4000;

// Elements that say the same already keep their spelling: "1048576" KiB.
void number(XmlNode machine, const char* element, std::int64_t value) {
    // Memory is compared in whole MiB, though it is written in KiB: 1024 MB are 1048576, and a
    // machine with 1048600 keeps its element, since both give 1024. Other elements must match
    // exactly.
    XmlNode node = machine.made(element);
    const std::int64_t before = std::atoll(node.text().c_str());
    const bool isMemory = std::string_view(element) == "memory";
    if (isMemory ? before / 1024 == value / 1024 : before == value) return;
    node.setText(std::to_string(value));
    // It would still hold the former amount; without the element libvirt takes that of memory.
    if (isMemory) machine["currentMemory"].remove();
}

void writeSettings(XmlNode machine, const host::VirtualMachineConfigSpec& wanted) {
    if (wanted.name) machine.made("name").setText(*wanted.name);
    if (wanted.uuid) machine.made("uuid").setText(*wanted.uuid);
    if (wanted.memoryMB) number(machine, "memory", *wanted.memoryMB * 1024);
    if (wanted.numCPUs) number(machine, "vcpu", *wanted.numCPUs);
    if (wanted.annotation) machine.made("description").setText(*wanted.annotation);
}

// Of the cards that are asked for.
void setAddresses(XmlNode devices, const host::VirtualMachineConfigSpec& wanted) {
    std::int32_t key = firstCardKey;
    for (XmlNode node : devices.all("interface")) {
        for (const host::VirtualDeviceConfigSpec* const change : wanted.deviceChange)
            if (const auto* const card = host::as<host::VirtualEthernetCard>(change->device);
                card && card->key == key && card->macAddress)
                node.made("mac").set("address", *card->macAddress);
        // Counts cards without a change too, so that key 4001 stays the second one.
        ++key;
    }
}

// Who was interrupted may have them there already.
void addKeptDisks(XmlNode devices, const host::VirtualMachineConfigSpec& wanted) {
    for (const host::OptionValue* const setting : wanted.extraConfig) {
        const auto* const text = host::as<host::XsdString>(setting->value);
        if (setting->key != host::keptDisk || !text) continue;
        const XmlTree kept(text->text);
        XmlNode disk = kept.root();
        const auto hasItsPlace = [&](const XmlNode& other) {
            return other["target"].get("dev") == disk["target"].get("dev");
        };
        // Text that doesn't parse has no root and so an empty name, and is passed over like
        // anything else that is no disk. A disk whose target is taken is passed over too, so a
        // second run adds nothing twice.
        if (disk.name() != "disk" || std::ranges::any_of(devices.all("disk"), hasItsPlace)) continue;
        const auto hasItsAddress = [&](const XmlNode& other) {
            return other["address"].attributes() == disk["address"].attributes();
        };
        // Two devices can't share an address. Without its own the disk gets a free one from
        // libvirt when the machine is defined.
        if (std::ranges::any_of(devices.all(), hasItsAddress)) disk["address"].remove();
        devices.add(disk);
    }
}

// Where libvirt keeps the variables of firmware.
std::string ownFolderForVariables(const Host& host) {
    const LibvirtText uri(virConnectGetURI(host.connection.get()));
    // The system's libvirt has /var/lib/libvirt/qemu/nvram, that of a session
    // ~/.config/libvirt/qemu/nvram or the same below XDG_CONFIG_HOME. An empty variable counts as
    // unset.
    std::string folder = "/var/lib";
    if (uri && std::string_view(uri.get()).ends_with("/session")) {
        const char* const config = std::getenv("XDG_CONFIG_HOME");
        folder = config && *config ? config : homeOfUser() + "/.config";
    }
    return folder + "/libvirt/qemu/nvram";
}
// With the disks, but not where somebody could put a link before libvirt makes the file.
std::string folderForVariables(const Host& host, const Datastore& datastore) {
    return othersMayExchange(datastore.path + "/.nvram") ? ownFolderForVariables(host) : datastore.path;
}

// What the engine asks for, written over the machine's own XML. Without that it is made from the lists alone.
class Writing {
public:
    Writing(Host& host, const host::VirtualMachineConfigSpec& wanted)
        : host_(host), wanted_(wanted), datastores_(host.connection.get()), tree_(original()) {}

    // The steps build on one another: fromLists makes the devices element that disks() and cards()
    // fill, and settle() adapts what removeUnknown has left. The disk files don't exist
    // afterwards; they wait in disks_ for makeDisks.
    Rc write() {
        XmlNode machine = tree_.root();
        if (!machine) return failure(rc::invalidParameter, "the description of the machine is damaged");
        writeSettings(machine, wanted_);
        if (!machine["os"]) fromLists(machine);
        if (const Rc rc = disks(machine); rc.failed()) return rc;
        cards(machine["devices"]);
        // The XML names the new files already, though makeDisks has yet to make them, so
        // removeUnknown is told of them.
        std::set<std::string> made;
        for (const NewFile& disk : disks_) made.insert(disk.file);
        things_.removeUnknown(machine, made);
        settle(machine);
        return {};
    }
    std::string text() const { return tree_.text(); }
    const std::vector<std::string>& leftOut() const { return things_.removed(); }

    // After the machine is there: who clears up after a kill finds them by it.
    Rc makeDisks() const {
        // Stops at the first failure, after which visdkCreateVM removes the machine. A file is
        // noted as soon as it is there, since visdkDeleteDatastoreFile refuses those that were not
        // made here.
        for (const NewFile& disk : disks_) {
            virConnect* const connection = host_.connection.get();
            Rc rc = disk.encryption ? makeEnciphered(connection, disk.datastore, disk.file, disk.format,
                                                     disk.size, disk.encryption)
                                    : makeDisk(connection, disk.datastore, disk.file, disk.format, disk.size,
                                               disk.layout);
            if (rc.ok()) rc = noteMade(connection, disk.file);
            if (rc.failed()) return rc;
        }
        return {};
    }
    bool isEnciphered() const {
        return std::ranges::any_of(disks_, [](const NewFile& disk) { return bool(disk.encryption); });
    }

private:
    std::string original() const {
        // With no XML in the settings an empty domain is the start. write() sees that it has no os
        // element and calls fromLists.
        const std::string text = unpacked(wanted_.extraConfig);
        return text.empty() ? "<domain type='qemu'/>" : text;
    }

    // It may be there, and closed to this libvirt.
    bool hasKvm() const {
        return bool(LibvirtText(
            virConnectGetDomainCapabilities(host_.connection.get(), nullptr, nullptr, nullptr, "kvm", 0)));
    }

    void fromLists(XmlNode machine) const {
        XmlNode type = machine.add("os").add("type");
        type.setText("hvm");
        if (wanted_.version) type.set("machine", *wanted_.version);
        machine.made("features").add("acpi");
        if (hasKvm()) machine.set("type", "kvm");
        machine.made("devices");
    }

    // Disks whose device is not asked for go, but not what the machine need not have; the others get new
    // files.
    Rc disks(XmlNode machine) {
        XmlNode devices = machine["devices"];
        std::set<std::string> absent;
        // Read before place() changes the sources: whether a file is absent is judged by the
        // original paths.
        for (const MachineDisk& disk : disksOf(machine, host_.connection.get()))
            if (disk.isAbsent) absent.insert(disk.target);
        // Keyed by target, as the XML is: key 2001 becomes vda, 2102 becomes sdb.
        std::map<std::string, const host::VirtualDisk*> wanted;
        for (const host::VirtualDeviceConfigSpec* const change : wanted_.deviceChange)
            if (const auto* const disk = host::as<host::VirtualDisk>(change->device))
                wanted[MachineDisk::targetOf(disk->key)] = disk;
        for (XmlNode node : devices.all("disk")) {
            const std::string device = node.get("device"), target = node["target"].get("dev");
            if (device == "cdrom" || device == "floppy") continue;
            const auto found = wanted.find(target);
            if (found == wanted.end()) {
                if (!absent.contains(target)) node.remove();
                continue;
            }
            if (const Rc rc = place(node, target, *found->second); rc.failed()) return rc;
            // What is still in the map after the loop has no element yet and gets one below.
            wanted.erase(found);
        }
        for (const auto& [target, disk] : wanted) {
            XmlNode node = devices.add("disk");
            node.set("device", "disk").add("target").set("dev", target).set("bus", "virtio");
            if (const Rc rc = place(node, target, *disk); rc.failed()) return rc;
        }
        return {};
    }

    // Points a disk element to a new file: finds the datastore, picks format and name, rewrites
    // the source and queues the file in disks_. The element may be an old one or one that disks()
    // has just added. With an unknown datastore it fails before the element is changed.
    Rc place(XmlNode node, const std::string& target, const host::VirtualDisk& disk) {
        const auto* const backing = host::as<host::VirtualDeviceFileBackingInfo>(disk.backing);
        const DatastorePath path = DatastorePath::parse(backing ? backing->fileName : "");
        const std::optional<Datastore> datastore = datastores_.find(path.datastore);
        if (!datastore) return failure(rc::datastoreUnusable, "there is no datastore " + path.datastore);
        // The count in bytes goes first; otherwise that in KB is used, so 10485760 gives
        // 10737418240 bytes, 10 GiB.
        const std::uint64_t size = disk.capacityInBytes
                                       ? static_cast<std::uint64_t>(*disk.capacityInBytes)
                                       : static_cast<std::uint64_t>(disk.capacityInKB) * 1024;
        // Several machines can write only to a raw one.
        const std::string format = datastore->keepsFiles() && !node["shareable"] ? "qcow2" : "raw";
        const std::string file = freeName(datastore->path, nameOfFiles() + '-' + target,
                                          datastore->keepsFiles() ? '.' + format : "");
        node.set("type", datastore->keepsFiles() ? "file" : "block");
        node.made("driver").set("name", "qemu").set("type", format);
        // The new file lies upon no other, so the old chain must not be described any longer.
        node["backingStore"].remove();
        // For a moment there are two source elements. The old one must be looked up first, because
        // [] gives the first and add() appends.
        XmlNode before = node["source"], source = node.add("source");
        source.set(datastore->keepsFiles() ? "file" : "dev", file);
        if (const std::string policy = before.get("startupPolicy"); !policy.empty())
            source.set("startupPolicy", policy);
        for (const char* const element : {"seclabel", "reservations", "encryption"})
            source.add(before[element]);
        // Must happen before encryptionOf(node) below: that looks into the first source, and would
        // return a node that is about to be freed.
        before.remove();
        const auto* const flat = host::as<host::VirtualDiskFlatVer2BackingInfo>(disk.backing);
        // Thick when eagerlyScrub is there and true; a missing or false one gives Layout::now.
        const bool isThick = flat && flat->eagerlyScrub && *flat->eagerlyScrub;
        disks_.push_back(
            {*datastore, file, format, size, encryptionOf(node), isThick ? Layout::thick : Layout::now});
        return {};
    }

    // They may have another name than the machine has until it is complete.
    std::string nameOfFiles() const {
        // The path in the request goes first, then the machine's name, then a fixed word. Disks,
        // ports and variables are all named after the result.
        const std::string own = DatastorePath::parse(wanted_.files ? wanted_.files->vmPathName : "").path;
        return !own.empty() ? own : wanted_.name ? *wanted_.name : "machine";
    }

    // Cards that are not asked for go; the others join the network that the engine names. One that is missing
    // here leaves the card there, and not plugged in.
    void cards(XmlNode devices) const {
        std::map<std::int32_t, const host::VirtualEthernetCard*> wanted;
        for (const host::VirtualDeviceConfigSpec* const change : wanted_.deviceChange)
            if (const auto* const card = host::as<host::VirtualEthernetCard>(change->device))
                wanted[card->key] = card;
        std::int32_t key = firstCardKey;
        for (XmlNode node : devices.all("interface")) {
            // The key moves on for a card that is removed as well, so that those behind it keep
            // their numbers.
            const auto found = wanted.find(key++);
            if (found == wanted.end()) {
                node.remove();
                continue;
            }
            connect(node, *found->second);
            wanted.erase(found);
        }
        for (const auto& [other, card] : wanted) {
            XmlNode node = devices.add("interface");
            if (card->macAddress) node.add("mac").set("address", *card->macAddress);
            node.add("model").set("type", modelOf(*card));
            connect(node, *card);
        }
    }

    // What a card has besides itself goes with its network: another kind refuses a VLAN, say, and the
    // machine.
    static void removeAllOfNetwork(XmlNode card) {
        // These describe the card itself and stay when it moves to another kind of network. all()
        // gives a finished list, which allows removing within the loop.
        constexpr std::array own = {"mac", "model", "link", "boot", "rom", "alias", "address"};
        for (XmlNode element : card.all())
            if (std::ranges::find(own, element.name()) == own.end()) element.remove();
        card.remove("trustGuestRxFilters");
    }

    // There are three outcomes. A network that is found becomes the card's source, unless it is
    // that already. One that is named but not found, or a new card without a name, gives the type
    // user, with the link down if there was a name. An existing card for which no network is named
    // keeps what it has.
    void connect(XmlNode node, const host::VirtualEthernetCard& card) const {
        const auto* const backing = host::as<host::VirtualDeviceDeviceBackingInfo>(card.backing);
        const auto* const inGroup =
            host::as<host::VirtualEthernetCardDistributedVirtualPortBackingInfo>(card.backing);
        // The key of a port group decides when there is one: "lan/sales" gives the network lan and
        // its group sales. Otherwise the card's present group is taken over, so that the
        // comparison below sees no change in it.
        const PortGroup group =
            inGroup && inGroup->port && inGroup->port->portgroupKey
                ? PortGroup::ofKey(*inGroup->port->portgroupKey)
                : PortGroup{backing ? backing->deviceName : "", node["source"].get("portgroup")};
        const std::string name = group.network, type = node.get("type");
        XmlNode source = node["source"];
        const auto kind = kindOfNetwork(host_.connection.get(), name);
        if (!kind && (!name.empty() || type.empty())) {
            source.remove();
            removeAllOfNetwork(node);
            node.set("type", "user");
            if (!name.empty()) node.made("link").set("state", "down");
        } else if (kind && (type.empty() || source.get(kind->source) != name ||
                            source.get("portgroup") != group.name)) {
            source.remove();
            if (type != kind->type) removeAllOfNetwork(node);
            // remove() has emptied the handle, so it must be given the new element before the port
            // group can be set on it.
            source = node.set("type", kind->type).add("source").set(kind->source, name);
            if (inGroup) source.set("portgroup", group.name);
        }
        if (const std::string mac = node["mac"].get("address"); !mac.empty() && others_.macs.contains(mac))
            node["mac"].remove();  // libvirt finds another
    }

    static std::string modelOf(const host::VirtualEthernetCard& card) {
        switch (card.typeCode()) {
            case host::HostType::VirtualE1000:
                return "e1000";
            case host::HostType::VirtualE1000e:
                return "e1000e";
            case host::HostType::VirtualPCNet32:
                return "pcnet";
            default:
                return "virtio";
        }
    }

    // What only one machine can have, and what the other computer had and this one has not.
    void settle(XmlNode machine) {
        // libvirt gives a machine without a UUID a new one. With one in use, the define would be
        // refused or would change the machine that has it.
        if (others_.uuids.contains(machine["uuid"].text())) machine["uuid"].remove();
        // By another one its system knows that it was brought back: a domain controller tells the others of
        // it.
        if (machine["genid"]) machine["genid"].setText("");
        XmlNode nvram = machine["os"]["nvram"];
        const std::filesystem::path variables = variablesIn(machine);
        const bool isElsewhere = nvram["source"] && variables.empty() && things_.has(nvram);  // on a network
        std::error_code error;
        // The file stays as named if things_ knows it, its folder is here and it is found to be in
        // no other use. Otherwise newVariables() names another. Variables on a network that
        // things_ has are left alone.
        if (nvram && !isElsewhere &&
            (!things_.has(nvram) || !is_directory(variables.parent_path(), error) ||
             DisksInUse(host_.connection.get()).of(variables).answer != FileUse::onlyOurs)) {
            if (!variables.empty() && nvram["source"]) {
                nvram["source"].set("file", newVariables());
            } else {
                // The place is then written as plain text in nvram, which replaces a source
                // element too; the type attribute described that source and must go with it.
                nvram.remove("type");
                nvram.setText(newVariables());
            }
        }
        // Without KVM the machine falls back to emulation. host-passthrough needs KVM, so the mode
        // becomes maximum.
        if (machine.get("type") == "kvm" && !hasKvm()) {
            machine.set("type", "qemu");
            if (machine["cpu"].get("mode") == "host-passthrough")
                machine["cpu"].set("mode", "maximum").remove("check");
        }
        // The source of a dev or pipe port keeps its path, but its log is placed like that of
        // other ports. Elements without a path are passed over.
        for (const XmlNode& port : portsOf(machine["devices"]))
            for (const auto& [element, attribute] : filesOfPorts)
                if (XmlNode file = port[element];
                    !file.get(attribute).empty() && (!isFound(port) || file.name() == "log"))
                    file.set(attribute, placeOfPort(file.get(attribute), things_.has(file)));
        // Must follow the loop above, because placeOfPort may have answered /dev/null there.
        for (XmlNode port : portsOf(machine["devices"]))  // libvirt would put its socket in the place of that
            if (port.get("type") == "unix" && port["source"].get("path") == "/dev/null") {
                port["source"].remove();
                port.set("type", "null");
            }
        // With -1 and autoport libvirt picks a free port at the start.
        for (XmlNode screen : machine["devices"].all("graphics"))
            if (others_.screens.contains(screen.get("port"))) screen.set("port", "-1").set("autoport", "yes");
        XmlNode emulator = machine["devices"]["emulator"];
        if (emulator && !std::filesystem::exists(emulator.text(), error)) emulator.remove();
    }

    // A machine keeps the file that it had here. Any other is a new one beside its disks: the name in a
    // backup may be that of somebody's file.
    std::string placeOfPort(const std::string& before, bool isKnown) {
        // As QEMU would understand it
        const std::filesystem::path place = "/" / std::filesystem::path(before);
        std::error_code error;
        if (place == "/dev/null") return place;
        // The known place stays unless another machine has a port there. Then the name of this
        // machine's files is added: for web, console.log-web is the name that freeName starts
        // from.
        if (isKnown && is_directory(place.parent_path(), error))
            return others_.ports.contains(place)
                       ? freeName(place.parent_path(), place.filename().string() + '-' + nameOfFiles(), "")
                       : place.string();
        const DatastorePath path = DatastorePath::parse(wanted_.files ? wanted_.files->vmPathName : "");
        const std::optional<Datastore> datastore = datastores_.find(path.datastore);
        if (!datastore || !datastore->keepsFiles()) return isKnown ? before : "/dev/null";
        if (othersMayExchange(datastore->path + "/.port"))
            return "/dev/null";  // libvirt makes it at the start
        std::string file;
        // The names go into others_.ports because the files may not exist yet: two ports of this
        // machine could otherwise get the same one. insert() tells whether a name is new; if not,
        // the next number is tried, web-2 after web-1.
        for (int i = 1; file.empty() || !others_.ports.insert(file).second; ++i)
            file = freeName(datastore->path, nameOfFiles() + '-' + std::to_string(i), ".port");
        return file;
    }

    // The variables of its firmware lie with its disks, where the other place is taken or missing.
    std::string newVariables() const {
        const DatastorePath path = DatastorePath::parse(wanted_.files ? wanted_.files->vmPathName : "");
        const std::optional<Datastore> datastore = datastores_.find(path.datastore);
        if (!datastore || !datastore->keepsFiles()) return "";
        return freeName(folderForVariables(host_, *datastore), nameOfFiles(), ".nvram");
    }

    // What such a port leads to is there already; libvirt makes none.
    static bool isFound(const XmlNode& port) {
        const std::string type = port.get("type");
        return type == "dev" || type == "pipe";
    }

    static std::vector<XmlNode> portsOf(XmlNode devices) {
        std::vector<XmlNode> ports;
        for (const char* const kind : {"serial", "console", "parallel", "channel"})
            std::ranges::move(devices.all(kind), std::back_inserter(ports));
        return ports;
    }
    // Where a port leads to, and where what is said there is kept.
    static constexpr std::pair<const char*, const char*> filesOfPorts[] = {{"source", "path"},
                                                                           {"log", "file"}};

    // What the machines that are there already have. The new one takes the ports of the one whose name it
    // gets.
    struct Others {
        std::set<std::string> uuids, macs, ports, screens;

        Others(virConnect* connection, const std::string& name) {
            for (const Domain& domain : listed<Domain, virConnectListAllDomains>(connection)) {
                // The description for the next start, so a port that libvirt has picked for a
                // running screen isn't taken for a fixed one.
                const XmlTree tree = descriptionOf(domain.get(), nextStart);
                uuids.insert(tree.root()["uuid"].text());
                for (const XmlNode& card : tree.root()["devices"].all("interface"))
                    macs.insert(card["mac"].get("address"));
                // UUIDs and addresses are gathered before this line, so those of the machine with
                // the same name count as taken too.
                if (tree.root()["name"].text() == name) continue;
                for (const XmlNode& port : portsOf(tree.root()["devices"]))
                    for (const auto& [element, attribute] : filesOfPorts)
                        ports.insert(port[element].get(attribute));
                for (const XmlNode& screen : tree.root()["devices"].all("graphics"))
                    screens.insert(screen.get("port"));
            }
            // get() returns an empty text for a missing attribute; left in, it would make absent
            // ports look taken. -1 is no fixed port, and /dev/null can be shared.
            for (auto* const names : {&ports, &screens}) names->erase("");
            ports.erase("/dev/null");
            screens.erase("-1");
        }
    };

    // Members are initialised in this order, and it matters: nameOfFiles() and original() read
    // wanted_, Others needs the connection of host_, and things_ takes the root of tree_.
    Host& host_;
    const host::VirtualMachineConfigSpec& wanted_;
    Datastores datastores_;
    Others others_{host_.connection.get(), nameOfFiles()};
    XmlTree tree_;
    HostThings things_{host_.connection.get(), tree_.root(),
                       host::isNoted(wanted_.extraConfig, host::isOfStranger)};
    struct NewFile {
        Datastore datastore;
        std::string file, format;
        std::uint64_t size = 0;
        XmlNode encryption;  // none for a plain one
        Layout layout = Layout::now;
    };
    std::vector<NewFile> disks_;
};

// To be called with the result itself, right after the call: failure() reads the last error that
// libvirt has kept for this thread.
Rc done(int result) {
    return result < 0 ? failure() : Rc();
}

// Where libvirt keeps the variables of a machine's firmware; it names a place only where somebody chose one.
std::string variablesOf(Host& host, XmlNode machine, const std::string& name) {
    const std::string chosen = variablesIn(machine);
    // With nothing chosen and the firmware efi, the machine web has
    // /var/lib/libvirt/qemu/nvram/web_VARS.fd at the system's libvirt. In other cases the answer
    // is what the XML says, which may be empty.
    if (!chosen.empty() || machine["os"].get("firmware") != "efi") return chosen;
    return ownFolderForVariables(host) + '/' + name + "_VARS.fd";
}

// A new machine has its own beside its disks: they stay its own whatever it is called later.
Rc chooseVariables(Host& host, const std::string& datastorePath) {
    const DatastorePath path = DatastorePath::parse(datastorePath);
    const std::optional<Datastore> datastore = Datastores(host.connection.get()).find(path.datastore);
    const std::string name = path.path.substr(0, path.path.rfind('.'));
    const Domain domain(virDomainLookupByName(host.connection.get(), name.c_str()));
    // The tree is defined again below; without the secrets the passwords in it would be lost.
    const XmlTree tree = descriptionOf(domain.get(), withSecrets);
    if (!tree.root() || !datastore || !datastore->keepsFiles()) return {};
    if (tree.root()["os"]["nvram"]["source"] || !variablesIn(tree.root()).empty()) return {};
    tree.root()["os"].made("nvram").setText(folderForVariables(host, *datastore) + '/' +
                                            tree.root()["uuid"].text() + ".nvram");
    return Domain(virDomainDefineXML(host.connection.get(), tree.text().c_str())) ? Rc() : failure();
}

// Empty when there is no such place.
std::string fileAt(Host& host, const std::string& datastorePath) {
    const DatastorePath path = DatastorePath::parse(datastorePath);
    constexpr std::string_view ending = ".nvram";
    // A name with this ending is first taken for the variables of a machine, wherever they are
    // kept. With no such machine it is a file in the datastore like others.
    if (path.path.ends_with(ending)) {
        const std::string name = path.path.substr(0, path.path.size() - ending.size());
        const Domain domain(virDomainLookupByName(host.connection.get(), name.c_str()));
        const XmlTree tree = descriptionOf(domain.get(), nextStart);
        if (tree.root()) return variablesOf(host, tree.root(), name);
    }
    return Datastores(host.connection.get()).fileOf(path).value_or("");
}

// visdkGetLeftOut must be called on the thread that made the machine. A creation that fails leaves
// the former list in place.
thread_local std::vector<std::string> leftOut;  // of the last machine

}  // namespace

// Writes the XML, defines the machine, then makes its disks. vm stays null until all of that has
// worked; when a disk fails after the definition, the machine is removed again.
Rc visdkCreateVM(VimBinding* binding, Reference, const host::VirtualMachineConfigSpec& wanted, Reference,
                 Reference, Reference& vm) {
    Host& host = Host::of(binding);
    vm = nullptr;
    Writing writing(host, wanted);
    if (const Rc rc = writing.write(); rc.failed()) return rc;
    // With VALIDATE libvirt checks the XML against its schema, so a misplaced element is refused
    // instead of ignored.
    const Domain domain(
        virDomainDefineXMLFlags(host.connection.get(), writing.text().c_str(), VIR_DOMAIN_DEFINE_VALIDATE));
    Rc rc = domain ? writing.makeDisks() : failure();
    if (rc.ok()) {
        vm = host.machine(domain.get());
        leftOut = writing.leftOut();
        return rc;
    }
    if (writing.isEnciphered() && rc != rc::diskFull)
        rc = failure(
            rc::needsSecret,
            "Its enciphered disks can't be made here, and never come back readable: " + lastFailure());
    std::vector<KeptFile> kept;
    // Kept now, because a failure within removeMachine would replace it.
    const std::string why = lastFailure();
    if (domain) (void)removeMachine(host, domain.get(), nullptr, kept);
    return failure(rc, why);
}
Rc visdkGetLeftOut(VimBinding*, std::vector<std::string>& things) {
    things = leftOut;
    return {};
}
Rc visdkCreateChildVM(VimBinding* binding, Reference pool, const host::VirtualMachineConfigSpec& wanted,
                      Reference host, Reference& vm) {
    return visdkCreateVM(binding, nullptr, wanted, host, pool, vm);
}

// One that reads from a backup waits when that can't be read: its file systems never see an error. One whose
// disks others could exchange runs when it has the right ones. Its own description stays as it is.
Rc visdkPowerOnVm(VimBinding* binding, Reference vm) {
    Host& host = Host::of(binding);
    virConnect* const connection = host.connection.get();
    const Domain domain = host.domainOf(vm);
    const XmlTree tree = descriptionOf(domain.get(), withSecrets);
    if (!tree.root()) return failure();
    // Kept before the tree changes: the special settings are defined just for the start, and this
    // text is defined again afterwards, also when the start has failed.
    const std::string definition = tree.text();
    DiskRights rights(connection);
    bool needsBackup = false;
    for (const MachineDisk& disk : disksOf(tree.root(), connection)) {
        if (const Rc rc = rights.check(disk); rc.failed()) return rc;
        if (rights.isExchanged(disk))
            return failure(rc::hostRefused, "somebody has exchanged its disk " + disk.file);
        // A chain that can't be read counts as no backup here. The last file is the deepest one,
        // and a path in targetsFolder() means a backup.
        const std::vector<std::string> below = disk.liesUpon().value_or(std::vector<std::string>());
        needsBackup |= !below.empty() && below.back().starts_with(targetsFolder() + '/');
    }
    const bool isWatched = rights.give(tree.root());
    if (!needsBackup && !isWatched) return done(virDomainCreate(domain.get()));
    // With stop, QEMU pauses the machine at a read error instead of handing the error to the
    // guest.
    if (needsBackup)
        for (XmlNode disk : tree.root()["devices"].all("disk"))
            disk.made("driver").set("rerror_policy", "stop");
    if (!Domain(virDomainDefineXML(connection, tree.text().c_str()))) return failure();
    // While it is paused the guest does nothing, and rights can be asked about the disks that are
    // open. Then the machine goes on, or is ended before its system has run.
    Rc rc = done(virDomainCreateWithFlags(domain.get(), isWatched ? VIR_DOMAIN_START_PAUSED : 0));
    if (rc.ok() && isWatched) {
        rc = rights.hasOpenAllGiven(domain.get()) ? done(virDomainResume(domain.get()))
                                                  : failure(rc::hostRefused, "somebody exchanges its disks");
        if (rc.failed()) (void)virDomainDestroy(domain.get());
    }
    (void)Domain(virDomainDefineXML(connection, definition.c_str()));
    return rc;
}
Rc visdkPowerOffVm(VimBinding* binding, Reference vm) {
    const Domain domain = Host::of(binding).domainOf(vm);
    return domain ? done(virDomainDestroy(domain.get())) : failure();
}
Rc visdkSuspendVm(VimBinding* binding, Reference vm) {
    const Domain domain = Host::of(binding).domainOf(vm);
    return domain ? done(virDomainSuspend(domain.get())) : failure();
}

// Without its disks: those of a machine that is there already stay as they are.
Rc visdkReconfigVM(VimBinding* binding, Reference vm, const host::VirtualMachineConfigSpec& wanted) {
    Host& host = Host::of(binding);
    const Domain domain = host.domainOf(vm);
    const XmlTree tree = descriptionOf(domain.get(), withSecrets);
    if (!tree.root()) return failure();
    const std::string uuid = tree.root()["uuid"].text(), name = virDomainGetName(domain.get());
    const std::string newName = wanted.name ? *wanted.name : name;
    writeSettings(tree.root(), wanted);
    setAddresses(tree.root()["devices"], wanted);
    addKeptDisks(tree.root()["devices"], wanted);
    // libvirt knows a machine by its UUID: with another one it is there twice for a moment, never not at all.
    const bool isRenewed = wanted.uuid && *wanted.uuid != uuid;
    // A machine that already has the wanted UUID is in the way. stepBack() gets it together with
    // the new description, and its failure ends the change before this machine is renamed or
    // defined.
    if (const Domain before(
            isRenewed ? virDomainLookupByUUIDString(host.connection.get(), wanted.uuid->c_str()) : nullptr);
        before)
        if (const Rc rc = stepBack(before.get(), tree.root()); rc.failed()) return rc;
    // The name that the present machine bears while both exist. From web to web with a new UUID it
    // is "web (before)"; with a new name as well it stays web. Without a new UUID there is one
    // machine, which takes the new name.
    const std::string between = isRenewed && newName == name ? name + " (before)"
                                : isRenewed                  ? name
                                                             : newName;
    // Must come before the define, since libvirt refuses a known UUID under another name, and a
    // taken name under another UUID.
    if (between != name && virDomainRename(domain.get(), between.c_str(), 0) < 0) return failure();
    const Domain defined(virDomainDefineXML(host.connection.get(), tree.text().c_str()));
    if (!defined) return failure();
    // Switches the automatic start on when asked; it is not switched off here.
    if (host::isNoted(wanted.extraConfig, host::startsWithComputer) &&
        virDomainSetAutostart(defined.get(), 1) < 0)
        return failure();
    // The old entry goes once the new one is there. KEEP_NVRAM spares the firmware's variables,
    // which the new description may name as well. If libvirt refuses that call, the plain undefine
    // is tried and its result counts.
    return !isRenewed || virDomainUndefineFlags(domain.get(), VIR_DOMAIN_UNDEFINE_KEEP_NVRAM) == 0
               ? Rc()
               : done(virDomainUndefine(domain.get()));
}

Rc visdkDeleteDatastoreFile(VimBinding* binding, Reference, const std::string& path, Reference) {
    const std::optional<std::string> file =
        Datastores(Host::of(binding).connection.get()).fileOf(DatastorePath::parse(path));
    std::error_code error;
    if (!file || !std::filesystem::exists(*file, error)) return failure(rc::notFound, path + " is not there");
    virConnect* const connection = Host::of(binding).connection.get();
    if (!isMadeHere(connection, *file))
        return failure(rc::accessDenied, "The disk '" + *file + "' stays: no restore has made it.");
    // Asked last, right before the deletion; an answer other than onlyOurs keeps the file, and its
    // reason goes into the message.
    const FileUse use = DisksInUse(connection).of(*file);
    if (use.answer != FileUse::onlyOurs)
        return failure(rc::machineBusy, "The disk '" + *file + "' stays: " + use.why + '.');
    removeDisk(connection, *file);
    return std::filesystem::exists(*file, error) ? failure(rc::accessDenied, *file + " can't be deleted")
                                                 : Rc();
}

// A machine's variables of the firmware lie where libvirt wants them, and go by the name "[datastore]
// web.nvram".
Rc visdkCopyFileFromDatastore(VimBinding* binding, const std::string& datastorePath,
                              const std::u16string& file) {
    return copyFile(fileAt(Host::of(binding), datastorePath), linuxPath(file));
}
Rc visdkCopyFileToDatastore(VimBinding* binding, const std::u16string& file,
                            const std::string& datastorePath) {
    Host& host = Host::of(binding);
    // Chosen before fileAt is asked, or that would still answer with libvirt's own place and the
    // copy would go there.
    if (datastorePath.ends_with(".nvram"))
        if (const Rc rc = chooseVariables(host, datastorePath); rc.failed()) return rc;
    const std::string target = fileAt(host, datastorePath);
    // The note is taken away before the copy and comes back after a good one. When the copy fails,
    // the file stays without it, and visdkDeleteDatastoreFile relies on such notes.
    const bool isMade = forgetMade(host.connection.get(), target);
    const Rc rc = copyFile(linuxPath(file), target);
    return rc.ok() && isMade ? noteMade(host.connection.get(), target) : rc;
}

}  // namespace zar
