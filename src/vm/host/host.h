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

    static std::string computerName();

private:
    host::AboutInfo about_;
    host::ServiceContent content_;
};

std::int8_t powerStateOf(virDomain* domain);  // host::powerState

// A machine with its XML, as it will be at its next start.
class DescribedMachine {
public:
    DescribedMachine(Host& host, virDomain* domain, const Datastores& datastores);
    const MachineSource& source() const { return source_; }
    const std::string& text() const { return text_; }

private:
    std::string text_;
    XmlTree tree_;
    MachineSource source_;
};

}  // namespace zar
