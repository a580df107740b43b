/*
 * Runs two kinds of restore on a machine's backup: a copy into the guest and a search by name
 * pattern. join() enters the one object for both, and process() picks by the function of each spec
 * and reads the wish from its extras. What happens is told through restObj.report(), whose failure
 * stops the work.
 */
#include "vm/files_back/machine_files.h"

#include "base/codes.h"
#include "platform/text/text.h"
#include "vm/files_back/codes.h"

namespace zar {
namespace {

void name(restoreObj& restObj, const std::string& path) {
    restObj.notifyInfo.source = {{}, {}, toUtf16(path)};
    restObj.notifyInfo.destination = restObj.notifyInfo.source;
}

Rc vmVddkFileCopyVM(restoreObj& restObj, const MachineFilesWish& wish) {
    if (!wish.way) return rc::invalidParameter;
    Rc stopped;
    FilesBackResult result;
    // The callback can only say stop, so the reason is kept in stopped; it goes before rc, which
    // may be no more than an echo of the stop.
    const auto progress = [&](const FilesBackResult& soFar) {
        stopped = restObj.report(RestoreNews::progress, {}, soFar.bytes);
        return stopped.ok();
    };
    FLRExtendedSummary summary(wish.machine, *restObj.sessP);
    summary.FLRStartExtendedSummaryTable();
    const Rc rc = bringFilesBack(*wish.way, wish.files, progress, result);
    // Comes before the returns below, so a table once begun is ended also when the copy failed or
    // was stopped.
    summary.FLRFinishExtendedSummaryTable(result, rc);
    if (stopped.failed()) return stopped;
    name(restObj, wish.files.source);
    if (rc.failed()) return restObj.report(RestoreNews::failed, rc);
    for (const std::string& text : tellFilesBack(result, toUtf8(wish.machine)))
        restObj.tellText(toUtf16(text));
    for (const auto* const places : {&result.failed, &result.unread})
        for (const std::string& place : *places) {
            name(restObj, place);
            if (const Rc told = restObj.report(RestoreNews::failed, rc::someFilesFailed); told.failed())
                return told;
        }
    // Single files that failed have been reported one by one; the copy as a whole still counts as
    // done.
    return {};
}

Rc vmVddkFileSearchVM(restoreObj& restObj, const MachineFilesWish& wish) {
    Rc stopped;
    const Rc rc = scanFiles(wish.files.source, wish.pattern, [&](const ScannedFile& file) {
        name(restObj, file.path);
        stopped = restObj.report(RestoreNews::searchFound);
        return stopped.ok();
    });
    return stopped.failed() ? stopped : rc;
}

}  // namespace

void MachineFiles::join(BackupKinds&, RestoreKinds& restores) {
    restores.kinds[RestoreFunc::vmFileCopy] = this;
    restores.kinds[RestoreFunc::vmFileSearch] = this;
}

Rc MachineFiles::buildList(restoreObj&, restoreSpec& spec) {
    // Nothing is looked up: the wish already says which files are meant.
    spec.objectsAdded = true;
    return {};
}

Rc MachineFiles::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    for (restoreSpec* const spec : unit) {
        const MachineFilesWish& wish = spec->extras.get<MachineFilesWish>();
        const Rc rc = spec->func == RestoreFunc::vmFileCopy ? vmVddkFileCopyVM(restObj, wish)
                                                            : vmVddkFileSearchVM(restObj, wish);
        if (rc.failed()) return rc;
    }
    return {};
}

}  // namespace zar
