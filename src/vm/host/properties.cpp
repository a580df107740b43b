// The properties of the host's objects, by the paths that the engine asks for: "config.hardware.device".
#include <algorithm>
#include <optional>
#include <set>

#include "vm/host/disks/disk_files.h"
#include "vm/host/exports.h"
#include "vm/host/guest/guest_facts.h"
#include "vm/host/host.h"
#include "vm/host/machines/held_machine.h"
#include "vm/host/machines/host_things.h"
#include "vm/host/machines/machine_text.h"
#include "vm/host/machines/moment.h"
#include "vm/model/host_notes.h"

namespace zar {
namespace {

// The disks that a machine has now, some of them only as long as it runs, take the places of those that it
// gets at its next start.
bool putDisks(XmlNode machine, const XmlNode& now, virConnect* connection) {
    // Both lists are read before anything is altered. Disks are paired by target: one with the
    // same file in both stays as it is, one with another file is replaced, and one that only the
    // running machine has is added. Disks that only the next start has are kept. True when the
    // tree was changed.
    const std::vector<MachineDisk> next = disksOf(machine, connection), present = disksOf(now, connection);
    XmlNode devices = machine["devices"];
    bool isOther = false;
    const auto nodeOf = [](const XmlNode& from, const std::string& target) {
        const std::vector<XmlNode> disks = from["devices"].all("disk");
        const auto found =
            std::ranges::find(disks, target, [](const XmlNode& disk) { return disk["target"].get("dev"); });
        return found == disks.end() ? XmlNode() : *found;
    };
    for (const MachineDisk& disk : present) {
        const auto same = std::ranges::find(next, disk.target, &MachineDisk::target);
        if (same != next.end() && same->file == disk.file) continue;
        nodeOf(machine, disk.target).remove();
        // Collected after the old disk is gone, so that its own address doesn't count as taken.
        std::set<std::string> places;
        for (const XmlNode& device : devices.all()) places.insert(device["address"].copy());
        devices.add(nodeOf(now, disk.target));
        const XmlNode added = nodeOf(machine, disk.target);
        // These describe the running machine only and have no meaning in a definition for the next
        // start.
        for (const char* const ofNow : {"alias", "backingStore", "mirror"}) added[ofNow].remove();
        // A disk that was attached while the machine runs may sit where the next start has another
        // device. Without an address libvirt chooses a free one; with the same address twice the
        // definition would be refused.
        if (places.contains(added["address"].copy())) added["address"].remove();
        isOther = true;
    }
    return isOther;
}

// What one question about a machine has found out already: many ask for several properties.
class MachineQuestion {
public:
    MachineQuestion(Host& host, const InventoryObject& machine, host::ObjectStore& store)
        : host_(host),
          store_(store),
          datastores_(host.connection.get()),
          domain_(host.domainOf(&machine)),
          text_(description(machine)) {}
    // Without a description text_ is empty, and the tree has no root.
    bool isThere() const { return bool(source_.xml); }

    // Null for a path that is not known here; visdkGetObjectProperties then leaves the property
    // out instead of failing. The objects belong to store_ and live as long as it does.
    host::HostObject* answer(std::string_view path) {
        if (path == "config") return configuration();
        if (path == "summary.config") return summaryOf(source_, store_);
        if (path == "config.hardware.device") {
            auto* const devices = store_.make<host::ArrayOfVirtualDevice>();
            devices->devices = devicesOf(source_, store_);
            return devices;
        }
        if (path == "config.hardware") {
            host::VirtualHardware* const hardware = configurationOf(source_, store_)->hardware;
            hardware->device = devicesOf(source_, store_);
            return hardware;
        }
        if (path == "runtime") {
            auto* const runtime = store_.make<host::VirtualMachineRuntimeInfo>();
            runtime->host = host_.inventory.system;
            runtime->connectionState = "connected";
            // An error of libvirt, -1, counts as off. A paused machine is active and so counts as
            // on.
            runtime->powerState =
                virDomainIsActive(domain_.get()) == 1 ? host::powerState::on : host::powerState::off;
            return runtime;
        }
        if (path == "guest") return guest();
        // Empty lists, so that the property is present in the answer and not missing.
        if (path == "customValue") return store_.make<host::ArrayOfCustomFieldValue>();
        if (path == "availableField") return store_.make<host::ArrayOfCustomFieldDef>();
        return nullptr;
    }

private:
    // The machine's whole text travels in extraConfig, followed by settings for what is noted
    // about it besides. The assignment replaces the list, so the notes must come after it.
    host::HostObject* configuration() {
        host::VirtualMachineConfigInfo* const info = configurationOf(source_, store_);
        info->extraConfig = packed(text_, store_);
        HostThings::remember(source_.xml);
        const auto note = [&](const char* key) {
            auto* const setting = info->extraConfig.emplace_back(store_.make<host::OptionValue>());
            setting->key = key;
            setting->value = store_.text("yes");
        };
        // Only a TPM that the host emulates gets the note; one that is passed through does not.
        if (source_.xml["devices"]["tpm"]["backend"].get("type") == "emulator") note(host::ownTpm);
        // If libvirt can't tell, the note is left out as if the machine did not start by itself.
        if (int starts = 0; virDomainGetAutostart(domain_.get(), &starts) == 0 && starts)
            note(host::startsWithComputer);
        return info;
    }

    // Reads a fresh description instead of text_, which tells of the next start, while the agent
    // belongs to the machine as it is now. Running and installed are told apart: a machine with a
    // channel whose agent doesn't answer is "guestToolsCurrent" and "guestToolsNotRunning" at
    // once.
    host::HostObject* guest() {
        const XmlTree tree = descriptionOf(domain_.get());
        const GuestFacts facts = guestOf(domain_.get(), tree.root());
        auto* const guest = store_.make<host::GuestInfo>();
        guest->guestState = virDomainIsActive(domain_.get()) == 1 ? "running" : "notRunning";
        guest->toolsRunningStatus = facts.hasAgent ? "guestToolsRunning" : "guestToolsNotRunning";
        guest->toolsVersionStatus =
            hasAgentChannel(tree.root()) ? "guestToolsCurrent" : "guestToolsNotInstalled";
        guest->guestFullName = facts.system;
        guest->hostName = facts.hostName;
        guest->ipAddress = facts.address;
        return guest;
    }

    // As it will be at its next start, with the disks that a backup reads.
    std::string description(const InventoryObject& machine) const {
        LibvirtText text(domain_ ? virDomainGetXMLDesc(domain_.get(), withSecrets) : nullptr);
        if (domain_ && !text) text.reset(virDomainGetXMLDesc(domain_.get(), nextStart));  // who may only read
        // The empty text makes isThere() false, and the whole question fails.
        if (!text) return "";
        const XmlTree next(text.get());
        // While a moment of this machine is held for a backup, its disks are the ones that count,
        // even if others have been attached since.
        const std::string past = descriptionAtBackup(&machine);
        const XmlTree now = past.empty() ? descriptionOf(domain_.get()) : XmlTree(past);
        // The text of libvirt goes out unaltered unless a disk had to be exchanged.
        return putDisks(next.root(), now.root(), host_.connection.get()) ? next.text() : text.get();
    }

    // The order of these members matters, since each is made from those above it: description()
    // needs host_ and domain_ for text_, tree_ parses text_, and source_ uses them all.
    Host& host_;
    host::ObjectStore& store_;
    const Datastores datastores_;
    const Domain domain_;
    const std::string text_;
    const XmlTree tree_{text_};
    const MachineSource source_{
        domain_.get(), tree_.root(), disksOf(tree_.root(), host_.connection.get()), datastores_,
        [this](const std::string& name) -> Reference { return host_.datastore(name); }};
};

// The configuration has an otherwise untouched storage device, so that callers can follow the
// pointer. The version is a fixed answer and is not asked of libvirt.
host::HostObject* ofComputer(std::string_view path, host::ObjectStore& store) {
    if (path == "config") {
        auto* const config = store.make<host::HostConfigInfo>();
        config->storageDevice = store.make<host::HostStorageDeviceInfo>();
        return config;
    }
    if (path == "config.product.apiVersion") return store.text("6.0");
    return nullptr;
}

// Looks the datastore up anew for each property. One that is gone gives null, so its properties
// are missing from the answer without an error.
host::HostObject* ofDatastore(Host& host, const InventoryObject& object, std::string_view path,
                              host::ObjectStore& store) {
    const Datastores datastores(host.connection.get());
    const std::optional<Datastore> datastore = datastores.find(object.key);
    if (!datastore) return nullptr;
    // A pool tells its own type; any other datastore counts as a plain folder.
    if (path == "summary.type") return store.text(datastore->isPool() ? datastore->type : "dir");
    if (path == "info") {
        auto* const info = store.make<host::DatastoreInfo>();
        info->name = datastore->name;
        info->url = datastore->path;
        info->freeSpace = datastore->freeSpace();
        return info;
    }
    return nullptr;
}

host::HostObject* plainProperty(Host& host, const InventoryObject& object, std::string_view path,
                                host::ObjectStore& store) {
    if (object.type == "HostSystem") return ofComputer(path, store);
    if (object.type == "Datastore") return ofDatastore(host, object, path, store);
    return nullptr;
}

// Goes by the path alone, whatever the type of the object: "owner" is the computer for all of
// them. The results belong to the inventory and not to an ObjectStore, so they outlast the answer.
const InventoryObject* referenceOf(Host& host, const InventoryObject& object, std::string_view path) {
    Inventory& inventory = host.inventory;
    if (path == "parent") return object.parent;
    if (path == "vmFolder") return inventory.machines;
    if (path == "resourcePool") return inventory.pool;
    if (path == "owner") return inventory.computer;
    if (path == "environmentBrowser")
        return inventory.find("EnvironmentBrowser", "envbrowser", "", inventory.computer);
    return nullptr;
}

}  // namespace

// Paths without a value are skipped, so the caller must look at which names came back. Only a
// machine that can't be described makes the whole call fail.
Rc visdkGetObjectProperties(VimBinding* binding, Reference reference, std::int32_t,
                            const std::vector<std::string>& paths,
                            host::Answer<host::ObjectContents>& answer) {
    Host& host = Host::of(binding);
    const InventoryObject& object = *Inventory::of(reference);
    // Everything in the answer is made in this store, and the answer holds on to it.
    const auto store = std::make_shared<host::ObjectStore>();
    auto* const content = store->make<host::ObjectContent>();
    content->obj = reference;
    std::optional<MachineQuestion> machine;
    if (object.type == "VirtualMachine") {
        // Built in place and never copied: source_ keeps a function that refers to this very
        // object. The description is fetched once here and serves all paths.
        machine.emplace(host, object, *store);
        if (!machine->isThere()) return failure();
    }
    for (const std::string& path : paths) {
        // References go first; for a machine, only what is none of them reaches MachineQuestion.
        const host::HostObject* value = referenceOf(host, object, path);
        if (!value) value = machine ? machine->answer(path) : plainProperty(host, object, path, *store);
        if (!value) continue;
        auto* const property = store->make<host::DynamicProperty>();
        property->name = path;
        property->val = value;
        content->propSet.push_back(property);
    }
    // A list with exactly one entry, as one object was asked about.
    const auto* const contents = store->make<host::ObjectContents>(1, content);
    answer = host::answer(store, contents);
    return {};
}

Rc visdkGetAnyTypeMoRefProp(VimBinding* binding, Reference reference, const std::string& path,
                            host::Answer<host::HostObject>& value) {
    // A property that isn't there leaves the value empty while the call still succeeds.
    value.reset();
    host::Answer<host::ObjectContents> contents;
    const Rc rc = visdkGetObjectProperties(binding, reference, 0, {path}, contents);
    if (rc.ok() && !contents->front()->propSet.empty())
        value = {contents, contents->front()->propSet.front()->val};
    return rc;
}

Rc visdkGetStringTypeMoRefProp(VimBinding* binding, Reference reference, const std::string& path,
                               std::string& text) {
    host::Answer<host::HostObject> value;
    const Rc rc = visdkGetAnyTypeMoRefProp(binding, reference, path, value);
    const auto* const found = host::as<host::XsdString>(value.get());
    // Empty both when the property is missing and when it is no text.
    text = found ? found->text : "";
    return rc;
}

// Answers two questions about datastores. Any other object, path or a datastore that is gone gives
// false, without an error.
Rc visdkGetBoolTypeMoRefProp(VimBinding* binding, Reference reference, const std::string& path, bool& flag) {
    Host& host = Host::of(binding);
    const InventoryObject& object = *Inventory::of(reference);
    flag = false;
    if (object.type != "Datastore") return {};
    const std::optional<Datastore> datastore = Datastores(host.connection.get()).find(object.key);
    if (path == "summary.accessible") flag = datastore && datastore->isThere();
    if (path == "summary.exchangeable")
        flag = datastore && datastore->keepsFiles() && othersMayExchange(datastore->path + "/new");
    return {};
}

// The same object each time, so that callers may keep it.
Rc visdkGetMoRefTypeMoRefProp(VimBinding* binding, Reference reference, const std::string& path,
                              Reference& other) {
    other = referenceOf(Host::of(binding), *Inventory::of(reference), path);
    return {};
}

Rc visdkGetVmPowerStateProp(VimBinding* binding, Reference vm, std::int32_t& state) {
    Host& host = Host::of(binding);
    const Domain domain = host.domainOf(vm);
    if (!domain) return failure();
    state = powerStateOf(domain.get());
    // Most states are final here. Only a suspended machine is looked at more closely, because a
    // backup may have left it so; if a hold was ended, the state is asked again, and else it stays
    // suspended.
    if (state != host::powerState::suspended) return {};
    // Also one that a killed backup still holds is off.
    if (Moment::endLeftHold(host, domain.get(), descriptionOf(domain.get()).root()))
        state = powerStateOf(domain.get());
    return {};
}

}  // namespace zar
