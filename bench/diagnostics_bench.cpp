// What tracing costs while it is off, and a numbered message against snprintf.
#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdio>

#include "base/messages/message_repository.h"
#include "base/trace/trace.h"

namespace {

using namespace zar;

void byteTest(benchmark::State& state) {
    static std::uint8_t flag = 0;
    int value = 0;
    for (auto _ : state) {
        if (std::atomic_ref(flag).load(std::memory_order_relaxed) != 0) std::printf("%d", value);
        benchmark::DoNotOptimize(++value);
    }
}
BENCHMARK(byteTest);

void traceSwitchedOff(benchmark::State& state) {
    int value = 0;
    for (auto _ : state) {
        ZAR_TRACE(TR_SESSION, "value %d of %s", value, std::string("text"));
        benchmark::DoNotOptimize(++value);
    }
}
BENCHMARK(traceSwitchedOff);

void scopeSwitchedOff(benchmark::State& state) {
    for (auto _ : state) {
        const TraceScope scope("scopeSwitchedOff");
        benchmark::ClobberMemory();
    }
}
BENCHMARK(scopeSwitchedOff);

void printed(benchmark::State& state) {
    char text[300];
    for (auto _ : state) {
        std::snprintf(text, sizeof text, "KMQ5250E %s: %s (return code %d; %s, line %d)\n", "operation",
                      "it failed", 5, "source.cpp", 7);
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK(printed);

void cachedMessage(benchmark::State& state) {
    nlsObj messages;
    const Present<nlsObj> present(messages);
    if (nlOpenRepository({}).failed()) state.SkipWithError("no repository beside the program");
    for (auto _ : state)
        benchmark::DoNotOptimize(nlMsgTextW(5250, u"operation", u"it failed", 5, "source.cpp", 7));
}
BENCHMARK(cachedMessage);

}  // namespace
