#include "platform/processes/sync.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "platform/errors.h"
#include "platform/processes/service_folder.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

// A process of its own. It must open its objects itself: what it inherits is one user
// together with this process.
template <class Run>
pid_t startProcess(Run run) {
    const pid_t id = fork();
    if (id == 0) _exit(run());
    return id;
}

int exitStatus(pid_t id) {
    int status = 0;
    waitpid(id, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

TEST(MemoryFolder, isTakenBackFromOthers) {
    if (geteuid() != 0) GTEST_SKIP() << "only root takes from others";
    TestMachine machine;
    machine.write("common/zar-0/hers", "x");
    const std::string folder = machine.linuxPath("common/zar-0");
    ASSERT_EQ(chown(folder.c_str(), 1234, 1234), 0);
    EXPECT_EQ(ownFolderAmongOthers(folder), folder);
    struct stat facts;
    ASSERT_EQ(stat(folder.c_str(), &facts), 0);
    EXPECT_EQ(facts.st_uid, 0u);
    EXPECT_EQ(facts.st_mode & 07777, 0700u);
    EXPECT_TRUE(std::filesystem::is_empty(folder));
    EXPECT_EQ(ownFolderAmongOthers(folder), folder);  // and stays
}

// Other machines' processes see it, too, and those of the same test that runs elsewhere.
std::u16string nameForAll() {
    return u"Global\\m" + toUtf16(std::to_string(getpid()));
}

struct Handle {
    explicit Handle(HANDLE handle) : value(handle) {}
    ~Handle() { CloseHandle(value); }
    Handle(const Handle&) = delete;
    Handle& operator=(const Handle&) = delete;
    operator HANDLE() const { return value; }
    HANDLE value;
};

TEST(Sections, leaveNothingWhereThereIsNoRoom) {
    TestMachine machine;
    EXPECT_FALSE(createSection(u"huge", std::size_t{1} << 60));
    EXPECT_TRUE(std::filesystem::is_empty(machine.folder() + "/machine/objects"));
}

TEST(Handles, aClosedOneIsKnownAsClosed) {
    const HANDLE first = CreateEventW(nullptr, TRUE, FALSE, nullptr);
    EXPECT_TRUE(CloseHandle(first));
    EXPECT_FALSE(CloseHandle(first));
    EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
    const Handle second(CreateEventW(nullptr, TRUE, FALSE, nullptr));
    EXPECT_NE(first, second.value);  // though it took the same place
    EXPECT_FALSE(SetEvent(first));
    EXPECT_FALSE(ReleaseMutex(second));
    for (const HANDLE wrong :
         {HANDLE{}, INVALID_HANDLE_VALUE, reinterpret_cast<HANDLE>(std::uintptr_t{0x7FFFFFFC})})
        EXPECT_EQ(WaitForSingleObject(wrong, 0), WAIT_FAILED);
}

TEST(Handles, anObjectOutlivesAHandleThatSomebodyCloses) {
    std::atomic<HANDLE> open{nullptr};
    std::atomic<bool> ends{false};
    std::jthread waiter([&] {
        while (!ends)
            if (const HANDLE handle = open) WaitForSingleObject(handle, 0);
    });
    for (int i = 0; i < 20'000; ++i) {
        open = CreateEventW(nullptr, TRUE, TRUE, nullptr);
        EXPECT_TRUE(CloseHandle(open));
    }
    ends = true;
}

TEST(Events, automaticOnesWakeOneWaiterAndKeepASignal) {
    const Handle event(CreateEventW(nullptr, FALSE, FALSE, nullptr));
    EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_TIMEOUT);
    SetEvent(event);
    SetEvent(event);
    EXPECT_EQ(WaitForSingleObject(event, INFINITE), WAIT_OBJECT_0);
    EXPECT_EQ(WaitForSingleObject(event, 1), WAIT_TIMEOUT);
}

TEST(Events, manualOnesWakeAllUntilReset) {
    const Handle event(CreateEventW(nullptr, TRUE, FALSE, nullptr));
    std::thread waiters[3];
    for (auto& waiter : waiters)
        waiter = std::thread([&] { EXPECT_EQ(WaitForSingleObject(event, INFINITE), WAIT_OBJECT_0); });
    SetEvent(event);
    for (auto& waiter : waiters) waiter.join();
    ResetEvent(event);
    EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_TIMEOUT);
}

TEST(Events, aWaitEndsWhenTheThreadIsAskedToStop) {
    const Handle event(CreateEventW(nullptr, FALSE, FALSE, nullptr));
    std::jthread waiter([&](const std::stop_token& stop) {
        EXPECT_EQ(waitFor(event, INFINITE, stop), WAIT_FAILED);
        EXPECT_EQ(GetLastError(), ERROR_OPERATION_ABORTED);
    });
    waiter.request_stop();
}

TEST(Mutexes, nestAndBelongToTheirThread) {
    TestMachine machine;
    const std::u16string name = nameForAll();
    const Handle mutex(CreateMutexW(nullptr, TRUE, name.c_str()));
    EXPECT_EQ(GetLastError(), ERROR_SUCCESS);
    const Handle same(CreateMutexW(nullptr, TRUE, name.c_str()));
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    EXPECT_EQ(WaitForSingleObject(same, 0), WAIT_OBJECT_0);
    const auto other = [&](DWORD expected) {
        std::thread([&] {
            EXPECT_FALSE(ReleaseMutex(mutex));
            EXPECT_EQ(GetLastError(), ERROR_NOT_OWNER);
            EXPECT_EQ(WaitForSingleObject(mutex, 20), expected);
        }).join();
    };
    other(WAIT_TIMEOUT);
    EXPECT_TRUE(ReleaseMutex(mutex));
    other(WAIT_TIMEOUT);
    EXPECT_TRUE(ReleaseMutex(mutex));
    EXPECT_FALSE(ReleaseMutex(mutex));
    other(WAIT_OBJECT_0);  // and ends with it
    EXPECT_EQ(WaitForSingleObject(mutex, 0), WAIT_ABANDONED);
    EXPECT_TRUE(ReleaseMutex(mutex));
    EXPECT_EQ(WaitForSingleObject(mutex, 0), WAIT_OBJECT_0);
}

struct Shared {
    std::atomic<bool> begin;
    int counter;  // guarded by the mutex
};

int countTogether(bool first) {
    const Handle section(createSection(u"counter", sizeof(Shared)));
    const Handle mutex(CreateMutexW(nullptr, FALSE, u"counter lock"));
    auto& shared = *reinterpret_cast<Shared*>(sectionMemory(section).data());
    if (first) shared.begin = true;
    while (!shared.begin) std::this_thread::yield();
    for (int i = 0; i < 500; ++i) {
        if (WaitForSingleObject(mutex, INFINITE) != WAIT_OBJECT_0) return 1;
        const int seen = shared.counter;
        if (i % 100 == 0) std::this_thread::sleep_for(100us);
        shared.counter = seen + 1;
        ReleaseMutex(mutex);
    }
    return 0;
}

TEST(Mutexes, keepProcessesApart) {
    TestMachine machine;
    const pid_t others[] = {startProcess([] { return countTogether(false); }),
                            startProcess([] { return countTogether(false); })};
    const Handle section(createSection(u"counter", sizeof(Shared)));
    EXPECT_EQ(countTogether(true), 0);
    for (const pid_t other : others) EXPECT_EQ(exitStatus(other), 0);
    EXPECT_EQ(reinterpret_cast<Shared*>(sectionMemory(section).data())->counter, 1500);
}

TEST(Mutexes, aKilledHolderIsNoticed) {
    TestMachine machine;
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t holder = startProcess([&] {
        WaitForSingleObject(CreateMutexW(nullptr, FALSE, u"m"), INFINITE);
        if (write(ready[1], "x", 1) != 1) return 1;
        pause();
        return 0;
    });
    char byte;
    ASSERT_EQ(read(ready[0], &byte, 1), 1);
    const Handle mutex(OpenMutexW(0, FALSE, u"m"));
    ASSERT_NE(mutex.value, nullptr);
    EXPECT_EQ(WaitForSingleObject(mutex, 20), WAIT_TIMEOUT);
    kill(holder, SIGKILL);
    exitStatus(holder);
    EXPECT_EQ(WaitForSingleObject(mutex, INFINITE), WAIT_ABANDONED);
    close(ready[0]);
    close(ready[1]);
}

TEST(NamedObjects, vanishWithTheirLastUser) {
    TestMachine machine;
    {
        const Handle event(CreateEventW(nullptr, TRUE, TRUE, u"e"));
        const Handle section(createSection(u"s", 100'000));
        sectionMemory(section)[99'999] = 7;
        EXPECT_EQ(createSection(u"s", 200'000), nullptr);
        EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
        EXPECT_EQ(CreateMutexW(nullptr, FALSE, u"s"), nullptr);
        EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
        const Handle again(openSection(u"s"));
        EXPECT_EQ(sectionMemory(again)[99'999], 7);
        std::ifstream asFile(machine.machine().file("objects") + "/s", std::ios::binary);
        asFile.seekg(99'999);
        EXPECT_EQ(asFile.get(), 7);  // where monitors look for it
        EXPECT_TRUE(std::filesystem::exists(machine.machine().file("objects")));
    }
    EXPECT_TRUE(std::filesystem::is_empty(machine.machine().file("objects")));
    EXPECT_EQ(OpenEventW(0, FALSE, u"e"), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);

    // A killed process leaves its files; they count for nothing.
    exitStatus(startProcess([] {
        sectionMemory(createSection(u"s", 100'000))[0] = 9;
        return kill(getpid(), SIGKILL);
    }));
    EXPECT_FALSE(std::filesystem::is_empty(machine.machine().file("objects")));
    EXPECT_EQ(openSection(u"s"), nullptr);
    const Handle section(createSection(u"s", 10));
    EXPECT_EQ(GetLastError(), ERROR_SUCCESS);
    EXPECT_EQ(sectionMemory(section)[0], 0);
}

// Whoever looks for a name may find the file that another process is about to use.
TEST(NamedObjects, comeAndGoWhileOthersLookForThem) {
    TestMachine machine;
    std::vector<pid_t> processes;
    for (int i = 0; i < 4; ++i)
        processes.push_back(startProcess([i] {
            for (int round = 0; round < 1000; ++round) {
                const Handle mutex(i % 2 ? CreateMutexW(nullptr, FALSE, u"m") : OpenMutexW(0, FALSE, u"m"));
                if (i % 2 && !mutex.value) return 1;
            }
            return 0;
        }));
    for (const pid_t process : processes) EXPECT_EQ(exitStatus(process), 0);
}

TEST(NamedObjects, areNewWhileOthersClearUp) {
    const pid_t other = startProcess([] {
        while (true) removeLeftNames();
        return 0;
    });
    const std::u16string name = nameForAll();
    int old = 0;
    for (int round = 0; round < 1000; ++round) {
        const Handle mutex(CreateMutexW(nullptr, FALSE, name.c_str()));
        old += GetLastError() != ERROR_SUCCESS;
    }
    EXPECT_EQ(old, 0);
    kill(other, SIGKILL);
    exitStatus(other);
}

// The server that has a port there is another one.
TEST(NamedObjects, ofAllMachinesAreThoseOfOneNetwork) {
    const std::u16string name = nameForAll();
    const Handle mutex(CreateMutexW(nullptr, FALSE, name.c_str()));
    const auto isFound = [&] { return OpenMutexW(0, FALSE, name.c_str()) != nullptr; };
    constexpr int notHere = 2;
    EXPECT_EQ(exitStatus(startProcess(isFound)), 1);
    const int elsewhere =
        exitStatus(startProcess([&] { return unshare(CLONE_NEWNET) == 0 ? int{isFound()} : notHere; }));
    if (elsewhere == notHere) GTEST_SKIP() << "needs root";
    EXPECT_EQ(elsewhere, 0);
}

TEST(NamedObjects, eventsCrossProcesses) {
    TestMachine machine;
    const pid_t other = startProcess([] {
        const Handle asked(CreateEventW(nullptr, FALSE, FALSE, u"asked"));
        const Handle answered(CreateEventW(nullptr, FALSE, FALSE, u"answered"));
        return WaitForSingleObject(asked, INFINITE) == WAIT_OBJECT_0 && SetEvent(answered) ? 0 : 1;
    });
    const Handle asked(CreateEventW(nullptr, FALSE, FALSE, u"asked"));
    const Handle answered(CreateEventW(nullptr, FALSE, FALSE, u"answered"));
    SetEvent(asked);
    EXPECT_EQ(WaitForSingleObject(answered, INFINITE), WAIT_OBJECT_0);
    EXPECT_EQ(exitStatus(other), 0);
}

}  // namespace
}  // namespace zar
