/*
 * Keeps nodes, file spaces and the versions of objects in an SQLite database. create() makes the
 * file, open() checks its marks and sets up a connection, and the find, list and save methods then
 * work on that connection. Rows are read by column position, so the schema, the queries and the
 * read functions have to change together. Removing a file space cuts it off from its node and
 * leaves its contents for a later clean-up. CataloguePool lends opened catalogues to its borrowers
 * and lets their writers share one queue.
 */
#include "storage/catalogue.h"

#include <chrono>
#include <utility>

#include "base/dates.h"
#include "base/files.h"
#include "base/long_path.h"

namespace zar {
namespace {

constexpr std::int64_t applicationId = 0x5A415243;  // "ZARC"
// The newest layout that open() accepts; a file with a higher number is refused with dbDownlevel.
constexpr std::int64_t formatVersion = 1;

// Ids of versions are given out once: clients keep them between a query and a
// restore. Directories have rows of their own because most objects share theirs.
constexpr const char* schema = R"(
CREATE TABLE facts(name TEXT PRIMARY KEY, value INTEGER NOT NULL) WITHOUT ROWID;
INSERT INTO facts VALUES('nextVersion', 1);

CREATE TABLE nodes(
    id INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE, keys BLOB NOT NULL, contact TEXT NOT NULL,
    platform TEXT NOT NULL, registered INTEGER NOT NULL, lastAccess INTEGER NOT NULL, keysSet INTEGER NOT NULL);

-- Those without a node are deleted; the clean-up removes what they hold.
CREATE TABLE fileSpaces(
    id INTEGER PRIMARY KEY AUTOINCREMENT, node INTEGER, name BLOB NOT NULL, type BLOB NOT NULL,
    info BLOB NOT NULL, delimiter INTEGER NOT NULL, codePage INTEGER NOT NULL, occupancy INTEGER NOT NULL,
    capacity INTEGER NOT NULL, backStart INTEGER NOT NULL, backComplete INTEGER NOT NULL,
    imageDate INTEGER NOT NULL, deletion INTEGER NOT NULL, lastBackup INTEGER NOT NULL,
    lastArchive INTEGER NOT NULL, lastMigration INTEGER NOT NULL, maxPathLength INTEGER NOT NULL,
    objectCount INTEGER NOT NULL, entityName BLOB NOT NULL, entityType BLOB NOT NULL,
    parentName BLOB NOT NULL, macAddress BLOB NOT NULL, entityInfo INTEGER NOT NULL,
    protectSize INTEGER NOT NULL, UNIQUE(node, name));

CREATE TABLE directories(
    id INTEGER PRIMARY KEY, fileSpace INTEGER NOT NULL, path BLOB NOT NULL, UNIQUE(fileSpace, path));

CREATE TABLE versions(
    id INTEGER PRIMARY KEY, directory INTEGER NOT NULL, name BLOB NOT NULL, type INTEGER NOT NULL,
    mgmtClass INTEGER NOT NULL, copyGroup INTEGER NOT NULL, inserted INTEGER NOT NULL, ended INTEGER,
    container INTEGER, start INTEGER NOT NULL, length INTEGER NOT NULL, crc INTEGER NOT NULL,
    flags INTEGER NOT NULL, owner BLOB NOT NULL, info BLOB NOT NULL);
CREATE INDEX versionsByName ON versions(directory, name);
CREATE INDEX versionsEnded ON versions(ended) WHERE ended IS NOT NULL;
CREATE INDEX versionsInContainer ON versions(container, start) WHERE container IS NOT NULL;

CREATE TABLE extras(
    version INTEGER PRIMARY KEY, token BLOB NOT NULL, header BLOB NOT NULL, encryptionKey BLOB NOT NULL);
CREATE TABLE members(
    leader INTEGER NOT NULL, member INTEGER NOT NULL, type INTEGER NOT NULL, PRIMARY KEY(leader, member))
    WITHOUT ROWID;
CREATE INDEX membersByMember ON members(member);

-- Ids are never used again: a reader may still look for the container that had one.
CREATE TABLE containers(
    id INTEGER PRIMARY KEY AUTOINCREMENT, size INTEGER NOT NULL, live INTEGER NOT NULL);

CREATE VIEW objects AS
    SELECT v.id AS id, d.fileSpace AS fileSpace, v.type AS type, d.path AS path, v.name AS name,
        v.mgmtClass AS mgmtClass, v.copyGroup AS copyGroup, v.owner AS owner, v.info AS info,
        v.inserted AS inserted, v.ended AS ended, v.container AS container, v.start AS start,
        v.length AS length, v.crc AS crc, v.flags AS flags, v.directory AS directory
    FROM versions v CROSS JOIN directories d ON d.id = v.directory;
)";

// The bytes of an SQLite row are valid only until the query moves on, so what is to last longer
// must be copied.
std::vector<std::uint8_t> copied(ByteView bytes) {
    return {bytes.begin(), bytes.end()};
}

// Follows the order of CREATE TABLE nodes, because findNode selects *. A column put in the middle
// of the table would shift those after it.
void readNode(const SqlRows& row, StoredNode& node) {
    node.id = row.number(0);
    node.name = row.text(1);
    node.keys = copied(row.bytes(2));
    node.contact = row.text(3);
    node.platform = row.text(4);
    node.registered = row.number(5);
    node.lastAccess = row.number(6);
    node.keysSet = row.number(7);
}

void readFileSpace(const SqlRows& row, StoredFileSpace& fs) {
    int column = 0;
    // Each call takes the next column and converts it to the type of its target. The calls below
    // are therefore in the order of the table: leaving one out or swapping two shifts the values
    // without any error.
    const auto number = [&](auto& value) {
        value = static_cast<std::decay_t<decltype(value)>>(row.number(column++));
    };
    const auto bytes = [&](std::vector<std::uint8_t>& value) { value = copied(row.bytes(column++)); };
    number(fs.id);
    number(fs.node);
    bytes(fs.name);
    bytes(fs.type);
    bytes(fs.info);
    number(fs.delimiter);
    number(fs.codePage);
    number(fs.occupancy);
    number(fs.capacity);
    number(fs.backStart);
    number(fs.backComplete);
    number(fs.imageDate);
    number(fs.deletion);
    number(fs.lastBackup);
    number(fs.lastArchive);
    number(fs.lastMigration);
    number(fs.maxPathLength);
    number(fs.objectCount);
    bytes(fs.entityName);
    bytes(fs.entityType);
    bytes(fs.parentName);
    bytes(fs.macAddress);
    number(fs.entityInfo);
    number(fs.protectSize);
}

}  // namespace

// Made beside and renamed: whoever opens it finds it finished, and of several processes the
// first one's stays.
Rc ObjectCatalogue::create(std::u16string_view path) {
    // An existing file is left as it is; open() judges whether it is usable.
    if (psFileExists(path)) return {};
    FileHandle file;
    std::u16string beside;
    // The temporary file is made in the folder of the final one, D:\\zar for D:\\zar\\x.db, so
    // that the rename stays on one volume.
    Rc rc = psCreateTempFile(file, beside, path.substr(0, path.rfind(u'\\')));
    if (rc.failed()) return rc;
    {
        // Nobody needs it half made, so it goes to the disk once, at the end.
        SqlDatabase sql;
        rc = sql.open(beside);
        // SQLite does not change these settings inside a transaction, so they come before BEGIN.
        // Without a journal a failure leaves a useless file, which is deleted below.
        if (rc.ok()) rc = sql.execute("PRAGMA synchronous = OFF; PRAGMA journal_mode = OFF; BEGIN");
        if (rc.ok()) rc = sql.execute(schema);
        if (rc.ok()) rc = sql.execute("PRAGMA application_id = 0x5A415243; PRAGMA user_version = 1; COMMIT");
        // This mode is stored in the file, so later connections find it set. It cannot be switched
        // to inside a transaction and has to follow COMMIT.
        if (rc.ok()) rc = sql.execute("PRAGMA journal_mode = WAL");
    }
    // The database is closed by now, and its contents reach the disk before the rename. The other
    // way round, a power cut could leave an unfinished file under the final name.
    if (rc.ok()) rc = psFileSync(file);
    // The file is closed even after a failure, but an error from closing counts only if there was
    // none before.
    if (const Rc closed = file.close(); rc.ok()) rc = closed;
    // If another process was faster, this fails with alreadyExists. The file made here is then
    // deleted, and the last line reports success because a finished catalogue is in place.
    if (rc.ok()) rc = psFileRename(beside, path);
    DWORD ignored = 0;
    if (rc.failed()) uc_DeleteFile(beside, ignored);
    return rc == rc::alreadyExists ? rc::success : rc;
}

Rc ObjectCatalogue::open(std::u16string_view path) {
    if (const Rc rc = sql_.open(path); rc.failed()) return rc;
    Rc rc;
    const auto application = sql_.value(rc, "PRAGMA application_id");
    if (rc.failed()) return rc;
    const auto version = sql_.value(rc, "PRAGMA user_version");
    if (rc.failed()) return rc;
    // An absent value is unequal to the id and less than 1, so it is refused as well. A plain
    // SQLite file has 0 in both places and ends here too.
    if (application != applicationId || version < 1) return rc::dbCorrupt;
    if (version > formatVersion) return rc::dbDownlevel;
    // These settings belong to the connection and not to the file, so each open repeats them. A
    // negative cache size is in KiB, here 8 MiB, and the log is written back after about 4000
    // pages.
    return sql_.execute(
        "PRAGMA synchronous = FULL; PRAGMA cache_size = -8192; PRAGMA temp_store = MEMORY; "
        "PRAGMA wal_autocheckpoint = 4000");
}

// --- Nodes ---

Rc ObjectCatalogue::findNode(std::string_view name, StoredNode& node) {
    SqlRows rows = sql_.query("SELECT * FROM nodes WHERE name = ?", name);
    // next() is false both when there is no such row and when the query failed, and callers treat
    // notFound differently from an error.
    if (!rows.next()) return rows.result().failed() ? rows.result() : rc::notFound;
    readNode(rows, node);
    return {};
}

Rc ObjectCatalogue::findNode(std::int64_t id, StoredNode& node) {
    SqlRows rows = sql_.query("SELECT * FROM nodes WHERE id = ?", id);
    if (!rows.next()) return rows.result().failed() ? rows.result() : rc::notFound;
    readNode(rows, node);
    return {};
}

Rc ObjectCatalogue::saveNode(StoredNode& node) {
    // An id of 0 marks a node that is not yet stored. For a stored one the name, the registration
    // and the last access stay as they are in the table, even if the struct holds others.
    if (node.id != 0)
        return sql_.run("UPDATE nodes SET keys = ?, contact = ?, platform = ?, keysSet = ? WHERE id = ?",
                        ByteView(node.keys), node.contact, node.platform, node.keysSet, node.id);
    const Rc rc =
        sql_.run("INSERT INTO nodes VALUES(NULL, ?, ?, ?, ?, ?, ?, ?)", node.name, ByteView(node.keys),
                 node.contact, node.platform, node.registered, node.lastAccess, node.keysSet);
    // lastRow() refers to the latest insert on this connection, so it is read before anything else
    // is written.
    if (rc.ok()) node.id = sql_.lastRow();
    return rc;
}

Rc ObjectCatalogue::noteAccess(std::int64_t node, std::string_view platform, Seconds now) {
    // A sign-on need not wait for the disk: nothing depends on this date.
    FirstFailure failure;
    // With a write-ahead log, NORMAL commits without waiting for the disk. Failures are noted
    // rather than returned at once, so that FULL is set again even if the update fails; otherwise
    // later writes on this connection would be less durable.
    failure.note(sql_.run("PRAGMA synchronous = NORMAL"));
    failure.note(sql_.run("UPDATE nodes SET lastAccess = ?, platform = ? WHERE id = ?", now, platform, node));
    failure.note(sql_.run("PRAGMA synchronous = FULL"));
    return failure.result();
}

// --- File spaces ---

Rc ObjectCatalogue::findFileSpace(std::uint32_t id, StoredFileSpace& fileSpace) {
    // A deleted file space still has its row, but without a node, and is reported as notFound.
    SqlRows rows = sql_.query("SELECT * FROM fileSpaces WHERE id = ? AND node IS NOT NULL", id);
    if (!rows.next()) return rows.result().failed() ? rows.result() : rc::notFound;
    readFileSpace(rows, fileSpace);
    return {};
}

Rc ObjectCatalogue::listFileSpaces(std::int64_t node, std::vector<StoredFileSpace>& fileSpaces) {
    fileSpaces.clear();
    SqlRows rows = sql_.query("SELECT * FROM fileSpaces WHERE node = ? ORDER BY name", node);
    while (rows.next()) readFileSpace(rows, fileSpaces.emplace_back());
    return rows.result();
}

Rc ObjectCatalogue::saveFileSpace(StoredFileSpace& fs) {
    Rc rc;
    // The upsert below settles conflicts of ids alone, so a name already taken in the same node is
    // looked for here. Saving id 5 under the name of id 3 gives alreadyExists; finding id 5 itself
    // is fine.
    const auto other =
        sql_.value(rc, "SELECT id FROM fileSpaces WHERE node = ? AND name = ?", fs.node, ByteView(fs.name));
    if (rc.failed()) return rc;
    if (other && *other != fs.id) return rc::alreadyExists;
    // No id becomes NULL, for which SQLite picks a new one that no earlier file space had.
    const std::optional<std::uint32_t> id = fs.id ? std::optional(fs.id) : std::nullopt;
    // The values stand in the order of the table. The node is missing from the update part, so
    // saving a stored file space does not move it to another node.
    rc = sql_.run(
        "INSERT INTO fileSpaces VALUES(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, "
        "?) "
        "ON CONFLICT(id) DO UPDATE SET name = excluded.name, type = excluded.type, info = excluded.info, "
        "delimiter = excluded.delimiter, codePage = excluded.codePage, occupancy = excluded.occupancy, "
        "capacity = excluded.capacity, backStart = excluded.backStart, backComplete = excluded.backComplete, "
        "imageDate = excluded.imageDate, deletion = excluded.deletion, lastBackup = excluded.lastBackup, "
        "lastArchive = excluded.lastArchive, lastMigration = excluded.lastMigration, "
        "maxPathLength = excluded.maxPathLength, objectCount = excluded.objectCount, "
        "entityName = excluded.entityName, entityType = excluded.entityType, parentName = "
        "excluded.parentName, "
        "macAddress = excluded.macAddress, entityInfo = excluded.entityInfo, protectSize = "
        "excluded.protectSize",
        id, fs.node, ByteView(fs.name), ByteView(fs.type), ByteView(fs.info), fs.delimiter, fs.codePage,
        fs.occupancy, fs.capacity, fs.backStart, fs.backComplete, fs.imageDate, fs.deletion, fs.lastBackup,
        fs.lastArchive, fs.lastMigration, fs.maxPathLength, fs.objectCount, ByteView(fs.entityName),
        ByteView(fs.entityType), ByteView(fs.parentName), ByteView(fs.macAddress), fs.entityInfo,
        fs.protectSize);
    // An update makes no new row, so lastRow() is of use only after an insert.
    if (rc.ok() && fs.id == 0) fs.id = static_cast<std::uint32_t>(sql_.lastRow());
    return rc;
}

Rc ObjectCatalogue::removeFileSpace(const StoredFileSpace& fileSpace, bool keepItself) {
    // Deletion touches one row and so takes the same time for large file spaces. Several deleted
    // ones may have the same name, because SQLite treats NULLs in a UNIQUE constraint as
    // different.
    if (!keepItself) return sql_.run("UPDATE fileSpaces SET node = NULL WHERE id = ?", fileSpace.id);
    // What it holds goes to a deleted one.
    StoredFileSpace emptied = fileSpace;
    // With id 0 saveFileSpace inserts a new row instead of changing the original.
    emptied.id = 0;
    // The original still holds its name in this node, so the copy needs a different one until its
    // node is set to NULL.
    emptied.name.insert(emptied.name.begin(), std::uint8_t{0});
    if (const Rc rc = saveFileSpace(emptied); rc.failed()) return rc;
    if (const Rc rc = sql_.run("UPDATE fileSpaces SET node = NULL WHERE id = ?", emptied.id); rc.failed())
        return rc;
    // Versions refer to directories and not to file spaces, so they move along without being
    // written. Paths cannot collide, as the new id has no directories yet.
    return sql_.run("UPDATE directories SET fileSpace = ? WHERE fileSpace = ?", emptied.id, fileSpace.id);
}

// --- Versions ---

StoredVersion readVersion(const SqlRows& row) {
    // Expects the columns in the order of the view `objects`, from id to flags; a query that feeds
    // this must select them so.
    StoredVersion version;
    version.id = row.number<std::uint64_t>(0);
    version.name = {row.number<std::uint32_t>(1), row.number<ObjType>(2), row.bytes(3), row.bytes(4)};
    version.mgmtClass = row.number<std::uint32_t>(5);
    version.copyGroup = row.number<std::uint32_t>(6);
    version.owner = row.bytes(7);
    version.info = row.bytes(8);
    version.inserted = row.number(9);
    version.ended = row.number(10);
    version.stream = {row.number<std::uint32_t>(11), row.number<std::uint64_t>(12),
                      row.number<std::uint64_t>(13), row.number<std::uint32_t>(14)};
    version.flags = row.number<std::uint8_t>(15);
    return version;
}

Rc ObjectCatalogue::extras(std::uint64_t id, VersionExtras& extras) {
    // Emptied first: most versions may have no such row, and for them the result is success with
    // empty fields, not notFound.
    extras = {};
    SqlRows rows = sql_.query("SELECT token, header, encryptionKey FROM extras WHERE version = ?", id);
    if (rows.next()) extras = {copied(rows.bytes(0)), copied(rows.bytes(1)), copied(rows.bytes(2))};
    return rows.result();
}

Rc ObjectCatalogue::memberships(std::uint64_t id, std::vector<Membership>& memberships) {
    // One object can belong to several leaders, so this gives a list, sorted by leader.
    memberships.clear();
    SqlRows rows = sql_.query("SELECT type, leader FROM members WHERE member = ? ORDER BY leader", id);
    while (rows.next()) memberships.push_back({rows.number<std::uint8_t>(0), rows.number<std::uint64_t>(1)});
    return rows.result();
}

// --- Dates ---

dsDate verbDate(Seconds time) {
    // Answers come in the order in which objects were stored: most repeat the last second.
    thread_local Seconds last = 0;
    // One date for each thread, so no lock is needed.
    thread_local dsDate date;
    // 0 stands for no date and leaves the kept one alone. As `last` also starts at 0, this line
    // keeps the unfilled `date` from being returned.
    if (time == 0) return {};
    if (time != last) {
        date = dateFromTime(time);
        last = time;
    }
    return date;
}

Seconds secondsOf(const dsDate& date) {
    // The way back from verbDate: a zero date and any date in the year of neverDate both become 0,
    // since only the year is compared.
    return date.isZero() || date.year() == neverDate.year() ? 0 : dateToTime(date);
}

Seconds secondsNow() {
    // The cast drops the fraction of the second.
    return std::chrono::duration_cast<std::chrono::seconds>(
               std::chrono::system_clock::now().time_since_epoch())
        .count();
}

// --- Pool ---

Rc CataloguePool::borrow(Lease& lease) {
    lease.pool_ = this;
    {
        // The lock covers the list of free catalogues and is released before a new one is opened,
        // so a slow open does not hold up other borrowers.
        std::lock_guard lock(mutex_);
        if (!free_.empty()) {
            lease.catalogue_ = std::move(free_.back());
            free_.pop_back();
            return {};
        }
    }
    auto catalogue = std::make_unique<ObjectCatalogue>();
    // If this fails the new catalogue is destroyed here, and the lease gets none.
    if (const Rc rc = catalogue->open(path_); rc.failed()) return rc;
    // SQLite admits one writer at a time, so all catalogues of this pool wait at the same queue.
    catalogue->sql().queueAt(writers_);
    lease.catalogue_ = std::move(catalogue);
    return {};
}

void CataloguePool::giveBack(std::unique_ptr<ObjectCatalogue> catalogue) {
    std::lock_guard lock(mutex_);
    // Up to 8 idle catalogues are kept; a further one is closed when the pointer goes. The number
    // of those on loan is not limited by this.
    if (free_.size() < 8) free_.push_back(std::move(catalogue));
}

void CataloguePool::clear() {
    std::lock_guard lock(mutex_);
    // Closes the idle ones. Those on loan are not affected and can come back through giveBack
    // afterwards.
    free_.clear();
}

}  // namespace zar
