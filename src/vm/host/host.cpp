#include "vm/host/host.h"

#include <algorithm>
#include <cstdlib>

#include "platform/this_computer.h"
#include "vm/host/machines/state_files.h"

namespace zar {

Host::Host() : inventory(systemName()) {
    about_.name = "libvirt";
    about_.apiType = "VirtualCenter";  // so that hosts and folders can be selected
    about_.apiVersion = about_.version = "6.0";
    content_.about = &about_;
    content_.rootFolder = inventory.root;
    content_.viewManager = inventory.find("ViewManager", "ViewManager", "", nullptr);
}

Rc Host::connect(const std::string& address) {
    const Rc rc = connection.open(address);
    if (rc.ok()) serviceContent = &content_;
    return rc;
}

Domain Host::domainOf(Reference reference) {
    const InventoryObject* object = Inventory::of(reference);
    while (object && object->type != "VirtualMachine") object = object->parent;
    if (!object) return nullptr;
    return Domain(virDomainLookupByUUIDString(connection.get(), object->key.c_str()));
}

const InventoryObject* Host::machine(virDomain* domain) {
    return inventory.find("VirtualMachine", uuidOf(domain), virDomainGetName(domain), inventory.machines);
}

std::vector<Datastore> Host::allDatastores() {
    const Datastores datastores(connection.get());
    std::vector<Datastore> all = datastores.pools();
    std::vector<std::string> folders = knownFolders();
    for (const Domain& domain : listed<Domain, virConnectListAllDomains>(connection.get()))
        for (const MachineDisk& disk : disksOf(descriptionOf(domain.get()).root(), connection.get()))
            if (disk.file.starts_with('/')) folders.push_back(disk.file.substr(0, disk.file.rfind('/')));
    for (const std::string& folder : folders) {
        const std::optional<Datastore> datastore =
            datastores.find(datastores.pathOf(folder + "/file").datastore);
        if (datastore && std::ranges::find(all, datastore->name, &Datastore::name) == all.end())
            all.push_back(*datastore);
    }
    return all;
}

const InventoryObject* Host::datastore(const std::string& name) {
    return inventory.find("Datastore", name, name, inventory.datacenter);
}

std::int8_t powerStateOf(virDomain* domain) {
    int state = VIR_DOMAIN_NOSTATE;
    virDomainGetState(domain, &state, nullptr, 0);
    switch (state) {
        case VIR_DOMAIN_RUNNING:
        case VIR_DOMAIN_BLOCKED:
        case VIR_DOMAIN_SHUTDOWN:
            return host::powerState::on;
        case VIR_DOMAIN_PAUSED:
        case VIR_DOMAIN_PMSUSPENDED:
            return host::powerState::suspended;
        case VIR_DOMAIN_SHUTOFF:
        case VIR_DOMAIN_CRASHED:
            return host::powerState::off;
        default:
            return host::powerState::unknown;
    }
}

}  // namespace zar
