/*
 * Collects directories while files are written and sets their dates in one pass at the end, one
 * caller at a time under the mutex.
 */
#include "restore/writing/restored_directories.h"

#include "base/trace/trace.h"
#include "filedata/attributes/attribute_setting.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "system/paths/path_parsing.h"

namespace zar {

void setDirectoryDate(const restListEntry& entry) {
    if (entry.attrib.dep.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT) return;
    fileSpec_t directory = fmResolved(getDestFileSpec(entry));
    const std::u16string name = fmGetFullName(directory);
    // The directory is reached through the folders of the run; find() supplies the handle in
    // directory.folder. Without a run, or outside its folders, the date is left alone.
    RestoreRun* const run = entry.spec->fileRun.get();
    if (!run || !run->folders.isInside(name) || run->folders.find(name, {}, directory.folder).failed())
        return;
    if (const Rc rc = fioSetDirAttrib(directory, entry.attrib); rc.failed())
        ZAR_TRACE(TR_RESTORE, "The date of '%s' could not be set: rc = %d\n", name, rc);
}

void RestoredDirectories::add(const restListEntry& entry) {
    const std::lock_guard lock(mutex_);
    (void)list_.rpAdd(entry);  // it is never being worked through
}

void RestoredDirectories::setDates(restoreSpec& spec) {
    const std::lock_guard lock(mutex_);
    for (std::size_t i = 0; i < list_.count(); ++i) {
        // A copy, pointed at the living request: the one it was added with may be gone, and
        // setDirectoryDate() reads entry.spec.
        restListEntry entry = list_.entry(i);
        entry.spec = &spec;
        setDirectoryDate(entry);
    }
    list_.clear();
}

}  // namespace zar
