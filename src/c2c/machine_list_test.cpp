#include "c2c/machine_list.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <thread>

#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(MachineLists, keepWhatSeveralAddAtOnce) {
    const TestMachine machine;
    machine.write("home/machine/list", "0\n");
    setenv("ZAR_HOME", machine.linuxPath("home").c_str(), 1);
    constexpr std::size_t programs = 4, entries = 5;
    {
        std::vector<std::jthread> all;
        for (std::size_t i = 0; i < programs; ++i)
            all.emplace_back([i] {
                for (std::size_t entry = 0; entry < entries; ++entry)
                    EXPECT_EQ(addToMachineList("list", std::to_string(1 + i * entries + entry)), Rc());
            });
    }
    EXPECT_EQ(readMachineList("list").size(), 1 + programs * entries);
    EXPECT_EQ(removeFromMachineList("list", "0"), Rc());
    EXPECT_EQ(readMachineList("list").size(), programs * entries);
    unsetenv("ZAR_HOME");
}

}  // namespace
}  // namespace zar
