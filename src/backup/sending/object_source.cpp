#include "backup/sending/object_source.h"

#include <array>

#include "backup/sending/sent_attributes.h"
#include "backup/sending/subfile_stage.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "platform/snapshots/sqlite_writer.h"

namespace zar {
namespace {

// Some special files have no attributes to compare. What a snapshot holds does not change, but parts of
// one may be the live files.
bool mayChange(const TxnItem& item) {
    constexpr std::uint16_t special = 0x28;  // of objectType::linkKind: no file of its own
    const fileSpec_t& spec = item.fileSpec;
    if (spec.bSnapshotRoot && !testFlag(TEST_SNAPSHOTCMPATTRIB)) return false;
    return (item.attrib.type & objectType::linkKind) != special;
}

}  // namespace

Rc FileSource::openFile(const fileSpec_t& spec, const TxnItem& item) {
    const OpenMode mode =
        item.serialization == Serialization::staticCopy ? OpenMode::readStatic : OpenMode::read;
    const Rc rc = fioOpen(spec, &item.attrib, mode, file_);
    if (rc.failed()) ZAR_TRACE(TR_GENERAL, "'%s' can't be opened; rc=%d\n", fmGetFullName(spec), rc);
    return rc;
}

Rc FileSource::open(const TxnItem& item) {
    subfile_ = subfileOf(deltas_, item);
    if (!subfile_) return openFile(item.fileSpec, item);
    if (subfile_->isDelta()) {
        fileSpec_t spec = item.fileSpec;
        ObjectExtras& extras = spec.extras.edit();
        extras.dataSourceFile = subfile_->deltaFile();
        extras.dataSourceSize = subfile_->deltaSize();
        extras.dataSourceInUse = true;
        return openFile(spec, item);
    }
    const Rc rc = openFile(item.fileSpec, item);
    if (rc.ok()) fioWatchFileData(*file_, [sent = subfile_](ByteView data) { sent->dataSent(data); });
    return rc;
}

bool FileSource::isOther(const TxnItem& item) const {
    return item.attrib.dep.changeMark != 0 && objectType::isFile(item.attrib.type) && mayChange(item) &&
           !(subfile_ && subfile_->isDelta()) && !fioOpenedWhatWasSeen(*file_);
}

bool FileSource::mayBeDatabase() const {
    std::array<std::uint8_t, 16> start;
    return subfile_ || !fioPeek(*file_, start) || sqliteFileOf(start) == SqliteFile::database;
}

Rc FileSource::close(const TxnItem& item, bool& changed) {
    changed = mayChange(item) && fioChangedWhileRead(*file_);
    // What a log was when it was opened, is whole.
    const bool takesMoments =
        item.serialization == Serialization::sharedDynamic || item.serialization == Serialization::dynamic;
    if (changed && takesMoments && fioOnlyGrew(*file_)) changed = false;
    // What is deleted then must be what was read.
    if (rowOf(item.kind).deletesLocal && mayChange(item) && objectType::isFile(item.attrib.type))
        changed |= !fioIsWhatWasSeen(*file_);
    return fioClose(file_);
}

// A file that changed is sent again, with the attributes that it has now.
Rc FileSource::settleChange(TxnItem& item) {
    const fileSpec_t& spec = item.fileSpec;
    const std::uint64_t sizeBefore = item.attrib.fileSize;
    const Rc rc = rereadAttributes(spec, item.attrib);
    if (rc == rc::notFound || rc == rc::pathNotFound) return rc::readFailed;
    if (rc.failed()) return rc;
    ZAR_TRACE(TR_GENERAL, "SendFileData: File has changed, returning RC_FILE_CHANGING for file: %s\n",
              fmGetFullName(spec));
    if (item.serialization == Serialization::sharedStatic && item.attrib.fileSize < sizeBefore)
        (void)nlMsgTextLog(1829, fmGetRealFullName(spec));
    return rc::fileChanging;
}

}  // namespace zar
