// One end of a TCP/IP connection, with or without TLS.
#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "base/messages/message_number.h"
#include "platform/network/sockets.h"
#include "session/transport/acceptor.h"
#include "session/transport/comm_info.h"
#include "session/transport/tls.h"
#include "session/transport/transport.h"

namespace zar {

class TcpTransport final : public StreamTransport {
public:
    TcpTransport() = default;  // to be connected
    // The server's end. Whether the client speaks TLS shows in its first byte.
    TcpTransport(winsock::SOCKET accepted, const ListenInfo& listening);
    ~TcpTransport() override;

    // Connects, and makes the handshake when the information asks for TLS. `told` is why the last try failed,
    // and becomes why this one did: people hear of the same once.
    Rc connect(const CommInfo& info, std::u16string& told);
    Rc begin() override;

    Rc read(std::span<std::uint8_t> room) override;
    Rc write(ByteView bytes) override;
    Rc flush() override;
    void abort() override;
    Rc close() override;
    bool partnerIsGone() const override;

    std::chrono::milliseconds unconfirmedFor() const override;
    void whenSilent(std::chrono::milliseconds limit, StillThere stillThere) override;

    std::u16string partnerAddress() const override;
    std::u16string ownAddress() const override;
    std::uint16_t partnerPort() const override;
    std::u16string sslInformation() const override;
    Rc keepServer(ServerProof proof) override { return tls_ ? tls_->keepServer(proof) : Rc(); }
    bool serverIsNew() const override { return tls_ && tls_->serverIsNew(); }
    Secret lineKey() const override { return tls_ ? tls_->lineKey() : Secret(); }
    std::chrono::microseconds takeSendTime() override { return std::exchange(sendTime_, {}); }

private:
    static constexpr std::size_t gathered = 16384;   // longer writes go out by themselves
    static constexpr std::size_t readAhead = 65536;  // so that a small verb takes one call

    void attach(winsock::SOCKET socket);
    void useTls();
    int receiveSome(std::span<std::uint8_t> room);
    Rc sendAll(ByteView bytes);
    int socketReceive(std::span<std::uint8_t> room);
    int socketSend(ByteView bytes);
    bool ready(winsock::Ready what);
    bool mustSpeakTls() const;
    bool partnerHasClosed() const;
    bool shouldRepeat();
    Rc failure(MessageNumber message, const char* operation);

    mutable std::mutex socketMutex_;  // abort meets attach and close
    winsock::SOCKET socket_ = winsock::INVALID_SOCKET;
    std::stop_source aborted_;
    const bool accepted_ = false;
    std::shared_ptr<const TlsServer> tlsServer_;
    const TlsDemand tlsDemand_ = TlsDemand::nobody;

    std::unique_ptr<SSLsock> tls_;
    std::optional<std::chrono::steady_clock::time_point> deadline_;  // of the handshake

    std::vector<std::uint8_t> out_;  // written and not yet sent
    std::size_t outLimit_ = 32768;
    std::vector<std::uint8_t> in_;  // received and not yet read
    std::size_t inAt_ = 0, inEnd_ = 0;
    std::chrono::microseconds sendTime_{};
};

// Listens on a port for the acceptor. rc::connectionClosed when it can't be had; the error log says why.
Rc listenTcp(const ListenInfo& info, std::unique_ptr<Listener>& listener);

}  // namespace zar
