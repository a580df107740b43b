/*
 * Lets a session act for another node, asks the server about such nodes and registers the address
 * where a client listens. Beginning and ending only send their verb; cuProxyNodeOpResp has to
 * follow to read the answer and bring the session's attributes up to date. A query is also just
 * sent, and its answers are then fetched one by one through an AnswerLoop. cuRegisterCad instead
 * runs a whole transaction by itself.
 */
#include "session/sign_on/proxy_nodes.h"

#include "base/trace/trace.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "wire/proxy_verbs.h"

namespace zar {
namespace {

constexpr int refusalBase = 5701;
constexpr std::size_t longestPlatform = 16, longestNode = 64, longestAddress = 8192;

}  // namespace

Rc cuProxyNodeBegin(SessionObject& session, std::u16string_view node) {
    ZAR_TRACE(TR_PROXY_DETAIL, "Sending a ProxyNodeBegin verb: targetNode = %s current platform = %s\n", node,
              session.attr.platform);
    const std::u16string target = upperNode(node);
    verb::ProxyNodeBegin begin;
    begin.targetNode = target;
    begin.platform = session.attr.platform;
    // Hands back the value that the last cuProxyNodeOpResp put into proxyOperation.
    begin.serverAffinityID = session.attr.proxyOperation;
    return send(session, begin);
}

Rc cuProxyNodeEnd(SessionObject& session) {
    ZAR_TRACE(TR_PROXY_DETAIL, "Sending a ProxyNodeEnd verb.\n");
    return send(session, verb::ProxyNodeEnd());
}

Rc cuProxyNodeOpResp(SessionObject& session) {
    Received<verb::ProxyNodeOpResp> received;
    if (Rc rc = receive(session, received); rc.failed()) return rc;
    const verb::ProxyNodeOpResp& answer = *received;
    // A refusal with code 3 comes back as 5704, and the attributes stay as they were.
    if (answer.opRc != 0) return refusalBase + answer.opRc;

    SessionAttributes& attr = session.attr;
    // Read before the plain fields, as it can fail: a bad platform then leaves all those below
    // unchanged.
    if (Rc rc = answer.platform.read(attr.storedPlatform, session.textRules(), longestPlatform); rc.failed())
        return rc;
    attr.proxyOperation = answer.serverAffinityID;
    attr.compression = answer.compression;
    attr.encryption = answer.encryption;
    attr.archiveDelete = answer.archDel;
    attr.backupDelete = answer.backDel;
    attr.disasterBackupDelete = answer.disasterBackDel;
    attr.txnGroupLimit = answer.txnGroupLimit;
    attr.subfileBackup = answer.subfileBackup;
    attr.autoFsRename = answer.autofsrename;
    attr.maxMountPoints = answer.maxNumMP;
    attr.crcProtocol = crcProtocolOf(answer.protocol);
    attr.dedupAllowed = answer.distDedup;
    // An empty vector leaves the session with the events it has.
    if (!answer.eventVector.empty()) sessSetEventVector(session, answer.eventVector);
    return {};
}

Rc cuProxyQry(SessionObject& session, std::uint8_t type, std::u16string_view node) {
    ZAR_TRACE(TR_PROXY_DETAIL, "Sending a ProxyNodeQry verb: targetNode = %s qryType = %d\n", node, type);
    const std::u16string target = upperNode(node);
    verb::ProxyNodeQry query;
    query.qryType = type;
    query.targetNode = target;
    return send(session, query);
}

Rc cuProxyNodeQryResp(AnswerLoop& answers, ProxyNode& node) {
    verb::ProxyNodeQryResp answer;
    // Also passes on the code that ends the caller's loop; node is not touched then.
    if (Rc rc = answers.next(answer); rc.failed()) return rc;
    if (answer.opRc != 0) return refusalBase + answer.opRc;
    const TextRules rules = answers.textRules();
    // All four fields are read even if one of them fails, so node may be partly filled when an
    // error comes back.
    FirstFailure failure;
    failure.note(answer.authTargetNode.read(node.target, rules, longestNode));
    failure.note(answer.peerTargetNode.read(node.peer, rules, longestNode));
    failure.note(answer.hlAddress.read(node.hlAddress, rules, longestAddress));
    failure.note(answer.llAddress.read(node.llAddress, rules, longestAddress));
    return failure.result();
}

Rc cuRegisterCad(SessionObject& session, std::u16string_view hlAddress, std::u16string_view llAddress,
                 std::uint32_t& serverRc) {
    if (Rc rc = cuBeginTxn(session); rc.failed()) return rc;
    const std::u16string hl = upperNode(hlAddress), ll = upperNode(llAddress);
    verb::RegisterCad address;
    address.hlAddress = hl;
    address.llAddress = ll;
    Received<verb::RegisterCadResp> answer;
    if (Rc rc = ask(session, address, answer); rc.failed()) return rc;
    // Success of this function speaks for the exchange alone, so callers must look at serverRc
    // too. If the transaction or the request fails earlier, serverRc is not set.
    serverRc = answer->opRC;
    ServerVote ignored;
    return cuGetEndTxn(session, ignored);
}

}  // namespace zar
