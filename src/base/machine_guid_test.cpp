#include "base/machine_guid.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(MachineGuid, isOneForAllProcessesThatAskFirst) {
    TestMachine machine;
    int results[2];
    ASSERT_EQ(pipe(results), 0);
    constexpr int processes = 8;
    for (int i = 0; i < processes; ++i) {
        if (fork() != 0) continue;
        MachineGuid guid{};
        const bool good = utGuidEnsure(guid).ok() && write(results[1], guid.data(), guid.size()) == 16;
        _exit(good ? 0 : 1);
    }
    for (int i = 0; i < processes; ++i) {
        int status = 1;
        wait(&status);
        EXPECT_EQ(status, 0);
    }
    MachineGuid stored{};
    EXPECT_TRUE(utGuidRead(stored).ok());
    for (int i = 0; i < processes; ++i) {
        MachineGuid guid{};
        ASSERT_EQ(read(results[0], guid.data(), guid.size()), 16);
        EXPECT_EQ(guid, stored);
    }
    close(results[0]);
    close(results[1]);
}

}  // namespace
}  // namespace zar
