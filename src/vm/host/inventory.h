// What the engine finds its way by: one datacenter with one computer, its machines, datastores and networks.
// An object keeps its reference as long as the process lives.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "vm/model/host_objects.h"
#include "vm/model/machine_records.h"

namespace zar {

struct InventoryObject : host::ManagedObjectReference {
    std::string name;  // that people see
    std::string key;   // by which libvirt knows it: the UUID of a machine
    const InventoryObject* parent = nullptr;
};

class Inventory {
    mutable std::mutex mutex_;
    std::map<std::pair<std::string, std::string>, std::unique_ptr<InventoryObject>, std::less<>> objects_;
    unsigned last_ = 0;

public:
    explicit Inventory(std::string computer);

    const InventoryObject* const root;
    const InventoryObject* const datacenter;
    const InventoryObject* const machines;  // the folder that all are in
    const InventoryObject* const computer;  // as a place for machines
    const InventoryObject* const system;    // as what runs them
    const InventoryObject* const pool;      // of its memory and processors

    // Made at first use. `type`: "VirtualMachine".
    const InventoryObject* find(std::string_view type, const std::string& key, const std::string& name,
                                const InventoryObject* parent);
    const InventoryObject* withValue(std::string_view value) const;  // null when there is none
    // A path from the datacenter: "ha-datacenter/vm". Null when nothing has it.
    const InventoryObject* at(std::string_view path) const;
    static std::string pathOf(const InventoryObject* object);

    static const InventoryObject* of(Reference reference) {
        return static_cast<const InventoryObject*>(reference);
    }

private:
    const InventoryObject* add(std::string type, std::string value, std::string name,
                               const InventoryObject* parent, std::string key = {});
};

}  // namespace zar
