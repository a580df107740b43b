// Deltas of files with scattered small changes: their size beside that of xdelta3 without its
// secondary compression (0 when it is not installed), and how fast they are found.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

#include "platform/test_machine.h"
#include "reduction/subfile/base_content.h"
#include "reduction/subfile/differencing.h"

namespace zar {
namespace {

// Builds content of one of three kinds, edits a copy of it in fifty places and times the search
// for the delta between the two. Fixed seeds make the log and the positions of the edits repeat
// from run to run; the text depends on the headers installed and the binary on this program
// itself. xdelta3 gets the same two files after the timed loop, so only its size is compared, not
// its speed. The second benchmark feeds a log to BaseContent alone, without a second file.
enum Kind : std::int64_t { text, log, binary };

std::string contentOf(Kind kind) {
    std::ostringstream out;
    std::mt19937 random(1);
    if (kind == binary) {
        out << std::ifstream("/proc/self/exe", std::ios::binary).rdbuf();
    } else if (kind == text) {
        // The size is checked before each file, so the last one may pass the limit; the cut at the
        // end takes off the rest.
        for (const auto& file : std::filesystem::recursive_directory_iterator("/usr/include/c++"))
            if (out.tellp() > 3000000)
                break;
            else if (file.is_regular_file())
                out << std::ifstream(file.path()).rdbuf();
    } else {
        // Minutes and seconds both run from 10 to 59 and keep two digits: the last line, i =
        // 34999, has 12:59:59.
        for (int i = 0; i < 35000; ++i)
            out << "2024-05-17 12:" << 10 + i / 700 << ':' << 10 + i % 50 << " INFO  worker-" << random() % 8
                << " request " << i << " answered in " << random() % 900 << " ms\n";
    }
    return out.str().substr(0, 3000000);
}

// Some bytes are changed, put in and taken out.
std::string changed(std::string content) {
    std::mt19937 random(2);
    for (int i = 0; i < 50; ++i) {
        // Flipping the lowest bit always gives another byte, which a random new value would not.
        content[random() % content.size()] ^= 1;
        content.insert(random() % content.size(), "put in");
        // Six bytes in and nine out leave the content 3 shorter in each round, 150 in all. The
        // start keeps nine bytes behind it, so the content must stay longer than nine.
        content.erase(random() % (content.size() - 9), 9);
    }
    return content;
}

void differencing(benchmark::State& state) {
    const TestMachine machine;
    const auto kind = static_cast<Kind>(state.range(0));
    const std::string old = contentOf(kind), now = changed(old);
    machine.write("old", old);
    machine.write("now", now);
    std::uint64_t size = 0;
    for (auto _ : state) {
        // Each iteration starts without the delta of the one before.
        std::filesystem::remove(machine.linuxPath("delta"));
        if (dcHPCPDiff(u"C:\\old", u"C:\\now", u"C:\\delta", size).failed()) state.SkipWithError("failed");
    }
    const std::string folder = machine.folder() + "/C/";
    const std::string other =
        "xdelta3 -e -f -n -A -S none -s " + folder + "old " + folder + "now " + folder + "other";
    state.counters["delta"] = static_cast<double>(size);
    // The counter is set only when the command ends with status 0.
    if (std::system((other + " 2>/dev/null").c_str()) == 0)
        state.counters["xdelta3"] = static_cast<double>(std::filesystem::file_size(folder + "other"));
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * now.size()));
}
BENCHMARK(differencing)->ArgName("kind")->Arg(text)->Arg(log)->Arg(binary)->Unit(benchmark::kMillisecond);

void blockHashes(benchmark::State& state) {
    const std::string content = contentOf(log);
    const ByteView bytes(reinterpret_cast<const std::uint8_t*>(content.data()), content.size());
    for (auto _ : state) {
        // Made anew each time, as add() would otherwise go on from the content of the last
        // iteration.
        BaseContent base(65536);
        base.add(bytes);
        benchmark::DoNotOptimize(base.end());
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * content.size()));
}
BENCHMARK(blockHashes)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zar
