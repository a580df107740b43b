// Deduplication: how fast data is cut, and what a look-up in the client's database of known chunks
// costs, in time and in memory. For a hundred million of them:
//
//     dedup_bench --benchmark_filter=lookUp --benchmark_min_time=300
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "platform/test_machine.h"
#include "reduction/dedup/dedup_db.h"
#include "session/test_server.h"

namespace zar {
namespace {

ChunkId chunkOf(std::uint64_t number) {
    ChunkId chunk{{}, 100'000};
    std::mt19937_64 random(number);
    for (std::uint8_t& byte : chunk.digest) byte = static_cast<std::uint8_t>(random());
    return chunk;
}

void cut(benchmark::State& state) {
    const ChunkSizes sizes{(128 << 10) - 1, 64 << 10, 1 << 20};
    std::mt19937 random(1);
    std::vector<std::uint8_t> bytes(64 << 20);
    for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random());
    for (auto _ : state)
        for (ByteView left = bytes; !left.empty();) {
            const std::size_t size = RabinLocateFP(left, sizes);
            left = left.subspan(size == 0 ? left.size() : size);
        }
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * bytes.size()));
}

// Every other one is known.
void lookUp(benchmark::State& state) {
    constexpr std::uint64_t known = 200'000;
    const TestMachine machine;
    DedupDB database;
    if (database.Initialize(u"C:\\cache", u"SERVER", u"NODE", 0).failed())
        return state.SkipWithError("no database");
    std::vector<ChunkId> chunks;
    for (std::uint64_t i = 0; i < 2 * known; ++i) {
        chunks.push_back(chunkOf(i));
        if (i % 2 == 0) (void)database.SetEntry(u"DISK", chunks.back());
    }
    const std::size_t before = Usage::now().memory;
    std::size_t next = 0, found = 0;
    for (auto _ : state) {
        found += database.QueryEntry(u"DISK", chunks[next]);
        next = (next + 7919) % chunks.size();
    }
    state.counters["known"] = static_cast<double>(found) / static_cast<double>(state.iterations());
    state.counters["KB more"] = static_cast<double>(Usage::now().memory) - static_cast<double>(before);
}

BENCHMARK(cut)->Unit(benchmark::kMillisecond);
BENCHMARK(lookUp);

}  // namespace
}  // namespace zar
