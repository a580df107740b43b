#include "restore/receiving/streamed_restore.h"

#include "base/answer.h"
#include "base/codes.h"
#include "base/text/name_tests.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "restore/choosing/destination_names.h"
#include "restore/choosing/restart_list.h"
#include "restore/choosing/selection.h"
#include "restore/codes.h"
#include "restore/receiving/batches.h"
#include "restore/receiving/stream_answer.h"
#include "restore/restore_controller.h"
#include "restore/writing/begun_restores.h"
#include "restore/writing/earlier_runs.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "verbs/restore_queries.h"
#include "wire/codes.h"
#include "wire/restore_verbs.h"

namespace zar {
namespace {

constexpr int mostTries = 5;                   // to go on after a lost session, without any progress
constexpr std::uint32_t asksFrom = 64 * 1024;  // bytes that are worth a question before they are sent

BegunRestore& begunOf(restoreSpec& spec) {
    std::shared_ptr<BegunRestore>& begun = spec.extras.get<std::shared_ptr<BegunRestore>>();
    if (!begun)
        begun =
            spec.restart ? std::make_shared<BegunRestore>(LeftRestore()) : std::make_shared<BegunRestore>();
    return *begun;
}

StreamedRequest& streamedRequest(restoreSpec& spec) {
    StreamedRequest& request = spec.extras.get<StreamedRequest>();
    if (!request.run) {
        request.run = std::make_shared<StreamedRun>();
        if (spec.restart) request.timeStamp = spec.restart->restStartTime;
        request.run->repeats = request.run->goesOn = begunOf(spec).goesOn();
        if (request.run->goesOn && spec.fileRun) spec.fileRun->goOn();
    }
    return request;
}

bool readsBackupSet(const restoreSpec& spec) {
    return spec.corrTable && spec.corrTable->ctGetVolumes();
}

Rc sendRequest(restoreObj& restObj, restoreSpec& spec, std::uint8_t phase) {
    const QzcRestoreGlobalData& forAll = *restObj.shared.globalData;
    StreamedRequest& request = streamedRequest(spec);
    fileSpec_t source = spec.srcFileSpec;
    if (readsBackupSet(spec)) {  // which knows no patterns
        const Selection::Question all = spec.selection->plainQuestions().back();
        source.hl = all.hl;
        source.ll = all.ll;
    } else if (spec.subdir) {
        source.hl = source.hl.str() + source.space->dirDelimiter + u'*';
    }
    std::vector<std::uint8_t> options;
    if (const Rc rc = buildOptionsInfo(spec, forAll.replaceMode, options); rc.failed()) return rc;
    if (readsBackupSet(spec)) {
        source.fs = spec.fsNameCopy;
        // Of files alone the folders tell whom they are for.
        const ObjType wanted = spec.dirsOnly ? ObjType::directory : ObjType::filesAndDirs;
        const std::optional<SetVolumes> set = spec.corrTable->ctGetVolumes();
        return cuObjNoQryRestore(*restObj.sessP, {.spec = source,
                                                  .setNode = spec.nodeName,
                                                  .setName = set->setName(),
                                                  .setType = backupSetType,
                                                  .node = spec.nodeName,
                                                  .objType = wanted,
                                                  .includeTopDir = 1,
                                                  .lastRequested = 1,
                                                  .minFileSize = asksFrom,
                                                  .byteLimit = restObj.options->txnByteLimit});
    }
    if (phase != restorePhase::ended) begunOf(spec).asksServer(options);
    const bool mayStay = forAll.replaceMode == Replace::no || spec.restoreIfNewer || request.run->repeats;
    return cuNoQryRestore(
        *restObj.sessP,
        {.spec = source,
         .parameters = {.objType = ObjType::nqrFilesAndDirs,
                        .mountWait = static_cast<std::uint8_t>(forAll.tapePrompt ? 1 : 2),
                        .includeTopDir = static_cast<std::uint8_t>(spec.filesOnly ? 0 : 2),
                        .confirmsRequested = mayStay,
                        .maxTxnByteLimit = static_cast<std::uint32_t>(restObj.options->txnByteLimit / 1024),
                        .minFileSize = asksFrom},
         .node = spec.nodeName,
         .owner = spec.ownerName,
         .restart = phase,
         .options = options,
         .pitDate = spec.pitDate.value_or(dsDate()),
         .processLAN = spec.processLAN,
         .timeStamp = request.timeStamp});
}

// What could not be settled in the stream is asked for by its ids.
Rc restoreTheRest(restoreObj& restObj, const restoreSpec& spec) {
    restObj.notifyInfo.attrib = nullptr;
    return restObj.list.empty() ? rc::success : rpProcessRestList(restObj, spec);
}

}  // namespace

bool nqrServes(SessionObject& session, const restoreSpec& spec) {
    const fileSpec_t& source = spec.srcFileSpec;
    const bool wholeFolder = spec.subdir && source.ll == u"\\*" && !clmHasWildcards(source.hl);
    const bool chooses = spec.latest || spec.inactive || spec.pick || spec.filesOnly || spec.dirsOnly ||
                         spec.fromDate || spec.toDate || spec.pitDate || spec.versionId ||
                         spec.singleObject || spec.objectType;
    // Only a list shows which files want one place. Who has not chosen names yet means the whole folder.
    const Selection* const chosen = spec.selection.get();
    const bool comesWhole = !chosen || (chosen->contents() == Selection::Contents::all &&
                                        !(spec.destFileSpec && chosen->placesMayMeet()));
    return spec.func == RestoreFunc::restore && wholeFolder && !chooses && comesWhole &&
           !source.fileListEntry && source.fsID != 0 &&
           sessTestFuncMap(session, ServerFunction::version4_2) &&
           sessTestFuncMap(session, ServerFunction::version5_5) && !placesIgnoreCase(spec);
}

Rc nqrNoQryRestore(restoreObj& restObj, restoreSpec& spec) {
    StreamedRequest& request = streamedRequest(spec);
    StreamedRun& run = *request.run;
    const bool isFirst = ++run.sessions == 1;
    if (isFirst) {
        if (const Rc rc = restObj.report(RestoreNews::processingStarts); rc.failed()) return rc;
        if (const Rc rc = begunOf(spec).giveNotes(spec); rc.failed()) return rc;
    }

    const bool isLanFree = restObj.options->enableLanFree && restObj.sessP->attr.mode == SessionMode::lanFree;
    if (isFirst && isLanFree && !testFlag(TEST_NQRONESRVSESS)) spec.processLAN = 1;

    std::uint8_t phase = spec.restart && isFirst ? restorePhase::goesOn : restorePhase::begins;
    Rc rc;
    for (int tries = 0; tries < mostTries; ++tries) {
        const std::uint64_t before = run.parts;
        rc = sendRequest(restObj, spec, phase);
        if (rc.ok() && isFirst) rc = restObj.report(RestoreNews::waitForFiles);
        if (rc.ok()) rc = StreamAnswer(restObj, spec).receive();
        if (rc == rc::restartNotPossible &&
            restObj.notify(RestoreNews::restartNotPossible) == answer::retry) {
            request.timeStamp = {};
            phase = restorePhase::begins;
            continue;
        }
        if (!isCommFailure(rc)) break;
        if (run.parts != before) tries = 0;
        // The server gives to the other sessions what this one did not get.
        run.repeats = true;
        if (run.leaveToOthers()) {
            // They don't know of this session's list.
            if (!restObj.list.empty())
                if (const Rc reopened = rpReopen(restObj, rc); reopened.failed()) return reopened;
            return restoreTheRest(restObj, spec);
        }
        ZAR_TRACE(TR_RESTORE, "NoQryRestore: Restarting restore request, retry # %d\n", tries + 1);
        if (const Rc reopened = rpReopen(restObj, rc); reopened.failed()) {
            rc = reopened;
            break;
        }
        phase = restorePhase::goesOn;
    }
    if (rc.ok()) rc = restoreTheRest(restObj, spec);
    if (rc.ok()) rc = rpTellStatistics(restObj);
    if (--run.sessions == 0 && rc.failed()) run.directories.setDates(spec);
    return rc;
}

Rc nqrNotifyEndOfNoQryRestore(restoreObj& restObj, restoreSpec& spec, Rc result) {
    FirstFailure failure;
    if (result.ok()) result = checkSession(*restObj.sessP);  // others may have done without it
    if (result.ok() && spec.restart) result = joinNamesOfRuns(restObj, spec);
    failure.note(result);
    streamedRequest(spec).run->directories.setDates(spec);
    const bool isOver = result.ok() || result == Rc(abortReason::noMatch) || result == rc::reconnectOrdered ||
                        result == rc::notDirectory;
    if (isOver && !readsBackupSet(spec)) {
        Received<verb::EndNoQueryRestore> answer;
        Rc rc = sendRequest(restObj, spec, restorePhase::ended);
        if (rc.ok()) rc = receive(*restObj.sessP, answer);
        if (rc.ok()) rc = Rc(answer->abortReasonCode);
        ZAR_TRACE(TR_RESTORE, "nqrNotifyEndOfNoQryRestore: rc = %d\n", rc);
        failure.note(rc);
        begunOf(spec).endsAtServer();
    }
    if (failure.result() != rc::abortedByUser && failure.result() != Rc(abortReason::noMatch))
        failure.note(restObj.report(RestoreNews::finished, failure.result()));
    return failure.result();
}

Rc StreamedFiles::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    const Rc rc = nqrNoQryRestore(restObj, *unit.back());
    return restObj.shared.controller ? rc : nqrNotifyEndOfNoQryRestore(restObj, *unit.back(), rc);
}

}  // namespace zar
