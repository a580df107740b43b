#include "platform/machine_state.h"

#include "platform/test_machine.h"

namespace zar {

// It comes from the store, and whoever owns that is not root here.
TEST(FirmwareEntries, areNeverCommands) {
    const TestMachine machine;
    machine.write("firmware",
                  "BootCurrent: //;e touch " + machine.linuxPath("run") + " #\nBoot0001* debian\n");
    std::string said;
    EXPECT_EQ(firmwareEntries(u"C:\\firmware", FirmwareEntries::restore, said), 0u) << said;
    EXPECT_FALSE(machine.exists("run"));
}

}  // namespace zar
