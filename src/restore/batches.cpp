/*
 * A list of objects is restored by asking the server for many at once, and for single ones where a
 * batch fails or a local file needs a decision. rpProcessRestList holds the list while a ListRun
 * puts it in order, takes batch after batch from it and sends each as a transaction. The entries'
 * ignore flag carries the progress: an entry that has it is settled, the others are asked for
 * again. The dates of directories and the closing reports come after the objects, also when these
 * ended with a failure.
 */
#include "restore/batches.h"

#include <algorithm>
#include <deque>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/trace.h"
#include "filedata/attribute_reading.h"
#include "filedata/attribute_setting.h"
#include "filedata/object_access.h"
#include "object/file_names.h"
#include "platform/directory_reader.h"
#include "platform/errors.h"
#include "restore/failure_actions.h"
#include "restore/receiving.h"
#include "session/object_requests.h"
#include "session/server_questions.h"
#include "session/session_check.h"
#include "session/transaction.h"

namespace zar {
namespace {

constexpr std::size_t mostObjects = 4094;  // whose ids fit into a small verb
constexpr int mostTries = 5;               // without any progress

constexpr Rc waitChosen = 911, skipOnce = 910, skipAlways = 912;  // answers about a volume

class ListRun {
public:
    ListRun(restoreObj& restObj, const restoreSpec& spec)
        : restObj_(restObj), spec_(spec), list_(restObj.list) {}

    Rc run();

private:
    using Batch = std::vector<restListEntry*>;

    Rc restoreAll();
    Rc nextBatch(Batch& batch);
    bool isInTheWay(const restListEntry& entry);
    Rc rpRestoreBatch(Batch batch);
    Rc oneByOne(const Batch& batch);
    Rc restoreAlone(restListEntry& entry);
    Rc rpRestoreListEntry(restListEntry& entry);
    Rc settleExisting(const restListEntry& entry);
    Rc request(std::span<restListEntry* const> batch, ReceiveOutcome& outcome);
    Rc reopen(Rc why);
    Rc tellFailed(const restListEntry& entry, Rc why, const ReceiveOutcome& outcome);
    void setDirectoryTimes();
    Rc tellStatistics();

    restoreObj& restObj_;
    const restoreSpec& spec_;
    const RestoreList& list_;
    std::size_t at_ = 0;
    // The batch works on this entry, with its flags ignore and restored; the place finds it in the
    // list again when the batch is gone.
    struct Taken {
        restListEntry entry;
        std::size_t place;
    };
    // A deque, since emplace_back() leaves its elements where they are; the pointers in a batch
    // would not survive the growth of a vector.
    std::deque<Taken> taken_;               // what the batch at hand points to
    std::vector<std::size_t> directories_;  // those that were restored
    // Set by the first entry that the list does not ignore, even if that is then left out or
    // reported; without it run() returns nothingTried.
    bool tried_ = false;
    std::unordered_map<const char16_t*, bool> wasEmpty_;  // by the list's one copy of a path
};

Rc ListRun::run() {
    // Needs a list that isn't empty, which rpProcessRestList has made sure of.
    const restListEntry first = list_.entry(0);
    rpSetEntryNotifyInfo(restObj_, first);
    if (restObj_.notify(RestoreNews::processingStarts) == rc::abortedByUser) return rc::nothingTried;
    constexpr std::uint32_t systemObjects = 2620384;
    // This must come before restoreAll(), as at_ and the places of directories are positions in
    // the ordered list.
    restObj_.list.order({.latest = spec_.latest || spec_.pitDate,
                         .retrieve = restObj_.rpType == RestoreMode::retrieve,
                         .keepDuplicates = spec_.keepDuplicates,
                         .systemObjects = (spec_.objectType & systemObjects) != 0});
    FirstFailure result;
    result.note(restoreAll());
    setDirectoryTimes();
    if (!tried_) return rc::nothingTried;
    // After a communication failure there is no session left to ask for statistics.
    if (!isCommFailure(result.result())) result.note(tellStatistics());
    if (result.result() != rc::abortedByUser && !spec_.srcFileSpec.fileListEntry)
        result.note(restObj_.report(RestoreNews::finished, result.result()));
    return result.result();
}

Rc ListRun::restoreAll() {
    while (at_ < list_.count()) {
        Batch batch;
        Rc rc = nextBatch(batch);
        // A single object goes through oneByOne(), as only that way leads to settleExisting() and
        // its question. An empty batch, when all that was left is ignored, does nothing there.
        if (rc.ok()) rc = batch.size() > 1 ? rpRestoreBatch(std::move(batch)) : oneByOne(batch);
        // Done before the failure is looked at, so that directories restored until then still get
        // their dates.
        for (const Taken& taken : taken_)
            if (taken.entry.restored && taken.entry.isDirectory()) directories_.push_back(taken.place);
        if (rc.failed()) return rc;
    }
    return {};
}

// As many objects as one request may ask for. Those that need a decision come alone.
Rc ListRun::nextBatch(Batch& batch) {
    // A limit of 0 becomes 1, otherwise the loop below would never move at_ and restoreAll() would
    // not end; 10000 becomes 4094.
    const std::size_t most = std::clamp<std::size_t>(restObj_.sessP->attr.txnGroupLimit, 1, mostObjects);
    const bool excludes = restObj_.options->inclExcl && restObj_.options->inclExcl->restoreExcludes;
    std::uint64_t bytes = 0;
    // It may still point into an entry of the last batch, which clear() destroys.
    restObj_.notifyInfo.attrib = nullptr;
    taken_.clear();
    for (; at_ < list_.count() && batch.size() < most; ++at_) {
        if (list_.isIgnored(at_)) continue;
        restListEntry& entry = taken_.emplace_back(list_.entry(at_), at_).entry;
        tried_ = true;
        if (excludes && (entry.attrib.flags & attribFlag::decision) == 0) {
            entry.ignore = true;
            continue;
        }
        if (fioIsDepAttribUnusable(entry.attrib) || (entry.attrib.flags & attribFlag::unknownFormat)) {
            entry.ignore = true;
            if (const Rc rc = tellFailed(entry, rc::attributesUndecodable, {}); rc.failed()) return rc;
            continue;
        }
        bytes += entry.attrib.fileSize;
        const bool alone = isInTheWay(entry);
        // The entry stays for the next batch, as at_ has not moved, and is taken anew there. The
        // first object goes in whatever its size: with a limit of 100 and sizes of 60 and 50 the
        // batch holds the first alone, and so it does with a first size of 200.
        if (!batch.empty() && (alone || bytes > restObj_.options->txnByteLimit)) break;
        batch.push_back(&entry);
        if (!alone) continue;
        // The break skips the loop's own step, and the entry would be taken twice.
        ++at_;
        break;
    }
    return {};
}

// A local file that somebody must be asked about, or that stays.
bool ListRun::isInTheWay(const restListEntry& entry) {
    if (restObj_.shared.globalData->answerAtStart() != ReplaceAnswer::ask || entry.isDirectory())
        return false;
    // A directory that was empty before this restore is looked at once.
    const auto [known, isNew] = wasEmpty_.try_emplace(entry.destHl.data());
    // The first look is kept, as files that this restore writes later would make the directory
    // seem full. An error other than a missing path counts as not empty, so that its files are
    // checked one at a time.
    if (isNew) {
        DirectoryReader reader;
        DirectoryEntry first;
        const DWORD error = reader.open(fmGetPathName(getDestFileSpec(entry)));
        known->second = error == ERROR_PATH_NOT_FOUND || (!error && !reader.next(first) && !reader.error());
    }
    return !known->second && fioCheckFileAccess(getDestFileSpec(entry)) != rc::notFound;
}

// Asks for the whole batch again only after a communication failure and a new session. On other
// failures, or when the tries are used up, what is left goes one by one, so that one bad object
// doesn't hold up the others.
Rc ListRun::rpRestoreBatch(Batch batch) {
    for (int tries = 0; !batch.empty() && tries < mostTries; ++tries) {
        ReceiveOutcome outcome;
        const Rc rc = request(batch, outcome);
        // Settled objects leave the batch, so a new session asks just for the rest; if there were
        // any, the count of tries starts again.
        if (std::erase_if(batch, [](const restListEntry* entry) { return entry->ignore; }) > 0) tries = 0;
        rcResetReplaceAnswer(restObj_);
        if (rc.ok()) break;  // what did not come is asked for again by itself
        if (isCommFailure(rc)) {
            if (const Rc reopened = reopen(rc); reopened.failed()) return reopened;
            continue;
        }
        ZAR_TRACE(TR_RESTORE, "rpRestoreBatch(): rc = %d, %d objects left\n", rc, batch.size());
        const BatchAction action = batchActionFor(rc);
        if (action == BatchAction::stop) return rc;
        if (action == BatchAction::alone) break;

        // Without a current object the first one lends its name to the report, but it stays in the
        // batch and is tried again alone.
        restListEntry& failed = outcome.current ? *outcome.current : *batch.front();
        const Rc told = tellFailed(failed, rc, outcome);
        if (told.failed()) return told;
        if (outcome.current) {
            failed.ignore = true;
            std::erase(batch, &failed);
        }
        break;
    }
    return oneByOne(batch);
}

Rc ListRun::oneByOne(const Batch& batch) {
    for (restListEntry* entry : batch)
        if (!entry->ignore)
            if (const Rc rc = restoreAlone(*entry); rc.failed()) return rc;
    return {};
}

// Tries again after a new session or when a volume is to be waited for. When the tries run out, a
// communication failure is returned and ends the list, while an unanswered retry is reported and
// the list goes on.
Rc ListRun::restoreAlone(restListEntry& entry) {
    Rc rc;
    for (int tries = 0; tries < mostTries; ++tries) {
        rc = rpRestoreListEntry(entry);
        if (isCommFailure(rc)) {
            if (const Rc reopened = reopen(rc); reopened.failed()) return reopened;
        } else if (rc != restoreAnswer::retry) {
            break;
        }
    }
    rcResetReplaceAnswer(restObj_);
    entry.ignore = true;
    return rc == restoreAnswer::retry ? tellFailed(entry, rc, {}) : rc;
}

// 0 when the list goes on, restored or not; restoreAnswer::retry to try the object again.
Rc ListRun::rpRestoreListEntry(restListEntry& entry) {
    rpSetEntryNotifyInfo(restObj_, entry);
    const Rc settled = settleExisting(entry);
    if (settled.failed()) return settled == restoreAnswer::skip ? rc::success : settled;

    ReceiveOutcome outcome;
    restListEntry* const batch[] = {&entry};
    Rc rc = request(batch, outcome);
    if (rc.ok() && entry.ignore) return {};
    // A success without the ignore flag means that the object never came; as an error it gets an
    // action like any other.
    if (rc.ok()) rc = abortNoMatch;  // the server committed without having sent it
    ZAR_TRACE(TR_RESTORE, "rpRestoreListEntry(): '%s%s%s', rc = %d\n", entry.fs, entry.hl, entry.ll, rc);
    switch (objectActionFor(rc)) {
        case ObjectAction::stop:
            return rc;
        case ObjectAction::passOver:
        case ObjectAction::report:
            return tellFailed(entry, rc, outcome);
        case ObjectAction::reportAndStop: {
            const Rc told = tellFailed(entry, rc, outcome);
            return told.failed() ? told : rc;
        }
        case ObjectAction::mountWait: {
            // A second request for the mount after waiting was agreed to counts as a failure, so
            // nobody is asked about it without end.
            if (entry.mountWait) return tellFailed(entry, rc, outcome);  // it was told to wait
            const Rc answer = rpHandleMountWait(restObj_, rc);
            if (answer != rc::waitForVolume) return answer == restoreAnswer::skip ? rc::success : answer;
            entry.mountWait = true;
            return restoreAnswer::retry;
        }
        case ObjectAction::dataUnavailable:
            return restObj_.report(RestoreNews::dataUnavailable, rc);
        case ObjectAction::nullSymlink:
            return restObj_.report(RestoreNews::nullSymlink, rc);
    }
    return rc;
}

// 0 to restore the object, restoreAnswer::skip to leave the local one alone.
Rc ListRun::settleExisting(const restListEntry& entry) {
    if (restObj_.replaceAnswer != ReplaceAnswer::ask || entry.isDirectory()) return {};
    attrib_t local;
    if (fioGetAttrib(getDestFileSpec(entry), local).failed()) return {};

    QzcRestoreGlobalData& forAll = *restObj_.shared.globalData;
    restNotifyInfo& info = restObj_.notifyInfo;
    const bool never = forAll.replaceMode == Replace::no;
    info.promptKind = never ? PromptKind::skip : PromptKind::ask;
    info.attrib = &local;
    info.serverAttrib = &entry.attrib;
    const Rc answer =
        restObj_.notify(RestoreNews::fileExists, never ? restoreAnswer::skip : rc::alreadyExists);
    // The pointers go back before any return, as local ends with this method.
    info.promptKind = PromptKind::ask;
    info.attrib = &entry.attrib;
    info.serverAttrib = nullptr;

    if (answer == rc::abortedByUser) return answer;
    // Answers for all go into the data shared by the restore, beyond this object. Any answer but
    // the two that replace leaves the local file alone.
    if (answer == restoreAnswer::noToAll) forAll.replaceMode = Replace::no;
    if (answer == restoreAnswer::yesToAll) forAll.replaceMode = Replace::yes;
    if (answer != restoreAnswer::replace && answer != restoreAnswer::yesToAll) return restoreAnswer::skip;
    // restoreAlone() resets this after its last try, so a retry does not ask again.
    restObj_.replaceAnswer = ReplaceAnswer::replace;
    return {};
}

// One transaction: the server ends it with the last object.
Rc ListRun::request(std::span<restListEntry* const> batch, ReceiveOutcome& outcome) {
    std::vector<std::uint64_t> ids;
    ids.reserve(batch.size());
    for (const restListEntry* entry : batch) ids.push_back(entry->versId);
    // The first entry's mountWait speaks for the whole request; rpRestoreListEntry sets it for a
    // retry with that entry alone.
    const RetrieveRequest question{
        .ids = ids,
        .repository = restObj_.rpType == RestoreMode::retrieve ? Repository::archive : Repository::backup,
        .mountWait = static_cast<std::uint8_t>(batch.front()->mountWait ? 2 : 1),
    };
    SessionObject& session = *restObj_.sessP;
    if (const Rc rc = cuBeginTxn(session); rc.failed()) return rc;
    const std::uint32_t setId = spec_.corrTable ? spec_.corrTable->ctGetObjSetId() : 0;
    if (const Rc rc = setId ? cuObjRtrvEnhanced(session, question, setId) : cuObjRtrv(session, question);
        rc.failed())
        return rc;
    const Rc rc = ReceiveAndProcessVerbs(restObj_, batch, outcome);
    if (!isCommFailure(rc)) session.sendCachedEvents();
    return rc;
}

// 0 when the session is open again, else what ends the list.
Rc ListRun::reopen(Rc why) {
    const Rc rc =
        ReopenSess(*restObj_.sessP, [this](SessionObject&, RestartEvent event, std::u16string_view timeLeft) {
            // The events are mapped by number: 1 becomes reopenBegins, 2 the news after it. Both
            // enumerations must therefore keep the same order without gaps.
            constexpr auto before = static_cast<std::uint16_t>(RestoreNews::reopenBegins) - 1;
            restObj_.notifyInfo.reopenReason = timeLeft;
            return restObj_.notify(static_cast<RestoreNews>(before + static_cast<std::uint16_t>(event)));
        });
    return rc == rc::noRestart ? why : rc;
}

// An object that was already reported while receiving is not reported twice. A failure returned
// here comes from the report and ends the list.
Rc ListRun::tellFailed(const restListEntry& entry, Rc why, const ReceiveOutcome& outcome) {
    if (outcome.told) return {};
    rpSetEntryNotifyInfo(restObj_, entry);
    return restObj_.report(RestoreNews::failed, why, outcome.bytes);
}

// Whatever was written into a directory since it was made has changed its date.
void ListRun::setDirectoryTimes() {
    constexpr std::uint32_t reparsePoint = 0x400;
    for (const std::size_t place : directories_) {
        const restListEntry entry = list_.entry(place);
        if (entry.attrib.dep.dwFileAttributes & reparsePoint) continue;
        const fileSpec_t directory = getDestFileSpec(entry);
        if (!entry.spec->fileRun || !entry.spec->fileRun->mayWrite(fmGetFullName(directory))) continue;
        // A date that can't be set is only traced and does not change the result of the restore.
        if (const Rc rc = fioSetDirAttrib(directory, entry.attrib); rc.failed())
            ZAR_TRACE(TR_RESTORE, "The date of '%s' could not be set: rc = %d\n", fmGetFullName(directory),
                      rc);
    }
}

Rc ListRun::tellStatistics() {
    if (restObj_.sessP->attr.mode != SessionMode::lanFree) return {};
    AgentTraffic traffic;
    if (const Rc rc = cuGetStats(*restObj_.sessP, traffic); rc.failed()) return rc;
    restObj_.notifyInfo.lanFree = {traffic.bytesSent, traffic.bytesReceived, traffic.dataBytesSent,
                                   traffic.dataBytesReceived};
    return restObj_.report(RestoreNews::lanFreeStats);
}

}  // namespace

Rc rpProcessRestList(restoreObj& restObj, const restoreSpec& spec) {
    // The list serves one run at a time; Use marks it until this function returns.
    if (restObj.list.inUse()) return rc::listInUse;
    if (restObj.list.empty()) return {};
    const RestoreList::Use use(restObj.list);
    const Rc rc = ListRun(restObj, spec).run();
    restObj.notifyInfo.attrib = nullptr;  // the list goes
    return rc;
}

// promptCode carries the answer from one volume to the next. Only promptForMount and skipOnce lead
// to a new question; the other answers are applied without asking.
Rc rpHandleMountWait(restoreObj& restObj, Rc why) {
    Rc answer = restObj.promptCode;
    if (answer == promptForMount || answer == skipOnce)
        answer = restObj.notify(RestoreNews::mountVolume, why);
    if (answer == waitChosen) {
        restObj.promptCode = answer;
        return rc::waitForVolume;
    }
    if (answer == skipOnce || answer == skipAlways) {
        restObj.promptCode = answer;
        // The skipped object is reported here, so the caller turns skip into success and reports
        // nothing more.
        const Rc told = restObj.report(RestoreNews::failed, restoreAnswer::skipped);
        return told.failed() ? told : restoreAnswer::skip;
    }
    if (answer == rc::abortedByUser) return answer;
    if (answer == promptForMount || answer == waitForMount) {
        restObj.promptCode = answer;
        const Rc told = restObj.report(RestoreNews::waiting, why);
        return told.failed() ? told : rc::waitForVolume;
    }
    // Any other answer means waiting for this volume, and the next one is asked about again.
    restObj.promptCode = promptForMount;
    return rc::waitForVolume;
}

}  // namespace zar
