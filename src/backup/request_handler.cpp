#include "backup/request_handler.h"

#include <new>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "backup/object_news.h"
#include "backup/request_preparation.h"
#include "backup/transactions/moved_files.h"
#include "backup/unreadable_folders.h"
#include "backup/walk/listed_objects.h"
#include "base/codes.h"
#include "base/trace/trace.h"
#include "filespace/attribute_updates.h"
#include "object/file_names.h"
#include "options/codes.h"
#include "options/policy/policy_object.h"
#include "session/conversation/server_questions.h"
#include "session/session.h"
#include "session/session_check.h"
#include "verbs/file_space_verbs.h"
#include "verbs/server_names.h"

namespace zar {
namespace {

// Reports that the request as a whole has failed. The run goes on with the others.
Rc failRequest(baProducerCtx& ctx, const baSpec& spec, Rc why) {
    const Rc answer = reportFailed(*ctx.tasklet, ctx.list.tlGetFuncSpecInfo().get(), spec.fileSpec, why);
    ctx.controller.bacSetRunRc(why, spec.fileSpec);
    return ctx.endTold(why, answer);
}

// Its file spaces are prepared as its objects lead to them.
bool isFileList(const baSpec& spec) {
    return spec.extras.find<FileListRequest>() != nullptr;
}

// Each step that lets the request begin is to end it.
Rc beginSteps(baProducerCtx& ctx, baSpec& spec) {
    for (RequestStep* step : backupKinds().steps) {
        const Rc rc = step->begins(ctx, spec);
        if (rc.failed()) return failRequest(ctx, spec, rc);
        ++ctx.list.tlGetFuncSpecInfo()->stepsBegun;
    }
    return {};
}

Rc walk(baProducerCtx& ctx, baSpec& spec, BackupKind& kind) {
    Rc rc;
    for (RequestStep* step : backupKinds().steps)
        if (step->walks(ctx, spec, rc)) return rc;
    return isFileList(spec) ? baWalkFileList(ctx, spec, kind) : kind.walk(ctx, spec);
}

// Its next question goes along.
Rc checkSessionOf(baProducerCtx& ctx, const baSpec& request) {
    const SessionLock lock(*ctx.session, std::try_to_lock);
    if (!lock.held()) return {};  // somebody works with it
    ctx.session->askAhead([&] {
        (void)cuAskPing(*ctx.session);
        if (request.srvCorrTable) return;
        (void)cuFSQry(*ctx.session, {.fsName = u"*"});
        fsAskByName(*ctx.session, serverFsName(request.fileSpec));
    });
    if (const Rc rc = CheckSession2(*ctx.session, ctx.list.restartNotify()); rc.failed()) return rc;
    // A session that was made for this producer has not asked for the policy yet.
    return ctx.session->policy->psqGetPolicySet() ? Rc() : checkSession(*ctx.session, CheckFor::options);
}

Rc baProcessRequest(baProducerCtx& ctx, const std::shared_ptr<baSpec>& request, BackupKind& kind) {
    baSpec& spec = *request;
    (void)spec.extras.get<UnreadableFolders>();
    (void)spec.extras.get<MovedFiles>();
    ctx.list.tlCreateFuncSpecInfo(request);
    Rc rc;
    if (spec.fsUpdateStart) {
        const auto lock = ctx.list.tlLockSessionTimed();
        rc = fsUpdateAndQuery(*ctx.session, spec.fileSpec.fsID, spec.fileSpec.fs, fsUpdate::backupStarts);
    }
    if (rc.ok()) rc = beginSteps(ctx, spec);
    if (rc.ok()) rc = walk(ctx, spec, kind);
    if (rc.failed() && !ctx.isEndTold) ctx.list.tlSetFuncSpecRC(rc);
    if (rc.ok()) baUpdateFsStatistics(ctx, spec);
    const Rc ended = ctx.list.tlEndFuncSpec(spec.requestDone);
    return rc.failed() ? rc : ended;
}

}  // namespace

Rc baRequestHandler(baProducerCtx& ctx, const std::shared_ptr<baSpec>& request) try {
    baSpec& spec = *request;
    ctx.isEndTold = false;
    ZAR_TRACE(TR_GENERAL, "=========> Entering baRequestHandler(),  objectType = %u", spec.objType);
    if (const Rc rc = checkSessionOf(ctx, spec); rc.failed()) return rc;
    if (isOneOf(spec.opType, RequestType::incremental, RequestType::incrByDate))
        spec.fsUpdateStart = spec.fullFs;
    BackupKind* const kind = kindOf(spec.opType);
    if (!kind) ZAR_TRACE(TR_GENERAL, "baRequestHandler(): nobody runs requests of type %u.", spec.opType);
    Rc rc = !kind ? rc::notOffered : isFileList(spec) ? rc::success : baPrepareRequest(ctx, spec, *kind);
    if (rc.failed() && rc != rc::abortedByUser) {
        ZAR_TRACE(TR_GENERAL, "baPrepareRequest(): '%s', rc = %d", fmGetFullName(spec.fileSpec), rc);
        rc = failRequest(ctx, spec, rc);
    } else if (rc.ok()) {
        rc = baProcessRequest(ctx, request, *kind);
    }
    return ctx.isEndTold ? rc::success : rc;
} catch (const std::bad_alloc&) {
    return rc::noMemory;
}

}  // namespace zar
