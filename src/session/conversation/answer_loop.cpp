#include "session/conversation/answer_loop.h"

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "session/session.h"
#include "wire/restore_verbs.h"
#include "wire/transaction_verbs.h"

namespace zar {
namespace {

// The end of a transaction in either form.
bool endsTransaction(const ReceivedVerb& verb, Rc& result) {
    if (verb::EndTxn end; verb.read(end).ok()) {
        result = voteResult(end.vote, end.abortReasonCode);
        return true;
    }
    if (verb::EndTxnEnhanced end; verb.read(end).ok()) {
        result = voteResult(end.vote, end.abortReasonCode);
        return true;
    }
    return false;
}

Rc skipToEnd(VerbParty& party, ConfirmPolicy refusing) {
    ZAR_TRACE(TR_SESSION, "%s\n", nlMsgText(20145, ""));
    AnswerLoop rest(party, std::move(refusing));
    Rc rc;
    while (rc.ok()) rc = rest.next();
    return isCommFailure(rc) || rc == rc::outOfSequence ? rc : rc::success;
}

}  // namespace

// Who does not understand the answer waits for another one.
AnswerLoop::~AnswerLoop() {
    if (!ended_) (void)skipToEnd(party_, {.answer = ConfirmAnswer::no, .numbered = confirm_.numbered});
}

Rc AnswerLoop::finish(Rc rc) {
    ended_ = true;
    return rc;
}

Rc AnswerLoop::next() {
    if (ended_) return rc::finished;
    while (true) {
        if (Rc rc = party_.receiveVerb(verb_); rc.failed()) return finish(rc);
        if (Rc result; endsTransaction(verb_, result)) return finish(result.ok() ? rc::finished : result);
        Rc answered;
        if (verb_.is<verb::Confirm>())
            answered = confirm();
        else if (!confirm_.otherQuestions || !confirm_.otherQuestions(verb_, answered))
            return {};
        if (answered.failed()) {
            party_.breakOff();
            return finish(answered);
        }
    }
}

Rc AnswerLoop::confirm() {
    confirmRefused_ |= confirm_.answer != ConfirmAnswer::yes;
    return confirm_.numbered ? cuConfirmRespNum(party_, confirm_.answer, 1)
                             : cuConfirmResp(party_, confirm_.answer);
}

Rc AnswerLoop::refuse(std::uint32_t wanted) {
    return finish(refuseVerb(party_, verb_, wanted));
}

Rc cuSkipToEndTxn(VerbParty& party) {
    return skipToEnd(party, {.answer = ConfirmAnswer::no});
}

Rc cuFlushServer(SessionObject& session, std::string_view reason) {
    ZAR_TRACE(TR_SESSION, "%s\n", nlMsgText(20145, reason));
    ReceivedVerb verb;
    while (true) {
        if (Rc rc = session.receiveVerb(verb); rc.failed()) return rc;
        Rc answered;
        if (verb.is<verb::EndNoQueryRestore>() || verb.is<verb::EndObjectNoQueryRestore>())
            return {};
        else if (verb.is<verb::Confirm>())
            answered = cuConfirmRespNum(session, ConfirmAnswer::no, 0);
        else if (verb.is<verb::MediaMount>() && session.attr.restoring)
            answered = cuMediaMountResp(session, mountAnswer::abort);
        else if (verb.is<verb::EndTxn>())
            answered = cuEndTxnResp(session, Vote::abort, true);
        if (answered.failed()) return answered;
    }
}

}  // namespace zar
