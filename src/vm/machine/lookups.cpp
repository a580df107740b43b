/*
 * Looks things up in the host's inventory and turns the answers into the records that the rest of
 * the program works with. Places are found by inventory path, by a search for a name below a
 * container, or by one after the other; a path may lead to another kind of object, so datacenters
 * and datastores are checked for their type. Several lookups return success with a null result
 * when nothing matches, so callers must test both. Custom attributes are joined by key from two
 * properties of the machine, and writing them starts by reading the keys. The disk and iSCSI
 * helpers at the end work on labels, sizes and storage records.
 */
#include "vm/machine/lookups.h"

#include <algorithm>
#include <set>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/text/letters.h"
#include "vm/machine/codes.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"

namespace zar {
namespace {

using namespace host;

// The path asked for where the apiType isn't "VirtualCenter", and a name that the search in
// visdkFindVmDatacenter accepts beside the configured one.
constexpr std::string_view everyHostsDatacenter = "ha-datacenter";

// Ignores case, for datacenter names and the label prefix of disks. Names of machines and
// datastores are compared with == instead.
bool equals(std::string_view a, std::string_view b) {
    return StriCmp(a, b) == 0;
}

// The first object of a type below the container whose name is the right one; null without any.
Rc findByName(VimBinding* binding, Reference container, const std::string& type,
              const std::function<bool(const std::string&)>& isIt, Reference& found) {
    // Cleared first, so that nothing from an earlier lookup is left when the call fails or nothing
    // matches.
    found = nullptr;
    Answer<ObjectContents> objects;
    const Rc rc = visdk()->visdkCreateSimpleContainerView(binding, binding->serviceContent->viewManager,
                                                          container, {type}, type, objects, true);
    if (rc.failed() || !objects) return rc;
    // The first match in the order of the host's answer wins, also when several objects have the
    // same name.
    for (const ObjectContent* const object : *objects)
        for (const DynamicProperty* const property : object->propSet) {
            const auto* const name = as<XsdString>(property->val);
            if (property->name != "name" || !name || !isIt(name->text)) continue;
            found = object->obj;
            return rc::success;
        }
    return rc::success;
}

// A failed call and a missing object both come back as null here, so a caller that must tell them
// apart can't use this.
Reference findByPath(VimBinding* binding, const std::string& path) {
    Reference found = nullptr;
    return visdk()->visdkFindByInventoryPath(binding, path, found).ok() ? found : nullptr;
}

// An empty path means that none was asked for and gives null without a message; only a path that
// leads nowhere is told.
Reference findPlace(VimBinding* binding, const std::string& path, MessageNumber missing) {
    if (path.empty()) return nullptr;
    const Reference found = findByPath(binding, path);
    if (!found) nlPrintf(missing, path);
    return found;
}

}  // namespace

// Tries the direct path first and searches by name only if that fails. With "VirtualCenter" and
// the name "Berlin" it asks for "Berlin"; a datacenter kept in a folder, as "EU/Berlin", isn't at
// that path and is left to the search below rootFolder.
Rc visdkFindVmDatacenter(VimBinding* binding, const visdkVmDeviceOptions& options, Reference& datacenter) {
    const bool hasSeveral = binding->serviceContent->about->apiType == "VirtualCenter";
    datacenter = findByPath(binding, hasSeveral ? options.datacenterName : std::string(everyHostsDatacenter));
    if (datacenter && datacenter->type == "Datacenter") return rc::success;
    // Either name will do in the search, so the one that comes first in the answer is taken.
    const auto isIt = [&options](const std::string& name) {
        return equals(name, everyHostsDatacenter) || equals(name, options.datacenterName);
    };
    if (const Rc rc =
            findByName(binding, binding->serviceContent->rootFolder, "Datacenter", isIt, datacenter);
        rc.failed())
        return rc;
    return datacenter ? Rc() : rc::datacenterMissing;
}

// A failed call gives its own code, while a name that nobody has gives success with vm null.
Rc visdkFindVmByName(VimBinding* binding, Reference container, const visdkVmDeviceOptions& options,
                     Reference& vm) {
    // "Web" is another one than "web" here, and must not go in its place.
    const auto isIt = [&options](const std::string& name) { return name == options.name; };
    return findByName(binding, container, "VirtualMachine", isIt, vm);
}

// Goes from finding the datastore to whether it can be reached, then to its type and block size.
// Each step fills in more of found, so on rc::datastoreUnusable the reference is already set while
// the block size is still 0.
Rc visdkFindVMDatastore(VimBinding* binding, Reference container, const std::string& name,
                        FoundDatastore& found) {
    found = {};
    const auto isIt = [&name](const std::string& one) { return one == name; };
    if (const Rc rc = findByName(binding, container, "Datastore", isIt, found.datastore); rc.failed())
        return rc;
    if (!found.datastore) found.datastore = findByPath(binding, name);  // a folder that nobody uses yet
    // A path can lead to something else, such as a folder or a machine. That counts as no
    // datastore, which is success with null.
    if (!found.datastore || found.datastore->type != "Datastore") {
        found.datastore = nullptr;
        return rc::success;
    }
    (void)visdk()->visdkGetBoolTypeMoRefProp(binding, found.datastore, "summary.accessible",
                                             found.isAccessible);
    // The result of the call above is dropped: isAccessible starts as false, so unless the call
    // sets it, the datastore counts as out of reach.
    if (!found.isAccessible) return rc::datastoreUnusable;
    std::string type;
    // When the type can't be read this goes on to "info", whose result then decides.
    if (const Rc rc = visdk()->visdkGetStringTypeMoRefProp(binding, found.datastore, "summary.type", type);
        rc.ok() && type == "VVOL") {
        // These get a fixed block size of 1 MB, and their "info" isn't read.
        found.isVvol = true;
        found.blockSizeInMB = 1;
        return rc::success;
    }
    Answer<HostObject> info;
    const Rc rc = visdk()->visdkGetAnyTypeMoRefProp(binding, found.datastore, "info", info);
    // Other kinds of datastore have another info record; they keep block size 0 and still succeed.
    const auto* const vmfs = as<VmfsDatastoreInfo>(info.get());
    if (rc.ok() && vmfs && vmfs->vmfs) found.blockSizeInMB = vmfs->vmfs->blockSizeMb;
    return rc;
}

Reference visdkFindVmFolder(VimBinding* binding, const visdkVmDeviceOptions& options) {
    return findPlace(binding, options.folderPath, 2090);
}

// A pool counts only if its owner is the given compute resource, since one of another computer
// can't take the machine. Otherwise the answer is empty, and message 2091 names the path unless it
// is empty or ends with "/Resources".
FoundPool visdkFindVmResourcePool(VimBinding* binding, Reference computeResource,
                                  const visdkVmDeviceOptions& options) {
    // The resource pool's path goes before the vApp's when both are given.
    const std::string& path = options.resourcePoolPath.empty() ? options.vAppPath : options.resourcePoolPath;
    const Reference pool = path.empty() ? nullptr : findByPath(binding, path);
    Reference owner = nullptr;
    if (pool && visdk()->visdkGetMoRefTypeMoRefProp(binding, pool, "owner", owner).ok() && owner &&
        owner->value == computeResource->value)
        return {pool, !options.vAppPath.empty()};
    // The top one is each host's own.
    if (!path.empty() && !path.ends_with("/Resources")) nlPrintf(2091, path);
    return {};
}

Rc visdkVMHardwareTovSphereAPICheck(VimBinding* binding, const visdkVmDeviceOptions& options,
                                    Reference host) {
    // Each row lists the API versions that are too old for one hardware version, compared as whole
    // strings. "vmx-10" on "5.1" is refused and on "5.5" passes; hardware or a version that isn't
    // in the table passes too.
    struct {
        std::string_view hardware;
        std::vector<std::string_view> tooOld;
    } const rows[] = {{"vmx-08", {"4.0", "4.1"}},
                      {"vmx-09", {"4.0", "4.1", "5.0"}},
                      {"vmx-10", {"4.0", "4.1", "5.0", "5.1"}},
                      {"vmx-11", {"4.0", "4.1", "5.0", "5.1", "5.5"}}};
    std::string version;
    if (const Rc rc =
            visdk()->visdkGetStringTypeMoRefProp(binding, host, "config.product.apiVersion", version);
        rc.failed())
        return rc;
    for (const auto& row : rows)
        if (row.hardware == options.version && std::ranges::count(row.tooOld, version))
            return rc::vmHardwareTooNew;
    return rc::success;
}

Rc visdkQueryHostStorageDeviceInfo(VimBinding* binding, Reference host,
                                   Answer<HostStorageDeviceInfo>& storage) {
    if (!host) {
        nlPrintf(3411, "visdkQueryHostStorageDeviceInfo");
        return rc::invalidParameter;
    }
    Answer<ObjectContents> answer;
    const Rc rc = visdk()->visdkGetObjectProperties(binding, host, 0, {"config"}, answer);
    // Success with storage still empty is possible, here and when no HostConfigInfo is in the
    // answer, so callers must test storage as well.
    if (rc.failed() || !answer) return rc;
    // The storage record lies inside the configuration that answer holds, which is why storage is
    // made from answer and the pointer together.
    for (const ObjectContent* const content : *answer)
        for (const DynamicProperty* const property : content->propSet)
            if (const auto* config = as<HostConfigInfo>(property->val))
                storage = Answer<HostStorageDeviceInfo>(answer, config->storageDevice);
    return rc::success;
}

// The machine's values know only keys, and the definitions know the names. Key 101 with "gold" in
// customValue and key 101 named "Tier" in availableField become the attribute Tier with the value
// "gold". New attributes are appended to what the vector already holds.
Rc visdkGetCustomAttributes(VimBinding* binding, Reference vm, std::vector<visdkCustomAttribute>* attributes,
                            std::map<std::string, std::int32_t>* keys) {
    const auto ask = [&](const std::string& path, Answer<ObjectContents>& answer, auto&& take) {
        const Rc rc = visdk()->visdkGetObjectProperties(binding, vm, 0, {path}, answer);
        if (rc.ok() && answer)
            for (const ObjectContent* const content : *answer)
                for (const DynamicProperty* const property : content->propSet) take(property->val);
        return rc;
    };
    // Holds its own copies of the texts, because the second request reuses answer.
    std::map<std::int32_t, std::string> values;
    Answer<ObjectContents> answer;
    (void)ask("customValue", answer, [&](const HostObject* value) {
        if (const auto* all = as<ArrayOfCustomFieldValue>(value))
            for (const CustomFieldStringValue* const one : all->values) values[one->key] = one->value;
    });
    return ask("availableField", answer, [&](const HostObject* value) {
        const auto* const all = as<ArrayOfCustomFieldDef>(value);
        if (!all) return;
        for (const CustomFieldDef* const one : all->definitions) {
            // Of two definitions with the same name, the later one's key stays.
            if (keys) (*keys)[one->name] = one->key;
            if (!attributes) continue;
            visdkCustomAttribute& attribute = attributes->emplace_back();
            if (one->managedObjectType) attribute.managedObjectType = *one->managedObjectType;
            attribute.name = one->name;
            attribute.type = one->type;
            // A key without a value on this machine gives an empty text, which
            // visdkSetCustomAttributes doesn't write.
            attribute.value = values[one->key];
        }
    });
}

Rc visdkSetCustomAttributes(VimBinding* binding, Reference vm,
                            const std::vector<visdkCustomAttribute>& attributes) {
    std::map<std::string, std::int32_t> keys;
    if (const Rc rc = visdkGetCustomAttributes(binding, vm, nullptr, &keys); rc.failed()) return rc;
    // One attribute that fails doesn't keep the others from being written.
    FirstFailure failure;
    for (const visdkCustomAttribute& attribute : attributes) {
        const std::string name = attribute.name.value_or("");
        // A name that the host doesn't know gives 0 here, which sends it to the branch that adds a
        // definition.
        std::int32_t key = keys[name];
        if (key <= 0) {
            Answer<CustomFieldDef> definition;
            failure.note(visdk()->visdkAddCustomAttribute(binding, definition, name,
                                                          attribute.managedObjectType.value_or("")));
            if (definition) key = definition->key;
        }
        // Without a key from the new definition there is nothing to write to. An empty value isn't
        // sent, so one already on the machine stays.
        if (key > 0 && !attribute.value.value_or("").empty())
            failure.note(visdk()->visdkSetCustomAttributeValue(binding, vm, key, *attribute.value));
    }
    return failure.result();
}

std::int32_t diskNumberOf(std::string_view label) {
    constexpr std::string_view start = "Hard Disk ";
    // The label must be longer than the prefix, so "Hard Disk " alone gives 0.
    if (label.size() <= start.size() || !equals(label.substr(0, start.size()), start)) return 0;
    std::int32_t number = 0;
    for (const char digit : label.substr(start.size())) {
        // The test comes before the multiplication: from 99999 at most 999999 can follow, well
        // inside 32 bits. "Hard Disk 1234567" gives 0 at its seventh digit.
        if (!CharIsDigit(digit) || number > 99999) return 0;
        number = 10 * number + (digit - '0');
    }
    return number;
}

std::vector<std::string> visdkGetKRVDiskLabels(const std::vector<std::string>& labels) {
    std::vector<std::int32_t> numbers;
    for (const std::string& label : labels) numbers.push_back(diskNumberOf(label));
    const std::set<std::int32_t> different(numbers.begin(), numbers.end());
    // "Hard Disk 1" and "Hard Disk 3" keep their numbers. "Hard Disk 3" and "boot" give 3 and 0
    // and are stored as 1 and 2; so are "Hard Disk 2" and "hard disk 02", which both give 2.
    const bool takesPlaces =
        testFlag(TEST_VMBACKUPTEST4) || different.contains(0) || different.size() != numbers.size();
    std::vector<std::string> stored;
    for (std::size_t i = 0; i < labels.size(); ++i)
        stored.push_back("Hard Disk " +
                         std::to_string(takesPlaces ? static_cast<std::int32_t>(i) + 1 : numbers[i]));
    return stored;
}

std::int64_t visdkGetVMDiskCapacity(const visdkVmDeviceOptions& options) {
    std::int64_t size = 0;
    options.devices.eachDisk([&size](const visdkVirtualDevice& disk) { size += disk.capacity(); });
    return size;
}

// Follows the target's name to a multipath unit, and the unit's id to the disk record with the
// same uuid.
Rc getScsiLunForiScsiTarget(VimBinding* binding, Reference computer, const std::string& target,
                            ScsiLun& lun) {
    Answer<HostStorageDeviceInfo> storage;
    if (visdkQueryHostStorageDeviceInfo(binding, computer, storage).failed() || !storage) return rc::refused;
    if (!storage->multipathInfo || storage->multipathInfo->lun.empty() || storage->scsiLun.empty()) {
        nlPrintf(1746);
        return rc::refused;
    }
    for (const HostMultipathInfoLogicalUnit* const unit : storage->multipathInfo->lun) {
        // One iSCSI path with exactly this target name and at least one address is enough; paths
        // with another transport don't count.
        const bool leadsThere = std::ranges::any_of(unit->path, [&target](const HostMultipathInfoPath* path) {
            const auto* const transport = as<HostInternetScsiTargetTransport>(path->transport);
            return transport && transport->iScsiName == target && !transport->address.empty();
        });
        if (!leadsThere) continue;
        const auto found = std::ranges::find(storage->scsiLun, unit->id, &ScsiLun::uuid);
        // A unit without a disk record doesn't end the search, as a later unit may lead to the
        // same target.
        if (found == storage->scsiLun.end()) continue;
        lun = **found;
        lun.displayName = nullptr;  // belongs to the answer
        return {};
    }
    nlPrintf(1748, target);
    return rc::vmLunMissing;
}

// Replaces byte by byte, so the length stays. The same name always gives the same result, but two
// names can meet: "a b" and "a3b" both become "a3b".
std::string visdkMakeIscsiName(std::string name) {
    for (std::size_t i = 0; i < name.size(); ++i) {
        char& byte = name[i];
        if (isAsciiCapital(byte)) {
            byte = asciiLower(byte);
        } else if (!(isAsciiLetterOrDigit(byte) || byte == ',' || byte == '-' || byte == '.' ||
                     byte == ':')) {
            // The digit comes from the byte's value and its place: '_' is 95, so in "Web_01" at
            // place 3 it becomes (95 + 3) % 10 = 8, giving "web801". Bytes above 127 are negative
            // as signed char; the unsigned 64-bit value keeps the remainder from 0 to 9, where a
            // negative one would fall below '0'.
            const auto value = static_cast<std::uint64_t>(std::int64_t{static_cast<signed char>(byte)});
            byte = static_cast<char>('0' + (value + i) % 10);
        }
    }
    return name;
}

}  // namespace zar
