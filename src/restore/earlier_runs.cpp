/*
 * Compares entries of a restore with what lies at their destination, and links names of one file
 * that earlier runs wrote separately. joinNamesOfRuns() queries the server twice, for the source
 * pattern and for what is below it. Each answer goes to `join`, which filters by mark, choice and
 * exclusion and has standsAlready() confirm the file before it is linked.
 */
#include "restore/earlier_runs.h"

#include "filedata/attributes/attribute_reading.h"
#include "filedata/blocks/hard_links.h"
#include "platform/time.h"
#include "restore/object_choice.h"
#include "restore/restore_kind.h"
#include "settings/client_options.h"

namespace zar {

bool standsAlready(const restListEntry& entry) {
    attrib_t local;
    // Both orders of the comparison must give zero, so a difference in either direction makes the
    // file count as changed.
    return fioGetAttrib(getDestFileSpec(entry), local).ok() && local.fileSize == entry.attrib.fileSize &&
           !fioCmpWriteTime(entry.attrib, local) && !fioCmpWriteTime(local, entry.attrib);
}

bool writtenAfter(const restListEntry& entry, std::uint64_t moment) {
    DirectoryEntry local;
    // An entry that can't be read counts as not written, and so does a change at exactly `moment`.
    return fioReadEntry(getDestFileSpec(entry), local) == 0 && steps(local.changeTime) > moment;
}

Rc joinNamesOfRuns(restoreObj& restObj, restoreSpec& spec) {
    if (!spec.fileRun || restObj.shared.globalData->replaceMode == Replace::no || spec.restoreIfNewer)
        return {};
    ObjectChoice choice(restObj, spec);
    const bool excludes = restObj.options->inclExcl && restObj.options->inclExcl->restoreExcludes;
    const auto join = [&](BackupObject& object) -> Rc {
        if (!(object.attrib.dep.hardLinksHash & markOfNames)) return {};
        Rc told;
        if (!choice.wants(object, told)) return told;
        if (excludes && (object.attrib.flags & attribFlag::decision) == 0) return {};
        const restListEntry entry = choice.entryOf(object);
        if (standsAlready(entry)) linkWrittenBefore(getDestFileSpec(entry), entry.attrib, *spec.fileRun);
        return {};
    };
    fileSpec_t names = spec.srcFileSpec;
    const dsDate begun = spec.restart ? spec.restart->restStartTime : dsDate();  // there may be backups since
    Rc rc;
    for (const bool below : {false, true}) {
        // The second round asks below the source: with a backslash as delimiter, \docs becomes
        // \docs\*.
        if (below) names.hl = names.hl.str() + names.space->dirDelimiter + u'*';
        std::size_t unreadable = 0;  // the restore has named them
        rc = RestoreKind().query(restObj, spec,
                                 {.spec = names,
                                  .objType = ObjType::file,
                                  .node = spec.nodeName,
                                  .owner = spec.ownerName,
                                  .pitDate = spec.pitDate.value_or(begun)},
                                 join, unreadable);
        // Finding nothing in one round is no failure; the other may still have names.
        if (rc.failed() && rc != Rc(abortReason::noMatch)) return rc;
    }
    return {};
}

}  // namespace zar
