// The tables of a virtual disk of 1 TiB in a backup after which 1 % of its blocks are others, beside a copy
// of their files.
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <chrono>
#include <filesystem>
#include <random>

#include "base/files/files.h"
#include "platform/test_machine.h"
#include "vm/tables/extents.h"
#include "vm/tables/volume_control.h"

namespace {

using namespace zar;

// Records a full disk as job 1001, then times job 2001, which takes over those tables and records
// the changed areas on top. Both jobs go through record(), which hands the extents one by one to a
// recorder and then flushes. After the loop the folder of the second job is copied once as the
// yardstick. 2^31 sectors of 512 bytes make the 1 TiB.
constexpr std::uint64_t capacity = std::uint64_t{1} << 31;  // sectors
constexpr DiskGeometry geometry;

// Makes the folder of the job before a VolumeControl is built on the handle.
vmVolCtlHandle jobOf(std::uint32_t number) {
    vmVolCtlHandle job{u"C:\\disk", JobNumber(number), geometry};
    (void)psFileCreateDir(job.folderOf(job.job));
    return job;
}

// Stops at the first extent that fails, without a flush; otherwise the flush decides the result.
bool record(VolumeControl& tables, const Areas& extents) {
    ExtentRecorder recorder(tables);
    bool isNew = false;
    for (const vmExtent& extent : extents)
        if (recorder.VmProcessExtent(extent, isNew).failed()) return false;
    return tables.flush().ok();
}

void changeOneHundredth(benchmark::State& state) {
    const TestMachine machine;
    VolumeControl whole(jobOf(1001));
    if (!record(whole, splitAlongMblks({{0, capacity}}, geometry, capacity)))
        return state.SkipWithError("the first tables");
    Areas changed;
    std::mt19937_64 random(1);
    // One sector stands for a changed block. With blocks of 128 sectors, for example, this would
    // make 167,772 areas. Two may fall into the same block, so slightly fewer than 1 % can differ.
    for (std::uint64_t i = 0; i < capacity / geometry.sectorsPerBlock() / 100; ++i)
        changed.push_back({random() % capacity, 1});

    for ([[maybe_unused]] auto _ : state) {
        VolumeControl tables(jobOf(2001));
        // The copy must come first, as the changes are recorded over the tables it brings.
        if (tables.copyVolumeControlData(JobNumber(1001)).failed() ||
            !record(tables, splitAlongMblks(withinDisk(changed, capacity), geometry, capacity)))
            return state.SkipWithError("the next tables");
    }
    // Timed by hand, because it runs once outside the measured loop.
    const auto begin = std::chrono::steady_clock::now();
    std::filesystem::copy(machine.linuxPath("disk/JOB000002001"), machine.linuxPath("copy"));
    state.counters["copy_s"] =
        std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
    // The peak of the whole process, so the first job's tables count too.
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    state.counters["memory_MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
}
BENCHMARK(changeOneHundredth)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

}  // namespace
