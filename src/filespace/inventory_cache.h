// The server's inventory of a file space on disk, for an incremental backup that
// must not hold it in memory. While the inventory arrives, every object becomes
// an entry under its full name; the walk over the local files inspects the
// entries it finds; those that are left at the end have vanished.
#pragma once

#include <cstdint>
#include <string_view>

#include "localdb/run_cache.h"

namespace zar {

struct InventoryEntry {
    std::uint32_t inspected = 0;  // 1: a local object has matched it
    std::uint64_t value = 0;      // what the directory tree keeps beside the attributes
    AttribRecord attributes;

    void fields(auto&& field) { field(inspected, Gap<4>{}, value, attributes, Gap<8>{}); }
};

class baCache : public RunCache {
public:
    static constexpr std::uint16_t recordSize = 344;

    explicit baCache(std::uint16_t keySize) : RunCache(recordSize, keySize, u"KrvCache") {}

    // The results of all operations: rc::noMemory, rc::notFound, rc::cacheDiskFull, rc::cacheKeyTooLong, and
    // rc::cacheFailed for any other failure of the database.
    Rc baCacheInit(std::u16string_view fsName, std::u16string_view cacheDirLoc = {}) {
        return begin(fsName, cacheDirLoc);
    }
    Rc baCacheClose(bool remove) { return end(remove); }

    Rc baCacheAddEntry(std::u16string_view key, const attrib_t& attributes, std::uint64_t value,
                       bool inspected = false);
    Rc baCacheQueryEntry(std::u16string_view key, InventoryEntry& entry);
    // Marks the entry as inspected when its object has this type (attrib_t::type).
    // The one that is returned has its mark of before.
    Rc baCacheInspectEntry(std::u16string_view key, std::uint16_t type, InventoryEntry& entry);
    Rc baCacheQuery(const Query<InventoryEntry>& what) { return query(what); }
};

}  // namespace zar
