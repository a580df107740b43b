#include "session/sign_on/sign_on_exchange.h"

#include <algorithm>
#include <array>

#include "base/codes.h"
#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/system_info.h"
#include "reduction/codes.h"
#include "session/conversation/server_questions.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/key_agreement.h"
#include "session/sign_on/password_cipher.h"
#include "session/sign_on/password_utilities.h"
#include "session/transport/comm_object.h"
#include "session/transport/failover_servers.h"
#include "settings/client_options.h"
#include "system/machine/sys_info.h"
#include "wire/sign_on_verbs.h"
#include "wire/verb_dates.h"

namespace zar {
namespace {

constexpr std::size_t longestName = 64, longestServerType = 32, longestSslInfo = 99, longestPlatform = 16;
constexpr std::u16string_view nasPlatform = u"DEVIVU";
constexpr FourPartVersion clientLevel{7, 1, 4, 0};
constexpr std::uint16_t allUserIdAuthorities = 14;
constexpr std::uint16_t neverScanned = 9999, mountPointsUnknown = 999;

constexpr int refusalBase = 50;  // of the sign-on's answers

bool isNas(const SessionAttributes& attr) {
    return attr.platform == nasPlatform;
}

TextRules rulesOf(std::uint8_t charSet) {
    TextRules rules;
    rules.serverCharSet = charSet == CS_EBCDIC ? CS_EBCDIC : CS_ASCII;
    return rules;
}

const char* nameOf(std::uint8_t charSet) {
    return charSet == CS_ASCII ? "ASCII" : charSet == CS_EBCDIC ? "EBCDIC" : "????";
}

void traceServer(std::string_view who, std::u16string_view name, std::u16string_view type,
                 const FourPartVersion& version, std::string_view encryption, std::uint8_t charSet,
                 const ServerFunctions& functions) {
    if (!traceOn(TR_VERBINFO) && !traceOn(TR_ENCRYPT)) return;
    traceLine(formatNarrow("%s: '%s', type '%s', version %d.%d.%d.%d, session encryption %s, %s\n   %s\n",
                           who, name, type, version.version, version.release, version.level, version.sublevel,
                           encryption, nameOf(charSet), BytesToHexStr(functions.bytes)));
}

// --- Identification ---

Rc takeAgent(SessionAttributes& attr, const verb::SAIdentifyResp& agent) {
    attr.agentIdentVersion = agent.version;
    attr.agentCharSet = agent.charSet;
    attr.agentDate = agent.serverDateTime;
    attr.agentFunctions = agent.funcMap;
    attr.agentVersion = {agent.serverVer, agent.serverRel, agent.serverLev, agent.serverSubLev};
    const TextRules rules = rulesOf(CS_ASCII);
    FirstFailure failure;
    failure.note(agent.serverName.read(attr.agentName, rules, longestName));
    failure.note(agent.serverType.read(attr.agentType, rules, longestServerType));
    failure.note(agent.sslInfo.read(attr.serverSslInfo, rules, longestSslInfo));
    failure.note(agent.SASSLInfo.read(attr.agentSslInfo, rules, longestSslInfo));
    traceServer("Storage agent", attr.agentName, attr.agentType, attr.agentVersion,
                attr.agentFunctions.has(ServerFunction::aes) ? "AES-128" : "DES-56", attr.agentCharSet,
                attr.agentFunctions);
    return failure.result();
}

// AES where everybody on the way has it.
void chooseCipher(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    const bool serverHas =
        sessTestFuncMap(session, ServerFunction::aes) && sessTestFuncMap(session, ServerFunction::version6_3);
    if (!serverHas && attr.mode == SessionMode::lanFree) attr.aesNotUsed = true;
    const bool aes = serverHas && (cryptoSupportedTypes() & cipher::aes128) && !attr.aesNotUsed;
    attr.clientFunctions.set(ClientFunction::aes, aes);
    attr.cipherType = aes ? cipher::aes128 : cipher::des56;
    const bool salted = aes && attr.serverFunctions.has(verb::saltedKeys);
    attr.clientFunctions.set(verb::usesSaltedKeys, salted);
    attr.clientFunctions.set(verb::usesOwnKeys, salted && attr.serverFunctions.has(verb::ownKeys));
    attr.clientFunctions.set(verb::bindsKeys, salted && !session.connection().lineKey().empty());
}

Rc takeServer(SessionObject& session, const verb::IdentifyResp& server) {
    SessionAttributes& attr = session.attr;
    attr.serverIdentVersion = server.version;
    attr.serverCharSet = server.charSet;
    attr.serverDate =
        server.funcMap.has(datesInUtc) ? localFromUtc(server.serverDateTime) : server.serverDateTime;
    if (testFlag(TEST_BUMPDAYS))
        attr.serverDate =
            dateAddDays(attr.serverDate, static_cast<std::uint32_t>(testFlagNumber(TEST_BUMPDAYS)));
    attr.serverFunctions = server.funcMap;
    session.connection().keySalt = server.salt;
    session.connection().saltIsOwn = false;
    attr.serverVersion = {server.serverVer, server.serverRel, server.serverLev, server.serverSubLev};
    const TextRules rules = rulesOf(server.charSet);
    FirstFailure failure;
    failure.note(server.serverName.read(attr.serverName, rules, longestName));
    failure.note(server.serverType.read(attr.serverType, rules, longestServerType));
    chooseCipher(session);
    traceServer("Server", attr.serverName, attr.serverType, attr.serverVersion,
                attr.cipherType == cipher::aes128 ? "AES-128" : "DES-56", attr.serverCharSet,
                attr.serverFunctions);
    return failure.result();
}

// --- Sign-on ---

char matchChar(const SessionAttributes& attr, char16_t unit) {
    std::array<std::uint8_t, 1> byte{static_cast<std::uint8_t>(unit < 0x80 ? unit : 0)};
    if (attr.idType == idType::administrator) cvtAsciiToEbcdic(attr.serverCharSet, byte);
    return static_cast<char>(byte[0]);
}

// Applications without a password must still encipher their name: with one that proves nothing.
Rc ensurePassword(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    if (session.options()->appType != ProgramType::api || attr.temporaryPassword) return {};
    attr.promptAllowed = false;
    const Rc rc = session.routines.password ? session.routines.password(session) : rc::success;
    attr.promptAllowed = true;
    if (rc != rc::noPassword) return {};
    ZAR_TRACE(TR_VERBDETAIL, "there is no password file; use temporary password\n");
    attr.temporaryPassword = true;
    return temporarySignOnPassword(attr.password);
}

std::uint8_t applType(const clientOptions& options) {
    switch (options.appType) {
        case ProgramType::api:
            return 3;
        case ProgramType::spaceManagement:
            return 2;
        default:
            return 1;
    }
}

// What the server counts for licences: 1 an application, 4 a client's machine, 2 a server's.
std::uint16_t roleBits(std::uint8_t applType, std::u16string_view osName) {
    constexpr std::u16string_view clients[] = {u"WIN:Windows 7", u"WIN:Windows Vista", u"WIN:Windows XP",
                                               u"WIN:Windows 8", u"WIN:Windows 8.1",   u"MAC:Macintosh"};
    const bool isClient = std::ranges::find(clients, osName) != std::end(clients);
    return static_cast<std::uint16_t>((applType == 3 ? 1 : 0) + (isClient ? 4 : 2));
}

// The options say which virtual machines this one backs up, or whose host it asks.
bool backsUpMachines(const clientOptions& options) {
    return !options.vmList.empty() || !options.domainVmFull.empty() || !options.domainVmFile.empty() ||
           !options.domainVcd.empty() || !options.vmcHost.empty();
}

std::u16string_view products(const clientOptions& options) {
    const bool machines = backsUpMachines(options);
    switch (options.appType) {
        case ProgramType::backup:
        case ProgramType::backupGui:
        case ProgramType::acceptor:
        case ProgramType::webClient:
        case ProgramType::javaGui:
            return machines ? u"BA,VE" : u"BA";
        default:
            return machines ? u"VE" : u"";
    }
}

std::uint16_t reqUseridAuths(SessionObject& session, std::u16string& userId) {
    const SessionAttributes& attr = session.attr;
    if (!attr.signOnWithUserId || attr.userIdKind == 1 ||
        !sessTestFuncMap(session, ServerFunction::version3_5))
        return 0;
    userId = upperNode(attr.userId);
    return allUserIdAuthorities;
}

Rc cuSignOnEnhancedPrev(SessionObject& session) {
    verb::SignOnEnhanced signOn;
    signOn.clntVersion = clientLevel.version;
    signOn.clntRelease = clientLevel.release;
    signOn.clntLevel = clientLevel.level;
    signOn.clntSubLevel = clientLevel.sublevel;
    signOn.clntOSLevel = psGetSysInfo().osLevel;
    signOn.applType = applType(*session.options());
    std::u16string userId;
    signOn.reqUseridAuths = reqUseridAuths(session, userId);
    signOn.userid = userId;
    signOn.serverAffinityID = session.attr.serverAffinityId;
    return send(session, signOn);
}

// The texts of the verb, which only points to them.
struct SignOnTexts {
    std::u16string userId, computer, address;
    std::vector<std::uint8_t> owner, platform;
    HardwareInventory hardware;
};

Rc addEncipheredNames(SessionObject& session, verb::SignOnEnhanced2& signOn, SignOnTexts& texts) {
    if (Rc rc = ensurePassword(session); rc.failed()) return rc;
    // What is enciphered under the password alone would let others guess it.
    if (usesSaltedKey(session)) {
        const Secret ticket = ticketOf(session);
        texts.owner.assign(ticket.revealBytes().begin(), ticket.revealBytes().end());
        signOn.ownerMsg = texts.owner;
        return session.routines.password ? session.routines.password(session) : Rc();
    }
    const auto& encipher = session.routines.encipherWithPassword;
    if (!encipher) return {};
    if (Rc rc = encipher(session, KeyType::owner, {}, texts.owner); rc.failed()) return rc;
    if (Rc rc = encipher(session, KeyType::platform, {}, texts.platform); rc.failed()) return rc;
    signOn.ownerMsg = texts.owner;
    signOn.platformMsg = texts.platform;
    return {};
}

void addHardware(SessionObject& session, verb::SignOnEnhanced2& signOn, HardwareInventory& hardware) {
    HardwareScan* scan = current<HardwareScan>();
    const Rc rc = scan ? scan->read(session.attr.hardwareScanDays, hardware) : rc::refused;
    signOn.pvuError = rc.ok() ? 1 : static_cast<std::uint8_t>(rc.number());
    if (rc.failed()) return;
    signOn.processorVendor = hardware.vendor;
    signOn.processorBrand = hardware.brand;
    signOn.processorType = hardware.type;
    signOn.processorModel = hardware.model;
    signOn.processorCount = hardware.processors;
    signOn.macAddress = hardware.macAddress;
    signOn.hyperVisor = hardware.hypervisor;
}

}  // namespace

Rc cuIdentify(SessionObject& session) {
    return send(session, verb::Identify());
}

Rc cuIdentifyResp(SessionObject& session) {
    ReceivedVerb verb;
    if (Rc rc = session.receiveVerb(verb); rc.failed()) return rc;
    if (verb.is<verb::GetClientInfo>()) {
        if (Rc rc = cuProcessGetClientInfo(session); rc.failed()) return rc;
        if (Rc rc = session.receiveVerb(verb); rc.failed()) return rc;
    }
    if (verb::SAIdentifyResp agent; verb.is<verb::SAIdentifyResp>()) {
        if (Rc rc = verb.read(agent); rc.failed()) return rc;
        if (Rc rc = takeAgent(session.attr, agent); rc.failed()) return rc;
        if (Rc rc = session.receiveVerb(verb); rc.failed()) return rc;
    }
    verb::IdentifyResp server;
    if (verb.read(server).failed()) return refuseVerb(session, verb, verb::IdentifyResp::code);
    return takeServer(session, server);
}

Rc cuSignOn(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    const Options options = session.options();
    const bool sendsOwner = isNas(attr) || (options->passwordAccess == PasswordAccess::prompt &&
                                            options->appType == ProgramType::api);
    if (!sendsOwner) attr.names.setOwner(u"");

    verb::SignOn signOn;
    signOn.version = attr.idType == idType::administrator ? 103 : 102;
    signOn.platform = attr.platform;
    signOn.sessType = attr.sessionType;
    signOn.idType = attr.idType;
    const std::u16string id = upperNode(attr.names.node());
    signOn.id = id;
    signOn.owner = attr.names.owner();
    signOn.matchMethod = attr.matchMethod;
    signOn.language = attr.language;
    signOn.anyMatchChar = matchChar(attr, attr.anyMatchChar);
    signOn.exactMatchChar = matchChar(attr, attr.exactMatchChar);
    signOn.funcMap = attr.clientFunctions;
    if (!attr.largeVerbs) signOn.funcMap.set(ClientFunction::extendedData, false);
    // Who stands between two ends passes verbs on as they are.
    const bool packs = attr.serverFunctions.has(verb::packsVerbs) && attr.mode != SessionMode::lanFree;
    signOn.funcMap.set(verb::takesPackedVerbs, packs);
    signOn.funcMap.set(verb::takesPackedData, packs && options->compression);
    const Rc rc = send(session, signOn);
    session.connection().packs = packs;
    return rc;
}

Rc cuSignOnEnhanced(SessionObject& session) {
    if (!sessTestFuncMap(session, ServerFunction::signOnEnhanced2)) return cuSignOnEnhancedPrev(session);
    SessionAttributes& attr = session.attr;
    const Options options = session.options();
    const SystemInfo& machine = psGetSysInfo();
    SignOnTexts texts;

    verb::SignOnEnhanced2 signOn;
    signOn.clntVersion = clientLevel.version;
    signOn.clntRelease = clientLevel.release;
    signOn.clntLevel = clientLevel.level;
    signOn.clntSubLevel = clientLevel.sublevel;
    signOn.clntOSLevel = machine.osLevel;
    signOn.applType = applType(*options);
    signOn.reqUseridAuths = reqUseridAuths(session, texts.userId);
    signOn.userid = texts.userId;
    signOn.serverAffinityID = attr.serverAffinityId;
    if (!options->virtualNodeName && !isNas(attr)) {
        texts.computer = computerName();
        signOn.tcpipName = texts.computer;
        if (attr.commMethod == CommMethod::tcpip || attr.commMethod == CommMethod::v6Tcpip) {
            texts.address = session.connection().ownAddress();
            signOn.tcpipAddr = texts.address;
        }
        if (machine.guid != MachineGuid()) signOn.guid = machine.guid;
    }
    if (sessTestFuncMap(session, ServerFunction::version6_2)) {
        signOn.version = 2;
        signOn.procArchitecture = machine.szArchitecture;
        signOn.clntOSName = machine.szOsLevelName;
        if (attr.sendParentAffinity) signOn.parentAffinityID = attr.parentAffinityId;
    }
    if (sessTestFuncMap(session, ServerFunction::version6_3) && !isNas(attr)) {
        signOn.version = 3;
        if (Rc rc = addEncipheredNames(session, signOn, texts); rc.failed()) return rc;
        addHardware(session, signOn, texts.hardware);
        signOn.clientInfoBitMask = roleBits(signOn.applType, machine.szOsLevelName);
        signOn.clntProducts = products(*options);
    }
    if (sessTestFuncMap(session, ServerFunction::version7_1)) {
        signOn.version = 4;
        signOn.clntReplMode = !attr.onFailoverServer ? 1 : options->forceFailover ? 3 : 2;
        signOn.applicationVersion = attr.clientVersion.version;
        signOn.applicationRelease = attr.clientVersion.release;
        signOn.applicationLevel = attr.clientVersion.level;
        signOn.applicationSubLevel = attr.clientVersion.sublevel;
    }
    return send(session, signOn);
}

// A parent session that is told to reconnect has signed on all the same.
static Rc resultOf(SessionAttributes& attr, std::uint8_t code) {
    if (code == signOnResult::accepted) return {};
    if (code == signOnResult::reconnect && !attr.child) {
        attr.toldToReconnect = true;
        return {};
    }
    ZAR_TRACE(TR_SESSION, "Server rejected session; result code: %d\n", refusalBase + code);
    return refusalBase + code;
}

Rc cuSignOnResp(SessionObject& session) {
    Received<verb::SignOnResp> received;
    if (Rc rc = receive(session, received); rc.failed()) return rc;
    SessionAttributes& attr = session.attr;
    const verb::SignOnResp& response = *received;
    if (Rc rc = response.platform.read(attr.storedPlatform, session.textRules(), longestPlatform);
        rc.failed())
        return rc;
    CommObject& line = session.connection();
    if (response.ownSalt.size() == line.keySalt.size() && usesOwnKeys(session)) {
        std::ranges::copy(response.ownSalt, line.keySalt.begin());
        line.saltIsOwn = true;
    }
    attr.registration = response.regMethod;
    attr.compression = response.compression;
    attr.encryption = response.encryption;
    attr.archiveDelete = response.archDel;
    attr.backupDelete = response.backDel;
    attr.disasterBackupDelete = response.disasterBackDel;
    attr.authenticationRequired = response.authentication;
    attr.txnGroupLimit = response.txnGroupLimit;
    const Rc result = resultOf(attr, response.resultCode);
    if (result.failed()) attr.serverAffinityId = attr.proxyOperation = 0;
    return result;
}

Rc cuSignOnEResp(SessionObject& session) {
    Received<verb::SignOnEResp> received;
    if (Rc rc = receive(session, received); rc.failed()) return rc;
    SessionAttributes& attr = session.attr;
    const verb::SignOnEResp& response = *received;

    const bool takesParent = attr.takeParentAffinity || session.options()->appType == ProgramType::api;
    if (response.version >= 1 && takesParent && attr.sessionType != sessionType::nodeUpdate)
        attr.parentAffinityId = response.parentAffinityID;
    const bool version5_1 = sessTestFuncMap(session, ServerFunction::version5_1);
    if (version5_1) attr.crcProtocol = crcProtocolOf(response.protocol);
    attr.maxMountPoints = version5_1 ? response.maxNumMP : mountPointsUnknown;
    attr.adminAuthority = 2;
    if (sessTestFuncMap(session, ServerFunction::version3_5)) {
        if (attr.userIdKind != 1) attr.adminAuthority = response.useridAuths;
        if (attr.serverAffinityId == 0) attr.serverAffinityId = response.serverAffinityID;
    }
    attr.autoFsRename = sessIsUnicodeEnabled(session) ? response.autofsrename : 2;
    attr.hardwareScanDays = neverScanned;
    if (response.version >= 2)
        attr.hardwareScanDays = testFlag(TEST_HBJSCAN_EXPIRATION)
                                    ? static_cast<std::uint16_t>(testFlagNumber(TEST_HBJSCAN_EXPIRATION))
                                    : response.hbjRefreshDays;
    if (HardwareScan* scan = current<HardwareScan>()) scan->refresh(attr.hardwareScanDays);
    if (!response.eventVector.empty()) sessSetEventVector(session, response.eventVector);
    attr.commTimeout = response.commTimeout;
    attr.subfileBackup = response.subfileBackup;
    if (response.version >= 3)
        if (Rc rc = cuSignOnERespV3(session, response); rc.failed()) return rc;
    return resultOf(attr, response.resultCode);
}

}  // namespace zar
