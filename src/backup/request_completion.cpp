#include "backup/request_completion.h"

#include <set>
#include <utility>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "backup/groups/group_leaders.h"
#include "backup/object_news.h"
#include "backup/request_preparation.h"
#include "backup/transactions/followers.h"
#include "backup/walk/known_objects.h"
#include "backup/walk/listed_objects.h"
#include "base/codes.h"
#include "base/trace/trace.h"
#include "filespace/attribute_updates.h"
#include "filespace/client_corr_table.h"
#include "filespace/server_corr_table.h"
#include "localdb/fs_statistics.h"
#include "object/file_names.h"
#include "platform/text/text_bytes.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "verbs/file_space_verbs.h"
#include "verbs/run_history.h"

namespace zar {
namespace {

// A volume may have got another file system since it was registered.
Rc updateFileSpaceType(SessionObject& session, const baSpec& request) {
    const FileSpaceFacts& space = *request.fileSpec.space;
    if (!request.srvCorrTable || !space.corrEntry) return {};
    const ServerCorrEntryPtr atServer = request.srvCorrTable->ctFindCorrItem(request.fileSpec.fsID);
    const std::u16string& type = space.corrEntry->info.fsType;
    if (!atServer || type.empty() || atServer->fsType == type) return {};
    return fsTypeUpdate(session, fmGetRealFsName(request.fileSpec), type);
}

// For a fail-over the dates of the transactions alone count, which are noted here, too.
bool notesParts(SessionObject& session) {
    return sessTestFuncMap(session, ServerFunction::version7_1) && !session.options()->failOverMode;
}

// The server counts the next backup from this one's date, but only when the whole file space
// was looked through.
Rc updateFileSpace(SessionObject& session, const funcSpecInfo& funcSpec) {
    const baSpec& request = funcSpec.request;
    if (request.extras.find<StaysHere>()) return {};
    const std::string run = nameOfRun(request);
    const auto* const listed = request.extras.find<FileListRequest>();
    const bool hasRun = listed || !run.empty();
    const auto tellOf = [&](std::uint32_t fileSpace, std::uint64_t action) {
        return cuFSUpdEnhanced(session, {.fsID = fileSpace,
                                         .actions = action | (hasRun ? fsUpdate::runEnds : 0),
                                         .fsInfo = bytesOf(run)});
    };
    const auto tell = [&](std::uint64_t action) { return tellOf(request.fileSpec.fsID, action); };
    if (request.extras.find<KnownObjects>()) (void)tell(fsUpdate::incrementalImage);
    if (!request.fsUpdateStart) {  // a part of it: only people want to know when
        if (!sessTestFuncMap(session, ServerFunction::version7_1)) return {};
        const BackupKind* const kind = kindOf(request.opType);
        const bool archives = kind && kind->archives();
        const std::uint64_t action = !notesParts(session) ? 0
                                     : archives           ? fsUpdate::archiveStored
                                                          : fsUpdate::backupStored;
        if (!listed && (action != 0 || hasRun)) (void)tell(action);
        if (listed)
            for (const std::uint32_t fileSpace : *listed->fileSpaces) (void)tellOf(fileSpace, action);
        return {};
    }
    if (!funcSpec.workDone) return {};
    if (!request.fsUpdateEnd || funcSpec.failCount == 0) {
        if (const Rc rc = tell(fsUpdate::backupCompleted); rc.failed()) return rc;
        if (sessTestFuncMap(session, ServerFunction::version7_1_1))  // what kind of machine it is of
            (void)cuFSUpdEnhanced(session, {.fsID = request.fileSpec.fsID,
                                            .actions = fsUpdate::entity,
                                            .entityType = session.attr.firstPlatform});
    } else if (hasRun) {
        (void)tell(0);
    }
    return updateFileSpaceType(session, request);
}

// All steps that let the request begin, whatever the others answer.
void endSteps(txnConCtx& ctx, funcSpecInfo& funcSpec, bool failed) {
    const std::vector<RequestStep*>& steps = backupKinds().steps;
    while (funcSpec.stepsBegun > 0) {
        const Rc rc = steps[--funcSpec.stepsBegun]->ends(ctx, funcSpec, failed);
        if (rc.ok()) continue;
        ++funcSpec.failCount;
        funcSpec.noteResult(rc);
    }
}

void saveStatistics(const baSpec& request) {
    const FsStatistics& statistics = *request.fsStats;
    const auto longest = static_cast<std::uint32_t>(statistics.maxPath);
    const bool isSaved = countsWhole(request) ? statistics.save().ok()
                                              : !hasLongerPath(statistics) ||
                                                    statistics.setUint32(longest, FsStatKey::maxPath);
    if (!isSaved) ZAR_TRACE(TR_STATS, "completeRequest(): the figures were not saved\n");
}

// A transaction for each of 500 folders without a change takes longer than their backup. Who is killed before
// it has told of some tells of them the next time.
bool mayWait(const txnConCtx& ctx, const funcSpecInfo& funcSpec) {
    const baSpec& request = funcSpec.request;
    return ctx.gathersEnded && !funcSpec.hasSent && !request.fsUpdateStart &&
           request.opType == RequestType::incremental && !request.extras.find<KnownObjects>() &&
           !request.extras.find<FileListRequest>() && notesParts(*ctx.session);
}

void tellSteps(txnConCtx& ctx, const funcSpecInfo& funcSpec) {
    for (RequestStep* step : backupKinds().steps) step->noted(ctx, funcSpec);
}

void noteEnd(txnConCtx& ctx, funcSpecInfo& funcSpec) {
    funcSpec.noteResult(updateFileSpace(*ctx.session, funcSpec));
    if (funcSpec.rc().ok()) tellSteps(ctx, funcSpec);
}

// In one transaction.
Rc noteTogether(SessionObject& session, const std::vector<funcSpecPtr>& ended) {
    Transaction transaction(session);
    if (const Rc rc = transaction.begin(); rc.failed()) return rc;
    std::set<std::uint32_t> dated;
    for (const funcSpecPtr& one : ended) {
        const std::uint32_t fileSpace = one->request.fileSpec.fsID;
        const std::string run = nameOfRun(one->request);
        const std::uint64_t date = dated.insert(fileSpace).second ? fsUpdate::backupStored : 0;
        const Rc rc = cuFSUpdEnhanced(session, {.fsID = fileSpace,
                                                .actions = date | (run.empty() ? 0 : fsUpdate::runEnds),
                                                .fsInfo = bytesOf(run),
                                                .ownTransaction = false});
        if (rc.failed()) return rc;
    }
    return transaction.end();
}

void completeRequest(txnConCtx& ctx, const funcSpecPtr& ended) {
    funcSpecInfo& funcSpec = *ended;
    const bool aborted = ctx.controller.bacIsAborted();
    const bool alive = ctx.session && !aborted && funcSpec.rc().ok() && checkSession(*ctx.session).ok();
    const baSpec& request = funcSpec.request;
    if (funcSpec.triedLater) return endSteps(ctx, funcSpec, true);

    endSteps(ctx, funcSpec, funcSpec.rc().failed() || aborted);
    BackupKind* const kind = kindOf(request.opType);
    if (request.fsStats && funcSpec.workDone) saveStatistics(request);
    if (alive && funcSpec.rc().ok()) {
        if (kind) funcSpec.noteResult(kind->complete(ctx, funcSpec));
        if (funcSpec.rc().ok() && mayWait(ctx, funcSpec))
            ctx.ended.push_back(ended);
        else if (funcSpec.rc().ok())
            noteEnd(ctx, funcSpec);
    }
    if (kind && kind->reportsItsEnd()) {
        StatusChange end;
        end.to = aborted ? StatusChange::To::requestAborted : StatusChange::To::requestEnded;
        end.selector = static_cast<std::uint32_t>(funcSpec.rc().number());
        end.spec = &request.fileSpec;
        end.value = static_cast<std::int32_t>(funcSpec.failCount);
        end.secondValue = funcSpec.workDone;
        (void)ctx.tasklet->ccMsgStatus(end);
    }
    if (funcSpec.rc() != rc::runEnded) ctx.controller.bacSetRunRc(funcSpec.rc(), request.fileSpec);
}

// What is gone waits until all that is new in the run is stored. A snapshot is not needed for that, and it
// may have been lost: then nobody knows what is gone.
bool waitsForOthers(txnConCtx& ctx, const funcSpecPtr& funcSpec) {
    if (funcSpec->gone.empty()) return false;
    endSteps(ctx, *funcSpec, funcSpec->rc().failed() || ctx.controller.bacIsAborted());
    if (funcSpec->rc().ok() && ctx.controller.waitsForOthers(funcSpec)) return true;
    funcSpec->gone.drop();
    return false;
}

}  // namespace

void tlPostProcessTxnSpec(txnConCtx& ctx, txnSpecPtr spec, Rc rc) {
    const funcSpecPtr funcSpec = std::exchange(spec->funcSpec, nullptr);
    if (rc.failed()) funcSpec->noteResult(rc);
    spec.reset();
    const bool last = funcSpec->transactionDone();
    ZAR_TRACE(TR_TXN, "tlPostProcessTxnSpec(): request %u, rc %d, the last one: %d", funcSpec->request.specId,
              rc, last);
    if (!last) return ctx.controller.storedSome(*funcSpec);
    if (!waitsForOthers(ctx, funcSpec)) completeRequest(ctx, funcSpec);
    constexpr std::size_t mostEnded = 256;
    if (ctx.ended.size() >= mostEnded) noteEnded(ctx);
}

void noteEnded(txnConCtx& ctx) {
    const std::vector<funcSpecPtr> ended = std::exchange(ctx.ended, {});
    if (ended.empty() || !ctx.session) return;
    SessionObject& session = *ctx.session;
    // Who ends a run waits for no new session.
    if (ctx.controller.bacIsAborted() ? session.state() != sSignedOn : checkSession(session).failed()) return;
    const Rc rc = noteTogether(session, ended);
    ctx.controller.bacSetRunRc(rc, {});  // where nothing is sent, only this tells that the disk fails
    for (const funcSpecPtr& one : ended) {
        if (rc.ok())
            tellSteps(ctx, *one);
        else
            noteEnd(ctx, *one);  // the others are not to blame
    }
}

void GroupAssign(txnConCtx& ctx, txnSpec& spec) {
    const Rc rc = baAssignMembersToGroup(*ctx.session, groupType::peer, spec.groupLeaderId,
                                         std::exchange(spec.idList, {}));
    if (rc.ok()) return;
    ZAR_TRACE(TR_TXN, "GroupAssign: encountered an error on ASSIGN %d", rc);
    (void)reportFailed(*ctx.tasklet, spec.funcSpec.get(), spec.funcSpec->request.fileSpec, rc);
}

}  // namespace zar
