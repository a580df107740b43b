// The communication methods: who asks for a connection by one, and who waits for them.
#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "platform/network/sockets.h"
#include "session/codes.h"
#include "session/transport/acceptor.h"
#include "session/transport/comm_object.h"
#include "session/transport/in_process.h"
#include "session/transport/pipe_transport.h"
#include "session/transport/shared_memory.h"
#include "session/transport/tcp_transport.h"

namespace zar {

// The object owns the transport before it is connected. The reference lets the caller connect it,
// and holds only until the object lets the transport go.
template <class Made>
Made& CommObject::attachNew(std::size_t buffers) {
    auto transport = std::make_unique<Made>();
    Made& made = *transport;
    attach(std::move(transport), buffers);
    return made;
}

// What goes to a server of this user on this machine need not take the network's way.
bool CommObject::openHere(const CommInfo& info, std::size_t buffers) {
    if (info.shmPort == 0 || !SharedMemoryTransport::isServed(info.shmPort) ||
        !winsock::isOwnAddress(info.tcp.serverAddress))
        return false;
    // The failure isn't passed on, because open then attaches a TCP transport and tries the
    // network.
    if (attachNew<SharedMemoryTransport>(buffers).connect(info.shmPort).failed()) return false;
    // Replaces the method that was asked for by the one that is really in use.
    method_ = CommMethod::sharedMem;
    return true;
}

Rc CommObject::open(const CommInfo& info) {
    if (transport_) (void)close();
    {
        const std::lock_guard lock(mutex_);
        opening_ = true;
    }
    method_ = info.method;
    largeVerbs = info.largeVerbs;
    // An object can be opened again, and nothing of the last connection's checksums may carry
    // over.
    crc = CrcProtocol::none;
    const std::size_t buffers = VerbBufferPool::standardSize + info.extraBuffers;
    Rc result;
    switch (info.method) {
        case CommMethod::tcpip:
        case CommMethod::v6Tcpip:
            if (!openHere(info, buffers))
                result = attachNew<TcpTransport>(buffers).connect(info, toldFailure_);
            break;
        case CommMethod::sharedMem:
            result = attachNew<SharedMemoryTransport>(buffers).connect(info.shmPort);
            break;
        case CommMethod::namedPipes:
            result = attachNew<PipeTransport>(buffers).open(info.namedPipe);
            break;
        case CommMethod::tsMem: {
            std::unique_ptr<Transport> client;
            InProcessListeners* listeners = current<InProcessListeners>();
            // This client comes connected already, so unlike the other transports it is attached
            // only after success.
            result = listeners ? listeners->open(info.listenerName, buffers, client) : rc::commEnded;
            if (result.ok()) attach(std::move(client));
            break;
        }
        default:
            result = rc::unknownCommMethod;
    }
    // The transport was attached before it tried to connect; left in place after a failure, it
    // would look like an open connection to the next call, which goes by transport_.
    if (result.failed()) detach();
    return result;
}

Rc AcceptorObj::acceptorInit(const ListenInfo& info) {
    method_ = info.method;
    // Stays for a method that no branch below knows.
    Rc rc = rc::unknownCommMethod;
    if (info.method == CommMethod::tcpip || info.method == CommMethod::v6Tcpip) {
        rc = listenTcp(info, listener_);
    } else if (info.method == CommMethod::sharedMem) {
        rc = listenSharedMemory(info.port, listener_);
    } else if (info.method == CommMethod::namedPipes) {
        rc = listenPipe(info.name, listener_);
    } else if (info.method == CommMethod::tsMem) {
        InProcessListeners* listeners = current<InProcessListeners>();
        rc = listeners ? listeners->listen(info.name, listener_) : rc::commEnded;
    }
    return initialised(rc);
}

Rc AcceptorObj::acceptorInit(const clientOptions& options, CommMethod method) {
    CommInfo info;
    // Leaves through initialised, so that options which don't fit are logged like a failed listen.
    if (const Rc rc = setCommInfo(info, options, method, false); rc.failed()) return initialised(rc);
    ListenInfo listen =
        ListenInfo::inProcess(info.method == CommMethod::namedPipes ? info.namedPipe : info.listenerName);
    // inProcess was only there to carry the name; the method that is wanted takes the place of its
    // own.
    listen.method = info.method;
    // For TCP this is the client's port, as info.tcp.port means the server to connect to.
    listen.port =
        info.method == CommMethod::sharedMem ? static_cast<std::uint16_t>(info.shmPort) : info.tcp.clientPort;
    // A port in use is then no failure, and the caller has to ask port() which one it got.
    listen.nextPorts = true;
    return acceptorInit(listen);
}

Rc AcceptorObj::initialised(Rc rc) const {
    if (rc.failed())
        (void)errorLogWrite(formatNarrow("acceptorInit: Error %d initializing comm object.\n", rc));
    return rc;
}

}  // namespace zar
