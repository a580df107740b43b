// Listing a tree against find, copying large files against cp -a.
#include <benchmark/benchmark.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>

#include "own_folder.h"
#include "platform/machine.h"
#include "system/paths/backup_copy.h"
#include "system/paths/directory_listing.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// 200000 files in 1000 directories, and one file of 256 MB.
struct Tree {
    Tree() {
        // Comes before the early return, as C: has to be mapped in every run, also when the files
        // are already there.
        machine.paths().mapDrive(u'C', folder);
        // Directory 999 is the last one made, so finding it means that the tree of an earlier run
        // can be used.
        if (fs::exists(folder + "/t/999")) return;
        for (int directory = 0; directory < 1000; ++directory) {
            const std::string path = folder + "/t/" + std::to_string(directory);
            fs::create_directories(path);
            // The temporary stream creates an empty file and closes it at once.
            for (int file = 0; file < 200; ++file) std::ofstream(path + "/" + std::to_string(file));
        }
        std::ofstream big(folder + "/big", std::ios::binary);
        const std::string block(1 << 20, 'b');
        for (int i = 0; i < 256; ++i) big << block;
    }
    // The machine's path is built from it, so it must stay the first member.
    const std::string folder = ownFolder("zar-trees-bench");
    Machine machine{folder + "/machine"};
    Present<Machine> present{machine};
};

void command(benchmark::State& state, const char* line) {
    // Built ahead of the loop, so making the files is not measured.
    const Tree tree;
    for (auto _ : state)
        if (system(line) != 0) state.SkipWithError(line);
}
// Sizes and times make find look at each file's status, not just its name.
BENCHMARK_CAPTURE(command, find, "find /tmp/zar-trees-bench/t -printf '%s %T@\\n' > /dev/null")
    ->UseRealTime();
BENCHMARK_CAPTURE(command, copy, "cp -a /tmp/zar-trees-bench/big /tmp/zar-trees-bench/copy")->UseRealTime();

void enumerate(benchmark::State& state) {
    const Tree tree;
    for (auto _ : state) {
        // Starts empty in each iteration, and freeing it is measured too.
        std::vector<FoundEntry> entries;
        if (psFileEnumEntries(entries, u"C:\\t", u"*", Subdirectories::yes, EntryKinds::all).failed())
            state.SkipWithError("not listed");
    }
}
BENCHMARK(enumerate)->UseRealTime();

void backupCopy(benchmark::State& state) {
    const Tree tree;
    // C:\copy lies in the mapped folder, so from the second iteration on an existing file is
    // replaced. The times are kept, as cp -a does.
    for (auto _ : state)
        if (psFileBackupCopy(u"C:\\big", u"C:\\copy", CopyTimes::yes).failed())
            state.SkipWithError("not copied");
}
BENCHMARK(backupCopy)->UseRealTime();

}  // namespace
}  // namespace zar
