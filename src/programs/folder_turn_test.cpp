/*
 * Checks that a hundred folders need one new file, and that a second backup waits only for the
 * same folder in the same store. Each test has its own machine and a present Shutdown, which take
 * needs for its file and for interrupts.
 */
#include "programs/folder_turn.h"

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <future>
#include <iterator>
#include <optional>

#include "base/text/format.h"
#include "base/threads/shutdown.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

struct WaitingConsole : Console {
    void say(std::string_view) override { isTold.set_value(); }
    // A promise can be set only once: a second say would throw, so take has to tell of the wait a
    // single time.
    std::promise<void> isTold;
};

std::ptrdiff_t filesOf(const TestMachine& machine) {
    return std::distance(std::filesystem::recursive_directory_iterator(machine.folder() + "/machine"), {});
}

// Its home lies on a drive, as on a real one.
struct HomeMachine : TestMachine {
    HomeMachine() { machine().paths().mapDrive(u'H', folder()); }
};

TEST(FolderTurn, isOneFileForAllFolders) {
    const HomeMachine machine;
    Shutdown shutdown;
    const Present<Shutdown> present(shutdown);
    std::vector<std::u16string> folders;
    for (int i = 0; i < 100; ++i) folders.push_back(formatText(u"C:\\folder%d\\", i));
    Console console;
    const std::ptrdiff_t before = filesOf(machine);
    FolderTurn turn;
    EXPECT_EQ(turn.take(console, "store", folders), Rc());
    EXPECT_EQ(filesOf(machine) - before, 1);
}

TEST(FolderTurn, comesWhenTheOtherBackupHasEnded) {
    const HomeMachine machine;
    Shutdown shutdown;
    const Present<Shutdown> present(shutdown);
    Console console;
    std::optional<FolderTurn> first(std::in_place);
    // C:\b comes twice, with and without a separator, and must not make the run wait for its own
    // lock.
    ASSERT_EQ(first->take(console, "store", {u"C:\\a", u"C:\\b\\", u"C:\\b"}), Rc());
    EXPECT_EQ(FolderTurn().take(console, "store", {u"C:\\c"}), Rc());
    EXPECT_EQ(FolderTurn().take(console, "other store", {u"C:\\b"}), Rc());

    WaitingConsole waiting;
    std::atomic<bool> isFree{false};
    std::future<bool> second = std::async(std::launch::async, [&] {
        FolderTurn turn;
        return turn.take(waiting, "store", {u"C:\\b"}).ok() && isFree;
    });
    // Once the wait has been told, the second run is known to have met the lock. isFree is set
    // before the reset, so a run that got through too early would give false.
    waiting.isTold.get_future().wait();
    isFree = true;
    first.reset();
    EXPECT_TRUE(second.get());
}

}  // namespace
}  // namespace zar
