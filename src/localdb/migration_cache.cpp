/*
 * Stores entries of a fixed size in a database, while the file names stay in a list in memory. An
 * entry holds the place of its name in that list, so the name can be found only through the object
 * that added the entry. Failures of adding and querying go through mapDBResult before the caller
 * sees them.
 */
#include "localdb/migration_cache.h"

#include "base/codes.h"
#include "base/trace/trace.h"

namespace zar {

Rc baCacheMigr::baCacheMigrInit(std::u16string_view fsName, std::u16string_view cacheDirLoc) {
    const Rc rc = begin(fsName, cacheDirLoc);
    ZAR_TRACE(TR_BACACHEMIGR, "baCacheMigrInit(): '%s' in '%s', rc = %d\n", fsName, cacheDirLoc, rc);
    return rc;
}

// Places count from 1, so that 0 can mean no name: the first name gets 1, and name() finds it in
// names_[0]. A name that is added twice takes two places.
std::uint64_t baCacheMigr::keep(std::u16string_view name) {
    names_.emplace_back(name);
    return names_.size();
}

std::u16string baCacheMigr::name(const MigrationEntry& entry) const {
    return entry.nameIndex == 0 || entry.nameIndex > names_.size() ? std::u16string()
                                                                   : names_[entry.nameIndex - 1];
}

Rc baCacheMigr::baCacheRetrieveAddEntry(std::u16string_view fullName, std::u16string_view key) {
    std::vector<std::uint8_t> record(recordSize);
    // Fills just the first 8 bytes, where MigrationEntry has its nameIndex. The rest stays zero,
    // and baCacheRetrieveQueryEntry reads the record as a MigrationEntry.
    ByteWriter(record, ByteOrder::little).u64(keep(fullName));
    return mapDBResult(dbUpdEntry(key, record));
}

Rc baCacheMigr::baCacheRetrieveQueryEntry(std::u16string_view key, std::u16string& fullName) {
    MigrationEntry entry;
    const Rc rc = baCacheMigrQueryEntry(key, entry);
    if (rc.ok()) fullName = name(entry);
    return rc;
}

Rc baCacheMigr::baCacheMigrAddEntry(std::u16string_view name, MigrationEntry entry, std::u16string_view key) {
    entry.nameIndex = keep(name);
    const Rc rc = mapDBResult(dbPut(key, entry));
    ZAR_TRACE(TR_BACACHEMIGR, "baCacheMigrAddEntry(): '%s' as '%s', rc = %d\n", name, key, rc);
    return rc;
}

Rc baCacheMigr::baCacheMigrQueryEntry(std::u16string_view key, MigrationEntry& entry) {
    const Rc rc = dbGet(key, entry);
    // A missing key is passed on as it is, so that callers can tell it from a failure of the
    // database.
    return rc == rc::notFound ? rc : mapDBResult(rc);
}

Rc baCacheMigr::baCacheMigrInspectEntry(std::u16string_view key, MigrationEntry& entry) {
    const Rc rc = baCacheMigrQueryEntry(key, entry);
    if (rc.failed() || entry.inspected != 0) return rc;
    // The mark goes into a copy: the first caller gets inspected = 0 and later ones get 1, for
    // whom nothing is written again.
    MigrationEntry marked = entry;
    marked.inspected = 1;
    return mapDBResult(dbPut(key, marked));
}

}  // namespace zar
