/*
 * Follows a remote operation to its end by asking the server about it over and over. The loop
 * waits with the session free, then locks it, sends the question, reads the answer and hands it to
 * a listener, whose first filled result ends the loop. One listener turns the answers into backup
 * messages, the other into restore reports, and both map end states to return codes in the same
 * way. A stop is noticed during the waiting, before another question goes out.
 */
#include "image/nas/remote_monitor.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "backup/backup_controller.h"
#include "backup/object_news.h"
#include "base/codes.h"
#include "base/trace/trace.h"
#include "restore/restore_controller.h"
#include "session/session.h"

namespace zar {
namespace {

OperationState stateOf(const OperationProgress& progress) {
    return static_cast<OperationState>(progress.status);
}

// In small pieces, so that people who say stop do not wait for it.
Rc waitForTurn(const OperationNews& news, std::uint32_t seconds, const Pause& pause) {
    using namespace std::chrono_literals;
    // With 0 seconds there is no pause, just the check behind the loop. With 3 there are four
    // checks, one before each second and one after the last.
    for (; seconds > 0; --seconds) {
        if (news.isStopped()) return rc::abortedByUser;
        if (const Rc rc = pause(1s); rc.failed()) return rc;
    }
    return news.isStopped() ? rc::abortedByUser : rc::success;
}

}  // namespace

std::optional<Rc> operationResult(const OperationProgress& progress) {
    switch (stateOf(progress)) {
        case OperationState::completed:
            return Rc();
        case OperationState::aborted:
            return rc::abortedByUser;
        case OperationState::failed:
        case OperationState::failedAtServer:
        case OperationState::failedAtMover:
            // A failed state may come with reason 0, which would read as success, so systemError
            // takes its place.
            return progress.abortReason ? Rc(progress.abortReason) : rc::systemError;
        // Numbers that the enum does not have count as still going on, like running or waits.
        default:
            return std::nullopt;
    }
}

Rc monitorProcess(SessionObject& session, const OperationToken& token, OperationNews& news,
                  const Pause& pause) {
    std::uint32_t seconds = 0;  // it may be done already
    std::uint64_t before = 0;
    while (true) {
        {
            // The block ends before the lock below is taken, so the session is given up for the
            // waiting alone.
            const pkMutexPause othersMayWork(session.mutex());
            if (const Rc rc = waitForTurn(news, seconds, pause); rc.failed()) return rc;
        }
        // Question and answer must not be mixed with those of others. The lock lasts to the end of
        // the pass, so the listener also runs with the session locked.
        const SessionLock lock(session);
        OperationProgress progress;
        Rc rc = cuSendRemoteOpProgress(session, token);
        if (rc.ok()) rc = cuGetRemoteOpProgressResp(session, progress);
        if (rc.failed()) return rc;
        // An answer of 0 would make the loop ask without any pause.
        seconds = std::max<std::uint32_t>(progress.askAgainAfter, 1);
        // The highest count so far is kept, so a count that falls back gives 0 and not a huge
        // unsigned number: answers of 100, 80 and 150 bytes are told as 100, 0 and 50.
        const std::uint64_t known = std::exchange(before, std::max(before, progress.bytesMoved));
        if (const std::optional<Rc> result = news.hear(progress, before - known)) {
            ZAR_TRACE(TR_NAS, "%s Exit.  rc = %d", "monitorProcess()", *result);
            return *result;
        }
    }
}

// --- Backups ---

bool BackupOperationNews::isStopped() const {
    return ctx_.controller.bacIsAborted();
}

// Once for each change.
Rc BackupOperationNews::tellChange(StatusChange::To to) {
    // The change is noted before its message goes out, so a message that fails is not sent again
    // for the same change.
    if (std::exchange(toldChange_, to) == to) return {};
    StatusChange change;
    change.to = to;
    change.spec = &spec_.items.front().fileSpec;
    return ctx_.tasklet->ccMsgStatus(change);
}

std::optional<Rc> BackupOperationNews::hear(const OperationProgress& progress, std::uint64_t moved) {
    const auto tellMoved = [&] {
        return ctx_.tasklet->ccMsgTimer(
            {.kind = Transfer::Kind::wholeObject, .bytes = moved, .percentage = progress.percentComplete});
    };
    Rc answer;
    switch (stateOf(progress)) {
        case OperationState::running:
            answer = tellMoved();
            break;
        case OperationState::prepares:
            answer = tellChange(StatusChange::To::operationPrepares);
            break;
        case OperationState::moves:
            // The answer to this message counts, the one to the bytes is dropped.
            answer = tellChange(StatusChange::To::operationMoves);
            (void)tellMoved();
            break;
        case OperationState::finishes:
            answer = tellChange(StatusChange::To::operationFinishes);
            break;
        case OperationState::waits: {
            // This is not reset, so an operation that waits, runs and waits again is told of once.
            if (std::exchange(toldWait_, true)) break;
            BackupEvent event = eventOf(spec_.items.front(), spec_.funcSpec.get());
            event.result = 1;  // to be shown, not to be asked
            answer = ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::waiting, event);
            break;
        }
        default:
            // The last bytes are told before the end is. An unknown state gives no result here and
            // the monitor goes on.
            if (const std::optional<Rc> result = operationResult(progress)) {
                (void)tellMoved();
                return ended(progress, *result);
            }
    }
    // Just an abort by the user ends the monitoring from here. Other failures to deliver a message
    // leave the operation running and watched.
    return answer == rc::abortedByUser ? std::optional(answer) : std::nullopt;
}

std::optional<Rc> BackupOperationNews::ended(const OperationProgress& progress, Rc result) {
    TxnItem& item = spec_.items.front();
    // The item gets its result first, because the events and the failure report below are made
    // from it.
    item.status = result;
    item.attrib.fileSize = progress.bytesMoved;
    item.state.finish();
    const auto tell = [&](BackupNews news) {
        (void)ctx_.tasklet->ccBackStatusCallbackRoutine(news, eventOf(item, spec_.funcSpec.get()));
    };
    reportInspected(*ctx_.tasklet, item.fileSpec, item.attrib);
    if (result.failed()) {
        (void)reportFailed(*ctx_.tasklet, spec_.funcSpec.get(), item);
        // A filled result ends the monitor even when it holds 0. The failure itself stays in
        // item.status.
        return result == rc::abortedByUser ? result : rc::success;
    }
    tell(BackupNews::sent);
    tell(BackupNews::committed);
    return result;
}

// --- Restores ---

bool RestoreOperationNews::isStopped() const {
    // Without a controller nobody can stop the restore from here.
    const QzcRestoreController* const controller = restObj_.shared.controller;
    return controller && controller->isAborted();
}

std::optional<Rc> RestoreOperationNews::hear(const OperationProgress& progress, std::uint64_t moved) {
    if (stateOf(progress) == OperationState::waits) {
        if (std::exchange(toldWait_, true)) return std::nullopt;
        const Rc rc = restObj_.report(RestoreNews::waiting, {}, progress.bytesMoved);
        return rc == rc::abortedByUser ? std::optional(rc) : std::nullopt;
    }
    const std::optional<Rc> result = operationResult(progress);
    const bool runs =
        stateOf(progress) == OperationState::running || stateOf(progress) == OperationState::prepares;
    // The states moves and finishes, and unknown ones, are passed over without a report.
    if (!runs && !result) return std::nullopt;

    RemoteOperation& told = restObj_.notifyInfo.remoteOperation;
    // The end state leaves code and date as they are, so the last report can still show those of
    // the running operation.
    if (runs) {
        told.code = progress.processId;
        told.date = progress.endTime;
    }
    told.value = moved;
    told.moreFlags = {progress.status, progress.abortReason, progress.percentComplete};
    restObj_.notifyInfo.percentage = progress.percentComplete;
    const Rc answer = restObj_.report(RestoreNews::remoteProgress, {}, moved);
    // While it runs, the result is empty, so this has to return before the result is looked into.
    if (runs) return answer == rc::abortedByUser ? std::optional(answer) : std::nullopt;
    if (result->failed()) {
        (void)restObj_.report(RestoreNews::failed, *result);
        return result;
    }
    (void)restObj_.report(RestoreNews::restored, rc::finished, progress.bytesMoved);
    (void)restObj_.report(RestoreNews::finished, {}, progress.bytesMoved);
    return result;
}

// --- All of them ---

Rc queryRemoteOps(SessionObject& session, std::vector<ServerOperation>& operations) {
    // Entries of an earlier call must not remain, even if the question fails.
    operations.clear();
    if (const Rc rc = cuSendRemoteOpQry(session, u"", 0); rc.failed()) return rc;
    AnswerLoop answers(session);
    ServerOperation operation;
    while (cuGetQryRemoteQryResp(answers, session, operation).ok()) operations.push_back(operation);
    return operations.empty() ? Rc(abortReason::noMatch) : Rc();
}

}  // namespace zar
