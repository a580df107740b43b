// Between a client and its server: what a transaction stores goes to a storage agent, which reaches
// the server's disks without the network, when its management class says so; everything else goes to
// the server. The client speaks with the proxy as with a server. Where the agent can't be reached the
// server takes its part.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <mutex>
#include <optional>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/threads/thread_manager.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/sign_on/authentication.h"
#include "session/sign_on/authentication_exchange.h"
#include "session/sign_on/connecting.h"
#include "session/sign_on/password_cipher.h"
#include "session/sign_on/proxy_nodes.h"
#include "session/sign_on/salted_key.h"
#include "session/sign_on/sign_on.h"
#include "session/transport/comm_info.h"
#include "session/transport/tcp_connect.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "vserver/answers.h"
#include "vserver/lan_free_codec.h"
#include "vserver/sign_on_codec.h"
#include "vserver/virtual_server.h"
#include "wire/all_verbs.h"

namespace zar {
namespace {

constexpr std::chrono::minutes betweenTries(1);  // to reach an agent that was away
constexpr std::u16string_view agentPipe = u"\\\\.\\pipe\\lanfree";

constexpr std::uint32_t inserts[] = {verb::BackIns::code,     verb::BackInsEnhanced::code,
                                     verb::BackInsNorm::code, verb::BackInsNormEnhanced::code,
                                     verb::ArchIns::code,     verb::ArchInsNorm::code,
                                     verb::MigrIns::code,     verb::MigrInsNorm::code};
constexpr std::uint32_t data[] = {verb::Data::code, verb::ExtData::code, verb::PartialObjData::code,
                                  verb::PartialObjDataEnh::code, verb::StreamMarker::code};
// In part, or of space managers.
constexpr std::uint32_t objRtrvPartial = 0x49, migrRtrv = 0x37, migrRtrvPartial = 0x40;
constexpr std::uint32_t retrieves[] = {verb::ObjRtrv::code, verb::ObjRtrvEnhanced::code, objRtrvPartial,
                                       migrRtrv, migrRtrvPartial};
// Of the server alone, whatever transaction is open.
constexpr std::uint32_t ofServer[] = {verb::TimeQry::code, verb::EventLog::code, verb::ProxyNodeEnd::code};

// After these the client speaks next, or leaves.
constexpr std::uint32_t verdicts[] = {verb::SignOnResp::code, verb::AuthResult::code,
                                      verb::AuthResultEx::code};

template <std::size_t size>
bool isOneOf(const ReceivedVerb& verb, const std::uint32_t (&codes)[size]) {
    return std::ranges::find(codes, verb.code()) != std::end(codes);
}

bool startsTransaction(const ReceivedVerb& verb) {
    return verb.is<verb::BeginTxn>() || verb.is<verb::BeginTxnEnhanced>();
}
bool endsTransaction(const ReceivedVerb& verb) {
    return verb.is<verb::EndTxn>() || verb.is<verb::EndTxnEnhanced>();
}
// Others follow at once.
bool goesOn(const ReceivedVerb& verb) {
    return isOneOf(verb, data) || isOneOf(verb, inserts) || startsTransaction(verb);
}

Rc sendCopy(CommObject& to, const ReceivedVerb& verb) {
    BufferLease buffer = to.getBuffer();
    const ByteView bytes = verb.view().bytes();
    if (!buffer || buffer.room().size() < bytes.size()) return rc::commEnded;
    std::memcpy(buffer.room().data(), bytes.data(), bytes.size());
    return to.sendVerb(std::move(buffer));
}

// Empty for an object that has none.
ByteView objectKeyIn(const ReceivedVerb& verb) {
    verb::BackInsNormEnhanced backup;
    if (verb.read(backup).ok()) return backup.clientEncrKey.bytes;
    verb::ArchInsNorm archive;
    if (verb.read(archive).ok()) return archive.clientEncrKey.bytes;
    verb::BeginObjDataEnhanced object;
    if (verb.read(object).ok()) return object.clientEncrKey.bytes;
    return {};
}

class QzcVsLanFreeProtocol {
public:
    QzcVsLanFreeProtocol(QzcAnchorVS& shared, QzcVirtualServerSession& client)
        : shared_(shared), client_(client) {}
    ~QzcVsLanFreeProtocol() { end(); }

    // Until the client signs off, or somebody is gone.
    Rc ExecuteProtocol() {
        ReceivedVerb verb;
        if (const Rc rc = client_.receiveVerb(verb); rc.failed()) return rc;
        if (!verb.is<verb::Identify>()) return refuseVerb(client_, verb, verb::Identify::code);
        if (const Rc rc = DoIdentify(verb); rc.failed()) return rc;
        while (true) {
            if (const Rc rc = client_.receiveVerb(verb); rc.failed()) return rc;
            const bool isOver = verb.is<verb::SignOff>() || verb.is<verb::SignOffEnhanced>();
            if (const Rc rc = handle(verb); rc.failed() || isOver) return rc;
        }
    }

private:
    enum class Destination : std::uint8_t { server, agent };
    struct Traffic {
        std::atomic<std::uint64_t> sent{0}, received{0}, dataSent{0}, dataReceived{0};
    };

    void end() {
        ending_ = true;
        client_.line().abort();  // somebody may still have something for it
        closeAgent();
        serverLine().abort();
        fromServer_.join();
        (void)server_.close();
        serverAgain_.reset();
        const auto trace = [](const char* who, const Traffic& with) {
            ZAR_TRACE(TR_SESSION,
                      "LAN-free, %s: %llu bytes sent, %llu received; data: %llu sent, %llu received\n", who,
                      with.sent.load(), with.received.load(), with.dataSent.load(), with.dataReceived.load());
        };
        trace("server", toServer_);
        trace("storage agent", toAgent_);
    }

    // --- The beginning ---

    Rc DoIdentify(ReceivedVerb& identify) {
        if (const Rc rc = vscuSendGetClientInfo(client_); rc.failed()) return rc;
        if (const Rc rc = client_.flushVerbs(); rc.failed()) return rc;
        ReceivedVerb info;
        if (const Rc rc = client_.receiveVerb(info); rc.failed()) return rc;
        if (const Rc rc = takeClientInfo(info); rc.failed()) return rc;

        std::u16string address;
        std::uint16_t port = 0;
        bool ssl = false;
        CommObject agent;
        Received<verb::IdentifyResp> agentIdentity;
        bool hasAgent = askAgent(agent, agentIdentity, address, port, ssl).ok();
        if (!hasAgent) {
            nlPrintf(26451, placeOfAgent());
            nextTry_ = Clock::now() + betweenTries;
        }
        // The agent's server may be another one than the client's.
        const bool byNetwork = options_.commMethod == static_cast<std::uint32_t>(CommMethod::tcpip) ||
                               options_.commMethod == static_cast<std::uint32_t>(CommMethod::v6Tcpip);
        if (!hasAgent || (byNetwork && !options_.tcpServerAddress.empty())) {
            address = options_.tcpServerAddress;
            port = static_cast<std::uint16_t>(options_.tcpPort);
            ssl = optGetCurrentOptions()->ssl;
        }
        serverAddress_ = address;
        serverPort_ = port;
        serverSsl_ = ssl;
        CommInfo server;
        const std::string host = toUtf8(address);
        const bool v6 = options_.commMethod == static_cast<std::uint32_t>(CommMethod::v6Tcpip);
        Rc rc = setCommInfo(server, *optGetCurrentOptions(), v6 ? CommMethod::v6Tcpip : CommMethod::tcpip,
                            ssl, {host, port, {}});
        server.largeVerbs = true;
        if (rc.ok()) rc = server_.open(server);
        if (rc.failed()) return rc;
        server_.largeVerbs = client_.line().largeVerbs = true;  // the ends know better

        ReceivedVerb answer;
        verb::IdentifyResp identity;
        if (rc = forward(Destination::server, identify); rc.failed()) return rc;
        if (rc = server_.receiveVerb(answer); rc.failed()) return rc;
        if (answer.read(identity).failed()) return refuseVerb(server_, answer, verb::IdentifyResp::code);
        serverFunctions_ = identity.funcMap;
        salt_ = serverSalt_ = identity.salt;
        if (hasAgent && !isOfServer(*agentIdentity)) {
            nlPrintf(26451, placeOfAgent());
            nextTry_ = Clock::now() + betweenTries;
            hasAgent = false;
        }
        agentIsKnown_ = hasAgent;
        server_.text.serverCharSet = client_.line().text.serverCharSet = identity.charSet;
        // Without an agent it takes that one's part.
        rc = vscuSendSAIdentifyResponse(client_, hasAgent ? *agentIdentity : identity,
                                        server_.sslInformation(),
                                        hasAgent ? agent.sslInformation() : std::u16string());
        if (rc.ok()) rc = toClient(answer);
        if (rc.failed()) return rc;
        server_.goBothWays();
        client_.line().goBothWays();
        return BeginNamedThread(fromServer_, u"VS LanFreeProtocol ListenOnServerInbound",
                                [this] { return listen(server_, Destination::server); });
    }

    // Where it is looked for, for people.
    std::string placeOfAgent() const {
        switch (static_cast<CommMethod>(options_.lanFreeCommMethod)) {
            case CommMethod::namedPipes:
                return "the pipe " + toUtf8(agentPipe);
            case CommMethod::sharedMem:
                return formatNarrow("port %u of this computer's shared memory", options_.lanFreeShmPort);
            default:
                return formatNarrow("%s, port %u", options_.lanFreeTcpServerAddress, options_.lanFreeTcpPort);
        }
    }

    // Of a client that speaks with the server itself.
    clientOptions serverOptions() const {
        clientOptions options = agentOptions();
        options.commMethod = options_.commMethod == static_cast<std::uint32_t>(CommMethod::v6Tcpip)
                                 ? CommMethod::v6Tcpip
                                 : CommMethod::tcpip;
        options.tcpServerAddress = serverAddress_;
        options.tcpPort = serverPort_;
        options.ssl = serverSsl_;
        return options;
    }

    // Those of a client that speaks with the agent as with any server.
    clientOptions agentOptions() const {
        clientOptions options = *optGetCurrentOptions();
        options.enableLanFree = false;
        options.commMethod = static_cast<CommMethod>(options_.lanFreeCommMethod);
        options.namedPipeName = agentPipe;
        options.tcpServerAddress = options_.lanFreeTcpServerAddress;
        const bool byMemory = options.commMethod == CommMethod::sharedMem;
        options.tcpPort =
            static_cast<std::uint16_t>(byMemory ? options_.lanFreeShmPort : options_.lanFreeTcpPort);
        options.setBy[static_cast<std::size_t>(OptionId::shmPort)] = 0;
        options.ssl = options_.lanFreeSsl != 0;
        options.passwordAccess = PasswordAccess::prompt;
        options.password = password_;
        options.nodeName = node_;
        options.commRestartDuration = 0;
        options.useLargeBuffers = true;
        return options;
    }

    // A server and its agents work with one folder, and have the salt that lies there.
    bool isOfServer(const verb::IdentifyResp& agent) const {
        return !agent.funcMap.has(verb::saltedKeys) || !serverFunctions_.has(verb::saltedKeys) ||
               agent.salt == serverSalt_;
    }

    // Who it is, which the client hears, and where its server is.
    Rc askAgent(CommObject& agent, Received<verb::IdentifyResp>& identity, std::u16string& address,
                std::uint16_t& port, bool& ssl) {
        const clientOptions options = agentOptions();
        CommInfo info;
        Rc rc = setCommInfo(info, options, options.commMethod, options.ssl);
        if (rc == rc::unknownCommMethod)
            ZAR_TRACE(TR_SESSION, "Invalid lanfree comm method %d specified.\n", options_.lanFreeCommMethod);
        if (rc.ok()) rc = agent.open(info);
        if (rc.failed()) return rc;
        Received<verb::QueryConfigResp> configuration;
        if (rc = ask(agent, verb::Identify(), identity); rc.failed()) return rc;
        agent.text.serverCharSet = identity->charSet;
        if (rc = ask(agent, verb::QueryConfig(), configuration); rc.failed()) return rc;
        const TextRules rules = agent.textRules();
        address = configuration->hlAddress.text(rules);
        if (address.empty()) return rc::refused;  // a server, and no agent of one
        agentName_ = configuration->ssName.text(rules);
        for (const char16_t digit : configuration->llAddress.text(rules))
            port = static_cast<std::uint16_t>(port * 10 + (digit - u'0'));
        ssl = configuration->ssl != 0;
        if (send(agent, verb::SignOff()).ok()) (void)agent.flushVerbs();
        return rc;
    }

    Rc takeClientInfo(const ReceivedVerb& verb) {
        Secret password;
        const Rc rc = vscuGetGetClientInfoResp(client_, verb, password, options_);
        if (rc.ok() && !password.empty()) password_ = std::move(password);
        if (options_.lanFreeTcpServerAddress.empty()) options_.lanFreeTcpServerAddress = u"127.0.0.1";
        return rc;
    }

    // --- The client's verbs ---

    Rc handle(ReceivedVerb& verb) {
        if (isOneOf(verb, ofServer)) return forward(Destination::server, verb);
        switch (verb.code()) {
            case verb::GetClientInfoResp::code:
                return takeClientInfo(verb);
            case verb::GetStats::code:
                return tellStats();
            case verb::SignOn::code:
                if (verb::SignOn signOn; verb.read(signOn).ok()) {
                    const TextRules rules = client_.textRules();
                    node_ = signOn.id.text(rules);
                    owner_ = signOn.owner.text(rules);
                    as_ = {signOn.sessType,
                           signOn.idType,
                           signOn.matchMethod,
                           static_cast<char16_t>(signOn.anyMatchChar),
                           static_cast<char16_t>(signOn.exactMatchChar),
                           signOn.platform.text(rules),
                           signOn.language.text(rules),
                           signOn.funcMap};
                    if (!signOn.funcMap.has(verb::usesSaltedKeys)) salt_.reset();
                }
                return forward(Destination::server, verb);
            case verb::SignOnEnhanced2::code:
                return DoSignOnEnhanced2(verb);
            case verb::SignOnAuth::code:
            case verb::SignOnAuthEx::code:
                if (clientKey_.empty()) takeSessionKey(verb);
                return forward(Destination::server, verb);
            case verb::ProxyNodeBegin::code:
                if (verb::ProxyNodeBegin begin; verb.read(begin).ok())
                    actsFor_ = begin.targetNode.text(client_.textRules());
                closeAgent();  // where the client is still itself
                return forward(Destination::server, verb);
            case verb::Ping::code:
                return DoPing(verb);
            case verb::SignOff::code:
            case verb::SignOffEnhanced::code:
                return signOff(server_.isOpen() || serverAgain_ ? &serverLine() : nullptr, serverFunctions_);
            case verb::CSQryPending::code:
                return DoCSQryPending(verb);
            case verb::NoQueryRestore::code:
            case verb::NoQueryRestoreEnh::code:
                return restore(verb);
            case verb::BeginTxn::code:
            case verb::BeginTxnEnhanced::code:
                // The client has believed the server's proof, else it would have left.
                if (const Rc rc =
                        server_.keepServer(clientKey_.empty() ? ServerProof::none : ServerProof::password);
                    rc.failed())
                    return rc;
                held_.clear();
                held_.push_back(std::move(verb));
                return {};
            default:
                break;
        }
        const bool isSetting = verb.is<verb::VsTxnMcSetting>();
        if (!held_.empty()) {
            verb::GroupHandler group;
            if (verb.read(group).ok() && group.action < GroupAction::assignTo) {
                held_.push_back(std::move(verb));
                return {};
            }
            const bool isMigrated = verb.code() == migrRtrv || verb.code() == migrRtrvPartial;
            const bool isRetrieve = isOneOf(verb, retrieves) &&
                                    (!isMigrated || serverFunctions_.has(ServerFunction::version5_2_2));
            const bool toAgent = isRetrieve || ((isOneOf(verb, inserts) || isSetting) && isLanFree(verb));
            if (const Rc rc = SendHeldBeginTxn(toAgent ? Destination::agent : Destination::server);
                rc.failed())
                return rc;
        }
        if (isSetting) return {};
        if (verb.is<verb::PSQry>()) return DoPSQry(verb);
        return forward(destination_, verb);
    }

    Rc tellStats() {
        verb::GetStatsResp stats;
        stats.VsAgntBytesSent = toAgent_.sent.exchange(0);
        stats.VsAgntBytesRecv = toAgent_.received.exchange(0);
        stats.VsAgntDataBytesSent = toAgent_.dataSent.exchange(0);
        stats.VsAgntDataBytesRecv = toAgent_.dataReceived.exchange(0);
        const std::lock_guard lock(toClient_);
        return sendNow(client_, stats);
    }

    // The client has no address in the network; this end of the proxy's connection has one.
    Rc DoSignOnEnhanced2(const ReceivedVerb& verb) {
        verb::SignOnEnhanced2 signOn;
        if (const Rc rc = verb.read(signOn); rc.failed()) return rc;
        const std::u16string address = server_.ownAddress();
        if (!address.empty()) signOn.tcpipAddr = address;
        as_.userId = signOn.userid.text(client_.textRules());
        as_.level = {signOn.applicationVersion, signOn.applicationRelease, signOn.applicationLevel,
                     signOn.applicationSubLevel};
        return sendNow(serverLine(), signOn);
    }

    // To whom the transaction is with. One that finds nobody there is sent once more, after another sign-on.
    Rc DoPing(ReceivedVerb& verb) {
        const Destination to = destination_;
        const Rc rc = forward(to, verb);
        if (!isCommFailure(rc)) return rc;
        if (const Rc again = CheckSession(to); again.failed()) return again;
        return sendNow(to == Destination::agent ? agent_->connection() : serverLine(), verb::Ping());
    }

    static Rc signOff(CommObject* line, const ServerFunctions& functions) {
        if (!line) return {};
        return functions.has(ServerFunction::version5_1) ? sendNow(*line, verb::SignOffEnhanced())
                                                         : sendNow(*line, verb::SignOff());
    }

    // The server is to say which classes this agent can serve.
    Rc DoPSQry(const ReceivedVerb& verb) {
        verb::PSQry question;
        if (const Rc rc = verb.read(question); rc.failed()) return rc;
        verb::PSQryEnhanced enhanced;
        enhanced.node = question.node;
        enhanced.ssName = std::u16string_view(agentName_);
        return sendNow(serverLine(), enhanced);
    }

    // A name that only this machine knows would lead the server nowhere.
    Rc DoCSQryPending(const ReceivedVerb& verb) {
        constexpr std::uint32_t byTcp = 1;
        verb::CSQryPending question;
        if (const Rc rc = verb.read(question); rc.failed()) return rc;
        std::u16string address;
        if (question.addressType == byTcp && !question.hlAddress.empty()) {
            const std::u16string host = question.hlAddress.text(client_.textRules());
            address = hostAddress(host, server_.method());
            if (address.empty()) {
                ZAR_TRACE(TR_SESSION, "DoCSQryPending: failed to resolve host %s\n", host);
                return {};
            }
            question.hlAddress = address;
        }
        return sendNow(serverLine(), question);
    }

    // The server begins it and says when that was; whoever asks with this date gets a share of the objects.
    Rc restore(ReceivedVerb& verb) {
        RestartInfo info;
        if (const Rc rc = vscuReadRestInfoFromVerb(verb, info); rc.failed()) return rc;
        if (!serverFunctions_.has(ServerFunction::version4_2) || info.restart == restorePhase::ended) {
            if (const Rc rc = CheckSession(Destination::server); rc.failed()) return rc;
            return forward(destination_ = Destination::server, verb);
        }
        const bool wanted = testFlag(TEST_FORCELANFREEDEST) || !info.timeStamp.isZero();
        const bool toAgent = wanted && openAgent().ok();
        const ServerFunctions& functions = toAgent ? agent_->attr.serverFunctions : serverFunctions_;
        if (const Rc rc = vscuInsertRestInfoIntoVerb(
                client_, verb, {{}, agentName_, functions.has(ServerFunction::version6_2)});
            rc.failed())
            return rc;
        if (toAgent) ++openAtAgent_;
        restoresFromAgent_ = toAgent;
        return forward(destination_ = toAgent ? Destination::agent : Destination::server, verb);
    }

    // --- Where transactions go ---

    bool isLanFree(const ReceivedVerb& verb) const {
        if (testFlag(TEST_FORCELANFREEDEST)) return true;
        PolicySetPtr policy = own_.cachePolicy();
        if (!policy) policy = shared_.cachePolicy();
        InsertBinding binding;
        if (!policy || vscuReadMCFromVerb(client_, verb, policy.get(), binding).failed() || !binding.known)
            return false;
        const MgmtClass* const bound = psqGetMCByNumber(policy.get(), binding.mgmtClass);
        if (verb.is<verb::MigrIns>() || verb.is<verb::MigrInsNorm>())
            return bound && bound->migFlag && serverFunctions_.has(ServerFunction::version5_2_2);
        const std::optional<CopyGroup>* const group = !bound            ? nullptr
                                                      : binding.archive ? &bound->archive
                                                                        : &bound->backup;
        return group && *group && (*group)->lanFree;
    }

    Rc SendHeldBeginTxn(Destination wanted) {
        if (wanted == Destination::agent && openAgent().failed()) wanted = Destination::server;
        if (wanted == Destination::agent) {
            if (!std::exchange(told_, true)) nlPrintf(13380);
            ++openAtAgent_;
            if (sendHeld(wanted).failed()) {
                --openAtAgent_;
                wanted = Destination::server;
            }
        }
        destination_ = wanted;
        const Rc rc = wanted == Destination::server ? sendHeld(wanted) : rc::success;
        held_.clear();
        return rc;
    }

    Rc sendHeld(Destination to) {
        for (const ReceivedVerb& verb : held_)
            if (const Rc rc = sendCopy(to == Destination::agent ? agent_->connection() : server_, verb);
                rc.failed())
                return rc;
        return {};
    }

    Rc openAgent() {
        if (agent_ && !agentIsGone_) return {};
        if (Clock::now() < nextTry_) return rc::refused;
        closeAgent();
        const Rc rc = signOnToAgent();
        if (rc.ok()) return rc;
        ZAR_TRACE(TR_SESSION, "CheckSession to Storage Agent failed with rc = %d. Set dest to Server.\n", rc);
        closeAgent();
        nextTry_ = Clock::now() + betweenTries;
        if (rc.number() < 0)
            nlPrintf(26451, placeOfAgent());
        else if (!std::exchange(warned_, true))
            nlPrintf(9202, node_, rc.number());
        return rc;
    }

    // Signs on to somebody as the client has to its server.
    Rc DoLogon(clientOptions options, std::uint8_t sessionType, std::shared_ptr<SessionObject>& session) {
        session = new_SessionObject(std::make_shared<OptionSet>(std::move(options)), Counted::no);
        if (!session) return rc::noMemory;
        fillStartUpFromOptions(*session);
        SessionAttributes& attr = session->attr;
        attr.password = password_;
        attr.noPasswordRetry = true;
        attr.names.setOwner(owner_);
        attr.sessionType = sessionType;
        attr.idType = as_.idType;
        attr.matchMethod = as_.matchMethod;
        attr.anyMatchChar = as_.anyMatchChar;
        attr.exactMatchChar = as_.exactMatchChar;
        attr.platform = as_.platform;
        attr.language = as_.language;
        attr.clientFunctions = as_.functions;
        attr.clientVersion = as_.level;
        if (!as_.userId.empty()) {
            attr.signOnWithUserId = true;
            attr.userId = as_.userId;
        }
        Rc rc = OpenSess(*session);
        if (rc.ok() && !actsFor_.empty()) {
            rc = cuProxyNodeBegin(*session, actsFor_);
            if (rc.ok()) rc = cuProxyNodeOpResp(*session);
        }
        if (rc.failed()) return rc;
        session->connection().largeVerbs = true;
        session->connection().goBothWays();
        return {};
    }

    Rc signOnToAgent() {
        constexpr std::uint8_t scheduled = 5, general = 4;
        const std::uint8_t type = as_.sessionType == scheduled ? general : as_.sessionType;
        if (!agentIsKnown_) {  // it has come later
            CommObject agent;
            Received<verb::IdentifyResp> identity;
            std::u16string address;
            std::uint16_t port = 0;
            bool ssl = false;
            if (const Rc rc = askAgent(agent, identity, address, port, ssl); rc.failed()) return rc;
            if (!isOfServer(*identity)) return rc::refused;
            agentIsKnown_ = true;
        }
        if (const Rc rc = DoLogon(agentOptions(), type, agent_); rc.failed()) return rc;
        agentIsGone_ = false;
        return BeginNamedThread(
            fromAgent_, u"VS LanFreeProtocol ListenOnStorageAgentInbound",
            [this, &line = agent_->connection()] { return listen(line, Destination::agent); });
    }

    // Whoever is wanted next may have gone while the other one was at work.
    Rc CheckSession(Destination who) {
        if (who == Destination::agent) return openAgent();
        if (!serverIsGone_) return {};
        serverLine().abort();
        fromServer_.join();
        std::shared_ptr<SessionObject> session;
        const Rc rc = DoLogon(serverOptions(), as_.sessionType, session);
        ZAR_TRACE(TR_SESSION, "DoLogon: ProxyDest = %d, rc = %d\n", Destination::server, rc);
        if (rc.failed()) return rc;
        serverAgain_ = std::move(session);
        serverIsGone_ = false;
        return BeginNamedThread(
            fromServer_, u"VS LanFreeProtocol ListenOnServerInbound",
            [this, &line = serverAgain_->connection()] { return listen(line, Destination::server); });
    }

    CommObject& serverLine() { return serverAgain_ ? serverAgain_->connection() : server_; }

    void closeAgent() {
        if (!agent_) return;
        CommObject& line = agent_->connection();
        if (!agentIsGone_.exchange(true) && openAtAgent_ == 0)
            (void)signOff(&line, agent_->attr.serverFunctions);
        agent_->abort();
        fromAgent_.join();
        agent_.reset();
        agentIsKnown_ = false;
        openAtAgent_ = endedByClient_ = 0;
    }

    Rc forward(Destination to, ReceivedVerb& verb) {
        const bool toAgent = to == Destination::agent;
        if (toAgent && !agent_) return rc::commEnded;
        if (SessionObject* const own = toAgent ? agent_.get() : serverAgain_.get())
            passObjectKey(*own, verb, true);
        CommObject& line = toAgent ? agent_->connection() : serverLine();
        Traffic& traffic = toAgent ? toAgent_ : toServer_;
        traffic.sent += verb.view().size();
        if (isOneOf(verb, data)) traffic.dataSent += verb.view().body().size();
        const bool flushes = !goesOn(verb);
        if (endsTransaction(verb)) {  // what comes next no longer belongs to it
            if (toAgent) ++endedByClient_;
            destination_ = Destination::server;
        }
        if (const Rc rc = line.sendVerb(verb.take()); rc.failed()) return rc;
        if (flushes)
            if (const Rc rc = line.flushVerbs(); rc.failed()) return rc;
        // Whoever listened there may not have known that something was on its way.
        return (toAgent ? agentIsGone_ : serverIsGone_) ? rc::commEnded : rc::success;
    }

    // --- Keys of objects ---

    // The client chooses it, and tells it in its first proof of the password.
    void takeSessionKey(const ReceivedVerb& verb) {
        verb::SignOnAuth one;
        verb::SignOnAuthEx two;
        const ByteView proof = verb.read(two).ok()   ? two.authMsgNode
                               : verb.read(one).ok() ? one.authMsg
                                                     : ByteView();
        const bool aes =
            serverFunctions_.has(ServerFunction::aes) && serverFunctions_.has(ServerFunction::version6_3);
        clientCipher_ = aes ? cipher::aes128 : cipher::des56;
        Rc rc;
        const std::unique_ptr<Crypto> crypto = new_Crypto(clientCipher_, rc);
        Secret key;
        if (!crypto ||
            passwordKey(*crypto, password_, server_.text.serverCharSet, KeyType::authentication, key)
                .failed())
            return;
        const std::u16string name = saltIsOwn_ ? nameOfOwnKey(node_) : node_;
        if (SaltedKey salted; salt_ && makeSaltedKey(key, *salt_, name, salted).ok()) key = salted.key;
        AuthServer exchange;
        std::vector<std::uint8_t> answer;  // is the server's to give
        if (exchange.answer(clientCipher_, key, proof, answer).ok()) clientKey_ = exchange.sessionKey();
    }

    // What can't be read goes on as it is: whom it is for refuses it.
    void passObjectKey(SessionObject& with, ReceivedVerb& verb, bool fromClient) const {
        const ByteView field = objectKeyIn(verb);
        if (field.empty() || clientKey_.empty()) return;
        Secret clear, again;
        Rc rc = fromClient ? sessionCipher(CipherMode::decrypt, clientCipher_, clientKey_, field, clear)
                           : sessDecryptField(with, field, clear);
        if (rc.ok())
            rc = fromClient ? sessEncryptField(with, clear.revealBytes(), again)
                            : sessionCipher(CipherMode::encrypt, clientCipher_, clientKey_,
                                            clear.revealBytes(), again);
        if (rc.failed() || again.size() != field.size()) return;
        const auto at = field.data() - verb.view().bytes().data();
        BufferLease buffer = verb.take();
        std::ranges::copy(again.revealBytes(), buffer.room().begin() + at);
        (void)verb.hold(buffer);
    }

    // --- What comes back ---

    Rc listen(CommObject& from, Destination who) {
        const bool isAgent = who == Destination::agent;
        Traffic& traffic = isAgent ? toAgent_ : toServer_;
        ReceivedVerb verb;
        bool clientSpeaks = false;
        Rc rc;
        while ((rc = from.receiveVerb(verb)).ok()) {
            traffic.received += verb.view().size();
            if (isOneOf(verb, data)) traffic.dataReceived += verb.view().body().size();
            if (verb.is<verb::SignOffEnhanced>()) break;  // it has heard the good-bye
            isAgent ? noteEnd(verb) : takePolicy(verb);
            if (verb::SignOnResp answer; !isAgent && verb.read(answer).ok()) takeOwnSalt(answer);
            if (verb::SignOnEResp answer; !isAgent && verb.read(answer).ok())
                takeCrcProtocol(answer.protocol);
            if (verb::ProxyNodeOpResp answer; !isAgent && verb.read(answer).ok())
                takeCrcProtocol(answer.protocol);
            if (SessionObject* const own = isAgent ? agent_.get() : serverAgain_.get())
                passObjectKey(*own, verb, false);
            clientSpeaks = isOneOf(verb, verdicts);
            if (rc = toClient(verb); rc.failed()) break;
        }
        (isAgent ? agentIsGone_ : serverIsGone_) = true;
        ZAR_TRACE(TR_SESSION, "%s is gone, rc = %d\n", isAgent ? "Storage agent" : "Server", rc);
        // Who waits for an answer must not wait for ever; what was refused must still be read.
        if (!ending_ && !clientSpeaks && isAgent == (openAtAgent_ > 0)) client_.line().abort();
        return rc;
    }

    // Before the client hears of it: its next verb is the server's again.
    void noteEnd(const ReceivedVerb& verb) {
        const bool isStream = restoresFromAgent_;  // which has transactions of its own
        if (isStream ? !verb.is<verb::EndNoQueryRestore>() : !endsTransaction(verb)) return;
        restoresFromAgent_ = false;
        if (isStream || endedByClient_ == 0)
            destination_ = Destination::server;
        else
            --endedByClient_;
        --openAtAgent_;
    }

    Rc toClient(ReceivedVerb& verb) {
        const bool flushes = !goesOn(verb);
        const std::lock_guard lock(toClient_);
        const Rc rc = client_.line().sendVerb(verb.take());
        return rc.ok() && flushes ? client_.line().flushVerbs() : rc;
    }

    // The server wants the client's data checked on its way: what goes on to it has checksums again.
    void takeCrcProtocol(std::uint8_t protocol) {
        if (serverFunctions_.has(ServerFunction::version5_1)) serverLine().crc = crcProtocolOf(protocol);
    }

    void takeOwnSalt(const verb::SignOnResp& answer) {
        saltIsOwn_ = salt_ && answer.ownSalt.size() == salt_->size();
        if (saltIsOwn_) std::ranges::copy(answer.ownSalt, salt_->begin());
    }

    // A large one comes in several answers.
    void takePolicy(const ReceivedVerb& verb) {
        verb::PSQryResp answer;
        const bool isPolicy = verb.read(answer).ok();
        const PolicySetPtr before = std::exchange(policyComes_, isPolicy) ? own_.cachePolicy() : nullptr;
        if (!isPolicy) return;
        PolicySetReader reader = before ? PolicySetReader(CS_ASCII, *before) : PolicySetReader(CS_ASCII);
        if (reader.add(answer.psData).failed()) return;
        own_.setCachePolicy(reader.soFar());
        shared_.setCachePolicy(reader.soFar());
    }

    QzcAnchorVS& shared_;  // with other sessions of the process, which may not ask for the policy
    QzcAnchorVS own_;
    QzcVirtualServerSession& client_;
    std::mutex toClient_;
    LanFreeOptions options_;
    Secret password_;
    std::u16string node_, owner_, actsFor_, agentName_;
    struct {  // what else the client has said of itself
        std::uint8_t sessionType = 0, idType = 0, matchMethod = 0;
        char16_t anyMatchChar = 0, exactMatchChar = 0;
        std::u16string platform = {}, language = {};
        ClientFunctions functions = {};
        std::u16string userId = {};
        FourPartVersion level = {};
    } as_;
    Secret clientKey_;  // of the client's session with the server
    std::uint8_t clientCipher_ = 0;
    verb::KeySalt serverSalt_{};
    std::optional<verb::KeySalt> salt_;  // of the server, when the client uses it, or the client's own
    bool saltIsOwn_ = false;

    CommObject server_;
    std::u16string serverAddress_;
    std::uint16_t serverPort_ = 0;
    bool serverSsl_ = false;
    std::shared_ptr<SessionObject> serverAgain_;  // in its place, once that was lost
    ServerFunctions serverFunctions_;
    std::shared_ptr<SessionObject> agent_;
    ManagedThread fromServer_, fromAgent_;
    using Clock = std::chrono::steady_clock;
    Clock::time_point nextTry_;  // to reach the agent
    std::atomic<bool> ending_{false}, serverIsGone_{false}, agentIsGone_{false};

    std::vector<ReceivedVerb> held_;  // BeginTxn, until it is known where it goes
    std::atomic<Destination> destination_{Destination::server};
    std::atomic<int> openAtAgent_{0};  // transactions and restores
    std::atomic<bool> restoresFromAgent_{false};
    std::atomic<int> endedByClient_{0};   // and still to be answered
    bool agentIsKnown_ = false;           // as one of this server
    bool told_ = false, warned_ = false;  // that data takes the direct way, or why it can't

    bool policyComes_ = false;  // of the thread that hears the server
    Traffic toServer_, toAgent_;
};

}  // namespace

void vsLanFreeSessionHandler(QzcAnchorVS& anchor, QzcVirtualServerSession& session) {
    const Rc rc = QzcVsLanFreeProtocol(anchor, session).ExecuteProtocol();
    ZAR_TRACE(TR_SESSION, "LAN-free session ends, rc = %d\n", rc);
}

}  // namespace zar
