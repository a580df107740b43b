// Connections to a server on the same machine through memory that both ends share (shared_ring.h). They
// are there for programs of one user, so that nobody else can read along or pose as the server.
//
// A server is known by a number, its port. Clients announce themselves one after another in its master
// area: the server answers their greeting, takes the number of the session, opens what belongs to it and
// tells how that went.
#pragma once

#include <atomic>
#include <mutex>

#include "session/transport/acceptor.h"
#include "session/transport/shared_ring.h"
#include "session/transport/transport.h"

namespace zar {

class SharedMemoryTransport final : public StreamTransport {
public:
    // The client's end. rc::sharedMemoryRefused when no server of this user has the port, or answers in time.
    Rc connect(std::uint32_t port);
    static bool isServed(std::uint32_t port);
    // The server's end of an announced session.
    Rc take(std::uint32_t session);

    ~SharedMemoryTransport() override;
    Rc read(std::span<std::uint8_t> room) override;
    Rc write(ByteView bytes) override;
    Rc flush() override;
    void abort() override;
    Rc close() override;
    bool partnerIsGone() const override;

private:
    Rc announce(std::uint32_t port, std::uint32_t session);
    void ready();
    void hangUp();
    Rc waitUntil(auto&& condition, HANDLE event);

    SharedRing in_, out_;
    // Each end has an object that is there as long as its process lives.
    SharedHandle own_;
    std::u16string partner_;
    std::stop_source aborted_;
    std::mutex mutex_;  // abort meets the opening
    bool isReady_ = false;
};

// Port 0 takes one that is free. rc::alreadyExists when the port is taken.
Rc listenSharedMemory(std::uint32_t port, std::unique_ptr<Listener>& listener);

}  // namespace zar
