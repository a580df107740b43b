// What a run has done so far, for programs that watch it: each run publishes its figures in memory that
// other processes of the machine directory read, under the number of the thread that counts them.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <memory>
#include <vector>

namespace zar {

struct perfCtrRecord;

class PerformanceStatistics {
public:
    PerformanceStatistics();
    ~PerformanceStatistics();  // stops

    // Bytes sent, bytes before they were compressed, objects sent; the other three are free.
    std::array<std::uint64_t, 6> counters{};
    std::array<double, 6> rates{};  // of these for each second, in another order: 1, 2, 4, 5, 3, 6

    // By the calling thread. False when it can't publish; the counters still count.
    bool perfStatsStart();
    void perfStatsCompute();
    void perfStatsStop();

private:
    std::unique_ptr<perfCtrRecord> record_;
    std::chrono::steady_clock::time_point begin_;
};

// Who publishes now, as a watching program sees it.
struct PublishedCounters {
    std::uint32_t thread = 0;
    std::uint64_t counter1 = 0, counter4 = 0;
    std::uint32_t counter3 = 0, counter6 = 0;
};
std::vector<PublishedCounters> readPublishedCounters();

}  // namespace zar
