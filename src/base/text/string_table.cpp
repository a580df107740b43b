/*
 * Looks a name up by its content and copies it into the pool only when it is new, so that equal
 * names share one address.
 */
#include "base/text/string_table.h"

#include <new>

namespace zar {

htTable::htTable(MemoryPool* names) : names_(names ? *names : own_) {}
htTable::~htTable() = default;

std::u16string_view htTable::htLookupOrInsert(std::u16string_view key, bool* inserted) {
    const auto found = stored_.find(key);
    if (inserted) *inserted = found == stored_.end();
    if (found != stored_.end()) return *found;
    const char16_t* copy = names_.copy(key);
    if (!copy) throw std::bad_alloc();
    // The set must hold a view of the copy; the key's own memory may be gone after the call.
    return *stored_.emplace(copy, key.size()).first;
}

}  // namespace zar
