// What every object passes: memory, text conversion, sorting. Each of ours stands
// beside the thing that it must not be slower than.
#include <benchmark/benchmark.h>
#include <iconv.h>
#include <malloc.h>

#include <cstdlib>
#include <list>
#include <random>
#include <vector>

#include "base/linked_list.h"
#include "base/memory.h"
#include "base/memory_pool.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "platform/text/text.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

constexpr std::size_t sizes[] = {16, 24, 40, 64, 100, 200, 400, 1000};

void systemAllocator(benchmark::State& state) {
    std::size_t i = 0;
    for (auto _ : state) {
        void* block = std::malloc(sizes[++i % 8]);
        benchmark::DoNotOptimize(block);
        std::free(block);
    }
}
BENCHMARK(systemAllocator);

void trackedAllocator(benchmark::State& state) {
    std::size_t i = 0;
    for (auto _ : state) {
        void* block = dsMalloc(sizes[++i % 8]);
        benchmark::DoNotOptimize(block);
        dsFree(block);
    }
}
BENCHMARK(trackedAllocator);

// Ten thousand blocks that live and die together, as a list of objects does.
constexpr std::size_t together = 10000;

// The heap keeps its pages between two rounds, as in a program that goes on working.
const int keepPages = mallopt(M_TRIM_THRESHOLD, 1 << 30);

void blocksOfTheSystem(benchmark::State& state) {
    std::vector<void*> blocks(together);
    for (auto _ : state) {
        for (std::size_t i = 0; i < together; ++i) blocks[i] = std::malloc(sizes[i % 4]);
        for (void* block : blocks) std::free(block);
    }
    state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(together));
}
BENCHMARK(blocksOfTheSystem);

void blocksOfAPool(benchmark::State& state) {
    for (auto _ : state) {
        MemoryPool pool(64);
        for (std::size_t i = 0; i < together; ++i) benchmark::DoNotOptimize(pool.take(sizes[i % 4]));
    }
    state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(together));
}
BENCHMARK(blocksOfAPool)->Threads(1)->Threads(8)->UseRealTime();

std::u16string sampleText(bool ascii) {
    std::u16string text;
    std::mt19937 random(1);
    while (text.size() < 4096)
        text += static_cast<char16_t>(ascii || random() % 4 ? 'a' + random() % 26 : 0xC0 + random() % 0x400);
    return text;
}

void toUtf8ByUs(benchmark::State& state) {
    const std::u16string text = sampleText(state.range(0));
    for (auto _ : state) benchmark::DoNotOptimize(toUtf8(text));
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()) * 2);
}
BENCHMARK(toUtf8ByUs)->Arg(0)->Arg(1);

void toUtf16ByUs(benchmark::State& state) {
    const std::string text = toUtf8(sampleText(state.range(0)));
    for (auto _ : state) benchmark::DoNotOptimize(toUtf16(text));
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}
BENCHMARK(toUtf16ByUs)->Arg(0)->Arg(1);

void convertByIconv(benchmark::State& state, const char* to, const char* from, std::string text) {
    const iconv_t converter = iconv_open(to, from);
    std::string out(text.size() * 3, '\0');
    for (auto _ : state) {
        char *source = text.data(), *target = out.data();
        std::size_t left = text.size(), room = out.size();
        benchmark::DoNotOptimize(iconv(converter, &source, &left, &target, &room));
    }
    iconv_close(converter);
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}
void toUtf8ByIconv(benchmark::State& state) {
    const std::u16string text = sampleText(state.range(0));
    convertByIconv(state, "UTF-8", "UTF-16LE", {reinterpret_cast<const char*>(text.data()), text.size() * 2});
}
void toUtf16ByIconv(benchmark::State& state) {
    convertByIconv(state, "UTF-16LE", "UTF-8", toUtf8(sampleText(state.range(0))));
}
BENCHMARK(toUtf8ByIconv)->Arg(0)->Arg(1);
BENCHMARK(toUtf16ByIconv)->Arg(0)->Arg(1);

template <class List, class Add, class Sort>
void sortList(benchmark::State& state, Add add, Sort sort) {
    for (auto _ : state) {
        state.PauseTiming();
        std::mt19937 random(1);
        List list;
        for (int i = 0; i < 100000; ++i) add(list, static_cast<int>(random()));
        state.ResumeTiming();
        sort(list);
    }
}
void sortOurList(benchmark::State& state) {
    sortList<LinkedList<int>>(
        state, [](auto& list, int item) { list.llAddTail(item); },
        [](auto& list) { list.llSort([](int a, int b) { return a < b ? -1 : a > b; }); });
}
void sortStandardList(benchmark::State& state) {
    sortList<std::list<int>>(
        state, [](auto& list, int item) { list.push_back(item); }, [](auto& list) { list.sort(); });
}
BENCHMARK(sortOurList);
BENCHMARK(sortStandardList);

void formatLine(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(formatNarrow("sent %s, %lu bytes, rc = %d", u"\\data\\file", 123456u, 0));
}
BENCHMARK(formatLine);

void compareNames(benchmark::State& state) {
    const std::u16string a = u"\\home\\user\\documents\\Letter.txt",
                         b = u"\\HOME\\user\\documents\\letter.txu";
    for (auto _ : state) benchmark::DoNotOptimize(StriCmp(a, b));
}
BENCHMARK(compareNames);

}  // namespace
}  // namespace zar
