// Snapshots of machines for backups, and what has changed since the last ones.
#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>

#include "base/codes.h"
#include "filedata/codes.h"
#include "platform/text/text.h"
#include "vm/host/disks/made_disks.h"
#include "vm/host/exports.h"
#include "vm/host/machines/moment.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

// The name is what the caller gave the snapshot; later calls look for the moment by it.
struct TakenMoment {
    std::string name;
    std::shared_ptr<Moment> moment;
};

// One for each machine: QEMU runs one job for each at a time.
class Moments {
public:
    const InventoryObject* add(Host& host, const InventoryObject* vm, const std::string& name,
                               std::shared_ptr<Moment> moment) {
        const std::lock_guard lock(mutex_);
        // Read before the moment is moved away. It becomes the key of the snapshot object, by
        // which find() recognizes it.
        const std::string id = moment->id();
        // A machine has one entry, so a new moment takes the place of an earlier one.
        taken_[vm] = {name, std::move(moment)};
        return host.inventory.find("VirtualMachineSnapshot", id, name, vm);
    }
    std::shared_ptr<Moment> find(const InventoryObject* snapshot) {
        const std::lock_guard lock(mutex_);
        const auto found = taken_.find(snapshot->parent);
        // The id must fit, too: a reference to an earlier snapshot of the same machine finds
        // nothing once a newer one has taken its place.
        const bool isIt = found != taken_.end() && found->second.moment->id() == snapshot->key;
        return isIt ? found->second.moment : nullptr;
    }
    // The last one of a machine with a name that begins so.
    std::shared_ptr<Moment> find(const InventoryObject* vm, const std::string& name) {
        const std::lock_guard lock(mutex_);
        const auto found = taken_.find(vm);
        // An empty name fits every moment; descriptionAtBackup and isCancelledFor rely on that.
        return found != taken_.end() && found->second.name.starts_with(name) ? found->second.moment : nullptr;
    }
    // It ends where its last user lets go.
    void remove(const InventoryObject* vm, const ChangeId& id) {
        // Declared before the lock, so it is destroyed after the lock is released. If this was the
        // last user, the moment ends then, and other machines don't have to wait for it.
        std::shared_ptr<Moment> last;  // not under the lock
        const std::lock_guard lock(mutex_);
        const auto found = taken_.find(vm);
        // A late removal of an older snapshot must not take away the newer one.
        if (found == taken_.end() || found->second.moment->id() != id) return;
        last = std::move(found->second.moment);
        taken_.erase(found);
    }

private:
    std::mutex mutex_;
    std::map<const InventoryObject*, TakenMoment> taken_;
};

// Never destroyed, so it can still be used while the process ends.
Moments& moments() {
    static auto* const instance = new Moments;
    return *instance;
}

// The files of the disks that a backup takes.
bool isTaken(const MachineDisk& disk, const VmDisks* chosen) {
    // Without a selection every disk is taken. With one, a disk must be in it by its label and
    // have no status bit set: a disk that the list doesn't name is left out.
    if (!chosen) return true;
    const auto found = std::ranges::find(*chosen, disk.label(), &VmDisk::label);
    return found != chosen->end() && !found->status;
}

// Hands out the domain as well, because callers go on to ask it for sizes. The disks are those of
// the present description, even when the reference is a snapshot.
Rc disksOfReference(VimBinding* binding, Reference reference, std::vector<MachineDisk>& disks,
                    Domain& domain) {
    Host& host = Host::of(binding);
    domain = host.domainOf(reference);
    const XmlTree tree = descriptionOf(domain.get());
    if (!tree.root()) return failure();
    disks = disksOf(tree.root(), host.connection.get());
    return {};
}

}  // namespace

std::shared_ptr<Moment> momentOf(const InventoryObject* snapshot) {
    return moments().find(snapshot);
}

std::string descriptionAtBackup(const InventoryObject* vm) {
    const std::shared_ptr<Moment> moment = moments().find(vm, "");
    return moment ? moment->description() : "";
}

bool isCancelledFor(const InventoryObject* vm) {
    const std::shared_ptr<Moment> moment = moments().find(vm, "");
    return moment && moment->isCancelled();
}

Rc visdkCreateUniqueVmSnapshotMoRef(VimBinding* binding, const std::string& name, const std::string&,
                                    Reference vm, Reference& snapshot, std::int32_t quiesce, bool) {
    Host& host = Host::of(binding);
    // Set first, so that the caller has no old reference in hand after a failure.
    snapshot = nullptr;
    const Domain domain = host.domainOf(vm);
    if (!domain) return failure();
    Rc rc;
    std::shared_ptr<Moment> moment = Moment::take(host, domain.get(), std::chrono::seconds(quiesce), rc);
    // Only a moment that was taken successfully is entered; with a failure nothing remains in the
    // list.
    if (rc.ok()) snapshot = moments().add(host, Inventory::of(vm), name, std::move(moment));
    return rc;
}
Rc visdkCreateVmSnapshotMoRef(VimBinding* binding, const std::string& name, const std::string& description,
                              Reference vm, Reference& snapshot, std::int32_t quiesce, bool parallel) {
    return visdkCreateUniqueVmSnapshotMoRef(binding, name, description, vm, snapshot, quiesce, parallel);
}

// The parent of a snapshot object is its machine, and its key is the moment's id. Removing one
// that is gone already succeeds.
Rc visdkRemoveVmSnapshot(VimBinding*, Reference snapshot, bool) {
    const InventoryObject* const object = Inventory::of(snapshot);
    moments().remove(object->parent, object->key);
    return {};
}

// Also what a program has left that was killed.
Rc visdkRemoveAllSnapshots(VimBinding* binding, const std::string& name, Reference vm, bool) {
    Host& host = Host::of(binding);
    const InventoryObject* const object = Inventory::of(vm);
    // Our own entry goes first, if its name begins with the given one. This pointer ends with the
    // statement, so the moment is released before cleanUp starts, unless someone else still uses
    // it.
    if (const std::shared_ptr<Moment> moment = moments().find(object, name))
        moments().remove(object, moment->id());
    const Domain domain = host.domainOf(vm);
    return domain ? Moment::cleanUp(host, domain.get()) : failure();
}

Reference visdkGetVmSnapshotMoRef(VimBinding* binding, const std::string& name, Reference vm) {
    const InventoryObject* const object = Inventory::of(vm);
    const std::shared_ptr<Moment> moment = moments().find(object, name);
    // Asks with the same key that add() used, so that the reference can be given to momentOf.
    return moment ? Host::of(binding).inventory.find("VirtualMachineSnapshot", moment->id(), name, object)
                  : nullptr;
}
// Without such a snapshot the time is 0 and the call still succeeds.
Rc visdkGetVmSnapshotCreateTime(VimBinding*, const std::string& name, Reference vm, std::int64_t& time,
                                bool& isQuiesced) {
    const std::shared_ptr<Moment> moment = moments().find(Inventory::of(vm), name);
    time = moment ? moment->time() : 0;
    isQuiesced = moment && moment->stoodStill();
    return {};
}
// Lists the snapshots that libvirt keeps, not the moments held here. A machine with none gives an
// empty list and no error.
Rc visdkTraverseVmSnapshot(VimBinding* binding, Reference vm, std::vector<std::string>& names) {
    const Domain domain = Host::of(binding).domainOf(vm);
    // Stays true when there is no domain, so that this fails as well.
    bool isRefused = true;
    if (domain)
        for (const Snapshot& one : listed<Snapshot, virDomainListAllSnapshots>(domain.get(), 0, &isRefused))
            names.push_back(virDomainSnapshotGetName(one.get()));
    return isRefused ? failure() : Rc();
}
bool visdkVmHasSnapshots(VimBinding* binding, Reference vm) {
    const Domain domain = Host::of(binding).domainOf(vm);
    // The count is -1 on an error, which is answered as none.
    return domain && virDomainSnapshotNum(domain.get(), 0) > 0;
}

// The writers of a guest leave no list of what they did.
Rc visdkGetVmSnapshotBackupManifest(VimBinding*, const std::string&, Reference, std::string& path) {
    path.clear();
    return rc::notFound;
}
// Nothing lies upon the disks after a backup: QEMU keeps what is overwritten, not what is new.
Rc visdkConsolidateVmDisks(VimBinding*, Reference) {
    return {};
}

Rc visdkGetVMDKDiskpaths(VimBinding* binding, Reference reference, std::vector<std::string>& paths,
                         const VmDisks* chosen, bool, std::int64_t largestDisk) {
    std::vector<MachineDisk> disks;
    Domain domain;
    if (const Rc rc = disksOfReference(binding, reference, disks, domain); rc.failed()) return rc;
    const Datastores datastores(Host::of(binding).connection.get());
    // With a limit of 0 or less all sizes pass. A disk exactly as large as the limit is still
    // taken, and one of unknown size counts as 0 and is taken, too.
    for (const MachineDisk& disk : disks)
        if (isTaken(disk, chosen) && (largestDisk <= 0 || sizeOf(domain.get(), disk).value_or(0) <=
                                                              static_cast<std::uint64_t>(largestDisk)))
            paths.push_back(datastores.pathOf(disk.file).text());
    return {};
}
Rc visdkGetVMDKDiskpathsAll(VimBinding* binding, Reference reference, std::vector<std::string>& paths) {
    return visdkGetVMDKDiskpaths(binding, reference, paths, nullptr, false, 0);
}

// Describes the chosen disks of a machine or of a snapshot. For a snapshot the list and the sizes
// come from its moment, while the definitions come from the machine's description for its next
// start.
Rc visdkGetVMDKHardwareDeviceInfo(VimBinding* binding, Reference reference,
                                  std::vector<VmDiskDevice>& devices, const VmDisks* chosen) {
    std::vector<MachineDisk> disks;
    Domain domain;
    if (const Rc rc = disksOfReference(binding, reference, disks, domain); rc.failed()) return rc;
    const Datastores datastores(Host::of(binding).connection.get());
    // QEMU may have ended since: what a snapshot has is asked of itself.
    const std::shared_ptr<Moment> moment = momentOf(Inventory::of(reference));
    // A moment that can't be completed ends the call before any device is added.
    if (moment)
        if (const Rc rc = moment->complete(); rc.failed()) return rc;
    if (moment) disks = moment->disks();
    // The text for the next start, not for the running machine. A disk that is not in it, such as
    // one attached only for now, keeps an empty definition.
    const XmlTree machine = descriptionOf(domain.get(), nextStart);
    for (const MachineDisk& disk : disks) {
        if (disk.isAbsent || !isTaken(disk, chosen)) continue;
        VmDiskDevice& device = devices.emplace_back();
        for (const XmlNode& node : machine.root()["devices"].all("disk"))
            if (node["target"].get("dev") == disk.target) device.definition = node.copy();
        // Keeps the definition on one line.
        std::ranges::replace(device.definition, '\n', ' ');
        const std::shared_ptr<NbdDisk> open = moment ? moment->disk(disk.target) : nullptr;
        // The opened disk of the moment tells the size it had then; the domain is asked only
        // without one. An unknown size becomes 0.
        const std::uint64_t size = open ? open->size() : sizeOf(domain.get(), disk).value_or(0);
        device.key = static_cast<std::uint32_t>(disk.key());
        device.changeTracking = disk.canTellChanges();
        // A disk of 1 GiB, 1073741824 bytes, has 1048576 KB here. The division drops a last part
        // that is not full.
        device.capacityInKB = size / 1024;
        device.capacity = size / diskSectorSize;
        device.label = disk.label();
        device.uuid = disk.uuid;
        device.path = datastores.pathOf(disk.file).text();
        std::error_code missing;
        // Left empty for a shared disk and for a file whose time can't be read; the error code
        // keeps that from throwing. The machine's name is part of the mark, so the same time under
        // another machine gives another text.
        if (const auto written = std::filesystem::last_write_time(disk.file, missing);
            !missing && !disk.isShared)
            device.writtenAt =
                std::to_string(written.time_since_epoch().count()) + ' ' + virDomainGetName(domain.get());
        device.isOurs = isMadeHere(Host::of(binding).connection.get(), disk.file);
        device.isEnciphered = disk.isEnciphered;
        device.liesUpon = disk.liesUpon();
        // In the same order as liesUpon. If it isn't known what lies below, liesUpon has no value
        // and this list stays empty.
        for (const std::string& file : device.liesUpon.value_or(std::vector<std::string>()))
            device.pathsBelow.push_back(datastores.pathOf(file).text());
        // Only a snapshot has a fixed state that an id can stand for; the machine itself gets
        // none.
        if (moment) device.currentChangeId = moment->id();
    }
    return {};
}

// The two failures have codes of their own, so the caller can tell a lost snapshot from changes
// that are no longer known. An empty list of areas is a success: nothing has changed.
Rc visdkQueryChangedDiskAreas(VimBinding*, Reference snapshot, std::int32_t deviceKey,
                              const std::string& changeId, std::vector<vmExtent>& areas) {
    const std::shared_ptr<Moment> moment = momentOf(Inventory::of(snapshot));
    if (!moment) return failure(rc::snapshotGone, "the snapshot is gone");
    const std::optional<Areas> found = moment->areas(moment->targetOf(deviceKey), changeId);
    if (!found) return failure(rc::changesUnknown, "what has changed since then is not known any more");
    areas = *found;
    return {};
}

// Fills in the extents of each disk in turn and stops at the first failure; the disks before it
// keep their results.
Rc visdkCollectShapshotChangedDiskAreas(VimBinding* binding, Reference snapshot,
                                        std::vector<VmDiskDevice>& disks) {
    for (VmDiskDevice& disk : disks) {
        // A disk that can't tell changes is skipped with its extents untouched, unless the id is
        // "*", which is asked for in any case.
        if (!disk.changeTracking && disk.changeId != "*") continue;
        const Rc rc = visdkQueryChangedDiskAreas(binding, snapshot, static_cast<std::int32_t>(disk.key),
                                                 disk.changeId, disk.extents);
        if (rc.failed()) return rc;
        // Counted from zero, so that a second call with the same list doesn't add to the first.
        // The sum has the unit of the extents' counts.
        disk.changed = 0;
        for (const vmExtent& area : disk.extents) disk.changed += area.count;
    }
    return {};
}

// Without any setting: disks in the format qcow2 can tell, others can't.
Rc visdkGetChangeTrackingSupported(VimBinding* binding, Reference vm, bool& isSupported) {
    std::vector<MachineDisk> disks;
    Domain domain;
    const Rc rc = disksOfReference(binding, vm, disks, domain);
    isSupported = std::ranges::any_of(disks, &MachineDisk::canTellChanges);
    return rc;
}
// There is no switch to read: what is supported is also enabled, and visdkSetChangeTrackingEnabled
// accepts any setting without effect.
Rc visdkGetChangeTrackingEnabled(VimBinding* binding, Reference vm, bool& isEnabled) {
    return visdkGetChangeTrackingSupported(binding, vm, isEnabled);
}
Rc visdkSetChangeTrackingEnabled(VimBinding*, Reference, bool) {
    return {};
}

// Answers from the status bits that the list of disks already carries and asks the host nothing.
// Without a list all three are false.
Rc visdkVMHasIndependentORpRDMDisks(VimBinding*, Reference, bool& independent, bool& physicalMapping,
                                    const viEntry& machine, bool& tooLarge, std::int64_t) {
    std::uint8_t all = 0;
    if (machine.vmDiskListP)
        for (const VmDisk& disk : *machine.vmDiskListP)
            if (!(disk.status & VmDisk::excludedByUser)) all |= disk.status;
    independent = all & VmDisk::independent;
    physicalMapping = all & VmDisk::physicalMapping;
    tooLarge = all & VmDisk::tooLarge;
    return {};
}

}  // namespace zar
