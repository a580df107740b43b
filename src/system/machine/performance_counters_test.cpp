#include "system/machine/performance_counters.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <thread>

#include "base/threads/threads.h"
#include "platform/processes/sync.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// Two threads publish, and another process reads what each has done.
TEST(PerformanceCounters, areReadByAnotherProcess) {
    TestMachine machine;
    const std::u16string mine = u"VELK_Client_PerfCounter_ShMem_" + toUtf16(std::to_string(psThreadSelf()));
    // An engine was killed, and the number of its thread is given out again.
    const pid_t killed = fork();
    if (killed == 0) {
        createSection(mine.c_str(), 3120);
        kill(getpid(), SIGKILL);
    }
    waitpid(killed, nullptr, 0);
    PerformanceStatistics first, second;
    ASSERT_TRUE(first.perfStatsStart());
    std::thread([&] { ASSERT_TRUE(second.perfStatsStart()); }).join();
    first.counters = {1, 2, 3, 4, 5, 6};
    first.perfStatsCompute();
    const pid_t monitor = fork();
    if (monitor == 0) {
        const auto found = readPublishedCounters();
        const bool right = found.size() == 2 && found[0].counter1 == 1 && found[0].counter4 == 4 &&
                           found[0].counter3 == 3 && found[0].counter6 == 6 && found[1].counter1 == 0;
        _exit(right ? 0 : 1);
    }
    int status = -1;
    waitpid(monitor, &status, 0);
    EXPECT_EQ(status, 0);

    const HANDLE section = openSection(mine.c_str());
    std::uint64_t header = 0;
    std::memcpy(&header, sectionMemory(section).data(), sizeof header);
    EXPECT_EQ(header, 3120u);
    CloseHandle(section);
    first.perfStatsStop();
    EXPECT_EQ(readPublishedCounters().size(), 1u);
    EXPECT_TRUE(first.perfStatsStart());  // the same thread, again
    EXPECT_EQ(readPublishedCounters().size(), 2u);
}

}  // namespace
}  // namespace zar
