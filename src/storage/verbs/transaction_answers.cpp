// Transactions, and the data in them.
#include "session/session.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/verb_families.h"
#include "wire/all_verbs.h"

namespace zar {
namespace {

// Votes of clients beyond commit and abort: the server may keep its answer back
// for the next transaction, which this one never does.
constexpr bool wantsCommit(Vote vote) {
    return vote != Vote::abort;
}

std::uint16_t finish(ClientSession& session, Vote vote, std::uint16_t clientReason, std::uint64_t& leader) {
    PendingChanges& changes = session.changes();
    if (wantsCommit(vote)) return changes.commit(leader);
    changes.forget();
    return clientReason != 0 ? clientReason : abortReason::byClient;
}

Rc beginTxn(ClientSession& session, const ReceivedVerb&) {
    session.changes().begin();
    return {};
}

Rc endTxn(ClientSession& session, const verb::EndTxn& end) {
    std::uint64_t leader = 0;
    return session.endQuestion(finish(session, end.vote, end.abortReasonCode, leader));
}

Rc endTxnEnhanced(ClientSession& session, const verb::EndTxnEnhanced& end) {
    verb::EndTxnEnhanced answer;
    answer.abortReasonCode = finish(session, end.vote, end.abortReasonCode, answer.grpLeader);
    answer.vote = answer.abortReasonCode == 0 ? Vote::commit : Vote::abort;
    return sendNow(session.line, answer);
}

Rc confirm(ClientSession& session, const ReceivedVerb&) {
    verb::ConfirmResp answer;
    answer.resp = session.changes().isWellSoFar() ? ConfirmAnswer::yes : ConfirmAnswer::no;
    return sendNow(session.line, answer);
}

Rc data(ClientSession& session, const ReceivedVerb& verb) {
    const Rc rc = session.changes().data(verb.view());
    if (rc.failed()) session.line.breakOff();
    return rc;
}

constexpr AnswerRow answers[] = {
    {verb::BeginTxn::code, When::always, beginTxn},
    {verb::BeginTxnEnhanced::code, When::always, beginTxn},
    answerBy<endTxn>(When::registering),
    answerBy<endTxnEnhanced>(When::registering),
    {verb::Confirm::code, When::inTransaction, confirm},
    {verb::Data::code, When::inTransaction, data},
    {verb::ExtData::code, When::inTransaction, data},
    {verb::StreamMarker::code, When::inTransaction, data},
    {verb::EndDataStream::code, When::inTransaction, data},
};

}  // namespace

extern const VerbFamily transactionVerbs{answers};

}  // namespace zar
