// What carries verbs from one end to the other. Transports come in two shapes:
// streams of bytes (TCP/IP, with or without TLS) and whole buffers that only
// change hands (the queue inside the process). CommObject speaks to either.
//
// One thread at a time uses a transport, or one sends and one receives (goBothWays); only abort may
// come from any other.
// Every wait also ends, with rc::abortedByUser, when the calling thread is asked to stop.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/bytes.h"
#include "session/conversation/buffer_lease.h"

namespace zar {

class StreamTransport;
class BufferTransport;

// Whether the server has shown that it knows the client's password.
enum class ServerProof : bool { none, password };

class Transport {
public:
    virtual ~Transport() = default;  // closes, and sends nothing more

    // What an accepted connection still needs, on the thread that will use it: the TLS handshake.
    virtual Rc begin() { return {}; }
    // Ends what another thread waits for in here, with -58, and refuses all that follows.
    virtual void abort() = 0;
    // Hands over what was written, within a limit, and closes.
    virtual Rc close() = 0;
    // As far as it can be known without reading or writing. From any thread, until it is closed.
    virtual bool partnerIsGone() const { return false; }

    // From now on one thread may send while another one receives: what was written no longer goes
    // out with the next read.
    void goBothWays() { readSends_ = false; }

    // The shape; the other one is null.
    virtual StreamTransport* stream() { return nullptr; }
    virtual BufferTransport* buffers() { return nullptr; }

    // Numeric addresses of the two ends; empty inside the process.
    virtual std::u16string partnerAddress() const { return {}; }
    virtual std::u16string ownAddress() const { return {}; }
    virtual std::uint16_t partnerPort() const { return 0; }
    // Protocol and cipher, "TLSv1.3 AES-256-GCM"; empty without TLS.
    virtual std::u16string sslInformation() const { return {}; }
    // See CommObject.
    virtual Rc keepServer(ServerProof) { return {}; }
    virtual bool serverIsNew() const { return false; }
    virtual Secret lineKey() const { return {}; }

protected:
    bool readSends() const { return readSends_; }

private:
    bool readSends_ = true;
};

class StreamTransport : public Transport {
public:
    StreamTransport* stream() final { return this; }

    // Fills the room; what was written before goes out first. rc::connectionClosed by the partner.
    virtual Rc read(std::span<std::uint8_t> room) = 0;
    // Small pieces are gathered until the next flush or read.
    virtual Rc write(ByteView bytes) = 0;
    virtual Rc flush() = 0;

    // See CommObject::whenSilent.
    using StillThere = std::function<bool(const std::stop_token& aborted)>;
    virtual void whenSilent(std::chrono::milliseconds limit, StillThere stillThere) {
        silence_ = limit;
        stillThere_ = std::move(stillThere);
    }

    // For how long the other machine has confirmed nothing of what was sent.
    virtual std::chrono::milliseconds unconfirmedFor() const { return {}; }

    // Time spent in the system's send calls since it was last asked for.
    virtual std::chrono::microseconds takeSendTime() { return {}; }

protected:
    std::chrono::milliseconds silence_{0};  // 0: a wait has no end
    StillThere stillThere_;
};

class BufferTransport : public Transport {
public:
    BufferTransport* buffers() final { return this; }

    // Hands over the verb of this size; waits while too much is on its way. rc::commEnded when
    // the other end is gone. Small verbs are gathered until the next flush or take. A
    // last verb never waits, and takes those with it.
    enum class Urgency { waits, last };
    virtual Rc give(BufferLease verb, std::size_t size, Urgency urgency = Urgency::waits) = 0;
    virtual Rc flush() = 0;
    virtual Rc take(BufferLease& verb) = 0;
    virtual const std::shared_ptr<VerbBufferPool>& pool() const = 0;
};

}  // namespace zar
