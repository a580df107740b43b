#include "restore/writing/object_place.h"

#include <algorithm>

#include "base/codes.h"
#include "filedata/attributes/attribute_comparison.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/attributes/attribute_setting.h"
#include "filedata/blocks/hard_links.h"
#include "object/file_names.h"
#include "platform/files/restore_notes.h"
#include "platform/files/run_time_files.h"
#include "restore/codes.h"
#include "restore/writing/database_logs.h"
#include "restore/writing/stub_access.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {

std::uint64_t mostInStream(const attrib_t& attrib) {
    constexpr std::uint64_t besides = 16 << 20, longest = std::uint64_t{1} << 62;
    // Old records have 32 bits for a size, and other programs what they like.
    const bool isUnsure =
        attrib.client == 2 || attrib.flags & (attribFlag::legacyDependent | attribFlag::unknownFormat);
    const std::uint64_t size = std::max(fioCalcStreamSize(attrib), attrib.dep.totalBackupStreamSize);
    return isUnsure || size > longest ? longest : size + size / 4 + besides;
}

// Newer files stay, also those that somebody saves while the restore runs. A log goes with its database.
static bool wasSavedMeanwhile(const restListEntry& entry) {
    if (!entry.spec->restoreIfNewer || entry.isDirectory() || !endOfLog(entry.destLl).empty()) return false;
    const fileSpec_t place = getDestFileSpec(entry);
    attrib_t local;
    if (fioGetAttrib(place, local).failed() || !fioCmpWriteTime(local, entry.attrib)) return false;
    if (entry.spec->databaseLogs) entry.spec->databaseLogs->stays(place, local);
    return true;
}

Rc FilePlace::open(const restListEntry& entry, OpenMode mode) {
    entry_ = &entry;
    isCompared_ = mode == OpenMode::writeCompared;
    left_ = mostInStream(entry.attrib);
    if (wasSavedMeanwhile(entry)) return rc::savedMeanwhile;
    const Rc rc = fioOpen(getDestFileSpec(entry), &entry.attrib, mode, file_, entry.spec->fileRun.get());
    if (rc.ok() && newMaker_) fioMakeFileData(*file_, newMaker_());
    return rc;
}

Rc FilePlace::write(ByteView bytes) {
    if (bytes.size() > left_) return rc::moreThanAnnounced;
    left_ -= bytes.size();
    return fioWrite(*file_, bytes);
}

// A folder that takes no new files has them written over, so that each is newer then.
static bool takesNewFiles(const restListEntry& entry) {
    constexpr int toWrite = 2;
    return _waccess(fmGetPathName(getDestFileSpec(entry)).c_str(), toWrite) == 0;
}

// What is there has the object's size and date. The same is left alone. While nobody has changed it since the
// backup saw it, the disk has damaged it: it is replaced. Anything else is somebody's work.
Rc FilePlace::compare(bool& stands) {
    const restoreSpec& spec = *entry_->spec;
    const fileSpec_t place = getDestFileSpec(*entry_);
    stands = fioIsWhatStandsThere(*file_);
    if (!stands) {
        attrib_t local;
        isOther_ = fioGetAttrib(place, local).ok() &&
                   (!fioIsStill(entry_->attrib, local) || (entry_->attrib.dep.changeMark & justChanged) != 0);
        return isOther_ ? rc::alreadyExists : rc::success;
    }
    file_.reset();
    if (spec.databaseLogs) spec.databaseLogs->isThere(place);
    if (!spec.fileRun) return {};
    linkWrittenBefore(place, entry_->attrib, *spec.fileRun);
    if (spec.fileRun->notes) spec.fileRun->notes->stands(fmGetFullName(place));
    return {};
}

Rc FilePlace::close(bool& stands) {
    const restoreSpec& spec = *entry_->spec;
    if (std::exchange(isCompared_, false))
        if (const Rc rc = compare(stands); rc.failed() || stands) return rc;
    isOther_ = false;
    if (spec.restoreIfNewer && takesNewFiles(*entry_)) {
        const FileHandle* data = nullptr;
        static_cast<void>(fioEndStream(*file_, data));  // all that takes time; fioClose tells if it fails
        stands = false;
        if (wasSavedMeanwhile(*entry_)) return file_.reset(), rc::savedMeanwhile;
    }
    const bool mayBeOfDatabase = mayBeDatabase(entry_->attrib) || !endOfLog(entry_->destLl).empty();
    Rc rc = mayBeOfDatabase && spec.databaseLogs
                ? spec.databaseLogs->close(
                      {getDestFileSpec(*entry_), spec.fileRun, entry_->comesAlong, entry_->isStaleLog}, file_,
                      stands)
                : fioClose(file_, &stands);
    if (rc == rc::privilegeNotHeld) rc = {};  // who may not give files away restores them as his own
    if (rc.ok()) psParvexOldStubAccessCheck(*entry_);
    if (rc.ok() && optGetCurrentOptions()->enable8dot3NameSupport)
        fioSetFileShortName(getDestFileSpec(*entry_), &entry_->attrib);
    return rc;
}

}  // namespace zar
