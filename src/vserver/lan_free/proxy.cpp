#include "vserver/lan_free/proxy.h"

#include <algorithm>
#include <cstring>

#include "base/messages.h"
#include "base/trace.h"
#include "platform/text.h"
#include "session/comm_info.h"
#include "session/sign_on.h"
#include "settings/current_options.h"
#include "vserver/lan_free_codec.h"
#include "vserver/sign_on_codec.h"
#include "vserver/virtual_server.h"
#include "wire/all_verbs.h"

namespace zar {
namespace {

constexpr std::chrono::minutes betweenTries(1);  // to reach an agent that was away

constexpr std::uint32_t inserts[] = {verb::BackIns::code,     verb::BackInsEnhanced::code,
                                     verb::BackInsNorm::code, verb::BackInsNormEnhanced::code,
                                     verb::ArchIns::code,     verb::ArchInsNorm::code};
constexpr std::uint32_t data[] = {verb::Data::code, verb::ExtData::code, verb::StreamMarker::code};
// Of the server alone, whatever transaction is open.
constexpr std::uint32_t ofServer[] = {verb::Ping::code, verb::TimeQry::code, verb::EventLog::code,
                                      verb::ProxyNodeBegin::code, verb::ProxyNodeEnd::code};

template <std::size_t size>
bool isOneOf(const ReceivedVerb& verb, const std::uint32_t (&codes)[size]) {
    return std::ranges::find(codes, verb.code()) != std::end(codes);
}

bool startsTransaction(const ReceivedVerb& verb) {
    return verb.is<verb::BeginTxn>() || verb.is<verb::BeginTxnEnhanced>();
}

// The other end has buffers of its own.
Rc sendCopy(CommObject& to, const ReceivedVerb& verb) {
    BufferLease buffer = to.getBuffer();
    const ByteView bytes = verb.view().bytes();
    if (!buffer || buffer.room().size() < bytes.size()) return rc::commEnded;
    std::memcpy(buffer.room().data(), bytes.data(), bytes.size());
    return to.sendVerb(std::move(buffer));
}

}  // namespace

Rc QzcVsLanFreeProtocol::ExecuteProtocol() {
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

void QzcVsLanFreeProtocol::end() {
    ending_ = true;
    server_.abort();
    if (agent_) agent_->abort();
    fromServer_.join();
    fromAgent_.join();
    (void)server_.close();
    agent_.reset();
}

// --- The beginning ---

Rc QzcVsLanFreeProtocol::DoIdentify(const ReceivedVerb& identify) {
    if (const Rc rc = vscuSendGetClientInfo(client_); rc.failed()) return rc;
    if (const Rc rc = client_.flushVerbs(); rc.failed()) return rc;
    ReceivedVerb info;
    if (const Rc rc = client_.receiveVerb(info); rc.failed()) return rc;
    if (const Rc rc = takeClientInfo(info); rc.failed()) return rc;

    std::u16string address;
    std::uint16_t port = 0;
    bool ssl = false;
    const bool hasAgent = askAgent(address, port, ssl).ok();
    if (!hasAgent) {  // the client knows the server, too
        nlPrintf(9201);
        nextTry_ = Clock::now() + betweenTries;
        address = options_.tcpServerAddress;
        port = static_cast<std::uint16_t>(options_.tcpPort);
        ssl = optGetCurrentOptions()->ssl;
    }
    CommInfo server;
    const std::string host = toUtf8(address);
    Rc rc = setCommInfo(server, *optGetCurrentOptions(), CommMethod::tcpip, ssl, {host, port, {}});
    server.largeVerbs = true;
    if (rc.ok()) rc = server_.open(server);
    if (rc.failed()) return rc;
    server_.largeVerbs = client_.line().largeVerbs = true;  // the ends know better

    ReceivedVerb answer;
    verb::IdentifyResp identity;
    if (rc = forward(Destination::server, identify); rc.failed()) return rc;
    if (rc = server_.receiveVerb(answer); rc.failed()) return rc;
    if (answer.read(identity).failed()) return refuseVerb(server_, answer, verb::IdentifyResp::code);
    if (!hasAgent) rc = vscuSendSAIdentifyResponse(client_, identity, {});  // it takes the agent's part
    if (rc.ok()) rc = toClient(answer);
    return rc.failed() ? rc
                       : BeginNamedThread(fromServer_, u"VS LanFreeProtocol ListenOnServerInbound",
                                          [this] { return listen(server_, Destination::server); });
}

// Who it is, which the client hears, and where its server is.
Rc QzcVsLanFreeProtocol::askAgent(std::u16string& address, std::uint16_t& port, bool& ssl) {
    CommInfo info;
    CommObject agent;
    const std::string host = toUtf8(options_.lanFreeTcpServerAddress);
    Rc rc = setCommInfo(info, *optGetCurrentOptions(), CommMethod::tcpip, options_.lanFreeSsl != 0,
                        {host, static_cast<std::int32_t>(options_.lanFreeTcpPort), {}});
    if (rc.ok()) rc = agent.open(info);
    if (rc.failed()) return rc;
    Received<verb::IdentifyResp> identity;
    Received<verb::QueryConfigResp> configuration;
    if (rc = ask(agent, verb::Identify(), identity); rc.failed()) return rc;
    agent.text.serverCharSet = identity->charSet;
    if (rc = ask(agent, verb::QueryConfig(), configuration); rc.failed()) return rc;
    const TextRules rules = agent.textRules();
    address = configuration->hlAddress.text(rules);
    for (const char16_t digit : configuration->llAddress.text(rules))
        port = static_cast<std::uint16_t>(port * 10 + (digit - u'0'));
    ssl = configuration->ssl != 0;
    rc = vscuSendSAIdentifyResponse(client_, *identity, agent.sslInformation());
    if (send(agent, verb::SignOff()).ok()) (void)agent.flushVerbs();
    return rc;
}

Rc QzcVsLanFreeProtocol::takeClientInfo(const ReceivedVerb& verb) {
    Secret password;
    const Rc rc = vscuGetGetClientInfoResp(client_, verb, password, options_);
    if (rc.ok() && !password.empty()) password_ = std::move(password);
    if (options_.lanFreeTcpServerAddress.empty()) options_.lanFreeTcpServerAddress = u"127.0.0.1";
    return rc;
}

// --- The client's verbs ---

Rc QzcVsLanFreeProtocol::handle(ReceivedVerb& verb) {
    if (verb.is<verb::GetClientInfoResp>()) return takeClientInfo(verb);
    if (verb.is<verb::GetStats>()) return tellStats();
    if (verb::SignOn signOn; verb.read(signOn).ok()) node_ = signOn.id.text(client_.textRules());
    if (isOneOf(verb, ofServer)) return forward(Destination::server, verb);
    if (startsTransaction(verb)) {
        held_.clear();
        held_.push_back(std::move(verb));
        return {};
    }
    if (held_.empty()) return verb.is<verb::VsTxnMcSetting>() ? rc::success : forward(destination_, verb);

    verb::GroupHandler group;
    const bool opensGroup = verb.read(group).ok() && group.action < GroupAction::assignTo;
    if (opensGroup) {
        held_.push_back(std::move(verb));
        return {};
    }
    const bool stores = isOneOf(verb, inserts) || verb.is<verb::VsTxnMcSetting>();
    const bool toAgent = stores && isLanFree(verb);
    if (const Rc rc = SendHeldBeginTxn(toAgent ? Destination::agent : Destination::server); rc.failed())
        return rc;
    return verb.is<verb::VsTxnMcSetting>() ? rc::success : forward(destination_, verb);
}

Rc QzcVsLanFreeProtocol::tellStats() {
    verb::GetStatsResp stats;
    stats.VsAgntBytesSent = sent_.exchange(0);
    stats.VsAgntBytesRecv = received_.exchange(0);
    stats.VsAgntDataBytesSent = dataSent_.exchange(0);
    stats.VsAgntDataBytesRecv = dataReceived_.exchange(0);
    const std::lock_guard lock(toClient_);
    const Rc rc = send(client_, stats);
    return rc.ok() ? client_.flushVerbs() : rc;
}

// --- Where transactions go ---

bool QzcVsLanFreeProtocol::isLanFree(const ReceivedVerb& verb) const {
    if (testFlag(TEST_FORCELANFREEDEST)) return true;
    const PolicySetPtr policy = shared_.cachePolicy();
    InsertBinding binding;
    if (!policy || vscuReadMCFromVerb(client_, verb, policy.get(), binding).failed() || !binding.known)
        return false;
    const MgmtClass* const bound = psqGetMCByNumber(policy.get(), binding.mgmtClass);
    const std::optional<CopyGroup>* const group = !bound            ? nullptr
                                                  : binding.archive ? &bound->archive
                                                                    : &bound->backup;
    return group && *group && (*group)->lanFree;
}

Rc QzcVsLanFreeProtocol::SendHeldBeginTxn(Destination wanted) {
    if (wanted == Destination::agent && openAgent().failed()) wanted = Destination::server;
    destination_ = wanted;
    if (wanted == Destination::agent && !std::exchange(told_, true)) nlPrintf(13380);
    const std::vector<ReceivedVerb> held = std::exchange(held_, {});
    for (const ReceivedVerb& verb : held)
        if (const Rc rc = forward(wanted, verb); rc.failed()) return rc;
    return {};
}

// Signed on as the client is.
Rc QzcVsLanFreeProtocol::openAgent() {
    if (agent_ && !agentIsGone_) return {};
    if (Clock::now() < nextTry_) return rc::refused;
    if (agent_) {
        fromAgent_.join();
        agent_.reset();
    }
    clientOptions options = *optGetCurrentOptions();
    options.enableLanFree = false;
    options.commMethod = CommMethod::tcpip;
    options.tcpServerAddress = options_.lanFreeTcpServerAddress;
    options.tcpPort = static_cast<std::uint16_t>(options_.lanFreeTcpPort);
    options.ssl = options_.lanFreeSsl != 0;
    options.passwordAccess = PasswordAccess::prompt;
    options.password = password_;
    options.nodeName = node_;
    options.commRestartDuration = 0;
    agent_ = new_SessionObject(std::make_shared<OptionSet>(options), Counted::no);
    if (!agent_) return rc::noMemory;
    fillStartUpFromOptions(*agent_);
    agent_->attr.password = password_;
    agent_->attr.noPasswordRetry = true;
    Rc rc = OpenSess(*agent_);
    if (rc.ok()) {
        agent_->connection().largeVerbs = true;
        agentIsGone_ = false;
        rc = BeginNamedThread(fromAgent_, u"VS LanFreeProtocol ListenOnStorageAgentInbound",
                              [this] { return listen(agent_->connection(), Destination::agent); });
    }
    if (rc.failed()) {
        ZAR_TRACE(TR_SESSION, "The storage agent can't be used, rc = %d: the server takes its part.\n", rc);
        agent_.reset();
        nextTry_ = Clock::now() + betweenTries;
    }
    return rc;
}

Rc QzcVsLanFreeProtocol::forward(Destination to, const ReceivedVerb& verb) {
    const bool toAgent = to == Destination::agent && agent_;
    CommObject& line = toAgent ? agent_->connection() : server_;
    if (toAgent) {
        sent_ += verb.view().size();
        if (isOneOf(verb, data)) dataSent_ += verb.view().body().size();
    }
    const Rc rc = sendCopy(line, verb);
    const bool goesOn = isOneOf(verb, data) || isOneOf(verb, inserts) || startsTransaction(verb);
    return rc.ok() && !goesOn ? line.flushVerbs() : rc;
}

// --- What comes back ---

Rc QzcVsLanFreeProtocol::listen(CommObject& from, Destination who) {
    ReceivedVerb verb;
    Rc rc;
    while ((rc = from.receiveVerb(verb)).ok()) {
        if (who == Destination::agent) {
            received_ += verb.view().size();
            if (isOneOf(verb, data)) dataReceived_ += verb.view().body().size();
        } else if (verb.is<verb::PSQryResp>()) {
            takePolicy(verb);
        } else {
            policyComes_ = false;
        }
        if (rc = toClient(verb); rc.failed()) break;
    }
    if (who == Destination::agent) agentIsGone_ = true;
    // Who waits for an answer must not wait for ever.
    if (!ending_ && destination_ == who) client_.line().abort();
    ZAR_TRACE(TR_SESSION, "%s is gone, rc = %d\n", who == Destination::agent ? "Storage agent" : "Server",
              rc);
    return rc;
}

Rc QzcVsLanFreeProtocol::toClient(const ReceivedVerb& verb) {
    const std::lock_guard lock(toClient_);
    const Rc rc = sendCopy(client_.line(), verb);
    return rc.ok() ? client_.line().flushVerbs() : rc;
}

// A large one comes in several answers.
void QzcVsLanFreeProtocol::takePolicy(const ReceivedVerb& verb) {
    verb::PSQryResp answer;
    if (verb.read(answer).failed()) return;
    const bool isFirst = std::exchange(policyComes_, true) == false;
    const PolicySetPtr before = isFirst ? nullptr : shared_.cachePolicy();
    PolicySetReader reader = before ? PolicySetReader(CS_ASCII, *before) : PolicySetReader(CS_ASCII);
    if (reader.add(answer.psData).ok()) shared_.setCachePolicy(reader.soFar());
}

void vsLanFreeSessionHandler(QzcAnchorVS& anchor, QzcVirtualServerSession& session) {
    const Rc rc = QzcVsLanFreeProtocol(anchor, session).ExecuteProtocol();
    ZAR_TRACE(TR_SESSION, "LAN-free session ends, rc = %d\n", rc);
}

}  // namespace zar
