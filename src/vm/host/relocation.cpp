/*
 * Tells how far the disks of a running machine have been drawn into their own files, and sets that
 * going. visdkRelocateVM starts a block pull for disks without a job and hands out a task;
 * relocationOf adds up the jobs that run. Both read a fresh description through LiveMachine, so
 * the progress is kept by libvirt and not here.
 */
#include "vm/host/relocation.h"

#include <algorithm>

#include "vm/host/exports.h"
#include "vm/host/host.h"
#include "vm/host/machine_disks.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

struct LiveMachine {
    explicit LiveMachine(virDomain* domain)
        : text(virDomainGetXMLDesc(domain, 0)), tree(text ? text.get() : "") {}

    std::vector<std::string> targets() const {
        std::vector<std::string> names;
        for (const MachineDisk& disk : disksOf(tree.root(), nullptr)) names.push_back(disk.target);
        return names;
    }
    // Looks at all disks together: one with a source below it is enough. A backingStore without a
    // source is the end of a chain.
    bool readsFromElsewhere() const {
        const std::vector<XmlNode> disks = tree.root()["devices"].all("disk");
        return std::ranges::any_of(disks,
                                   [](const XmlNode& disk) { return bool(disk["backingStore"]["source"]); });
    }

    // Must stand before `tree`, which is parsed from it.
    const LibvirtText text;
    const XmlTree tree;
};

// False when no job runs, and also when libvirt can't tell.
bool jobOf(virDomain* domain, const std::string& target, virDomainBlockJobInfo& info) {
    info = {};
    return virDomainGetBlockJobInfo(domain, target.c_str(), &info, 0) == 1;
}

}  // namespace

Relocation relocationOf(virDomain* domain) {
    const LiveMachine machine(domain);
    Relocation relocation;
    unsigned long long done = 0, all = 0;
    for (const std::string& target : machine.targets())
        if (virDomainBlockJobInfo info; jobOf(domain, target, info)) {
            relocation.runs = true;
            done += info.cur;
            all += info.end;
        }
    // No job alone proves nothing: without a description there would be no targets either, and a
    // pull may not have begun.
    relocation.isWhole = !relocation.runs && machine.text && !machine.readsFromElsewhere();
    // Jobs at 30 of 100 and 50 of 300 give 80 * 100 / 400 = 20. Jobs that have no size yet give 0.
    relocation.percent = relocation.isWhole ? 100 : all == 0 ? 0 : static_cast<int>(done * 100 / all);
    return relocation;
}

// Its disks lie in their datastore already. What others have for them comes there; one that is on its way
// goes on.
Rc visdkRelocateVM(VimBinding* binding, Reference vm, Reference, Reference& task, bool) {
    const Domain domain = Host::of(binding).domainOf(vm);
    if (!domain) return failure();
    if (virDomainIsActive(domain.get()) != 1)
        return failure(rc::hostRefused, "the disks of a machine move while it runs, and this one is off");
    const LiveMachine machine(domain.get());
    for (const std::string& target : machine.targets())
        if (virDomainBlockJobInfo info; !jobOf(domain.get(), target, info) && machine.readsFromElsewhere() &&
                                        virDomainBlockPull(domain.get(), target.c_str(), 0, 0) < 0)
            return failure();
    return visdkCreateTask(binding, vm, task, "relocate", "", false);
}

}  // namespace zar
