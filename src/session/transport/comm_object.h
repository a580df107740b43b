// The connection under every session: it opens or is accepted over any
// transport, carries whole verbs both ways, keeps to the size limits and checks
// protected verbs by their CRC. Client and server use the same one.
//
//     CommObject connection;
//     if (Rc rc = connection.open(info); rc.failed()) return rc;
//     if (Rc rc = ask(connection, verb::Identify(), answer); rc.failed()) return rc;
//
// It belongs to one thread at a time, or to one that sends and one that receives (goBothWays); abort
// may come from any other.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "base/secret.h"
#include "session/codes.h"
#include "session/conversation/verb_party.h"
#include "session/transport/comm_info.h"
#include "session/transport/crc_faults.h"
#include "session/transport/transport.h"

namespace zar {

class CommObject final : public VerbParty {
public:
    CommObject() = default;
    // A connection that the other end has opened.
    CommObject(CommMethod method, std::unique_ptr<Transport> accepted);
    ~CommObject();
    CommObject(const CommObject&) = delete;
    CommObject& operator=(const CommObject&) = delete;

    // Connects to a server; what was open is closed before. No lock of the process is held and no step waits
    // longer than 30 seconds. rc::unknownCommMethod for a method that is not there, -1 when nobody listens
    // under the name.
    Rc open(const CommInfo& info);
    // Takes over a connection that the server has opened, for a client that waits for it.
    void adopt(CommMethod method, std::unique_ptr<Transport> accepted);
    // The rest of accepting one, on the thread that will use it.
    Rc begin() { return transport_ ? transport_->begin() : rc::commNotOpen; }
    bool isOpen() const { return transport_ != nullptr; }

    // The last verb goes out without waiting for the other end to take others.
    Rc close(BufferLease lastVerb = {});
    // Ends what the owner waits for, an open as well. The owner still closes. Nothing happens
    // to one that is closed.
    void abort();
    // From any thread. One that was killed is gone before its last verbs are read.
    bool partnerIsGone();

    // Asks this each time that the other end has kept us waiting for so long; false ends the
    // connection. Without it a wait has no end. Of a connection that open has made.
    // After `patience` without any verb nobody is asked any more, and rc::serverSilent ends it.
    using StillThere = StreamTransport::StillThere;
    void whenSilent(std::chrono::milliseconds limit, StillThere stillThere,
                    std::chrono::minutes patience = std::chrono::minutes::max());

    BufferLease getBuffer() override;
    Rc sendVerb(BufferLease verb) override;
    Rc flushVerbs() override;
    Rc receiveVerb(ReceivedVerb& verb) override;
    // The next verb is here, and such a one.
    bool isNext(std::uint32_t code) const;
    TextRules textRules() const override { return text; }
    void breakOff() override { abort(); }

    // From now on one thread may send while another one receives. Whoever sends also flushes. Both
    // have ended before it is closed.
    void goBothWays() {
        readSends_ = false;
        if (transport_) transport_->goBothWays();
    }

    // What both ends have agreed on.
    bool largeVerbs = false;
    // Verbs are gathered and made smaller, where they go over a line: lists get a tenth of their size.
    bool packs = false;
    bool packsData = false;                            // also large data of objects
    std::atomic<CrcProtocol> crc = CrcProtocol::none;  // of the verbs that this end sends
    TextRules text;
    std::array<std::uint8_t, 16> keySalt{};  // of the server, or the node's own
    bool saltIsOwn = false;
    Secret keyRecord;  // what is kept of the key under it, see SaltedKey

    CommMethod method() const { return method_; }
    bool inProcess() const { return method_ == CommMethod::tsMem; }
    // Nobody else can read along: TLS, or both ends belong to one user of this machine.
    bool isPrivate() const {
        return inProcess() || method_ == CommMethod::sharedMem || !sslInformation().empty();
    }
    std::u16string partnerAddress() const;
    std::u16string ownAddress() const;
    std::uint16_t partnerPort() const;
    std::u16string sslInformation() const;

    // A client says so once it has signed on: from now on the server's certificate is known at this
    // address, and no other one there.
    Rc keepServer(ServerProof proof) { return transport_ ? transport_->keepServer(proof) : Rc(); }
    // Its certificate was not known at this address before.
    bool serverIsNew() const { return transport_ && transport_->serverIsNew(); }
    // Only the two ends of this very connection know it; empty without TLS. Who stands between two
    // connections has two of them.
    Secret lineKey() const { return transport_ ? transport_->lineKey() : Secret(); }

    // A server says so once it has let the client in. See AcceptorObj::endStrangers.
    std::atomic<bool> partnerIsKnown{false};
    // Said before that, of one that anybody could be: others from its network stay strangers like all.
    std::atomic<bool> partnerIsNew{false};

    // Time spent in send calls since it was last asked for; the throughput of
    // an object is measured by it.
    std::chrono::microseconds takeSendTime();

    // By how much less of what objects hold went over the line than was sent, since it was last asked for.
    std::uint64_t takeSparedData() { return std::exchange(sparedData_, 0); }

private:
    void attach(std::unique_ptr<Transport> transport, std::size_t buffers = VerbBufferPool::standardSize);
    template <class Made>
    Made& attachNew(std::size_t buffers);
    void detach();
    bool openHere(const CommInfo& info, std::size_t buffers);
    Rc noBuffer();
    Rc failure(Rc rc) const;
    Rc put(BufferLease verb, std::size_t size, BufferTransport::Urgency urgency);
    Rc protect(BufferLease& verb, const VerbView& view);
    Rc receiveOne(ReceivedVerb& verb);
    Rc write(StreamTransport& stream, ByteView verb);
    Rc sendGathered();
    Rc receiveFromStream(StreamTransport& stream, BufferLease& buffer);
    Rc unpack(ByteView packed);
    Rc takeUnpacked(BufferLease& buffer);
    Rc checkCrc(const verb::CRC& announced, const VerbView& verb) const;

    std::mutex mutex_;  // abort meets attach and detach
    std::unique_ptr<Transport> transport_;
    std::shared_ptr<VerbBufferPool> pool_;
    CommMethod method_ = CommMethod::tcpip;
    bool opening_ = false, aborted_ = false;
    std::atomic<std::uint64_t> verbs_{0};  // that have passed
    std::atomic<bool> givenUp_{false};     // the other end, which was silent for too long
    bool readSends_ = true;
    std::vector<std::uint8_t> gathered_, packed_;      // on their way
    std::uint64_t gatheredData_ = 0, sparedData_ = 0;  // of objects
    struct {
        BufferLease verbs;
        std::size_t at = 0, end = 0;
    } unpacked_;                  // came as one, and are received one after the other
    std::u16string toldFailure_;  // why it could not be opened, as people know
    CrcFaults crcFaults_;
};

// Whether the server greets a new client within the time: one that is only busy does. For
// whenSilent.
bool serverGreets(const CommInfo& info, std::chrono::milliseconds limit, const std::stop_token& aborted);

}  // namespace zar
