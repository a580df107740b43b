/*
 * Turns the caller's structures into verbs for the server, and the answers back into structures.
 * Steps with a single answer are a send and its own receive, with no transaction begun here; lists
 * and the cancel begin one through sendQuery. List entries come through nextAnswer, one for each
 * call, and single answers through receiveAnswer, and both check the verb's version before its
 * other fields are read. Results are written on success only, so a caller has to look at the Rc
 * first. Nothing is kept here between calls: the session, the AnswerLoop and the caller's token
 * connect them.
 */
#include "verbs/remote_operations.h"

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "system/codes.h"
#include "verbs/query_transaction.h"
#include "verbs/server_names.h"
#include "wire/remote_op_verbs.h"

namespace zar {
namespace {

constexpr std::uint16_t answerVersion = 1;

OperationObject takeObject(const Text<VF_FS>& fsName, const Text<VF_HL>& hl, const Text<VF_LL>& ll,
                           const TextRules& rules) {
    return {fsName.text(rules), hl.text(rules), ll.text(rules)};
}

// What the answer to a definition and an entry of a list have in common.
ServerOperation takeOperation(const auto& answer, const TextRules& rules) {
    // Starts from an empty operation, so the fields that this function doesn't fill, such as
    // abortReason or bytesMoved, stay 0 until the caller sets them.
    ServerOperation operation;
    operation.token.assign(answer.procToken.begin(), answer.procToken.end());
    operation.processId = answer.processID;
    operation.startTime = answer.procStartTime;
    operation.moverType = answer.remoteMoverType;
    operation.operationType = answer.operationType;
    operation.source = takeObject(answer.sourceFsName, answer.sourceHL, answer.sourceLL, rules);
    operation.destination = takeObject(answer.destFsName, answer.destHL, answer.destLL, rules);
    operation.totalBytes = answer.totalBytesInOp;
    operation.nodeName = answer.nodeName.text(rules);
    operation.initiatingAdmin = answer.initiatingAdmin.text(rules);
    operation.status = answer.status;
    operation.valuesToIgnore = answer.valuesToIgnore;
    return operation;
}

// The next answer of a list, in the one version that there is.
template <class Verb>
Rc nextAnswer(AnswerLoop& answers, const char* receiver, Verb& answer) {
    Rc rc = answers.next(answer);
    // The version has to match exactly, and is looked at only when an answer came. Whichever of
    // the two calls gives outOfSequence, the caller sees rc::unexpected, as for a list entry of
    // version 2.
    if (rc.ok() && answer.verbVersion != answerVersion) rc = answers.refuse(Verb::code);
    if (rc == rc::outOfSequence) return rc::unexpected;
    // Positive numbers are logged as the server's reasons for ending the transaction. The end of
    // the list and a search without a match are ordinary and stay out of the log, but they are
    // returned like the others.
    if (rc.number() > 0 && rc != rc::finished && rc != Rc(abortReason::noMatch))
        (void)errorLogWrite(formatNarrow("%s: Server aborted txn, reason: %u\n", receiver, rc));
    return rc;
}

// The answer to a question that has only one.
template <class Verb>
Rc receiveAnswer(SessionObject& session, const char* receiver, std::uint16_t version,
                 Received<Verb>& answer) {
    if (Rc rc = receive(session, answer); rc.failed()) {
        (void)errorLogWrite(formatNarrow("%s: Received rc: %d from sessRecvVerb\n", receiver, rc));
        return rc;
    }
    // A minimum, unlike in a list: where 2 is asked for, an answer of version 1 is unexpected and
    // one of version 3 passes.
    return answer->verbVersion < version ? rc::unexpected : rc::success;
}

template <class Verb>
Rc sendNamed(SessionObject& session, Verb verb, const char* function) {
    ZAR_TRACE(TR_ENTER, "=========> Entering %s()\n", function);
    return reportSend(send(session, verb), function, Verb::code);
}
template <class Verb>
Rc sendQuestion(SessionObject& session, Verb verb, const char* function) {
    ZAR_TRACE(TR_ENTER, "=========> Entering %s()\n", function);
    return reportSend(sendQuery(session, verb), function, Verb::code);
}

}  // namespace

// --- Defining one ---

Rc cuSendRemoteOpInit(SessionObject& session, const ServerOperationStart& start) {
    // Pool and node go out in upper case: p and n are sent as 50 and 4E.
    const std::u16string pool = upperNode(start.destinationPool), node = upperNode(start.node);
    verb::RemoteOpInit verb;
    verb.verbVersion = sessTestFuncMap(session, ServerFunction::nas) ? 1 : 2;
    verb.remoteMoverType = start.moverType;
    verb.operation = start.operation;
    verb.mountWait = start.mountWait;
    verb.destinationPool = pool;
    verb.nodeName = node;
    verb.diskList = start.diskList;
    return sendNamed(session, verb, "cuSendRemoteOpInit");
}

Rc cuGetRemoteOpInitResp(SessionObject& session, std::uint16_t& resultCode) {
    // version5_1 is tested first, so a server with both functions has to answer in version 2 at
    // least, and one with nas alone in version 1. With neither, 0 lets every version through, as
    // no unsigned number is below it.
    const std::uint16_t version = sessTestFuncMap(session, ServerFunction::version5_1) ? 2
                                  : sessTestFuncMap(session, ServerFunction::nas)      ? 1
                                                                                       : 0;
    Received<verb::RemoteOpInitResp> answer;
    if (Rc rc = receiveAnswer(session, "cuGetRemoteOpInitResp", version, answer); rc.failed()) return rc;
    // The server's result goes to the caller unjudged: the Rc is a success whatever its value.
    resultCode = answer->resultCode;
    return {};
}

Rc cuSendRemoteRefNDMPBck(SessionObject& session) {
    return sendNamed(session, verb::RemoteRefNDMPBck(), "cuSendRemoteRefNDMPBck");
}

Rc cuSendRemoteRefNDMPRst(SessionObject& session, const OperationObject& destination) {
    verb::RemoteRefNDMPRst verb;
    verb.destFsName = destination.fsName;
    verb.destHL = destination.hl;
    verb.destLL = destination.ll;
    return sendNamed(session, verb, "cuSendRemoteRefNDMPRst");
}

Rc cuSendRemoteDataRef(SessionObject& session, ByteView extentList) {
    verb::RemoteDataRef verb;
    verb.extentList = extentList;
    return sendNamed(session, verb, "cuSendRemoteDataRef");
}

Rc cuSendRemoteOpEndDef(SessionObject& session, std::u16string_view node) {
    const std::u16string name = upperNode(node);
    verb::RemoteOpEndDef verb;
    verb.nodeName = name;
    return sendNamed(session, verb, "cuSendRemoteOpEndDef");
}

Rc cuGetRemoteOpEndDefResp(SessionObject& session, ServerOperation& operation) {
    Received<verb::RemoteOpEndDefResp> answer;
    if (Rc rc = receiveAnswer(session, "cuGetRemoteOpEndDefResp", answerVersion, answer); rc.failed())
        return rc;
    operation = takeOperation(*answer, session.textRules().with(Unicode::byMarker));
    // Read here and not in takeOperation, which list entries share: their receiver takes no
    // reason.
    operation.abortReason = answer->abortReasonCode;
    return {};
}

// --- While it runs ---

Rc cuSendRemoteOpProgress(SessionObject& session, const OperationToken& token) {
    verb::RemoteOpProgress verb;
    verb.procToken = token;
    return sendNamed(session, verb, "cuSendRemoteOpProgress");
}

Rc cuGetRemoteOpProgressResp(SessionObject& session, OperationProgress& progress) {
    Received<verb::RemoteOpProgressResp> answer;
    if (Rc rc = receiveAnswer(session, "cuGetRemoteOpProgressResp", answerVersion, answer); rc.failed())
        return rc;
    // This also puts askAgainAfter back to 3, so a structure reused from one question to the next
    // doesn't keep an older delay.
    progress = {};
    progress.processId = answer->processID;
    progress.endTime = answer->procEndTime;
    progress.elapsedTime = answer->elapsedTime;
    progress.bytesMoved = answer->bytesMoved;
    progress.status = answer->status;
    progress.abortReason = answer->abortReasonCode;
    progress.percentComplete = answer->percentComplete;
    // With version5_2 a delay of 20 in the answer is passed on. Without it the field is ignored
    // and the 3 seconds remain.
    if (sessTestFuncMap(session, ServerFunction::version5_2)) progress.askAgainAfter = answer->statusQryDelay;
    return {};
}

Rc cuRemoteOpCancel(SessionObject& session, const OperationToken& token) {
    verb::RemoteOpCancel verb;
    verb.procToken = token;
    // Uses sendQuery for the transaction that it begins, though no answer verb is read: what is
    // read next is the transaction's end.
    if (Rc rc = sendQuery(session, verb); rc.failed()) return reportSend(rc, "cuRemoteOpCancel", verb.code);
    ServerVote answer;  // the server ends this transaction
    if (Rc rc = cuGetEndTxn(session, answer); rc.failed()) {
        (void)errorLogWrite(
            formatNarrow("cuRemoteOpCancel: Received rc: %d trying to read a EndTxn verb\n", rc));
        return rc;
    }
    // The end was received, but the server may still have said no: an abort with reason 7 comes
    // back as Rc(7).
    return answer.result();
}

// --- Lists ---

Rc cuSendRemoteOpQry(SessionObject& session, std::u16string_view nodes, std::uint8_t moverType) {
    const std::u16string name = upperNode(nodes);
    verb::RemoteOpQry verb;
    verb.nodeName = name;
    verb.remoteMoverType = moverType;
    return sendQuestion(session, verb, "cuSendRemoteOpQry");
}

Rc cuGetQryRemoteQryResp(AnswerLoop& answers, SessionObject& session, ServerOperation& operation) {
    verb::RemoteOpQryResp answer;
    // At the end of the list `operation` still holds the entry before, so the caller must see
    // rc::finished before using it.
    if (Rc rc = nextAnswer(answers, "cuGetRemoteOpQryResp", answer); rc.failed()) return rc;
    operation = takeOperation(answer, session.textRules().with(Unicode::byMarker));
    operation.elapsedTime = answer.elapsedTime;
    operation.bytesMoved = answer.bytesMoved;
    operation.percentComplete = answer.percentComplete;
    return {};
}

Rc cuSendQryAuthNodes(SessionObject& session, std::uint8_t nodeType) {
    verb::QryAuthNodes verb;
    verb.nodeType = nodeType;
    return sendQuestion(session, verb, "cuSendQryAuthNodes");
}

Rc cuGetQryAuthNodesResp(AnswerLoop& answers, SessionObject& session, AuthorizedNode& node) {
    verb::QryAuthNodesResp answer;
    if (Rc rc = nextAnswer(answers, "cuGetQryAuthNodesResp", answer); rc.failed()) return rc;
    const TextRules rules = session.textRules().with(Unicode::byMarker);
    // The order is that of AuthorizedNode's members. Both day counts have the same type, so
    // swapping them would still compile. A locked byte other than 1 counts as not locked.
    node = {answer.nodeName.text(rules), answer.platform.text(rules), answer.policyDomain.text(rules),
            answer.daysSinceLastAccess,  answer.daysSincePasswordSet, answer.locked == 1};
    return {};
}

Rc cuSendQryRemoteFS(SessionObject& session, std::u16string_view node) {
    const std::u16string name = upperNode(node);
    verb::QryRemoteFS verb;
    verb.nodeName = name;
    return sendQuestion(session, verb, "cuSendQryRemoteFS");
}

Rc cuGetQryRemoteFSResp(AnswerLoop& answers, SessionObject& session, RemoteFileSpace& fileSpace) {
    verb::QryRemoteFSResp answer;
    if (Rc rc = nextAnswer(answers, "cuGetQryRemoteFSResp", answer); rc.failed()) return rc;
    const TextRules rules = session.textRules().with(Unicode::byMarker);
    // Filled by position as well: capacity stands before occupancy, and both are 64-bit numbers.
    fileSpace = {answer.fsName.text(rules), answer.fsType.text(rules), answer.capacity, answer.occupancy};
    return {};
}

}  // namespace zar
