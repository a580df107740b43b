/*
 * Runs TLS for both ends of a connection over whatever socket functions it is handed, and decides
 * whether a client accepts the server it has reached. The library never touches the socket: it
 * reads and writes the buffers of a Carrier, and the code here moves those bytes with flush and
 * fill between the library's steps. A connection goes through connect or accept once, which also
 * derive the line key, and only then through send and receive, which two threads may use at the
 * same time. A client that meets a server it does not know keeps it as a newcomer until keepServer
 * stores it.
 */
#include "session/transport/tls.h"

#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/provider.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>
#include <optional>
#include <utility>

#include "base/files/files.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/table.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/transport/key_database.h"
#include "session/transport/tls_identity.h"

namespace zar {
namespace {

// Turns a freeing function of the library into a deleter without any state. A result such as that
// of BIO_free is dropped.
template <auto free>
struct Free {
    template <class T>
    void operator()(T* object) const {
        free(object);
    }
};
using Context = std::unique_ptr<SSL_CTX, Free<SSL_CTX_free>>;
using Memory = std::unique_ptr<BIO, Free<BIO_free>>;

// The library's own words for the oldest failure; it keeps them for each thread.
std::string libraryText() {
    // Takes the oldest error and throws the rest away, so that a later failure on this thread is
    // not explained by an old one. With an empty queue there is nothing to quote, hence the fixed
    // sentence.
    const unsigned long error = ERR_get_error();
    ERR_clear_error();
    if (error == 0) return "The connection was closed.";
    char text[256];
    ERR_error_string_n(error, text, sizeof text);
    return text;
}

void traceFailure() {
    const std::string text = libraryText();
    ZAR_TRACE(TR_COMM, "TLS: %s\n", text);
}

// Between the library and the socket. The library only works in memory: what it wants to say or hear is
// done between its steps, so that nobody waits for the other end while he holds it. Records are
// collected, so that one call of the system sends or brings several.
struct Carrier {
    // Eight full records at a time. mostPlain is 8 * 16384 = 131072 bytes; most is larger, since
    // records on the wire also carry headers and the cipher's additions.
    static constexpr std::size_t most = 8 * SSL3_RT_MAX_PACKET_SIZE, mostPlain = 8 * SSL3_RT_MAX_PLAIN_LENGTH;

    TlsCarrier socket;
    // Guards the SSL object and `out`, which both threads reach through it. The other two buffers
    // each belong to one thread and need no lock, so the socket can be used without it.
    std::mutex library;                 // held while it works
    std::vector<std::uint8_t> out;      // of the library
    std::vector<std::uint8_t> leaving;  // of the thread that sends
    std::vector<std::uint8_t> in;       // of the thread that receives
    std::size_t inAt = 0, inEnd = 0;
    bool isOver = false;  // nothing more comes

    // Takes over what has gathered under the lock and sends it after letting go, so a slow socket
    // does not stop the receiving thread. The swap also hands the emptied buffer back to `out`, so
    // its capacity is used again. The socket may take less than it is offered; the loop goes on
    // with the rest.
    bool flush() {
        {
            const std::lock_guard lock(library);
            leaving.clear();
            leaving.swap(out);
        }
        ByteView rest(leaving);
        while (!rest.empty()) {
            const int count = socket.send(rest);
            if (count <= 0) return false;
            rest = rest.subspan(static_cast<std::size_t>(count));
        }
        return true;
    }
    // Once the library has read all.
    bool fill() {
        in.resize(most);
        const int count = socket.receive(in);
        inAt = 0;
        inEnd = static_cast<std::size_t>(std::max(count, 0));
        isOver = count == 0;
        return count >= 0;
    }
};

// The library's write cannot fall short: everything is appended to `out` and waits there for
// flush. Callers hold the lock once two threads are at work.
int carrierWrite(BIO* bio, const char* data, std::size_t size, std::size_t* written) {
    Carrier& carrier = *static_cast<Carrier*>(BIO_get_data(bio));
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(data);
    carrier.out.insert(carrier.out.end(), bytes, bytes + size);
    *written = size;
    return 1;
}
int carrierRead(BIO* bio, char* data, std::size_t size, std::size_t* read) {
    Carrier& carrier = *static_cast<Carrier*>(BIO_get_data(bio));
    BIO_clear_retry_flags(bio);
    *read = std::min(size, carrier.inEnd - carrier.inAt);
    // An empty buffer means one of two things. While the stream is open the retry flag tells the
    // library to come back after the next fill; once isOver is set, the missing flag makes it a
    // real end.
    if (*read == 0) {
        if (!carrier.isOver) BIO_set_retry_read(bio);
        return 0;
    }
    std::memcpy(data, carrier.in.data() + carrier.inAt, *read);
    carrier.inAt += *read;
    return 1;
}
// The library flushes its BIO after a group of handshake messages and takes 0 for a failure, so
// this command must answer 1. The sending itself is left to Carrier::flush.
long carrierControl(BIO*, int command, long, void*) {
    return command == BIO_CTRL_FLUSH;
}

// Made at the first call and then shared by all connections; as a static it is set up once even
// when several threads arrive together. It is never freed.
const BIO_METHOD* carrierMethod() {
    static const BIO_METHOD* const method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "connection");
        BIO_meth_set_write_ex(made, carrierWrite);
        BIO_meth_set_read_ex(made, carrierRead);
        BIO_meth_set_ctrl(made, carrierControl);
        return made;
    }();
    return method;
}

// The BIO reads straight from the mapped bytes and copies nothing, so `view` must outlive it. That
// is why load declares its views before the BIOs.
Memory readFile(std::u16string_view path, FileView& view) {
    if (psFileMap(view, path).failed()) return nullptr;
    return Memory(BIO_new_mem_buf(view.bytes().data(), static_cast<int>(view.bytes().size())));
}

// Only what hides old traffic even from who learns the server's key later.
constexpr const char* forwardSecret = "ECDHE+AESGCM:ECDHE+CHACHA20";

// Settings common to both ends; null when any of them can't be had. In FIPS mode the property
// "fips=yes" confines this context to approved algorithms, while the last argument of the provider
// call keeps the default provider available to contexts without it.
Context newContext(const SSL_METHOD* method, bool fips) {
    if (fips && !OSSL_PROVIDER_try_load(nullptr, "fips", 1)) return nullptr;
    Context context(SSL_CTX_new_ex(nullptr, fips ? "fips=yes" : nullptr, method));
    if (!context) return nullptr;
    SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
    // Nobody resumes a session. Tickets of a server that a client leaves unread would take
    // back, when it closes, what it has sent last.
    SSL_CTX_set_num_tickets(context.get(), 0);
    // A new handshake would let the thread that sends read, too.
    SSL_CTX_set_options(context.get(), SSL_OP_NO_RENEGOTIATION);
    // This list governs TLS 1.2 only. The suites of TLS 1.3 have a setting of their own, which
    // stays at the library's default.
    std::string ciphers = forwardSecret;
    if (testFlag(TEST_SSLTLSCIPHER)) ciphers = testFlagText(TEST_SSLTLSCIPHER);
    if (!SSL_CTX_set_cipher_list(context.get(), ciphers.c_str()) ||
        !SSL_CTX_set1_groups_list(context.get(), fips ? "P-256:P-384" : "X25519:P-256:P-384"))
        return nullptr;
    return context;
}

// Makes the handshake itself fail unless the server's chain ends at one of these certificates. A
// client context that does not come through here verifies nothing during the handshake, and
// connect must judge the certificate afterwards. The store takes its own references, so the
// caller's certificates stay his.
void trust(SSL_CTX* context, const std::vector<X509*>& certificates) {
    X509_STORE* store = SSL_CTX_get_cert_store(context);
    for (X509* certificate : certificates) X509_STORE_add_cert(store, certificate);
    // A server's own certificate is enough; it need not have signed anything.
    X509_STORE_set_flags(store, X509_V_FLAG_PARTIAL_CHAIN);
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
}

// People are told of a server once, though a program signs on several times before it is kept.
Rc introduce(const ServerMeeting& meeting) {
    static std::mutex mutex;
    static std::vector<std::pair<std::string, std::string>> told;
    const std::pair met(meeting.server, meeting.fingerprint);
    const std::lock_guard lock(mutex);
    if (!meeting.hasChanged && std::ranges::find(told, met) != told.end()) return {};
    const Rc rc = sessionPrompts().meetServer(meeting);
    if (rc.ok()) told.push_back(met);
    return rc;
}

// X509_V_OK becomes a good Rc, by which connect sees that the handshake failed for another reason
// than the certificate. Verdicts that are not in the table become certificateRefused.
Rc certificateProblem(long verdict) {
    constexpr std::pair<long, Rc> codes[] = {
        {X509_V_OK, {}},
        {X509_V_ERR_CERT_HAS_EXPIRED, rc::certificateExpired},
        {X509_V_ERR_CERT_NOT_YET_VALID, rc::certificateExpired},
        {X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT, rc::certificateUnknown},
        {X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN, rc::certificateUntrusted},
        {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT, rc::certificateUntrusted},
        {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY, rc::certificateUntrusted},
        {X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE, rc::certificateUntrusted},
    };
    return valueIn(codes, verdict, rc::certificateRefused);
}

}  // namespace

// Keeps the library's types out of the header. The destructor is defined below it because
// unique_ptr needs the complete type there.
struct TlsServer::Context {
    zar::Context context;
};

TlsServer::TlsServer(std::unique_ptr<Context> context) : context_(std::move(context)) {}
TlsServer::~TlsServer() = default;

std::shared_ptr<const TlsServer> TlsServer::load(std::u16string_view certificate, std::u16string_view key,
                                                 Rc& rc) {
    // Stands for every early return below; only a complete pair clears it at the end.
    rc = rc::tlsFailed;
    zar::Context context = newContext(TLS_server_method(), false);
    FileView chainView, keyView;
    const Memory chain = readFile(certificate, chainView);
    const Memory keyFile = readFile(key, keyView);
    if (!context || !chain || !keyFile) return nullptr;

    const Certificate own(PEM_read_bio_X509(chain.get(), nullptr, nullptr, nullptr));
    if (!own || SSL_CTX_use_certificate(context.get(), own.get()) != 1) return nullptr;
    // The server's own certificate must come first in the file; what follows is sent along as its
    // chain. The context takes over each issuer, so none is freed here.
    while (X509* issuer = PEM_read_bio_X509(chain.get(), nullptr, nullptr, nullptr))
        SSL_CTX_add_extra_chain_cert(context.get(), issuer);
    // The loop ends when no further certificate can be read, which leaves an error in the queue
    // that is no failure of ours.
    ERR_clear_error();
    const std::unique_ptr<EVP_PKEY, Free<EVP_PKEY_free>> privateKey(
        PEM_read_bio_PrivateKey(keyFile.get(), nullptr, nullptr, nullptr));
    // The context takes a key of another kind beside the certificate's.
    if (!privateKey || X509_check_private_key(own.get(), privateKey.get()) != 1 ||
        SSL_CTX_use_PrivateKey(context.get(), privateKey.get()) != 1)
        return nullptr;
    rc = {};
    return std::shared_ptr<const TlsServer>(
        new TlsServer(std::make_unique<TlsServer::Context>(TlsServer::Context{std::move(context)})));
}

std::string TlsServer::fingerprint() const {
    return fingerprintOf(SSL_CTX_get0_certificate(context_->context.get()));
}

// The order of the members matters: `ssl` holds a BIO that points at `carrier`, so it is declared
// later and destroyed first. The Connection lives on the heap and stays in place, which keeps that
// pointer good.
struct SSLsock::Connection {
    Carrier carrier;
    std::unique_ptr<SSL, Free<SSL_free>> ssl;
    bool fips = false;

    // A server that is not known at this address yet.
    struct Newcomer {
        KeyDatabase known;
        std::string server;
        Certificate certificate;
        bool hasMoved;  // it is known elsewhere

        // A newcomer exists only where the certificate was not trusted at this address, so an
        // address that was met before now shows a different one.
        ServerMeeting meeting() const {
            return {server, fingerprintOf(certificate.get()), known.hasMet(server)};
        }
    };
    std::optional<Newcomer> newcomer;

    // The SSL object takes its own reference to the context, so connect may let its context go on
    // return. The one BIO serves both directions and belongs to the SSL object afterwards.
    bool prepare(SSL_CTX* context) {
        ssl.reset(SSL_new(context));
        BIO* bio = ssl ? BIO_new(carrierMethod()) : nullptr;
        if (!bio) return false;
        BIO_set_data(bio, &carrier);
        BIO_set_init(bio, 1);
        SSL_set_bio(ssl.get(), bio, bio);
        return true;
    }

    // The library's last step has failed only for want of bytes.
    bool wantsMore() const { return SSL_want_read(ssl.get()) && !carrier.isOver; }

    // Each step may leave messages in `out`, and they must go before fill waits, or both ends
    // would wait for each other. A client's first step leaves its hello and wants bytes: flush,
    // fill, step again. The last flush sends what the successful step has left.
    bool shakeHands(int (*step)(SSL*)) {
        while (step(ssl.get()) != 1) {
            const bool goesOn = wantsMore();
            if (!carrier.flush() || !goesOn || !carrier.fill()) return false;  // an alert goes out, too
        }
        return carrier.flush();
    }
};

SSLsock::SSLsock(TlsCarrier carrier) : connection_(std::make_unique<Connection>()) {
    connection_->carrier.socket = std::move(carrier);
}
SSLsock::~SSLsock() = default;

// Hands the code back, so that a caller can record a failure and return it in one statement.
Rc SSLsock::setError(Rc rc, std::string text) {
    ZAR_TRACE(TR_COMM, "setError(): %s\n", text);
    errorText_ = std::move(text);
    return error_ = rc;
}

Rc SSLsock::connect(const TlsSettings& settings, std::string_view serverAddress) {
    ERR_clear_error();
    const Context context = newContext(TLS_client_method(), settings.fipsMode);
    if (!context) return setError(rc::tlsUnavailable, libraryText());
    KeyDatabase known(settings.keyDatabase);
    const Rc found = known.read();
    // A missing database is no failure: the client then goes on with what an empty one allows.
    if (found.failed() && found != rc::keyDatabaseMissing)
        return setError(found, toUtf8(settings.keyDatabase));
    const std::string server = formatNarrow("%s:%d", serverAddress, settings.port);
    if (!known.meetsServers())
        trust(context.get(), known.trustedAt(server));  // else nothing is sent before it is recognised
    if (!connection_->prepare(context.get())) return setError(rc::tlsUnavailable, libraryText());
    SSL* ssl = connection_->ssl.get();
    connection_->fips = settings.fipsMode;

    std::string name(serverAddress);
    if (testFlag(TEST_SSLCERTDNS)) name = testFlagText(TEST_SSLCERTDNS);
    // The name extension of TLS carries host names only, so a numeric address is left out.
    if (!isNumericAddress(name)) SSL_set_tlsext_host_name(ssl, name.c_str());
    if (!connection_->shakeHands(SSL_connect)) {
        // Without a word of the library's, the server is gone or hangs, whatever it has shown before.
        if (ERR_peek_error() == 0) return setError(rc::connectionClosed, libraryText());
        const long verdict = SSL_get_verify_result(ssl);
        // When the certificate was fine, or none had arrived yet, the verdict is X509_V_OK and the
        // library's own error says more.
        const Rc problem = certificateProblem(verdict);
        if (problem.ok()) return setError(rc::tlsFailed, libraryText());
        ERR_clear_error();
        return setError(problem, X509_verify_cert_error_string(verdict));
    }

    // Comes before the certificate is judged, so a connection to a newcomer has its line key too.
    if (const Rc rc = agreeOnLineKey(); rc.failed()) return rc;
    Certificate shown(SSL_get1_peer_certificate(ssl));
    // A certificate trusted for exactly this address need not name the server.
    if (known.isTrustedAt(server, shown.get())) return {};
    if (known.meetsServers()) {
        // Must be worked out before the next statement moves `known` and `shown` away. A server
        // counts as moved only if nothing was met at this address and its certificate was met at
        // another; nobody is asked yet, and keepServer settles it.
        const bool hasMoved = !known.hasMet(server) && known.hasMetElsewhere(shown.get());
        const auto& newcomer =
            connection_->newcomer.emplace(std::move(known), server, std::move(shown), hasMoved);
        if (hasMoved) return {};
        const ServerMeeting meeting = newcomer.meeting();
        const Rc rc = introduce(meeting);
        return rc.ok() ? rc : setError(rc, "Nobody vouches for the certificate " + meeting.fingerprint);
    }
    // Here the handshake has already verified the chain. That says who signed the certificate, not
    // that it belongs to the server that was dialled.
    if (testFlag(TEST_SSLNOIDENTITYCHECK) || verifyPartnerIdentity(shown.get(), serverAddress)) return {};
    return setError(rc::certificateNamesOther,
                    formatNarrow("The certificate does not name %s.", serverAddress));
}

bool SSLsock::serverIsNew() const {
    return connection_->newcomer.has_value();
}

// Both ends derive the same 32 bytes from the secrets of their handshake, so somebody who relays
// between two TLS connections ends up with two different keys. Label, length and the absence of a
// context must be the same at both ends; TLS 1.2 derives other bytes for an empty context than for
// none.
Rc SSLsock::agreeOnLineKey() {
    constexpr std::string_view purpose = "EXPORTER-Channel-Binding";
    std::array<std::uint8_t, 32> key;
    if (SSL_export_keying_material(connection_->ssl.get(), key.data(), key.size(), purpose.data(),
                                   purpose.size(), nullptr, 0, 0) != 1)
        return setError(rc::tlsFailed, libraryText());
    lineKey_ = Secret(key);
    wipe(key.data(), key.size());
    return {};
}

// Without a newcomer there is nothing to do. Without proof, a moved server is now introduced to
// people, which connect had put off; any other newcomer was introduced there already. With proof
// the server is stored, and if that fails it stays a newcomer, so a later call can try again.
Rc SSLsock::keepServer(ServerProof proof) {
    if (!connection_->newcomer) return {};
    auto& [known, server, certificate, hasMoved] = *connection_->newcomer;
    // Whoever holds any certificate that was met could say that he is a server that has moved.
    if (proof == ServerProof::none) return hasMoved ? introduce(connection_->newcomer->meeting()) : Rc();
    const Rc rc = known.meet(server, certificate.get());
    if (rc.ok()) connection_->newcomer.reset();
    return rc;
}

Rc SSLsock::accept(const TlsServer& server) {
    ERR_clear_error();
    if (!connection_->prepare(server.context_->context.get()))
        return setError(rc::tlsUnavailable, libraryText());
    if (connection_->shakeHands(SSL_accept)) return agreeOnLineKey();
    return setError(rc::tlsFailed, libraryText());
}

// Cuts long data into pieces of at most mostPlain: 300000 bytes go as 131072, 131072 and 37856.
// Each piece is encrypted under the lock and sent without it. A failure is traced but does not
// change getError.
Rc SSLsock::send(ByteView bytes) {
    Carrier& carrier = connection_->carrier;
    while (!bytes.empty()) {
        const ByteView next = bytes.first(std::min(bytes.size(), Carrier::mostPlain));
        std::size_t count = 0;
        bool written;
        {
            const std::lock_guard lock(carrier.library);
            written = SSL_write_ex(connection_->ssl.get(), next.data(), next.size(), &count) == 1;
        }
        if (!written || !carrier.flush()) {
            traceFailure();
            return rc::connectionClosed;
        }
        bytes = bytes.subspan(count);
    }
    return {};
}

int SSLsock::receive(std::span<std::uint8_t> room) {
    SSL* const ssl = connection_->ssl.get();
    Carrier& carrier = connection_->carrier;
    // The lock ends with the body of the loop, before fill waits in the condition, so the other
    // thread can send meanwhile.
    do {
        const std::lock_guard lock(carrier.library);
        std::size_t count = 0;
        if (SSL_read_ex(ssl, room.data(), room.size(), &count) == 1) return static_cast<int>(count);
        // Only the other end's closing message gives 0. A stream that just stops ends in -1, so a
        // cut connection can be told from a finished one.
        if (SSL_get_shutdown(ssl) & SSL_RECEIVED_SHUTDOWN) return 0;
        if (!connection_->wantsMore()) break;
    } while (carrier.fill());
    traceFailure();
    return -1;
}

// Sends the closing message without waiting for the other end's. Does nothing on a connection that
// never got as far as prepare.
void SSLsock::close() {
    if (connection_->ssl && SSL_shutdown(connection_->ssl.get()) >= 0) (void)connection_->carrier.flush();
    ERR_clear_error();
}

// Empty until a cipher is agreed. The lookup goes by algorithm, so suites of TLS 1.2 and 1.3 read
// alike; one that is not in the table appears under the library's own name.
std::string SSLsock::getConnectionInfo() const {
    const SSL* ssl = connection_->ssl.get();
    const SSL_CIPHER* cipher = ssl ? SSL_get_current_cipher(ssl) : nullptr;
    if (!cipher) return {};
    constexpr std::pair<int, std::string_view> names[] = {{NID_aes_256_gcm, "AES-256-GCM"},
                                                          {NID_aes_128_gcm, "AES-128-GCM"},
                                                          {NID_aes_256_cbc, "AES-256"},
                                                          {NID_aes_128_cbc, "AES-128"}};
    const std::string_view name =
        valueIn(names, SSL_CIPHER_get_cipher_nid(cipher), SSL_CIPHER_get_name(cipher));
    return formatNarrow("%s%s %s", SSL_get_version(ssl), connection_->fips ? " (FIPS)" : "", name);
}

}  // namespace zar
