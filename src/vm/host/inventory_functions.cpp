// Finding machines, places and what the computer offers.
#include <strings.h>

#include "platform/text/text.h"
#include "vm/host/exports.h"
#include "vm/host/host.h"
#include "vm/host/libvirt/networks.h"

namespace zar {
namespace {

// The objects of a type, with their names.
class View {
public:
    explicit View(Host& host) : host_(host) {}

    void add(const InventoryObject* object, const std::string& name) {
        auto* const content = contents_->emplace_back(store_->make<host::ObjectContent>());
        auto* const property = store_->make<host::DynamicProperty>();
        property->name = "name";
        property->val = store_->text(name);
        content->obj = object;
        content->propSet.push_back(property);
    }

    // A refusal by libvirt is told apart from a host without machines, as both give an empty list.
    Rc addMachines() {
        bool isRefused = false;
        for (const Domain& domain :
             listed<Domain, virConnectListAllDomains>(host_.connection.get(), 0, &isRefused))
            add(host_.machine(domain.get()), virDomainGetName(domain.get()));
        return isRefused ? failure() : Rc();
    }

    // The contents live in the store, so the answer takes a share in it and stays valid after the
    // view is gone.
    host::Answer<host::ObjectContents> answer() const { return host::answer(store_, contents_); }

private:
    Host& host_;
    std::shared_ptr<host::ObjectStore> store_ = std::make_shared<host::ObjectStore>();
    // Made in `store_`, which therefore has to be declared before it.
    host::ObjectContents* contents_ = store_->make<host::ObjectContents>();
};

// Gives the first machine that `isIt` accepts. The result code is that of the listing alone, so a
// search without a hit succeeds and leaves `vm` null. The reference belongs to the inventory and
// outlives the list it is taken from.
Rc findMachine(Host& host, Reference& vm, auto isIt) {
    vm = nullptr;
    std::vector<viEntry> machines;
    const Rc rc = visdkAllVmProperties(&host, machines, 0);
    for (const viEntry& machine : machines)
        if (!vm && isIt(machine)) vm = machine.vmMoRefP;
    return rc;
}

}  // namespace

// The last argument, which kind of UUID is meant, makes no difference, as libvirt is asked for the
// one it knows. Unlike the searches by name or address, this one fails when there is no such
// machine.
Rc visdkFindVmByUuid(VimBinding* binding, const std::u16string& uuid, Reference& vm, bool) {
    Host& host = Host::of(binding);
    vm = nullptr;
    const Domain domain(virDomainLookupByUUIDString(host.connection.get(), toUtf8(uuid).c_str()));
    if (!domain) return failure();
    vm = host.machine(domain.get());
    return {};
}
Rc visdkFindVmByUuidSoap(VimBinding* binding, const std::u16string& uuid, Reference& vm,
                         bool isInstanceUuid) {
    return visdkFindVmByUuid(binding, uuid, vm, isInstanceUuid);
}
Rc visdkFindVmByDns(VimBinding* binding, const std::string& name, Reference& vm) {
    return findMachine(Host::of(binding), vm,
                       [&](const viEntry& machine) { return machine.hostAddress.view() == toUtf16(name); });
}
Rc visdkFindVmByDnsSoap(VimBinding* binding, const std::string& name, Reference& vm) {
    return visdkFindVmByDns(binding, name, vm);
}
Rc visdkFindVmByIP(VimBinding* binding, const std::string& address, Reference& vm) {
    return findMachine(Host::of(binding), vm,
                       [&](const viEntry& machine) { return machine.ipAddress.view() == toUtf16(address); });
}
Rc visdkFindVmByIPSoap(VimBinding* binding, const std::string& address, Reference& vm) {
    return visdkFindVmByIP(binding, address, vm);
}

// Compares the names up to the first dot, without regard to case: on a computer called
// "alpha.lan", "ALPHA.office" is found too. Any other name gives null and still succeeds.
Rc visdkFindHostByDns(VimBinding* binding, const std::string& name, Reference& host) {
    const LibvirtText own(virConnectGetHostname(Host::of(binding).connection.get()));
    const auto isIt = [&](std::string_view other) {
        const std::string_view first = std::string_view(name).substr(0, name.find('.'));
        // The sizes are compared first, because `strncasecmp` would otherwise accept a longer name
        // that merely begins alike. It also keeps the comparison inside the two views, which don't
        // end with a zero.
        return first.size() == other.size() && strncasecmp(first.data(), other.data(), other.size()) == 0;
    };
    // This is a view into `own`, which therefore has to stay until the comparison is done.
    const std::string_view itself = own ? own.get() : "";
    host = isIt("localhost") || isIt(itself.substr(0, itself.find('.'))) ? Host::of(binding).inventory.system
                                                                         : nullptr;
    return {};
}
Rc visdkFindHostByDnsSoap(VimBinding* binding, const std::string& name, Reference& host) {
    return visdkFindHostByDns(binding, name, host);
}

// "hard disk 3" is "Hard Disk 3"; others stay as they are.
Rc visdkNormalizeVMDKDiskLabel(const std::string& label, std::u16string& normalized) {
    constexpr std::string_view usual = "Hard Disk ";
    // The part replaced below is plain ASCII, so it has as many UTF-16 units as bytes, and the
    // number after it keeps its place.
    normalized = toUtf16(label);
    if (strncasecmp(label.c_str(), usual.data(), usual.size()) == 0)
        normalized.replace(0, usual.size(), toUtf16(usual));
    return {};
}

Rc visdkGetVmMoRefUUID(VimBinding*, Reference vm, std::string& uuid) {
    // For a machine the key is its UUID, so libvirt needn't be asked.
    uuid = Inventory::of(vm)->key;
    return {};
}
Rc visdkGetMoRefName(VimBinding* binding, Reference reference, std::string& name) {
    name = Inventory::of(reference)->name;
    // `find` doesn't renew the name of an object it already has. That matters for machines, so
    // their present name comes from libvirt, and the call fails if the machine is gone.
    if (reference->type != "VirtualMachine") return {};
    const Domain domain = Host::of(binding).domainOf(reference);  // it may have another name by now
    if (!domain) return failure();
    name = virDomainGetName(domain.get());
    return {};
}

Rc visdkFindByInventoryPath(VimBinding* binding, const std::string& path, Reference& reference) {
    Host& host = Host::of(binding);
    // The inventory comes first, so a path like "/ha-datacenter/vm" isn't looked for among the
    // folders. When neither knows the path, the reference is null and the call still succeeds.
    reference = host.inventory.at(path);
    // Any folder can take disks, also one that no machine uses yet.
    if (!reference && path.starts_with('/') && Datastores(host.connection.get()).find(path))
        reference = host.datastore(path);
    return {};
}
Rc visdkBuildVMInventoryPath(VimBinding* binding, Reference, std::uint8_t kind, std::string& path,
                             std::int32_t&) {
    const Inventory& inventory = Host::of(binding).inventory;
    // The path doesn't depend on the machine: kind 0 gives "/ha-datacenter/vm", kind 1 the pool
    // below the computer, and any other kind an empty text.
    path = kind == 0   ? Inventory::pathOf(inventory.machines)
           : kind == 1 ? Inventory::pathOf(inventory.pool)
                       : "";
    return {};
}

Rc visdkCreateSimpleContainerView(VimBinding* binding, Reference, Reference, const std::vector<std::string>&,
                                  const std::string& type, host::Answer<host::ObjectContents>& contents,
                                  bool) {
    Host& host = Host::of(binding);
    View view(host);
    // Only listing the machines can fail. A type that isn't named below gives an empty list and
    // success.
    Rc rc;
    if (type == "VirtualMachine") rc = view.addMachines();
    if (type == "Datacenter") view.add(host.inventory.datacenter, host.inventory.datacenter->name);
    if (type == "HostSystem") view.add(host.inventory.system, host.inventory.system->name);
    if (type == "Datastore")
        for (const Datastore& one : host.allDatastores()) view.add(host.datastore(one.name), one.name);
    // Set also after a failure, so the caller gets a list, perhaps an empty one, and no leftover
    // from an earlier call.
    contents = view.answer();
    return rc;
}

Rc visdkQueryConfigTarget(VimBinding* binding, Reference, Reference,
                          host::Answer<host::ConfigTarget>& answer) {
    Host& host = Host::of(binding);
    const auto store = std::make_shared<host::ObjectStore>();
    auto* const target = store->make<host::ConfigTarget>();
    for (const Datastore& pool : host.allDatastores()) {
        auto* const summary = store->make<host::DatastoreSummary>();
        summary->name = pool.name;
        // A datastore that is no libvirt pool is reported as a folder, with the word "dir".
        summary->type = pool.isPool() ? pool.type : "dir";
        summary->accessible = pool.isThere();
        summary->capacity = pool.capacity();
        summary->freeSpace = pool.freeSpace();
        target->datastore.emplace_back(store->make<host::VirtualMachineDatastoreInfo>())->datastore = summary;
    }
    for (const std::string& name : allNetworks(host.connection.get()))
        target->network.emplace_back(store->make<host::VirtualMachineNetworkInfo>())->name = name;
    for (const PortGroup& group : allPortGroups(host.connection.get())) {
        auto* const known = target->distributedVirtualPortgroup.emplace_back(
            store->make<host::DistributedVirtualPortgroupInfo>());
        // The network's name serves as the name and as the UUID of the switch.
        known->switchName = known->switchUuid = group.network;
        known->portgroupName = group.name;
        // A card that is to join this group hands the same key back in its backing, so it must
        // name the group and its network without doubt.
        known->portgroupKey = group.key();
    }
    // The target and all it points to lie in the store, which the answer keeps alive.
    answer = host::answer(store, target);
    return {};
}

Rc visdkQueryConfigOption(VimBinding*, Reference, Reference, const std::string&,
                          host::Answer<host::VirtualMachineConfigOption>& answer) {
    // An object with nothing set, not null, so the caller can look into it.
    answer = std::make_shared<host::VirtualMachineConfigOption>();
    return {};
}

}  // namespace zar
