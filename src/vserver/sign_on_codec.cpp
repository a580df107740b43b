#include "vserver/sign_on_codec.h"

#include <span>
#include <vector>

#include "base/dates.h"
#include "base/trace.h"
#include "platform/text.h"
#include "session/password_cipher.h"
#include "wire/command_answer.h"

namespace zar {
namespace {

void convert(char& letter, std::uint8_t from, std::uint8_t to) {
    cuConvertCharSet(from, to, {reinterpret_cast<std::uint8_t*>(&letter), 1});
}

}  // namespace

Rc vscuGetSignOn(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                 Parsed<verb::SignOn>& request) {
    if (const Rc rc = request.read(verb, session.textRules()); rc.failed()) return rc;
    convert(request->anyMatchChar, request.rules.serverCharSet, CS_ASCII);
    convert(request->exactMatchChar, request.rules.serverCharSet, CS_ASCII);
    return {};
}

Rc vscuGetSignOnEnhanced2(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                          Parsed<verb::SignOnEnhanced2>& request) {
    constexpr std::size_t longestOwner = 80, longestPlatform = 116;
    if (const Rc rc = request.read(verb, session.textRules()); rc.failed()) return rc;
    const bool fits =
        request->ownerMsg.size() <= longestOwner && request->platformMsg.size() <= longestPlatform;
    return fits ? rc::success : rc::outOfSequence;
}

Rc vscuSendIdentifyResp(QzcVirtualServerSession& session) {
    verb::IdentifyResp identity;
    identity.serverDateTime = dateGetCurrent();
    identity.serverName = std::string_view("Virtual Server");
    identity.serverType = std::string_view("Virtual Platform");
    identity.serverVer = 7;
    identity.serverRel = 1;
    identity.serverLev = 4;
    identity.funcMap = session.signedOn.functions;
    return send(session, identity);
}

Rc vsuSendSignOnResp(QzcVirtualServerSession& session, std::uint8_t authentication, std::uint8_t resultCode) {
    verb::SignOnResp answer;
    answer.platform = std::string_view("null_platform");
    answer.resultCode = resultCode;
    answer.regMethod = 2;
    answer.compression = answer.encryption = 3;  // as the client likes
    answer.archDel = 1;
    answer.backDel = answer.disasterBackDel = 2;
    answer.authentication = authentication;
    answer.txnGroupLimit = 40;
    return send(session, answer);
}

Rc vsuSendSignOnEnhancedResp(QzcVirtualServerSession& session, std::uint8_t resultCode) {
    verb::SignOnEResp answer;
    answer.version = 0;
    answer.resultCode = resultCode;
    answer.commTimeout = 60000;
    answer.useridAuths = 0xFFFF;
    return send(session, answer);
}

Rc vscuSendAuthResult(QzcVirtualServerSession& session, const dsDate& lastAccess, std::uint8_t resultCode) {
    verb::AuthResult answer;
    answer.lastAccess = lastAccess;
    answer.resultCode = resultCode;
    return send(session, answer);
}

Rc vscuSendAuthResultEx(QzcVirtualServerSession& session, const dsDate& lastAccessNode,
                        const dsDate& lastAccessUserid, std::uint8_t resultCodeNode,
                        std::uint8_t resultCodeUserid) {
    verb::AuthResultEx answer;
    answer.lastAccessNode = lastAccessNode;
    answer.lastAccessUserid = lastAccessUserid;
    answer.resultCodeNode = resultCodeNode;
    answer.resultCodeUserid = resultCodeUserid;
    return send(session, answer);
}

Rc vscuSendSignOnAsAdminResp(QzcVirtualServerSession& session) {
    verb::SignOnAsAdminResp answer;
    answer.authority = 3;
    answer.authentication = 1;
    return send(session, answer);
}

Rc vscuGetAdmCmd(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                 Parsed<verb::AdmCmd>& request, Secret& command) {
    if (const Rc rc = request.read(verb, session.textRules()); rc.failed()) return rc;
    if (session.commandsEnciphered)
        return sessionCipher(CipherMode::decrypt, session.signedOn.cipherType, session.signedOn.key,
                             request->command.bytes, command);
    command = request->command.secret();
    return {};
}

namespace {

Rc sendRecord(QzcVirtualServerSession& session, AnswerRecord kind, std::uint16_t number, ByteView rest) {
    std::vector<std::uint8_t> record(3 + rest.size());
    ByteWriter writer(record);
    writer.u8(static_cast<std::uint8_t>(kind));
    writer.u16(number);
    writer.put(rest);
    verb::AdmCmdResp answer;
    answer.piece = record;
    return send(session, answer);  // refuses what its length can't say
}

}  // namespace

Rc vscuSendAdmCmdResp(QzcVirtualServerSession& session, std::u16string_view line) {
    const std::string text = toUtf8(line);
    return sendRecord(session, AnswerRecord::text, static_cast<std::uint16_t>(text.size()),
                      {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

Rc vscuSendAdmCmdResp(QzcVirtualServerSession& session, std::uint16_t result) {
    static constexpr std::uint8_t noLinesLeftOut[4] = {};
    return sendRecord(session, AnswerRecord::end, result, noLinesLeftOut);
}

Rc vscuGetIdentifyResp(QzcVirtualServerSession& session, Parsed<verb::IdentifyResp>& answer) {
    if (const Rc rc = answer.receive(session); rc.failed()) return rc;
    answer.rules.serverCharSet = session.line().text.serverCharSet = answer->charSet;
    session.peerFunctions = answer->funcMap;
    return {};
}

Rc vscuSendSAIdentifyResponse(QzcVirtualServerSession& session, const verb::IdentifyResp& agent,
                              std::u16string_view agentSslInfo) {
    constexpr std::size_t longestName = 64, longestType = 32;
    if (agent.serverName.wire().size() > longestName || agent.serverType.wire().size() > longestType)
        return rc::outOfSequence;
    verb::SAIdentifyResp answer;
    answer.version = agent.version;
    answer.charSet = agent.charSet;
    answer.serverDateTime = agent.serverDateTime;
    answer.serverName.setWire(agent.serverName.wire());
    answer.serverType.setWire(agent.serverType.wire());
    answer.serverVer = agent.serverVer;
    answer.serverRel = agent.serverRel;
    answer.serverLev = agent.serverLev;
    answer.serverSubLev = agent.serverSubLev;
    answer.funcMap = agent.funcMap;
    answer.SASSLInfo = agentSslInfo;
    return send(session, answer);
}

Rc vscuSendSignOn(QzcVirtualServerSession& session, verb::SignOn signOn, std::u16string id) {
    constexpr std::uint8_t administrator = 1;
    cuUpperNameW(id);
    signOn.id = std::u16string_view(id);
    if (signOn.idType == administrator) {
        convert(signOn.anyMatchChar, CS_ASCII, session.textRules().serverCharSet);
        convert(signOn.exactMatchChar, CS_ASCII, session.textRules().serverCharSet);
    }
    return send(session, signOn);
}

Rc vscuSendSignOnEnhanced2(QzcVirtualServerSession& session, verb::SignOnEnhanced2 signOn,
                           std::u16string userid) {
    signOn.version = session.peerFunctions.has(ServerFunction::version7_1)   ? 4
                     : session.peerFunctions.has(ServerFunction::version6_3) ? 3
                                                                             : 2;
    ZAR_TRACE(TR_SESSION, "vscuSendSignOnEnhanced2: SignOnEnhanced2Version = %d", signOn.version);
    cuUpperNameW(userid);
    signOn.userid = std::u16string_view(userid);
    return send(session, signOn);
}

}  // namespace zar
