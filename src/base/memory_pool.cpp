#include "base/memory_pool.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <new>
#include <utility>
#include <vector>

#include "base/current.h"
#include "base/trace/trace_diagnostics.h"

namespace zar {

// A block's data begins right behind its header.
struct alignas(16) MemoryPool::Block {
    Block* next;
    std::size_t capacity;
    std::atomic<std::size_t> used;  // may count requests that did not fit any more

    std::byte* data() { return reinterpret_cast<std::byte*>(this + 1); }
};

namespace {

constexpr std::size_t alignment = 8;
constexpr std::size_t largest = PTRDIFF_MAX - 64;

constexpr std::size_t rounded(std::size_t size) {
    return std::max(alignment, (size + alignment - 1) & ~(alignment - 1));
}

// An address that no other living thread has.
const void* thisThread() {
    constinit static thread_local char mark = 0;
    return &mark;
}

}  // namespace

MemoryPool::MemoryPool(std::size_t kilobytes)
    : blockSize_(std::clamp<std::size_t>(kilobytes, 2, 1 << 20) * 1024), owner_(thisThread()) {}

MemoryPool::~MemoryPool() {
    for (Block* block = blocks_; block;) {
        Block* next = block->next;
        std::free(block);
        block = next;
    }
}

void* MemoryPool::take(std::size_t size) noexcept {
    if (size > largest) return nullptr;
    const std::size_t bytes = rounded(size);
    if (owner_ == thisThread() && bytes <= static_cast<std::size_t>(ownEnd_ - ownNext_)) {
        return std::exchange(ownNext_, ownNext_ + bytes);
    }
    // A large request must not use up the block that small ones share.
    if (bytes > blockSize_ / 4) {
        const std::lock_guard lock(growing_);
        Block* block = addBlock(bytes);
        return block ? block->data() : nullptr;
    }
    return owner_ == thisThread() ? takeFromNewBlock(bytes) : takeShared(bytes);
}

void* MemoryPool::takeFromNewBlock(std::size_t bytes) noexcept {
    const std::lock_guard lock(growing_);
    Block* block = addBlock(blockSize_ - sizeof(Block));
    if (!block) return nullptr;
    ownNext_ = block->data() + bytes;
    ownEnd_ = block->data() + block->capacity;
    return block->data();
}

void* MemoryPool::takeShared(std::size_t bytes) noexcept {
    const auto takeFrom = [bytes](Block* block) -> void* {
        const std::size_t at = block ? block->used.fetch_add(bytes, std::memory_order_relaxed) : 0;
        return block && at + bytes <= block->capacity ? block->data() + at : nullptr;
    };
    if (void* memory = takeFrom(shared_.load(std::memory_order_acquire))) return memory;
    const std::lock_guard lock(growing_);
    // Another thread may have brought a new block meanwhile.
    if (void* memory = takeFrom(shared_.load(std::memory_order_relaxed))) return memory;
    Block* block = addBlock(blockSize_ - sizeof(Block));
    if (!block) return nullptr;
    block->used = bytes;
    shared_.store(block, std::memory_order_release);
    return block->data();
}

MemoryPool::Block* MemoryPool::addBlock(std::size_t capacity) noexcept {
    void* memory = std::malloc(sizeof(Block) + capacity);
    if (!memory) return nullptr;
    blocks_ = ::new (memory) Block{blocks_, capacity, 0};
    held_ += sizeof(Block) + capacity;
    return blocks_;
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
    const std::lock_guard lock(growing_);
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

namespace {

// Slots never move, so that an allocation finds its pool without a lock.
constexpr std::size_t slotsInChunk = 2048, mostChunks = 1024;
using Chunk = std::array<std::atomic<MemoryPool*>, slotsInChunk>;

}  // namespace

struct PoolTable::State {
    std::array<std::atomic<Chunk*>, mostChunks> chunks{};
    std::mutex mutex;  // creating and destroying
    std::vector<mpPool> freeNumbers;
    mpPool next = 1;  // 0 is no pool
    std::size_t count = 0, peak = 0;

    std::atomic<MemoryPool*>* slot(mpPool pool) {
        if (pool < 1 || pool >= static_cast<mpPool>(slotsInChunk * mostChunks)) return nullptr;
        const auto index = static_cast<std::size_t>(pool);
        Chunk* chunk = chunks[index / slotsInChunk].load(std::memory_order_acquire);
        return chunk ? &(*chunk)[index % slotsInChunk] : nullptr;
    }

    mpPool add(std::unique_ptr<MemoryPool> pool) {
        const std::lock_guard lock(mutex);
        freeNumbers.reserve(count + freeNumbers.size() + 1);  // so that giving a number back never fails
        mpPool number;
        if (!freeNumbers.empty()) {
            number = freeNumbers.back();
            freeNumbers.pop_back();
        } else {
            if (static_cast<std::size_t>(next) >= slotsInChunk * mostChunks) throw std::bad_alloc();
            auto& chunk = chunks[static_cast<std::size_t>(next) / slotsInChunk];
            if (!chunk) chunk = new Chunk{};
            number = next++;
        }
        *slot(number) = pool.release();
        peak = std::max(peak, ++count);
        return number;
    }

    std::unique_ptr<MemoryPool> remove(mpPool number) {
        const std::lock_guard lock(mutex);
        auto* place = slot(number);
        std::unique_ptr<MemoryPool> pool(place ? place->exchange(nullptr) : nullptr);
        if (pool) {
            freeNumbers.push_back(number);
            --count;
        }
        return pool;
    }
};

PoolTable::PoolTable() : state_(std::make_unique<State>()) {}

PoolTable::~PoolTable() {
    for (auto& chunk : state_->chunks) {
        if (!chunk) continue;
        for (auto& pool : *chunk.load()) delete pool.load();
        delete chunk.load();
    }
}

mpPool mpCreate(std::size_t kilobytes, std::source_location where) {
    PoolTable* table = current<PoolTable>();
    if (!table) return -1;
    try {
        auto pool = std::make_unique<MemoryPool>(kilobytes);
        const std::size_t blockSize = pool->blockSize();
        const mpPool number = table->state().add(std::move(pool));
        if (traceOn(TR_MEMORY))
            trVMsgPrintf(where, 21151, Inserts(number, blockSize, where.file_name(), where.line()));
        return number;
    } catch (const std::bad_alloc&) {
        return -1;
    }
}

void mpDestroy(mpPool number, std::source_location where) {
    PoolTable* table = current<PoolTable>();
    if (!table) return;
    const auto pool = table->state().remove(number);
    if (!pool) {
        trVMsgPrintf(where, 21153, Inserts(number));
    } else if (traceOn(TR_MEMORY)) {
        trVMsgPrintf(where, 21154, Inserts(number, pool->bytesHeld(), where.file_name(), where.line()));
    }
}

MemoryPool* mpGetPool(mpPool number) {
    PoolTable* table = current<PoolTable>();
    auto* slot = table ? table->state().slot(number) : nullptr;
    return slot ? slot->load(std::memory_order_acquire) : nullptr;
}

void* mpAlloc(mpPool number, std::size_t size) {
    MemoryPool* pool = mpGetPool(number);
    if (!pool) {
        (void)trMsgPrintfIf(TR_MEMORY, 21156, number);
        return nullptr;
    }
    if (size == 0) {
        (void)trMsgPrintfIf(TR_MEMORY, 21155, number);
        return nullptr;
    }
    void* memory = pool->take(size);
    if (!memory) (void)trMsgPrintfIf(TR_MEMORY, 21157, number);
    return memory;
}

const char16_t* mpStrDup(mpPool number, std::u16string_view text) {
    MemoryPool* pool = mpGetPool(number);
    if (!pool) {
        (void)trMsgPrintfIf(TR_MEMORY, 21156, number);
        return nullptr;
    }
    if (text.empty()) return u"";
    const char16_t* copy = pool->copy(text);
    if (!copy) (void)trMsgPrintfIf(TR_MEMORY, 21157, number);
    return copy;
}

std::size_t mpGetPeakCount() {
    PoolTable* table = current<PoolTable>();
    if (!table) return 0;
    const std::lock_guard lock(table->state().mutex);
    return table->state().peak;
}

}  // namespace zar
