/*
 * Puts the database's file interface on Win32 calls. MachineDisk opens, removes and renames files
 * by name and hands out a MachineFile, which owns its handle and does the reading, writing, sizing
 * and locking. Reads and writes carry their own position, so they don't depend on where an earlier
 * call left the file pointer. Failures become result codes, with a full disk kept apart where
 * space is asked for or data is written.
 */
#include <algorithm>

#include "base/codes.h"
#include "base/files/files.h"
#include "localdb/codes.h"
#include "localdb/db_disk.h"
#include "platform/files/files.h"

namespace zar {

namespace {

// Keeps each length within the DWORD that ReadFile and WriteFile take: a span of 4 GiB cast whole
// would become 0.
constexpr std::size_t atOnce = 1u << 30;  // bytes in one call

// Far behind all data: the lock excludes other lockers, not readers.
constexpr OVERLAPPED lockPlace{.Offset = 0, .OffsetHigh = 0x40000000};

// Lets lock() open the file a second time, and lets it be renamed or deleted while it is open.
// Keeping others out is the work of the lock, not of the share mode.
constexpr DWORD shareAll = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;

// Splits the position into two halves: 0x100000010 becomes Offset 0x10 and OffsetHigh 1.
OVERLAPPED at(std::uint64_t position) {
    return {.Offset = static_cast<DWORD>(position), .OffsetHigh = static_cast<DWORD>(position >> 32)};
}

// Has to run directly after the call that failed, as a later call may replace the thread's error.
Rc lastFailure() {
    const DWORD error = GetLastError();
    return error == ERROR_DISK_FULL || error == ERROR_HANDLE_DISK_FULL ? rc::diskFull : rc::ioFailure;
}

// With OPEN_EXISTING a missing directory counts as a missing file, so both give notFound. With
// OPEN_ALWAYS a missing directory gives dbCannotOpen.
Rc open(std::u16string_view name, DWORD disposition, FileHandle& file) {
    const Rc rc = psFileOpen(file, name, GENERIC_READ | GENERIC_WRITE, shareAll, disposition);
    if (rc.ok() || rc == rc::notFound) return rc;
    return disposition == OPEN_EXISTING && rc == rc::pathNotFound ? rc::notFound : rc::dbCannotOpen;
}

class MachineFile : public DbFile {
public:
    MachineFile(FileHandle file, std::u16string_view name) : file_(std::move(file)), name_(name) {}

    // A short read is continued from where it stopped. When the file ends first the result is
    // finished, and the front of the span may already be overwritten.
    Rc read(std::uint64_t position, std::span<std::uint8_t> bytes) override {
        while (!bytes.empty()) {
            OVERLAPPED place = at(position);
            DWORD done = 0;
            if (!ReadFile(file_.get(), bytes.data(), static_cast<DWORD>(std::min(bytes.size(), atOnce)),
                          &done, &place))
                return GetLastError() == ERROR_HANDLE_EOF ? rc::finished : rc::ioFailure;
            if (done == 0) return rc::finished;
            bytes = bytes.subspan(done);
            position += done;
        }
        return {};
    }

    Rc write(std::uint64_t position, ByteView bytes) override {
        while (!bytes.empty()) {
            OVERLAPPED place = at(position);
            DWORD done = 0;
            if (!WriteFile(file_.get(), bytes.data(), static_cast<DWORD>(std::min(bytes.size(), atOnce)),
                           &done, &place))
                return lastFailure();
            // Without this, a call that succeeds but writes nothing would be repeated forever.
            if (done == 0) return rc::ioFailure;
            bytes = bytes.subspan(done);
            position += done;
        }
        return {};
    }

    Rc size(std::uint64_t& bytes) override {
        LARGE_INTEGER size;
        if (!GetFileSizeEx(file_.get(), &size)) return rc::ioFailure;
        bytes = static_cast<std::uint64_t>(size.QuadPart);
        return {};
    }

    Rc resize(std::uint64_t bytes) override {
        // SetEndOfFile cuts or extends the file at the file pointer, so the pointer has to be
        // moved first.
        if (!SetFilePointerEx(file_.get(), {static_cast<LONGLONG>(bytes)}, nullptr, FILE_BEGIN) ||
            !SetEndOfFile(file_.get()))
            return lastFailure();
        return {};
    }

    // Where space can't be had ahead, a full disk is met later.
    Rc reserve(std::uint64_t bytes) override {
        const FILE_ALLOCATION_INFO space{{static_cast<LONGLONG>(bytes)}};
        if (!SetFileInformationByHandle(file_.get(), FileAllocationInfo, &space, sizeof space) &&
            lastFailure() == rc::diskFull)
            return rc::diskFull;
        return {};
    }

    Rc sync() override { return FlushFileBuffers(file_.get()) ? Rc{} : lastFailure(); }

    Rc lock() override {
        OVERLAPPED place = lockPlace;
        if (!LockFileEx(file_.get(), LOCKFILE_EXCLUSIVE_LOCK | LOCKFILE_FAIL_IMMEDIATELY, 0, 1, 0, &place))
            return rc::dbLocked;
        // Between opening and locking, the name may have passed to another file, for example by
        // rename(). So the name is opened again and the file indexes are compared; a lock on a
        // file that no longer bears the name is reported as dbLocked.
        FileHandle named;
        BY_HANDLE_FILE_INFORMATION mine, its;
        const bool same =
            open(name_, OPEN_EXISTING, named).ok() && GetFileInformationByHandle(file_.get(), &mine) &&
            GetFileInformationByHandle(named.get(), &its) && mine.nFileIndexHigh == its.nFileIndexHigh &&
            mine.nFileIndexLow == its.nFileIndexLow;
        return same ? Rc{} : rc::dbLocked;
    }

private:
    FileHandle file_;
    const std::u16string name_;
};

class MachineDisk : public DbDisk {
public:
    Rc open(std::u16string_view name, Open how, std::unique_ptr<DbFile>& file) override {
        FileHandle handle;
        const Rc rc = zar::open(name, how == Open::existing ? OPEN_EXISTING : OPEN_ALWAYS, handle);
        if (rc.ok()) file = std::make_unique<MachineFile>(std::move(handle), name);
        return rc;
    }

    Rc remove(std::u16string_view name) override {
        if (DeleteFileW(std::u16string(name).c_str())) return {};
        const DWORD error = GetLastError();
        // A file that is already gone counts as removed, so a removal can be repeated.
        return error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND ? Rc{} : rc::ioFailure;
    }

    Rc rename(std::u16string_view from, std::u16string_view to) override {
        return MoveFileExW(std::u16string(from).c_str(), std::u16string(to).c_str(),
                           MOVEFILE_REPLACE_EXISTING)
                   ? Rc{}
                   : lastFailure();
    }

    Rc makePath(std::u16string_view directory) override { return psFileCreateDir(directory); }
};

}  // namespace

DbDisk& machineDisk() {
    static MachineDisk disk;
    return disk;
}

}  // namespace zar
