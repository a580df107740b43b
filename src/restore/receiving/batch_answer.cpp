/*
 * Matches the objects of one server transaction with the list entries that were asked for, and
 * decides what a failure means for the rest of the list. receive() passes itself to
 * ReceiveAndProcessVerbs(), for which begin() finds the entry that a verb belongs to and end()
 * takes the result of that entry. end() marks the entry and puts a failure with its verdict into
 * failures_. next_ and over_ carry the place in the batch and the end of the transaction from call
 * to call, so an instance serves one request.
 */
#include "restore/receiving/batch_answer.h"

#include "base/answer.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "restore/codes.h"
#include "session/conversation/answer_loop.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "verbs/object_keys.h"
#include "wire/catalogue.h"
#include "wire/data_verbs.h"
#include "wire/object_set_verbs.h"
#include "wire/transaction_verbs.h"

namespace zar {

Rc BatchAnswer::receive() {
    const Rc rc = ReceiveAndProcessVerbs(restObj_, *this);
    // With over_ set the closing verb has been read, and a lost session has nothing left to skip.
    // Otherwise the remains of this transaction would be taken for the answer to the next request.
    // What the skipping returns is dropped, so that rc stays the first failure.
    if (over_ || isCommFailure(rc)) return rc;
    // The rest is of no use to anybody.
    if (rc == rc::abortedByUser || rc == rc::moreThanAnnounced)
        restObj_.sessP->breakOff();
    else
        (void)cuSkipToEndTxn(*restObj_.sessP);
    return rc;
}

Rc BatchAnswer::begin(const VerbView& verb, NextObject& next) {
    const auto answerEnds = [&](Vote vote, std::uint16_t reason) {
        over_ = true;
        next.step = NextObject::Step::answerEnds;
        return voteResult(vote, reason);
    };
    switch (verb.code()) {
        case verb::BeginObjData::code:
            if (const auto object = readVerb<verb::BeginObjData>(verb))
                return objectBegins(object->versId, {}, next);
            return rc::outOfSequence;
        case verb::BeginObjDataEnhanced::code:
            if (const auto object = readVerb<verb::BeginObjDataEnhanced>(verb))
                return objectBegins(object->versId, object->clientEncrKey.bytes, next);
            return rc::outOfSequence;
        case verb::MigrBeginData::code:
            return objectBegins(nextId(), {}, next);
        case verb::ObjectInsNorm::code:
            if (const auto object = readVerb<verb::ObjectInsNorm>(verb))
                return object->objType == ObjType::filespace ? Rc() : objectBegins(object->objId, {}, next);
            return rc::outOfSequence;

        case verb::EndTxn::code:
            if (const auto end = readVerb<verb::EndTxn>(verb))
                return answerEnds(end->vote, end->abortReasonCode);
            return rc::outOfSequence;
        case verb::EndTxnEnhanced::code:
            if (const auto end = readVerb<verb::EndTxnEnhanced>(verb))
                return answerEnds(end->vote, end->abortReasonCode);
            return rc::outOfSequence;

        case verb::Confirm::code:
            return cuConfirmResp(*restObj_.sessP, ConfirmAnswer::yes);
        case verb::ObjectSetInsNorm::code:
            return {};
        default:
            (void)errorLogWrite(formatNarrow("Out of sequence verb received: verb: %X (%s)\n", verb.code(),
                                             trVerbName(verb.code())));
            return rc::systemError;
    }
}

// Of the object that is due, for a server that does not name it; 0 when there is none.
std::uint64_t BatchAnswer::nextId() const {
    for (std::size_t i = next_; i < batch_.size(); ++i)
        if (!batch_[i]->ignore) return batch_[i]->versId;
    return 0;
}

Rc BatchAnswer::objectBegins(std::uint64_t id, ByteView keyField, NextObject& next) {
    restListEntry* entry = nullptr;
    // Looks at the whole batch once, starting behind the last match, so that an answer in the
    // order of the request is found at the first look. next_ moves past the match and is not
    // reduced, hence the remainder: of the ids 7, 8, 9 with next_ at 1, id 9 is found at the
    // second look and leaves next_ at 3, which is the place of 7 again.
    for (std::size_t i = 0; i < batch_.size() && !entry; ++i, ++next_) {
        restListEntry* const each = batch_[next_ % batch_.size()];
        if (!each->ignore && each->versId == id) entry = each;
    }
    if (!entry) {
        ZAR_TRACE(TR_RESTORE, "ReceiveAndProcessVerbs(): object %llu was not asked for\n", id);
        return rc::systemError;
    }
    next.step = NextObject::Step::begins;
    // A key that cannot be taken is a failure of this object, so it goes through end() like others
    // and next.entry is left as it was.
    if (!keyField.empty())
        if (const Rc rc = cuTakeObjectKey(*restObj_.sessP, keyField, next.ownKey); rc.failed())
            return end(*entry, {.rc = rc});
    next.entry = entry;
    // About a single one the user was asked.
    next.replace = isAlone_ ? restObj_.replaceAnswer : restObj_.shared.globalData->answerAtStart();
    next.mayWait = !isAlone_;
    return {};
}

Rc BatchAnswer::end(restListEntry& entry, const ObjectResult& result) {
    // A base is fetched for the sake of other objects: its failure is noted in bases, under its
    // id, and just an abort by the user ends the answer.
    if (entry.isBase) {
        if (!result.stands) restObj_.bases.failed(entry.versId, result.rc);
        return result.rc == rc::abortedByUser ? result.rc : rc::success;
    }
    restObj_.bases.forget(entry.baseId);
    if (result.stands) entry.restored = entry.ignore = true;
    if (result.rc.ok()) return {};
    const Verdict verdict = judge(result);
    // An entry that is to be tried again or by itself has to stay unmarked, or later requests
    // would pass it over.
    entry.ignore = verdict == Verdict::goOn || verdict == Verdict::stop;
    failures_.push_back({&entry, result, verdict});
    return verdict == Verdict::stop ? result.rc : rc::success;
}

Verdict BatchAnswer::judge(const ObjectResult& result) const {
    if (result.stands) return Verdict::goOn;
    if (result.known) return result.rc == answer::skipped ? Verdict::goOn : Verdict::stop;
    const Verdict verdict = verdictOn(result.rc, result.atPlace ? MetAt::place : asked());
    // An object that was asked for alone cannot be put off to be asked for alone. A failure at its
    // place may still get that verdict, and is then judged once more as one met alone.
    const bool isAlone = verdict == Verdict::alone && asked() == MetAt::alone;
    return isAlone ? verdictOn(result.rc, MetAt::alone) : verdict;
}

}  // namespace zar
