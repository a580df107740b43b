// TLS over a connected socket, for both ends. A client trusts the certificates
// in its key database, a file of PEM certificates: one of them signed the
// server's, or the server shows exactly one of them. In the first case the
// certificate must also name the server that was dialled. Where nobody has said
// whom to trust, the client may meet a server (SessionPrompts::meetServer) and
// knows it there from then on, once a sign-on has succeeded.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "session/transport/transport.h"

namespace zar {

// The socket under it: each answers a count, 0 at the end, or -1.
struct TlsCarrier {
    std::function<int(std::span<std::uint8_t>)> receive;
    std::function<int(ByteView)> send;
};

struct TlsSettings {
    std::u16string keyDatabase;
    std::uint16_t port = 0;  // of the server
    bool fipsMode = false;
};

// The certificate and key with which a server shows itself.
class TlsServer {
public:
    // PEM files; the first may hold the chain too. Null, with the reason in rc, when they are no pair.
    static std::shared_ptr<const TlsServer> load(std::u16string_view certificate, std::u16string_view key,
                                                 Rc& rc);
    ~TlsServer();

    // Of the certificate, for people who compare it with what a client shows.
    std::string fingerprint() const;

private:
    friend class SSLsock;
    struct Context;
    explicit TlsServer(std::unique_ptr<Context> context);
    std::unique_ptr<Context> context_;
};

// One thread may send while another one receives.
class SSLsock {
public:
    explicit SSLsock(TlsCarrier carrier);
    ~SSLsock();
    SSLsock(const SSLsock&) = delete;
    SSLsock& operator=(const SSLsock&) = delete;

    // The handshake. rc::tlsFailed and the codes beside it tell what is wrong with the library, the key
    // database, the certificate or the name in it.
    Rc connect(const TlsSettings& settings, std::string_view serverAddress);
    Rc accept(const TlsServer& server);
    // See CommObject.
    Rc keepServer(ServerProof proof);
    bool serverIsNew() const;
    const Secret& lineKey() const { return lineKey_; }

    Rc send(ByteView bytes);  // all of them
    // A count, 0 when the other end has closed, -1 for a failure.
    int receive(std::span<std::uint8_t> room);
    void close();  // tells the other end

    Rc getError() const { return error_; }
    const std::string& getErrorText() const { return errorText_; }
    // "TLSv1.3 AES-256-GCM"
    std::string getConnectionInfo() const;

private:
    struct Connection;
    Rc setError(Rc rc, std::string text);
    Rc agreeOnLineKey();

    std::unique_ptr<Connection> connection_;
    Rc error_;
    std::string errorText_;
    Secret lineKey_;
};

// Makes a certificate that signs itself for these names and numeric addresses,
// and its key, readable by the owner only. Clients put the certificate into
// their key database.
Rc makeServerCertificate(std::span<const std::string> names, std::u16string_view certificate,
                         std::u16string_view key);

}  // namespace zar
