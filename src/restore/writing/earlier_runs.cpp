/*
 * Judges what an interrupted restore has left at its destination and completes it. standingOf()
 * combines the notes of the restore with the date and size of the file on disk. joinNamesOfRuns()
 * asks the server for the names again, registers files that are whole so that further names can be
 * linked to them, and collects those still owed. These are fetched after the queries, through the
 * usual restore list.
 */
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
    // Dates count as equal when neither is before the other. The attributes that were read remain
    // in local for the caller.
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
    // Without notes the answer is Standing::other, as for a place that the restore has not
    // touched.
    switch (notes ? notes->find(fmGetFullName(getDestFileSpec(entry))) : Found::before) {
        case Found::ours:
            return Standing::whole;
        case Found::touched:
            // The note alone does not prove the content here, so date and size must both match the
            // backup.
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
    const bool hasNotes = spec.fileRun && spec.fileRun->notes;  // else all of it has just come
    const bool keepsFiles = forAll.replaceMode == Replace::no || spec.restoreIfNewer;
    // If files are protected and there are no notes, the restore's own files can't be told from
    // those of the user, so nothing is asked of the server.
    if (!spec.fileRun || (keepsFiles && !hasNotes)) return {};
    ObjectChoice choice(restObj, spec);
    const bool mayHaveLost = hasNotes && spec.fileRun->notes->mayHaveLost();
    // The server has told an earlier run of all, which asks in its end for what does not come in one piece.
    const auto isOwed = [&](const BackupObject& object, const restListEntry& entry, Standing standing) {
        // A file that is whole or was written since is not fetched again. An unproven one is, but
        // only if the notes say that something may have been lost.
        if (standing != Standing::other) return standing == Standing::unproven && mayHaveLost;
        if (fioCheckFileAccess(getDestFileSpec(entry)).failed()) return true;
        // Something older stands there. It is replaced only if all is to be replaced, and then if
        // it comes as a difference or its date or size is not that of the backup.
        return forAll.replaceMode == Replace::all && (object.record.isDelta() || !looksLike(entry));
    };
    std::vector<BackupObject> owed;
    const auto join = [&](BackupObject& object) -> Rc {
        const bool hasNames = object.attrib.dep.hardLinksHash & markOfNames;
        // Without notes nothing can be owed, so only files with several names matter.
        if (!hasNames && !hasNotes) return {};
        RestoredName place;
        if (keepsFiles &&
            (rpBuildOneFile(spec, object.hl, object.ll, place).failed() || choice.isHere(place)))
            return {};
        Rc told;
        // An object that is not wanted returns told: success goes on to the next one, a failure
        // ends the query.
        if (!choice.wants(object, told)) return told;
        if (rcIsExcluded(restObj, object.attrib)) return {};
        const restListEntry entry = choice.entryOf(object);
        const Standing standing = hasNotes           ? standingOf(entry)
                                  : looksLike(entry) ? Standing::whole
                                                     : Standing::other;
        // Further names may be linked only to a file that is known to be complete.
        if (standing == Standing::whole && hasNames)
            linkWrittenBefore(getDestFileSpec(entry), entry.attrib, *spec.fileRun);
        if (hasNotes && isOwed(object, entry, standing)) owed.push_back(object);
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
    // Returns success and not rc, which may still hold noMatch from the second query.
    if (owed.empty()) return {};
    const Replace mode = forAll.replaceMode.exchange(Replace::all);  // nobody's files are in their places
    for (BackupObject& object : owed)
        if (rc = rpAddFileEntry(restObj, spec, std::move(object)); rc.failed()) return rc;
    rc = rpProcessRestList(restObj, spec);
    forAll.replaceMode = mode;
    return rc;
}

}  // namespace zar
