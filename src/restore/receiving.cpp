/*
 * Receives the server's answer to one restore request and brings each object it carries to its
 * place. A loop reads verbs until the transaction ends; a begin verb picks the entry from the
 * batch, data verbs feed the sink, and an end verb completes the object. Small objects of a larger
 * batch are handed to a WriteBehind instead, and their results are collected between the verbs and
 * at the end. The entry under way is shared by all these steps: while it is null, data is counted
 * but dropped. Failures of an object are settled on the spot where possible, those of the request
 * end the loop.
 */
#include "restore/receiving.h"

#include <chrono>
#include <optional>
#include <utility>

#include "base/format.h"
#include "base/log_file.h"
#include "base/trace.h"
#include "restore/failure_actions.h"
#include "restore/object_questions.h"
#include "restore/object_sink.h"
#include "session/answer_loop.h"
#include "session/transaction.h"
#include "verbs/object_keys.h"
#include "wire/catalogue.h"
#include "wire/data_verbs.h"
#include "wire/dedup_verbs.h"
#include "wire/object_set_verbs.h"
#include "wire/transaction_verbs.h"

namespace zar {
namespace {

using Clock = std::chrono::steady_clock;

// Serves a single request and refers to the caller's batch and outcome, which must outlive it. An
// Rc that a handler returns as failed ends the request; a failure that concerns just one object
// has to pass through settle first.
class ReceiveLoop {
public:
    ReceiveLoop(restoreObj& restObj, std::span<restListEntry* const> batch, ReceiveOutcome& outcome)
        : restObj_(restObj),
          session_(*restObj.sessP),
          batch_(batch),
          outcome_(outcome),
          sink_(restObj),
          behind_(restObj.writers) {}

    Rc run();

private:
    Rc receive();
    Rc take(const VerbView& verb);
    std::optional<Rc> endOfTransaction(const VerbView& verb);
    Rc stop(Rc why);

    Rc begin(std::uint64_t id, ByteView keyField = {});
    Rc data(ByteView bytes);
    Rc end(std::uint8_t reason);
    Rc ended(Rc rc);
    Rc settle(Rc rc);

    Rc takeWritten(WriteBehind::Wait wait);
    void leaveWritten();

    restoreObj& restObj_;
    SessionObject& session_;
    const std::span<restListEntry* const> batch_;
    ReceiveOutcome& outcome_;

    ObjectSink sink_;
    WriteBehind behind_;
    restListEntry* current_ = nullptr;  // the object whose verbs come; null: they are passed over
    std::size_t next_ = 0;              // the server keeps the order of the request
    Rc failure_;                        // of a request's only object
    double waited_ = 0;                 // microseconds for the verb at hand
};

Rc ReceiveLoop::run() {
    // Runs after success and failure alike. After success takeWritten has already emptied behind_,
    // so this finds work only when the request was cut short.
    const Rc rc = receive();
    leaveWritten();
    return rc;
}

Rc ReceiveLoop::receive() {
    ReceivedVerb verb;
    while (true) {
        const auto start = Clock::now();
        if (const Rc rc = session_.receiveVerb(verb); rc.failed()) {
            outcome_.current = current_;
            return rc;
        }
        waited_ = std::chrono::duration<double, std::micro>(Clock::now() - start).count();
        // Must come before take, which knows no end of a transaction and would refuse it as out of
        // sequence.
        if (const std::optional<Rc> ended = endOfTransaction(verb.view())) return *ended;
        if (const Rc rc = take(verb.view()); rc.failed()) return stop(rc);
    }
}

// The first failure counts: the server's reason may only follow from it.
std::optional<Rc> ReceiveLoop::endOfTransaction(const VerbView& verb) {
    Rc result;
    verb::EndTxn end;
    verb::EndTxnEnhanced enhanced;
    if (readVerb(verb, end).ok())
        result = voteResult(end.vote, end.abortReasonCode);
    else if (readVerb(verb, enhanced).ok())
        result = voteResult(enhanced.vote, enhanced.abortReasonCode);
    else
        return std::nullopt;
    if (result.failed() && !outcome_.current) outcome_.current = current_;
    if (result.ok() && current_) result = settle(rc::writeFailed);  // in the middle of an object
    // From here current_ is null, as takeWritten needs it. After a failure the waiting objects are
    // left to leaveWritten.
    if (result.ok()) result = takeWritten(WriteBehind::Wait::yes);
    // settle keeps the failure of a sole object here and returns success, so that the answer is
    // read to its end. It has to be put back in place of the server's result.
    return failure_.failed() ? failure_ : result;
}

// The rest of the answer is of no use to anybody.
Rc ReceiveLoop::stop(Rc why) {
    ZAR_TRACE(TR_RESTORE, "ReceiveAndProcessVerbs(): stops, rc = %d\n", why);
    // settle may have named the object already and cleared current_; its choice must not be
    // overwritten.
    if (!outcome_.current) outcome_.current = current_;
    sink_.abandon();
    // After a broken connection there is nothing more to read. In the other cases the session is
    // broken off or read up to the end of the transaction, and `why` stays the result whatever
    // comes of that.
    if (isCommFailure(why)) return why;
    if (why == rc::abortedByUser)
        session_.breakOff();
    else
        (void)cuSkipToEndTxn(session_);
    return why;
}

// A failure is one of the request; those of an object end in settle.
Rc ReceiveLoop::take(const VerbView& verb) {
    switch (verb.code()) {
        case verb::Data::code:
        case verb::ExtData::code:
            return data(verb.body());
        case verb::FramedData::code:
            if (const auto framed = readVerb<verb::FramedData>(verb)) return data(framed->data);
            return rc::outOfSequence;
        case verb::PartialObjData::code:
        case verb::PartialObjDataEnh::code:
            outcome_.bytes += verb.body().size();
            // Partial data goes to the sink as plain file content and, unlike the verbs handled by
            // data(), reports no progress.
            return current_ ? settle(sink_.fileData(verb.body())) : rc::success;

        case verb::BeginObjData::code:
            if (const auto object = readVerb<verb::BeginObjData>(verb)) return begin(object->versId);
            return rc::outOfSequence;
        case verb::BeginObjDataEnhanced::code:
            if (const auto object = readVerb<verb::BeginObjDataEnhanced>(verb))
                return begin(object->versId, object->clientEncrKey.bytes);
            return rc::outOfSequence;
        case verb::ObjectInsNorm::code:
            if (const auto object = readVerb<verb::ObjectInsNorm>(verb)) return begin(object->objId);
            return rc::outOfSequence;
        case verb::EndObjData::code:
            if (const auto object = readVerb<verb::EndObjData>(verb)) return end(object->abortReasonCode);
            return rc::outOfSequence;
        case verb::EndFramedData::code:
            if (const auto object = readVerb<verb::EndFramedData>(verb)) return end(object->abortReasonCode);
            return rc::outOfSequence;

        case verb::StreamMarker::code:
            return current_ ? settle(sink_.partBegins()) : rc::success;
        case verb::DistDedupChunk::code:
            if (const auto chunk = readVerb<verb::DistDedupChunk>(verb))
                return current_ ? settle(sink_.chunkBegins(*chunk)) : rc::success;
            return rc::outOfSequence;
        case verb::EndDataStream::code:
            if (const auto stream = readVerb<verb::EndDataStream>(verb))
                return current_ ? settle(sink_.setServerDigest(stream->MD5Value)) : rc::success;
            return rc::outOfSequence;

        case verb::Confirm::code:
            return cuConfirmResp(session_, ConfirmAnswer::yes);
        case verb::ObjectSetInsNorm::code:
            return {};
        default:
            (void)errorLogWrite(formatNarrow("Out of sequence verb received: verb: %X (%s)\n", verb.code(),
                                             trVerbName(verb.code())));
            return rc::systemError;
    }
}

// --- Objects ---

Rc ReceiveLoop::begin(std::uint64_t id, ByteView keyField) {
    if (current_)
        if (const Rc rc = settle(rc::writeFailed); rc.failed()) return rc;  // the one before has no end
    // Starts behind the last hit and goes round at most once, so an answer in the order of the
    // request needs one comparison per object. With 4 entries and next_ = 2, an object at index 3
    // is found on the second try and leaves next_ at 4, which is index 0 again. Ignored entries
    // never match.
    for (std::size_t i = 0; i < batch_.size() && !current_; ++i, ++next_) {
        restListEntry* const entry = batch_[next_ % batch_.size()];
        if (!entry->ignore && entry->versId == id) current_ = entry;
    }
    if (!current_) {
        ZAR_TRACE(TR_RESTORE, "ReceiveAndProcessVerbs(): object %llu was not asked for\n", id);
        return rc::systemError;
    }
    const bool small = batch_.size() > 1 && mayBeWrittenBehind(*current_);
    if (current_->isDirectory() || behind_.isTaken(*current_)) {
        // takeWritten uses current_ for the objects it finishes, so the new one steps aside
        // meanwhile. If that fails, current_ stays null and the new object is not blamed.
        restListEntry* const entry = std::exchange(current_, nullptr);
        if (const Rc rc = takeWritten(WriteBehind::Wait::yes); rc.failed()) return rc;
        current_ = entry;
    }
    // Only after takeWritten, which fills the notify info with other entries.
    rpSetEntryNotifyInfo(restObj_, *current_);
    if (batch_.size() > 1) rcResetReplaceAnswer(restObj_);  // the user was asked about a single one
    Secret ownKey;
    const Rc rc = keyField.empty() ? rc::success : cuTakeObjectKey(session_, keyField, ownKey);
    sink_.begin(*current_, std::move(ownKey), small ? ObjectSink::Keep::inMemory : ObjectSink::Keep::no);
    // A key that can't be taken is settled like any other failure of this object, with the sink
    // already begun for it.
    return settle(rc);
}

Rc ReceiveLoop::data(ByteView bytes) {
    outcome_.bytes += bytes.size();
    if (!current_) return {};
    // settle also returns success when it has given the object up; then current_ is null and there
    // is no progress to report.
    if (const Rc rc = settle(sink_.data(bytes)); rc.failed() || !current_) return rc;
    constexpr std::uint32_t written = 1, compressed = 3;
    return restObj_.report(RestoreNews::progress, {}, bytes.size(), waited_,
                           sink_.isCompressed() ? compressed : written);
}

Rc ReceiveLoop::end(std::uint8_t reason) {
    constexpr std::uint8_t noData = 5;
    if (!current_) return {};
    // Other reasons become the Rc of the same number: 0 completes the object, 5 completes it
    // without data, 14 fails it with Rc 14.
    const Rc rc = reason == 0        ? sink_.complete()
                  : reason == noData ? sink_.completeWithoutData()
                                     : Rc(reason);
    if (rc.failed() || !sink_.isInMemory()) return ended(rc.ok() ? sink_.put() : rc);
    // From here the entry belongs to behind_, and current_ is free for the next object. The open
    // mode goes along because replaceAnswer may change before the object is written.
    behind_.give({std::exchange(current_, nullptr), openModeFor(restObj_.replaceAnswer), sink_.release()});
    return takeWritten(WriteBehind::Wait::no);
}

Rc ReceiveLoop::ended(Rc rc) {
    // A sink still active means that the object didn't reach its place. Otherwise it is marked as
    // restored even if rc failed, and that rc then ends the request.
    if (sink_.active()) return settle(rc);
    // It stands; what failed is the news of it.
    current_->restored = current_->ignore = true;
    current_ = nullptr;
    return rc;
}

// Expects current_ to be null, since it is overwritten. Each object gets its own notify info and a
// fresh replace answer, as questions may still come up. The first failure returns at once and
// leaves the rest in behind_.
Rc ReceiveLoop::takeWritten(WriteBehind::Wait wait) {
    while (std::optional<WholeObject> object = behind_.take(wait)) {
        current_ = object->entry;
        rpSetEntryNotifyInfo(restObj_, *current_);
        rcResetReplaceAnswer(restObj_);
        if (const Rc rc = ended(sink_.putAfter(std::move(*object))); rc.failed()) return rc;
    }
    return {};
}

// When the request ended before its time: what stands is not to be asked for again.
void ReceiveLoop::leaveWritten() {
    while (std::optional<WholeObject> object = behind_.take(WriteBehind::Wait::yes)) {
        restListEntry& entry = *object->entry;
        // Its flags stay as they were, so it can be asked for again.
        if (!object->stands) continue;
        rpSetEntryNotifyInfo(restObj_, entry);
        static_cast<void>(sink_.putAfter(std::move(*object)));
        entry.ignore = true;
        entry.restored = !sink_.active();
        sink_.abandon();
    }
}

// An object that failed leaves nothing behind, and the others of the request go on: the
// server sends them anyway.
Rc ReceiveLoop::settle(Rc rc) {
    if (rc.ok()) return {};
    // Whoever passes a failure must have a current_, which is dereferenced here. It is null
    // afterwards, so further data of this object is dropped.
    restListEntry& entry = *std::exchange(current_, nullptr);
    ZAR_TRACE(TR_RESTORE, "ReceiveAndProcessVerbs(): '%s%s%s', rc = %d, told %d\n", entry.fs, entry.hl,
              entry.ll, rc, sink_.told());
    sink_.abandon();
    // Asked after abandon(), which therefore has to keep the value.
    if (sink_.told()) {
        entry.ignore = true;
        return {};
    }
    outcome_.current = &entry;
    if (rc == rc::abortedByUser) return rc;
    if (batch_.size() == 1) {
        failure_ = rc;
        return {};
    }
    const BatchAction action = batchActionFor(rc);
    if (action == BatchAction::stop) return rc;
    outcome_.current = nullptr;
    // ignore stays unset, so the entry remains open for another request. Entries that get past
    // this line are given up and reported.
    if (action == BatchAction::alone) return {};
    entry.ignore = true;
    return restObj_.report(RestoreNews::failed, rc);
}

}  // namespace

// outcome.current should come in as null, since a value already there is kept over the object at
// hand. The count in outcome.bytes is added to, not reset. restObj.sessP must be set.
Rc ReceiveAndProcessVerbs(restoreObj& restObj, std::span<restListEntry* const> batch,
                          ReceiveOutcome& outcome) {
    return ReceiveLoop(restObj, batch, outcome).run();
}

}  // namespace zar
