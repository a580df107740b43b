#include "platform/network/pipes.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/processes/handles.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

constexpr const WCHAR* name = u"\\\\.\\pipe\\Server1";

bool put(HANDLE pipe, std::string_view text) {
    DWORD count = 0;
    return objectOf<StreamObject>(pipe)->write({reinterpret_cast<const BYTE*>(text.data()), text.size()},
                                               count);
}

std::string take(HANDLE pipe) {
    BYTE buffer[100];
    DWORD count = 0;
    objectOf<StreamObject>(pipe)->read(buffer, count);
    return {buffer, buffer + count};
}

HANDLE makeServer(DWORD instances = 2) {
    return CreateNamedPipeW(name, 3, 0, instances, 32768, 32768, 150000, nullptr);
}

TEST(Pipes, endWhenTheWriterCloses) {
    HANDLE reading = nullptr;
    HANDLE writing = nullptr;
    ASSERT_TRUE(CreatePipe(&reading, &writing, nullptr, 0));
    EXPECT_EQ(WaitForSingleObject(reading, 0), WAIT_TIMEOUT);
    EXPECT_TRUE(put(writing, "abc"));
    CloseHandle(writing);
    EXPECT_EQ(WaitForSingleObject(reading, INFINITE), WAIT_OBJECT_0);
    EXPECT_EQ(take(reading), "abc");
    EXPECT_EQ(take(reading), "");
    EXPECT_EQ(GetLastError(), ERROR_BROKEN_PIPE);
    CloseHandle(reading);
}

TEST(Pipes, writingWithoutAReaderFailsWithoutASignal) {
    HANDLE reading = nullptr;
    HANDLE writing = nullptr;
    ASSERT_TRUE(CreatePipe(&reading, &writing, nullptr, 0));
    CloseHandle(reading);
    EXPECT_FALSE(put(writing, "abc"));
    EXPECT_EQ(GetLastError(), ERROR_PIPE_NOT_CONNECTED);
    CloseHandle(writing);
}

TEST(NamedPipes, serveOneClientAfterAnother) {
    TestMachine machine;
    EXPECT_EQ(openPipe(name), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    const HANDLE server = makeServer(1);
    ASSERT_NE(server, INVALID_HANDLE_VALUE);
    EXPECT_EQ(makeServer(1), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_PIPE_BUSY);
    for (int round = 0; round < 3; ++round) {
        std::thread client([] {
            ASSERT_TRUE(WaitNamedPipeW(name, NMPWAIT_WAIT_FOREVER));
            const HANDLE pipe = openPipe(name);
            ASSERT_NE(pipe, INVALID_HANDLE_VALUE) << GetLastError();
            EXPECT_TRUE(put(pipe, "question"));
            EXPECT_EQ(take(pipe), "answer");
            CloseHandle(pipe);
        });
        EXPECT_TRUE(ConnectNamedPipe(server) || GetLastError() == ERROR_PIPE_CONNECTED);
        EXPECT_EQ(openPipe(name), INVALID_HANDLE_VALUE);
        EXPECT_EQ(GetLastError(), ERROR_PIPE_BUSY);
        EXPECT_FALSE(WaitNamedPipeW(name, 1));
        EXPECT_EQ(GetLastError(), ERROR_SEM_TIMEOUT);
        char peeked[4];
        DWORD count = 0;
        DWORD available = 0;
        EXPECT_EQ(WaitForSingleObject(server, INFINITE), WAIT_OBJECT_0);
        EXPECT_TRUE(PeekNamedPipe(server, peeked, 4, &count, &available, nullptr));
        EXPECT_EQ(count, 4u);
        EXPECT_EQ(available, 8u);
        EXPECT_EQ(take(server), "question");
        EXPECT_TRUE(put(server, "answer"));
        client.join();
        EXPECT_TRUE(DisconnectNamedPipe(server));
    }
    CloseHandle(server);
    EXPECT_EQ(openPipe(name), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
}

TEST(NamedPipes, aClientThatCameAndWentIsTold) {
    TestMachine machine;
    const HANDLE server = makeServer();
    CloseHandle(openPipe(name));
    EXPECT_FALSE(ConnectNamedPipe(server));
    EXPECT_EQ(GetLastError(), ERROR_NO_DATA);
    const HANDLE client = openPipe(name);
    EXPECT_FALSE(ConnectNamedPipe(server));
    EXPECT_EQ(GetLastError(), ERROR_PIPE_CONNECTED);
    CloseHandle(client);
    DisconnectNamedPipe(server);
    std::jthread waiter([&](const std::stop_token& stop) {
        EXPECT_FALSE(ConnectNamedPipe(server, stop));
        EXPECT_EQ(GetLastError(), ERROR_OPERATION_ABORTED);
    });
    waiter.request_stop();
    waiter.join();
    CloseHandle(server);
}

TEST(NamedPipes, aKilledServersPipeIsGone) {
    TestMachine machine;
    const pid_t server = fork();
    if (server == 0) {
        makeServer();
        kill(getpid(), SIGKILL);
    }
    waitpid(server, nullptr, 0);
    EXPECT_EQ(openPipe(name), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    const HANDLE next = makeServer();
    EXPECT_NE(next, INVALID_HANDLE_VALUE);
    CloseHandle(next);
}

TEST(NamedPipes, openLikeFiles) {
    TestMachine machine;
    const HANDLE server = makeServer();
    const HANDLE client =
        CreateFileW(name, GENERIC_READ | GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, nullptr);
    ASSERT_NE(client, INVALID_HANDLE_VALUE);
    DWORD count = 0;
    EXPECT_TRUE(WriteFile(client, "abc", 3, &count, nullptr));
    EXPECT_FALSE(ConnectNamedPipe(server));
    EXPECT_EQ(GetLastError(), ERROR_PIPE_CONNECTED);
    char text[3];
    EXPECT_TRUE(ReadFile(server, text, 3, &count, nullptr));
    EXPECT_EQ(std::string_view(text, count), "abc");
    CloseHandle(client);
    EXPECT_FALSE(ReadFile(server, text, 3, &count, nullptr));
    EXPECT_EQ(GetLastError(), ERROR_BROKEN_PIPE);
    CloseHandle(server);
}

TEST(NamedPipes, areToldFromFiles) {
    TestMachine machine;
    machine.machine().setComputerName(u"BOX");
    EXPECT_TRUE(isPipeName(u"\\\\.\\PIPE\\a") && isPipeName(u"\\\\box\\pipe\\a\\b"));
    EXPECT_FALSE(isPipeName(u"\\\\other\\pipe\\a") || isPipeName(u"\\\\.\\C:") ||
                 isPipeName(u"\\\\.\\pipe\\") || isPipeName(u"C:\\pipe\\a"));
}

}  // namespace
}  // namespace zar
