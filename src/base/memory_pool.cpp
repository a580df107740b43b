#include "base/memory_pool.h"

#include <algorithm>
#include <new>
#include <utility>

#include "base/current.h"
#include "base/trace/trace_diagnostics.h"

namespace zar {
namespace {

constexpr std::size_t alignment = 8;
constexpr std::size_t largest = PTRDIFF_MAX - 64;

constexpr std::size_t rounded(std::size_t size) {
    return std::max(alignment, (size + alignment - 1) & ~(alignment - 1));
}

}  // namespace

MemoryPool::MemoryPool(std::size_t kilobytes)
    : blockSize_(std::clamp<std::size_t>(kilobytes, 2, 1 << 20) * 1024) {}

void* MemoryPool::take(std::size_t size) noexcept try {
    if (size > largest) return nullptr;
    const std::size_t bytes = rounded(size);
    const std::lock_guard lock(mutex_);
    if (bytes > left_.size()) {
        // A large request must not use up the block that small ones share.
        const bool isLarge = bytes > blockSize_ / 4;
        const std::size_t room = isLarge ? bytes : blockSize_;
        std::byte* const block =
            blocks_.emplace_back(std::make_unique_for_overwrite<std::byte[]>(room)).get();
        held_ += room;
        if (isLarge) return block;
        left_ = {block, room};
    }
    void* const memory = left_.data();
    left_ = left_.subspan(bytes);
    return memory;
} catch (const std::bad_alloc&) {
    return nullptr;
}

const char16_t* MemoryPool::copy(std::u16string_view text) noexcept {
    if (text.size() > largest / 2 - 1) return nullptr;
    auto* units = static_cast<char16_t*>(take((text.size() + 1) * sizeof(char16_t)));
    if (!units) return nullptr;
    std::copy(text.begin(), text.end(), units);
    units[text.size()] = u'\0';
    return units;
}

std::size_t MemoryPool::bytesHeld() const {
    const std::lock_guard lock(mutex_);
    return held_;
}

void* MemoryPool::do_allocate(std::size_t size, std::size_t wanted) {
    const std::size_t extra = wanted > alignment ? wanted - alignment : 0;
    void* memory = size <= largest - extra ? take(size + extra) : nullptr;
    if (!memory) throw std::bad_alloc();
    if (extra == 0) return memory;
    std::size_t room = size + extra;
    return std::align(wanted, size, memory, room);
}

// --- Pools by number ---

mpPool mpCreate(std::size_t kilobytes, std::source_location where) try {
    PoolTable* const table = current<PoolTable>();
    if (!table) return -1;
    auto pool = std::make_unique<MemoryPool>(kilobytes);
    const std::size_t blockSize = pool->blockSize();
    mpPool number = 1;  // 0 is no pool
    {
        const std::lock_guard lock(table->mutex);
        if (!table->pools.empty()) number += table->pools.rbegin()->first;
        table->pools.emplace(number, std::move(pool));
        table->peak = std::max(table->peak, table->pools.size());
    }
    if (traceOn(TR_MEMORY))
        trVMsgPrintf(where, 21151, Inserts(number, blockSize, where.file_name(), where.line()));
    return number;
} catch (const std::bad_alloc&) {
    return -1;
}

void mpDestroy(mpPool number, std::source_location where) {
    PoolTable* const table = current<PoolTable>();
    if (!table) return;
    std::unique_lock lock(table->mutex);
    const auto found = table->pools.extract(number);
    lock.unlock();
    if (!found)
        trVMsgPrintf(where, 21153, Inserts(number));
    else if (traceOn(TR_MEMORY))
        trVMsgPrintf(where, 21154,
                     Inserts(number, found.mapped()->bytesHeld(), where.file_name(), where.line()));
}

MemoryPool* mpGetPool(mpPool number) {
    PoolTable* const table = current<PoolTable>();
    if (!table) return nullptr;
    const std::lock_guard lock(table->mutex);
    const auto found = table->pools.find(number);
    return found == table->pools.end() ? nullptr : found->second.get();
}

// What `take` gets from the pool of this number; the trace tells why it is nothing.
static auto takeFrom(mpPool number, auto&& take) {
    MemoryPool* const pool = mpGetPool(number);
    const auto taken = pool ? take(*pool) : nullptr;
    if (!taken) (void)trMsgPrintfIf(TR_MEMORY, pool ? MessageNumber(21157) : MessageNumber(21156), number);
    return taken;
}

void* mpAlloc(mpPool number, std::size_t size) {
    if (size == 0 && mpGetPool(number)) {
        (void)trMsgPrintfIf(TR_MEMORY, 21155, number);
        return nullptr;
    }
    return takeFrom(number, [=](MemoryPool& pool) { return pool.take(size); });
}

const char16_t* mpStrDup(mpPool number, std::u16string_view text) {
    return takeFrom(number, [=](MemoryPool& pool) { return text.empty() ? u"" : pool.copy(text); });
}

std::size_t mpGetPeakCount() {
    PoolTable* const table = current<PoolTable>();
    if (!table) return 0;
    const std::lock_guard lock(table->mutex);
    return table->peak;
}

htTable::htTable(MemoryPool* names) : names_(names ? *names : own_) {}
htTable::~htTable() = default;

std::u16string_view htTable::htLookupOrInsert(std::u16string_view key, bool* inserted) {
    const auto found = stored_.find(key);
    if (inserted) *inserted = found == stored_.end();
    if (found != stored_.end()) return *found;
    const char16_t* copy = names_.copy(key);
    if (!copy) throw std::bad_alloc();
    return *stored_.emplace(copy, key.size()).first;
}

}  // namespace zar
