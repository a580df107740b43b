#include "vserver/sign_on_codec.h"

#include <span>
#include <vector>

#include "base/text/dates.h"
#include "options/codes.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "session/sign_on/password_cipher.h"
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

void fillIn(verb::IdentifyResp& identity) {
    identity.serverDateTime = dateGetCurrent();
    identity.serverName = std::string_view("Virtual Server");
    identity.serverType = std::string_view("Virtual Platform");
    identity.serverVer = 7;
    identity.serverRel = 1;
    identity.serverLev = 4;
}

void fillIn(verb::SignOnResp& answer) {
    answer.platform = std::string_view("null_platform");
    answer.regMethod = 2;
    answer.compression = answer.encryption = 3;  // as the client likes
    answer.archDel = 1;
    answer.backDel = answer.disasterBackDel = 2;
    answer.txnGroupLimit = 40;
}

void fillIn(verb::SignOnEResp& answer) {
    answer.version = 0;
    answer.commTimeout = 60000;
    answer.useridAuths = 0xFFFF;
}

Rc vscuSendIdentifyResp(QzcVirtualServerSession& session) {
    verb::IdentifyResp identity;
    fillIn(identity);
    identity.funcMap = session.signedOn.functions;
    return send(session, identity);
}

Rc vsuSendSignOnResp(QzcVirtualServerSession& session, std::uint8_t authentication, std::uint8_t resultCode) {
    verb::SignOnResp answer;
    fillIn(answer);
    answer.resultCode = resultCode;
    answer.authentication = authentication;
    return send(session, answer);
}

Rc vsuSendSignOnEnhancedResp(QzcVirtualServerSession& session, std::uint8_t resultCode) {
    verb::SignOnEResp answer;
    fillIn(answer);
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

Rc vscuSendSAIdentifyResponse(QzcVirtualServerSession& session, const verb::IdentifyResp& agent,
                              std::u16string_view serverSslInfo, std::u16string_view agentSslInfo) {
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
    answer.sslInfo = serverSslInfo;
    answer.SASSLInfo = agentSslInfo;
    return send(session, answer);
}

}  // namespace zar
