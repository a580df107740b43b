/*
 * Sends the verbs that begin, end and confirm transactions, and turns the peer's answers into
 * results. A Transaction remembers whether it is open: begin() sets that, and end(), abort() and
 * the destructor all close it on one path, which picks the end verb by what the server can do. The
 * functions for single verbs keep no such state, so who calls them has to see to the order
 * himself.
 */
#include "session/conversation/transaction.h"

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "wire/transaction_verbs.h"

namespace zar {

Rc voteResult(Vote vote, std::uint16_t reason) {
    // A reason that comes with a commit is ignored.
    if (vote == Vote::commit) return {};
    return reason != 0 ? Rc(reason) : rc::serverAborted;
}

// --- Transaction ---

Transaction::~Transaction() {
    // Nobody is left to take the result. An abort needs a session that is still signed on.
    if (open_ && session_.isSignedOn()) (void)abort();
}

Rc Transaction::begin() {
    const Rc rc = cuBeginTxn(session_);
    // After a begin that failed, the destructor has nothing to abort.
    open_ = rc.ok();
    return rc;
}

Rc Transaction::begin(std::uint64_t bytes, std::uint8_t filesOnly) {
    const Rc rc = cuBeginTxnEnhanced(session_, bytes, filesOnly);
    open_ = rc.ok();
    return rc;
}

Rc Transaction::end() {
    return end(Vote::commit, 0);
}

Rc Transaction::abort(std::uint16_t reason) {
    return end(Vote::abort, reason);
}

Rc Transaction::end(Vote vote, std::uint16_t reason) {
    // Before the asking, so that the destructor sends no second end when that fails.
    open_ = false;
    // Only the longer verb brings the number of a new group's leader.
    const auto ask = sessTestFuncMap(session_, ServerFunction::version5_1) ? cuEndTxnEnhanced : cuEndTxn;
    if (const Rc rc = ask(session_, vote, reason, answer_); rc.failed()) return rc;
    // An abort has succeeded once the server has answered, whatever it votes.
    return vote == Vote::commit ? answer_.result() : rc::success;
}

// --- Verbs ---

Rc cuBeginTxn(VerbParty& party) {
    // No answer is awaited here, so success only means that the verb could be sent.
    return send(party, verb::BeginTxn());
}

Rc cuBeginTxnEnhanced(SessionObject& session, std::uint64_t bytes, std::uint8_t filesOnly) {
    verb::BeginTxnEnhanced begin;
    begin.txnBytes = bytes;
    // For other servers the field keeps its default, and the caller's value is dropped.
    if (sessTestFuncMap(session, ServerFunction::version3_7_4)) begin.txnFilesOnly = filesOnly;
    return send(session, begin);
}

Rc cuEndTxn(SessionObject& session, Vote vote, std::uint16_t reason, ServerVote& answer) {
    // Such servers get the longer verb even from those who ask for the short one.
    if (sessTestFuncMap(session, ServerFunction::version6_2))
        return cuEndTxnEnhanced(session, vote, reason, answer);
    verb::EndTxn end;
    end.vote = vote;
    end.abortReasonCode = static_cast<std::uint8_t>(reason);
    if (Rc rc = send(session, end); rc.failed()) return rc;
    return cuGetEndTxn(session, answer);
}

Rc cuEndTxnEnhanced(SessionObject& session, Vote vote, std::uint16_t reason, ServerVote& answer) {
    // Nothing has been sent yet when this fails.
    if (!sessTestFuncMap(session, ServerFunction::version5_1)) return rc::serverTooOld;
    verb::EndTxnEnhanced end;
    end.vote = vote;
    end.abortReasonCode = reason;
    Received<verb::EndTxnEnhanced> received;
    if (Rc rc = ask(session, end, received); rc.failed()) return rc;
    answer = {received->vote, received->abortReasonCode, static_cast<Vote>(received->deferredVote),
              received->deferredAbortReasonCode, received->grpLeader};
    return {};
}

Rc cuGetEndTxn(VerbParty& party, ServerVote& answer) {
    Received<verb::EndTxn> received;
    if (Rc rc = receive(party, received); rc.failed()) return rc;
    // Replaces the whole vote: the deferred vote and the group leader of an earlier answer go back
    // to their defaults.
    answer = {received->vote, received->abortReasonCode};
    return {};
}

Rc cuConfirm(VerbParty& party) {
    Received<verb::ConfirmResp> answer;
    // A conversation that fails keeps its own code, apart from rc::notConfirmed, which stands for
    // an answer that did arrive.
    if (Rc rc = ask(party, verb::Confirm(), answer); rc.failed()) {
        (void)errorLogWrite(formatNarrow("cuConfirm: Received rc: %d for Confirm verb\n", rc));
        return rc;
    }
    ZAR_TRACE(TR_VERBINFO, "cuConfirm: answer %d\n", static_cast<int>(answer->resp));
    // Whatever is not a yes counts as a no.
    return answer->resp == ConfirmAnswer::yes ? rc::success : rc::notConfirmed;
}

Rc cuConfirmResp(VerbParty& party, ConfirmAnswer answer) {
    verb::ConfirmResp response;
    response.resp = answer;
    // Sent without waiting for an answer, as the responses below are.
    return send(party, response);
}

Rc cuConfirmRespNum(VerbParty& party, ConfirmAnswer answer, std::uint16_t nextConfirm) {
    verb::ConfirmRespNum response;
    response.resp = answer;
    response.nextConfirm = nextConfirm;
    return send(party, response);
}

Rc cuMediaMountResp(VerbParty& party, std::uint8_t answer) {
    verb::MediaMountResp response;
    response.resp = answer;
    return send(party, response);
}

Rc cuEndTxnResp(VerbParty& party, Vote vote, bool confirmAbort) {
    verb::EndTxnResp response;
    response.resp = vote;
    response.confirmReq = confirmAbort;
    return send(party, response);
}

}  // namespace zar
