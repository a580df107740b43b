// Restores that this server works through by itself: directories first, then the files in parts of
// some megabytes, each a transaction that the client confirms. Further sessions may help with the
// files.
#include <algorithm>
#include <tuple>
#include <vector>

#include "base/codes.h"
#include "session/session.h"
#include "storage/catalogue/long_texts.h"
#include "storage/catalogue/read_rights.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/restore_questions.h"
#include "storage/verbs/retrieval.h"
#include "storage/verbs/streamed_restores.h"
#include "storage/verbs/verb_families.h"
#include "wire/all_verbs.h"

namespace zar {
namespace {

// Counts the session that asked for the restore, so the offer to the client is one less: 3 more.
constexpr std::uint16_t mostSessions = 4;

// Works through one restore in one session. run() takes parts from sender_, sends each as a
// transaction and counts the client's answers. Return codes tell of the connection, while `reason`
// carries what went wrong with the restore itself and reaches the client in EndTxn and at the end.
class RestoreStream {
public:
    // restore_ must stay declared before sender_: it copies the pointer that sender_ then moves
    // away. The limit comes in units of 1024 bytes and is raised to at least 1024 of them, so 0
    // gives parts of 1048576 bytes and 25600 gives 26214400.
    RestoreStream(ClientSession& session, ObjectCatalogue& catalogue, const verb::NoQueryRestoreEnh& request,
                  const RestoreQuestions& questions, std::shared_ptr<StreamedRestore> restore)
        : session_(session),
          catalogue_(catalogue),
          request_(request),
          questions_(questions),
          restore_(restore),
          sender_(std::move(restore), questions, [&line = session.line] { return line.partnerIsGone(); }),
          bytes_(std::max<std::uint64_t>(request.maxTxnByteLimit, 1024) * 1024) {}

    // A failure is one of the connection.
    Rc run(const ReadRights& rights, std::uint16_t& reason) {
        // True for a new restore and for one that goes on after an interruption. A session that
        // joins with the time stamp of a running restore is neither, and must not offer help
        // again.
        const bool first = request_.timeStamp.isZero() || request_.restart == restorePhase::goesOn;
        bool offered = !first;
        if (const Rc rc = offer(0); rc.failed()) return rc;
        std::vector<StoredVersion> versions;
        while (reason == 0) {
            if (const Rc rc = sender_.take(catalogue_, bytes_, versions); rc.failed())
                reason = abortReason::of(rc);
            // Nothing to take isn't the end while parts are unanswered: the answers are heard
            // first, then sender_ is asked once more. A failed take() without versions comes
            // through here too, and the loop then ends by its reason.
            if (versions.empty()) {
                if (sender_.unheard() == 0) break;
                if (const Rc rc = hearAllBut(0); rc.failed()) return rc;
                continue;
            }
            // Comes after the test for an empty part on purpose. A part that loses all its
            // versions here is still sent as BeginTxn and EndTxn, and doesn't look like the end of
            // the restore.
            std::erase_if(versions, [&](const StoredVersion& version) { return !rights.sees(version.name); });
            if (const Rc rc = sendPart(versions, reason); rc.failed()) return rc;
            // The client gets the next part while it still writes the last one.
            constexpr std::size_t ahead = 2;
            // With a third part out, this waits until one of the three is answered.
            if (const Rc rc = hearAllBut(ahead); rc.failed()) return rc;
            restore_->save(catalogue_, StreamedRestore::When::nowAndThen);
            // Help is offered at most once, and only while something is left behind the questions
            // about directories, as further sessions are for the files.
            if (offered || !restore_->hasMoreBehind(questions_.directories())) continue;
            offered = true;
            if (const Rc rc = offer(mostSessions - 1); rc.failed()) return rc;
        }
        // Done after a failure as well, so that the answers still due aren't taken for something
        // else later. A broken connection is returned only after the progress has been saved.
        const Rc rc = hearAllBut(0);
        if (reason == 0)
            reason = abortReason::of(RestoreMoments::checkNotEmptied(catalogue_.sql(), restore_->beginning));
        restore_->save(catalogue_, StreamedRestore::When::now);
        // Asks the shared restore, not this session: one that joined late and got nothing itself
        // still ends well if others found something.
        if (reason == 0 && !restore_->foundAny()) reason = abortReason::noMatch;
        return rc;
    }

private:
    // The time stamp is how the restore is known from here on: noQueryRestore looks it up by this
    // when the client joins, goes on or ends it.
    Rc offer(std::uint16_t sessions) {
        verb::RestoreObjectInfo info;
        info.lanSessions = sessions;
        info.timeStamp = verbDate(restore_->started);
        return sendNow(session_.line, info);
    }

    Rc sendPart(std::vector<StoredVersion>& versions, std::uint16_t& reason) {
        // Directories come as their names do: what holds others before what it holds.
        if (sender_.question() >= questions_.directories())
            std::ranges::sort(versions, {}, [](const StoredVersion& version) {
                // Files go in the order in which they lie in the containers, so that reading moves
                // forward; the id settles ties.
                return std::tuple(version.stream.container, version.stream.start, version.id);
            });
        // Gathered after sorting, because announce() is given a place in this list and uses it for
        // `versions` too.
        std::vector<std::uint64_t> ids;
        for (const StoredVersion& version : versions) ids.push_back(version.id);
        if (const Rc rc = send(session_.line, verb::BeginTxn()); rc.failed()) return rc;
        const Rc rc = sendObjects(
            session_, ids,
            [&](std::size_t place, const Secret& key, bool& wanted) {
                return announce(versions[place], key, wanted);
            },
            reason);
        if (rc.failed()) return rc;
        verb::EndTxn end;
        // A reason from within the part turns it into an abort, but the transaction is closed in
        // any case, so the client has an EndTxn to answer.
        end.vote = reason == 0 ? Vote::commit : Vote::abort;
        end.abortReasonCode = static_cast<std::uint8_t>(reason);
        return sendNow(session_.line, end);
    }

    Rc announce(const StoredVersion& version, const Secret& key, bool& wanted) {
        verb::BackInsNormEnhanced object;
        object.version = 1;
        object.objType = version.name.type;
        setTexts(object, version);
        object.mgmtClassName = classOf(version.mgmtClass);
        object.sizeEstimate = restoredSize(version);
        object.backupDate = verbDate(version.inserted);
        // A question without an earlier moment asks for active versions. If a backup replaces such
        // a file while the restore runs, version.active() is false by now, yet the client is told
        // 1, as it was at the beginning.
        const bool wasActive = questions_.all()[sender_.question()].state == ObjState::active;
        object.objBackState = version.active() || wasActive ? 1 : 2;
        object.clientEncrKey = key;
        // A delta is of no use without its base. It is only announced, with the id of the base,
        // and closed at once without data.
        wanted = version.name.type != ObjType::delta;
        if (!wanted)
            if (const Rc rc = findBase(catalogue_, version.id, object.groupObjId); rc.failed()) return rc;
        if (object.groupObjId != 0) object.groupType = groupType::delta;
        if (const Rc rc = send(session_.line, object); rc.failed()) return rc;
        if (!wanted) {  // is put together when it is asked for by its id
            verb::EndObjData end;
            end.versId = version.id;
            end.abortReasonCode = abortReason::comesAlone;
            return send(session_.line, end);
        }
        // The size must reach the client's minimum: with 1000, a version of 999 goes unasked. One
        // without data is never asked about and stays wanted.
        const bool asks = request_.confirmsRequested != 0 && restoredSize(version) >= request_.minFileSize;
        return asks && version.stream.length != 0 ? askWhether(wanted) : rc::success;
    }

    // Remembers the last class, as neighbours often share one. The view points into className_ and
    // holds until a call with another number. A number the policy doesn't know gives an empty name
    // and is looked up each time.
    std::u16string_view classOf(std::uint32_t number) {
        if (number != classNumber_ || className_.empty()) {
            const MgmtClass* const found = psqGetMCByNumber(&session_.settings->policy, number);
            className_ = found ? found->name : std::u16string();
            classNumber_ = number;
        }
        return className_;
    }

    // --- What the client says ---

    Rc hear(ReceivedVerb& verb) {
        // Whatever the client says during the stream is received here, so an EndTxnResp is counted
        // no matter who was waiting for what.
        if (const Rc rc = session_.receive(verb); rc.failed()) return rc;
        if (verb.is<verb::EndTxnResp>()) sender_.heard();
        return {};
    }
    Rc hearAllBut(std::size_t parts) {
        ReceivedVerb verb;
        while (sender_.unheard() > parts) {
            if (const Rc rc = hear(verb); rc.failed()) return rc;
            if (!verb.is<verb::EndTxnResp>()) return refuseVerb(session_.line, verb, verb::EndTxnResp::code);
        }
        return {};
    }
    Rc askWhether(bool& wanted) {
        if (const Rc rc = sendNow(session_.line, verb::Confirm()); rc.failed()) return rc;
        ReceivedVerb verb;
        verb::ConfirmRespNum answer;
        // Parts are sent ahead, so answers to earlier ones may arrive before the one to this
        // question. hear() has counted them already.
        do {
            if (const Rc rc = hear(verb); rc.failed()) return rc;
        } while (verb.is<verb::EndTxnResp>());
        if (verb.read(answer).failed()) return refuseVerb(session_.line, verb, verb::ConfirmRespNum::code);
        wanted = answer.resp == ConfirmAnswer::yes;
        return {};
    }

    ClientSession& session_;
    ObjectCatalogue& catalogue_;
    // This session's own request: limits and confirmations come from it, while questions_ come
    // from the request that began the restore.
    const verb::NoQueryRestoreEnh& request_;
    const RestoreQuestions& questions_;
    const std::shared_ptr<StreamedRestore> restore_;
    RestoreSender sender_;
    const std::uint64_t bytes_;  // of data in a part
    std::uint32_t classNumber_ = 0;
    std::u16string className_;
};

Rc endStream(ClientSession& session, std::uint16_t reason) {
    verb::EndNoQueryRestore end;
    end.abortReasonCode = static_cast<std::uint8_t>(reason);
    return sendNow(session.line, end);
}

// Begins a restore, joins or continues one, or ends it, depending on the time stamp and `restart`.
// `request` is what came now; `asked` is what the restore began with, and decides what is
// searched. They are the same only for a new restore.
Rc noQueryRestore(ClientSession& session, const ReceivedVerb& verb) {
    verb::NoQueryRestoreEnh request, asked;
    if (const Rc rc = verb.read(request); rc.failed()) return rc;
    const Seconds started = secondsOf(request.timeStamp);
    CataloguePool::Lease catalogue;
    StreamedRestores& restores = session.restores;
    Rc rc = session.store.catalogues.borrow(catalogue);
    if (rc.ok() && request.restart == restorePhase::ended) {
        // What can't be removed now goes after a week: the restore is over in any case.
        (void)restores.end(*catalogue, session.node, started);
        return endStream(session, 0);
    }
    if (rc.failed()) return endStream(session, abortReason::of(rc));

    std::shared_ptr<StreamedRestore> restore;
    if (started != 0) restore = restores.find(*catalogue, session.node, started);
    // A time stamp that leads to no restore is refused and doesn't start a new one, which would
    // send everything again.
    if (started != 0 && !restore) return endStream(session, abortReason::cannotRestart);
    const auto first = VerbView::of(restore ? ByteView(restore->request) : verb.view().bytes());
    if (!first || readVerb(*first, asked).failed()) return endStream(session, abortReason::cannotRestart);

    ReadRights rights;
    rc = rights.find(session.asker(), *catalogue, asked.node);
    // A file space that may not be seen is answered as one that isn't there.
    if (rc.ok() && !rights.seesFileSpace(asked.fsID)) rc = rc::notFound;
    if (rc.failed()) return endStream(session, abortReason::ofSearch(rc));

    RestoreQuestions questions(asked);
    // Only after the rights were checked, so a refused request leaves no restore behind to be
    // listed as interrupted.
    if (!restore)
        restore =
            restores.begin(*catalogue, session.node, asked.fsID, first->bytes(), questions.all().size());
    questions.askAsOf(restore->beginning);
    if (request.restart == restorePhase::goesOn) {
        restore->takeOver();
        restore->repeat(questions.directories());  // their dates are set when all is there
    }
    std::uint16_t reason = 0;
    rc = RestoreStream(session, *catalogue, request, questions, restore).run(rights, reason);
    // When the connection failed there is nobody to tell. The restore isn't removed here, so the
    // client can come back to it.
    return rc.ok() ? endStream(session, reason) : rc;
}

// --- Interrupted restores ---

Rc restoreQuery(ClientSession& session, const ReceivedVerb&) {
    CataloguePool::Lease catalogue;
    std::vector<StreamedRestores::Interrupted> restores;
    Rc rc = session.store.catalogues.borrow(catalogue);
    if (rc.ok()) rc = session.restores.list(*catalogue, session.node, restores);
    if (rc.failed()) return session.endQuestion(abortReason::of(rc));
    for (const StreamedRestores::Interrupted& restore : restores) {
        const auto view = VerbView::of(restore.request);
        const auto request = view ? readVerb<verb::NoQueryRestoreEnh>(*view) : std::nullopt;
        // A kept request that can't be read any more is passed over, and the others are still
        // listed.
        if (!request) continue;
        verb::RestoreQryEnhResp answer;
        // The session's own node, unless the restore was asked for in the name of another.
        answer.node = std::u16string_view(session.nodeName);
        if (!request->node.empty()) answer.node.setWire(request->node.wire());
        answer.fsID = request->fsID;
        answer.objType = request->objType;
        answer.owner.setWire(request->owner.wire());
        // Sent back by the client as the time stamp to go on, or in CancelRestore to give up.
        answer.restStartTime = verbDate(restore.started);
        answer.pitRestDate = request->pitRestDate;
        answer.confirmsRequested = request->confirmsRequested;
        answer.mountWait = request->mountWait;
        answer.qualifier.hl.setWire(request->qualifier.hl.wire());
        answer.qualifier.ll.setWire(request->qualifier.ll.wire());
        answer.includeTopDir = request->includeTopDir;
        answer.restart = restorePhase::goesOn;
        answer.maxTxnByteLimit = request->maxTxnByteLimit;
        answer.minFileSize = request->minFileSize;
        answer.options = request->options;
        if (const Rc sent = send(session.line, answer); sent.failed()) return sent;
    }
    return session.endQuestion(restores.empty() ? abortReason::noMatch : 0);
}

Rc cancelRestore(ClientSession& session, const verb::CancelRestore& question) {
    CataloguePool::Lease catalogue;
    Rc rc = session.store.catalogues.borrow(catalogue);
    // Unlike the end of a restore in noQueryRestore, a failure to remove it is reported, because
    // removal is all the client wants here.
    if (rc.ok()) rc = session.restores.end(*catalogue, session.node, secondsOf(question.restStartTime));
    return session.endQuestion(abortReason::of(rc));
}

// noQueryRestore opens a transaction for each part itself, so it doesn't need one around it as the
// two questions do.
constexpr AnswerRow answers[] = {
    {verb::NoQueryRestoreEnh::code, When::always, noQueryRestore},
    {verb::RestoreQry::code, When::inTransaction, restoreQuery},
    answerBy<cancelRestore>(When::inTransaction),
};

}  // namespace

// A const at namespace scope is private to its file unless it is declared extern.
extern const VerbFamily restoreVerbs{answers};

}  // namespace zar
