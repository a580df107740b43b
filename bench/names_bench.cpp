// Every object's path is taken apart: that must cost no more than asking the kernel for
// the object itself.
#include <benchmark/benchmark.h>
#include <sys/stat.h>

#include "own_folder.h"
#include "platform/machine.h"
#include "settings/current_options.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

// A machine as the engine has one, in the folder for temporary files.
struct Here {
    Machine machine{ownFolder("zar-names-bench")};
    Present<Machine> machinePresent{machine};
    OptionSet options;
    Present<OptionSet> optionsPresent{options};
};

void statCall(benchmark::State& state) {
    struct stat facts;
    for (auto _ : state) benchmark::DoNotOptimize(stat("/usr/share/doc/libc6/copyright", &facts));
}
BENCHMARK(statCall);

void drivePath(benchmark::State& state) {
    const Here here;
    for (auto _ : state) benchmark::DoNotOptimize(psParseLocalFS(u"C:\\usr\\share\\doc\\libc6\\copyright"));
}
BENCHMARK(drivePath);

void serverPath(benchmark::State& state) {
    const Here here;
    const std::u16string path = psParseLocalFS(u"C:\\").fs + u"\\usr\\share\\doc\\libc6\\copyright";
    for (auto _ : state) benchmark::DoNotOptimize(psParseLocalFS(path));
}
BENCHMARK(serverPath);

void resolveVolume(benchmark::State& state) {
    const Here here;
    const fileSpec_t spec = fmNewFileSpec(psParseLocalFS(u"C:\\").fs, u"\\usr\\share", u"\\doc");
    for (auto _ : state) {
        fileSpec_t copy = spec;
        fmResolveVolume(copy);
        benchmark::DoNotOptimize(copy);
    }
}
BENCHMARK(resolveVolume);

}  // namespace
}  // namespace zar
