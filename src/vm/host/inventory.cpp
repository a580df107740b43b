/*
 * Keeps the objects that references point to, in one map by type and key. The constructor builds
 * the fixed tree from the root down to the pool, and `find` adds others when they are first asked
 * for. Lookups by value or path go through the whole map under the same lock.
 */
#include "vm/host/inventory.h"

namespace zar {

// `objects_` is declared before these members and each parent before its children, so both exist
// when `add` needs them. Another order in the class would break this.
Inventory::Inventory(std::string computerName)
    : root(add("Folder", "group-d1", "Datacenters", nullptr)),
      datacenter(add("Datacenter", "ha-datacenter", "ha-datacenter", root)),
      machines(add("Folder", "group-v1", "vm", datacenter)),
      computer(add("ComputeResource", "domain-c1", computerName, datacenter)),
      system(add("HostSystem", "host-1", computerName, computer)),
      pool(add("ResourcePool", "resgroup-1", "Resources", computer)) {}

// Takes no lock itself: `find` already holds it, and in the constructor nobody else has the object
// yet.
const InventoryObject* Inventory::add(std::string type, std::string value, std::string name,
                                      const InventoryObject* parent, std::string key) {
    auto object = std::make_unique<InventoryObject>();
    object->type = type;
    object->value = std::move(value);
    object->name = std::move(name);
    object->parent = parent;
    object->key = key.empty() ? object->value : std::move(key);
    // `std::move(object)` is only a cast, so `object->key` can still be read for the index before
    // the assignment empties the pointer.
    return (objects_[{std::move(type), object->key}] = std::move(object)).get();
}

const InventoryObject* Inventory::find(std::string_view type, const std::string& key, const std::string& name,
                                       const InventoryObject* parent) {
    // Held from the search to the adding, so two threads can't both make the same object.
    const std::lock_guard lock(mutex_);
    const auto found = objects_.find(std::pair<std::string, std::string>(type, key));
    if (found != objects_.end()) return found->second.get();
    return add(std::string(type), "o-" + std::to_string(++last_), name, parent, key);
}

std::string Inventory::pathOf(const InventoryObject* object) {
    std::string path;
    // The root has no parent and is left out: the machines' folder gives "/ha-datacenter/vm".
    for (; object && object->parent; object = object->parent) path.insert(0, '/' + object->name);
    return path;
}

const InventoryObject* Inventory::withValue(std::string_view value) const {
    const std::lock_guard lock(mutex_);
    for (const auto& [id, object] : objects_)
        if (object->value == value) return object.get();
    return nullptr;
}

const InventoryObject* Inventory::at(std::string_view path) const {
    const std::string wanted = (path.starts_with('/') ? "" : "/") + std::string(path);
    const std::lock_guard lock(mutex_);
    for (const auto& [id, object] : objects_)
        if (object->parent && pathOf(object.get()) == wanted) return object.get();
    return nullptr;
}

}  // namespace zar
