#include "base/memory.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <cstdint>
#include <cstring>
#include <thread>
#include <vector>

#include "base/current.h"
#include "base/linked_list.h"
#include "base/memory_pool.h"
#include "base/trace/trace.h"

namespace zar {
namespace {

// What the trace was told.
class Told {
public:
    Told() {
        trSetOutputCallback([this](TraceConsole kind, std::string_view text) {
            if (kind == TraceConsole::text) text_ += text;
            return true;
        });
        EXPECT_TRUE(traceSetFlags("ERROR").ok());
        EXPECT_TRUE(traceOpen("CONSOLE", false).ok());
    }
    ~Told() { traceClose(); }
    // True when this was said since the last question.
    bool heard(std::string_view part) { return std::exchange(text_, {}).find(part) != std::string::npos; }

private:
    Trace trace_{ProgramType::utility};
    Present<Trace> present_{trace_};
    std::string text_;
};

TEST(Memory, reportsWhatIsWrongWithABlock) {
    Told told;
    auto* block = static_cast<char*>(dsMalloc(5));
    std::memset(block, 'x', 5);
    EXPECT_TRUE(dsCheckBlock(block));
    const char after = block[5];
    block[5] = 'x';
    EXPECT_EQ(dsRealloc(block, 10), nullptr);
    EXPECT_TRUE(told.heard("trailer invalid"));
    dsFree(block);
    EXPECT_TRUE(told.heard("trailer invalid"));
    block[5] = after;
    dsFree(block);
    EXPECT_FALSE(told.heard("invalid"));
    dsFree(block);
    EXPECT_TRUE(told.heard("already released"));
    dsFree(nullptr);
    EXPECT_TRUE(told.heard("NULL pointer"));
}

TEST(Memory, refusesSizesThatCannotBe) {
    Told told;
    static std::size_t asked;
    dsSetAllocFailHook([](std::size_t size) { asked = size; });
    const volatile std::size_t huge = SIZE_MAX - 9;
    EXPECT_EQ(dsMalloc(huge), nullptr);
    EXPECT_EQ(asked, huge);
    EXPECT_TRUE(told.heard("calloc() failed"));
    dsSetAllocFailHook(nullptr);
    EXPECT_EQ(dsCalloc(huge / 2, 4), nullptr);
    const TrackedPtr<char> empty(static_cast<char*>(dsMalloc(0)));
    EXPECT_NE(empty, nullptr);

    auto* block = static_cast<char*>(dsRealloc(nullptr, 3));
    std::memcpy(block, "abc", 3);
    EXPECT_EQ(dsRealloc(block, huge), nullptr);
    EXPECT_TRUE(dsCheckBlock(block));  // still whole
    block = static_cast<char*>(dsRealloc(block, 100000));
    EXPECT_EQ(std::string_view(block, 3), "abc");
    dsFree(block);
}

TEST(MemoryPool, givesEverythingBack) {
    PoolTable table;
    const Present present(table);
    const auto inUse = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    const std::size_t before = inUse();
    std::vector<mpPool> pools(1000);
    for (mpPool& pool : pools) {
        pool = mpCreate(4);
        ASSERT_GT(pool, 0);
        for (std::size_t i = 0; i < 10000; ++i) {
            auto* memory = static_cast<std::uint8_t*>(mpAlloc(pool, 1 + i % 24));
            ASSERT_EQ(reinterpret_cast<std::uintptr_t>(memory) % 8, 0u);
            memory[i % 24] = 1;
        }
    }
    EXPECT_EQ(mpGetPeakCount(), 1000u);
    for (const mpPool pool : pools) mpDestroy(pool);
    pools = {};
    EXPECT_LE(inUse(), before + 100000);  // the table itself stays
    EXPECT_EQ(mpAlloc(1, 8), nullptr);
    mpDestroy(1);
    mpDestroy(-1);
    EXPECT_EQ(mpAlloc(1 << 30, 8), nullptr);
}

TEST(MemoryPool, servesManyThreadsAtOnce) {
    MemoryPool pool;
    std::vector<std::vector<std::uint64_t*>> taken(4);
    std::vector<std::thread> threads;
    for (std::size_t id = 0; id < taken.size(); ++id) {
        threads.emplace_back([&, id] {
            for (std::size_t i = 0; i < 20000; ++i) {
                auto* memory = static_cast<std::uint64_t*>(pool.take(i % 100 ? 8 : 3000));
                *memory = id;
                taken[id].push_back(memory);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    for (std::size_t id = 0; id < taken.size(); ++id)
        for (const std::uint64_t* memory : taken[id]) ASSERT_EQ(*memory, id);
    EXPECT_EQ(pool.take(SIZE_MAX - 3), nullptr);
    EXPECT_NE(pool.take(8), nullptr);  // a refusal closes nothing
}

TEST(MemoryPool, holdsContainers) {
    MemoryPool pool;
    struct alignas(64) Wide {
        char byte;
    };
    std::pmr::vector<Wide> wide(&pool);
    wide.resize(3);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(wide.data()) % 64, 0u);

    htTable names(&pool);
    bool inserted;
    const auto first = names.htLookupOrInsert(u"ab", &inserted);
    EXPECT_TRUE(inserted);
    names.htLookupOrInsert(u"ba");
    const std::u16string again = u"ab";
    EXPECT_EQ(names.htLookupOrInsert(again, &inserted).data(), first.data());
    EXPECT_FALSE(inserted);
    EXPECT_EQ(names.size(), 2u);
}

}  // namespace
}  // namespace zar
