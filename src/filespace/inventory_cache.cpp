/*
 * Writes, reads and marks inventory entries in the run's database, and turns its failures into the
 * cache's own codes.
 */
#include "filespace/inventory_cache.h"

#include "base/codes.h"

namespace zar {

Rc baCache::baCacheAddEntry(std::u16string_view key, const attrib_t& attributes, std::uint64_t value,
                            bool inspected) {
    return mapDBResult(dbPut(key, InventoryEntry{inspected ? 1u : 0u, value, {attributes}}));
}

Rc baCache::baCacheQueryEntry(std::u16string_view key, InventoryEntry& entry) {
    const Rc rc = dbGet(key, entry);
    return rc == rc::notFound ? rc : mapDBResult(rc);
}

Rc baCache::baCacheInspectEntry(std::u16string_view key, std::uint16_t type, InventoryEntry& entry) {
    const Rc rc = baCacheQueryEntry(key, entry);
    // An entry of another type stays unmarked though the call succeeds: a directory where the
    // server has a file leaves that file among the vanished.
    if (rc.failed() || entry.inspected != 0 || entry.attributes.attrib.type != type) return rc;
    InventoryEntry marked = entry;
    marked.inspected = 1;
    return mapDBResult(dbPut(key, marked));
}

}  // namespace zar
