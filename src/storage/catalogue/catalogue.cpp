#include "storage/catalogue/catalogue.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/files/long_path.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "localdb/codes.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "platform/time.h"
#include "storage/catalogue/schema.h"
#include "wire/names.h"
#include "wire/object_info.h"
#include "wire/verb_dates.h"

namespace zar {
namespace {

Rc readNode(SqlRows row, StoredNode& node) {
    if (!row.next()) return row.result().failed() ? row.result() : rc::notFound;
    row.read(node.id, node.name, node.keys, node.contact, node.platform, node.registered, node.lastAccess,
             node.keysSet, node.locked, node.administrator);
    return {};
}

void readFileSpace(const SqlRows& row, StoredFileSpace& fs) {
    fs.columns([&](auto&... values) { row.read(values...); });
    std::vector<std::uint8_t>* const texts[] = {&fs.name,       &fs.type,       &fs.info,      &fs.entityName,
                                                &fs.entityType, &fs.parentName, &fs.macAddress};
    std::size_t all = 0;
    for (const auto* text : texts) all += text->size();
    if (all > mostOfTexts)  // no answer would hold it
        for (auto* text : texts) text->resize(std::min(text->size(), leftOfLongText));
}

}  // namespace

// Made beside and renamed: whoever opens it finds it finished, and of several processes the
// first one's stays.
Rc ObjectCatalogue::create(std::u16string_view path) {
    if (psFileExists(path)) return {};
    FileHandle file;
    std::u16string beside;
    Rc rc = psCreateTempFile(file, beside, path.substr(0, path.rfind(u'\\')));
    if (rc.failed()) return rc;
    {
        // Nobody needs it half made, so it goes to the disk once, at the end.
        SqlDatabase sql;
        rc = sql.open(beside);
        // Each table begins with a page of its own: small ones keep the store of a small folder small. Pages
        // that hold nothing any more can go back to the disk.
        if (rc.ok())
            rc = sql.execute(
                "PRAGMA page_size = 2048; PRAGMA auto_vacuum = INCREMENTAL; PRAGMA synchronous = OFF; "
                "PRAGMA journal_mode = OFF; BEGIN");
        if (rc.ok()) rc = schema::climb(sql, 0);
        if (rc.ok()) rc = sql.execute("PRAGMA application_id = 0x5A415243; COMMIT");
        if (rc.ok()) rc = sql.execute("PRAGMA journal_mode = WAL");
    }
    if (rc.ok()) rc = psFileSync(file);
    if (const Rc closed = file.close(); rc.ok()) rc = closed;
    if (rc.ok()) rc = psFileRename(beside, path);
    DWORD ignored = 0;
    if (rc.failed()) uc_DeleteFile(beside, ignored);
    return rc == rc::alreadyExists ? rc::success : rc;
}

Rc ObjectCatalogue::open(std::u16string_view path) {
    const Rc rc = sql_.open(path);
    return rc.ok() ? settle() : rc;
}

Rc ObjectCatalogue::open(const FolderPtr& folder, std::u16string_view name) {
    const Rc rc = sql_.open(folder, name);
    return rc.ok() ? settle() : rc;
}

Rc ObjectCatalogue::settle() {
    Rc rc;
    std::optional<std::int64_t> version;
    {
        const SqlMoment moment(sql_);  // another process may be upgrading it
        const auto application = sql_.value(rc, "PRAGMA application_id");
        if (rc.failed()) return rc;
        version = sql_.value(rc, "PRAGMA user_version");
        if (rc.failed()) return rc;
        if (application != schema::applicationId || version < 1) return rc::dbCorrupt;
        if (version > schema::top) return rc::dbDownlevel;
        // Whoever has prepared a disk may have put a view, a trigger or a rule there that loses what is
        // written.
        if (const Rc checked = schema::check(sql_, *version); checked.failed()) return checked;
    }
    rc = sql_.execute(
        "PRAGMA synchronous = FULL; PRAGMA cache_size = -8192; PRAGMA temp_store = MEMORY; "
        "PRAGMA wal_autocheckpoint = 4000");
    if (rc.failed()) return rc;
    if (version == schema::top) return {};
    if (sql_.canWrite()) return upgrade();
    if (rc = sql_.copyToMemory(); rc.ok()) rc = upgrade();
    return rc.ok() ? sql_.execute("PRAGMA query_only = ON") : rc;
}

Rc ObjectCatalogue::verify() {
    // Where there are views, the first one passes over the pages that are free, and the next backup needs
    // them.
    for (const char* const check : {"PRAGMA quick_check(1)", "PRAGMA quick_check(sqlite_schema)"}) {
        SqlRows rows = sql_.query(check);
        if (!rows.next()) return rows.result().failed() ? rows.result() : rc::dbCorrupt;
        if (rows.text(0) != "ok") return rc::dbCorrupt;
    }
    return {};
}

Rc ObjectCatalogue::upgrade() {
    SqlTransaction transaction(sql_);
    if (transaction.begun().failed()) return transaction.begun();
    // Another process may have been quicker.
    Rc rc;
    const auto version = sql_.value(rc, "PRAGMA user_version");
    if (rc.failed()) return rc;
    if (version >= schema::top) return version == schema::top ? rc::success : rc::dbDownlevel;
    if (rc = schema::climb(sql_, *version); rc.failed()) return rc;
    rc = sql_.run(
        "INSERT OR REPLACE INTO facts VALUES('olderPrograms', 1)");  // StorageServer::takeOlderPrograms
    return rc.ok() ? transaction.commit() : rc;
}

// --- Nodes ---

Rc ObjectCatalogue::findNode(std::string_view name, StoredNode& node) {
    return readNode(sql_.query("SELECT * FROM nodes WHERE name = ?", name), node);
}

Rc ObjectCatalogue::findNode(std::int64_t id, StoredNode& node) {
    return readNode(sql_.query("SELECT * FROM nodes WHERE id = ?", id), node);
}

Rc ObjectCatalogue::saveNode(StoredNode& node) {
    if (node.id != 0)
        return sql_.run(
            "UPDATE nodes SET keys = ?, contact = ?, platform = ?, keysSet = ?, locked = ?, "
            "administrator = ? WHERE id = ?",
            ByteView(node.keys), node.contact, node.platform, node.keysSet, node.locked, node.administrator,
            node.id);
    // Rights of that name were meant for who had it before.
    Rc rc = sql_.run("DELETE FROM accessRules WHERE reader = CAST(? AS BLOB)", node.name);
    if (rc.ok())
        rc = sql_.run(
            "INSERT INTO nodes(id, name, keys, contact, platform, registered, lastAccess, keysSet, locked, "
            "administrator) SELECT 1 + max(ifnull((SELECT max(id) FROM nodes), 0), "
            "ifnull((SELECT value FROM facts WHERE name = 'lastNode'), 0)), ?, ?, ?, ?, ?, ?, ?, ?, ?",
            node.name, ByteView(node.keys), node.contact, node.platform, node.registered, node.lastAccess,
            node.keysSet, node.locked, node.administrator);
    if (rc.ok()) node.id = sql_.lastRow();
    return rc;
}

Rc ObjectCatalogue::removeNode(std::int64_t id) {
    FirstFailure failure;
    failure.note(
        sql_.run("INSERT OR REPLACE INTO facts SELECT 'lastNode', max(?, ifnull((SELECT value FROM facts "
                 "WHERE name = 'lastNode'), 0))",
                 id));
    failure.note(sql_.run("DELETE FROM accessRules WHERE node = ?", id));
    failure.note(sql_.run("DELETE FROM lastCommits WHERE node = ?", id));
    failure.note(sql_.run("DELETE FROM platforms WHERE node = ?", id));
    failure.note(sql_.run("DELETE FROM nodes WHERE id = ?", id));
    return failure.result();
}

Rc ObjectCatalogue::noteAccess(std::int64_t node, std::string_view platform, std::string_view hardware,
                               Seconds now) {
    // A sign-on need not wait for the disk: nothing depends on this date.
    FirstFailure failure;
    failure.note(sql_.run("PRAGMA synchronous = NORMAL"));
    failure.note(
        sql_.run("UPDATE nodes SET lastAccess = ?, platform = ?, "
                 "hardware = ifnull(nullif(?, ''), hardware) WHERE id = ?",
                 now, platform, hardware, node));
    failure.note(sql_.run("PRAGMA synchronous = FULL"));
    return failure.result();
}

// --- File spaces ---

Rc ObjectCatalogue::findFileSpace(std::uint32_t id, StoredFileSpace& fileSpace) {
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
    const auto other =
        sql_.value(rc, "SELECT id FROM fileSpaces WHERE node = ? AND name = ?", fs.node, ByteView(fs.name));
    if (rc.failed()) return rc;
    if (other && *other != fs.id) return rc::alreadyExists;
    constexpr const char* save =
        "INSERT INTO fileSpaces VALUES(nullif(?, 0), ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, "
        "?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) "
        "ON CONFLICT(id) DO UPDATE SET name = excluded.name, type = excluded.type, info = excluded.info, "
        "delimiter = excluded.delimiter, codePage = excluded.codePage, occupancy = excluded.occupancy, "
        "capacity = excluded.capacity, backStart = excluded.backStart, backComplete = excluded.backComplete, "
        "imageDate = excluded.imageDate, lastBackup = excluded.lastBackup, "
        "lastArchive = excluded.lastArchive, lastMigration = excluded.lastMigration, "
        "maxPathLength = excluded.maxPathLength, objectCount = excluded.objectCount, "
        "entityName = excluded.entityName, entityType = excluded.entityType, parentName = "
        "excluded.parentName, "
        "macAddress = excluded.macAddress, entityInfo = excluded.entityInfo, protectSize = "
        "excluded.protectSize";
    fs.columns([&](const auto&... values) { rc = sql_.run(save, values...); });
    if (rc.ok() && fs.id == 0) fs.id = static_cast<std::uint32_t>(sql_.lastRow());
    return rc;
}

Rc ObjectCatalogue::noteDeletion(std::uint32_t fileSpace, Seconds now) {
    // Later than any use of it, also within one second.
    return sql_.run(
        "UPDATE fileSpaces SET deletion = max(?, max(backStart, backComplete, lastBackup) + 1) WHERE id = ?",
        now, fileSpace);
}

Rc ObjectCatalogue::removeFileSpace(const StoredFileSpace& fileSpace) {
    const Rc rc = sql_.run("DELETE FROM accessRules WHERE fileSpace = ?", fileSpace.id);
    return rc.ok() ? sql_.run("UPDATE fileSpaces SET node = NULL WHERE id = ?", fileSpace.id) : rc;
}

// What it holds goes to a deleted one.
Rc ObjectCatalogue::emptyFileSpace(const StoredFileSpace& fileSpace, Repository repository) {
    StoredFileSpace emptied = fileSpace;
    emptied.id = 0;
    emptied.name.insert(emptied.name.begin(), std::uint8_t{0});
    if (const Rc rc = saveFileSpace(emptied); rc.failed()) return rc;
    if (const Rc rc = sql_.run("UPDATE fileSpaces SET node = NULL WHERE id = ?", emptied.id); rc.failed())
        return rc;
    return sql_.run("UPDATE directories SET fileSpace = ? WHERE fileSpace = ? AND repository = ?", emptied.id,
                    fileSpace.id, repository);
}

// --- Management classes ---

Rc ObjectCatalogue::readClasses(std::map<std::string, std::uint32_t>& numbers) {
    numbers.clear();
    SqlRows rows = sql_.query("SELECT name, number FROM classes");
    while (rows.next()) numbers.emplace(rows.text(0), rows.number<std::uint32_t>(1));
    return rows.result();
}

Rc ObjectCatalogue::enact(PolicySet& policy) {
    FirstFailure failure;
    failure.note(numberClasses(policy));
    failure.note(dateActivation(policy));
    return failure.result();
}

Rc ObjectCatalogue::numberClasses(PolicySet& policy) {
    std::map<std::string, std::uint32_t> numbers;
    if (const Rc rc = readClasses(numbers); rc.failed()) return rc;
    const auto isNew = [&](const MgmtClass& mgmtClass) { return !numbers.contains(toUtf8(mgmtClass.name)); };
    Rc stored;
    if (std::ranges::any_of(policy.classes, isNew)) {
        SqlTransaction transaction(sql_);
        stored = transaction.begun();
        if (const Rc rc = readClasses(numbers); rc.failed()) return rc;
        // Versions of a catalogue without names know their classes by the order of the settings.
        std::uint32_t last = 0;
        if (!numbers.empty()) {
            Rc rc;
            last = static_cast<std::uint32_t>(sql_.value(rc,
                                                         "SELECT max((SELECT max(number) FROM classes), "
                                                         "(SELECT ifnull(max(mgmtClass), 0) FROM versions))")
                                                  .value_or(0));
            if (rc.failed()) return rc;
        }
        for (const MgmtClass& mgmtClass : policy.classes) {
            if (!isNew(mgmtClass)) continue;
            const std::string name = toUtf8(mgmtClass.name);
            numbers.emplace(name, ++last);
            if (stored.ok()) stored = sql_.run("INSERT INTO classes VALUES(?, ?)", last, name);
        }
        if (stored.ok()) stored = transaction.commit();
    }
    for (MgmtClass& mgmtClass : policy.classes) mgmtClass.number = numbers[toUtf8(mgmtClass.name)];
    policy.defaultClassNumber = numbers[toUtf8(policy.defaultClassName)];
    if (policy.defaultClass) policy.defaultClass->number = policy.defaultClassNumber;
    return stored;
}

// Clients look at everything again after a new policy. The first one is as old as it says.
Rc ObjectCatalogue::dateActivation(PolicySet& policy) {
    PolicySet undated = policy;
    undated.activation = {};
    const std::int64_t sum = crc32c(psqWritePolicyData(undated), 0);
    Rc rc;
    const auto known = sql_.value(rc, "SELECT value FROM facts WHERE name = 'policy'");
    if (rc.ok() && known != sum) {
        SqlTransaction transaction(sql_);
        rc = transaction.begun();
        if (rc.ok()) rc = sql_.run("INSERT OR REPLACE INTO facts VALUES('policy', ?)", sum);
        if (rc.ok()) rc = sql_.run("DELETE FROM facts WHERE name IN ('cleanedAt', 'lookedAt')");
        if (rc.ok() && known)
            rc = sql_.run("INSERT OR REPLACE INTO facts VALUES('policyActivation', ?)", secondsNow());
        if (rc.ok()) rc = transaction.commit();
    }
    if (rc.failed()) return rc;
    const auto date = sql_.value(rc, "SELECT value FROM facts WHERE name = 'policyActivation'");
    if (date) policy.activation = dateFromTime(*date);
    return rc;
}

Rc ObjectCatalogue::ownName(std::u16string& name) {
    Rc rc;
    const char* const question = "SELECT value FROM facts WHERE name = 'server'";
    std::optional<std::int64_t> number = sql_.value(rc, question);
    if (rc.ok() && !number) {
        // Clients know the ones from before as "ZARSERVER".
        SqlTransaction transaction(sql_);
        rc = transaction.begun();
        if (rc.ok())
            rc = sql_.run(
                "INSERT OR IGNORE INTO facts SELECT 'server', "
                "CASE WHEN EXISTS(SELECT 1 FROM nodes) THEN 0 ELSE random() & 0x3FFFFFFF END");
        if (rc.ok()) rc = transaction.commit();
        if (rc.ok()) number = sql_.value(rc, question);
    }
    name = u"ZARSERVER";
    if (!number || *number == 0) return rc;
    name += u'-';
    for (int letter = 0; letter < 6; ++letter, *number >>= 5)
        name += u"ABCDEFGHIJKLMNOPQRSTUVWXYZ234567"[*number & 31];
    return rc;
}

// --- Versions ---

std::uint64_t restoredSize(const StoredVersion& version) {
    ObjectInfo info;
    constexpr std::uint16_t packed = StoredVersion::hasPieces | StoredVersion::isPacked;
    const bool isTold = (version.flags & packed) && info.read(version.info).ok();
    return isTold ? info.fileSize : version.stream.sent();
}

ByteView shortName(ByteView name) {
    return hasUnicodeMarker(name) ? name.first(name.size() - sizeof unicodeMarker) : name;
}

StoredName storedName(ByteView name) {
    if (!hasUnicodeMarker(name)) return name;
    const ByteView text = shortName(name);
    return std::string_view(reinterpret_cast<const char*>(text.data()), text.size());
}

StoredVersion readVersion(const SqlRows& row) {
    StoredVersion version;
    ObjectKey& name = version.name;
    StoredStream& stream = version.stream;
    row.read(version.id, name.fileSpace, name.type, name.hl, name.ll, version.mgmtClass, version.copyGroup,
             version.owner, version.info, version.inserted, version.ended, stream.container, stream.start,
             stream.length, stream.crc, version.flags, name.repository);
    stream.plain = row.number<std::uint64_t>(19);
    version.endNumber = row.number<std::uint64_t>(20);
    return version;
}

Rc ObjectCatalogue::extras(std::uint64_t id, VersionExtras& extras) {
    extras = {};
    SqlRows rows = sql_.query("SELECT token, header, encryptionKey FROM extras WHERE version = ?", id);
    if (rows.next()) rows.read(extras.recognitionToken, extras.clientHeader, extras.encryptionKey);
    return rows.result();
}

Rc ObjectCatalogue::memberships(std::uint64_t id, std::vector<Membership>& memberships) {
    memberships.clear();
    SqlRows rows = sql_.query("SELECT type, leader FROM members WHERE member = ? ORDER BY leader", id);
    while (rows.next()) memberships.push_back({rows.number<std::uint8_t>(0), rows.number<std::uint64_t>(1)});
    return rows.result();
}

std::string ObjectCatalogue::pathOf(std::uint64_t id) {
    SqlRows rows = sql_.query("SELECT * FROM objects WHERE id = ?", id);
    if (!rows.next()) return {};
    const ObjectKey name = readVersion(rows).name;
    StoredFileSpace fileSpace;
    (void)findFileSpace(name.fileSpace, fileSpace);
    return typedPathOf(nameText(fileSpace.name), nameText(name.hl), nameText(name.ll));
}

Rc ObjectCatalogue::noteDamage(std::uint64_t id) {
    if (sql_.isGone()) return rc::dbCannotOpen;  // with its data, or on the way
    Rc rc = sql_.run("UPDATE versions SET flags = flags | ?1 WHERE id = ?2 AND flags & ?1 = 0",
                     StoredVersion::isDamaged, id);
    if (rc.failed() || sql_.changes() == 0) return rc;
    (void)errorLogWrite(formatNarrow("The stored data of '%s' is damaged.\n", pathOf(id)));
    // So is what was stored as a difference to it.
    rc = sql_.run(
        "UPDATE versions SET flags = flags | ? WHERE id IN (SELECT member FROM members WHERE leader = ? AND "
        "type = ?)",
        StoredVersion::isDamaged, id, groupType::delta);
    if (rc.failed()) return rc;
    // Who trusts that nothing has changed looks again.
    return sql_.run(
        "UPDATE fileSpaces SET deletion = max(?, max(backStart, backComplete, lastBackup) + 1) "
        "WHERE id = (SELECT fileSpace FROM objects WHERE id = ?)",
        secondsNow(), id);
}

Rc ObjectCatalogue::forgetDamage(std::uint64_t id) {
    Rc rc;
    const auto noted =
        sql_.value(rc, "SELECT flags & ? FROM versions WHERE id = ?", StoredVersion::isDamaged, id);
    if (rc.failed() || noted.value_or(0) == 0) return rc;
    return sql_.run("UPDATE versions SET flags = flags & ~? WHERE id = ?", StoredVersion::isDamaged, id);
}

std::u16string nameText(ByteView name) {
    std::u16string text;
    (void)cuExtractVchar(VF_HL, name, text, TextRules().with(Unicode::byMarker));
    return text;
}

// --- Dates ---

dsDate verbDate(Seconds time) {
    // Answers come in the order in which objects were stored: most repeat the last second.
    thread_local Seconds last = 0;
    thread_local dsDate date;
    if (time == 0) return {};
    if (time != last) {
        date = utcDateFromTime(time);
        last = time;
    }
    return date;
}

Seconds secondsOf(const dsDate& date) {
    return date.isZero() || date.year() == neverDate.year() ? 0 : utcDateToTime(date);
}

Seconds secondsNow() {
    return unixSeconds(theClock().wall());
}

// --- Pool ---

Rc CataloguePool::borrow(Lease& lease) {
    lease.pool_ = this;
    {
        std::lock_guard lock(mutex_);
        if (!free_.empty()) {
            lease.catalogue_ = std::move(free_.back());
            free_.pop_back();
            return {};
        }
    }
    auto catalogue = std::make_unique<ObjectCatalogue>();
    const Rc rc = folder_.opened() ? catalogue->open(folder_.opened(), u"catalogue.db") : rc::dbCannotOpen;
    if (rc.failed()) return rc;
    catalogue->sql().queueAt(turns_, interrupted_);
    lease.catalogue_ = std::move(catalogue);
    return {};
}

void CataloguePool::giveBack(std::unique_ptr<ObjectCatalogue> catalogue) {
    if (!catalogue->sql().canWrite()) return;  // the next one may find room again
    std::lock_guard lock(mutex_);
    if (free_.size() < 8) free_.push_back(std::move(catalogue));
}

void CataloguePool::clear() {
    std::lock_guard lock(mutex_);
    free_.clear();
}

}  // namespace zar
