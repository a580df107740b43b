#include "vm/host/machines/relocation.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "vm/host/disks/disk_files.h"
#include "vm/host/disks/half_copies.h"
#include "vm/host/disks/made_disks.h"
#include "vm/host/disks/new_disk.h"
#include "vm/host/exports.h"
#include "vm/host/host.h"
#include "vm/host/machines/change_steps.h"
#include "vm/host/machines/machine_disks.h"
#include "vm/host/machines/state_files.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

struct MovingDisk {
    MachineDisk disk;
    bool readsFromElsewhere = false;
    bool isThere = false;  // its copy has all that it has, and gets what it writes
};

std::vector<MovingDisk> disksOfRunning(virDomain* domain) {
    std::vector<MovingDisk> moving;
    const XmlTree tree = descriptionOf(domain);
    const std::vector<XmlNode> nodes = tree.root()["devices"].all("disk");
    for (MachineDisk& disk : disksOf(tree.root(), virDomainGetConnect(domain))) {
        const auto node = std::ranges::find_if(
            nodes, [&](const XmlNode& one) { return one["target"].get("dev") == disk.target; });
        moving.push_back({std::move(disk), bool((*node)["backingStore"]["source"]),
                          (*node)["mirror"].get("ready") == "yes"});
    }
    return moving;
}

bool hasAnyJob(virDomain* domain, const std::string& target, virDomainBlockJobInfo& info) {
    info = {};
    return virDomainGetBlockJobInfo(domain, target.c_str(), &info, 0) == 1;
}
bool isMove(const virDomainBlockJobInfo& info) {
    return info.type == VIR_DOMAIN_BLOCK_JOB_TYPE_COPY || info.type == VIR_DOMAIN_BLOCK_JOB_TYPE_PULL;
}
bool jobOf(virDomain* domain, const std::string& target, virDomainBlockJobInfo& info) {
    return hasAnyJob(domain, target, info) && isMove(info);
}

// On a busy computer libvirt may take half a minute to notice that a backup has ended.
void awaitEndOfBackup(virDomain* domain, const std::string& target) {
    constexpr std::chrono::milliseconds longest = std::chrono::minutes(3), betweenLooks(100);
    const auto limit = std::chrono::steady_clock::now() + longest;
    virDomainBlockJobInfo info;
    while (hasAnyJob(domain, target, info) && !isMove(info) && std::chrono::steady_clock::now() < limit)
        std::this_thread::sleep_for(betweenLooks);
}

Rc copy(virDomain* domain, const MachineDisk& disk, const Datastore& place, Layout layout,
        HalfCopies& copies) {
    const std::string format = place.keepsFiles() ? "qcow2" : "raw";
    const std::string file = freeName(place.path, std::string(virDomainGetName(domain)) + '-' + disk.target,
                                      place.keepsFiles() ? ".qcow2" : "");
    const std::optional<std::uint64_t> size = sizeOf(domain, disk);
    if (!size) return failure();
    if (const Rc rc = copies.add(file); rc.failed()) return rc;
    if (const Rc rc = makeDisk(virDomainGetConnect(domain), place, file, format, *size, layout); rc.failed())
        return rc;
    if (const Rc rc = noteMade(virDomainGetConnect(domain), file); rc.failed()) return rc;
    XmlTree tree("<disk/>");
    tree.root().set("type", place.keepsFiles() ? "file" : "block");
    tree.root().add("driver").set("type", format);
    tree.root().add("source").set(place.keepsFiles() ? "file" : "dev", file);
    // Also of a machine that writes all the time the copy gets complete.
    constexpr unsigned flags = VIR_DOMAIN_BLOCK_COPY_REUSE_EXT | VIR_DOMAIN_BLOCK_COPY_TRANSIENT_JOB |
                               VIR_DOMAIN_BLOCK_COPY_SYNCHRONOUS_WRITES;
    if (virDomainBlockCopy(domain, disk.target.c_str(), tree.text().c_str(), nullptr, 0, flags) == 0)
        return {};
    const Rc rc = failure();
    copies.removeUnused();
    return rc;
}

// Also of work that has ended, and of which it will still note how.
bool libvirtKnowsJob(virDomain* domain, const std::string& target) {
    constexpr unsigned long unlimited = 0;
    return virDomainBlockJobSetSpeed(domain, target.c_str(), unlimited, 0) == 0 ||
           virGetLastErrorCode() != VIR_ERR_INVALID_ARG;
}

// What a disk lacked comes into the file that it is, where nobody finishes that: libvirt notices the end by
// itself, on a busy computer some time after QEMU has forgotten the work.
bool awaitEndOfPull(virDomain* domain) {
    constexpr std::chrono::milliseconds longest = std::chrono::minutes(1), betweenLooks(100);
    const auto limit = std::chrono::steady_clock::now() + longest;
    std::string over;  // the last disk of which libvirt has noted the end
    while (virDomainIsActive(domain) == 1) {
        const std::vector<MovingDisk> disks = disksOfRunning(domain);
        const auto reading = std::ranges::find_if(disks, &MovingDisk::readsFromElsewhere);
        if (reading == disks.end()) return true;
        const MachineDisk& disk = reading->disk;
        if (disk.target == over || !othersMayExchange(disk.file) || std::chrono::steady_clock::now() > limit)
            return false;
        if (!libvirtKnowsJob(domain, disk.target)) over = disk.target;
        std::this_thread::sleep_for(betweenLooks);
    }
    return false;
}

// From now on the machine works with the copy. What has changed since its last backup stays known.
bool finish(virDomain* domain, const MachineDisk& disk) {
    const std::string before = disk.identity();
    if (virDomainBlockJobAbort(domain, disk.target.c_str(), VIR_DOMAIN_BLOCK_JOB_ABORT_PIVOT) < 0)
        return false;
    const std::string file = stateFile(uuidOf(domain), "changes");
    ChangeSteps steps = ChangeSteps::read(file);
    for (const MovingDisk& moved : disksOfRunning(domain))
        if (moved.disk.target == disk.target) steps.hasMoved(disk.target, before, moved.disk.identity());
    if (!steps.last().empty()) (void)steps.write(file);
    return true;
}

}  // namespace

Relocation relocationOf(virDomain* domain) {
    Relocation relocation;
    unsigned long long done = 0, all = 0;
    bool readsFromElsewhere = false;
    for (const MovingDisk& moving : disksOfRunning(domain)) {
        virDomainBlockJobInfo info;
        if (jobOf(domain, moving.disk.target, info)) {
            done += info.cur;
            all += info.end;
            const bool isOver = moving.isThere && finish(domain, moving.disk);
            relocation.runs |= !isOver;
        } else {
            readsFromElsewhere |= moving.readsFromElsewhere;
        }
    }
    if (!relocation.runs && readsFromElsewhere) readsFromElsewhere = !awaitEndOfPull(domain);
    relocation.isWhole = !relocation.runs && !readsFromElsewhere && virDomainIsActive(domain) == 1;
    if (!relocation.runs) HalfCopies(domain).removeUnused();
    relocation.percent = relocation.isWhole ? 100 : all == 0 ? 0 : static_cast<int>(done * 100 / all);
    return relocation;
}

Rc cancelRelocation(virDomain* domain) {
    Rc rc;
    for (const MovingDisk& moving : disksOfRunning(domain)) {
        virDomainBlockJobInfo info;
        if (!jobOf(domain, moving.disk.target, info)) continue;
        if (virDomainBlockJobAbort(domain, moving.disk.target.c_str(), 0) < 0) rc = failure();
    }
    HalfCopies(domain).removeUnused();
    return rc;
}

// Disks that read from elsewhere become whole ones of this datastore; without one, where they are. One that
// is on its way goes on.
Rc visdkRelocateVM(VimBinding* binding, Reference vm, Reference datastore, Reference& task, bool thin) {
    Host& host = Host::of(binding);
    const Domain domain = host.domainOf(vm);
    if (!domain) return failure();
    HalfCopies copies(domain.get());
    copies.removeUnused();
    if (virDomainIsActive(domain.get()) != 1)
        return failure(rc::hostRefused, "the disks of a machine move while it runs, and this one is off");
    const Datastores datastores(host.connection.get());
    for (const MovingDisk& moving : disksOfRunning(domain.get())) {
        virDomainBlockJobInfo info;
        if (!moving.readsFromElsewhere) continue;
        awaitEndOfBackup(domain.get(), moving.disk.target);
        if (jobOf(domain.get(), moving.disk.target, info)) continue;
        const std::string name =
            datastore ? Inventory::of(datastore)->key : datastores.pathOf(moving.disk.file).datastore;
        const std::optional<Datastore> place = datastores.find(name);
        if (!place) return failure(rc::datastoreUnusable, "there is no datastore " + name);
        // libvirt finds the copy by its name. Where somebody could put another disk there, what this one
        // lacks comes into the file that the machine has open.
        if (place->keepsFiles() && othersMayExchange(place->path + "/new")) {
            if (datastores.pathOf(moving.disk.file).datastore != name)
                return failure(rc::datastoreUnusable,
                               "somebody else could exchange the disk while it moves to " + place->path);
            if (virDomainBlockPull(domain.get(), moving.disk.target.c_str(), 0, 0) < 0) return failure();
            continue;
        }
        if (const Rc rc =
                copy(domain.get(), moving.disk, *place, thin ? Layout::later : Layout::thick, copies);
            rc.failed())
            return rc;
    }
    return visdkCreateTask(binding, vm, task, "relocate", "", false);
}

}  // namespace zar
