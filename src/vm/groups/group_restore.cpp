#include "vm/groups/group_restore.h"

#include "base/codes.h"
#include "vm/groups/codes.h"
#include "vm/groups/group_contents.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/server_groups.h"

namespace zar {
namespace {

// The last one, or the last one until a day.
Rc findGroup(vmAPISendData& api, const restoreSpec& spec, vmVAppDescription& description) {
    std::u16string name = spec.srcFileSpec.ll.str();
    if (name.starts_with(u'\\')) name.erase(0, 1);
    std::vector<GroupVersion> versions;
    if (const Rc rc = vmQueryGroups(api, name, versions); rc.failed()) return rc;
    const GroupVersion* wanted = nullptr;
    for (const GroupVersion& version : versions)
        if (spec.pitDate ? version.date <= *spec.pitDate : version.isLast) wanted = &version;
    return wanted ? vmVddkVerifyRestoreVApp(api, *wanted, description) : Rc(abortReason::noMatch);
}

Rc vmRestoreVAPP(restoreObj& restObj, const restoreSpec& spec) {
    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(restObj.sessP, api); rc.failed()) return rc;
    vmVAppDescription description;
    const Rc found = findGroup(*api, spec, description);
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    if (found.failed() || ended.failed()) return found.failed() ? found : ended;

    FirstFailure failure;
    for (const vmVAppVmRecord& machine : description.machines) {
        const VmObjectName backup = vmLeaderName(machine.fileSpace, fullLeaderHl, machine.name);
        fileSpec_t source;
        source.fs = backup.fs;
        source.hl = backup.hl;
        source.ll = backup.ll;
        restoreSpec one;
        one.initSpec(*restObj.sessP, source, std::nullopt, RestoreFunc::vm);
        one.pitDate = machine.date;
        Rc rc = rc::groupIncomplete;
        if (machine.date) {
            restoreSpec* const unit[] = {&one};
            rc = kindOf(one)->process(restObj, unit);
        }
        if (rc == rc::abortedByUser) return rc;
        failure.note(rc);
    }
    return failure.result();
}

}  // namespace

void GroupRestores::join(BackupKinds&, RestoreKinds& restores) {
    restores.kinds[RestoreFunc::vApp] = this;
}

Rc GroupRestores::buildList(restoreObj&, restoreSpec& spec) {
    spec.objectsAdded = true;
    return {};
}

Rc GroupRestores::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    for (const restoreSpec* const spec : unit)
        if (const Rc rc = vmRestoreVAPP(restObj, *spec); rc.failed()) return rc;
    return {};
}

}  // namespace zar
