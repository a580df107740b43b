#include "restore/writing/earlier_runs.h"

#include "filedata/attributes/attribute_reading.h"
#include "filedata/blocks/hard_links.h"
#include "filedata/object_access.h"
#include "object/file_names.h"
#include "platform/files/restore_notes.h"
#include "restore/choosing/list_building.h"
#include "restore/choosing/object_choice.h"
#include "restore/receiving/batches.h"
#include "restore/restore_kind.h"
#include "restore/writing/object_questions.h"
#include "settings/client_options.h"

namespace zar {
namespace {

bool hasItsDate(const restListEntry& entry, attrib_t& local) {
    return fioGetAttrib(getDestFileSpec(entry), local).ok() && !fioCmpWriteTime(entry.attrib, local) &&
           !fioCmpWriteTime(local, entry.attrib);
}

bool looksLike(const restListEntry& entry) {
    attrib_t local;
    return hasItsDate(entry, local) && local.fileSize == entry.attrib.fileSize;
}

}  // namespace

Standing standingOf(const restListEntry& entry) {
    RestoreNotes* const notes = entry.spec->fileRun ? entry.spec->fileRun->notes.get() : nullptr;
    using Found = RestoreNotes::Found;
    attrib_t local;
    switch (notes ? notes->find(fmGetFullName(getDestFileSpec(entry))) : Found::before) {
        case Found::ours:
            return Standing::whole;
        case Found::touched:
            return looksLike(entry) ? Standing::whole : Standing::writtenSince;
        case Found::unproven:
            return Standing::unproven;
        case Found::unnoted:  // a file has its date before its name, and its data may come last
            return hasItsDate(entry, local) ? Standing::unproven : Standing::writtenSince;
        case Found::others:
            return Standing::writtenSince;
        case Found::nothing:
        case Found::before:
            break;
    }
    return Standing::other;
}

Rc joinNamesOfRuns(restoreObj& restObj, restoreSpec& spec) {
    QzcRestoreGlobalData& forAll = *restObj.shared.globalData;
    if (!spec.fileRun || forAll.replaceMode == Replace::no || spec.restoreIfNewer) return {};
    ObjectChoice choice(restObj, spec);
    const bool hasNotes = spec.fileRun->notes != nullptr;  // else all of it has just come
    const bool mayHaveLost = hasNotes && spec.fileRun->notes->mayHaveLost();
    std::vector<BackupObject> lost;
    const auto join = [&](BackupObject& object) -> Rc {
        const bool hasNames = object.attrib.dep.hardLinksHash & markOfNames;
        if (!hasNames && !mayHaveLost) return {};
        Rc told;
        if (!choice.wants(object, told)) return told;
        if (rcIsExcluded(restObj, object.attrib)) return {};
        const restListEntry entry = choice.entryOf(object);
        const Standing standing = hasNotes           ? standingOf(entry)
                                  : looksLike(entry) ? Standing::whole
                                                     : Standing::other;
        if (standing == Standing::whole && hasNames)
            linkWrittenBefore(getDestFileSpec(entry), entry.attrib, *spec.fileRun);
        const bool isGone =
            standing == Standing::other && fioCheckFileAccess(getDestFileSpec(entry)).failed();
        if (mayHaveLost && (isGone || standing == Standing::unproven)) lost.push_back(object);
        return {};
    };
    fileSpec_t names = spec.srcFileSpec;
    const dsDate begun = spec.restart ? spec.restart->restStartTime : dsDate();  // there may be backups since
    Rc rc;
    for (const bool below : {false, true}) {
        if (below) names.hl = names.hl.str() + names.space->dirDelimiter + u'*';
        std::size_t unreadable = 0;  // the restore has named them
        rc = RestoreKind().query(restObj, spec,
                                 {.spec = names,
                                  .objType = ObjType::file,
                                  .node = spec.nodeName,
                                  .owner = spec.ownerName,
                                  .pitDate = spec.pitDate.value_or(begun)},
                                 join, unreadable);
        if (rc.failed() && rc != Rc(abortReason::noMatch)) return rc;
    }
    if (lost.empty()) return {};
    const Replace mode = forAll.replaceMode.exchange(Replace::all);  // nothing else is in their places
    for (BackupObject& object : lost)
        if (rc = rpAddFileEntry(restObj, spec, std::move(object)); rc.failed()) return rc;
    rc = rpProcessRestList(restObj, spec);
    forAll.replaceMode = mode;
    return rc;
}

}  // namespace zar
