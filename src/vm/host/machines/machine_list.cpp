// The machines of the host, as people see them.
#include <algorithm>
#include <utility>

#include "platform/text/text.h"
#include "vm/host/exports.h"
#include "vm/host/guest/guest_facts.h"
#include "vm/host/host.h"
#include "vm/host/machines/held_machine.h"
#include "vm/host/machines/moment.h"

namespace zar {
namespace {

// A text that the field refuses is cut to size - 1 UTF-16 units, so a name that is too long is
// shortened and doesn't fail the list: ten letters for a field of 8 leave the first seven.
template <std::size_t size>
void put(FixedText<size>& field, std::string_view text) {
    if (!field.put(toUtf16(text))) field.put(toUtf16(text).substr(0, size - 1));
}

// The flags add up, since one disk can have several. A `largest` of 0 or less sets no limit. It is
// tested before the cast, which would turn a negative number into a huge one. A disk of exactly
// `largest` bytes is not too large.
std::uint8_t statusOf(const MachineDisk& disk, std::uint64_t size, std::int64_t largest) {
    std::uint8_t status = 0;
    if (disk.isPassing) status |= VmDisk::independent;
    if (disk.file.empty()) status |= VmDisk::onNetwork;
    if (disk.isMapping) status |= VmDisk::physicalMapping;
    if (largest > 0 && size > static_cast<std::uint64_t>(largest)) status |= VmDisk::tooLarge;
    return status;
}

void describe(Host& host, virDomain* domain, const Datastores& datastores, std::int64_t largest,
              viEntry& entry) {
    XmlTree tree = descriptionOf(domain);
    // One that a killed backup still holds is off from now on.
    if (Moment::endLeftHold(host, domain, tree.root())) tree = descriptionOf(domain);
    // Taken only here, because the tree may just have been replaced, and a node of the former one
    // would tell of the hold that has ended.
    const XmlNode xml = tree.root();
    const InventoryObject* const machine = host.machine(domain);

    entry.vmMoRefP = machine;
    put(entry.moref, machine->value);
    put(entry.vmName, virDomainGetName(domain));
    entry.DisplayName = entry.vmName;
    put(entry.uuid, machine->key);
    entry.instanceUuid = entry.uuid;
    put(entry.hostSystem, host.inventory.system->name);
    put(entry.datacenter, host.inventory.datacenter->name);
    put(entry.guestFolder, host.inventory.machines->name);
    put(entry.annotation, xml["description"].text());
    // Without a description the entry is still filled in, as disconnected, so that the machine
    // stays in the list.
    entry.connectionStateInvalid = !xml;
    put(entry.connectionState, xml ? "connected" : "disconnected");

    // Whatever a held machine is doing short of running belongs to the backup, so people see it as
    // off.
    entry.vmPowerState = powerStateOf(domain);  // somebody may have let one run that is held
    if (isHeld(xml) && entry.vmPowerState != host::powerState::on) entry.vmPowerState = host::powerState::off;
    const GuestFacts guest = guestOf(domain, xml);
    put(entry.guestState, entry.vmPowerState == host::powerState::on ? "running" : "notRunning");
    put(entry.toolsRunningState, guest.hasAgent ? "guestToolsRunning" : "guestToolsNotRunning");
    put(entry.toolsVersionState, guest.hasAgent ? "guestToolsCurrent" : "guestToolsNotInstalled");
    put(entry.hostAddress, guest.hostName);
    put(entry.ipAddress, guest.address);
    put(entry.guestFullName, guest.system);
    put(entry.guestId, guest.systemId);
    entry.guestIdentifier = entry.guestId;

    const MachineSource source{domain, xml, disksOf(xml, host.connection.get()), datastores, {}};
    const DatastorePath place = placeOf(source);
    put(entry.pathName, place.text());
    put(entry.datastore, place.datastore);
    // One disk that can tell its changes is enough for the whole machine.
    entry.changeTrackingEnabled =
        std::ranges::any_of(source.disks, [](const MachineDisk& disk) { return disk.canTellChanges(); });
    entry.vmDiskListP = std::make_unique<VmDisks>();
    for (const MachineDisk& disk : source.disks) {
        if (disk.isAbsent) continue;
        // A size that can't be found out counts as 0: it adds nothing to the total, and such a
        // disk is never marked as too large.
        const std::uint64_t size = sizeOf(domain, disk).value_or(0);
        const std::u16string label = toUtf16(disk.label());
        entry.totalDiskSize += size;
        entry.vmDiskListP->push_back({statusOf(disk, size, largest), disk.label(), label, label,
                                      datastores.pathOf(disk.file).text(), disk.format, size});
    }
}

}  // namespace

// Adds to `machines` and leaves what is there already. A refused listing fails, while a host
// without machines succeeds and adds nothing.
Rc visdkAllVmProperties(VimBinding* binding, std::vector<viEntry>& machines, std::int64_t largestDisk) {
    Host& host = Host::of(binding);
    bool isRefused = false;
    std::vector<Domain> sorted =  // by name, before each gets its large entry
        listed<Domain, virConnectListAllDomains>(host.connection.get(), 0, &isRefused);
    if (isRefused) return failure();
    std::ranges::sort(
        sorted, {}, [](const Domain& domain) -> std::string_view { return virDomainGetName(domain.get()); });
    const Datastores datastores(host.connection.get());
    // With the room made at once, no entry moves while the list grows.
    machines.reserve(machines.size() + sorted.size());
    for (const Domain& domain : sorted)
        describe(host, domain.get(), datastores, largestDisk, machines.emplace_back());
    return {};
}

}  // namespace zar
