#include "filedata/fio.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/files/long_path.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace_flags.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/attributes/change_mark.h"
#include "filedata/data_handle.h"
#include "filedata/same_files.h"
#include "filedata/stream_reader.h"
#include "filedata/stream_writer.h"
#include "platform/files/files.h"
#include "platform/files/mappings.h"
#include "platform/names/volume_names.h"
#include "system/codes.h"

namespace zar {

class fioHandle {
public:
    explicit fioHandle(std::unique_ptr<DataHandle> object) : object_(std::move(object)) { begin(); }

    void begin() {
        reader_.reset();
        writer_.reset();
        if (object_->reading())
            reader_.emplace(*object_);
        else
            writer_.emplace(*object_);
    }

    // After a failure a restored object must not look finished.
    Rc note(Rc rc) {
        failure_.note(rc);
        return rc;
    }

    std::unique_ptr<DataHandle> object_;
    std::optional<StreamReader> reader_;
    std::optional<StreamWriter> writer_;
    sendMarkerState ownMarker_;
    FirstFailure failure_;
};

void fioHandleClose::operator()(fioHandle* handle) const {
    delete handle;
}

Rc fioOpen(const fileSpec_t& spec, const attrib_t* attrib, OpenMode mode, fioHandlePtr& handle,
           RestoreRun* run) {
    const InstrInterval timed(InstrCategory::fileIo);
    if (handle) return fioResetHandleMarkers(*handle);
    const bool reading = mode == OpenMode::read || mode == OpenMode::readStatic;
    attrib_t found;
    Rc rc = attrib || !reading ? Rc() : fioGetAttrib(spec, found);
    std::unique_ptr<DataHandle> object;
    if (rc.ok()) rc = HlOpen(spec, attrib ? *attrib : found, mode, run, object);
    if (rc.failed()) return rc;
    // Who notes its dates now, and reads it, misses nothing that is written afterwards.
    if (reading && object->isFile()) settleDates(object->file.get());
    handle.reset(new fioHandle(std::move(object)));
    return {};
}

Rc fioResetHandleMarkers(fioHandle& handle) {
    return handle.writer_ ? handle.note(handle.writer_->expectPart()) : rc::accessDenied;
}

Rc fioRead(fioHandle& handle, std::span<std::uint8_t> room, std::size_t& count, sendMarkerState* marker) {
    const InstrInterval timed(InstrCategory::fileIo);
    count = 0;
    if (!handle.reader_) return rc::accessDenied;
    return handle.reader_->read(room, count, marker ? *marker : handle.ownMarker_);
}

Rc fioWrite(fioHandle& handle, ByteView bytes) {
    const InstrInterval timed(InstrCategory::fileIo);
    if (!handle.writer_) return rc::accessDenied;
    if (const Rc before = handle.failure_.result(); before.failed()) return before;
    return handle.note(handle.writer_->write(bytes));
}

Rc FileBackupCopy(fioHandle& source, fioHandle& target, const FileCopyNews& copied) {
    if (!source.reader_ || !target.writer_) return rc::accessDenied;
    const bool byKernel = !testFlag(TEST_ORIGFASTRESTORE) && !source.object_->spec.extras->dataSourceInUse &&
                          !target.object_->maker;
    if (byKernel) source.reader_->leaveFileData();
    target.object_->copiesFile = byKernel;
    constexpr std::size_t roomSize = 1 << 16;
    const auto memory = std::make_unique_for_overwrite<std::uint8_t[]>(roomSize);
    const std::span room(memory.get(), roomSize);
    std::size_t count = 0;
    Rc rc;
    while ((rc = fioRead(source, room, count)).ok()) {
        if (rc = fioWrite(target, room.first(count)); rc.failed()) return rc;
        if (!byKernel) rc = copied(count);
        const std::uint64_t size = source.reader_->leftOut();
        if (size > 0) rc = target.note(target.writer_->copyFileData(source.object_->file, size, copied));
        if (rc.failed()) return rc;
    }
    return rc == rc::finished ? rc::success : rc;
}

Rc fioStartFileDataBlock(fioHandle& handle, std::uint64_t size) {
    if (!handle.writer_) return rc::accessDenied;
    return handle.note(handle.writer_->beginFileData(size));
}

Rc fioRewind(fioHandle& handle) {
    if (!handle.reader_) return rc::accessDenied;
    const DataHandle& old = *handle.object_;
    std::unique_ptr<DataHandle> object;
    const Rc rc = HlOpen(old.spec, old.attrib, old.mode, old.run, object);
    if (rc.failed()) return rc;
    handle.reader_.reset();
    handle.object_ = std::move(object);
    handle.ownMarker_ = {};
    handle.begin();
    return {};
}

void fioWatchFileData(fioHandle& handle, FileDataWatch watch) {
    handle.object_->watch = std::move(watch);
}

bool fioPeek(const fioHandle& handle, std::span<std::uint8_t> room) {
    OVERLAPPED begin;
    DWORD count = 0;
    return ReadFile(handle.object_->file.get(), room.data(), static_cast<DWORD>(room.size()), &count,
                    &begin) &&
           count == room.size();
}

void fioMakeFileData(fioHandle& handle, std::unique_ptr<FileDataMaker> maker) {
    handle.object_->maker = std::move(maker);
}

Rc fioEndStream(fioHandle& handle, const FileHandle*& file) {
    if (!handle.writer_) return rc::accessDenied;
    static_cast<void>(handle.note(handle.writer_->end()));
    file = &handle.object_->file;
    return handle.failure_.result();
}

bool fioIsWhatStandsThere(fioHandle& handle) {
    const FileHandle* data = nullptr;
    return fioEndStream(handle, data).ok() && isWhatStandsThere(*handle.object_);
}

bool fioMayStandBeside(const fioHandle& handle, std::initializer_list<std::u16string_view> ends) {
    const std::u16string& name = handle.object_->openName;
    const std::u16string own = name.substr(name.rfind(u'\\') + 1);
    return std::ranges::any_of(ends, [&](std::u16string_view end) {
        return handle.object_->spec.folder->mayHave(std::u16string(own).append(end));
    });
}

std::vector<std::uint8_t> fioSecurityOf(const fioHandle& handle) {
    return handle.object_->security;
}

Rc fioClose(fioHandlePtr& handle, bool* stands) {
    const InstrInterval timed(InstrCategory::fileIo);
    if (stands) *stands = false;
    const fioHandlePtr closing = std::move(handle);
    if (!closing) return rc::notOpened;
    DataHandle& object = *closing->object_;
    if (closing->writer_) {
        static_cast<void>(closing->note(closing->writer_->end()));
        if (const Rc rc = closing->failure_.result(); rc.failed()) return rc;  // the object stays unfinished
    }
    const Rc rc = HlClose(object);
    if (stands) *stands = object.stands;
    return rc;
}

bool fioChangedWhileRead(const fioHandle& handle) {
    const DataHandle& object = *handle.object_;
    if (object.changed || object.isDirectory() || object.isRoot || !object.content.empty())
        return object.changed;
    return !fioHasSizeAndDate(object.file.get(), object.attrib.fileSize, object.attrib.dep.ftLastWriteTime);
}

bool fioIsWhatWasSeen(const fioHandle& handle) {
    const DataHandle& object = *handle.object_;
    const std::uint64_t names = object.attrib.dep.hardLinksHash;
    if (!(names & markOfNames)) return fioHasMark(object.file.get(), object.attrib.dep.changeMark);
    // The other mark of a file with several names changes with each that goes.
    BY_HANDLE_FILE_INFORMATION facts;
    if (!GetFileInformationByHandle(object.file.get(), &facts)) return false;
    const std::u16string folder = object.openName.substr(0, object.openName.rfind(u'\\') + 1);
    const std::uint64_t index = std::uint64_t{facts.nFileIndexHigh} << 32 | facts.nFileIndexLow;
    return fioMarkOfNames(fileSystemNumberOf(w32AddLongPathPrefix(folder)), index) == names;
}

bool fioOpenedWhatWasSeen(const fioHandle& handle) {
    const DataHandle& object = *handle.object_;
    return object.attrib.dep.hardLinksHash & markOfNames
               ? fioIsWhatWasSeen(handle)
               : fioHadMark(object.file.get(), object.attrib.dep.changeMark);
}

bool fioOnlyGrew(const fioHandle& handle) {
    const DataHandle& object = *handle.object_;
    if (object.changed || !object.isFile() || object.spec.extras->dataSourceInUse) return false;
    LARGE_INTEGER size;
    if (!GetFileSizeEx(object.file.get(), &size) ||
        static_cast<std::uint64_t>(size.QuadPart) < object.attrib.fileSize ||
        !SetFilePointerEx(object.file.get(), LARGE_INTEGER{}, nullptr, FILE_BEGIN))
        return false;
    std::vector<SparseRange> holes = handle.reader_->holes();
    if (!holes.empty() && largeHoles(object.file.get(), object.attrib.fileSize) != holes) return false;
    holes.push_back({object.attrib.fileSize, 0});
    std::vector<std::uint8_t> room(256 << 10);
    std::uint32_t checksum = 0;
    std::uint64_t at = 0;
    for (const SparseRange& hole : holes) {
        while (at < hole.offset) {
            DWORD done = 0;
            const auto wanted = static_cast<DWORD>(std::min<std::uint64_t>(hole.offset - at, room.size()));
            if (!ReadFile(object.file.get(), room.data(), wanted, &done, nullptr) || done == 0) return false;
            checksum = crc32c(std::span(room).first(done), checksum);
            at += done;
        }
        at = hole.end();
        const LARGE_INTEGER behind{static_cast<LONGLONG>(at)};
        if (!SetFilePointerEx(object.file.get(), behind, nullptr, FILE_BEGIN)) return false;
    }
    return checksum == object.checksum;
}

}  // namespace zar
