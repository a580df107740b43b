#include "session/session.h"

#include <atomic>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/os_version.h"
#include "base/text/format.h"
#include "base/threads/shutdown.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "options/files/option_lines.h"
#include "options/replication.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/transport/comm_info.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "wire/sign_on_verbs.h"
#include "wire/verb_dates.h"

namespace zar {

enum class SessionObject::Operation : std::uint8_t { init, open, opened, speak, close, terminate };

namespace {

constexpr const char* stateNames[] = {"sUninit", "sInit", "sOpened", "sSignedOn", "sTRANSERR"};

constexpr SessState refused = sTRANSERR;
constexpr SessState transitions[][5] = {
    // sUninit, sInit,    sOpened,   sSignedOn, sTRANSERR
    {sInit, refused, refused, refused, sInit},        // init
    {refused, sOpened, refused, refused, refused},    // open
    {refused, refused, sSignedOn, refused, refused},  // opened
    {refused, sInit, sOpened, sSignedOn, refused},    // speak
    {sUninit, sInit, sInit, sInit, refused},          // close
    {sUninit, sUninit, refused, refused, refused},    // terminate
};

std::string_view name(SessState state) {
    return stateNames[static_cast<std::size_t>(state)];
}

ClientFunctions functionsOf(const clientOptions& options) {
    using enum ClientFunction;
    ClientFunctions functions{dynamicNodeTypes,
                              enhancedRestoreOrder,
                              version2,
                              confirmOnRestore,
                              compressionFix,
                              extendedData,
                              enhancedSignOn,
                              longRestoreOrder,
                              version3_5,
                              mainframeNames,
                              deltaCompression,
                              lanFree,
                              nas,
                              version5_1,
                              longLowLevel,
                              version5_2,
                              version5_2_2,
                              eventBasedPolicy,
                              version5_3,
                              aes,
                              enhancedObjectSets,
                              version5_4,
                              version5_5,
                              longNames,
                              version6_1,
                              version6_2,
                              deduplication,
                              autoUpdate,
                              partialObjects,
                              version6_3,
                              version6_4,
                              version7_1,
                              version7_1_1,
                              version7_1_3};
    functions.set(utf8Names, !testFlag(TEST_DISABLEUNICODEFLAG));
    functions.set(archiveRetention, options.enableArchiveRetentionProtection);
    functions.set(spaceManagementRetention, options.enableSpmRetentionProtection);
    return functions;
}

bool isExpress(ProgramType type) {
    return type == ProgramType::acceptor || type == ProgramType::webClient || type == ProgramType::javaGui;
}

bool isTcp(CommMethod method) {
    return method == CommMethod::tcpip || method == CommMethod::v6Tcpip;
}

// For a server that greets others and has nothing to say here.
std::chrono::minutes patienceOf(const clientOptions& options) {
    constexpr std::int32_t withoutEnd = 9999;
    constexpr std::chrono::hours usual(1);
    const std::int32_t minutes = options.commRestartDuration;
    return minutes == withoutEnd ? std::chrono::minutes::max()
           : minutes == 0        ? usual
                                 : std::chrono::minutes(minutes);
}

// The server to turn to: the one that the session has chosen, else the first in use.
const ReplServer* failoverServer(const clientOptions& options, std::u16string_view chosen) {
    const ReplServer* inUse = nullptr;
    for (const ReplServer& server : options.replServers) {
        if (!chosen.empty() && server.name == chosen) return &server;
        if (!inUse && server.used) inUse = &server;
    }
    return inUse;
}

}  // namespace

std::shared_ptr<SessionObject> new_SessionObject(std::shared_ptr<OptionSet> options, Counted counted) {
    if (!options) options = optCurrentSet();
    if (!options) options = std::make_shared<OptionSet>();
    SessionTable* table = current<SessionTable>();
    if (table && table->live_ >= SessionTable::most) return nullptr;
    auto session = std::make_shared<SessionObject>(std::move(options), counted);
    installRoutines(*session);
    return session;
}

SessionObject::SessionObject(std::shared_ptr<OptionSet> options, Counted counted)
    : optionSet(std::move(options)),
      ownConnection_(std::make_unique<CommObject>()),
      connection_(*ownConnection_),
      counted_(counted == Counted::yes),
      table_(current<SessionTable>()) {
    const Options current = optionSet->read();
    attr.mode = current->enableLanFree ? SessionMode::lanFree : SessionMode::direct;
    attr.platform = attr.firstPlatform = psGetOsName();
    attr.expressClient = isExpress(current->appType);
    attr.clientFunctions = functionsOf(*current);
    attr.names.setAsNode(current->asNodeName);
    if (!table_) return;
    ++table_->live_;
    if (counted_) ++table_->serverSessions_;
}

SessionObject::~SessionObject() {
    (void)close();
    if (!table_) return;
    --table_->live_;
    if (counted_) --table_->serverSessions_;
}

// --- States ---

Rc SessionObject::enter(Operation operation, const char* function) {
    const SessState now = state_;
    const SessState next = transitions[static_cast<std::size_t>(operation)][static_cast<std::size_t>(now)];
    if (next != refused) {
        moveTo(next, function);
        return {};
    }
    if (now != sTRANSERR) {
        (void)errorLogWrite(
            formatNarrow("%s: Session state transition error, sessState: %s.\n", function, name(now)));
        (void)errorLogWrite(formatNarrow("%s: Transitioning: %s state ===> %s state\n", function, name(now),
                                         name(sTRANSERR)));
        state_ = sTRANSERR;
        (void)connection_.close();
    }
    return rc::outOfSequence;
}

void SessionObject::moveTo(SessState next, const char* function) {
    if (state_ == next) return;
    ZAR_TRACE(TR_SESSION, "%s: Transitioning: %s state ===> %s state\n", function, name(state_), name(next));
    state_ = next;
}

// Notes that the session waits for the other end.
class SessionObject::Waiting {
public:
    explicit Waiting(SessionObject& session) : session_(session) {
        using namespace std::chrono;
        if (!session.attr.noWaitTiming)
            session.waitingSince_.store(
                duration_cast<seconds>(system_clock::now().time_since_epoch()).count(),
                std::memory_order_relaxed);
    }
    ~Waiting() { session_.waitingSince_.store(0, std::memory_order_relaxed); }

private:
    SessionObject& session_;
};

Rc SessionObject::fail(Rc rc) {
    commError_ = true;
    (void)close();
    return rc;
}

void SessionObject::breakOff() {
    (void)fail(rc::outOfSequence);
}

// --- Opening and closing ---

void SessionObject::fillStartUp(const SessionStartUp& startUp) {
    switch (startUp.method) {
        case CommMethod::tcpip:
        case CommMethod::v6Tcpip:
            attr.serverAddress = startUp.serverAddress;
            break;
        case CommMethod::namedPipes: {
            // "\\server\pipe\name"
            const std::size_t end = startUp.namedPipe.find(u'\\', 2);
            if (startUp.namedPipe.starts_with(u"\\\\") && end != std::u16string_view::npos)
                attr.serverAddress = startUp.namedPipe.substr(2, end - 2);
            break;
        }
        default:
            break;
    }
    attr.namedPipe = startUp.namedPipe;
    attr.serverPort = startUp.port;
    attr.names.setNode(startUp.nodeName);
    if (attr.commMethod != CommMethod::tsMem) attr.commMethod = startUp.method;
    attr.largeVerbs = startUp.largeVerbs;
    attr.language = startUp.language;
}

bool SessionObject::isCopyManager(const clientOptions& options) const {
    return counted_ && attr.mode == SessionMode::direct && optIsMirrixCopyManagerMode(options);
}

Rc SessionObject::init() {
    const SessState before = state_;
    if (Rc rc = enter(Operation::init, "sessInit"); rc.failed()) return rc;
    const Options current = options();

    const bool trusted = testFlag(TEST_EXPRESSCHECKOVERRIDE) || attr.expressLifted;
    const bool express = current->clientView == ClientView::express && attr.expressClient;
    attr.clientFunctions.set(ClientFunction::express, trusted || express);
    attr.clientFunctions.set(ClientFunction::trustedAdmin, trusted);

    if (attr.mode == SessionMode::lanFree || attr.mode == SessionMode::objectSet || isCopyManager(*current))
        attr.commMethod = CommMethod::tsMem;
    else if (attr.mode == SessionMode::remoteClient)
        attr.commMethod =
            current->commMethod == CommMethod::v6Tcpip ? CommMethod::v6Tcpip : CommMethod::tcpip;

    CommInfo info;
    if (Rc rc = setCommInfo(info, *current, attr.commMethod, attr.ssl); rc.failed()) {
        (void)errorLogWrite(formatNarrow("sessInit(): commLoad returned %d.\n", rc));
        commError_ = true;
        moveTo(before, "sessInit");
        return rc;
    }
    commError_ = false;
    attr.schedulerPing.clear();
    attr.start = SessionStart::byClient;
    attr.hardwareScanDays = 9999;
    ZAR_TRACE(TR_SESSION, "sessInit: Session initialized.\n");
    return {};
}

Rc SessionObject::commInfo(const clientOptions& options, CommInfo& info) {
    std::string address = toUtf8(attr.serverAddress);
    CommTarget target{address, attr.serverPort, {}};
    switch (attr.mode) {
        case SessionMode::lanFree:
            target.listenerName = u"VS_LANFreeMode";
            break;
        case SessionMode::objectSet:
            target.listenerName = u"VS_ObjectSetMode";
            break;
        case SessionMode::remoteClient:
            address = toUtf8(attr.remoteHost);
            target = {address, static_cast<std::int32_t>(attr.remotePort), {}};
            break;
        case SessionMode::direct:
            if (isCopyManager(options)) target.listenerName = u"VS_LQMode";
            attr.ssl = options.ssl && isTcp(attr.commMethod);
            break;
        case SessionMode::failover: {
            attr.ssl = options.ssl && isTcp(attr.commMethod);
            const ReplServer* server = failoverServer(options, attr.failoverServerName);
            if (!attr.failoverAllowed || !server) break;
            attr.failoverServerName = server->name;
            attr.onFailoverServer = true;
            address = toUtf8(server->address);
            target = {address, optReplicaPort(*server, attr.ssl), {}};
        }
    }
    info.largeVerbs = attr.largeVerbs;
    info.extraBuffers = attr.extraBuffers;
    if (testFlag(TEST_FORCEBUFFPOOL) && info.extraBuffers == 0)
        info.extraBuffers = static_cast<std::uint8_t>(testFlagNumber(TEST_FORCEBUFFPOOL));
    return setCommInfo(info, options, attr.commMethod, attr.ssl, target);
}

// The server opens the connection and says so.
Rc SessionObject::connectByServer(ConnectionProvider& provider) {
    ZAR_TRACE(TR_SESSION, "sessOpen(): requesting a server-initiated connection\n");
    std::unique_ptr<Transport> connection;
    if (Rc rc = provider.getConnection(attr.commMethod, connection); rc.failed()) {
        ZAR_TRACE(TR_SESSION, "sessOpen(): getConnection() failed with rc(%d)\n", rc);
        return rc;
    }
    connection_.adopt(attr.commMethod, std::move(connection));
    Received<verb::NewClientSession> greeting;
    if (Rc rc = receive(connection_, greeting); rc.failed()) {
        ZAR_TRACE(TR_SESSION, "sessOpen(): cuGetNewClientSession() failed with rc(%d)\n", rc);
        return rc;
    }
    attr.start = SessionStart::byServer;
    attr.serverAddress = connection_.partnerAddress();
    return {};
}

Rc SessionObject::connect() {
    if (!attr.schedulerPing.empty() && connection_.isOpen()) return {};  // it came with the ping
    ConnectionProvider* provider = current<ConnectionProvider>();
    if (provider && provider->serverInitiated()) return connectByServer(*provider);
    CommInfo info;
    if (Rc rc = commInfo(*options(), info); rc.failed()) return rc;
    ZAR_TRACE(TR_SESSION, "sessOpen(): calling the communication specific open routine\n");
    if (Rc rc = connection_.open(info); rc.failed()) return rc;
    // A server may work on an answer for hours; one that hangs greets nobody.
    constexpr std::chrono::seconds silence(30);
    if (attr.mode == SessionMode::direct || attr.mode == SessionMode::failover)
        connection_.whenSilent(
            silence,
            [info, silence](const std::stop_token& aborted) { return serverGreets(info, silence, aborted); },
            patienceOf(*options()));
    if (attr.ssl) attr.serverSslInfo = connection_.sslInformation();
    return {};
}

Rc SessionObject::open() {
    if (Rc rc = enter(Operation::open, "sessOpen"); rc.failed()) return rc;
    if (Rc rc = connect(); rc.failed()) {
        (void)nlMsgTextLog(9020, rc);  // whoever asked for the session tells people
        return fail(rc);
    }
    ahead_.clear();
    begunAhead_ = false;
    (void)enter(Operation::opened, "sessOpen");
    commError_ = false;
    ZAR_TRACE(TR_SESSION, "sessOpen: Server accepted signon, communications established.\n");
    return {};
}

Rc SessionObject::close() {
    const bool wasOpen = state_ == sOpened || state_ == sSignedOn;
    if (isSignedOn() && !commError_) sendCachedEvents();
    if (Rc rc = enter(Operation::close, "sessClose"); rc.failed()) return rc;
    if (!wasOpen) return connection_.close();
    BufferLease signOff;
    if (!commError_ && counted_) {
        ZAR_TRACE(TR_SESSION, "sessClose: Issuing a 'SignOff' to the server.\n");
        signOff = connection_.getBuffer();
        if (signOff) (void)writeVerb(verb::SignOff(), signOff.room());
    }
    if (Rc rc = connection_.close(std::move(signOff)); rc.failed() && !commError_) {
        (void)errorLogWrite(formatNarrow("sessClose: Communications close error: %d\n", rc));
        commError_ = true;
        return rc;
    }
    ZAR_TRACE(TR_SESSION, "sessClose: Session closed.\n");
    return {};
}

Rc SessionObject::terminate() {
    if (Rc rc = enter(Operation::terminate, "sessTerminate"); rc.failed()) return rc;
    attr.reopenCount = 0;
    return {};
}

// --- Verbs ---

TextRules SessionObject::textRules() const {
    TextRules rules;
    rules.serverCharSet = attr.serverCharSet;
    rules.administrator = attr.idType == idType::administrator;
    rules.proxy = attr.names.proxy;
    return rules;
}

BufferLease SessionObject::getBuffer() {
    BufferLease buffer = connection_.getBuffer();
    if (!buffer && connection_.isOpen()) (void)fail(rc::commEnded);
    return buffer;
}

void SessionObject::traceProxy() const {
    ZAR_TRACE(TR_PROXY_DETAIL,
              "\nProxy status       :  %d \nAuthorizing Node Name:  %s \nCurrent Node         :  %s \n"
              "FromNode             :  %s \nAsNode               :  %s \n",
              attr.names.proxy, attr.names.authorizingNode(), attr.names.node(), attr.names.fromNode(),
              attr.names.asNode());
}

Rc SessionObject::sendVerb(BufferLease verb) {
    if (Rc rc = enter(Operation::speak, "sessSendVerb"); rc.failed()) return rc;
    const Waiting waiting(*this);
    traceProxy();
    constexpr ServerFunction checks = ServerFunction::version5_1;
    const bool checked = attr.crcProtocol != CrcProtocol::none && attr.serverFunctions.has(checks) &&
                         (attr.mode != SessionMode::lanFree || attr.agentFunctions.has(checks));
    connection_.crc = checked ? attr.crcProtocol : CrcProtocol::none;
    if (asksAhead_ || begunAhead_ || !ahead_.empty()) {
        const std::optional<VerbView> view = VerbView::of(verb.room());
        bool isOnItsWay = false;
        if (const Rc rc = view ? findAhead(*view, isOnItsWay) : rc::invalidParameter;
            rc.failed() || isOnItsWay)
            return rc;
    }
    if (attr.serverFunctions.has(datesInUtc)) turnDates(verb.room(), utcFromLocal);
    const Rc rc = connection_.sendVerb(std::move(verb));
    if (rc.ok() || rc == rc::invalidParameter) return rc;  // what is no verb was not sent
    if (rc != rc::commEnded)
        (void)errorLogWrite(formatNarrow("sessSendVerb: Error sending Verb, rc: %d\n", rc));
    return fail(rc);
}

Rc SessionObject::flushVerbs() {
    if (Rc rc = enter(Operation::speak, "sessFlushVerb"); rc.failed()) return rc;
    const Waiting waiting(*this);
    const Rc rc = connection_.flushVerbs();
    if (rc.ok()) return {};
    ZAR_TRACE(TR_SESSION, "sessFlushVerb: Error from buffer flush, rc: %d\n", rc);
    return fail(rc);
}

// Work that was asked to end hears the other side out, so that it ends in order; but not without end.
static bool hasHeardEnough() {
    constexpr int most = 10'000;  // verbs
    static std::atomic<int> heard{0};
    if (shutdownIsWished()) return ++heard > most;
    if (heard != 0) heard = 0;
    return false;
}

// Whoever has received a verb owns the buffer that it lies in.
static std::span<std::uint8_t> bytesOf(const ReceivedVerb& verb) {
    const ByteView bytes = verb.view().bytes();
    return {const_cast<std::uint8_t*>(bytes.data()), bytes.size()};
}

Rc SessionObject::receiveVerb(ReceivedVerb& verb) {
    if (Rc rc = enter(Operation::speak, "sessRecvVerb"); rc.failed()) return rc;
    const Waiting waiting(*this);
    traceProxy();
    if (!ahead_.empty())
        if (const Rc rc = readUnwanted(); rc.failed()) return rc;
    connection_.largeVerbs = attr.largeVerbs;
    connection_.crc = attr.crcProtocol;
    const Rc rc = connection_.receiveVerb(verb);
    attr.crcProtocol = connection_.crc;  // the server may have ended it
    if (rc.ok() && hasHeardEnough()) return fail(rc::commEnded);
    if (rc.ok()) {
        // Who answers an identification may be another one than before.
        const bool greets = verb.is<verb::IdentifyResp>() || verb.is<verb::SAIdentifyResp>();
        if (attr.serverFunctions.has(datesInUtc) && !greets) turnDates(bytesOf(verb), localFromUtc);
        if (!ahead_.empty()) noteAnswer(verb.view());
        return {};
    }
    ZAR_TRACE(TR_SESSION, "sessRecvVerb: Error %d from call to 'readRtn'.\n", rc);
    return fail(rc);
}

// --- Events ---

void SessionObject::cacheEvent(std::uint16_t message, ByteView verb) {
    constexpr std::size_t most = 10'000;  // of a run in which everything fails
    const std::lock_guard lock(eventsMutex_);
    if (events_.size() < most) events_.push_back({message, {verb.begin(), verb.end()}});
}

void SessionObject::abort() {
    connection_.abort();
}

SessionLock::SessionLock(const SessionObject& session) : lock_(session.mutex()) {}
SessionLock::SessionLock(const SessionObject& session, std::try_to_lock_t)
    : lock_(session.mutex(), std::try_to_lock) {}

}  // namespace zar
