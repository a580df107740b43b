// The computer that runs the machines.
#pragma once

#include <string>
#include <vector>

#include "vm/host/disks/datastores.h"
#include "vm/host/inventory.h"
#include "vm/host/libvirt/connection.h"
#include "vm/host/machines/machine_devices.h"
#include "vm/model/host_functions.h"

namespace zar {

class Host : public VimBinding {
public:
    Host();

    Connection connection;
    Inventory inventory;

    Rc connect(const std::string& address);

    static Host& of(VimBinding* binding) { return *static_cast<Host*>(binding); }

    // Pools, and folders that no pool has but machines use.
    std::vector<Datastore> allDatastores();

    // The one of a machine, snapshot or disk; none when it is gone.
    Domain domainOf(Reference reference);
    const InventoryObject* machine(virDomain* domain);
    const InventoryObject* datastore(const std::string& name);

private:
    host::AboutInfo about_;
    host::ServiceContent content_;
};

std::int8_t powerStateOf(virDomain* domain);  // host::powerState

}  // namespace zar
