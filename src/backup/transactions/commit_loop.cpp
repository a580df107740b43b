#include "backup/transactions/commit_loop.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <utility>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "backup/codes.h"
#include "backup/groups/peer_groups.h"
#include "backup/object_news.h"
#include "backup/sealed_notes.h"
#include "backup/sending/read_ahead.h"
#include "backup/sending/send_context.h"
#include "backup/sending/send_decisions.h"
#include "backup/sending/send_object.h"
#include "backup/transactions/abort_handling.h"
#include "backup/unreadable_folders.h"
#include "backup/walk/open_databases.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/attributes/attribute_setting.h"
#include "filedata/codes.h"
#include "reduction/subfile/delta_object.h"
#include "session/codes.h"
#include "session/conversation/server_questions.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "status/return_code_messages.h"
#include "verbs/backup_updates.h"
#include "wire/codes.h"

namespace zar {
namespace {

constexpr std::uint32_t triesBeforeAside = 2, mostTries = 4;

void delayForTest(TestFlag flag) {
    if (testFlag(flag)) (void)psThreadDelay(std::chrono::milliseconds(testFlagNumber(flag)));
}

// A file that changed while it was read counts as sent where its copy group lets it.
bool mayKeepChanged(const txnConCtx& ctx, const TxnItem& item) {
    return item.serialization == Serialization::dynamic ||
           (item.serialization == Serialization::sharedDynamic &&
            item.changeRetries > static_cast<std::uint32_t>(ctx.options->changingRetries));
}

bool mayNotTryAgain(const txnConCtx& ctx, const TxnItem& item) {
    return item.serialization == Serialization::staticCopy ||
           (item.serialization == Serialization::sharedStatic &&
            item.changeRetries > static_cast<std::uint32_t>(ctx.options->changingRetries));
}

PackingRules rulesFor(const txnConCtx& ctx, const txnSpec& spec) {
    CommObject& line = ctx.session->connection();
    line.packsData = line.packs && wantsCompression(ctx.session->attr.compression, ctx.options->compression);
    PackingRules rules =
        packingRulesFor(*ctx.session, spec.compressAlways, ctx.dedup ? &ctx.dedup->tiers : nullptr);
    rules.fileSpaces = spec.funcSpec->request.srvCorrTable;
    // Groups are whole without objects outside of them.
    if (spec.groupLeaderId == 0 && !spec.funcSpec->request.extras.find<FuncSpecGroup>())
        rules.deltas = ctx.deltas;
    return rules;
}

class CommitLoop {
public:
    CommitLoop(txnConCtx& ctx, txnSpec& spec)
        : ctx_(ctx),
          spec_(spec),
          funcSpec_(*spec.funcSpec),
          kind_(*kindOf(funcSpec_.request.opType)),
          session_(*ctx.session) {}

    Rc PrivFlush();

private:
    // One server transaction.
    struct Round {
        Round(txnConCtx& ctx, const txnSpec& spec, BackupKind& kind)
            : transaction(*ctx.session),
              packing(rulesFor(ctx, spec)),
              readAhead(
                  ctx.readers, ctx.tools, packing, kind, ctx.dedup.get(), spec.items,
                  ctx.session->connection().inProcess() ? ReadAhead::mostHere : ReadAhead::mostOverLine) {}
        Transaction transaction;
        const PackingRules packing;
        ReadAhead readAhead;
        std::uint32_t objects = 0;
        std::uint64_t bytes = 0;
        bool clientAborts = false;
    };

    Rc PrivFlush2();
    void takeUpAgain();
    Rc PFtxnListLoop(Round& round);
    // A big transaction has more objects than the server takes at once. Its pieces stay below the limits,
    // unless one object alone exceeds them.
    bool isFull(const Round& round, const TxnItem& next) const {
        return round.objects > 0 && (round.objects + 1 >= spec_.groupMax ||
                                     round.bytes + fioCalcStreamSize(next.attrib) > spec_.byteLimit);
    }
    Rc begin(Round& round);
    Rc sendIt(Round& round, TxnItem& item, DataAhead ahead);
    Rc settleSent(Round& round, TxnItem& item, DataAhead ahead, bool& stopHere);
    Rc giveUp(TxnItem& item);
    Rc end(Round& round);
    void countPacked(const Round& round);
    void committed();
    void objectCommitted(TxnItem& item);
    Rc aborted(const Round& round, std::uint16_t reason);

    SendContext sendContext(const Round& round) const {
        return {ctx_.session, *ctx_.tasklet, *ctx_.confirm, funcSpec_,       round.packing,
                ctx_.tools,   ctx_.readers,  kind_,         ctx_.dedup.get()};
    }
    Rc tell(BackupNews news, const TxnItem& item) {
        return ctx_.tasklet->ccBackStatusCallbackRoutine(news, eventOf(item, &funcSpec_));
    }

    txnConCtx& ctx_;
    txnSpec& spec_;
    funcSpecInfo& funcSpec_;
    BackupKind& kind_;
    SessionObject& session_;
    const FuncSpecGroup* const peerGroup_ = funcSpec_.request.extras.find<FuncSpecGroup>();
    std::size_t open_ = 0;  // objects neither committed nor given up
    // To ask how much took the way past the network takes longer than a small file: the last of several
    // is asked for all.
    static constexpr std::uint64_t enoughToCount = 1024 * 1024;
    std::uint64_t uncounted_ = 0;
};

Rc CommitLoop::PrivFlush() {
    Rc rc = PrivFlush2();
    if (rc == rc::restorePending && ctx_.options->clientView == ClientView::express &&
        sessTestFuncMap(session_, ServerFunction::express) &&
        CancelPendingRestart(session_, funcSpec_.request.fileSpec)) {
        takeUpAgain();
        rc = PrivFlush2();
    }
    while (isCommFailure(rc)) {
        const Rc reopened = ReopenSess(session_, reopenNews(ctx_.tasklet));
        if (reopened == rc::noRestart) return rc;
        if (reopened.failed()) return reopened;
        // The server has forgotten what chunks it got, and the line on which it is asked may be cut, too.
        if (ctx_.dedup) ctx_.dedup = ctx_.controller.dedupFor(session_);
        takeUpAgain();
        rc = PrivFlush2();
    }
    return rc;
}

// What is neither committed nor given up begins anew.
void CommitLoop::takeUpAgain() {
    for (TxnItem& item : spec_.items) {
        if (!item.state.isOpen()) continue;
        item.status = {};
        item.state.sendAgain();
    }
}

Rc CommitLoop::PrivFlush2() {
    open_ = static_cast<std::size_t>(
        std::ranges::count_if(spec_.items, [](const TxnItem& item) { return !item.state.isDone(); }));
    traceMsg(TR_TXN, 20244, std::to_string(spec_.byteTotal), open_);
    while (open_ > 0) {
        const std::size_t before = open_;
        for (TxnItem& item : spec_.items)  // what was not committed is to be sent anew
            if (SubfileState* subfile = item.extras.find<SubfileState>()) subfile->sent = nullptr;
        noteBeforeSending(ctx_, spec_);
        Round round(ctx_, spec_, kind_);
        ctx_.confirm->startTransaction();
        ctx_.mountAsked = false;
        if (const Rc rc = PFtxnListLoop(round); rc.failed()) return rc;
        if (round.transaction.isOpen()) {
            if (const Rc rc = end(round); rc.failed()) return rc;
        } else if (open_ == before) {
            ZAR_TRACE(TR_TXN, "PrivFlush2(): nothing could be sent.");
            return rc::systemError;
        }
    }
    traceMsg(TR_TXN, 20264);
    return {};
}

// Fills one server transaction.
Rc CommitLoop::PFtxnListLoop(Round& round) {
    const InstrInterval timed(InstrCategory::transaction);
    for (TxnItem& item : spec_.items) {
        if (item.state.isDone()) continue;
        if (spec_.bigTxn && isFull(round, item)) break;
        if (item.state.isOpen()) {
            if (round.objects > 0 && item.retries > triesBeforeAside) item.state.setAside();
            if (round.objects > 0 && (item.state.isAlone() || item.state.isSetAside())) break;
            if (item.status == rc::fileChanging && mayNotTryAgain(ctx_, item)) {
                item.state.fail();
            } else if (item.retries > mostTries) {
                if (item.status.ok() || item.status == rc::notConfirmed) item.status = rc::triesSpent;
                item.state.fail();
            }
        }
        bool stopHere = false;
        if (item.state.isOpen()) {
            DataAhead ahead = round.readAhead.take(item);
            // Who waits for another one's commit ends his own transaction first: otherwise that one sends
            // anew whatever he meets of it.
            if (ahead.waitsForOther && round.objects > 0 && spec_.groupLeaderId == 0) break;
            if (!round.transaction.isOpen())
                if (const Rc rc = begin(round); rc.failed()) return rc;
            const Rc answer = tell(BackupNews::started, item);
            if (answer == rc::abortedByUser) return answer;
            if (answer.ok()) {
                if (const Rc rc = settleSent(round, item, std::move(ahead), stopHere); rc.failed()) return rc;
            } else {
                item.status = answer;
                item.state.fail();
            }
        }
        if (item.state.isFailed())
            if (const Rc rc = giveUp(item); rc.failed()) return rc;
        if (stopHere || (item.state.awaitsVote() && item.state.isAlone())) break;
    }
    traceMsg(TR_TXN, 20255);
    return {};
}

Rc CommitLoop::begin(Round& round) {
    const InstrInterval timed(InstrCategory::beginTxnVerb);
    traceMsg(TR_TXN, 20245);
    const bool enhanced = sessTestFuncMap(session_, ServerFunction::version3);
    if (const Rc rc = enhanced ? round.transaction.begin(spec_.byteTotal, spec_.withoutDirectories)
                               : round.transaction.begin();
        rc.failed()) {
        traceMsg(TR_TXN, 20248, rc);
        return rc;
    }
    if (spec_.firstCg.set && session_.attr.mode == SessionMode::lanFree)
        if (const Rc rc = cuSendVsTxnMcSetting(session_, spec_.firstCg.mgmtClass, spec_.firstCg.copyGroup,
                                               spec_.firstCg.archive);
            rc.failed())
            return rc;
    if (peerGroup_) return cuGroupHandler(session_, GroupAction::open, groupType::peer);
    if (spec_.groupLeaderId != 0)
        return cuGroupHandler(session_, GroupAction::add, groupType::peer, spec_.groupLeaderId);
    return {};
}

// Sends the object and finds out where it stands then.
Rc CommitLoop::settleSent(Round& round, TxnItem& item, DataAhead ahead, bool& stopHere) {
    item.verbSent = item.changedWhileRead = false;
    item.bytes = {};
    traceMsg(TR_TXN, 20246, item.fileSpec.fs, item.fileSpec.hl, item.fileSpec.ll);
    item.status = sendIt(round, item, std::move(ahead));
    if (item.status.failed()) traceMsg(TR_TXN, 20251, item.status);
    if (item.status == rc::abortedByUser) return item.status;
    if (item.status == rc::notFound && !item.verbSent && OpenDatabases::isLogThatWent(item)) {
        item.state.finish();
        --open_;
        return {};
    }

    if (item.status == rc::fileChanging) {
        ++item.changeRetries;
        if (mayKeepChanged(ctx_, item)) {
            item.changedWhileRead = !OpenDatabases::isIndexOfLog(item);
            item.status = {};
        }
    } else {
        ++item.retries;
    }
    spec_.fsValue = item.fileSpec.fsID;
    if (item.verbSent) {
        ++round.objects;
        round.bytes += item.bytes.sent;
        uncounted_ += item.bytes.sent;
        const bool isWorthIt = uncounted_ >= enoughToCount || &item == &spec_.items.back();
        if (session_.attr.mode == SessionMode::lanFree && isWorthIt) {
            uncounted_ = 0;
            AgentTraffic traffic;
            if (cuGetStats(session_, traffic).ok())
                item.extras.get<TransferCounters>().lanFree = {traffic.bytesSent, traffic.bytesReceived,
                                                               traffic.dataBytesSent,
                                                               traffic.dataBytesReceived};
        }
    }
    // For a single object the vote tells how it went.
    if (item.status.failed() || (spec_.items.size() > 1 && !item.state.isAlone()))
        if (tell(BackupNews::sent, item) == rc::abortedByUser) return rc::abortedByUser;

    if (item.status.ok() || (item.status == rc::notConfirmed && item.verbSent)) {
        item.state.sent();
        stopHere = item.status.failed();  // the server says why when it is asked to commit
        return {};
    }
    // What the server has of the object can only be taken back with the whole transaction.
    stopHere = round.clientAborts = item.verbSent;
    const Rc rc = findSendFailState(item);
    if (rc.failed()) traceMsg(TR_TXN, 20252, rc);
    return rc;
}

Rc CommitLoop::sendIt(Round& round, TxnItem& item, DataAhead ahead) {
    if (rowOf(item.kind).verb == AddCodeRow::Verb::none) {
        ZAR_TRACE(TR_TXN, "PrivFlush - Invalid kind %d", static_cast<int>(item.kind));
        return rc::systemError;
    }
    return sdSendObj(sendContext(round), item, std::move(ahead));
}

// Reports an object that failed. The object is done with that.
Rc CommitLoop::giveUp(TxnItem& item) {
    traceMsg(TR_TXN, 20254);
    if (item.status == rc::notFound && funcSpec_.looksAgain && !objectType::isDirectory(item.attrib.type)) {
        funcSpec_.missed.add(item.fileSpec, item.attrib);
        item.state.finish();
        --open_;
        return {};
    }
    const bool isKnown = objectType::isDirectory(item.attrib.type) &&
                         UnreadableFolders::areToldOf(funcSpec_.request, item.fileSpec, item.status);
    const Rc answer = isKnown ? Rc() : tell(BackupNews::failed, item);
    item.state.finish();
    --open_;
    ctx_.controller.unread.add(item.attrib);
    noteLeftOut(&funcSpec_, item.fileSpec, item.status);
    if (answer == rc::abortedByUser) return answer;
    return {};
}

Rc CommitLoop::end(Round& round) {
    const InstrInterval timed(InstrCategory::endTxnVerb);
    if (round.clientAborts) {
        const Rc rc = round.transaction.abort(abortReason::byClient);
        if (isLineLost(rc)) return rc;
        countPacked(round);
        for (TxnItem& item : spec_.items) {
            if (!item.state.awaitsVote()) continue;
            item.state.notSent();
            if (item.retries > 0) --item.retries;  // it was not at fault
        }
        if (ctx_.dedup) ctx_.dedup->aborted(abortReason::byClient);
        return {};
    }

    for (ObjectFollower* follower : backupKinds().followers)
        if (const Rc rc = follower->beforeVote(ctx_, spec_); rc.failed()) return rc;

    if (peerGroup_ && round.objects > 0)
        if (const Rc rc = sdSendGroupLeader(session_, *peerGroup_, round.bytes); rc.failed()) return rc;

    const bool abortsForTest = testFlag(TEST_ENDTXN);
    const Rc rc = abortsForTest
                      ? round.transaction.abort(static_cast<std::uint16_t>(testFlagNumber(TEST_ENDTXN)))
                      : round.transaction.end();
    ZAR_TRACE(TR_TXN, "PrivFlush2(): cuEndTxn(): rc=%d, %u objects, %llu bytes, %u confirms.", rc,
              round.objects, round.bytes, ctx_.confirm->txnCount());
    spec_.vote = round.transaction.answer();
    if (!abortsForTest && rc != voteResult(spec_.vote.vote, spec_.vote.reason)) {  // no vote came
        traceMsg(TR_TXN, 20257, rc);
        return rc;
    }
    delayForTest(TEST_TXNDELAY);
    countPacked(round);
    if (!abortsForTest && rc.ok()) {
        committed();
        return {};
    }
    return aborted(
        round, abortsForTest ? static_cast<std::uint16_t>(testFlagNumber(TEST_ENDTXN)) : spec_.vote.reason);
}

// Where the line packs, only now is it known what of the objects has left this computer.
void CommitLoop::countPacked(const Round& round) {
    const std::uint64_t spared = std::min(session_.connection().takeSparedData(), round.bytes);
    if (spared == 0) return;
    // The whole was counted on its way. Unsigned numbers add up to less as well.
    (void)ctx_.tasklet->ccMsgTimer({.bytes = 0 - spared});
    if (!session_.connection().packsData) return;  // small verbs are, without COMPRESSION YES
    const double left = 1 - static_cast<double>(spared) / static_cast<double>(round.bytes);
    const auto shrink = [left](std::uint64_t& bytes) {
        bytes = static_cast<std::uint64_t>(std::llround(left * static_cast<double>(bytes)));
    };
    for (TxnItem& item : spec_.items) {
        if (!item.state.awaitsVote()) continue;
        shrink(item.bytes.sent);
        if (item.extras.find<TransferCounters>()) shrink(item.extras.get<TransferCounters>().dedup.back());
    }
}

void CommitLoop::committed() {
    traceMsg(TR_TXN, 20258);
    delayForTest(TEST_TXNDELAYCOMMIT);
    if (ctx_.dedup) ctx_.dedup->committed();
    for (ObjectFollower* follower : backupKinds().followers) follower->afterCommit(ctx_, spec_);
    for (TxnItem& item : spec_.items) {
        if (!item.state.awaitsVote()) continue;
        if (item.status == rc::notConfirmed) {
            item.state.sendAgain();  // its data did not come to the end
            continue;
        }
        objectCommitted(item);
    }
}

void CommitLoop::objectCommitted(TxnItem& item) {
    if (spec_.items.size() == 1 || item.state.isAlone()) (void)tell(BackupNews::sent, item);
    item.state.finish();
    --open_;
    traceMsg(TR_TXN, 20261, static_cast<std::uint32_t>(&item - spec_.items.data()), item.fileSpec.fs,
             item.fileSpec.hl, item.fileSpec.ll);

    const AddCodeRow& row = rowOf(item.kind);
    BackupEvent event = eventOf(item, &funcSpec_);
    if (item.kind == AddCode::backupFile && funcSpec_.request.resetArchAttr)
        fioResetArchiveAttribute(item.fileSpec, item.attrib);
    for (ObjectFollower* follower : backupKinds().followers)
        follower->committed(ctx_, funcSpec_, item, event);
    (void)ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::committed, event);
    if (const SubfileState* subfile = item.extras.find<SubfileState>(); subfile && subfile->sent)
        subfile->sent->committed();

    if (row.countsBytes) {
        ctx_.noSpace.committedBytes += item.attrib.fileSize;
        ++ctx_.noSpace.committedObjects;
    }
    if (ctx_.noSpace.skips > 0) --ctx_.noSpace.skips;
}

Rc CommitLoop::aborted(const Round& round, std::uint16_t reason) {
    ZAR_TRACE(TR_TXN, "PrivFlush2(): the server aborted the transaction, reason %u.", reason);
    delayForTest(TEST_TXNDELAYABORT);
    if (ctx_.dedup) ctx_.dedup->aborted(reason);
    if (reason == rc::dedupRefused || reason == rc::dedupInconsistent || reason == rc::dedupOff)
        (void)tellText(*ctx_.tasklet, nlMsgTextW(QzcRCMap::ccMap(reason)));
    FirstFailure stop;
    for (TxnItem& item : spec_.items) {
        if (!item.state.awaitsVote()) continue;
        if (isGoneAlready(item, reason, round.objects)) {
            item.state.finish();
            --open_;
            continue;
        }
        if (spec_.items.size() == 1 || item.state.isAlone()) {
            item.status = rc::notConfirmed;
            (void)tell(BackupNews::sent, item);
        }
        item.status = {};
        const Rc rc = findAbortState(ctx_, spec_, item, reason, round.objects);
        if (rc.failed()) traceMsg(TR_TXN, 20263, static_cast<std::uint32_t>(&item - spec_.items.data()), rc);
        stop.note(rc);
    }
    return stop.result();
}

}  // namespace

Rc tlFlushTxnSpec(txnConCtx& ctx, txnSpec& spec) try {
    if (spec.items.empty()) return spec.result = Rc();
    spec.result = CommitLoop(ctx, spec).PrivFlush();
    traceMsg(TR_TXN, 20265, spec.result);
    return spec.result;
} catch (const std::bad_alloc&) {
    return spec.result = rc::noMemory;
}

}  // namespace zar
