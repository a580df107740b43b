#include "storage/change_verbs.h"
#include "storage/client_session.h"
#include "wire/all_verbs.h"

namespace zar::answers {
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

// Whether every field of the verb lies inside it: a verb that was kept is not
// looked at again before the commit.
template <class... Verbs>
bool isSound(const VerbView& view, VerbList<Verbs...>) {
    return ((view.is<Verbs>() && readVerb<Verbs>(view)) || ...);
}

}  // namespace

Rc beginTxn(ClientSession& session, const ReceivedVerb&) {
    session.changes().begin();
    return {};
}

Rc endTxn(ClientSession& session, const ReceivedVerb& verb) {
    verb::EndTxn end;
    if (const Rc rc = verb.read(end); rc.failed()) return rc;
    std::uint64_t leader = 0;
    return session.endQuestion(finish(session, end.vote, end.abortReasonCode, leader));
}

Rc endTxnEnhanced(ClientSession& session, const ReceivedVerb& verb) {
    verb::EndTxnEnhanced end, answer;
    if (const Rc rc = verb.read(end); rc.failed()) return rc;
    answer.abortReasonCode = finish(session, end.vote, end.abortReasonCode, answer.grpLeader);
    answer.vote = answer.abortReasonCode == 0 ? Vote::commit : Vote::abort;
    if (const Rc rc = send(session.line, answer); rc.failed()) return rc;
    return session.line.flushVerbs();
}

Rc confirm(ClientSession& session, const ReceivedVerb&) {
    verb::ConfirmResp answer;
    answer.resp = session.changes().reason() == 0 ? ConfirmAnswer::yes : ConfirmAnswer::no;
    if (const Rc rc = send(session.line, answer); rc.failed()) return rc;
    return session.line.flushVerbs();
}

Rc change(ClientSession& session, const ReceivedVerb& verb) {
    if (!isSound(verb.view(), ChangeVerbList())) {
        session.line.breakOff();
        return rc::outOfSequence;
    }
    session.changes().record(verb.view());
    return {};
}

Rc data(ClientSession& session, const ReceivedVerb& verb) {
    const Rc rc = session.changes().data(verb.view());
    if (rc.failed()) session.line.breakOff();
    return rc;
}

}  // namespace zar::answers
