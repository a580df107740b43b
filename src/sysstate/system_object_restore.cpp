#include "sysstate/system_object_restore.h"

#include <vector>

#include "base/codes.h"
#include "restore/request_steps.h"
#include "sysstate/state_restore.h"

namespace zar {
namespace {

Rc restoreObjects(restoreObj& restObj, const restoreSpec& spec) {
    std::vector<std::u16string> keywords;
    for (const SystemObject& object : systemObjects())
        if (spec.objectType & object.code) keywords.push_back(object.keyword);
    SystemStateRestore state(restObj.sessP);
    std::u16string unknown;
    if (const Rc rc = state.find(keywords, spec.pitDate, unknown); rc.failed()) return rc;
    restoreSpec files;
    Rc rc = state.request(std::nullopt, files);
    if (rc.ok()) rc = rpSetupRestSpec(restObj, files);
    if (rc.ok()) rc = rpPreRestoreProcessing(restObj, files);
    restoreSpec* const unit[] = {&files};
    if (rc.ok()) rc = ProcessRequest(restObj, unit);
    if (rc.failed()) return rc;
    return state.activate([&](const SystemObjectJob& job, Rc result) {
        restObj.notifyInfo.source = {{}, {}, u'\\' + job.object.keyword};
        restObj.notifyInfo.destination = restObj.notifyInfo.source;
        (void)restObj.report(result.ok() ? RestoreNews::restored : RestoreNews::failed, result);
    });
}

}  // namespace

void SystemObjectRestore::join(BackupKinds&, RestoreKinds& restores) {
    restores.kinds[RestoreFunc::systemObject] = this;
    restores.kinds[RestoreFunc::legacyObject] = this;
}

Rc SystemObjectRestore::buildList(restoreObj&, restoreSpec& spec) {
    spec.objectsAdded = true;
    return {};
}

Rc SystemObjectRestore::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    for (const restoreSpec* const spec : unit)
        if (const Rc rc = restoreObjects(restObj, *spec); rc.failed()) return rc;
    return {};
}

}  // namespace zar
