// What a backup notes of migrated files, whose data lies in secondary storage:
// the list of those to retrieve and back up after the walk, by their serial
// numbers, and entries of objects like those of the inventory cache.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "localdb/run_cache.h"

namespace zar {

struct MigrationEntry {
    std::uint64_t nameIndex = 0;  // see baCacheMigr::name
    AttribRecord attributes;
    std::array<std::uint32_t, 4> values{};  // the caller's
    std::uint32_t inspected = 0;

    void fields(auto&& field) { field(nameIndex, attributes, values, inspected, Gap<4>{}); }
};

class baCacheMigr : public RunCache {
public:
    static constexpr std::uint16_t recordSize = 352;

    explicit baCacheMigr(std::uint16_t keySize) : RunCache(recordSize, keySize, u"KrvCacheMigr") {}

    // The results of all operations: rc::noMemory, rc::notFound, rc::cacheDiskFull, rc::cacheKeyTooLong, and
    // rc::cacheFailed for any other failure of the database.
    Rc baCacheMigrInit(std::u16string_view fsName, std::u16string_view cacheDirLoc = {});
    Rc baCacheMigrClose(bool remove) { return end(remove); }

    // The retrieve list: a file's full name under its serial number.
    Rc baCacheRetrieveAddEntry(std::u16string_view fullName, std::u16string_view key);
    Rc baCacheRetrieveQueryEntry(std::u16string_view key, std::u16string& fullName);

    // The entry gets the name and is stored under the key.
    Rc baCacheMigrAddEntry(std::u16string_view name, MigrationEntry entry, std::u16string_view key);
    Rc baCacheMigrQueryEntry(std::u16string_view key, MigrationEntry& entry);
    // Marks the entry as inspected. The one that is returned has its mark of before.
    Rc baCacheMigrInspectEntry(std::u16string_view key, MigrationEntry& entry);
    Rc baCacheMigrQuery(const Query<MigrationEntry>& what) { return query(what); }
    std::u16string name(const MigrationEntry& entry) const;

private:
    std::uint64_t keep(std::u16string_view name);

    // Names may be longer than a record, which holds their place in this list.
    std::vector<std::u16string> names_;
};

}  // namespace zar
