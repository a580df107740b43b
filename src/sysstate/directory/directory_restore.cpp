#include "sysstate/directory/directory_restore.h"

#include "base/answer.h"
#include "base/codes.h"
#include "sysstate/directory/object_restore.h"

namespace zar {
namespace {

void name(restoreObj& restObj, std::u16string_view dn) {
    restObj.notifyInfo.source = {{}, {}, std::u16string(dn)};
    restObj.notifyInfo.destination = restObj.notifyInfo.source;
}

// 0 to replace it.
Rc askAbout(restoreObj& restObj, std::u16string_view dn) {
    std::atomic<Replace>& mode = restObj.shared.globalData->replaceMode;
    if (mode == Replace::yes || mode == Replace::all) return {};
    if (mode == Replace::no) return answer::skipThis;
    name(restObj, dn);
    const Rc answer = restObj.notify(RestoreNews::fileExists);
    if (answer == answer::yesToAll) mode = Replace::all;
    if (answer == answer::noToAll) mode = Replace::no;
    return answer == answer::replace || answer == answer::yesToAll ? rc::success : answer;
}

}  // namespace

void DirectoryRestore::join(BackupKinds&, RestoreKinds& restores) {
    restores.kinds[RestoreFunc::reanimate] = this;
    restores.kinds[RestoreFunc::directoryService] = this;
}

Rc DirectoryRestore::buildList(restoreObj&, restoreSpec& spec) {
    spec.objectsAdded = true;
    return {};
}

Rc DirectoryRestore::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    ADAdaptor domain;
    if (const Rc rc = connectToDomain(domain); rc.failed()) return rc;
    const DirectoryNews news{.restored =
                                 [&](std::u16string_view dn) {
                                     name(restObj, dn);
                                     (void)restObj.report(RestoreNews::restored);
                                 },
                             .failed =
                                 [&](std::u16string_view dn, Rc why, std::u16string_view) {
                                     name(restObj, dn);
                                     (void)restObj.report(RestoreNews::failed, why);
                                 },
                             .exists = [&](std::u16string_view dn) { return askAbout(restObj, dn); }};
    FirstFailure failure;
    for (restoreSpec* const spec : unit) {
        const DirectoryObjects& wanted = spec->extras.get<DirectoryObjects>();
        Rc rc;
        if (spec->func == RestoreFunc::reanimate) {
            rc = psTombstoneRestore(domain, wanted.name, news);
        } else {
            SavedDirectory copy;
            rc = readExported(wanted.folder, copy);
            if (rc.ok()) rc = psADRestore(domain, copy, wanted.name, news);
        }
        failure.note(rc);
        if (rc == rc::abortedByUser) break;
    }
    return failure.result();
}

}  // namespace zar
