// What backups report, and what all tasklets share.
#include <algorithm>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/global_rc.h"
#include "base/messages/inserts.h"
#include "base/messages/messages.h"
#include "base/text/display_names.h"
#include "base/threads/thread_manager.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "platform/names/path_map.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "status/codes.h"
#include "status/messages_of.h"
#include "status/return_code_messages.h"

namespace zar {
namespace {

constexpr std::uint64_t largeObjectThreshold = 32767;

bool isDirectory(std::uint16_t type) {
    return objectType::isDirectory(type);
}

// The codes of both lists have their names in rooms that this one can't see.

// Failures that the snapshot and image steps have told already.
bool isToldElsewhere(Rc rc) {
    constexpr int ofTheirs[] = {650, 651, 652, 657, 659, 662, 663, 668, 671, 672, 673, 702, 703};
    return std::ranges::binary_search(ofTheirs, rc.number());
}

// Failures whose message takes the file space alone.
bool namesFileSpaceOnly(Rc rc) {
    constexpr int ofFileSpaces[] = {124, 133, 600, 601, 919, 4358};
    return std::ranges::binary_search(ofFileSpaces, rc.number());
}

// What the display says while a worker does something; other kinds leave it as it was.
struct KindText {
    StatusKind kind;
    MessageNumber text;
    std::uint32_t subKind = 0;  // of reopening
};
constexpr KindText kindTexts[] = {
    {StatusKind::processing, 11576},
    {StatusKind::waiting, 11577},
    {StatusKind::inspecting, 11578},
    {StatusKind::reopening, 11584, QzcTaskletMsgReopen::begins},
    {StatusKind::reopening, 11585, QzcTaskletMsgReopen::tells},
    {StatusKind::reopening, 11586, QzcTaskletMsgReopen::waits},
    {StatusKind::reopening, 11587, QzcTaskletMsgReopen::failed},
    {StatusKind::restoring, 11579},
    {StatusKind::waitingForFiles, 11580},
    {StatusKind::recoveryMedia, 15298},
    {StatusKind::snapDiffQuery, 1180},
    {StatusKind::operationPrepares, 1182},
    {StatusKind::operationMoves, 24016},
    {StatusKind::operationFinishes, 310},
    {StatusKind::volumeCopied, 1756},
    {StatusKind::volumeRead, 1757},
    {StatusKind::volumeWritten, 1758},
    {StatusKind::volumeChecked, 1759},
};

void countCommitted(const BackupEvent& event, TaskletCounters& counters) {
    using enum AddCodeRow::Count;
    const AddCodeRow::Count count = rowOf(event.action).count;
    switch (count) {
        case none:
            return;
        case sentAsWhole:
            if (!event.uncounted) ++counters.objectsSent;
            if (event.ofVolume) counters.bytesInspected += event.size;
            break;
        case sent:
            ++counters.objectsSent;
            break;
        case many:
            counters.objectsInspected += event.count;
            counters.bytesTransferred += event.bytesPostCompress;
            break;
        case sentByOthers:
            ++counters.objectsSent;
            return;
        case expired:
            ++counters.objectsExpired;
            return;
        case rebound:
            ++counters.objectsRebound;
            return;
        case updated:
            ++counters.objectsUpdated;
            return;
        case deleted:
            ++counters.objectsDeleted;
            return;
        case moved:  // the local file goes after its archive copy is safe, unless it can't
            ++(event.localDelete.ok() ? counters.objectsDeleted : counters.objectsSent);
            return;
    }

    const bool isSingle = count == sent;
    counters.bytesPreCompress += event.bytesPreCompress;
    counters.bytesPostCompress += event.bytesPostCompress;
    for (std::size_t i = 0; i < event.dedup.size(); ++i) counters.dedup[i] += event.dedup[i];
    counters.dedupExtents += event.dedupExtents;
    for (std::size_t i = 0; i < event.lanFree.size(); ++i)
        if (isSingle || i == 2) counters.lanFree[i] += event.lanFree[i];
    if (!isSingle) return;
    counters.subfileBaseBytes += event.bytesPreCompress;
    if (event.subfile) {
        ++counters.subfileObjects;
        counters.subfileBaseBytes += event.fullSize - event.deltaSize;
    }
    if (event.encrypted) ++counters.objectsEncrypted;
}

}  // namespace

void QzcRCLog::ccLog(SessionObject* session, std::uint8_t to, MessageNumber message, Rc rc,
                     const ObjectNames& names) {
    if (message.number() == 0 || rc == rc::imageRestored) return;
    // A session that another thread works with sends it later.
    std::optional<SessionLock> lock;
    if (session) lock.emplace(*session, std::try_to_lock);
    if (lock && !lock->held()) to |= eventTo::serverLater;
    const std::u16string_view fs = strFsDisplayName(names.fs, names.hl);
    const auto log = [&](std::string_view about, const auto&... inserts) {
        (void)cuVLogEvent(to, session, message, Inserts(inserts...), about);
    };
    const std::string path = typedPathOf(fs, names.hl, names.ll);
    constexpr std::size_t ofNames = 3;
    if (namesFileSpaceOnly(rc))
        log({}, fs);
    else if (message.number() == 14014 || message.number() == 14015)
        log(path, fs, names.hl, names.ll, rc.number() & 0xFF);
    else if (nlInsertsOf(message) < ofNames)
        log(path, path);
    else
        log(path, fs, names.hl, names.ll);
}

QzcTaskletStatus::QzcTaskletStatus(QzcTaskStatus& run, std::shared_ptr<SessionObject> session,
                                   std::uint32_t number)
    : run_(run),
      session_(std::move(session)),
      audits_(optGetCurrentOptions()->auditLogging != AuditLogging::off) {
    display_.tasklet = number;
}

TaskletReport QzcTaskletStatus::collect() {
    const Lock lock(mutex_);
    TaskletReport report{std::exchange(counters_, {}), display_, cacheLoad_, cachePass_};
    cacheLoad_ = cachePass_ = CacheState::initial;
    return report;
}

// --- What all news share ---

void QzcTaskletStatus::noteSnapDiffError(std::u16string_view reason) {
    run_.ccSetSnapDiffError(reason);
}

Rc QzcTaskletStatus::finish(Rc rc) {
    run_.showNews();
    return run_.ccGetAbortFlag() ? rc::abortedByUser : rc;
}

Rc QzcTaskletStatus::ask(const std::shared_ptr<QzcTaskletMsg>& question) {
    question->wantsAnswer = true;
    if (Rc rc = run_.ccPostMsg(question); rc.failed()) return rc;
    run_.waitForAnswer(*question);
    if (threadStopRequested()) return rc::abortedByUser;
    const Lock lock(mutex_);
    counters_.waitedTime += question->waitedTime;
    return question->answer;
}

void QzcTaskletStatus::audit(std::uint32_t message, const ObjectNames& names) const {
    if (!audits_ || message == 0) return;
    auditLogWrite(nlMsgTextW(MessageNumber::computed(message), strFsDisplayName(names.fs, names.hl), names.hl,
                             names.ll));
}

void QzcTaskletStatus::logFailure(Rc rc, const ObjectNames& names) const {
    const MessageNumber message = QzcRCMap::ccMap(rc);
    raiseGlobalRC(message);
    QzcRCLog::ccLog(session_.get(), eventTo::machineLog | eventTo::serverLater, message, rc, names);
    run_.ccAddFailure(rc, message, names);
}

void QzcTaskletStatus::show(const ObjectNames& names, std::uint64_t size) {
    display_.names = {std::u16string(strFsDisplayName(names.fs, names.hl)), names.hl, names.ll};
    display_.objectSize = size;
    display_.percentage = 0;
    display_.recoveryMedia = false;
    currentBytes_ = 0;
}

void QzcTaskletStatus::showProgress(std::uint64_t bytes) {
    currentBytes_ += bytes;
    display_.percentage =
        display_.objectSize == 0
            ? 0
            : static_cast<std::uint32_t>(std::min<std::uint64_t>(
                  99, static_cast<std::uint64_t>(static_cast<double>(currentBytes_) * 100 /
                                                 static_cast<double>(display_.objectSize))));
}

void QzcTaskletStatus::SetStatusMsg(StatusKind kind, std::uint32_t type, std::uint32_t subKind) {
    if (kind == kind_ && kind != StatusKind::reopening && kind != StatusKind::systemObject) return;
    kind_ = kind;
    std::u16string& text = display_.statusText;
    const auto row = std::ranges::find_if(
        kindTexts, [&](const KindText& each) { return each.kind == kind && each.subKind == subKind; });
    if (traceOn(TR_THREAD))
        text = formatText(u" (TID:%d) %s", psThreadSelf(), thrdmgrGetThreadName());
    else if (kind == StatusKind::systemObject)
        text = nlMsgTextW(11568, systemObjectTypeName(type));
    else if (kind == StatusKind::none || subKind == QzcTaskletMsgReopen::ended)
        text.clear();
    else if (row != std::end(kindTexts))
        text = nlMsgTextW(row->text);
}

void QzcTaskletStatus::endStatusOnlyWait() {
    if (std::exchange(statusOnlyWait_, false)) SetStatusMsg(StatusKind::processing);
}

// --- Backups ---

Rc QzcTaskletStatus::ccBackStatusCallbackRoutine(BackupNews news, const BackupEvent& event) {
    {
        const Lock lock(mutex_);
        display_.lastCode = static_cast<std::uint16_t>(news);
        if (news != BackupNews::started && news != BackupNews::sent && news != BackupNews::recoveryMedia)
            endStatusOnlyWait();
    }
    switch (news) {
        case BackupNews::started:
            return finish(started(event));
        case BackupNews::committed:
            committed(event);
            return finish({});
        case BackupNews::failed:
            return finish(failed(event));
        case BackupNews::inspected:
        case BackupNews::withdrawn:
        case BackupNews::inspectedGroup:
        case BackupNews::inspectedSnapDiff:
        case BackupNews::journaled:
            inspected(news, event);
            return finish({});
        case BackupNews::sent:
        case BackupNews::assigned:
            return finish(sent(news, event));
        case BackupNews::waiting:
            return finish(wait(event));
        case BackupNews::reopenBegins:
            return finish(reopen(QzcTaskletMsgReopen::begins, event.reason));
        case BackupNews::reopenTells:
            return finish(reopen(QzcTaskletMsgReopen::tells, event.reason));
        case BackupNews::reopenWaits:
            return finish(reopen(QzcTaskletMsgReopen::waits, event.reason));
        case BackupNews::reopenSucceeded:
            return finish(reopen(QzcTaskletMsgReopen::ended, event.reason));
        case BackupNews::reopenFailed:
            return finish(reopen(QzcTaskletMsgReopen::failed, event.reason));
        case BackupNews::keyWanted: {
            const auto question = messageOf<QzcTaskletMsgKey>(TaskletMsgId::keyWanted, event.spec);
            question->keyId = event.value;
            const Rc answer = ask(question);
            if (event.enteredKey && answer != rc::abortedByUser) *event.enteredKey = std::move(question->key);
            return finish(answer);
        }
        case BackupNews::fsRename:
            return finish(ask(messageOf<QzcTaskletMsgNamePrompt>(TaskletMsgId::fsRename, event.spec)));
        case BackupNews::recoveryMedia: {
            const Lock lock(mutex_);
            show(namesOf(event.spec), 0);
            display_.recoveryMedia = true;
            SetStatusMsg(StatusKind::recoveryMedia);
            break;
        }
        case BackupNews::cacheAdded:
        case BackupNews::cacheHandled:
        case BackupNews::cacheLoaded:
        case BackupNews::cachePassDone:
            cache(news);
            break;
        case BackupNews::vmTaskProgress:
            return finish(tell<QzcTaskletMsgVMTaskProgress>(TaskletMsgId::vmTaskProgress, [&](auto& message) {
                message.progressKind = event.count & 0xFF;
                message.progress = event.value;
            }));
        case BackupNews::vmTaskState:
            return finish(tell<QzcTaskletMsgVMTaskState>(TaskletMsgId::vmTaskState, [&](auto& message) {
                message.stateKind = event.count;
                message.state = event.value;
            }));
    }
    return finish({});
}

Rc QzcTaskletStatus::started(const BackupEvent& event) {
    {
        const Lock lock(mutex_);
        if (event.action == AddCode::virtualMachine) counters_.bytesInspected += event.size;
        show(namesOf(event.spec), event.size);
        transactionCount_ = event.count + event.secondCount;
        if (transactionCount_ != 0) counters_.transactionObjects = transactionCount_;
        display_.largeObject = !isDirectory(event.objectType) && event.size >= largeObjectThreshold;
        SetStatusMsg(statusOnlyWait_ ? StatusKind::waiting : StatusKind::processing);
    }
    return tell<QzcTaskletMsg>(TaskletMsgId::started, [](auto&) {});
}

void QzcTaskletStatus::committed(const BackupEvent& event) {
    {
        const Lock lock(mutex_);
        countCommitted(event, counters_);
    }
    const ObjectNames names = namesOf(event.spec);
    if (audits_ && !(isDirectory(event.objectType) && testFlag(TEST_ARVEXAUDITNODIR)))
        audit(rowOf(event.action).audit.number(), names);
    if (!event.changedWhileRead) return;
    const std::u16string warning = nlMsgTextLogW(1830, names.fs, names.hl, names.ll);
    (void)tell<QzcTaskletMsg>(TaskletMsgId::changedWhileRead, [&](auto& message) { message.text = warning; });
}

Rc QzcTaskletStatus::failed(const BackupEvent& event) {
    const ObjectNames names = namesOf(event.spec);
    const bool counts = !event.uncounted;
    if (event.result == rc::excludedFromBackup) {
        // Nothing was to be done for it.
    } else if (event.result == rc::skippedByUser || event.skipped) {
        audit(1659, names);
        const Lock lock(mutex_);
        if (event.skipped && counts) ++counters_.objectsSkipped;
    } else if (!isToldElsewhere(event.result)) {
        audit(1654, names);
        {
            const Lock lock(mutex_);
            if (counts) ++counters_.objectsFailed;
            if (event.systemObject) ++counters_.systemObjectFailures;
            if (event.inFileList) ++counters_.objectsInspected;
        }
        if (event.requestFailures) ++*event.requestFailures;
        logFailure(event.result, names);
    }
    return tell<QzcTaskletMsgFailed>(TaskletMsgId::failed, [&](auto& message) {
        message.names = names;
        message.value = static_cast<std::uint32_t>(event.result.number());
        message.failure = event.result;
        message.statusArgument = statusArgument_;
        message.detail = event.detail;
    });
}

void QzcTaskletStatus::inspected(BackupNews news, const BackupEvent& event) {
    const Lock lock(mutex_);
    const bool counts = !event.ofJournal && !event.ofDifferences;
    switch (news) {
        case BackupNews::inspected:
            if (event.ofDifferences) {
                ++counters_.snapDiffObjects;
            } else if (counts && (event.objectType & 0xF000) != objectType::unmappableName) {
                if (!event.uncounted) ++counters_.objectsInspected;
                counters_.bytesInspected += event.size;
            }
            break;
        case BackupNews::withdrawn:
            if (counts && !event.uncounted) --counters_.objectsInspected;
            return;
        case BackupNews::inspectedGroup:
            if (!counts) break;
            counters_.objectsInspected += event.count;
            counters_.bytesInspected += event.size;
            counters_.objectsAssigned += event.groupAssigned;
            break;
        case BackupNews::inspectedSnapDiff:
            ++counters_.snapDiffObjects;
            break;
        default:  // journaled: it is looked at later
            ++counters_.journalObjects;
            return;
    }
    SetStatusMsg(StatusKind::inspecting);
}

Rc QzcTaskletStatus::sent(BackupNews news, const BackupEvent& event) {
    const bool assigned = news == BackupNews::assigned;
    const bool grew = !assigned && event.result == rc::grewCompressed;
    {
        const Lock lock(mutex_);
        if (assigned) {
            ++counters_.objectsAssigned;
            counters_.bytesAssigned += event.size;
            SetStatusMsg(StatusKind::inspecting);
        }
        if (grew) ++counters_.objectsGrown;
    }
    if (grew && session_) {
        const ObjectNames names = namesOf(event.spec);
        QzcRCLog::ccLog(session_.get(), eventTo::server, 14915, {}, names);
    }
    return tell<QzcTaskletMsgSent>(TaskletMsgId::sent, [&](auto& message) {
        message.names = namesOf(event.spec);
        message.transactionCount = transactionCount_;
        message.action = assigned        ? (event.objectType == 2 ? 2 : 1)
                         : event.subfile ? 48
                                         : static_cast<std::uint32_t>(event.action);
        message.objectType = event.objectType;
        message.size = event.size;
        message.isDirectory = isDirectory(event.objectType);
        message.isLink = objectType::isForeignLink(event.objectType);
        message.value = static_cast<std::uint32_t>(event.result.number());
        message.callbackCode = static_cast<std::uint16_t>(news);
    });
}

Rc QzcTaskletStatus::wait(const BackupEvent& event) {
    const auto message = messageOf<QzcTaskletMsgWait>(TaskletMsgId::wait, event.spec);
    if (event.result.ok()) return ask(message);
    {
        const Lock lock(mutex_);
        statusOnlyWait_ = true;
        SetStatusMsg(StatusKind::waiting);
    }
    message->subKind = 6;
    return run_.listens() ? run_.ccPostMsg(message) : Rc();
}

Rc QzcTaskletStatus::reopen(QzcTaskletMsgReopen::SubKind subKind, std::u16string_view reason,
                            TaskletMsgId id) {
    {
        const Lock lock(mutex_);
        SetStatusMsg(StatusKind::reopening, 0, subKind);
    }
    // The run counts these, so they are posted whether somebody looks or not.
    const auto message = std::make_shared<QzcTaskletMsgReopen>(shared_from_this(), id);
    message->subKind = subKind;
    message->reason = reason;
    return run_.ccPostMsg(message);
}

void QzcTaskletStatus::cache(BackupNews news) {
    const Lock lock(mutex_);
    if (news == BackupNews::cacheAdded) {
        ++counters_.cacheAdded;
        cacheLoad_ = CacheState::running;
    } else if (news == BackupNews::cacheHandled) {
        ++counters_.cacheHandled;
        cachePass_ = CacheState::running;
    } else {
        (news == BackupNews::cacheLoaded ? cacheLoad_ : cachePass_) = CacheState::done;
    }
    SetStatusMsg(StatusKind::inspecting);
}

Rc QzcTaskletStatus::ccMsgTimer(const Transfer& transfer) {
    {
        const Lock lock(mutex_);
        const bool network = transfer.kind == Transfer::Kind::network;
        if (network || transfer.kind == Transfer::Kind::wholeObject)
            counters_.bytesTransferred += transfer.bytes;
        counters_.bytesKnown += transfer.known;
        counters_.transferTime += transfer.microseconds;
        if (transfer.kind == Transfer::Kind::wholeObject) display_.percentage = transfer.percentage;
        const bool moves = (network && transfer.ofObject) || transfer.kind == Transfer::Kind::fileRead;
        if (moves && display_.largeObject && !display_.recoveryMedia) showProgress(transfer.bytes);
    }
    return finish({});
}

Rc QzcTaskletStatus::ccMsgRemoteOperation(const RemoteOperation& operation) {
    return finish(tell<QzcTaskletMsgRemoteOperation>(TaskletMsgId::remoteOperation, [&](auto& message) {
        message.subKind = 7;
        message.operation = operation;
    }));
}

Rc QzcTaskletStatus::ccMsgStatus(const StatusChange& change) {
    std::array<std::uint32_t, 4> arguments{};
    std::uint16_t kind = 0;
    std::u16string_view extraText;
    {
        const Lock lock(mutex_);
        endStatusOnlyWait();
        statusArgument_ = change.argument;
        const StatusOfChange status = statusOfChange(change);
        if (status.kind != StatusKind::none) SetStatusMsg(status.kind, change.argument);
        if (change.to == StatusChange::To::serverWaits) {
            display_.statusText = nlMsgTextW(11588);
            if (!display_.statusText.empty()) display_.statusText.pop_back();
        }
        kind = static_cast<std::uint16_t>(kind_);
        arguments = {status.firstValue, statusArgument_, status.thirdValue, 0};
        if (status.hasExtraText) extraText = change.extraText;
    }
    const std::uint32_t systemType = change.spec && change.spec->systemObject ? change.spec->objType : 0;
    if (systemType != 0) arguments[1] = systemType;
    // Two of the kinds switch the run's statistics, so these are posted in any case.
    const auto message = messageOf<QzcTaskletMsgStatus>(TaskletMsgId::status, change.spec);
    message->statusKind = kind;
    message->arguments = arguments;
    message->text = change.text;
    message->secondText = change.secondText;
    message->extraName = extraText;
    message->number = change.number;
    message->largeNumber = change.largeNumber;
    if (systemType != 0) message->systemObjectName = systemObjectTypeName(systemType);
    return finish(run_.ccPostMsg(message));
}

}  // namespace zar
