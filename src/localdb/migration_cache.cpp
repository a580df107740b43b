#include "localdb/migration_cache.h"

#include "base/codes.h"

namespace zar {

Rc baCacheMigr::baCacheMigrInit(std::u16string_view fsName, std::u16string_view cacheDirLoc) {
    return begin(fsName, cacheDirLoc);
}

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
    return mapDBResult(dbPut(key, entry));
}

Rc baCacheMigr::baCacheMigrQueryEntry(std::u16string_view key, MigrationEntry& entry) {
    const Rc rc = dbGet(key, entry);
    return rc == rc::notFound ? rc : mapDBResult(rc);
}

Rc baCacheMigr::baCacheMigrInspectEntry(std::u16string_view key, MigrationEntry& entry) {
    const Rc rc = baCacheMigrQueryEntry(key, entry);
    if (rc.failed() || entry.inspected != 0) return rc;
    MigrationEntry marked = entry;
    marked.inspected = 1;
    return mapDBResult(dbPut(key, marked));
}

}  // namespace zar
