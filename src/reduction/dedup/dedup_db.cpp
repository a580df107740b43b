/*
 * Keeps the chunk records in a file and shares one open database among the users within the
 * process. open() counts the users of each directory, server and node; the first one initializes
 * the database and the last one destroys it, which closes the file. Changes to the control data
 * happen under mutex_, and begin() and saveControl() rely on their callers to hold it. A file that
 * is new, full or can't take a record goes through begin(), which empties it and keeps its size
 * limit and creation date.
 */
#include "reduction/dedup/dedup_db.h"

#include <chrono>
#include <map>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/hex_text.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace_diagnostics.h"
#include "localdb/codes.h"

namespace zar {
namespace {

constexpr std::uint16_t keySize = 110, recordSize = 112;
constexpr std::size_t controlSize = 50;

// Refuses separators, colons and two dots in a row, since the name goes into a path as it stands:
// "..\etc" fails, "A.B" passes.
bool isPlainName(std::u16string_view name) {
    return name.find_first_of(u"\\/:") == name.npos && name.find(u"..") == name.npos;
}

// The shared pointers refer to databases inside the map. A std::map leaves its elements where they
// are when others come or go, so those pointers stay valid.
struct OpenDatabases {
    struct Entry {
        DedupDB database;
        int users = 0;
    };
    std::mutex mutex;
    std::map<std::u16string, Entry> all;
};
// It is not destroyed at exit, so a database released during static destruction still finds the
// mutex and the map.
OpenDatabases& openDatabases() {
    static auto* const instance = new OpenDatabases;
    return *instance;
}

}  // namespace

// The last user closes it under the lock: who comes right then finds it free.
Rc DedupDB::open(std::u16string_view directory, std::u16string_view server, std::u16string_view node,
                 std::uint64_t maxSize, std::shared_ptr<DedupDB>& database) {
    OpenDatabases& open = openDatabases();
    // The line breaks keep the parts distinct: "AB" with "C" and "A" with "BC" give two keys.
    const std::u16string key = formatText(u"%s\n%s\n%s", directory, server, node);
    const std::lock_guard lock(open.mutex);
    // A new entry has no users yet. It must go again when Initialize fails, or the map would keep
    // a database that is not open.
    OpenDatabases::Entry& entry = open.all[key];
    // A later user joins the database as it is: its maxSize has no effect while the first one's is
    // in force.
    if (entry.users == 0)
        if (const Rc rc = entry.database.Initialize(directory, server, node, maxSize); rc.failed()) {
            open.all.erase(key);
            return rc;
        }
    ++entry.users;
    // The deleter frees no memory but gives up one user. Each open() counts once, however many
    // copies are made of its pointer.
    database.reset(&entry.database, [&open, key](DedupDB*) {
        const std::lock_guard closing(open.mutex);
        if (const auto found = open.all.find(key); --found->second.users == 0) open.all.erase(found);
    });
    return {};
}

DedupDB::DedupDB() : database_(recordSize, keySize, dbid::replicationTable) {}

DedupDB::~DedupDB() {
    Close();
}

Rc DedupDB::Initialize(std::u16string_view directory, std::u16string_view server, std::u16string_view node,
                       std::uint64_t maxSize) {
    if (!isPlainName(server) || !isPlainName(node)) return rc::invalidParameter;
    std::u16string path(directory);
    // A failure here is only traced, because the opening of the file below decides.
    if (psFileCreateDir(path).failed()) ZAR_TRACE(TR_DEDUPDB, "error creating cache dir path '%s'\n", path);
    if (!path.ends_with(u'\\')) path += u'\\';
    path.append(u"KRVDEDUPDB_").append(server).append(node).append(u".DB");
    const Rc rc = database_.dbOpen(path, {.renewDamaged = true, .lock = true});
    if (rc == rc::dbLocked || rc == rc::dbLockFileFailed) nlPrintf(7903);
    if (rc.failed()) return rc;

    const std::lock_guard lock(mutex_);
    if (!readRecord(database_.dbGetUserCtrlData(), control_, ByteOrder::big)) return rc::dbCorrupt;
    // A creation date of zero marks a file that begin() has not set up yet.
    const bool isNew = control_.created.isZero();
    // A new limit empties the file only if the file is larger already. With 100 stored and 60 in
    // use, a limit of 50 begins anew, while 80 just replaces the 100.
    if (isNew || (maxSize != 0 && maxSize != control_.MaxDBSize && maxSize < database_.dbGetSize()))
        if (const Rc begun = begin(); begun.failed()) return begun;
    // This has to follow begin(), which carries the old limit over.
    control_.MaxDBSize = maxSize;
    return saveControl();
}

void DedupDB::Close() {
    const std::lock_guard lock(mutex_);
    // An explicit Close() may come before the destructor's; the second one finds nothing open.
    if (!database_.dbIsOpen()) return;
    (void)saveControl();
    if (const Rc rc = database_.dbClose(); rc.failed())
        ZAR_TRACE(TR_DEDUPDB, "DedupDB::Close(): rc %d\n", rc);
}

// The pool is part of the key, so the same data in two pools makes two entries. The digest comes
// first and thus decides the order in which Iterate() goes.
std::u16string DedupDB::keyOf(std::u16string_view storagePool, const ChunkId& chunk) {
    return formatText(u"%s::%u::%s", pkHexFormat(chunk.digest, HexMode::digits), chunk.size, storagePool);
}

bool DedupDB::QueryEntry(std::u16string_view storagePool, const ChunkId& chunk) {
    const InstrInterval timed(InstrCategory::queryDedupCache);
    const InstrInterval asApi(InstrCategory::apiQueryDedupCache);
    // Any other result, errors included, counts as not known, and then the server is asked.
    return database_.dbEntryExists(keyOf(storagePool, chunk)) == rc::alreadyExists;
}

Rc DedupDB::SetEntry(std::u16string_view storagePool, const ChunkId& chunk) {
    const InstrInterval timed(InstrCategory::updateDedupCache);
    const std::lock_guard lock(mutex_);
    const std::u16string key = keyOf(storagePool, chunk);
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    Record record{
        .addTime = static_cast<std::uint64_t>(std::chrono::floor<std::chrono::seconds>(now).count()),
        .chunkSize = chunk.size,
        .digest = chunk.digest,
        .storagePool = {std::u16string(storagePool)}};
    // The counter reaches the file with the next saveControl(), at the latest when the database is
    // closed.
    record.sequence = control_.ulNextItem++;
    Rc rc = database_.dbPut(key, record);
    if (rc.ok()) return rc;
    ZAR_TRACE(TR_DEDUPDB, "DedupDB::SetEntry() error inserting/updating a DB record: rc %d\n", rc);
    if (rc = begin(); rc.failed()) return rc;
    // begin() has set the counter back to 0, so the number drawn before, say 500, no longer fits
    // and the record takes a new one.
    record.sequence = control_.ulNextItem++;
    return database_.dbPut(key, record);
}

Rc DedupDB::GetEntry(std::u16string_view key, Record& record) {
    const Rc rc = database_.dbGet(key, record);
    ZAR_TRACE(TR_DEDUPDB, "DedupDB::GetEntry(): '%s', rc %d\n", key, rc);
    return rc;
}

Rc DedupDB::DeleteEntry(std::u16string_view key) {
    return database_.dbDelEntry(key);
}

// It leaves mutex_ alone, because GetAttributes() and Dump() call it while they hold that mutex,
// which can't be locked twice by one thread.
Rc DedupDB::Iterate(const Callback& callback) {
    return database_.dbQuery([&](std::u16string_view key, ByteView bytes) {
        Record record;
        return readRecord(bytes, record) ? callback(key, record) : rc::dbCorrupt;
    });
}

Rc DedupDB::Reset() {
    const std::lock_guard lock(mutex_);
    return begin();
}

Rc DedupDB::CheckDbSize() {
    const std::lock_guard lock(mutex_);
    // Reaching the limit is enough, and a limit of 0 means none.
    if (control_.MaxDBSize == 0 || database_.dbGetSize() < control_.MaxDBSize) return {};
    const Rc rc = begin();
    if (rc.ok()) nlPrintf(7902);
    return rc;
}

Rc DedupDB::GetAttributes(Attributes& attributes) {
    const std::lock_guard lock(mutex_);
    // The assignment also sets both counters to 0, so a caller may pass the same object again.
    // chunkBytes adds up the sizes of the chunks themselves, not of their records.
    attributes = {.fileBytes = database_.dbGetSize(),
                  .maxSize = control_.MaxDBSize,
                  .created = control_.created,
                  .reset = control_.reset};
    return Iterate([&](std::u16string_view, const Record& record) {
        ++attributes.entries;
        attributes.chunkBytes += record.chunkSize;
        return rc::success;
    });
}

Rc DedupDB::Dump(std::u16string_view path) {
    Attributes attributes;
    // GetAttributes() locks mutex_ itself, so it has to be done before the lock below.
    if (const Rc rc = GetAttributes(attributes); rc.failed()) return rc;
    const std::lock_guard lock(mutex_);
    std::string text = formatNarrow(
        "DedupDB object attributes -----------------------------\n"
        "Entries %llu  Data %llu  File %llu  MaxDBSize %llu  KeyLength %u  RecordLength %u\n"
        "Creation Time %s  Reset Time %s  Last Access Time %s\n"
        "uiVersion %u  ulNextItem %llu\n"
        "DedupDB entry records -----------------------------\n",
        attributes.entries, attributes.chunkBytes, attributes.fileBytes, attributes.maxSize,
        unsigned{control_.KeyLength}, unsigned{control_.RecordLength}, dateToString(control_.created),
        dateToString(control_.reset), dateToString(control_.lastAccess), control_.uiVersion,
        control_.ulNextItem);
    const Rc rc = Iterate([&](std::u16string_view key, const Record& record) {
        text +=
            formatNarrow("Key %s  Sequence %llu  StoragePoolName %s  ChunkSize %u  Add Time %s  Sha1Hex %s\n",
                         key, record.sequence, record.storagePool.text, record.chunkSize,
                         dateToString(dateFromTime(static_cast<std::int64_t>(record.addTime))),
                         pkHexFormat(record.digest, HexMode::digits));
        return rc::success;
    });
    // The text is complete before the file is touched; if the iteration fails, what stood at the
    // path stays.
    return rc.ok() ? replaceFile(path, text, FileReplacement::Readers::owner) : rc;
}

// Empty, with the size that it may have.
Rc DedupDB::begin() {
    const std::uint64_t maxSize = control_.MaxDBSize;
    const dsDate created = control_.created, now = dateGetCurrent();
    // If the restart fails, the control data is still as it was.
    if (const Rc rc = database_.dbRestart(true); rc.failed()) return rc;
    control_ = {};
    control_.MaxDBSize = maxSize;
    control_.KeyLength = keySize;
    control_.RecordLength = recordSize;
    // The creation date outlives a restart, and only a file without one gets the present time; the
    // reset date is new each time.
    control_.created = created.isZero() ? now : created;
    control_.reset = now;
    return saveControl();
}

Rc DedupDB::saveControl() {
    control_.bInitialized = 1;
    control_.lastAccess = dateGetCurrent();
    // The byte order has to match the one with which Initialize() reads it.
    std::vector<std::uint8_t> bytes(controlSize);
    if (!writeRecord(control_, bytes, ByteOrder::big)) return rc::invalidParameter;
    return database_.dbSetUserCtrlData(bytes);
}

}  // namespace zar
