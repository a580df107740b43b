// A local database: records of one fixed size under wide text keys, in one
// file. Every cache of the engine and the repository that keeps real backups
// is a cacheObject that chose its record size, key size and database id.
//
// One object may be shared by threads: each operation holds the object's own
// mutex for its whole run. Keys are ordered by their 16-bit code units.
//
// Results are 0, or rc:: names of what went wrong: notFound, nameTooLong
// (the key), and the db... names; a full disk is dbDiskFull. Whatever is
// not ok() failed, and then the content is what it was before the call.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "base/threads/mutex.h"
#include "localdb/codes.h"
#include "localdb/db_disk.h"
#include "localdb/format.h"
#include "localdb/record.h"

namespace zar {

class bTree;

// Database ids. The repository's databases keep real backups: whatever they
// acknowledged survives the end of the process at any moment, and a file that
// they can't read is refused, never replaced. All others are caches: a file
// that was not closed is refused with dbNotClosed, one of another format is
// renamed aside and a new one begun.
namespace dbid {
inline constexpr std::uint8_t inventoryCache = 1;    // also the cache migration database
inline constexpr std::uint8_t snapshotLog = 2;       // also the exclude cache
inline constexpr std::uint8_t replicationTable = 3;  // also the deduplication database
inline constexpr std::uint8_t nodeProxy = 17;
inline constexpr std::uint8_t fileSpaces = 18;
inline constexpr std::uint8_t objects = 19;
}  // namespace dbid

// How to open. The lock is a file of its own beside the database; it keeps
// out other processes and other objects of this one.
struct DbOpenMode {
    bool createNew = false;  // discards what is there
    // A cache that was not closed, or is damaged, begins anew without user data.
    bool renewDamaged = false;
    bool lock = false;
    int lockRetries = 0;
    std::chrono::milliseconds lockRetryDelay{0};
};

class cacheObject {
public:
    static constexpr std::size_t userDataSize = 4032;

    // What a walk calls for each entry: 0 goes on, rc::finished ends the walk
    // without an error, anything else ends it and is its result. Both views
    // hold until the callback returns; it may call this object.
    using Callback = std::function<Rc(std::u16string_view key, ByteView record)>;

    // Keys are shorter than keySize characters.
    cacheObject(std::uint16_t dataSize, std::uint16_t keySize, std::uint8_t dbid,
                DbDisk& disk = machineDisk());
    virtual ~cacheObject();
    cacheObject(const cacheObject&) = delete;
    cacheObject& operator=(const cacheObject&) = delete;

    // A missing file is created. Opening an open database does nothing.
    Rc dbOpen(std::u16string_view fileName, const DbOpenMode& mode = {});
    Rc dbOpenReadOnly(std::u16string_view fileName, const DbOpenMode& mode = {});
    bool dbIsOpen() const;
    // dbDownlevel after an open that found a file of another format.
    Rc dbGetLastError() const;
    // What an entry holds can't be right: when it is closed, the file says so.
    void dbNoteCorrupt();
    bool dbIsCorrupt() const;
    // How many bytes of nodes stay in memory; 32 MB unless this says otherwise.
    void dbSetCacheSize(std::size_t bytes);

    // A failure means that changes since the opening may not have reached the file.
    Rc dbClose();
    // Closes and removes the file.
    Rc dbDelete();
    // Empties the database; its user data stays.
    Rc dbRestart(bool lock);

    // Stores the record, replacing one that is there. It has dataSize bytes.
    Rc dbUpdEntry(std::u16string_view key, ByteView record);
    // A key that is not there counts as deleted.
    Rc dbDelEntry(std::u16string_view key);
    // Copies the record out; notFound leaves it as it is.
    Rc dbQueryEntry(std::u16string_view key, std::span<std::uint8_t> record);
    // alreadyExists, notFound, or what failed.
    Rc dbEntryExists(std::u16string_view key);
    // Moves a record to another key. A record that stands there already is kept,
    // unless it is to be replaced; the old key goes either way.
    Rc dbRenEntry(std::u16string_view oldKey, std::u16string_view newKey, bool replace);
    // Walks the entries in key order, from the first that is not less than
    // startKey. It seeks there: what lies before costs nothing.
    Rc dbQuery(const Callback& callback, std::u16string_view startKey = {});

    // The same for records that are described by their fields(), see record.h.
    Rc dbPut(std::u16string_view key, const auto& record) {
        std::vector<std::uint8_t> bytes(dataSize_);
        if (!writeRecord(record, bytes)) return rc::invalidParameter;
        return dbUpdEntry(key, bytes);
    }
    Rc dbGet(std::u16string_view key, auto& record) {
        std::vector<std::uint8_t> bytes(dataSize_);
        const Rc rc = dbQueryEntry(key, bytes);
        if (rc.ok() && !readRecord(bytes, record)) return rc::dbCorrupt;
        return rc;
    }

    // The owner's part of the control record: userDataSize bytes, zero where
    // nothing was stored. Setting it needs an open database and reaches the file at once.
    std::vector<std::uint8_t> dbGetUserCtrlData() const;
    Rc dbSetUserCtrlData(ByteView data);

    std::u16string dbGetFileName() const;
    // Bytes of the file, with what an open database will still add to it.
    std::uint64_t dbGetSize() const;

    // Copies every entry into a new file, without the room of deleted ones.
    Rc dbCopy(std::u16string_view destination);
    // Replaces the file by such a copy. With keepCopy the copy also stays, as
    // the file's name with ".reclaim.copy" in saveDirectory, or beside the file
    // when that is empty.
    Rc dbReclaimSpace(bool keepCopy = false, std::u16string_view saveDirectory = {});

    // Whether some process, or an object of this one, has the file open.
    static bool dbIsInUse(std::u16string_view fileName, DbDisk& disk = machineDisk());

    struct ControlRecord {
        std::uint8_t dbid = 0;
        std::vector<std::uint8_t> userData;
        DbState state = DbState::closed;  // also filled in when the result is dbCorrupt
    };
    // Reads the control record of a file that need not be open. notFound,
    // dbBadMagic (also while no user data was stored), dbCorrupt, dbDownlevel,
    // dbRecordDownlevel, readFailed.
    static Rc dbReadCtrlRec(std::u16string_view fileName, ControlRecord& record,
                            DbDisk& disk = machineDisk());

    // Counted while the trace class DBPERF or DBSTATS is on.
    struct Timing {
        std::uint32_t operations = 0;
        std::chrono::steady_clock::duration time{};
    };

private:
    Rc open(std::u16string_view fileName, const DbOpenMode& mode, bool readOnly);
    Rc takeLock();
    static bool hasOwnerRecord(ByteView area);
    void traceStatistics() const;

    mutable pkMutex mutex_;
    DbDisk& disk_;
    const std::uint16_t dataSize_;
    const std::uint16_t keySize_;
    const std::uint8_t dbid_;
    const std::unique_ptr<bTree> tree_;
    std::unique_ptr<DbFile> lock_;
    std::u16string fileName_;
    Timing queries_, updates_, deletions_;
    std::size_t longestKey_ = 0;
};

// The return code that the caches of a backup give for a result of their
// database: rc::cacheDiskFull, rc::noMemory, rc::cacheKeyTooLong, or rc::cacheFailed for anything else.
Rc mapDBResult(Rc result);

}  // namespace zar
