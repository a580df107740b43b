#include "vm/host/machines/machine_removal.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "base/codes.h"
#include "platform/processes/service_folder.h"
#include "vm/host/disks/disk_files.h"
#include "vm/host/disks/disks_in_use.h"
#include "vm/host/disks/half_copies.h"
#include "vm/host/disks/new_disk.h"
#include "vm/host/exports.h"
#include "vm/host/machines/moment.h"
#include "vm/host/machines/state_files.h"
#include "vm/host/services.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

// Has the definition of the machine that was replaced, which comes back when the new one goes; once its files
// are being deleted, a line for each of them.
std::string noteOf(virDomain* domain) {
    return stateFile(uuidOf(domain), "replaced");
}
bool canComeBack(const std::string& noted) {
    return noted.starts_with('<');
}
// Empty when there is none.
Rc readNote(const std::string& file, std::string& text) {
    std::ifstream in(file, std::ios::binary);
    std::error_code error;
    if (!in && (std::filesystem::exists(file, error) || error))
        return failure(rc::readFailed, file + " can't be read");
    text.assign(std::istreambuf_iterator<char>(in), {});
    return {};
}

// Then they are the same one. What it need not have may be missing in both.
bool shareDisks(const XmlNode& one, const XmlNode& other, virConnect* connection) {
    const std::vector<MachineDisk> ours = disksOf(one, connection), theirs = disksOf(other, connection);
    return std::ranges::any_of(ours, [&](const MachineDisk& disk) {
        return !disk.file.empty() && !disk.isAbsent &&
               std::ranges::find(theirs, disk.file, &MachineDisk::file) != theirs.end();
    });
}

// What goes with a machine, if nothing else uses it.
class Removal {
public:
    // `uuid`: of the machine, while it is defined. Without a list it is a new one, whose disks are its own.
    Removal(Host& host, const std::string& uuid, const std::vector<std::string>* wanted,
            std::vector<KeptFile>& kept)
        : connection_(host.connection.get()),
          datastores_(connection_),
          others_(connection_, uuid),
          wanted_(wanted),
          kept_(kept) {}

    // An image before what it lies upon.
    std::vector<std::string> disksThatGo(const XmlNode& machine) {
        std::vector<std::string> chosen;
        for (const MachineDisk& disk : disksOf(machine, connection_)) {
            if (disk.isAbsent) continue;
            std::vector<std::string> files{disk.file};
            if (wanted_)  // it may have become a snapshot of the one that is listed
                std::ranges::copy(disk.liesUpon().value_or(std::vector<std::string>()),
                                  std::back_inserter(files));
            for (const std::string& file : files) {
                if (file.empty() || file.starts_with(targetsFolder() + '/')) continue;
                if (wanted_ && std::ranges::find(*wanted_, datastores_.pathOf(file).text()) == wanted_->end())
                    kept_.push_back({file, "neither is it in this backup, nor has a restore made it"});
                else
                    chosen.push_back(file);
            }
        }
        return chosen;
    }

    void remove(const std::vector<std::string>& files) {
        for (const std::string& file : files)
            if (mayRemove(file)) removeDisk(connection_, file);
    }

    // Each file of a machine that is deleted is asked about here.
    bool mayRemove(const std::string& file) {
        const FileUse use = others_.of(file);
        if (use.answer == FileUse::onlyOurs) return true;
        if (use.answer == FileUse::unknown && !wanted_) return true;  // nobody can know it yet
        kept_.push_back({file, use.why});
        return false;
    }

private:
    virConnect* const connection_;
    const Datastores datastores_;
    const DisksInUse others_;
    const std::vector<std::string>* const wanted_;
    std::vector<KeptFile>& kept_;
};

// Of its firmware; empty when it has none.
std::string variablesOf(const XmlNode& machine) {
    const std::string file = variablesIn(machine);
    std::error_code error;
    return std::filesystem::exists(file, error) ? file : "";
}

// What a machine has got under one of these names since stays.
void removeNoted(Host& host, virDomain* domain, std::vector<KeptFile>& kept) {
    const std::string note = noteOf(domain);
    const std::vector<std::string> files = linesOf(note);
    Removal(host, "", &files, kept).remove(files);
    for (const Snapshot& one : listed<Snapshot, virDomainListAllSnapshots>(domain))
        (void)virDomainSnapshotDelete(one.get(), VIR_DOMAIN_SNAPSHOT_DELETE_METADATA_ONLY);
    for (const Checkpoint& one : listed<Checkpoint, virDomainListAllCheckpoints>(domain))
        (void)virDomainCheckpointDelete(one.get(), VIR_DOMAIN_CHECKPOINT_DELETE_METADATA_ONLY);
    (void)removeFile(note);
}

}  // namespace

Rc removeMachine(Host& host, virDomain* domain, const std::vector<std::string>* disks,
                 std::vector<KeptFile>& kept) {
    const XmlTree tree = descriptionOf(domain, nextStart);
    if (!tree.root()) return failure();
    // The machine that it was before would go as well.
    const std::string note = noteOf(domain);
    std::string replaced;
    if (const Rc rc = readNote(note, replaced); rc.failed()) return rc;
    if (virDomainIsActive(domain) == 1) (void)virDomainDestroy(domain);
    (void)Moment::cleanUp(host, domain);
    HalfCopies(domain).removeUnused();
    // They go first: who was interrupted finds the rest by the machine.
    Removal removal(host, tree.root()["uuid"].text(), disks, kept);
    removal.remove(removal.disksThatGo(tree.root()));
    if (!replaced.empty() && !canComeBack(replaced)) removeNoted(host, domain, kept);
    const std::string variables = variablesOf(tree.root());

    if (canComeBack(replaced)) {
        if (!Domain(virDomainDefineXML(host.connection.get(), replaced.c_str()))) return failure();
        if (!variables.empty() && variables != variablesOf(XmlTree(replaced).root()) &&
            removal.mayRemove(variables))
            (void)removeFile(variables);
        (void)removeFile(note);
        return {};
    }
    const bool keepsVariables = !variables.empty() && !removal.mayRemove(variables);
    const unsigned all = VIR_DOMAIN_UNDEFINE_MANAGED_SAVE | VIR_DOMAIN_UNDEFINE_SNAPSHOTS_METADATA |
                         VIR_DOMAIN_UNDEFINE_CHECKPOINTS_METADATA |
                         (keepsVariables ? VIR_DOMAIN_UNDEFINE_KEEP_NVRAM : VIR_DOMAIN_UNDEFINE_NVRAM);
    // Whoever takes its place goes on with the keys in its TPM, which are in no backup. Older ones of libvirt
    // know no such flag.
    const bool isGone = (disks && virDomainUndefineFlags(domain, all | VIR_DOMAIN_UNDEFINE_KEEP_TPM) == 0) ||
                        virDomainUndefineFlags(domain, all) == 0 || virDomainUndefine(domain) == 0;
    if (isGone && !disks) {  // it was never whole: then nothing else is noted of it
        const std::filesystem::path turn = stateFile(tree.root()["uuid"].text(), "copies.turn");
        std::error_code error;
        std::filesystem::remove(turn, error);
        std::filesystem::remove(turn.parent_path(), error);
    }
    return isGone ? Rc() : failure();
}

Rc stepBack(virDomain* domain, const XmlNode& newer) {
    const std::string note = noteOf(domain);
    const LibvirtText text(virDomainGetXMLDesc(domain, VIR_DOMAIN_XML_INACTIVE | VIR_DOMAIN_XML_SECURE));
    if (!text || note.empty()) return failure();
    // Somebody was killed right behind this: it is the new one already.
    if (shareDisks(XmlTree(text.get()).root(), newer, virDomainGetConnect(domain))) return {};
    const std::string name = virDomainGetName(domain);
    if (virDomainIsActive(domain) != 0) return failure(rc::hostRefused, name + " runs");
    if (virDomainHasManagedSaveImage(domain, 0) != 0)
        return failure(rc::hostRefused, name + " is suspended to disk: start it once, and end it");
    return replaceStateFile(note, text.get());
}

Rc visdkDestroy(VimBinding* binding, Reference vm) {
    std::vector<KeptFile> kept;
    Host& host = Host::of(binding);
    const Domain domain = host.domainOf(vm);
    const Rc rc = domain ? removeMachine(host, domain.get(), nullptr, kept) : failure();
    for (const KeptFile& file : kept)
        log("The disk '" + file.name + "' of a deleted machine stays: " + file.why);
    return rc;
}

Rc visdkDestroyWithDisks(VimBinding* binding, Reference vm, const std::vector<std::string>& disks,
                         std::vector<KeptFile>& kept) {
    Host& host = Host::of(binding);
    const Domain domain = host.domainOf(vm);
    return domain ? removeMachine(host, domain.get(), &disks, kept) : failure();
}

Rc visdkForgetReplaced(VimBinding* binding, Reference vm, const std::vector<std::string>& disks,
                       std::vector<KeptFile>& kept) {
    Host& host = Host::of(binding);
    const Domain domain = host.domainOf(vm);
    if (!domain) return failure();
    HalfCopies(domain.get()).removeUnused();  // whole ones are the machine's own from now on
    const std::string note = noteOf(domain.get());
    std::string replaced;
    if (const Rc rc = readNote(note, replaced); rc.failed() || replaced.empty()) return rc;
    if (!canComeBack(replaced)) {  // who began with this was killed
        removeNoted(host, domain.get(), kept);
        return {};
    }
    const XmlTree tree(replaced);
    const XmlTree newer = descriptionOf(domain.get(), nextStart);
    if (!newer.root()) return failure();
    if (shareDisks(newer.root(), tree.root(), host.connection.get())) {
        (void)removeFile(note);  // it is that one again: who brought it back was killed
        return {};
    }
    // From now on it can't come back: it would lack what is gone already.
    std::vector<std::string> files = Removal(host, "", &disks, kept).disksThatGo(tree.root());
    if (const std::string variables = variablesOf(tree.root()); !variables.empty())
        files.push_back(variables);
    std::erase_if(files, [](const std::string& file) { return file.find('\n') != file.npos; });
    if (const Rc rc = replaceLines(note, files); rc.failed()) return rc;
    removeNoted(host, domain.get(), kept);
    return {};
}

}  // namespace zar
