// What a session costs beside the bare means: file data against copying memory
// and against a plain socket, questions against two threads that wake each other.
#include <benchmark/benchmark.h>

#include <condition_variable>
#include <cstring>
#include <mutex>
#include <thread>
#include <vector>

#include "base/threads/thread_manager.h"
#include "platform/network/sockets.h"
#include "platform/test_machine.h"
#include "session/transport/acceptor.h"
#include "session/transport/in_process.h"
#include "session/transport/tls.h"
#include "wire/server_verbs.h"

namespace {

using namespace zar;

// serve() answers only pings, so a verb with this number is received and dropped.
constexpr std::uint32_t dataVerb = 0x21000;
// What fits behind the header, so that header and data together make exactly one longest verb.
constexpr std::size_t dataSize = longestVerb - extendedHeader;

void copyMemory(benchmark::State& state) {
    const std::vector<std::uint8_t> from(64 * longestVerb, 1);  // files are not in the caches
    std::vector<std::uint8_t> to(longestVerb);
    std::size_t at = 0;
    for (auto _ : state) {
        std::memcpy(to.data(), from.data() + at, longestVerb);
        // Makes the compiler take the copy as read by somebody; otherwise it could leave it out.
        benchmark::ClobberMemory();
        at = (at + longestVerb) % from.size();
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * longestVerb));
}
BENCHMARK(copyMemory)->UseRealTime();

// Answers pings and takes data.
void serve(CommObject& client) {
    // The client's side sets the same in Peer. The loop ends when receiving fails, as it does once
    // the client has gone. A ping's own buffer goes back as its answer.
    client.largeVerbs = true;
    ReceivedVerb verb;
    while (client.receiveVerb(verb).ok())
        if (verb.is<verb::Ping>() && client.sendVerb(verb.take()).failed()) return;
}

enum Way { inProcess, tcp, tls, sharedMemory };

// A server and its client in one process, joined in the way that the benchmark's argument names.
class Peer {
public:
    explicit Peer(std::int64_t way) {
        // TLS takes the last branch too, since it is TCP with a certificate added. Port 0 leaves
        // the choice of a free port to the system.
        ListenInfo listen = way == inProcess      ? ListenInfo::inProcess(u"")
                            : way == sharedMemory ? ListenInfo::sharedMemory(0)
                                                  : ListenInfo::tcp(0, CommMethod::tcpip);
        if (way == tls) {
            // The certificate is for the address that the client connects to below, and the client
            // gets the same file as its key database.
            const std::vector<std::string> names = {"127.0.0.1"};
            (void)makeServerCertificate(names, u"C:\\s.pem", u"C:\\s.key");
            Rc rc;
            listen.tls = TlsServer::load(u"C:\\s.pem", u"C:\\s.key", rc);
        }
        (void)acceptor_.acceptorInit(listen);
        (void)acceptor_.start(u"bench");
        CommInfo info;
        info.method = listen.method;
        info.tcp.serverAddress = "127.0.0.1";
        // The port is known only after the acceptor has started, so the client's settings are
        // filled in last.
        info.tcp.port = acceptor_.port();
        info.shmPort = way == sharedMemory ? acceptor_.port() : 0;
        info.ssl = way == tls;
        info.keyDatabase = u"C:\\s.pem";
        info.largeVerbs = true;
        // A constructor can return no error, and without a connection every figure would be
        // worthless.
        if (client.open(info).failed()) std::abort();
    }
    ~Peer() { (void)client.close(); }

private:
    // The order counts: members are destroyed from the last to the first, so the client goes
    // before the acceptor, and the acceptor before the listeners and threads that were made
    // present for it.
    TestMachine machine_;
    thrdMgr threads_;
    Present<thrdMgr> threadsPresent_{threads_};
    InProcessListeners listeners_;
    Present<InProcessListeners> listenersPresent_{listeners_};
    AcceptorObj acceptor_{serve};

public:
    CommObject client;
};

void sendData(benchmark::State& state) {
    Peer peer(state.range(0));
    const std::vector<std::uint8_t> from(64 * longestVerb, 1);
    std::size_t at = 0;
    // For the ping behind the loop. Verbs arrive in order, so its answer shows that serve() has
    // taken all the data before the connection is closed.
    Received<verb::Ping> answer;
    for (auto _ : state) {
        BufferLease buffer = peer.client.getBuffer();
        // The data goes behind the place of the header, which is written next and gives the length
        // of both together. Sending gives the buffer away, so each round leases another.
        std::memcpy(buffer.room().data() + extendedHeader, from.data() + at, dataSize);
        putVerbHeader(buffer.room(), dataVerb, longestVerb);
        if (peer.client.sendVerb(std::move(buffer)).failed()) state.SkipWithError("send");
        at = (at + longestVerb) % from.size();
    }
    (void)ask(peer.client, verb::Ping(), answer);
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * dataSize));
}
BENCHMARK(sendData)->Arg(inProcess)->Arg(tcp)->Arg(tls)->Arg(sharedMemory)->UseRealTime();

void plainSocket(benchmark::State& state) {
    using namespace winsock;
    const SOCKET listener = socket(Family::ipv4);
    Address address;
    (void)bind(listener, Address::loopback(Family::ipv4, 0));
    (void)listen(listener, 1);
    (void)getsockname(listener, address);
    // Somebody has to read meanwhile: once the socket's buffers were full, send would wait for
    // ever.
    std::thread reader([&] {
        const SOCKET server = accept(listener);
        std::vector<BYTE> room(longestVerb);
        while (recv(server, room) > 0) {
        }
        (void)closesocket(server);
    });
    const SOCKET client = socket(Family::ipv4);
    (void)connect(client, address);
    const std::vector<BYTE> from(64 * longestVerb, 1);
    std::size_t at = 0;
    for (auto _ : state) {
        // send may take fewer bytes than it is offered, so the rest is offered again until nothing
        // is left.
        std::span<const BYTE> rest(from.data() + at, longestVerb);
        while (!rest.empty()) rest = rest.subspan(static_cast<std::size_t>(send(client, rest)));
        at = (at + longestVerb) % from.size();
    }
    (void)closesocket(client);
    // The reader leaves its loop when recv returns 0, so the client must be closed before this, or
    // the join would never return.
    reader.join();
    (void)closesocket(listener);
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * longestVerb));
}
BENCHMARK(plainSocket)->UseRealTime();

void question(benchmark::State& state) {
    Peer peer(state.range(0));
    Received<verb::Ping> answer;
    for (auto _ : state)
        if (ask(peer.client, verb::Ping(), answer).failed()) state.SkipWithError("ping");
}
BENCHMARK(question)->Arg(inProcess)->Arg(tcp)->Arg(tls)->Arg(sharedMemory)->UseRealTime();

void conditionVariables(benchmark::State& state) {
    std::mutex mutex;
    std::condition_variable changed;
    int turn = 0;  // 0 client, 1 server, 2 end
    std::thread server([&] {
        std::unique_lock lock(mutex);
        while (true) {
            // The wait gives up the mutex while it sleeps. The condition is checked before
            // sleeping, so a turn that was set earlier isn't missed, and a wake-up without cause
            // does no harm.
            changed.wait(lock, [&] { return turn != 0; });
            if (turn == 2) return;
            turn = 0;
            changed.notify_one();
        }
    });
    for (auto _ : state) {
        std::unique_lock lock(mutex);
        turn = 1;
        // One variable is enough for both directions: there are two threads, and the one that
        // notifies isn't waiting.
        changed.notify_one();
        changed.wait(lock, [&] { return turn == 0; });
    }
    {
        const std::lock_guard lock(mutex);
        // Set under the mutex, so it can't fall between the server's check and its sleep and go
        // unnoticed.
        turn = 2;
    }
    changed.notify_one();
    server.join();
}
BENCHMARK(conditionVariables)->UseRealTime();

void openAndClose(benchmark::State& state) {
    Peer peer(state.range(0));
    CommInfo info;
    // Fits only a Peer that listens inside the process, so the benchmark is registered with that
    // way alone.
    info.method = CommMethod::tsMem;
    for (auto _ : state) {
        // Lives for one round, so its destruction is timed as well. The ping makes sure that the
        // server's side is really running and the session not merely opened.
        CommObject client;
        Received<verb::Ping> answer;
        if (client.open(info).failed() || ask(client, verb::Ping(), answer).failed())
            state.SkipWithError("open");
    }
}
BENCHMARK(openAndClose)->Arg(inProcess)->UseRealTime();

}  // namespace
