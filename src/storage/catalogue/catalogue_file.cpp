#include "storage/catalogue/catalogue_file.h"

#include <sqlite3.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <new>
#include <string>
#include <vector>

#include "base/crc32.h"
#include "platform/files/mappings.h"
#include "platform/files/sqlite_calls.h"

namespace zar::catalogueFile {
namespace {

constexpr int shortestPage = 512;  // less is read of the header only
constexpr int reservedAt = 20;     // in the header: how many bytes a page keeps free
constexpr int longestHeader = 100;

sqlite3_vfs* system() {
    static sqlite3_vfs* const own = [] {
        sqlite3_vfs* const found = sqlite3_vfs_find(nullptr);
        found->xSetSystemCall(found, "fchown", reinterpret_cast<sqlite3_syscall_ptr>(giveEmptyLog));
        return found;
    }();
    return own;
}

// The system's file lies right behind ours.
struct CheckedFile {
    sqlite3_file base;
    bool hasChecks;
    struct Region {
        void* start;
        std::size_t size;
    };
    std::vector<Region> index;  // of the log: memory that is a file, and that processes share
    const char* name;           // SQLite's, as long as the file is open

    sqlite3_file* real() { return reinterpret_cast<sqlite3_file*>(this + 1); }
    static CheckedFile& of(sqlite3_file* file) { return *reinterpret_cast<CheckedFile*>(file); }
};

// A page that lies where another one belongs is as bad as a changed one.
std::uint32_t checksumOf(const std::uint8_t* page, int size, sqlite3_int64 offset) {
    const auto number = static_cast<std::uint32_t>(offset / size);
    return ~crc32c({page, static_cast<std::size_t>(size - reservedBytes)}, ~number);
}

void noteHeader(CheckedFile& file, const std::uint8_t* start, int size, sqlite3_int64 offset) {
    if (offset == 0 && size >= longestHeader) file.hasChecks = start[reservedAt] == reservedBytes;
}

int readPage(sqlite3_file* file, void* room, int size, sqlite3_int64 offset) {
    CheckedFile& self = CheckedFile::of(file);
    const int code = self.real()->pMethods->xRead(self.real(), room, size, offset);
    if (code == SQLITE_IOERR_CORRUPTFS) return SQLITE_IOERR_READ;  // else a disk that fails is a damaged file
    if (code != SQLITE_OK) return code;
    const auto* const page = static_cast<const std::uint8_t*>(room);
    noteHeader(self, page, size, offset);
    if (!self.hasChecks || size < shortestPage) return SQLITE_OK;
    std::uint32_t stored = 0;
    std::memcpy(&stored, page + size - reservedBytes, sizeof(stored));
    if (stored == checksumOf(page, size, offset)) return SQLITE_OK;
    // A page that was never written.
    const bool empty =
        stored == 0 && std::all_of(page, page + size, [](std::uint8_t byte) { return byte == 0; });
    return empty ? SQLITE_OK : SQLITE_IOERR_DATA;
}

int writePage(sqlite3_file* file, const void* bytes, int size, sqlite3_int64 offset) {
    CheckedFile& self = CheckedFile::of(file);
    // SQLite lends its own copy of the page, and leaves the reserved bytes to who asked for them.
    auto* const page = static_cast<std::uint8_t*>(const_cast<void*>(bytes));
    noteHeader(self, page, size, offset);
    if (self.hasChecks && size >= shortestPage) {
        const std::uint32_t sum = checksumOf(page, size, offset);
        std::memcpy(page + size - reservedBytes, &sum, sizeof(sum));
    }
    return self.real()->pMethods->xWrite(self.real(), bytes, size, offset);
}

// Hands a call on to the system's file.
template <auto method, class... Arguments>
int pass(sqlite3_file* file, Arguments... arguments) {
    sqlite3_file* const real = CheckedFile::of(file).real();
    return (real->pMethods->*method)(real, arguments...);
}

// SQLite would wait for a file system that refuses locks as for somebody who has them.
template <auto method, class... Arguments>
int lock(sqlite3_file* file, Arguments... arguments) {
    for (int tries = 0; tries < 2; ++tries) {
        errno = 0;
        const int code = pass<method, Arguments...>(file, arguments...);
        if (code != SQLITE_BUSY || errno != ENOLCK) return code;
    }
    return SQLITE_IOERR_LOCK;
}

int controlFile(sqlite3_file* file, int request, void* argument);

// Whether another catalogue was put into the folder. SQLite finds the log by its name: it belongs to the
// other one then.
bool hasMoved(sqlite3_file* file) {
    int moved = 0;
    (void)controlFile(file, SQLITE_FCNTL_HAS_MOVED, &moved);
    return moved != 0;
}

int controlFile(sqlite3_file* file, int request, void* argument) {
    const CheckedFile& self = CheckedFile::of(file);
    if (request == hasChecks)
        *static_cast<bool*>(argument) = self.hasChecks;
    else if (request == SQLITE_FCNTL_PERSIST_WAL && hasMoved(file))
        *static_cast<int*>(argument) = 1;  // it asks whether to leave the log
    else
        return pass<&sqlite3_io_methods::xFileControl, int, void*>(file, request, argument);
    return SQLITE_OK;
}

int closeChecked(sqlite3_file* file) {
    const int code = pass<&sqlite3_io_methods::xClose>(file);
    CheckedFile::of(file).~CheckedFile();
    return code;
}

// --- The log's index ---

int mapIndex(sqlite3_file* file, int region, int size, int extend, void volatile** memory) try {
    const int code = lock<&sqlite3_io_methods::xShmMap, int, int, int, void volatile**>(file, region, size,
                                                                                        extend, memory);
    if (code == SQLITE_IOERR_SHMSIZE && errno == EIO) return SQLITE_IOERR_WRITE;  // no lack of room
    if (code != SQLITE_OK || !*memory) return code;
    const CheckedFile::Region mapped{const_cast<void*>(*memory), static_cast<std::size_t>(size)};
    keepMapped(mapped.start, mapped.size);
    CheckedFile::of(file).index.push_back(mapped);
    return SQLITE_OK;
} catch (const std::bad_alloc&) {
    return SQLITE_NOMEM;
}

int unmapIndex(sqlite3_file* file, int remove) {
    CheckedFile& self = CheckedFile::of(file);
    self.index.clear();
    // SQLite would remove it by the name that the first connection had for it, whose folder may be closed.
    if (remove) (void)system()->xDelete(system(), (std::string(self.name) + "-shm").c_str(), 0);
    return pass<&sqlite3_io_methods::xShmUnmap, int>(file, 0);
}

// SQLite expects no failure there. On btrfs a full disk has no room for changes either.
bool canChangeIndex(sqlite3_file* file) {
    return std::ranges::all_of(CheckedFile::of(file).index, [](const CheckedFile::Region& region) {
        return canWriteMapped(region.start, region.size);
    });
}

// Who has such a lock writes to the index.
int lockIndex(sqlite3_file* file, int first, int count, int flags) {
    constexpr int firstOfReaders = 3, taken = SQLITE_SHM_LOCK | SQLITE_SHM_EXCLUSIVE;
    const int code = lock<&sqlite3_io_methods::xShmLock, int, int, int>(file, first, count, flags);
    if (code != SQLITE_OK || flags != taken || canChangeIndex(file)) return code;
    (void)pass<&sqlite3_io_methods::xShmLock, int, int, int>(file, first, count,
                                                             SQLITE_SHM_UNLOCK | SQLITE_SHM_EXCLUSIVE);
    if (first >= firstOfReaders) return SQLITE_BUSY;  // a reader does without a mark of its own
    const int answer = pass<&sqlite3_io_methods::xSync, int>(file, SQLITE_SYNC_NORMAL);
    return answer == SQLITE_OK ? SQLITE_IOERR_SHMSIZE : answer;  // full, or gone
}

// The last one to close writes to it as well, and need not.
int lockFile(sqlite3_file* file, int level) {
    if (level == SQLITE_LOCK_EXCLUSIVE && !canChangeIndex(file)) return SQLITE_BUSY;
    return lock<&sqlite3_io_methods::xLock, int>(file, level);
}

void shareLog(sqlite3_file* file) {
    sqlite3_file* const real = CheckedFile::of(file).real();
    real->pMethods->xShmBarrier(real);
}

using Methods = sqlite3_io_methods;

constexpr Methods sharedMethods = {
    .iVersion = 2,
    .xClose = closeChecked,
    .xRead = readPage,
    .xWrite = writePage,
    .xTruncate = pass<&Methods::xTruncate, sqlite3_int64>,
    .xSync = pass<&Methods::xSync, int>,
    .xFileSize = pass<&Methods::xFileSize, sqlite3_int64*>,
    .xLock = lockFile,
    .xUnlock = pass<&Methods::xUnlock, int>,
    .xCheckReservedLock = pass<&Methods::xCheckReservedLock, int*>,
    .xFileControl = controlFile,
    .xSectorSize = pass<&Methods::xSectorSize>,
    .xDeviceCharacteristics = pass<&Methods::xDeviceCharacteristics>,
    .xShmMap = mapIndex,
    .xShmLock = lockIndex,
    .xShmBarrier = shareLog,
    .xShmUnmap = unmapIndex,
    .xFetch = nullptr,
    .xUnfetch = nullptr,
};

// --- Only to read ---

// SQLite wants the file for itself when it can't share the log's index. Nobody writes where
// nothing can be written, so a reader's lock will do.
int lockToRead(sqlite3_file* file, int level) {
    return lock<&Methods::xLock, int>(file, std::min(level, SQLITE_LOCK_SHARED));
}

int refuseWrite(sqlite3_file*, const void*, int, sqlite3_int64) {
    return SQLITE_READONLY;
}

constexpr Methods readingMethods = [] {
    Methods methods = sharedMethods;
    methods.iVersion = 1;  // nothing is shared
    methods.xWrite = refuseWrite;
    methods.xTruncate = [](sqlite3_file*, sqlite3_int64) { return SQLITE_READONLY; };
    methods.xLock = lockToRead;
    return methods;
}();

// The log that is not there and can't be made.
constexpr Methods emptyMethods = {
    .iVersion = 1,
    .xClose = [](sqlite3_file*) { return SQLITE_OK; },
    .xRead =
        [](sqlite3_file*, void* room, int size, sqlite3_int64) {
            std::memset(room, 0, static_cast<std::size_t>(size));
            return SQLITE_IOERR_SHORT_READ;
        },
    .xWrite = refuseWrite,
    .xTruncate = [](sqlite3_file*, sqlite3_int64) { return SQLITE_READONLY; },
    .xSync = [](sqlite3_file*, int) { return SQLITE_OK; },
    .xFileSize =
        [](sqlite3_file*, sqlite3_int64* size) {
            *size = 0;
            return SQLITE_OK;
        },
    .xLock = [](sqlite3_file*, int) { return SQLITE_OK; },
    .xUnlock = [](sqlite3_file*, int) { return SQLITE_OK; },
    .xCheckReservedLock =
        [](sqlite3_file*, int* taken) {
            *taken = 0;
            return SQLITE_OK;
        },
    .xFileControl = [](sqlite3_file*, int, void*) { return SQLITE_NOTFOUND; },
    .xSectorSize = [](sqlite3_file*) { return 4096; },
    .xDeviceCharacteristics = [](sqlite3_file*) { return 0; },
    .xShmMap = nullptr,
    .xShmLock = nullptr,
    .xShmBarrier = nullptr,
    .xShmUnmap = nullptr,
    .xFetch = nullptr,
    .xUnfetch = nullptr,
};

// --- Opening ---

int openChecked(sqlite3_file* file, const char* name, int flags, int* outFlags, const Methods& methods) {
    CheckedFile& self = *new (file) CheckedFile{};
    const int code = system()->xOpen(system(), name, self.real(), flags, outFlags);
    if (self.real()->pMethods) self.base.pMethods = &methods;  // else there is nothing to close
    self.name = name;
    // A new one will have them, and its first page may come last.
    sqlite3_int64 size = 0;
    if (code == SQLITE_OK && self.real()->pMethods->xFileSize(self.real(), &size) == SQLITE_OK)
        self.hasChecks = size == 0;
    return code;
}

int openForAll(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* outFlags) {
    if (flags & SQLITE_OPEN_MAIN_DB) return openChecked(file, name, flags, outFlags, sharedMethods);
    // No journal of ours names one for several databases. SQLite deletes what somebody else's journal names
    // so.
    if (flags & SQLITE_OPEN_SUPER_JOURNAL) return SQLITE_CANTOPEN;
    return system()->xOpen(system(), name, file, flags, outFlags);
}

int openToRead(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* outFlags) {
    constexpr int writing = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE;
    if (!(flags & (SQLITE_OPEN_MAIN_DB | SQLITE_OPEN_WAL)))
        return system()->xOpen(system(), name, file, flags, outFlags);
    flags = (flags & ~writing) | SQLITE_OPEN_READONLY;
    if (flags & SQLITE_OPEN_MAIN_DB) return openChecked(file, name, flags, outFlags, readingMethods);
    const int code = system()->xOpen(system(), name, file, flags, outFlags);
    if (code == SQLITE_OK) return code;
    // Without one that can't be opened now the catalogue would be as it was some time ago.
    int hasContent = 0;
    if (system()->xAccess(system(), name, SQLITE_ACCESS_EXISTS, &hasContent) != SQLITE_OK || hasContent)
        return code;
    file->pMethods = &emptyMethods;
    if (outFlags) *outFlags = flags;
    return SQLITE_OK;
}

int keepName(sqlite3_vfs*, const char* name, int room, char* whole) {
    const std::size_t size = std::strlen(name) + 1;
    if (size > static_cast<std::size_t>(room)) return SQLITE_CANTOPEN;
    std::memcpy(whole, name, size);
    return SQLITE_OK;
}

using Open = int (*)(sqlite3_vfs*, const char*, sqlite3_file*, int, int*);

const char* registered(sqlite3_vfs& vfs, const char* name, Open open) {
    vfs = *system();
    vfs.pNext = nullptr;
    vfs.zName = name;
    vfs.szOsFile += static_cast<int>(sizeof(CheckedFile));
    vfs.xOpen = open;
    vfs.xFullPathname = keepName;
    return sqlite3_vfs_register(&vfs, 0) == SQLITE_OK ? name : nullptr;
}

}  // namespace

const char* forAll() {
    static sqlite3_vfs vfs;
    static const char* const name = registered(vfs, "zar-catalogue", openForAll);
    return name;
}

const char* onlyToRead() {
    static sqlite3_vfs vfs;
    static const char* const name = [] {
        const char* const made = registered(vfs, "zar-catalogue-read", openToRead);
        vfs.xDelete = [](sqlite3_vfs*, const char*, int) { return SQLITE_READONLY; };
        return made;
    }();
    return name;
}

}  // namespace zar::catalogueFile
