#include "backup/transactions/abort_handling.h"

#include <algorithm>
#include <iterator>

#include "backup/backup_controller.h"
#include "backup/codes.h"
#include "backup/groups/peer_groups.h"
#include "backup/object_news.h"
#include "backup/walk/migrated_files.h"
#include "base/answer.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/name_tests.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "filespace/codes.h"
#include "object/file_names.h"
#include "options/codes.h"
#include "reduction/subfile/delta_object.h"
#include "session/codes.h"
#include "session/conversation/answer_loop.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "status/codes.h"
#include "system/codes.h"
#include "verbs/restore_queries.h"
#include "wire/codes.h"

namespace zar {
namespace {

enum class OnAbort : std::uint8_t {
    sendAgain,
    sendAlone,
    aloneThenFail,  // alone; refused alone, it fails
    stop,           // with the reason
    otherSession,   // the consumer sends the transaction by another one
    mountVolume,
    noSpace,
    largerEstimate,
    renameConflict,
    wholeFile,  // in place of a difference
};

struct Row {
    std::uint16_t reason;
    OnAbort action;
    std::uint32_t message = 0;  // for the error log
    std::uint32_t lastMessage = message;
};

// A bare number is a reason of which nobody knows more than what to do.
// clang-format off
constexpr Row onAbort[] = {
    {0,                                   OnAbort::sendAgain},
    {abortReason::system,                 OnAbort::stop},
    {abortReason::noMatch,                OnAbort::aloneThenFail},
    {abortReason::byClient,               OnAbort::stop},
    {abortReason::noSuchObject,           OnAbort::aloneThenFail},
    {abortReason::noData,                 OnAbort::stop},
    {7,                                   OnAbort::stop},
    {8,                                   OnAbort::aloneThenFail},
    {abortReason::mountNeeded,            OnAbort::mountVolume},
    {abortReason::tooLarge,               OnAbort::aloneThenFail},
    {abortReason::noSpace,                OnAbort::noSpace},
    {abortReason::noRoomForObject,        OnAbort::noSpace},
    {abortReason::largerThanEstimated,    OnAbort::largerEstimate},
    {abortReason::notServed,              OnAbort::stop},
    {abortReason::busy,                   OnAbort::sendAgain},
    {16,                                  OnAbort::stop},
    {17,                                  OnAbort::stop},
    {18,                                  OnAbort::stop},
    {abortReason::poolUnavailable,        OnAbort::stop, 20270, 20271},
    {abortReason::storageUsedUp,          OnAbort::stop, 20267, 20269},
    {29,                                  OnAbort::stop},
    {30,                                  OnAbort::stop},
    {abortReason::duplicateObject,        OnAbort::renameConflict},
    {abortReason::restorePending,         OnAbort::stop},
    {abortReason::noMountPoint,           OnAbort::otherSession},
    {abortReason::noSuchBase,             OnAbort::wholeFile},
    {abortReason::attributesInconsistent, OnAbort::aloneThenFail, 1513},
    {abortReason::damagedData,            OnAbort::sendAlone},
    {241,                                 OnAbort::stop},
    {242,                                 OnAbort::sendAlone},
    {247,                                 OnAbort::stop},
    {abortReason::pieceMissing,           OnAbort::otherSession},
    {abortReason::dedupInconsistent,      OnAbort::otherSession},
    {abortReason::dedupOff,               OnAbort::otherSession},
    {258,                                 OnAbort::stop},
};
// clang-format on
static_assert(std::ranges::is_sorted(onAbort, {}, &Row::reason));

Row rowFor(std::uint16_t reason) {
    const auto row = std::ranges::lower_bound(onAbort, reason, {}, &Row::reason);
    if (row != std::end(onAbort) && row->reason == reason) return *row;
    return {reason, OnAbort::stop, 20272};
}

void giveUp(TxnItem& item, Rc why) {
    item.status = why;
    item.state.fail();
}

Rc stopWith(TxnItem& item, Rc why) {
    item.state.stop();
    return why;
}

// With all that its transaction has: an object that is sent alone would be a group of its own.
bool formsGroup(const funcSpecInfo& funcSpec) {
    return funcSpec.request.extras.find<FuncSpecGroup>() != nullptr;
}

// 0 to wait for the volume, rc::skippedByUser, or how the run ends.
Rc findMountWaitState(txnConCtx& ctx, TxnItem& item, funcSpecInfo& funcSpec) {
    const auto tell = [&](Rc status) {
        item.status = status;  // 0 asks, 1 only tells
        ctx.mountAsked = true;
        return ctx.tasklet->ccBackStatusCallbackRoutine(BackupNews::waiting, eventOf(item, &funcSpec));
    };
    const bool asks = ctx.mountAnswer == answer::askForVolume && !ctx.mountAsked;
    if (asks) ctx.mountAnswer = tell({});

    if (ctx.mountAnswer == answer::skipObject) {
        ctx.mountAnswer = answer::askForVolume;
        return rc::skippedByUser;
    }
    if (ctx.mountAnswer == answer::skipAll) return rc::skippedByUser;
    if (ctx.mountAnswer == answer::waitAlways) return {};
    if (ctx.mountAnswer == rc::abortedByUser) return rc::abortedByUser;
    if (ctx.mountAnswer != answer::askForVolume && ctx.mountAnswer != answer::waitForVolume)
        ctx.mountAnswer = answer::askForVolume;
    return asks || ctx.mountAsked ? Rc() : tell(1);
}

Rc waitForVolumeOf(txnConCtx& ctx, TxnItem& item, funcSpecInfo& funcSpec) {
    Rc answer;
    {
        // Who shares the session may go on while a person thinks.
        const pkMutexPause whileWaiting(ctx.session->mutex());
        answer = findMountWaitState(ctx, item, funcSpec);
    }
    if (answer == rc::skippedByUser) {
        giveUp(item, answer);
        return {};
    }
    if (answer.failed()) return stopWith(item, answer);
    item.status = {};
    item.mountWait = 2;
    if (formsGroup(funcSpec))
        item.state.sendAgain();
    else
        item.state.sendAlone();
    return {};
}

// The objects of a run that has not much room left: one that is larger than most may be
// left out, but not many in a row.
Rc findNoSpaceState(txnConCtx& ctx, TxnItem& item, Rc reason) {
    constexpr std::uint32_t mostSkips = 3, enoughToCompare = 3;
    constexpr std::uint64_t largeObject = 300 * 1024;

    ctx.controller.lacksRoom();
    if (!ctx.options->verbose) {
        giveUp(item, reason);
        return {};
    }
    if (ctx.noSpace.skips == mostSkips) return stopWith(item, reason);
    ++ctx.noSpace.skips;
    if (reason == rc::noServerSpace) {
        const std::uint64_t size = item.attrib.fileSize;
        const bool isLarge = ctx.noSpace.committedObjects >= enoughToCompare
                                 ? size >= ctx.noSpace.committedBytes / ctx.noSpace.committedObjects
                                 : size > largeObject;
        if (!isLarge) return stopWith(item, reason);
        ctx.noSpace.happened = true;
    }
    giveUp(item, reason);
    return {};
}

// The server has an object by the new name of this one: it is to be merged with it.
Rc HandleAbortDuplicateObject(TxnItem& item, Rc reason) {
    using enum AddCode;
    constexpr AddCode withNames[] = {backupFile,       backupDirectory, expire,
                                     updateAttributes, backupSpecial,   backupLink};
    if (std::ranges::find(withNames, item.kind) == std::end(withNames)) {
        (void)errorLogWrite(nlMsgTextW(20272, reason.number()));
        return stopWith(item, reason);
    }
    item.status = reason;
    item.state.sendAgain();
    NewNames* const names = item.extras.find<NewNames>();
    if (!names) return {};  // until its tries are spent
    fileSpec_t renamed = item.fileSpec;
    renamed.hl = names->hl;
    renamed.ll = names->ll;
    (void)errorLogWrite(formatText(u"Duplicate object '%s' was found on the server. Trying to force rename.",
                                   fmGetRealFullName(renamed)));
    names->force = true;
    return {};
}

// The server does not know what the difference was made to.
void sendWholeFile(TxnItem& item, Rc reason) {
    SubfileState* const subfile = item.extras.find<SubfileState>();
    item.state.sendAgain();
    if (StubState* const stub = item.extras.find<StubState>()) stub->refused = true;
    if (!subfile || !subfile->sent || !subfile->sent->isDelta()) return;  // it was another one
    (void)errorLogWrite(
        u"Invalid subfile recognition token encountered in transaction. "
        u"Resending transaction using full file backup.");
    item.status = reason;
    subfile->sent->refused();
    subfile->refused = true;
}

}  // namespace

// --- Objects ---

bool isGoneAlready(const TxnItem& item, std::uint16_t reason, std::uint32_t objects) {
    return item.kind == AddCode::expire && objects == 1 &&
           (reason == abortReason::noMatch || reason == abortReason::noSuchObject);
}

Rc findAbortState(txnConCtx& ctx, const txnSpec& spec, TxnItem& item, std::uint16_t reason,
                  std::uint32_t objects) {
    if (reason == rc::dedupInconsistent || reason == rc::dedupOff) item.dedup = false;
    const bool mayGoAlone = objects > 1 && !formsGroup(*spec.funcSpec);
    const Row row = rowFor(reason);
    if (row.message != 0 && row.action == OnAbort::stop)
        for (std::uint32_t message = row.message; message <= row.lastMessage; ++message)
            (void)errorLogWrite(nlMsgTextW(MessageNumber::computed(message), reason));

    switch (row.action) {
        case OnAbort::sendAgain:
            item.state.sendAgain();
            return {};
        case OnAbort::sendAlone:
            item.status = reason;
            item.state.sendAlone();
            return {};
        case OnAbort::aloneThenFail:
            if (objects > 1) {
                item.state.sendAlone();
                return {};
            }
            if (row.message == 1513)
                nlPrintf(1513, fmGetRealFullName(item.fileSpec), u"Attribs not consistent");
            giveUp(item, reason);
            return {};
        case OnAbort::stop:
            return stopWith(item, reason);
        case OnAbort::otherSession:
            item.retries = 0;
            item.state.sendAgain();
            return reason;
        case OnAbort::noSpace:
            if (!mayGoAlone) return findNoSpaceState(ctx, item, reason);
            item.state.sendAlone();
            return {};
        case OnAbort::largerEstimate:
            item.status = reason;
            item.estimateExceeded = true;
            if (objects > 1)
                item.state.sendAlone();
            else
                item.state.sendAgain();
            return {};
        case OnAbort::renameConflict:
            if (mayGoAlone) {
                item.state.sendAlone();
                return {};
            }
            return HandleAbortDuplicateObject(item, reason);
        case OnAbort::wholeFile:
            sendWholeFile(item, reason);
            return {};
        case OnAbort::mountVolume:
            if (!mayGoAlone) return waitForVolumeOf(ctx, item, *spec.funcSpec);
            item.state.sendAlone();  // the others may need no volume
            return {};
    }
    return {};
}

bool CancelPendingRestart(SessionObject& session, const fileSpec_t& backedUp) {
    const SessionNames& names = session.attr.names;
    if (cuRestoreQry(session, names.node(), names.queryOwner()).failed()) return false;
    std::vector<RestartableRestore> pending;
    {
        AnswerLoop answers(session);
        RestartableRestore restore;
        Rc rc;
        while ((rc = cuGetRestQryResp(answers, session, restore)).ok()) pending.push_back(restore);
        if (rc != rc::finished) return false;
    }
    const auto contains = [](std::u16string_view directory, std::u16string_view path) {
        return directory == u"\\" || isWithin(path, directory);  // the root of the file space has all
    };
    bool cancelled = false;
    for (const RestartableRestore& restore : pending) {
        if (restore.fsID != backedUp.fsID) continue;
        if (!contains(restore.hl, backedUp.hl) && !contains(backedUp.hl, restore.hl)) continue;
        ZAR_TRACE(TR_TXN, "CancelPendingRestart: canceling source: %s", restore.hl);
        cancelled = cuCancelRestore(session, restore.parameters).ok();
        if (!cancelled) return false;
    }
    return cancelled;
}

bool isLineLost(Rc rc) {
    return isCommFailure(rc) ||
           (rc.number() <= rc::tlsFailed.number() && rc.number() >= rc::serverSilent.number());
}

Rc findSendFailState(TxnItem& item) {
    constexpr Rc stops[] = {rc::abortedByUser, rc::noMemory,      rc::unexpected,    rc::unmappedError,
                            rc::notUsable,     rc::systemError,   rc::outOfSequence, rc::unknownCommMethod,
                            rc::noRestart,     rc::snapshotFailed};
    constexpr Rc fails[] = {rc::notFound,      rc::accessDenied,       rc::nameTooLong,
                            rc::skippedByUser, rc::fileSystemUnusable, rc::migratedAlready,
                            rc::notDiskFile,   rc::caseConflict,       rc::notMounted};
    const auto isOneOf = [&](const auto& codes) {
        return std::ranges::find(codes, item.status) != std::end(codes);
    };

    if (isLineLost(item.status) || isOneOf(stops)) return stopWith(item, item.status);
    if (isOneOf(fails)) {
        item.state.fail();
    } else if (item.status == rc::notConfirmed) {
        item.state.sendAgain();
    } else {
        if (item.status == rc::grewCompressed) item.compress = false;
        item.state.setAside();
    }
    return {};
}

// --- Transactions ---

TxnVerdict judge(const txnSpec& spec) {
    using enum TxnVerdict::Fate;
    static constexpr struct {
        Rc result;
        TxnVerdict verdict;
    } verdicts[] = {
        {rc::success, {done}},
        {rc::noMountPoint, {otherConsumer, 1, rc::noMountPoint}},
        {rc::dedupRefused, {otherSession, 1, rc::triesSpent}},
        {rc::dedupInconsistent, {otherSession, 1, rc::triesSpent}},
        {rc::dedupOff, {otherSession, 1, rc::triesSpent}},
        {rc::newSessionWanted, {otherSession}},
        {rc::newSessionWithoutDedup, {otherSession}},
        {rc::sendUncompressed, {otherSession}},
        {rc::snapshotLater, {later}},
    };
    for (const auto& row : verdicts)
        if (row.result == spec.result) return row.verdict;
    return {};
}

void reportBlamed(txnConCtx& ctx, txnSpec& spec) {
    // What the server refuses concerns every object; else one may have stopped the others.
    // None of them has to do with a lost line, or with a person's wish.
    if (isLineLost(spec.result) || spec.result == rc::abortedByUser) return;
    if (spec.result != spec.vote.reason && spec.result != rc::noServerSpace)
        std::erase_if(spec.items, [](const TxnItem& item) { return !item.state.isFatal(); });
    tlReportFailedObjects(ctx, spec, spec.result);
}

void tlReportFailedObjects(txnConCtx& ctx, txnSpec& spec, Rc why) {
    for (TxnItem& item : spec.items) {
        if (!item.state.isOpen() || item.kind == AddCode::updateArchivedDirectory) continue;
        item.status = why;
        item.state.finish();
        (void)reportFailed(*ctx.tasklet, spec.funcSpec.get(), item);
    }
}

}  // namespace zar
