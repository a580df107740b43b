// The listening side: takes connections, inside the process under a listener's
// name, through shared memory or over TCP/IP on a port, and gives each a thread on which the creator's
// handler speaks with the other end.
//
//     AcceptorObj acceptor([&](CommObject& client) { serve(client); });
//     if (Rc rc = acceptor.acceptorInit(ListenInfo::inProcess(u"VS_LQMode")); rc.failed()) return rc;
//     if (Rc rc = acceptor.start(u"Virtual Server KRV Acceptor"); rc.failed()) return rc;
//     ...
//     acceptor.stop(10s);
//
// Session threads are managed but do not count towards the limit of 60. Clients over the
// network are strangers until the handler says that their connection's partnerIsKnown:
// when there are many, the one that has been here longest has to go. Those from networks of
// clients that are known stand apart: no crowd from elsewhere pushes them out.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/threads/thread_manager.h"
#include "session/transport/comm_object.h"

namespace zar {

class TlsServer;
struct clientOptions;

// Who has to speak TLS; the others may.
enum class TlsDemand : std::uint8_t { nobody, otherMachines, everybody };

struct ListenInfo {
    CommMethod method = CommMethod::tsMem;
    // Inside the process; the listener without a name gets the sessions that name none.
    std::u16string name;
    // TCP/IP: method 1 listens on IPv4, method 6 on IPv6 and IPv4. Port 0 lets the system choose.
    // Shared memory has ports of its own.
    std::uint16_t port = 0;
    bool nextPorts = false;  // when the port is in use, try those above it
    std::shared_ptr<const TlsServer> tls;
    TlsDemand tlsDemand = TlsDemand::nobody;

    static ListenInfo inProcess(std::u16string_view name) {
        ListenInfo info;
        info.name = name;
        return info;
    }
    static ListenInfo sharedMemory(std::uint16_t port) {
        ListenInfo info;
        info.method = CommMethod::sharedMem;
        info.port = port;
        return info;
    }
    static ListenInfo tcp(std::uint16_t port, CommMethod method = CommMethod::v6Tcpip) {
        ListenInfo info;
        info.method = method;
        info.port = port;
        return info;
    }
};

// Where connections come from. Implemented by each transport that can listen.
class Listener {
public:
    virtual ~Listener() = default;
    // Waits for the next one, for ever or for a time. rc::finished once stopped, or rc::nobodyConnected.
    using Limit = std::optional<std::chrono::milliseconds>;
    virtual Rc accept(std::unique_ptr<Transport>& connection, Limit limit = {}) = 0;
    // From any thread. Who waits to be accepted learns that nobody will.
    virtual void stop() = 0;
    virtual std::uint16_t port() const { return 0; }
};

// At a named pipe. rc::alreadyExists when somebody else has the name.
Rc listenPipe(std::u16string_view name, std::unique_ptr<Listener>& listener);

class AcceptorObj {
public:
    // Runs on the session's thread. The connection is closed when it returns.
    using SessionHandler = std::function<void(CommObject& client)>;

    explicit AcceptorObj(SessionHandler handler);
    ~AcceptorObj();  // stops, and waits for the sessions
    AcceptorObj(const AcceptorObj&) = delete;
    AcceptorObj& operator=(const AcceptorObj&) = delete;

    // From here on clients can connect; they are served once the loop runs.
    Rc acceptorInit(const ListenInfo& info);
    // Where the options say, which may name a pipe as well.
    Rc acceptorInit(const clientOptions& options, CommMethod method);
    // The accept loop on a thread of its own, or on the caller's until it is stopped.
    Rc start(std::u16string_view threadName);
    Rc acceptor();

    // Ends accepting; sessions go on. From any thread.
    void acceptorTerm();
    // Ends accepting, breaks off every session and waits for their threads.
    // False when some still run after this time.
    bool stop(std::chrono::milliseconds limit);

    // Breaks off the strangers that have been here for longer than this.
    void endStrangers(std::chrono::seconds limit);
    static constexpr std::size_t mostStrangers = 100;

    std::uint16_t port() const;
    std::size_t sessions() const;

private:
    struct Sessions;
    struct Served;
    void serve(std::unique_ptr<Transport> connection);
    Rc initialised(Rc rc) const;

    std::shared_ptr<Sessions> sessions_;
    std::unique_ptr<Listener> listener_;
    CommMethod method_{};
    ManagedThread thread_;
};

// Waits for a connection that the server was asked to make, at a console where the user can end the wait by
// pressing Q twice. rc::abortedByUser then.
Rc acceptAtConsole(Listener& listener, std::unique_ptr<Transport>& connection, Listener::Limit limit = {});

}  // namespace zar
