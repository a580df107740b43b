// Keeps one copy of each distinct name, so that long lists of objects share
// their directory names and compare them by address.
#pragma once

#include <cstddef>
#include <memory>
#include <string_view>
#include <unordered_set>

#include "base/memory_pool.h"

namespace zar {

class htTable {
public:
    // Names are kept in the given pool, which must outlive them, or in one of the table's own.
    explicit htTable(MemoryPool* names = nullptr);
    ~htTable();

    // The stored text equal to the key, with a terminator behind it; it is stored
    // when it is new. Its address is the same in every call.
    std::u16string_view htLookupOrInsert(std::u16string_view key, bool* inserted = nullptr);
    std::size_t size() const { return stored_.size(); }

private:
    MemoryPool own_;
    MemoryPool& names_;
    std::unordered_set<std::u16string_view> stored_;
};

}  // namespace zar
