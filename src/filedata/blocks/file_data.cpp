// The file's own data. It is read straight into the caller's room and written as it
// comes; of a sparse file the holes are left out again.
#include <algorithm>
#include <cstring>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "base/zeros.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/data_handle.h"
#include "platform/files/data_copy.h"
#include "platform/files/files.h"
#include "settings/client_options.h"

namespace zar {
namespace {

// Compares the bytes with themselves, shifted by one: if the first is 0 and each equals the next,
// all are 0. The test for an empty view has to come first, for `bytes[0]` and `size() - 1` need at
// least one byte.
bool isZero(ByteView bytes) {
    return bytes.empty() || areKnownZeros(bytes) ||
           (bytes[0] == 0 && std::memcmp(bytes.data(), bytes.data() + 1, bytes.size() - 1) == 0);
}

class FileData : public Mechanism {
public:
    using Mechanism::Mechanism;

    Rc beginRead(std::uint64_t& size) override;
    Rc read(std::span<std::uint8_t> room, std::size_t& count) override;
    Rc beginWrite(std::uint64_t size) override;
    Rc write(ByteView bytes) override;
    Rc copy(const FileHandle& from, std::uint64_t size, const FileCopyNews& copied) override;
    Rc end() override;

private:
    bool usesDataSource() const { return object_.spec.extras->dataSourceInUse; }
    SnapshotErrors snapshotErrors() const {
        const bool snapshot = object_.spec.volAliasInUse && object_.spec.space->volAliasId == 0;
        return snapshot ? SnapshotErrors::yes : SnapshotErrors::no;
    }
    Rc preallocate();
    Rc putData(ByteView bytes);
    Rc put(ByteView bytes);
    Rc cutHere();

    FileHandle source_;  // read in place of the object
    // Reading, the bytes handed out; writing, the bytes dealt with, skipped holes included. It
    // isn't reset when a further block begins.
    std::uint64_t position_ = 0;
    // It only moves forward, which is enough because `position_` never goes back while data is
    // put.
    std::size_t range_ = 0;  // of a sparse file, the one that comes next
    bool preallocated_ = false;
};

Rc FileData::beginRead(std::uint64_t& size) {
    const ObjectExtras& extras = *object_.spec.extras;
    // A root has no data. A data source brings its own size, since the size in the attributes is
    // that of the object.
    size = object_.isRoot ? 0 : usesDataSource() ? extras.dataSourceSize : object_.attrib.fileSize;
    if (!usesDataSource() || size == 0) return {};
    return psFileOpen(source_, extras.dataSourceFile, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING,
                      FILE_FLAG_SEQUENTIAL_SCAN);
}

Rc FileData::read(std::span<std::uint8_t> room, std::size_t& count) {
    if (testFlag(TEST_RETURNRC)) return testFlagNumber(TEST_RETURNRC);
    constexpr std::size_t kilobyte = 1024;
    // In kilobytes: 32 limits one read to 32768 bytes, and 0 sets no limit.
    if (const std::size_t most = object_.options->diskBuffSize * kilobyte)
        room = room.first(std::min(room.size(), most));
    const FileHandle& file = source_.isOpen() ? source_ : object_.file;
    DWORD done = 0;
    if (!object_.content.empty()) {
        // `position_` can't pass the end of the content, because `done` is never more than the
        // rest. At the end the rest is empty and the count 0, just as ReadFile tells the end of a
        // file.
        const ByteView rest = ByteView(object_.content).subspan(static_cast<std::size_t>(position_));
        done = static_cast<DWORD>(std::min(room.size(), rest.size()));
        std::copy_n(rest.begin(), done, room.begin());
    } else if (!ReadFile(file.get(), room.data(), static_cast<DWORD>(room.size()), &done, nullptr)) {
        const Rc rc = TransWin32RC(GetLastError(), u"FileRead(): ReadFile", snapshotErrors());
        return rc == rc::ioFailure ? rc::readFailed : rc;
    }
    count = done;
    position_ += done;
    // Carried on from piece to piece, over the bytes that were really delivered and not over the
    // whole room.
    object_.checksum = crc32c(room.first(done), object_.checksum);
    return {};
}

Rc FileData::beginWrite(std::uint64_t) {
    if (object_.isDirectory()) return rc::invalidParameter;
    // The object has to exist before anything can be reserved for it or written to it.
    if (const Rc rc = object_.create(); rc.failed()) return rc;
    // Only the first block reserves space; a further one goes on behind data that is already
    // there.
    return position_ == 0 ? preallocate() : Rc();
}

// A large file gets its place before the data comes: it lies together, and a disk that is
// too small tells at once.
Rc FileData::preallocate() {
    constexpr std::uint64_t usual = 10 << 20;
    constexpr std::uint64_t kilobyte = 1024;
    const std::uint64_t size = object_.attrib.fileSize;
    const std::int32_t given =
        testFlag(TEST_NTFSPREALLOCTHRESHOLD) ? testFlagNumber(TEST_NTFSPREALLOCTHRESHOLD) : -1;
    // The flag's number is in kilobytes: 64 makes the threshold 65536 bytes, and 0 lets files of
    // every size through. Without the flag, or with a negative number, it is 10485760 bytes. A
    // file of exactly the threshold is preallocated.
    const std::uint64_t threshold = given >= 0 ? static_cast<std::uint64_t>(given) * kilobyte : usual;
    if (size < threshold || object_.sparse || object_.copiesFile || testFlag(TEST_NTFSDISABLEPREALLOC))
        return {};
    const FILE_ALLOCATION_INFO wanted{{static_cast<LONGLONG>(size)}};
    preallocated_ =
        SetFileInformationByHandle(object_.file.get(), FileAllocationInfo, &wanted, sizeof wanted);
    const DWORD error = preallocated_ ? ERROR_SUCCESS : GetLastError();
    // Only errors that say the data can't fit end the restore. After another one `preallocated_`
    // stays false and the file is written without the reservation.
    const bool neverFits = error == ERROR_DISK_FULL || error == ERROR_FILE_TOO_LARGE;
    return neverFits ? TransWin32RC(error, u"FileOpen(): SetFileInformationByHandle") : Rc();
}

Rc FileData::put(ByteView bytes) {
    if (bytes.empty()) return {};
    OVERLAPPED at{static_cast<DWORD>(position_), static_cast<DWORD>(position_ >> 32)};
    DWORD done = 0;
    if (!WriteFile(object_.file.get(), bytes.data(), static_cast<DWORD>(bytes.size()), &done, &at)) {
        const Rc rc = TransWin32RC(GetLastError(), u"FileWrite(): WriteFile");
        // Only the general I/O failure becomes `writeFailed`; a more exact code goes to the caller
        // as it is.
        if (rc != rc::ioFailure) return rc;
        if (traceOn(TR_FILEOPS))
            static_cast<void>(
                errorLogWrite(formatNarrow("File IO Error on file '%s' from WriteFile\n", object_.name)));
        return rc::writeFailed;
    }
    position_ += done;
    // A write that succeeds with 0 bytes would otherwise call `put` with the same bytes again and
    // again.
    if (done == 0) return rc::diskFull;
    return put(bytes.subspan(done));  // of a part that is left the system says why
}

Rc FileData::write(ByteView bytes) {
    if (!object_.maker) return putData(bytes);
    // What arrives is then the maker's input; only what it makes of it is file data and goes on to
    // `putData`.
    return object_.maker->write(bytes, [this](ByteView made) { return putData(made); });
}

Rc FileData::copy(const FileHandle& from, std::uint64_t size, const FileCopyNews& copied) {
    Rc stopped;
    const DWORD error = copyFileData(from.get(), object_.file.get(), size, [&](std::uint64_t bytes) {
        stopped = copied(bytes);
        return stopped.ok();
    });
    // Asked before `error`, so that the caller gets its own reason for stopping and not the error
    // of a copy that was broken off.
    if (stopped.failed()) return stopped;
    if (error) return TransWin32RC(error, u"FileBackupCopy(): copyFileData", snapshotErrors());
    // `end` works from this position: left at 0, it would take a copied sparse file for an empty
    // one.
    position_ = size;
    return {};
}

// Cuts the bytes where ranges begin and end. With one range from 100 to 200, `position_` at 50 and
// 200 bytes to put, the parts are 50 bytes of hole, 100 of data and 50 of hole behind the last
// range. Zeros in a hole only move `position_`. The ranges have to be in ascending order.
Rc FileData::putData(ByteView bytes) {
    if (!object_.sparse) return put(bytes);
    const std::vector<SparseRange>& ranges = object_.ranges;
    while (!bytes.empty()) {
        while (range_ < ranges.size() && ranges[range_].end() <= position_) ++range_;
        // Behind the last range everything counts as hole, with no upper end.
        const bool last = range_ == ranges.size();
        const bool hole = last || position_ < ranges[range_].offset;
        const std::uint64_t until = last ? UINT64_MAX : hole ? ranges[range_].offset : ranges[range_].end();
        const ByteView part =
            bytes.first(static_cast<std::size_t>(std::min<std::uint64_t>(bytes.size(), until - position_)));
        bytes = bytes.subspan(part.size());
        // Somebody may have written there after the ranges were listed.
        if (hole && isZero(part))
            position_ += part.size();
        else if (const Rc rc = put(part); rc.failed())
            return rc;
    }
    return {};
}

// Ends the file where the data ends: behind a last hole, before what was allocated too much.
Rc FileData::cutHere() {
    const LARGE_INTEGER end{static_cast<LONGLONG>(position_)};
    // SetEndOfFile acts where the file pointer stands, so the pointer has to move first.
    const bool good =
        SetFilePointerEx(object_.file.get(), end, nullptr, FILE_BEGIN) && SetEndOfFile(object_.file.get());
    return good ? Rc() : TransWin32RC(GetLastError(), u"FileClose(): SetEndOfFile");
}

Rc FileData::end() {
    if (object_.reading()) return {};
    // The maker may still hand out bytes at its end. They have to be put before the length is
    // settled below.
    if (object_.maker)
        if (const Rc rc = object_.maker->end([this](ByteView made) { return putData(made); }); rc.failed())
            return rc;
    // A sparse file needs this each time, because a skipped last hole wrote nothing. A
    // preallocated one needs it only when fewer bytes came than its attributes promised.
    return object_.sparse || (preallocated_ && position_ < object_.attrib.fileSize) ? cutHere() : Rc();
}

}  // namespace

std::unique_ptr<Mechanism> newFileData(DataHandle& object) {
    const bool isOfService = object.spec.objType & (databaseOf::directory | databaseOf::certificates);
    // An object of a service is turned away only when it is read, as `newServiceData` takes it
    // then. On restore its type isn't asked.
    if (object.streamFormat || object.rawEncrypted() || (object.reading() && isOfService)) return nullptr;
    return std::make_unique<FileData>(object);
}

// Same mechanism as for ordinary data, under a block kind of its own. The type decides only on
// backup; on restore the block that arrived is taken.
template <std::uint32_t service>
std::unique_ptr<Mechanism> newServiceData(DataHandle& object) {
    if (object.reading() && !(object.spec.objType & service)) return nullptr;
    return std::make_unique<FileData>(object);
}
// The template's body is known only in this file, so a further service needs its own line here or
// it won't link.
template std::unique_ptr<Mechanism> newServiceData<databaseOf::directory>(DataHandle& object);
template std::unique_ptr<Mechanism> newServiceData<databaseOf::certificates>(DataHandle& object);

}  // namespace zar
