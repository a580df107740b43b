// Many small allocations that live and die together: they are taken one behind
// the other from large blocks and given back all at once. Any thread may take
// from any pool, and pools don't wait for each other.
//
//     MemoryPool pool;
//     std::pmr::vector<Entry> entries(&pool);  // standard containers live in it
//     LinkedList<Name> names(&pool);
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <memory_resource>
#include <mutex>
#include <source_location>
#include <span>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "platform/no_copy.h"

namespace zar {

class MemoryPool : public std::pmr::memory_resource, NoCopy {
public:
    // Data bytes come in blocks of about this many kilobytes, at least 2.
    explicit MemoryPool(std::size_t kilobytes = 2);

    // Aligned to 8 bytes; null when there is no memory, and a later call may succeed again.
    void* take(std::size_t size) noexcept;
    // A copy with a terminator; null when there is no memory.
    const char16_t* copy(std::u16string_view text) noexcept;

    std::size_t blockSize() const { return blockSize_; }
    std::size_t bytesHeld() const;  // taken from the system

private:
    void* do_allocate(std::size_t size, std::size_t alignment) override;
    void do_deallocate(void*, std::size_t, std::size_t) override {}
    bool do_is_equal(const std::pmr::memory_resource& other) const noexcept override {
        return this == &other;
    }

    const std::size_t blockSize_;
    mutable std::mutex mutex_;  // guards the rest
    std::vector<std::unique_ptr<std::byte[]>> blocks_;
    std::span<std::byte> left_;  // of the block that small requests share
    std::size_t held_ = 0;
};

// --- Pools by number ---
// For interfaces that pass a pool as a small integer; 0 stands for none.

using mpPool = std::int32_t;

// The numbered pools of one engine; without one Present there are none.
struct PoolTable {
    std::mutex mutex;
    std::map<mpPool, std::unique_ptr<MemoryPool>> pools;
    std::size_t peak = 0;  // the most that were alive at once
};

// -1 when no pool can be made.
mpPool mpCreate(std::size_t kilobytes, std::source_location where = std::source_location::current());
void mpDestroy(mpPool pool, std::source_location where = std::source_location::current());
void* mpAlloc(mpPool pool, std::size_t size);
// An empty text gives one shared empty text.
const char16_t* mpStrDup(mpPool pool, std::u16string_view text);
// The pool behind a number, for containers; null when there is none.
MemoryPool* mpGetPool(mpPool pool);
std::size_t mpGetPeakCount();  // the most pools that were alive at once

// Keeps one copy of each distinct name, so that long lists of objects share
// their directory names and compare them by address.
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
