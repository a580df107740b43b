/*
 * Works through the restore list: a batch is asked for in one transaction, and what it leaves
 * undone is asked for again object by object. rpProcessRestList() claims the list for a ListRun,
 * whose run() orders it, restores batch after batch from NextBatch and sets the directory dates
 * last. Progress is kept in the entries: `ignore` means done, whatever the outcome, and
 * `mountWait` goes into the next request. Zero means that the list goes on, even if an object
 * failed. A failure travels up and ends the run, but a lost session or answer::retry first leads
 * to further tries.
 */
#include "restore/receiving/batches.h"

#include <span>
#include <string>
#include <vector>

#include "base/answer.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/names/path_map.h"
#include "restore/codes.h"
#include "restore/receiving/batch_answer.h"
#include "restore/receiving/next_batch.h"
#include "restore/restore_kind.h"
#include "restore/writing/object_questions.h"
#include "restore/writing/restored_directories.h"
#include "session/codes.h"
#include "session/conversation/object_requests.h"
#include "session/conversation/server_questions.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_check.h"
#include "system/codes.h"
#include "verbs/codes.h"
#include "wire/codes.h"

namespace zar {
namespace {

constexpr int mostTries = 5;  // without any progress

// One pass over the list. It keeps references to the restore object and to the request, so both
// must outlive it.
class ListRun {
public:
    ListRun(restoreObj& restObj, const restoreSpec& spec) : restObj_(restObj), spec_(spec), next_(restObj) {}

    Rc run() {
        const restListEntry first = restObj_.list.entry(0);
        rpSetEntryNotifyInfo(restObj_, first);
        if (restObj_.notify(RestoreNews::processingStarts) == rc::abortedByUser) return rc::nothingTried;
        restObj_.list.order({.latest = spec_.latest || spec_.pitDate,
                             .retrieve = restObj_.rpType == RestoreMode::retrieve,
                             .keepDuplicates = spec_.keepDuplicates,
                             .systemObjects = (spec_.objectType & systemObjectBits) != 0});
        tellBuried();
        if (RestoreKind* const kind = kindOf(spec_))
            if (const Rc rc = kind->listed(restObj_, spec_); rc.failed()) return rc;
        std::uint64_t bytes = 0;
        // The sum needs a walk over the whole list and is worked out just for a caller who
        // listens.
        for (std::size_t i = 0; restObj_.listens() && i < restObj_.list.count(); ++i)
            if (!restObj_.list.isIgnored(i)) bytes += restObj_.list.entry(i).attrib.fileSize;
        FirstFailure result;
        result.note(restObj_.report(RestoreNews::listed, {}, bytes));
        if (result.result().ok()) result.note(restoreAll());
        // Done after a failure, too, and not before the last file is at its place, because
        // creating a file in a directory changes the date of that directory.
        setDirectoryTimes();
        // Outweighs a failure noted above, so that the caller can tell a run that reached no
        // object from one that broke off.
        if (!next_.triedAny()) return rc::nothingTried;
        // The statistics are asked for over the session, so there is no use in trying after it was
        // lost.
        if (!isCommFailure(result.result())) result.note(rpTellStatistics(restObj_));
        if (result.result() != rc::abortedByUser && !spec_.srcFileSpec.fileListEntry)
            result.note(restObj_.report(RestoreNews::finished, result.result()));
        return result.result();
    }

private:
    using Batch = std::vector<restListEntry*>;

    Rc restoreAll() {
        while (next_.take()) {
            for (const NextBatch::Refused& refused : next_.refused())
                if (const Rc rc = rpTellFailed(restObj_, *refused.entry, refused.why); rc.failed()) return rc;
            const Batch& batch = next_.batch();
            if (const Rc rc = batch.size() > 1 ? rpRestoreBatch(batch) : oneByOne(batch); rc.failed())
                return rc;
        }
        return {};
    }

    // --- Requests ---

    Rc rpRestoreBatch(Batch batch) {
        // The batch is a copy that shrinks as entries get done. A lost session is what leads to
        // another round, other results leave the loop. Five losses from the start without one
        // finished object use up the tries 0 to 4, and the remainder goes to oneByOne().
        for (int tries = 0; !batch.empty() && tries < mostTries; ++tries) {
            const WithBases asked(restObj_.bases, batch);
            BatchAnswer answer(restObj_, asked.all());
            const Rc rc = request(asked.all(), answer);
            rcResetReplaceAnswer(restObj_);
            if (const Rc settled = settle(answer); settled.failed()) return settled;
            // Marked entries are done, restored or not, and must not be asked for again. One of
            // them is progress enough to start the count afresh.
            if (std::erase_if(batch, [](const restListEntry* entry) { return entry->ignore; }) > 0) tries = 0;
            if (!isCommFailure(rc)) {
                ZAR_TRACE(TR_RESTORE, "rpRestoreBatch(): rc = %d, %d objects left\n", rc, batch.size());
                // A failed transaction ends the list just when its code is a reason to stop for a
                // batch. Otherwise the objects left over get their own requests below, where a
                // failure hits one object.
                if (rc.failed() && verdictOn(rc, MetAt::batch) == Verdict::stop) return rc;
                break;  // what did not come is asked for again by itself
            }
            if (const Rc reopened = rpReopen(restObj_, rc); reopened.failed()) return reopened;
        }
        return oneByOne(batch);
    }

    Rc oneByOne(const Batch& batch) {
        for (restListEntry* entry : batch)
            if (!entry->ignore)
                if (const Rc rc = restoreAlone(*entry); rc.failed()) return rc;
        return {};
    }

    Rc restoreAlone(restListEntry& entry) {
        Rc rc;
        // A further try follows a reopened session or answer::retry; other results, success among
        // them, leave the loop. If the session cannot be opened again, the entry stays unmarked.
        for (int tries = 0; tries < mostTries; ++tries) {
            rc = rpRestoreListEntry(entry);
            if (isCommFailure(rc)) {
                if (const Rc reopened = rpReopen(restObj_, rc); reopened.failed()) return reopened;
            } else if (rc != answer::retry) {
                break;
            }
        }
        rcResetReplaceAnswer(restObj_);
        // Marked whatever came out, so that nothing asks for it again. An answer::retry left after
        // five tries becomes a reported failure, while a session lost in the fifth try is returned
        // and ends the list.
        entry.ignore = true;
        return rc == answer::retry ? rpTellFailed(restObj_, entry, rc) : rc;
    }

    // 0 when the list goes on, restored or not; answer::retry to try the object again.
    Rc rpRestoreListEntry(restListEntry& entry) {
        rpSetEntryNotifyInfo(restObj_, entry);
        // Asked before the transaction begins, so that the server does not wait for the user's
        // answer and a skipped object costs no request.
        const Rc existing = rcPromptFileExists(restObj_, entry);
        if (existing.failed()) return existing == answer::skip ? rc::success : existing;

        restListEntry* const only[] = {&entry};
        const WithBases asked(restObj_.bases, only);
        BatchAnswer answer(restObj_, asked.all());
        Rc rc = request(asked.all(), answer);
        if (!answer.failures().empty()) return settle(answer);
        // Without a recorded failure three cases are left. A lost session goes back to
        // restoreAlone() for another try. A marked entry is done, and what the transaction said
        // afterwards counts just if it is a reason to stop. An unmarked entry did not come, and
        // gets a failure made up from the result of the transaction.
        if (isCommFailure(rc)) return rc;
        if (entry.ignore)
            return rc.failed() && verdictOn(rc, MetAt::alone) == Verdict::stop ? rc
                                                                               : rc::success;  // it stands
        if (rc.ok()) rc = abortReason::noMatch;  // the server committed without having sent it
        return settle({&entry, {.rc = rc}, verdictOn(rc, MetAt::alone)});
    }

    // One transaction: the server ends it with the last object.
    Rc request(std::span<restListEntry* const> batch, BatchAnswer& answer) {
        std::vector<std::uint64_t> ids;
        ids.reserve(batch.size());
        for (const restListEntry* entry : batch) ids.push_back(entry->versId);
        // The first entry speaks for the whole request in the matter of mountWait, so the batch
        // must not be empty. If its flag is set, as waitForVolume() does before a retry, the
        // request carries 2, otherwise 1.
        const RetrieveRequest question{
            .ids = ids,
            .repository = restObj_.rpType == RestoreMode::retrieve ? Repository::archive : Repository::backup,
            .mountWait = static_cast<std::uint8_t>(batch.front()->mountWait ? 2 : 1),
        };
        SessionObject& session = *restObj_.sessP;
        if (const Rc rc = cuBeginTxn(session); rc.failed()) return rc;
        // The id 0 stands for no object set and leads to the plain request.
        const std::uint32_t setId = spec_.corrTable ? spec_.corrTable->ctGetObjSetId() : 0;
        if (const Rc rc = setId ? cuObjRtrvEnhanced(session, question, setId) : cuObjRtrv(session, question);
            rc.failed())
            return rc;
        const Rc rc = answer.receive();
        if (!isCommFailure(rc)) session.sendCachedEvents();
        return rc;
    }

    // --- Failures ---

    // 0 when the list goes on.
    Rc settle(const BatchAnswer& answer) {
        for (const ObjectFailure& failure : answer.failures())
            if (const Rc rc = settle(failure); rc.failed()) return rc;
        return {};
    }

    Rc settle(const ObjectFailure& failure) {
        restListEntry& entry = *failure.entry;
        const Rc why = failure.result.rc;
        ZAR_TRACE(TR_RESTORE, "'%s%s%s' failed, rc = %d\n", entry.fs, entry.hl, entry.ll, why);
        // Nothing is told yet: the entry is unmarked, so oneByOne() asks for it again, and that
        // try brings its own verdict.
        if (failure.verdict == Verdict::alone) return {};
        if (failure.verdict == Verdict::again && why != rc::mountNeeded) return why;
        // The user is asked about the volume while mountWait is not set. If the server still
        // reports it as not mounted after a request that was to wait, the object falls through and
        // is told as failed.
        if (failure.verdict == Verdict::again && !entry.mountWait) return waitForVolume(entry);
        // A known failure is not told a second time, and an abort is the user's own doing. If
        // telling fails, that result ends the list.
        if (!failure.result.known && why != rc::abortedByUser)
            if (const Rc told = rpTellFailed(restObj_, entry, why, failure.result.bytes); told.failed())
                return told;
        return failure.verdict == Verdict::stop ? why : rc::success;
    }

    Rc waitForVolume(restListEntry& entry) {
        const Rc answer = rpHandleMountWait(restObj_, rc::mountNeeded);
        if (answer != rc::waitForVolume) return answer == answer::skip ? rc::success : answer;
        // Has to be set before the retry: it makes the next request wait for the volume, and keeps
        // settle() from coming here again for the same object.
        entry.mountWait = true;
        return answer::retry;
    }

    // As of a day all is as it was. Else people may mean these files, too, and they have no place.
    void tellBuried() const {
        if (spec_.pitDate) return;
        for (const RestoreList::Buried& folder : restObj_.list.buried()) {
            if (folder.count == 0) continue;
            const std::string name = typedPathOf(folder.fs, folder.hl, folder.ll);
            tellWarning(
                formatText(u"%s was a folder before, and comes back as the file or link that it was last. "
                           u"What the backups have of that folder is left out (%d in all). To get it, name "
                           u"%s/ and another folder to restore into.",
                           name, folder.count, name));
        }
    }

    void setDirectoryTimes() {
        for (const std::size_t place : next_.directories()) {
            const restListEntry directory = restObj_.list.entry(place);
            setDirectoryDate(directory);
            if (const auto* const ofList =
                    directory.spec->extras.find<std::shared_ptr<RestoredDirectories>>())
                (*ofList)->add(directory);
        }
    }

    restoreObj& restObj_;
    const restoreSpec& spec_;
    NextBatch next_;
};

}  // namespace

Rc rpProcessRestList(restoreObj& restObj, const restoreSpec& spec) {
    // Refuses a call from within a run, for instance out of a notification. A second run would
    // reorder and empty the list while batches of the first still point to its entries.
    if (restObj.list.inUse()) return rc::unexpected;
    if (restObj.list.empty()) return {};
    const RestoreList::Use use(restObj.list);
    const Rc rc = ListRun(restObj, spec).run();
    restObj.notifyInfo.attrib = nullptr;  // the list goes
    return rc;
}

Rc rpReopen(restoreObj& restObj, Rc why) {
    const Rc rc =
        ReopenSess(*restObj.sessP, [&](SessionObject&, RestartEvent event, std::u16string_view timeLeft) {
            // Relies on RestoreNews having its news of reopening in the order of RestartEvent:
            // event 1 becomes reopenBegins, event 2 the value after it. A new event needs the
            // matching place in both.
            constexpr auto before = static_cast<std::uint16_t>(RestoreNews::reopenBegins) - 1;
            restObj.notifyInfo.reopenReason = timeLeft;
            return restObj.notify(static_cast<RestoreNews>(before + static_cast<std::uint16_t>(event)));
        });
    // That no restart took place tells the caller little, so it gets the cause of the loss
    // instead.
    return rc == rc::noRestart ? why : rc;
}

Rc rpHandleMountWait(restoreObj& restObj, Rc why) {
    // promptCode keeps the last answer. After askForVolume or skipObject the user is asked again;
    // others, such as waitAlways or skipAll, are used without a question.
    Rc answer = restObj.promptCode;
    if (answer == answer::askForVolume || answer == answer::skipObject)
        answer = restObj.notify(RestoreNews::mountVolume, why);
    if (answer == answer::waitAlways) {
        restObj.promptCode = answer;
        return rc::waitForVolume;
    }
    if (answer == answer::skipObject || answer == answer::skipAll) {
        restObj.promptCode = answer;
        // The skipped object is reported here, which is why waitForVolume() can turn answer::skip
        // into plain success.
        const Rc told = restObj.report(RestoreNews::failed, answer::skipped);
        return told.failed() ? told : answer::skip;
    }
    if (answer == rc::abortedByUser) return answer;
    if (answer == answer::askForVolume || answer == answer::waitForVolume) {
        restObj.promptCode = answer;
        const Rc told = restObj.report(RestoreNews::waiting, why);
        return told.failed() ? told : rc::waitForVolume;
    }
    // Other answers count as consent to wait this time, and the stored code goes back to asking at
    // the next volume.
    restObj.promptCode = answer::askForVolume;
    return rc::waitForVolume;
}

Rc rpTellStatistics(restoreObj& restObj) {
    // Other modes succeed without a question, so run() need not know what kind of session it has.
    if (restObj.sessP->attr.mode != SessionMode::lanFree) return {};
    AgentTraffic traffic;
    if (const Rc rc = cuGetStats(*restObj.sessP, traffic); rc.failed()) return rc;
    restObj.notifyInfo.lanFree = {traffic.bytesSent, traffic.bytesReceived, traffic.dataBytesSent,
                                  traffic.dataBytesReceived};
    return restObj.report(RestoreNews::lanFreeStats);
}

}  // namespace zar
