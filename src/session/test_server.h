// A server for tests of both ends: an acceptor over any transport, in a machine
// of its own, and the way to it.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/current.h"
#include "base/messages/test_messages.h"
#include "base/threads/thread_manager.h"
#include "platform/test_machine.h"
#include "session/transport/acceptor.h"
#include "session/transport/comm_object.h"
#include "session/transport/in_process.h"
#include "session/transport/tls.h"

namespace zar {

// Everything that connections need of their process.
class TestProcess {
public:
    TestMachine machine;
    TestMessages messages;
    thrdMgr threads;
    InProcessListeners listeners;

private:
    Present<thrdMgr> threadsPresent_{threads};
    Present<InProcessListeners> listenersPresent_{listeners};
};

// What the process holds of the system.
struct Usage {
    std::size_t threads = 0, descriptors = 0, memory = 0;  // KiB

    // Once what was ended is really gone: the system may show a joined thread a moment longer.
    static Usage backTo(const Usage& before) {
        const auto until = std::chrono::steady_clock::now() + std::chrono::minutes(5);
        Usage usage = now();
        while ((usage.threads > before.threads || usage.descriptors > before.descriptors) &&
               std::chrono::steady_clock::now() < until)
            usage = now();
        return usage;
    }
    static Usage now() {
        const auto count = [](const char* folder) {
            return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator(folder), {}));
        };
        Usage usage{count("/proc/self/task"), count("/proc/self/fd"), 0};
        std::ifstream status("/proc/self/statm");
        std::size_t pages = 0;
        status >> pages >> pages;
        usage.memory = pages * 4;
        return usage;
    }
};

enum class Way { inProcess, tcp, tcp6, tls, sharedMemory };
inline constexpr Way everyWay[] = {Way::inProcess, Way::tcp, Way::tcp6, Way::tls, Way::sharedMemory};
inline std::string wayName(Way way) {
    const char* const names[] = {"inProcess", "tcp", "tcp6", "tls", "sharedMemory"};
    return names[static_cast<int>(way)];
}

class TestServer {
public:
    static constexpr std::u16string_view certificate = u"C:\\server.pem", key = u"C:\\server.key";

    TestServer(Way way, AcceptorObj::SessionHandler handler)
        : way_(way), acceptor([this, handler = std::move(handler)](CommObject& client) {
              handler(client);
              ++served_;
          }) {
        ListenInfo info;
        if (way == Way::sharedMemory)
            info = ListenInfo::sharedMemory(0);
        else if (way != Way::inProcess)
            info = ListenInfo::tcp(0, way == Way::tcp6 ? CommMethod::v6Tcpip : CommMethod::tcpip);
        if (way == Way::tls) {
            const std::vector<std::string> names = {"localhost", "127.0.0.1"};
            EXPECT_EQ(makeServerCertificate(names, certificate, key), Rc());
            Rc rc;
            info.tls = TlsServer::load(certificate, key, rc);
            info.tlsDemand = TlsDemand::everybody;
            EXPECT_EQ(rc, Rc());
        }
        EXPECT_EQ(acceptor.acceptorInit(info), Rc());
        EXPECT_EQ(acceptor.start(u"Test Acceptor"), Rc());
    }

    CommInfo info() const {
        CommInfo info;
        info.method = way_ == Way::inProcess      ? CommMethod::tsMem
                      : way_ == Way::sharedMemory ? CommMethod::sharedMem
                      : way_ == Way::tcp6         ? CommMethod::v6Tcpip
                                                  : CommMethod::tcpip;
        if (way_ == Way::sharedMemory) info.shmPort = acceptor.port();
        info.tcp.serverAddress = way_ == Way::tcp6 ? "::1" : "127.0.0.1";
        info.tcp.port = acceptor.port();
        info.ssl = way_ == Way::tls;
        info.keyDatabase = certificate;
        info.largeVerbs = true;
        return info;
    }

    // Until this many sessions have been served to their end.
    void waitUntilServed(int sessions) const {
        while (served_ < sessions) std::this_thread::yield();
    }

private:
    const Way way_;
    std::atomic<int> served_{0};

public:
    AcceptorObj acceptor;
};

}  // namespace zar
