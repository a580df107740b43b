#include "c2c/agent_sign_on.h"

#include <algorithm>
#include <chrono>
#include <vector>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "c2c/codes.h"
#include "object/product_levels.h"
#include "options/codes.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/sign_on/authentication_exchange.h"
#include "session/sign_on/guessing.h"
#include "session/sign_on/password_cipher.h"
#include "session/sign_on/salted_key.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "wire/client_contact_verbs.h"

namespace zar {
namespace {

constexpr std::uint8_t ownBuild = 44, ownMod = 0;
constexpr std::uint8_t aesBit = 0x02;  // function 6 of an agent
// Function 101 of an agent, and of who signs on to it: the owner's password is proven by a salted key.
constexpr std::size_t saltedByte = 12;
constexpr std::uint8_t saltedBit = 0x04;
// Function 102: the proof by a machine's own secret belongs to this line alone, too. Else whoever answers in
// the agent's place could pass it on to the agent, and be this user there.
constexpr std::uint8_t boundBit = 0x02;
constexpr std::uint8_t cipherType = cipher::aes128;
constexpr std::size_t longestName = 64;
constexpr std::uint8_t accepted = 0, refused = 1;

bool isSameLevel(std::uint8_t build, std::uint8_t mod) {
    const ProductLevel own = utGetServerProduct(ownBuild, ownMod), other = utGetServerProduct(build, mod);
    return own.version == other.version && own.release == other.release && own.level == other.level;
}

AgentProof proofBy(bool administrator, std::uint8_t functions) {
    if (!(functions & (administrator ? saltedBit : boundBit))) return AgentProof::plain;
    return administrator ? AgentProof::salted : AgentProof::bound;
}

verb::DiSignOnAuthEx proofOf(const AgentVisitor& who, ByteView message) {
    verb::DiSignOnAuthEx proof;
    (who.administrator ? proof.authMsgUserid : proof.authMsgNode) = message;
    return proof;
}

ByteView messageOf(const verb::DiSignOnAuthEx& proof, bool administrator) {
    return administrator ? proof.authMsgUserid : proof.authMsgNode;
}

// By which the password is proven. The machine's name is the salt: who signs on could say any other one, and
// have the agent work for each. The machine's own secret needs none.
Rc proofKey(const Secret& password, AgentProof proof, const AgentFacts& agent, const CommObject& line,
            Secret& key) {
    Rc rc;
    const std::unique_ptr<Crypto> crypto = new_Crypto(cipherType, rc);
    if (!crypto) return rc;
    const std::uint8_t charSet = agent.serverCharSet == CS_EBCDIC ? CS_EBCDIC : CS_ASCII;
    rc = passwordKey(*crypto, password, charSet, KeyType::authentication, key);
    if (rc.ok() && proof == AgentProof::salted) {
        SaltedKey made;
        rc = makeSaltedKey(key, {}, u"agent " + agent.machine, made);
        key = made.key;
    }
    if (rc.ok() && proof != AgentProof::plain) key = boundKey(key, line.lineKey());
    return rc;
}

}  // namespace

Secret secretOf(const SecretText<VF_WIDE>& text) {
    std::u16string wide = text.text({});
    std::string narrow = toUtf8(wide);
    const Secret secret{std::string_view(narrow)};
    wipe(wide.data(), wide.size() * sizeof wide[0]);
    wipe(narrow.data(), narrow.size());
    return secret;
}

// --- The client that asks ---

// One that hangs still has an acceptor that answers.
std::chrono::minutes agentPatience() {
    constexpr std::chrono::minutes usual(30);
    if (!testFlag(TEST_VMFLR_RECV_SETIMEOUT)) return usual;
    return std::chrono::ceil<std::chrono::minutes>(
        std::chrono::seconds(testFlagNumber(TEST_VMFLR_RECV_SETIMEOUT)));
}

namespace {

constexpr std::chrono::seconds silence(30);

bool agentAnswers(const CommInfo& info, const std::stop_token& aborted) {
    CommObject probe;
    const std::stop_callback onAbort(aborted, [&] { probe.abort(); });
    if (aborted.stop_requested() || probe.open(info).failed()) return false;
    probe.whenSilent(silence, [](const std::stop_token&) { return false; });
    Received<verb::DiRequestConnectionResp> where;
    return ask(probe, verb::DiRequestConnection(), where).ok();
}

}  // namespace

AgentSession::~AgentSession() {
    close();
}

void AgentSession::close() {
    if (!line_.isOpen()) return;
    BufferLease goodBye = line_.getBuffer();
    if (goodBye) (void)writeVerb(verb::DiDisconnect(), goodBye.room());
    (void)line_.close(std::move(goodBye));
}

Rc AgentSession::connect(const std::string& host, std::uint16_t port) {
    host_ = host;
    port_ = port;
    const Options options = optGetCurrentOptions();
    const CommMethod method =
        options->commMethod == CommMethod::v6Tcpip ? CommMethod::v6Tcpip : CommMethod::tcpip;
    CommInfo info;
    if (const Rc rc = setCommInfo(info, *options, method, true, {host, port, {}}); rc.failed()) return rc;
    if (const Rc rc = line_.open(info); rc.failed()) return rc;
    // It may work on an answer for long; one that is gone tells nobody where it is.
    line_.whenSilent(
        silence, [info](const std::stop_token& aborted) { return agentAnswers(info, aborted); },
        agentPatience());
    return {};
}

// The port that is known may only tell where the agent listens.
Rc AgentSession::contact(const std::string& host, std::uint16_t port) {
    if (const Rc rc = connect(host, port); rc.failed()) return rc;
    Received<verb::DiRequestConnectionResp> where;
    if (const Rc rc = ask(line_, verb::DiRequestConnection(), where); rc.failed()) return rc;
    if (where->resultCode != 0) return Rc(static_cast<std::int16_t>(where->resultCode));
    std::uint16_t agentPort = 0;
    if (!readNumber(toUtf8(where->connectionData.text({})), agentPort)) return rc::outOfSequence;
    return agentPort == port ? rc::success : connect(host, agentPort);
}

Rc AgentSession::open(const AgentCall& call) {
    Rc rc = contact(call.host, call.port);
    if (rc.ok()) rc = signOn(call);
    if (rc.failed()) (void)line_.close();
    return rc;
}

Rc AgentSession::find(const AgentCall& call) {
    Rc rc = contact(call.host, call.port);
    if (rc.ok()) rc = identify(call);
    (void)line_.close();
    return rc;
}

Rc AgentSession::signOn(const AgentCall& call) {
    if (const Rc rc = identify(call); rc.failed()) return rc;
    verb::DiSignOn signOn;
    signOn.id = call.who.name;
    signOn.asNodeName = call.who.asNode;
    if (proof_ == AgentProof::salted) signOn.browserFuncMap[saltedByte] = saltedBit;
    if (proof_ == AgentProof::bound) signOn.browserFuncMap[saltedByte] = boundBit;
    signOn.vmcHostAddress = call.who.vmc.hostAddress;
    signOn.vmcUser = call.who.vmc.user;
    signOn.vmcPassword = call.who.vmc.password;
    Received<verb::DiSignOnResp> answer;
    if (const Rc rc = ask(line_, signOn, answer); rc.failed()) return rc;
    if (answer->resultCode != 0) return Rc(answer->resultCode);
    return prove(call);
}

Rc AgentSession::identify(const AgentCall& call) {
    if (!line_.isPrivate()) return rc::tlsRequired;
    verb::DiIdentify question;
    question.nodeName = call.who.name;
    question.multiNodeName = call.who.asNode;
    Received<verb::DiIdentifyResp> answer;
    if (const Rc rc = ask(line_, question, answer); rc.failed()) return rc;
    if (answer->resultCode != 0) return Rc(answer->resultCode);
    for (const auto& [from, to] : {std::pair{&answer->machineName, &agent_.machine},
                                   std::pair{&answer->agentPlatformName, &agent_.platform},
                                   std::pair{&answer->serverName, &agent_.server}})
        if (const Rc rc = from->read(*to, {}, longestName); rc.failed()) return rc;
    agent_.isFailedOver = answer->isFailOverMode != 0;
    agent_.serverCharSet = answer->serverCharSet;
    agent_.agentBuild = answer->agentBuild;
    agent_.agentMod = answer->agentMod;
    ZAR_TRACE(TR_C2C, "Agent of '%s', platform '%s', server '%s'%s\n", agent_.machine, agent_.platform,
              agent_.server, agent_.isFailedOver ? ", which stands in for its own" : "");
    if (!isSameLevel(answer->agentBuild, answer->agentMod)) {
        const ProductLevel other = utGetServerProduct(answer->agentBuild, answer->agentMod);
        agent_.version = formatNarrow("%d.%d.%d", other.version, other.release, other.level);
        return rc::agentOfOtherLevel;
    }
    if (call.server && *call.server != agent_.server) return rc::agentOfOtherServer;
    primaryServer_ = agent_.isFailedOver ? call.primaryServer : std::u16string();
    if (answer->authentication == 0) return rc::agentWithoutPasswords;
    // Older agents knew only DES: whoever stands between the two could ask for it.
    if (!(answer->agentFuncMap[0] & aesBit)) return rc::agentOfOtherLevel;
    proof_ = proofBy(call.who.administrator, answer->agentFuncMap[saltedByte]);
    // A false one would only have to say that it is older to get something by which the password is guessed,
    // or that can be passed on.
    return proof_ != AgentProof::plain || !line_.serverIsNew() ? rc::success : rc::agentOfOtherLevel;
}

Rc AgentSession::prove(const AgentCall& call) {
    AuthClient exchange;
    if (const Rc rc = exchange.begin(cipherType); rc.failed()) return rc;
    Secret key, opening;
    if (const Rc rc = proofKey(call.password, proof_, agent_, line_, key); rc.failed()) return rc;
    if (const Rc rc =
            sessionCipher(CipherMode::encrypt, cipherType, key, exchange.opening().revealBytes(), opening);
        rc.failed())
        return rc;
    const ByteView first = opening.revealBytes();
    Received<verb::DiSignOnAuthEx> second;
    if (const Rc rc = ask(line_, proofOf(call.who, first), second); rc.failed()) return rc;
    const std::vector<std::uint8_t> third = exchange.answer(messageOf(*second, call.who.administrator));
    Received<verb::DiAuthResultEx> verdict;
    if (const Rc rc = ask(line_, proofOf(call.who, third), verdict); rc.failed()) return rc;
    const std::uint8_t result = call.who.administrator ? verdict->resultCodeUserid : verdict->resultCodeNode;
    if (result != accepted || !exchange.serverIsKnown()) return rc::authenticationFailure;
    if (const Rc rc = line_.keepServer(ServerProof::password); rc.failed()) return rc;
    key_ = exchange.sessionKey();
    line_.largeVerbs = true;
    return {};
}

// --- The agent ---

namespace {

Rc tellWhere(CommObject& line, std::uint16_t port) {
    verb::DiRequestConnectionResp answer;
    const std::string text = std::to_string(port);
    answer.connectionData = text;
    return send(line, answer);
}

// What its server has said of itself, and the storage agent between them.
void addServer(const SessionAttributes& attr, verb::DiIdentifyResp& answer) {
    answer.serverDateTime = attr.serverDate;
    answer.serverType = attr.serverType;
    answer.serverVer = attr.serverVersion.version;
    answer.serverRel = attr.serverVersion.release;
    answer.serverLev = attr.serverVersion.level;
    answer.serverSubLev = attr.serverVersion.sublevel;
    answer.serverCharSet = attr.serverCharSet;
    answer.funcMap = attr.serverFunctions.bytes;
    answer.owner = attr.names.owner();
    answer.authNodeName = attr.names.authorizingNode();
    answer.proxyState = attr.names.proxy;
    answer.sslInfo = attr.serverSslInfo;
    answer.nodePasswordDaysLeft = attr.nodeExpiryDays;
    answer.userIdPasswordDaysLeft = attr.userIdExpiryDays;
    answer.isFailOverMode = attr.onFailoverServer;
    answer.replServerName = attr.failoverServerName;
    answer.isLanFreeMode = attr.mode == SessionMode::lanFree;
    if (!answer.isLanFreeMode) return;
    answer.SAName = attr.agentName;
    answer.SAType = attr.agentType;
    answer.SAVer = attr.agentVersion.version;
    answer.SARel = attr.agentVersion.release;
    answer.SALev = attr.agentVersion.level;
    answer.SASubLev = attr.agentVersion.sublevel;
    answer.SASSLInfo = attr.agentSslInfo;
}

// Names are those of an engine: "C:\\srv\\f".
void addNames(verb::DiIdentifyResp& answer) {
    answer.agentPathMax = answer.agentNameMax = 6000;
    answer.agentVolNameMax = answer.agentFSNameMax = 1024;
    answer.agentDirDelimiter = answer.agentServerDelimiter = '\\';
    answer.agentVolDelimiter = ':';
    answer.agentNDSDelimiter = '.';
    answer.casePreserving = answer.useDriveLetters = answer.useFsName = 1;
    answer.caseInsensitive = !testFlag(TEST_CASESENSITIVE);
    answer.anyMatchChar = '*';
    answer.exactMatchChar = '?';
    answer.agentCharSet = CS_ASCII;
}

Rc tellWho(CommObject& line, const AgentFacts& facts) {
    verb::DiIdentifyResp answer;
    addNames(answer);
    if (facts.session) addServer(facts.session->attr, answer);
    answer.machineName = answer.win32ComputerName = facts.machine;
    answer.agentPlatformName = facts.platform;
    answer.serverName = facts.server;
    answer.agentBuild = ownBuild;
    answer.agentMod = ownMod;
    answer.isFailOverMode = facts.isFailedOver;
    answer.agentFuncMap[0] = aesBit;
    answer.agentFuncMap[saltedByte] = saltedBit | boundBit;
    answer.authentication = 1;
    return send(line, answer);
}

// What its server lets the agent do; where the backups stay there, all of it.
Rc tellRights(CommObject& line, const AgentFacts& facts) {
    verb::DiSignOnResp answer;
    answer.platform = facts.platform;
    answer.isUnicode = 1;
    answer.archDel = answer.backDel = serverSetting::yes;
    if (facts.session) {
        const SessionAttributes& attr = facts.session->attr;
        answer.regMethod = attr.registration;
        answer.compression = attr.compression;
        answer.encryption = attr.encryption;
        answer.archDel = attr.archiveDelete;
        answer.backDel = attr.backupDelete;
        answer.disasterBackDel = attr.disasterBackupDelete;
        answer.authorityLevel = attr.adminAuthority;
        answer.deduplication = attr.dedupAllowed;
    }
    return send(line, answer);
}

Rc judge(CommObject& line, const AgentDoor& door, const AgentFacts& facts, std::uint8_t functions,
         AgentVisitor& visitor, Secret& key) {
    Received<verb::DiSignOnAuthEx> first, third;
    if (const Rc rc = receive(line, first); rc.failed()) return rc;
    visitor.administrator = !first->authMsgUserid.empty();
    const Secret password = door.passwordOf(visitor);

    AuthServer exchange;
    Secret passwordsKey;
    Rc rc;
    if (!password.empty())
        if (rc = proofKey(password, proofBy(visitor.administrator, functions), facts, line, passwordsKey);
            rc.failed())
            return rc;
    std::vector<std::uint8_t> second;
    if (rc = exchange.answer(cipherType, passwordsKey, messageOf(*first, visitor.administrator), second);
        rc.failed())
        return rc;
    // Nobody guesses the secret of an installation. The owner's password is one, whoever it is typed for.
    const auto isRight = [&] { return exchange.understands(); };
    const bool mayGoOn =
        visitor.administrator ? judgePassword({facts.machine, line.partnerAddress()}, isRight) : isRight();
    if (rc = ask(line, proofOf(visitor, second), third); rc.failed()) return rc;

    const bool known = mayGoOn && exchange.accepts(messageOf(*third, visitor.administrator));
    verb::DiAuthResultEx verdict;
    verdict.resultCodeNode = known && !visitor.administrator ? accepted : refused;
    verdict.resultCodeUserid = known && visitor.administrator ? accepted : refused;
    if (known && facts.session) verdict.lastAccessNode = facts.session->attr.lastAccess;
    if (known && visitor.administrator) verdict.lastAccessUserid = facts.lastVisit;
    if (rc = send(line, verdict); rc.failed()) return rc;
    if (rc = line.flushVerbs(); rc.failed()) return rc;
    if (!known) return rc::authenticationFailure;
    key = exchange.sessionKey();
    line.largeVerbs = true;
    return {};
}

}  // namespace

Rc admitVisitor(CommObject& line, const AgentDoor& door, AgentVisitor& visitor, Secret& key) {
    if (!line.isPrivate()) return rc::tlsRequired;
    ReceivedVerb verb;
    if (const Rc rc = line.receiveVerb(verb); rc.failed()) return rc;
    if (verb.is<verb::DiRequestConnection>()) {
        if (const Rc rc = tellWhere(line, door.port); rc.failed()) return rc;
        if (const Rc rc = line.receiveVerb(verb); rc.failed()) return rc::finished;
    }
    if (!verb.is<verb::DiIdentify>()) return refuseVerb(line, verb, verb::DiIdentify::code);
    const AgentFacts facts = door.facts();
    if (const Rc rc = tellWho(line, facts); rc.failed()) return rc;

    Received<verb::DiSignOn> signOn;
    if (const Rc rc = receive(line, signOn); rc.failed()) return rc;
    if (const Rc rc = signOn->id.read(visitor.name, {}, longestName); rc.failed()) return rc;
    if (const Rc rc = signOn->asNodeName.read(visitor.asNode, {}, longestName); rc.failed()) return rc;
    visitor.vmc = {signOn->vmcHostAddress.text({}), signOn->vmcUser.text({}), secretOf(signOn->vmcPassword)};
    if (const Rc rc = tellRights(line, facts); rc.failed()) return rc;
    return judge(line, door, facts, signOn->browserFuncMap[saltedByte], visitor, key);
}

}  // namespace zar
