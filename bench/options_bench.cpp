// An options file of 10,000 lines, against reading the same file line by line; and
// binding names to statements, against fnmatch.
#include <benchmark/benchmark.h>
#include <fnmatch.h>
#include <malloc.h>

#include <algorithm>
#include <fstream>
#include <random>

#include "base/files/config_lines.h"
#include "options/files/option_lines.h"
#include "options/policy/policy_binding.h"
#include "options/table/option_processing.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "settings/client_options.h"

namespace zar {
namespace {

// The heap keeps its pages between two rounds, as in a program that goes on working.
const int keepPages = mallopt(M_TRIM_THRESHOLD, 1 << 30) + mallopt(M_MMAP_THRESHOLD, 1 << 30);

// Each round gives four lines, one of them an exclude with a directory of its own, so 2500
// different patterns are kept apart while the other lines repeat.
std::string optionsFile() {
    std::string content;
    for (int i = 0; i < 2500; ++i)
        content += "TCPPORT 1600\nEXCLUDE.FILE \"C:\\data\\dir" + std::to_string(i) +
                   "\\*.tmp\"\n* a comment\nCOMPRESSION yes\n";
    return content;
}

// The lower bound for the two benchmarks that follow: the same content, split at line ends and
// nothing more.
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
        // A new object each round, so that opening the file is part of the time, as it is for the
        // stream in readLines.
        ConfigFile file;
        // Starts at 1 if the file opened and at 0 if not. The sum has no meaning of its own; it
        // keeps the work from being optimized away.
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
        // Made anew each round; otherwise the excludes of one round would still be there in the
        // next.
        clientOptions options;
        OptionInput input(options);
        if (optProcessOptions(input, OptionFileKind::user, u"C:\\zar.opt").failed())
            state.SkipWithError("not read");
    }
}
BENCHMARK(readOptions);

// A million paths against a hundred patterns, once by the C library.
struct Paths {
    // 10,000 paths and 25 times 4 patterns make the million pairs. wide and narrow hold the same
    // paths at the same index.
    Paths() {
        std::mt19937 random(1);  // NOLINT: the same paths in every run
        const char* names[] = {"home", "projects", "src", "lib", "data", "archive", "photos", "build", "x86"};
        const char* kinds[] = {".cpp", ".h", ".jpg", ".o", ".txt", ".log", ""};
        for (int i = 0; i < 10000; ++i) {
            std::string path = "C:";
            // One to six directories, each with a number from 0 to 49, so patterns with numbers
            // below 25 can meet some of them.
            for (int depth = static_cast<int>(random() % 6) + 1; depth > 0; --depth)
                path +=
                    std::string("\\") + names[random() % std::size(names)] + std::to_string(random() % 50);
            path += "\\file" + std::to_string(i) + kinds[random() % std::size(kinds)];
            wide.push_back(toUtf16(path));
            // Only after the wide copy was taken, which keeps its backslashes. fnmatch would take
            // a backslash as an escape for the next character.
            std::ranges::replace(path, '\\', '/');
            narrow.push_back(path);
        }
        for (int i = 0; i < 25; ++i) {
            const std::string n = std::to_string(i);
            // For 3 these are *.tmp3, C:\home3\...\*.o, \...\build3\...\* and C:\data\x3*: an
            // ending, a tree below a fixed start, a directory at any depth, and a plain beginning.
            for (const std::string& pattern : {"*.tmp" + n, "C:\\home" + n + "\\...\\*.o",
                                               "\\...\\build" + n + "\\...\\*", "C:\\data\\x" + n + "*"})
                patterns.push_back(pattern);
        }
    }
    std::vector<std::u16string> wide;
    std::vector<std::string> narrow;
    std::vector<std::string> patterns;
};

void matchByFnmatch(benchmark::State& state) {
    const Paths paths;
    std::vector<std::string> patterns;
    for (std::string pattern : paths.patterns) {
        std::ranges::replace(pattern, '\\', '/');
        for (std::size_t at = 0; (at = pattern.find("/.../")) != std::string::npos;)
            pattern.replace(at, 5, "/*/");
        // The narrow paths begin with C:, so a pattern that begins with a slash could never match;
        // a star in front lets it begin anywhere. For one that already begins with a star, a
        // second changes nothing.
        patterns.push_back(pattern.starts_with('*') || pattern.starts_with('/') ? "*" + pattern : pattern);
    }
    for (auto _ : state) {
        std::size_t matches = 0;
        for (const std::string& path : paths.narrow)
            for (const std::string& pattern : patterns)
                matches += fnmatch(pattern.c_str(), path.c_str(), 0) == 0;
        benchmark::DoNotOptimize(matches);
    }
    state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(paths.narrow.size()));
}
BENCHMARK(matchByFnmatch)->Unit(benchmark::kMillisecond);

void bindPaths(benchmark::State& state) {
    const TestMachine machine;
    const Paths paths;
    clientOptions options;
    OptionInput input(options);
    // The patterns pass through the option parser, as lines of an options file do, and have to be
    // in before the options are moved away below.
    for (const std::string& pattern : paths.patterns)
        if (optSetOptionText(input, toUtf16("EXCLUDE " + pattern), optionSource::file).failed())
            state.SkipWithError("a pattern was refused");
    psqHandle policy(std::make_shared<OptionSet>(std::move(options)));
    // Fetched once before the loop, so the time is that of binding alone and not of preparing the
    // rules.
    const BindRulesPtr rules = policy.rules();
    attrib_t attrib;
    for (auto _ : state)
        for (const std::u16string& path : paths.wide)
            pbFileBind(*rules, path, attrib, OperationKind::incremental);
    state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(paths.wide.size()));
}
BENCHMARK(bindPaths)->Unit(benchmark::kMillisecond);

// The pattern wants twenty times an a and then a b, but the name has only a's after C:\, so the
// answer is no. A matcher that tried every way to share out the a's among the stars would
// practically never end.
void matchHostilePattern(benchmark::State& state) {
    const TestMachine machine;
    std::u16string pattern = u"C:\\";
    for (int i = 0; i < 20; ++i) pattern += u"*a";
    mxCompiledPattern compiled;
    if (mxCompile(pattern + u"b*", compiled).failed()) state.SkipWithError("refused");
    const std::u16string name = u"C:\\" + std::u16string(static_cast<std::size_t>(state.range(0)), u'a');
    for (auto _ : state) benchmark::DoNotOptimize(mxMatch(compiled, name, MatchCase::exact));
}
// The length doubles from step to step, so the times show how the work grows: twice as long each
// time if it is linear, four times if it is quadratic.
BENCHMARK(matchHostilePattern)->Arg(255)->Arg(510)->Arg(1020);

}  // namespace
}  // namespace zar
