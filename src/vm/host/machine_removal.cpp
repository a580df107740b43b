/*
 * Takes virtual machines off a libvirt host together with their disks, and can bring back the
 * definition that a newer one replaced. The link between the steps is a note, a state file per
 * machine UUID that holds the older definition as XML. stepBack writes it before the switch,
 * removeMachine redefines the machine from it instead of undefining it, and visdkForgetReplaced
 * drops it together with the older definition's leftovers. Disks that are unwanted or in use are
 * not deleted but handed back through kept.
 */
#include "vm/host/machine_removal.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "vm/host/disk_files.h"
#include "vm/host/disks_in_use.h"
#include "vm/host/exports.h"
#include "vm/host/half_copies.h"
#include "vm/host/new_disk.h"
#include "vm/host/services.h"
#include "vm/host/state_files.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

// Empty when the UUID can't be read. textOf then finds no text, so removal goes on as if nothing
// had been replaced, while stepBack refuses.
std::string noteOf(virDomain* domain) {
    char uuid[VIR_UUID_STRING_BUFLEN] = "";
    return virDomainGetUUIDString(domain, uuid) == 0 ? stateFile(uuid, "replaced") : "";
}
// A file that is missing or can't be opened gives an empty string, which the callers take as
// "nothing was replaced".
std::string textOf(const std::string& file) {
    std::ifstream in(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

// A null wanted means every disk, an empty list means none. The list is compared by datastore
// path, but kept receives the file as the machine names it. With disks A and B, both unused, and
// only A wanted, A is removed and B lands in kept.
void removeDisks(Host& host, const XmlNode& machine, const std::string& uuid,
                 const std::vector<std::string>* wanted, std::vector<std::string>& kept) {
    const Datastores datastores(host.connection.get());
    const std::optional<DisksInUse> others = DisksInUse::of(host.connection.get(), uuid);
    for (const MachineDisk& disk : disksOf(machine, host.connection.get())) {
        if (disk.file.empty()) continue;
        const std::string path = datastores.pathOf(disk.file).text();
        const bool isWanted = !wanted || std::ranges::find(*wanted, path) != wanted->end();
        // When the use by others can't be found out, a caller with a list gets the disk kept, and
        // one without a list gets it removed.
        const bool isUsed =
            others ? others->has(disk.file) : wanted != nullptr;  // those of a new machine are ours
        if (isWanted && !isUsed)
            removeDisk(host.connection.get(), disk.file);
        else
            kept.push_back(disk.file);
    }
}

// The caller of a libvirt list function owns both the array and each object in it, so both are
// freed here. A failed listing returns -1: the loop is skipped and free gets a null pointer, which
// is harmless.
template <class Object, auto List, auto Delete, auto Free>
void forgetAll(virDomain* domain, unsigned onlyMetadata) {
    Object* found = nullptr;
    const int count = List(domain, &found, 0);
    for (int i = 0; i < count; ++i) {
        (void)Delete(found[i], onlyMetadata);
        Free(found[i]);
    }
    std::free(found);
}

}  // namespace

// Kept may already be filled when this returns a failure, as the disks are handled before the
// definition.
Rc removeMachine(Host& host, virDomain* domain, const std::vector<std::string>* disks,
                 std::vector<std::string>& kept) {
    // Read before anything is touched: the disks and the variables file are known only from this
    // text, and without it the machine stays as it is.
    const LibvirtText text(virDomainGetXMLDesc(domain, VIR_DOMAIN_XML_INACTIVE));
    if (!text) return failure();
    if (virDomainIsActive(domain) == 1) (void)virDomainDestroy(domain);
    HalfCopies(domain).removeUnused();
    // They go first: who was interrupted finds the rest by the machine.
    const XmlTree tree(text.get());
    removeDisks(host, tree.root(), tree.root()["uuid"].text(), disks, kept);

    const std::string note = noteOf(domain), replaced = textOf(note);
    if (!replaced.empty()) {
        // The older definition carries the same UUID, so libvirt puts it in place of the present
        // one and the machine lives on. If that fails, the note stays and the call can be
        // repeated.
        if (!Domain(virDomainDefineXML(host.connection.get(), replaced.c_str()))) return failure();
        std::error_code error;
        const std::string variables = tree.root()["os"]["nvram"].text();
        // Both definitions may name the same variables file, and then the restored machine still
        // needs it. Only a file that the older one doesn't name is deleted.
        if (!variables.empty() && variables != XmlTree(replaced).root()["os"]["nvram"].text())
            (void)removeFile(variables);
        std::filesystem::remove(note, error);
        return {};
    }
    constexpr unsigned all = VIR_DOMAIN_UNDEFINE_MANAGED_SAVE | VIR_DOMAIN_UNDEFINE_SNAPSHOTS_METADATA |
                             VIR_DOMAIN_UNDEFINE_CHECKPOINTS_METADATA | VIR_DOMAIN_UNDEFINE_NVRAM;
    // Plain undefine is the second try, for a host that refuses one of the flags.
    const bool isGone = virDomainUndefineFlags(domain, all) == 0 || virDomainUndefine(domain) == 0;
    return isGone ? Rc() : failure();
}

// Only writes the note; the definition itself is left for the caller to change.
Rc stepBack(virDomain* domain, const XmlNode& newer) {
    const std::string note = noteOf(domain);
    // Without the secure flag libvirt leaves out secrets such as display passwords, and a machine
    // restored from the note would lack them.
    const LibvirtText text(virDomainGetXMLDesc(domain, VIR_DOMAIN_XML_INACTIVE | VIR_DOMAIN_XML_SECURE));
    if (!text || note.empty()) return failure();
    virConnect* const connection = virDomainGetConnect(domain);
    // Somebody was killed right behind this: it is the new one already.
    const std::vector<MachineDisk> ours = disksOf(XmlTree(text.get()).root(), connection),
                                   theirs = disksOf(newer, connection);
    // One shared disk file is enough to tell that the switch has happened. Going on would
    // overwrite the note with the newer definition and lose the older one.
    if (std::ranges::find_first_of(ours, theirs, {}, &MachineDisk::file, &MachineDisk::file) != ours.end())
        return {};
    const std::string name = virDomainGetName(domain);
    // Compared with 0 rather than 1, so that an error, -1, refuses as well; the same holds for the
    // saved image below.
    if (virDomainIsActive(domain) != 0) return failure(rc::hostRefused, name + " runs");
    if (virDomainHasManagedSaveImage(domain, 0) != 0)
        return failure(rc::hostRefused, name + " is suspended to disk: start it once, and end it");
    return replaceStateFile(note, text.get());
}

Rc visdkDestroy(VimBinding* binding, Reference vm) {
    std::vector<std::string> kept;
    Host& host = Host::of(binding);
    const Domain domain = host.domainOf(vm);
    const Rc rc = domain ? removeMachine(host, domain.get(), nullptr, kept) : failure();
    // Without a list every disk is wanted, so one that was kept can only be in use.
    for (const std::string& file : kept)
        log("The disk '" + file + "' of a deleted machine stays: it is in use");
    return rc;
}

Rc visdkDestroyWithDisks(VimBinding* binding, Reference vm, const std::vector<std::string>& disks,
                         std::vector<std::string>& kept) {
    Host& host = Host::of(binding);
    const Domain domain = host.domainOf(vm);
    return domain ? removeMachine(host, domain.get(), &disks, kept) : failure();
}

Rc visdkForgetReplaced(VimBinding* binding, Reference vm, const std::vector<std::string>& disks,
                       std::vector<std::string>& kept) {
    Host& host = Host::of(binding);
    const Domain domain = host.domainOf(vm);
    if (!domain) return failure();
    const std::string note = noteOf(domain.get()), replaced = textOf(note);
    // No note counts as success, so calling this again does no harm.
    if (replaced.empty()) return {};
    const XmlTree tree(replaced);
    removeDisks(host, tree.root(), "", &disks, kept);
    // Only libvirt's records of snapshots and checkpoints go; the data in the disk files isn't
    // touched.
    forgetAll<virDomainSnapshotPtr, virDomainListAllSnapshots, virDomainSnapshotDelete,
              virDomainSnapshotFree>(domain.get(), VIR_DOMAIN_SNAPSHOT_DELETE_METADATA_ONLY);
    forgetAll<virDomainCheckpointPtr, virDomainListAllCheckpoints, virDomainCheckpointDelete,
              virDomainCheckpointFree>(domain.get(), VIR_DOMAIN_CHECKPOINT_DELETE_METADATA_ONLY);
    std::error_code error;
    const LibvirtText now(virDomainGetXMLDesc(domain.get(), VIR_DOMAIN_XML_INACTIVE));
    const std::string variables = tree.root()["os"]["nvram"].text();
    // If the present definition can't be read, the variables file stays, since it may still be the
    // one in use.
    if (now && !variables.empty() && variables != XmlTree(now.get()).root()["os"]["nvram"].text())
        (void)removeFile(variables);
    // Last, because the steps above are found through the note: after an interruption the next
    // call can go through them again.
    std::filesystem::remove(note, error);
    return {};
}

}  // namespace zar
