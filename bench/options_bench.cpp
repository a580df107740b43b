// An options file of 10,000 lines, against reading the same file line by line.
#include <benchmark/benchmark.h>

#include <fstream>

#include "base/config_lines.h"
#include "options/option_processing.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

std::string optionsFile() {
    std::string content;
    for (int i = 0; i < 2500; ++i)
        content += "TCPPORT 1600\nEXCLUDE.FILE \"C:\\data\\dir" + std::to_string(i) +
                   "\\*.tmp\"\n* a comment\nCOMPRESSION yes\n";
    return content;
}

void readLines(benchmark::State& state) {
    const TestMachine machine;
    machine.write("zar.opt", optionsFile());
    for (auto _ : state) {
        std::ifstream in(machine.linuxPath("zar.opt"));
        std::size_t bytes = 0;
        for (std::string line; std::getline(in, line);) bytes += line.size();
        benchmark::DoNotOptimize(bytes);
    }
}
BENCHMARK(readLines);

void readLinesOfAnyEncoding(benchmark::State& state) {
    const TestMachine machine;
    machine.write("zar.opt", optionsFile());
    for (auto _ : state) {
        ConfigFile file;
        std::size_t units = file.open(u"C:\\zar.opt").ok();
        while (const auto line = file.nextLine()) units += line->size();
        benchmark::DoNotOptimize(units);
    }
}
BENCHMARK(readLinesOfAnyEncoding);

void readOptions(benchmark::State& state) {
    const TestMachine machine;
    machine.write("zar.opt", optionsFile());
    for (auto _ : state) {
        clientOptions options;
        OptionInput input(options);
        if (optProcessOptions(input, OptionFileKind::user, u"C:\\zar.opt").failed())
            state.SkipWithError("not read");
    }
}
BENCHMARK(readOptions);

}  // namespace
}  // namespace zar
