// A walk of a million files, in one directory and in a thousand, against find printing
// their sizes and times. The files stay in /tmp/zar-walk-bench for the next run.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "filedata/directory_lists.h"
#include "filedata/fs_types.h"
#include "options/files/option_lines.h"
#include "options/table/option_defaults.h"
#include "own_folder.h"
#include "platform/machine.h"
#include "settings/client_options.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// Compares find with the engine's own listing on a million empty files, either all in one
// directory or spread over a thousand. Both benchmarks build the same Tree, which makes its files
// only once and maps its folder as C:. walk() lists one directory, counts its files and calls
// itself for each directory below, with the exclude rules applied on the way. The total has to
// match exactly, or the run is marked as failed.
constexpr int files = 1'000'000;

struct Tree {
    explicit Tree(int directories) : name("t" + std::to_string(directories)) {
        machine.paths().mapDrive(u'C', folder);
        const fs::path top = folder + "/" + name;
        // This file is written after all others, so a tree whose making was broken off is gone
        // through again.
        if (fs::exists(top / "whole")) return;
        for (int directory = 0; directory < directories; ++directory) {
            const std::string path = top / ("directory" + std::to_string(directory));
            fs::create_directories(path);
            // The number of directories must divide the million: 1000 get 1000 files each.
            for (int file = 0; file < files / directories; ++file)
                ::close(::open((path + "/file" + std::to_string(file) + ".txt").c_str(), O_CREAT | O_WRONLY,
                               0644));
        }
        // Lies in the top directory, so a walk finds one file more than the million.
        std::ofstream(top / "whole");
    }
    fileSpec_t spec() const { return fmNewFileSpec("C:", "\\" + name, ""); }

    // Name and folder come before the machine, whose path needs the folder; each Present follows
    // the object it refers to.
    const std::string folder = ownFolder("zar-walk-bench");
    const std::string name;
    Machine machine{folder + "/machine"};
    Present<Machine> present{machine};
    FsTypes types;
    Present<FsTypes> presentTypes{types};
};

double residentBytes() {
    std::ifstream status("/proc/self/statm");
    double all = 0, resident = 0;
    // The first two fields of statm are the total and the resident size in pages, here taken as
    // 4096 bytes.
    status >> all >> resident;
    return resident * 4096;
}

void find(benchmark::State& state) {
    const Tree tree(static_cast<int>(state.range(0)));
    const std::string line = "find " + tree.folder + "/" + tree.name + " -printf '%s %T@ %p\\n' > /dev/null";
    for (auto _ : state)
        if (system(line.c_str()) != 0) state.SkipWithError("find failed");
}
BENCHMARK(find)->Arg(1)->Arg(1000)->UseRealTime()->Unit(benchmark::kMillisecond);

// What a usual options file says.
BindRulesPtr rules() {
    clientOptions options;
    OptionInput input(options);
    bool good = optInitOptions(options, ProgramType::backup).ok();
    // None of the patterns fits file0.txt or its like, so the rules cost time but take nothing out
    // of the count. After a first failure the remaining lines are not processed.
    for (const char16_t* pattern :
         {u"C:\\...\\*.tmp", u"C:\\...\\*.o", u"*:\\...\\core", u"C:\\...\\cache\\...\\*"})
        good =
            good &&
            optProcessOptionLine(input, u"EXCLUDE", pattern, 1, OptionMode::store, optionSource::file).ok();
    // Comes after the patterns, as the set is built from the options as they stand now.
    psqHandle policy(std::make_shared<OptionSet>(options));
    return good ? policy.rules() : nullptr;
}

std::size_t walk(const fileSpec_t& spec, const BindRulesPtr& rules, double& mostBytes) {
    const double before = residentBytes();
    DirEntryList directories;
    FileEntryList found;
    if (fioGetDirEntries({.scan = {.directory = spec}, .rules = rules}, &directories, &found).failed())
        return 0;
    // True only for the single directory that holds the whole million. In the tree of a thousand
    // directories it never is, and the counter stays 0.
    if (found.entries.size() == files) mostBytes = (residentBytes() - before) / files;
    // Must be read before the entries are cleared, which happens ahead of the descent so that they
    // do not pile up level by level.
    std::size_t count = found.entries.size();
    found.entries.clear();
    for (const auto& directory : directories) {
        // Starts from the parent again each time, so the name of one directory is not added to
        // that of its neighbour.
        fileSpec_t below = spec;
        below.hl = spec.hl.str().append(directory->name);
        count += walk(below, rules, mostBytes);
    }
    return count;
}

void lists(benchmark::State& state) {
    const Tree tree(static_cast<int>(state.range(0)));
    const BindRulesPtr bound = rules();
    double bytes = 0;
    // The one above the million is the marker file. A directory that cannot be listed adds 0 and
    // so shows up here.
    for (auto _ : state)
        if (walk(tree.spec(), bound, bytes) != files + 1) state.SkipWithError("not all were found");
    state.counters["bytesPerEntry"] = bytes;
}
BENCHMARK(lists)->Arg(1)->Arg(1000)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zar
