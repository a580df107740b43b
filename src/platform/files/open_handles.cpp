// The functions of files.h that take the handle of an open file.
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "platform/files/file_facts.h"
#include "platform/files/files.h"
#include "platform/files/open_file.h"
#include "platform/time.h"
#include "platform/volumes/volume_device.h"

using namespace zar;

namespace {

// The high half is widened before the shift, or its bits would be lost: low 1 and high 5 give
// 0x500000001.
std::uint64_t join(DWORD low, DWORD high) {
    return std::uint64_t{high} << 32 | low;
}

// The offset of an OVERLAPPED in the form that readAt() and writeAt() want: a pointer to it, or
// null for the file pointer. The pointer leads into this object, so a temporary one lasts just to
// the end of the call that it is made in.
struct Place {
    explicit Place(const OVERLAPPED* at) : given(at), offset(at ? join(at->Offset, at->OffsetHigh) : 0) {}
    const std::uint64_t* operator()() const { return given ? &offset : nullptr; }

    bool given;
    std::uint64_t offset;
};

// File systems give all that they have before they say that it is too little, and nobody else can write
// meanwhile. How long a file may be they tell of a hole, too; and those that give nothing in advance refuse a
// single byte. What the file was given before is a part of it, and stays; some have no end, and tell no size.
bool isTooMuch(int file, off_t at, off_t more) {
    constexpr off_t block = 512;  // of "st_blocks"
    struct statvfs facts;
    struct stat has;
    if (fstatvfs(file, &facts) != 0 || fstat(file, &has) != 0 || facts.f_frsize == 0 || facts.f_blocks == 0)
        return false;
    // All blocks of the file count as given: an empty file with 4 MiB of them that is to get 10
    // MiB lacks 6 MiB.
    const off_t missing = more - std::min<off_t>(more, has.st_blocks * block);
    // In units of f_frsize, as f_bfree is: 6 MiB in fragments of 4096 are 1536.
    if (static_cast<std::uint64_t>(missing) / facts.f_frsize <= facts.f_bfree) return false;
    // Tried on the last byte wanted. Too long is not too full, so false lets the caller's own
    // fallocate fail with the right reason.
    const bool isTooLong =
        fallocate(file, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, at + more - 1, 1) != 0 && errno == EFBIG;
    // Where not even one byte can be given in advance this answers false, and the caller's own try
    // brings the reason.
    return !isTooLong && fallocate(file, FALLOC_FL_KEEP_SIZE, at, 1) == 0;
}

// Zero and all ones both mean that the time is to stay, just as a null pointer does.
bool isGiven(const FILETIME* time) {
    return time && steps(*time) != 0 && steps(*time) != ~std::uint64_t{0};
}

DiskFile* diskFile(HANDLE handle) {
    return objectOf<DiskFile>(handle);
}

LARGE_INTEGER large(std::uint64_t value) {
    return {static_cast<LONGLONG>(value)};
}

// What is 0 stays as it is.
BOOL setBasicInfo(HANDLE handle, OpenFile& file, const void* information) {
    FILE_BASIC_INFO wanted;
    std::memcpy(&wanted, information, sizeof wanted);
    const auto time = [](LARGE_INTEGER value) {
        return fileTime(static_cast<std::uint64_t>(value.QuadPart));
    };
    const FILETIME creation = time(wanted.CreationTime), lastAccess = time(wanted.LastAccessTime),
                   lastWrite = time(wanted.LastWriteTime);
    if (!SetFileTime(handle, &creation, &lastAccess, &lastWrite)) return FALSE;
    if (wanted.FileAttributes == 0) return TRUE;
    // From here on the file may have extras of its own, which SetFileTime must read and no longer
    // take for empty.
    if (auto* const disk = dynamic_cast<DiskFile*>(&file)) disk->isNew(false);
    const int failed = writeAttributes(file.object(), wanted.FileAttributes);
    return failed == 0 || failWith(errorFromErrno(failed));
}

// The facts of an open file; false with the last error set.
bool ask(HANDLE handle, DirectoryEntry& entry) {
    OpenFile* file = openFile(handle);
    if (!file) return false;
    const DWORD error = describe(file->object(), entry);
    return error == 0 || failWith(error);
}

}  // namespace

// With an OVERLAPPED the handle must be a file, as only that has offsets here; without one
// anything that streams will do, such as a pipe. The count is given even after a failure.
BOOL ReadFile(HANDLE handle, void* buffer, DWORD count, DWORD* done, OVERLAPPED* at) {
    DWORD got = 0;
    const std::span<BYTE> room(static_cast<BYTE*>(buffer), count);
    bool good = false;
    if (at) {
        OpenFile* file = openFile(handle);
        good = file && file->readAt(room, got, Place(at)());
    } else {
        auto* stream = objectOf<StreamObject>(handle);
        good = stream && stream->read(room, got);
    }
    if (done) *done = got;
    return good;
}

BOOL WriteFile(HANDLE handle, const void* buffer, DWORD count, DWORD* done, OVERLAPPED* at) {
    DWORD put = 0;
    const std::span<const BYTE> bytes(static_cast<const BYTE*>(buffer), count);
    bool good = false;
    if (at) {
        OpenFile* file = openFile(handle);
        good = file && file->writeAt(bytes, put, Place(at)());
    } else {
        auto* stream = objectOf<StreamObject>(handle);
        good = stream && stream->write(bytes, put);
    }
    if (done) *done = put;
    return good;
}

BOOL FlushFileBuffers(HANDLE handle) {
    // A null object passes through the cast as null, and openFile() then sets the error.
    if (auto* const volume = dynamic_cast<VolumeDevice*>(objectOf(handle))) return volume->flush();
    OpenFile* file = openFile(handle);
    return file && file->flush();
}

DWORD SetFilePointer(HANDLE handle, LONG distance, LONG* distanceHigh, DWORD method) {
    // With a high half the low one is taken as unsigned, without it the sign counts: -1 alone is
    // one back, but with a high half of 0 it is 4294967295 ahead.
    const std::int64_t whole =
        distanceHigh
            ? static_cast<std::int64_t>(join(static_cast<DWORD>(distance), static_cast<DWORD>(*distanceHigh)))
            : distance;
    LARGE_INTEGER position;
    if (!SetFilePointerEx(handle, {whole}, &position, method)) return INVALID_SET_FILE_POINTER;
    if (distanceHigh) *distanceHigh = static_cast<LONG>(position.QuadPart >> 32);
    SetLastError(ERROR_SUCCESS);  // all ones may be a good answer
    return static_cast<DWORD>(position.QuadPart);
}

BOOL SetFilePointerEx(HANDLE handle, LARGE_INTEGER distance, LARGE_INTEGER* position, DWORD method) {
    OpenFile* file = openFile(handle);
    std::uint64_t reached = 0;
    if (method > FILE_END) return failWith(ERROR_INVALID_PARAMETER);
    if (!file || !file->seek(distance.QuadPart, method, reached)) return FALSE;
    if (position) *position = large(reached);
    return TRUE;
}

BOOL SetEndOfFile(HANDLE handle) {
    OpenFile* file = openFile(handle);
    return file && file->cutHere();
}

DWORD GetFileSize(HANDLE handle, DWORD* high) {
    LARGE_INTEGER size;
    if (!GetFileSizeEx(handle, &size)) return INVALID_FILE_SIZE;
    if (high) *high = static_cast<DWORD>(size.QuadPart >> 32);
    // A size whose low half is 0xFFFFFFFF looks like INVALID_FILE_SIZE; the cleared error tells
    // the two apart.
    SetLastError(ERROR_SUCCESS);
    return static_cast<DWORD>(size.QuadPart);
}

BOOL GetFileSizeEx(HANDLE handle, LARGE_INTEGER* size) {
    OpenFile* file = openFile(handle);
    std::uint64_t bytes = 0;
    if (!file || !file->size(bytes)) return FALSE;
    *size = large(bytes);
    return TRUE;
}

DWORD GetFileType(HANDLE handle) {
    KernelObject* object = objectOf(handle);
    if (!object) return FILE_TYPE_UNKNOWN;
    // FILE_TYPE_UNKNOWN can be an answer as well as a failure, so the last error has to be
    // cleared.
    SetLastError(ERROR_SUCCESS);
    const auto* file = dynamic_cast<OpenFile*>(object);
    if (!file) return dynamic_cast<StreamObject*>(object) ? FILE_TYPE_PIPE : FILE_TYPE_UNKNOWN;
    switch (file->type()) {
        case S_IFCHR:
            // A whiteout is a character device in form only and counts as a file on disk.
            if (isWhiteout(file->object())) return FILE_TYPE_DISK;
            [[fallthrough]];
        case S_IFBLK:
            return FILE_TYPE_CHAR;
        case S_IFIFO:
        case S_IFSOCK:
            return FILE_TYPE_PIPE;
        default:
            return FILE_TYPE_DISK;
    }
}

BOOL GetFileTime(HANDLE handle, FILETIME* creation, FILETIME* lastAccess, FILETIME* lastWrite) {
    DirectoryEntry entry;
    if (!ask(handle, entry)) return FALSE;
    if (creation) *creation = entry.creationTime;
    if (lastAccess) *lastAccess = entry.lastAccessTime;
    if (lastWrite) *lastWrite = entry.lastWriteTime;
    return TRUE;
}

BOOL SetFileTime(HANDLE handle, const FILETIME* creation, const FILETIME* lastAccess,
                 const FILETIME* lastWrite) {
    OpenFile* file = openFile(handle);
    if (!file) return FALSE;
    const ObjectRef object = file->object();
    // The creation time goes into the extras, as Linux has no call that sets it; the other two go
    // to the object itself.
    if (isGiven(creation)) {
        // Given together and equal, the creation time needs no place of its own.
        const bool link = file->type() == S_IFLNK;
        // An equal write time leaves 0 in the extras, which also takes away a different creation
        // time kept there before.
        const bool ordinary = isGiven(lastWrite) && *creation == *lastWrite;
        auto* const disk = dynamic_cast<DiskFile*>(file);
        // A new file has no extras yet, which saves reading them.
        FileExtras extras = disk && disk->isNew() ? FileExtras() : readExtras(object, link);
        const std::uint64_t wanted = ordinary ? 0 : steps(*creation);
        if (extras.creationTime != wanted) {
            // Even a failed write may leave something behind, so from now on the extras have to be
            // read.
            if (disk) disk->isNew(false);
            extras.creationTime = wanted;
            if (const int failed = writeExtras(object, link, extras)) return failWith(errorFromErrno(failed));
        }
    }
    timespec times[2] = {};
    // UTIME_OMIT makes the kernel leave a time alone; without it the zeros would set 1970.
    times[0].tv_nsec = times[1].tv_nsec = UTIME_OMIT;
    if (isGiven(lastAccess)) times[0] = timespecOf(steps(*lastAccess));
    if (isGiven(lastWrite)) times[1] = timespecOf(steps(*lastWrite));
    const bool nothing = times[0].tv_nsec == UTIME_OMIT && times[1].tv_nsec == UTIME_OMIT;
    return nothing || object.setTimes(times) == 0 || failWithErrno();
}

BOOL LockFile(HANDLE handle, DWORD offset, DWORD offsetHigh, DWORD count, DWORD countHigh) {
    OVERLAPPED at{offset, offsetHigh};
    return LockFileEx(handle, LOCKFILE_FAIL_IMMEDIATELY | LOCKFILE_EXCLUSIVE_LOCK, 0, count, countHigh, &at);
}

BOOL UnlockFile(HANDLE handle, DWORD offset, DWORD offsetHigh, DWORD count, DWORD countHigh) {
    OVERLAPPED at{offset, offsetHigh};
    return UnlockFileEx(handle, 0, count, countHigh, &at);
}

BOOL LockFileEx(HANDLE handle, DWORD flags, DWORD, DWORD count, DWORD countHigh, OVERLAPPED* at) {
    DiskFile* file = diskFile(handle);
    // A null OVERLAPPED gives offset 0. Waiting is for locks held elsewhere: a range that
    // conflicts with one of this same handle is refused at once in either case.
    return file && file->lock(Place(at).offset, join(count, countHigh), flags & LOCKFILE_EXCLUSIVE_LOCK,
                              !(flags & LOCKFILE_FAIL_IMMEDIATELY));
}

BOOL UnlockFileEx(HANDLE handle, DWORD, DWORD count, DWORD countHigh, OVERLAPPED* at) {
    DiskFile* file = diskFile(handle);
    return file && file->unlock(Place(at).offset, join(count, countHigh));
}

BOOL GetFileInformationByHandle(HANDLE handle, BY_HANDLE_FILE_INFORMATION* out) {
    DirectoryEntry entry;
    if (!ask(handle, entry)) return FALSE;
    giveFacts(entry, *out);
    // Windows has 32 bits here, so the upper half of a longer volume number is dropped.
    out->dwVolumeSerialNumber = static_cast<DWORD>(entry.volume);
    // A folder's link count on Linux often counts its subfolders, so it gets 1.
    out->nNumberOfLinks = entry.attributes & FILE_ATTRIBUTE_DIRECTORY ? 1 : entry.links;
    out->nFileIndexHigh = static_cast<DWORD>(entry.fileIndex >> 32);
    out->nFileIndexLow = static_cast<DWORD>(entry.fileIndex);
    return TRUE;
}

BOOL GetFileInformationByHandleEx(HANDLE handle, FILE_INFO_BY_HANDLE_CLASS what, void* information,
                                  DWORD size) {
    DirectoryEntry entry;
    if (!ask(handle, entry)) return FALSE;
    const auto answer = [&](const auto& record) -> BOOL {
        if (size < sizeof record) return failWith(ERROR_INSUFFICIENT_BUFFER);
        std::memcpy(information, &record, sizeof record);
        return TRUE;
    };
    const auto time = [](FILETIME value) { return large(steps(value)); };
    switch (what) {
        case FileBasicInfo:
            return answer(FILE_BASIC_INFO{time(entry.creationTime), time(entry.lastAccessTime),
                                          time(entry.lastWriteTime), time(entry.changeTime),
                                          entry.attributes});
        case FileStandardInfo:
            // No link left means that the name is gone and the file lives by its handles: that is
            // reported as a pending deletion.
            return answer(FILE_STANDARD_INFO{large(entry.allocated), large(entry.size), entry.links,
                                             entry.links == 0,
                                             (entry.attributes & FILE_ATTRIBUTE_DIRECTORY) != 0});
        case FileAttributeTagInfo:
            return answer(FILE_ATTRIBUTE_TAG_INFO{entry.attributes, entry.reparseTag});
        // This class can be set, not asked for, and ends in the same error as an unknown one.
        case FileAllocationInfo:
            break;
    }
    return failWith(ERROR_INVALID_PARAMETER);
}

BOOL SetFileInformationByHandle(HANDLE handle, FILE_INFO_BY_HANDLE_CLASS what, const void* information,
                                DWORD size) {
    OpenFile* file = openFile(handle);
    if (!file) return FALSE;
    // A record that is too short falls through to the next test and is refused there as a wrong
    // parameter.
    if (what == FileBasicInfo && size >= sizeof(FILE_BASIC_INFO))
        return setBasicInfo(handle, *file, information);
    if (what != FileAllocationInfo || size < sizeof(FILE_ALLOCATION_INFO))
        return failWith(ERROR_INVALID_PARAMETER);
    FILE_ALLOCATION_INFO wanted;
    std::memcpy(&wanted, information, sizeof wanted);
    std::uint64_t now = 0;
    if (file->descriptor() < 0) return failWith(ERROR_NOT_SUPPORTED);
    if (!file->size(now)) return FALSE;
    // Counted from the end of the file: size 1000 and a wish of 5000 give 4000 more.
    const off_t more = wanted.AllocationSize.QuadPart - static_cast<off_t>(now);
    if (more > 0 && isTooMuch(file->descriptor(), static_cast<off_t>(now), more))
        return failWith(ERROR_DISK_FULL);
    // A smaller or equal wish succeeds without a change; nothing is cut off. FALLOC_FL_KEEP_SIZE
    // gives room without moving the end of the file.
    if (more <= 0 || fallocate(file->descriptor(), FALLOC_FL_KEEP_SIZE, static_cast<off_t>(now), more) == 0)
        return TRUE;
    return errno == EOPNOTSUPP ? failWith(ERROR_NOT_SUPPORTED) : failWithErrno();
}

BOOL SetFileShortNameW(HANDLE, const WCHAR*) {
    return failWith(ERROR_NOT_SUPPORTED);
}
