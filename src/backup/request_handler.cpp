#include "backup/request_handler.h"

#include <new>

#include "backup/backup_controller.h"
#include "backup/backup_walks.h"
#include "backup/object_news.h"
#include "backup/request_preparation.h"
#include "backup/run_steps.h"
#include "base/log_file.h"
#include "base/messages.h"
#include "base/trace.h"
#include "filespace/attribute_updates.h"
#include "object/file_names.h"
#include "options/policy_object.h"
#include "session/session_check.h"

namespace zar {
namespace {

// Requests that are one object, with a sender of its own.
struct OneObjectRequest {
    RequestType type;
    AddCode code;
    ListKind list;
};
constexpr OneObjectRequest oneObjectRequests[] = {
    {RequestType::image, AddCode::image, ListKind::image},
    {RequestType::imageOffline, AddCode::image, ListKind::image},
    {RequestType::nas, AddCode::nas, ListKind::nas},
    {RequestType::nasDifferential, AddCode::nas, ListKind::nas},
    {RequestType::monitorProcess, AddCode::monitorProcess, ListKind::monitor},
    {RequestType::groupware, AddCode::groupware, ListKind::backup},
    {RequestType::relational, AddCode::relational, ListKind::backup},
    {RequestType::vmFull, AddCode::virtualMachine, ListKind::backup},
    {RequestType::vmIncremental, AddCode::virtualMachine, ListKind::backup},
    {RequestType::vmFullOfVApp, AddCode::virtualMachine, ListKind::backup},
    {RequestType::vmIncrementalOfVApp, AddCode::virtualMachine, ListKind::backup},
    {RequestType::vmScan, AddCode::virtualMachine, ListKind::backup},
    {RequestType::hyperVFull, AddCode::virtualMachine, ListKind::backup},
    {RequestType::hyperVIncremental, AddCode::virtualMachine, ListKind::backup},
};

Rc sendAsOneObject(baProducerCtx& ctx, baSpec& spec) {
    if (runSteps().senders.contains(spec.opType))
        for (const OneObjectRequest& request : oneObjectRequests) {
            if (request.type != spec.opType) continue;
            spec.requestDone = true;
            ctx.list.tlBegin(spec);
            ctx.list.tlSetListKind(request.list);
            ctx.list.tlSetSendMode(spec.txnMode);
            return ctx.list.tlBackImage(request.code);
        }
    ZAR_TRACE(TR_GENERAL, "baProcessRequest(): nobody runs requests of type %u.", spec.opType);
    return rc::notOffered;
}

Rc dispatch(baProducerCtx& ctx, baSpec& spec) {
    const auto runner = runSteps().runners.find(spec.opType);
    if (runner != runSteps().runners.end()) return runner->second->run(ctx, spec);
    constexpr std::uint8_t localOnly = 1;
    const bool isLocal = spec.backupDest == localOnly;
    switch (spec.opType) {
        case RequestType::incremental:
        case RequestType::groupIncremental:
            return isLocal ? Rc() : baIncremental(ctx, spec);
        case RequestType::incrByDate:
            return baPartIncremental(ctx, spec);
        case RequestType::selective:
        case RequestType::groupSelective:
        case RequestType::groupList:
            return isLocal ? Rc() : baSelective(ctx, spec);
        case RequestType::archive:
            return rc::systemError;  // comes with the verbs for archives
        default:
            return sendAsOneObject(ctx, spec);
    }
}

// Reports that the request as a whole has failed. The run goes on with the others.
Rc failRequest(baProducerCtx& ctx, const baSpec& spec, Rc why) {
    const Rc answer = reportFailed(*ctx.tasklet, ctx.list.tlGetFuncSpecInfo().get(), spec.fileSpec, why);
    ctx.controller.bacSetRunRc(why, spec.fileSpec);
    return answer == rc::abortedByUser ? answer : rc::proceed;
}

void tell(baProducerCtx& ctx, const std::u16string& text) {
    StatusChange news;
    news.subCode = 11;
    news.text = text;
    (void)ctx.tasklet->ccMsgStatus(news);
}

// rc::proceed when the request needs a snapshot that can't be had.
Rc takeSnapshot(baProducerCtx& ctx, baSpec& spec) {
    constexpr std::uint8_t takenBefore = 3;
    SnapshotStep* const snapshot = runSteps().snapshot;
    if (!snapshot || spec.fileSpec.groupLeader) return {};
    const Rc rc = snapshot->baHandleSnapshot(ctx, spec);
    if (rc.ok() || rc == rc::noSnapshotWanted || spec.snapState >= takenBefore) return {};
    if (spec.snapRequired) {
        tell(ctx, nlMsgTextLogW(1327, fmGetFullName(spec.fileSpec), rc));
        return failRequest(ctx, spec, rc);
    }
    tell(ctx, nlMsgTextLogW(1377, spec.fileSpec.fs));
    return {};
}

Rc checkSessionOf(baProducerCtx& ctx) {
    const SessionLock lock(*ctx.session, std::try_to_lock);
    if (!lock.held()) return {};  // somebody works with it
    if (const Rc rc = CheckSession2(*ctx.session, ctx.list.restartNotify()); rc.failed()) return rc;
    // A session that was made for this producer has not asked for the policy yet.
    return ctx.session->policy->psqGetPolicySet() ? Rc() : checkSession(*ctx.session, CheckFor::options);
}

Rc baProcessRequest(baProducerCtx& ctx, baSpec& spec) {
    ctx.list.tlCreateFuncSpecInfo(spec);
    Rc rc;
    if (spec.fsUpdateStart) {
        const auto lock = ctx.list.tlLockSessionTimed();
        rc = fsUpdateAndQuery(*ctx.session, spec.fileSpec.fsID, spec.fileSpec.fs, fsUpdate::backupStarts);
    }
    ctx.list.tlSetCompression(spec.compression, spec.compressAlways);
    if (rc.ok()) rc = takeSnapshot(ctx, spec);
    if (rc.ok()) rc = dispatch(ctx, spec);
    if (rc == rc::notOffered || (rc == rc::systemError && spec.opType == RequestType::archive))
        rc = failRequest(ctx, spec, rc);
    if (rc.failed() && rc != rc::proceed) ctx.list.tlSetFuncSpecRC(rc);
    if (rc.ok()) baUpdateFsStatistics(ctx, spec);
    const Rc ended = ctx.list.tlEndFuncSpec(spec.requestDone);
    return rc.failed() ? rc : ended;
}

}  // namespace

Rc baRequestHandler(baProducerCtx& ctx, baSpec& spec) try {
    ZAR_TRACE(TR_GENERAL, "=========> Entering baRequestHandler(),  objectType = %u", spec.objType);
    if (const Rc rc = checkSessionOf(ctx); rc.failed()) return rc;
    if (isOneOf(spec.opType, RequestType::incremental, RequestType::incrByDate))
        spec.fsUpdateStart = spec.fullFs;
    spec.journaled = false;  // while nobody keeps a journal
    Rc rc = baPrepareRequest(ctx, spec);
    if (rc.failed() && rc != rc::abortedByUser) {
        ZAR_TRACE(TR_GENERAL, "baPrepareRequest(): '%s', rc = %d", fmGetFullName(spec.fileSpec), rc);
        rc = failRequest(ctx, spec, rc);
    } else if (rc.ok()) {
        rc = baProcessRequest(ctx, spec);
    }
    return rc == rc::proceed ? rc::success : rc;
} catch (const std::bad_alloc&) {
    return rc::noMemory;
}

}  // namespace zar
