#include "base/memory.h"

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

#include "base/trace/trace_diagnostics.h"

namespace zar {
namespace {

// Header, the caller's bytes, then the guard once more, right behind the last byte.
struct Header {
    std::uint64_t guard;
    std::uint64_t total;  // header, bytes and trailer
};
static_assert(sizeof(Header) == 16);  // the caller's bytes are aligned like the heap's

constexpr std::uint32_t live = 0xABCDDCBA;
constexpr std::uint32_t released = 0xDEADDEAD;
constexpr std::size_t overhead = sizeof(Header) + sizeof(live);
constexpr std::size_t largest = PTRDIFF_MAX - overhead;

std::atomic<AllocFailHook> failHook{nullptr};

char* trailer(Header* header) {
    return reinterpret_cast<char*>(header) + header->total - sizeof(live);
}
Header* headerOf(void* block) {
    return static_cast<Header*>(block) - 1;
}

void stamp(Header* header, std::uint32_t guard) {
    header->guard = guard;
    std::memcpy(trailer(header), &guard, sizeof(guard));
}

void* begin(Header* header, std::size_t size) {
    header->total = size + overhead;
    stamp(header, live);
    return header + 1;
}

// The last blocks that a thread released. They stay stamped and out of the heap
// for a while, so that a second release meets the stamp and not another's memory.
struct ReleasedBlocks {
    static constexpr std::size_t mostBytes = 64 * 1024;

    Header* blocks[16];
    unsigned next;
    bool over;             // the thread ends
    std::size_t keptUpTo;  // bytes; 0 before the first release and when the thread ends
};
constinit thread_local ReleasedBlocks releasedBlocks{};

// Frees them when the thread ends. Apart from them, because a variable with a
// destructor costs a test at every use.
struct ReleaseAtThreadEnd {
    ReleaseAtThreadEnd() { releasedBlocks.keptUpTo = ReleasedBlocks::mostBytes; }
    ~ReleaseAtThreadEnd() {
        releasedBlocks.keptUpTo = 0;
        releasedBlocks.over = true;
        for (Header* each : releasedBlocks.blocks) std::free(each);
    }
};

void keepReleased(Header* header) {
    ReleasedBlocks& released = releasedBlocks;
    std::free(std::exchange(released.blocks[released.next++ % std::size(released.blocks)], header));
}

[[gnu::noinline]] void releaseUnusual(Header* header) {
    if (releasedBlocks.over || header->total > ReleasedBlocks::mostBytes) return std::free(header);
    static thread_local const ReleaseAtThreadEnd atEnd;
    keepReleased(header);
}

void release(Header* header) {
    if (header->total > releasedBlocks.keptUpTo) [[unlikely]]
        return releaseUnusual(header);
    keepReleased(header);
}

// Reports need memory themselves: when that is short, one that fails ends here and
// one that comes from within another is left out.
void guarded(auto&& report) noexcept {
    thread_local bool reporting = false;
    if (reporting) return;
    reporting = true;
    try {
        report();
    } catch (const std::bad_alloc&) {
    }
    reporting = false;
}

// Trace and reports stand apart from the few instructions that every block passes.
template <class... Args>
[[gnu::cold, gnu::noinline]] void tell(CallerAt where, const char* format, const Args&... args) {
    guarded([&] {
        const KeepErrors keep;
        traceLine(formatNarrow(format, args..., where.file_name(), where.line()), where);
    });
}

// By value: a reference would send every block's address through memory.
[[gnu::cold, gnu::noinline]] void tellTaken(void* block, std::size_t size, CallerAt where) {
    tell(where, "DSMEM(+) Addr %p Size %lu File %s Line %d", block, size);
}
[[gnu::cold, gnu::noinline]] void tellReleased(void* block, CallerAt where) {
    tell(where, "DSMEM(-) Addr %p File %s Line %d", block);
}

template <class... Args>
[[gnu::cold, gnu::noinline]] void diagnose(CallerAt where, const char* format, const Args&... args) {
    guarded([&] { traceErrorMsg({TR_MEMORY, where}, format, args..., where.file_name(), where.line()); });
}

[[gnu::cold, gnu::noinline]] void* refuse(std::size_t size, CallerAt where) {
    diagnose(where, "calloc() failed: Size %lu File %s Line %d\n", size);
    const AllocFailHook hook = failHook.load();
    if (hook && size > 0) hook(size);
    return nullptr;
}

bool isSound(Header* header) {
    return header->guard == live && header->total >= overhead &&
           std::memcmp(trailer(header), &live, sizeof(live)) == 0;
}

[[gnu::cold, gnu::noinline]] void reportNull(CallerAt where) {
    diagnose(where, "Attempt to free NULL pointer. File %s Line %d\n");
}

[[gnu::cold, gnu::noinline]] void reportFault(const void* block, const Header* header, CallerAt where) {
    diagnose(where,
             header->guard == released
                 ? "Block header invalid, This block already released. Addr %p, File %s, Line %d\n"
             : header->guard != live || header->total < overhead
                 ? "Block header invalid, possible memory overwrite. Addr %p, File %s, Line %d\n"
                 : "Block trailer invalid, possible memory overwrite. Addr %p, File %s, Line %d\n",
             block);
}

}  // namespace

void* dsMalloc(std::size_t size, CallerAt where) {
    auto* header = size <= largest ? static_cast<Header*>(std::malloc(size + overhead)) : nullptr;
    if (!header) [[unlikely]]
        return refuse(size, where);
    void* const block = begin(header, size);
    if (traceOn(TR_MEMORY)) [[unlikely]]
        tellTaken(block, size, where);
    return block;
}

void* dsCalloc(std::size_t count, std::size_t size, CallerAt where) {
    std::size_t bytes;
    const bool fits = !__builtin_mul_overflow(count, size, &bytes) && bytes <= largest;
    auto* header = fits ? static_cast<Header*>(std::calloc(1, bytes + overhead)) : nullptr;
    if (!header) return refuse(size, where);
    void* block = begin(header, bytes);
    if (traceOn(TR_MEMORY))
        tell(where, "DSMEM(c+) Addr %p Size %lu Count %lu File %s Line %d", block, size, count);
    return block;
}

void* dsRealloc(void* old, std::size_t newSize, CallerAt where) {
    if (!dsCheckBlock(old, where)) return nullptr;
    const auto before = reinterpret_cast<std::uintptr_t>(old);
    Header* oldHeader = old ? headerOf(old) : nullptr;
    auto* header =
        newSize <= largest ? static_cast<Header*>(std::realloc(oldHeader, newSize + overhead)) : nullptr;
    if (!header) return refuse(newSize, where);
    void* block = begin(header, newSize);
    if (traceOn(TR_MEMORY))
        tell(where, "DSMEM(r+) naddr %p oaddr %p nsize %lu File %s Line %d", block,
             reinterpret_cast<void*>(before), newSize);
    return block;
}

void dsFree(void* block, CallerAt where) {
    if (!block) return reportNull(where);
    Header* header = headerOf(block);
    if (!isSound(header)) return reportFault(block, header, where);
    if (traceOn(TR_MEMORY)) [[unlikely]]
        tellReleased(block, where);
    stamp(header, released);
    release(header);  // comes last, so that nothing has to be kept for afterwards
}

bool dsCheckBlock(const void* block, CallerAt where) {
    if (!block) return true;
    Header* header = headerOf(const_cast<void*>(block));
    if (isSound(header)) return true;
    reportFault(block, header, where);
    return false;
}

void dsSetAllocFailHook(AllocFailHook hook) {
    failHook = hook;
}

}  // namespace zar
