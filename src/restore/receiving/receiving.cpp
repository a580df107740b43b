#include "restore/receiving/receiving.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "options/codes.h"
#include "restore/codes.h"
#include "restore/writing/object_sink.h"
#include "session/session.h"
#include "wire/data_verbs.h"
#include "wire/dedup_verbs.h"

namespace zar {
namespace {

using Clock = std::chrono::steady_clock;

class ReceiveLoop {
public:
    ReceiveLoop(restoreObj& restObj, ExpectedObjects& expected)
        : restObj_(restObj),
          session_(*restObj.sessP),
          expected_(expected),
          sink_(restObj),
          behind_(restObj.writers) {}

    Rc run() {
        Rc rc;
        ReceivedVerb verb;
        while (rc.ok() && !over_) {
            const auto start = Clock::now();
            rc = session_.receiveVerb(verb);
            waited_ = std::chrono::duration<double, std::micro>(Clock::now() - start).count();
            if (rc.ok()) rc = take(verb.view());
        }
        if (rc.failed()) ZAR_TRACE(TR_RESTORE, "ReceiveAndProcessVerbs(): ends, rc = %d\n", rc);
        sink_.abandon();
        leaveWritten();
        return rc;
    }

private:
    // A failure is one of the answer; those of an object end in settle.
    Rc take(const VerbView& verb) {
        switch (verb.code()) {
            case verb::Data::code:
            case verb::ExtData::code:
                return data(verb.body());
            case verb::FramedData::code:
                if (const auto framed = readVerb<verb::FramedData>(verb)) return data(framed->data);
                return rc::outOfSequence;
            case verb::PartialObjData::code:
            case verb::PartialObjDataEnh::code:
                if (const Rc rc = count(verb.body().size()); rc.failed()) return rc;
                return current_ ? settle(sink_.fileData(verb.body())) : rc::success;
            case verb::EndObjData::code:
                if (const auto object = readVerb<verb::EndObjData>(verb)) {
                    expected_.takeId(object->versId);
                    return end(object->abortReasonCode);
                }
                return rc::outOfSequence;
            case verb::EndFramedData::code:
                if (const auto object = readVerb<verb::EndFramedData>(verb))
                    return end(object->abortReasonCode);
                return rc::outOfSequence;

            case verb::MigrEndData::code:
                if (const auto object = readVerb<verb::MigrEndData>(verb)) return end(object->endStatus);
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
            default:
                return takeBetween(verb);
        }
    }

    Rc takeBetween(const VerbView& verb) {
        NextObject next;
        const Rc rc = expected_.begin(verb, next);
        if (next.step == NextObject::Step::answerEnds) return answerEnds(rc);
        if (next.step == NextObject::Step::partEnds) {
            const Rc written = rc.ok() ? takeWritten(WriteBehind::Wait::yes) : rc;
            return written.ok() ? expected_.partStands() : written;
        }
        return rc.ok() && next.step == NextObject::Step::begins ? begin(std::move(next)) : rc;
    }

    // The first failure counts: the server's reason may only follow from it.
    Rc answerEnds(Rc result) {
        over_ = true;
        if (result.ok() && current_) result = settle(rc::writeFailed);  // in the middle of an object
        return result.ok() ? takeWritten(WriteBehind::Wait::yes) : result;
    }

    // --- Objects ---

    Rc begin(NextObject next) {
        if (current_)
            if (const Rc rc = settle(rc::writeFailed); rc.failed()) return rc;  // the one before has no end
        left_ = next.most;
        failure_ = {};
        if (!next.entry) return {};
        if (next.entry->isDirectory() || behind_.isTaken(*next.entry))
            if (const Rc rc = takeWritten(WriteBehind::Wait::yes); rc.failed()) return rc;
        enter(*next.entry, next.replace);
        const bool kept = next.mayWait && mayBeWrittenBehind(*next.entry);
        sink_.begin(*current_, std::move(next.ownKey),
                    kept ? ObjectSink::Keep::inMemory : ObjectSink::Keep::no,
                    next.comesOnce ? ObjectSink::Comes::once : ObjectSink::Comes::again);
        left_ = sink_.isFile() ? 2 * mostInStream(current_->attrib) : UINT64_MAX;
        return {};
    }

    Rc data(ByteView bytes) {
        if (const Rc rc = count(bytes.size()); rc.failed() || !current_) return rc;
        if (const Rc rc = settle(sink_.data(bytes)); rc.failed() || !current_) return rc;
        constexpr std::uint32_t written = 1, compressed = 3;
        return restObj_.report(RestoreNews::progress, {}, bytes.size(), waited_,
                               sink_.isCompressed() ? compressed : written);
    }

    // Of an object that fails, or that nobody wants, the rest is passed over; but not without end.
    Rc count(std::size_t bytes) {
        bytes_ += bytes;
        if (bytes <= left_) {
            left_ -= bytes;
            return {};
        }
        if (current_)
            static_cast<void>(settle(rc::moreThanAnnounced));
        else if (failure_.failed() && failure_ != rc::moreThanAnnounced)
            static_cast<void>(restObj_.report(RestoreNews::failed, rc::moreThanAnnounced));
        return rc::moreThanAnnounced;
    }

    Rc end(std::uint8_t reason) {
        if (!current_) return {};
        const Rc rc = reason == 0                     ? sink_.complete()
                      : reason == abortReason::noData ? sink_.completeWithoutData()
                                                      : Rc(reason);
        if (rc.failed()) return settle(rc);
        if (!sink_.isInMemory()) return put();
        behind_.give({std::exchange(current_, nullptr), restObj_.replaceAnswer, sink_.release()});
        return takeWritten(WriteBehind::Wait::no);
    }

    Rc put() {
        bool stands = false;
        const Rc rc = sink_.put(stands);
        return stands ? restored(rc) : settle(rc);
    }

    void enter(restListEntry& entry, ReplaceAnswer replace) {
        current_ = &entry;
        bytes_ = 0;
        rpSetEntryNotifyInfo(restObj_, entry);
        restObj_.replaceAnswer = replace;
    }

    // `missing` tells of something that could not be set.
    Rc restored(Rc missing) {
        restListEntry& entry = *std::exchange(current_, nullptr);
        const std::uint64_t size = entry.attrib.fileSize;
        const bool told = !entry.isBase;
        sink_.abandon();
        if (missing == rc::replacedAtRestart) {
            restObj_.setSysStateResult(SysStateResult::restored);
            missing = {};
        }
        const Rc rc = expected_.end(entry, {.rc = missing, .bytes = bytes_, .stands = true});
        return rc.ok() && missing.ok() && told ? restObj_.report(RestoreNews::restored, {}, size) : rc;
    }

    // An object that failed leaves nothing behind, and the others go on: the server sends them anyway.
    Rc settle(Rc rc) {
        if (rc.ok()) return {};
        restListEntry& entry = *std::exchange(current_, nullptr);
        failure_ = rc;
        constexpr std::uint64_t mostOfRest = 1 << 30;
        if (rc == rc::moreThanAnnounced) left_ = std::min(left_, mostOfRest);
        const ObjectResult result{
            .rc = rc, .bytes = bytes_, .atPlace = sink_.failedAtPlace(), .known = sink_.userDecided()};
        ZAR_TRACE(TR_RESTORE, "ReceiveAndProcessVerbs(): '%s%s%s', rc = %d\n", entry.fs, entry.hl, entry.ll,
                  rc);
        sink_.abandon();
        return expected_.end(entry, result);
    }

    // --- Objects that others have written ---

    Rc takeWritten(WriteBehind::Wait wait) {
        while (std::optional<WholeObject> object = behind_.take(wait)) {
            // An answer for all may have come since.
            enter(*object->entry, std::max(object->replace, restObj_.shared.globalData->answerAtStart()));
            bytes_ = object->bytes;
            if (!object->stands) sink_.resume(*current_, std::move(object->stream));
            if (const Rc rc = object->stands ? restored(object->rc) : put(); rc.failed()) return rc;
        }
        return {};
    }

    // When the answer ended before its time: what stands is not to be asked for again.
    void leaveWritten() {
        while (std::optional<WholeObject> object = behind_.take(WriteBehind::Wait::yes)) {
            if (!object->stands) continue;
            enter(*object->entry, object->replace);
            static_cast<void>(restored(object->rc));
        }
    }

    restoreObj& restObj_;
    SessionObject& session_;
    ExpectedObjects& expected_;

    ObjectSink sink_;
    WriteBehind behind_;
    restListEntry* current_ = nullptr;  // the object whose verbs come; null: they are passed over
    std::uint64_t bytes_ = 0;           // of its data
    std::uint64_t left_ = UINT64_MAX;   // that may still come for it, wanted or not
    Rc failure_;                        // of the last one that was wanted
    bool over_ = false;
    double waited_ = 0;  // microseconds for the verb at hand
};

}  // namespace

Rc ReceiveAndProcessVerbs(restoreObj& restObj, ExpectedObjects& expected) {
    return ReceiveLoop(restObj, expected).run();
}

}  // namespace zar
