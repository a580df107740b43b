// What restores report and ask, code by code.
#include <algorithm>
#include <optional>

#include "base/answer.h"
#include "base/codes.h"
#include "base/files/file_times.h"
#include "base/messages/messages.h"
#include "base/text/display_names.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "options/codes.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "status/codes.h"
#include "status/messages_of.h"
#include "status/return_code_messages.h"
#include "system/paths/unc_names.h"
#include "wire/codes.h"

namespace zar {
namespace {

// Turns each piece of news from a restore, query or delete into counters, display state, log
// events and messages or questions for the run. ccRestStatusCallbackRoutine notes the code under
// the tasklet's mutex, releases it and lets a short-lived RestoreNewsHandler choose the action in
// handle(). Handlers usually change counters and display under the mutex, then tell or ask without
// it, and the Rc they return is the answer that goes back through finish() to the caller. Some
// answers also travel back in the restNotifyInfo, such as a volume name, an entered key or a
// listener that wants no more.
constexpr std::uint16_t typeWithoutDates = 2048;
constexpr std::uint64_t largeObjectThreshold = 32767;

// Without attributes, or when the time cannot be converted, the result is a default date, so
// callers need no test of their own.
dsDate writeDateOf(const attrib_t* attrib) {
    if (!attrib) return {};
    const std::uint64_t time = attrib->dep.ftLastWriteTime;
    // FILETIME takes the low half first: 0x01D0000000000005 is split into 5 and 0x01D00000.
    return fileTimeToDate({static_cast<DWORD>(time), static_cast<DWORD>(time >> 32)}).value_or(dsDate());
}

}  // namespace

// Lives for one callback. It keeps references to the tasklet and to the caller's info, so what it
// writes into info_ is seen by the caller afterwards.
class RestoreNewsHandler {
public:
    RestoreNewsHandler(QzcTaskletStatus& tasklet, restNotifyInfo& info, std::uint32_t value)
        : tasklet_(tasklet),
          counters_(tasklet.counters_),
          display_(tasklet.display_),
          info_(info),
          value_(value) {}

    Rc handle(RestoreNews news, std::uint64_t count, double elapsed, std::uint32_t kind);

private:
    using Lock = std::lock_guard<std::mutex>;
    using Id = TaskletMsgId;

    template <class Message = QzcTaskletMsg, class Fill>
    Rc tell(Id id, Fill fill) {
        // The tasklet runs fill only if the run listens. Counting, auditing and clearing therefore
        // belong outside the lambda, or they would be lost in a run without a listener.
        return tasklet_.tell<Message>(id, fill);
    }
    Rc tellNames(Id id) {
        return tell<QzcTaskletMsgName>(id, [&](auto& message) {
            message.names = info_.source;
            message.value = value_;
        });
    }
    Rc tellFailure(Id id, std::uint32_t value, const ObjectNames& names) {
        return tell<QzcTaskletMsgFailed>(id, [&](auto& message) { fillFailure(message, value, names); });
    }
    // The code goes into the message twice, unsigned as value and signed as failure: 4294967295
    // arrives there as -1.
    void fillFailure(QzcTaskletMsgFailed& message, std::uint32_t value, const ObjectNames& names) const {
        message.names = names;
        message.value = value;
        message.failure = static_cast<std::int32_t>(value);
        message.text = info_.messageText;
        message.objectType = typeOfObject();
    }
    // Unlike tell(), this builds the message whether or not the run listens. Callers keep the
    // pointer, because some answers are fields that are filled in while ask() waits.
    template <class Message>
    std::shared_ptr<Message> question(Id id) {
        auto message = std::make_shared<Message>(tasklet_.shared_from_this(), id);
        message->value = value_;
        message->text = info_.messageText;
        return message;
    }
    Rc askPlain(Id id) { return tasklet_.ask(question<QzcTaskletMsgPrompt>(id)); }
    Rc askNamed(Id id, std::uint64_t size) {
        const auto message = question<QzcTaskletMsgNamePrompt>(id);
        message->names = info_.source;
        message->size = size;
        return tasklet_.ask(message);
    }

    std::uint16_t typeOfObject() const { return info_.attrib ? info_.attrib->type : std::uint16_t{0}; }
    std::uint64_t sizeOfObject() const { return info_.attrib ? info_.attrib->fileSize : 0; }
    void logEvent(MessageNumber message, const ObjectNames& names) const {
        (void)cuLogEvent(eventTo::machineLog | eventTo::serverLater, info_.session, message,
                         strFsDisplayName(names.fs, names.hl), names.hl, names.ll);
    }
    // Takes the mutex itself, and a std::mutex cannot be locked twice by one thread, so no caller
    // may hold it.
    void countFailure() {
        const Lock lock(tasklet_.mutex_);
        display_.displayBits = 0;
        ++counters_.objectsFailed;
        ++counters_.objectsInspected;
    }
    // Adds bits to those already set. A caller that wants the old ones gone clears displayBits
    // first, and the caller also holds the mutex.
    void show(const ObjectNames& names, std::uint32_t bits) {
        tasklet_.show(names, sizeOfObject());
        display_.displayBits |= bits;
    }

    void restoring(RestoreNews news);
    Rc restored(RestoreNews news);
    void tellListener();
    Rc failed(Id id);
    Rc askAboutError(Id id, MessageNumber event);
    std::shared_ptr<QzcTaskletMsgFileError> aboutExisting(Id id, RestoreNews news, bool withDates);
    Rc fileExists(RestoreNews news);
    Rc accessDenied(RestoreNews news);
    void progress(std::uint64_t count, double elapsed, std::uint32_t kind);
    Rc deleted(Id id, std::uint32_t auditMessage);
    Rc searchFound();
    Rc backupsetVolume();
    Rc mountVolume();
    Rc dataLost(RestoreNews news);
    Rc fileReadonly();
    Rc changed(RestoreNews news);
    Rc keyWanted();
    Rc encryptionNotAuthorized();
    Rc lanFreeStats();
    Rc statusMessage();
    Rc yesNo();

    QzcTaskletStatus& tasklet_;
    // This and display_ refer to the tasklet's own members, so changes to them need
    // tasklet_.mutex_.
    TaskletCounters& counters_;
    QzcMiniStat& display_;
    restNotifyInfo& info_;
    const std::uint32_t value_;
};

Rc QzcTaskletStatus::ccRestStatusCallbackRoutine(RestoreNews news, restNotifyInfo& info, std::uint32_t value,
                                                 std::uint64_t count, double elapsed, std::uint32_t kind) {
    {
        const Lock lock(mutex_);
        display_.lastCode = static_cast<std::uint16_t>(news);
        // Plain restoring news leaves the wait in force, and restoring() then shows the waiting
        // status. Any other news ends it, even waiting, whose own case sets it again.
        if (news != RestoreNews::restoring) endStatusOnlyWait();
    }
    // The lock above has to be gone by now, since the handler takes the same mutex in its methods.
    return finish(RestoreNewsHandler(*this, info, value).handle(news, count, elapsed, kind));
}

restNotifyFunc QzcTaskletStatus::restoreCallback() {
    // The callback owns a share of the tasklet and keeps it alive for as long as somebody holds
    // the function.
    return [self = shared_from_this()](RestoreNews news, restNotifyInfo& info, std::uint32_t value,
                                       std::uint64_t count, double elapsed, std::uint32_t kind) {
        return self->ccRestStatusCallbackRoutine(news, info, value, count, elapsed, kind);
    };
}

Rc RestoreNewsHandler::handle(RestoreNews news, std::uint64_t count, double elapsed, std::uint32_t kind) {
    // Replaces the display bits as a whole, where show() only adds to them.
    const auto status = [&](StatusKind statusKind, std::uint32_t bits) {
        const Lock lock(tasklet_.mutex_);
        display_.displayBits = bits;
        tasklet_.SetStatusMsg(statusKind);
    };
    switch (news) {
        case RestoreNews::processingStarts:
            status(StatusKind::restoring, 0);
            return tell(Id::restoreStarted, [](auto&) {});
        case RestoreNews::restoring:
        case RestoreNews::restoringCounted:
        case RestoreNews::restoringAgain:
            restoring(news);
            return {};
        case RestoreNews::restored:
        case RestoreNews::restoredBySource:
        case RestoreNews::restoredUninspected:
        case RestoreNews::restoredUncounted:
            return restored(news);
        case RestoreNews::failed:
            return failed(Id::restoreFailed);
        case RestoreNews::objectFailed:
            return failed(Id::objectFailed);
        case RestoreNews::fileExists:
        case RestoreNews::fileExistsAgain:
            return fileExists(news);
        case RestoreNews::accessDenied:
            return accessDenied(news);
        case RestoreNews::diskFull:
            // The value picks the logged event: 431 gives 14997, 166 gives 14025 and anything else
            // 14009. The question carries the value itself.
            return askAboutError(Id::diskFull, value_ == 431   ? MessageNumber(14997)
                                               : value_ == 166 ? MessageNumber(14025)
                                                               : MessageNumber(14009));
        case RestoreNews::tooManyLinks:
            return askAboutError(Id::tooManyLinks, 14137);
        case RestoreNews::mountVolume:
            return mountVolume();
        case RestoreNews::finished:
            return tell(Id::finished, [&](auto& message) { message.value = value_; });
        case RestoreNews::progress:
            progress(count, elapsed, kind);
            // The bytes are counted first, then the abort flag is looked at, so this frequent news
            // is also a place where a user's abort reaches the restore.
            return tasklet_.run_.ccGetAbortFlag() ? rc::abortedByUser : Rc();
        case RestoreNews::remoteProgress: {
            const Lock lock(tasklet_.mutex_);
            // Assigned, not added: count is taken here as the total so far, whereas progress()
            // adds up single portions.
            counters_.bytesTransferred = count;
            tasklet_.currentBytes_ = count;
            display_.percentage = info_.percentage;
            return {};
        }
        case RestoreNews::dataUnavailable:
        case RestoreNews::dataSkipped:
            return dataLost(news);
        case RestoreNews::fileReadonly:
            return fileReadonly();
        case RestoreNews::directoryRestored:
            return tellNames(Id::directoryRestored);
        case RestoreNews::sizeExceeded:
            countFailure();
            logEvent(14025, info_.source);
            return tellFailure(Id::sizeExceeded, 166, info_.source);
        case RestoreNews::waiting: {
            const Lock lock(tasklet_.mutex_);
            // Leaving the switch releases the lock, so the message after it is sent without the
            // mutex.
            tasklet_.statusOnlyWait_ = true;
            break;
        }
        case RestoreNews::waitForFiles:
            status(StatusKind::waitingForFiles, displayBit::waitingForFiles);
            return tell(Id::waitForFiles, [](auto&) {});
        case RestoreNews::restartNotPossible:
            return askPlain(Id::restartNotPossible);
        case RestoreNews::listed:
            // Here count is the number of bytes to come. It is planned before the run is told that
            // nothing more will be added.
            tasklet_.plan(count);
            tasklet_.run_.allIsPlanned();
            return {};
        case RestoreNews::filesProcessed:
            return tell<QzcTaskletMsgFilesProcessed>(
                Id::filesProcessed, [&](auto& message) { message.files = info_.filesProcessed; });
        case RestoreNews::nullSymlink:
            return tellNames(Id::nullSymlink);
        case RestoreNews::reopenBegins:
            return tasklet_.reopen(QzcTaskletMsgReopen::begins, {}, Id::restoreReopen);
        case RestoreNews::reopenTells:
            return tasklet_.reopen(QzcTaskletMsgReopen::tells, info_.reopenReason, Id::restoreReopen);
        case RestoreNews::reopenWaits:
            return tasklet_.reopen(QzcTaskletMsgReopen::waits, {}, Id::restoreReopen);
        case RestoreNews::reopenSucceeded:
            return tasklet_.reopen(QzcTaskletMsgReopen::ended, {}, Id::restoreReopen);
        case RestoreNews::reopenFailed:
            return tasklet_.reopen(QzcTaskletMsgReopen::failed, {}, Id::restoreReopen);
        case RestoreNews::restartRsm:
            return askPlain(Id::restartRsm);
        case RestoreNews::restartRsmNext:
            return askPlain(Id::restartRsmNext);
        case RestoreNews::restartRsmLast:
            return askPlain(Id::restartRsmLast);
        case RestoreNews::backupsetVolume:
            return backupsetVolume();
        case RestoreNews::archiveDeleted:
            return deleted(Id::archiveDeleted, 0);
        case RestoreNews::backupDeleted:
        // A group member is reported and audited just like a single backup.
        case RestoreNews::groupMemberDeleted:
            return deleted(Id::backupDeleted, 1658);
        case RestoreNews::destinationLarger:
            return askNamed(Id::destinationLarger, count);
        case RestoreNews::qjfRestoreWarning:
            return askNamed(Id::qjfRestoreWarning, 0);
        case RestoreNews::rebootWarning:
            return askPlain(Id::rebootWarning);
        case RestoreNews::missingComponent:
            countFailure();
            // There is no object to name, so the message goes out with empty names.
            return tellFailure(Id::missingComponent, value_, {});
        case RestoreNews::backupExpired:
        case RestoreNews::groupDeleted:
        case RestoreNews::retentionEvent:
            return changed(news);
        case RestoreNews::archiveDeleteConfirm:
            return askPlain(Id::archiveDeleteConfirm);
        case RestoreNews::backupDeleteConfirm:
        case RestoreNews::groupDeleteConfirm:
            return askPlain(Id::backupDeleteConfirm);
        case RestoreNews::remoteOperation:
            return tasklet_.ccMsgRemoteOperation(info_.remoteOperation);
        case RestoreNews::ignored:
            return {};
        case RestoreNews::wrongKey:
            return tellNames(Id::wrongKey);
        case RestoreNews::keyWanted:
            return keyWanted();
        case RestoreNews::encryptionNotAuthorized:
            return encryptionNotAuthorized();
        case RestoreNews::keyCheckSkipped:
            return tellNames(Id::keyCheckSkipped);
        case RestoreNews::lanFreeStats:
            return lanFreeStats();
        case RestoreNews::statusMessage:
            return statusMessage();
        case RestoreNews::searchFound:
            return searchFound();
        case RestoreNews::yesNo:
            return yesNo();
        case RestoreNews::vmTaskProgress:
            return tell<QzcTaskletMsgVMTaskProgress>(Id::vmTaskProgress, [&](auto& message) {
                message.progressKind = info_.vmKind;
                message.progress = info_.largeNumber;
            });
        case RestoreNews::vmTaskState:
            return tell<QzcTaskletMsgVMTaskState>(Id::vmTaskState, [&](auto& message) {
                message.stateKind = info_.vmKind;
                message.state = info_.largeNumber;
            });
    }
    return tell(Id::waiting, [](auto&) {});  // RestoreNews::waiting
}

void RestoreNewsHandler::restoring(RestoreNews news) {
    const Lock lock(tasklet_.mutex_);
    display_.displayBits = 0;
    show(info_.source, displayBit::object);
    // Kinds above 3 are displayed as 0: a kind of 3 stays 3, a kind of 4 becomes 0.
    display_.restoreKind = info_.restoreKind <= 3 ? info_.restoreKind : 0;
    // An object of 32767 bytes is large, one of 32766 is not. Without attributes the size is
    // unknown and the object counts as large, so that progress() shows its bytes.
    display_.largeObject = !info_.attrib || info_.attrib->fileSize >= largeObjectThreshold;
    // Only this variant counts the object as inspected at its start; restored() has
    // restoredUninspected, which does not count it at the end.
    if (news == RestoreNews::restoringCounted) ++counters_.objectsInspected;
    tasklet_.SetStatusMsg(tasklet_.statusOnlyWait_ ? StatusKind::waiting : StatusKind::processing);
}

void RestoreNewsHandler::tellListener() {
    if (!info_.listener || !info_.attrib) return;
    std::u16string local = info_.source.fs + info_.source.hl + info_.source.ll;
    // A drive takes the place of the file space: drive C with "\dir" and "\a.txt" gives
    // "C:\dir\a.txt". Without one the joined name is converted from its UNC form, and if that
    // fails it is passed on as it is.
    if (info_.drive != 0)
        local = std::u16string(1, info_.drive) + u":" + info_.source.hl + info_.source.ll;
    else if (LocalName name; psGetNonUncName(local, name).ok())
        local = name.path;
    // The pointer is cleared in the caller's info, so later news with the same info finds no
    // listener.
    if (!info_.listener->restored(local, *info_.attrib)) info_.listener = nullptr;
}

Rc RestoreNewsHandler::restored(RestoreNews news) {
    const RunKind operation = tasklet_.run_.block_.operation;
    if (operation == RunKind::restore) tasklet_.audit(1655, info_.source);
    if (operation == RunKind::retrieve) tasklet_.audit(1656, info_.source);
    tellListener();
    // Plain restored news raises both counters, restoredUninspected only objectsSent, and
    // restoredUncounted neither.
    if (news != RestoreNews::restoredUncounted) {
        const Lock lock(tasklet_.mutex_);
        ++counters_.objectsSent;
        if (news != RestoreNews::restoredUninspected) ++counters_.objectsInspected;
    }
    const Rc result = tell<QzcTaskletMsgRestored>(Id::restored, [&](auto& message) {
        message.callbackCode = static_cast<std::uint16_t>(news);
        message.names = info_.source;
        // For this news the message carries the code and the source names only; destination, size
        // and type keep their defaults.
        if (news == RestoreNews::restoredBySource) return;
        std::u16string fs = info_.destination.fs;
        // The name by fsID is only a substitute for an empty destination file space.
        if (fs.empty() && tasklet_.run_.fileSpaces_) fs = tasklet_.run_.fileSpaces_->nameOf(info_.fsID);
        message.destination = {std::u16string(strFsDisplayName(fs, info_.destination.hl)),
                               info_.destination.hl, info_.destination.ll};
        message.destinationFullName = info_.destinationFullName;
        message.size = sizeOfObject();
        message.objectType = typeOfObject();
        message.restoreKind = info_.restoreKind;
        message.restoreFlags = info_.restoreFlags;
    });
    // Done outside the lambda so that it happens without a listener too. Otherwise the next object
    // could be shown under this one's name.
    info_.destinationFullName.clear();
    return result;
}

Rc RestoreNewsHandler::failed(Id id) {
    const bool whole = id == Id::restoreFailed;
    Rc code(static_cast<std::int32_t>(value_));
    // A skipped object is inspected but has not failed. The same holds for an excluded one under
    // restoreFailed, while under objectFailed exclusion counts as a failure.
    const bool counts = code != answer::skipped && !(whole && code == rc::objectExcluded);
    {
        const Lock lock(tasklet_.mutex_);
        display_.displayBits = 0;
        ++counters_.objectsInspected;
        if (counts) ++counters_.objectsFailed;
    }
    // These codes speak of the place written to, so restoreFailed names the destination for them:
    // 158 does, a code outside this list and the three below names the source.
    constexpr Rc aboutPlaces[] = {rc::notFound,         rc::alreadyExists,     rc::notDirectory,
                                  rc::directoryNotMade, rc::directoryExpected, rc::readOnlyFileSystem,
                                  rc::folderInTheWay,   rc::writtenSince};
    const bool concernsPlace = std::ranges::find(aboutPlaces, code) != std::end(aboutPlaces);
    const bool byDestination = !whole || concernsPlace || code == rc::attributesUnreadable ||
                               code == rc::attributesUndecodable || code == rc::streamUnknown;
    const ObjectNames& names =
        byDestination && !info_.destination.ll.empty() ? info_.destination : info_.source;
    // The failure log and the message may carry different codes. noMatch is logged as 960 for a
    // whole restore but told unchanged, and directoryNotMade is logged unchanged but told as 951.
    if (counts) tasklet_.logFailure(whole && code == Rc(abortReason::noMatch) ? rc::noBackupOf : code, names);
    return tellFailure(id, code == rc::directoryNotMade ? rc::folderNotMade.number() : value_, names);
}

Rc RestoreNewsHandler::askAboutError(Id id, MessageNumber event) {
    {
        const Lock lock(tasklet_.mutex_);
        display_.displayBits = 0;
    }
    logEvent(event, info_.destination);
    Rc answer = answer::skip;
    bool counts = true;
    // With this flag nobody is asked: the skip is audited, the object counts as failed and
    // answer::skip goes back.
    if (testFlag(TEST_SKIPONERROR)) {
        tasklet_.audit(1659, info_.destination);
    } else {
        const auto message = question<QzcTaskletMsgFailedPrompt>(id);
        fillFailure(*message, value_, info_.destination);
        answer = tasklet_.ask(message);
        // Whoever answers may set notCounted in the message to spare the object the failure count.
        // An abort counts regardless.
        counts = answer == rc::abortedByUser || !message->notCounted;
    }
    if (counts) countFailure();
    return answer;
}

std::shared_ptr<QzcTaskletMsgFileError> RestoreNewsHandler::aboutExisting(Id id, RestoreNews news,
                                                                          bool withDates) {
    const auto message = question<QzcTaskletMsgFileError>(id);
    message->callbackCode = static_cast<std::uint16_t>(news);
    message->names = info_.source;
    message->promptKind = info_.promptKind;
    message->skipAllApplies = info_.skipAllApplies;
    message->allInForce = info_.allInForce;
    message->objectType = typeOfObject();
    // In this situation attrib describes the local file in the way and serverAttrib the object,
    // hence the assignment to the two sides.
    if (withDates) {
        message->localDate = writeDateOf(info_.attrib);
        message->localSize = sizeOfObject();
        message->serverDate = writeDateOf(info_.serverAttrib);
        message->serverSize = info_.serverAttrib ? info_.serverAttrib->fileSize : 0;
    }
    const FileSpaceNames* fileSpaces = tasklet_.run_.fileSpaces_;
    // The file space name is looked up if there are names and an id; otherwise the destination's
    // is taken. A bare ":" is dropped, so ":" with "\dir" and "\a" is displayed as "\dir\a".
    const std::u16string fs =
        fileSpaces && info_.fsID != 0 ? fileSpaces->nameOf(info_.fsID) : info_.destination.fs;
    message->displayName = (fs == u":" ? u"" : fs) + info_.destination.hl + info_.destination.ll;
    return message;
}

Rc RestoreNewsHandler::fileExists(RestoreNews news) {
    Rc answer;
    // An answer given earlier holds already, so the run is merely told, without dates, and the
    // answer follows from the prompt kind: the two replace kinds replace, any other skips.
    if (info_.promptKind != PromptKind::ask) {
        const bool replaces =
            info_.promptKind == PromptKind::replace || info_.promptKind == PromptKind::replaceSilently;
        const auto message = aboutExisting(Id::fileExists, news, false);
        if (tasklet_.run_.listens())
            if (Rc rc = tasklet_.run_.ccPostMsg(message); rc.failed()) return rc;
        answer = replaces ? answer::replace : answer::skipThis;
    } else {
        const bool dated = typeOfObject() != typeWithoutDates;
        const auto message = aboutExisting(Id::fileExists, news, dated);
        // An object of this type is shown by its last name part alone, in place of the path made
        // by aboutExisting().
        if (!dated) message->displayName = info_.source.ll;
        answer = tasklet_.ask(message);
    }
    if (answer == answer::skipThis || answer == answer::noToAll) tasklet_.audit(1659, info_.source);
    // An object to be replaced is left out, because its later news of success or failure adds to
    // the same counter.
    if (answer != answer::replace && answer != answer::yesToAll) {
        const Lock lock(tasklet_.mutex_);
        ++counters_.objectsInspected;
    }
    return answer;
}

Rc RestoreNewsHandler::accessDenied(RestoreNews news) {
    {
        const Lock lock(tasklet_.mutex_);
        display_.displayBits = 0;
    }
    Rc answer = answer::skip;
    // With an answer for all in force the object is skipped without a question and without an
    // audit record, but it still counts as failed below.
    if (!info_.allInForce) {
        if (testFlag(TEST_SKIPONERROR))
            tasklet_.audit(1659, info_.source);
        else
            answer = tasklet_.ask(aboutExisting(Id::accessDenied, news, true));
    }
    // These two answers let the caller go on with the object, so they return before a failure is
    // counted or logged.
    if (answer == answer::retry || answer == answer::yesToAll) return answer;
    countFailure();
    logEvent(14007, info_.destination);
    return answer;
}

void RestoreNewsHandler::progress(std::uint64_t count, double elapsed, std::uint32_t kind) {
    const Lock lock(tasklet_.mutex_);
    // Kind 1 is both counted and shown, kind 3 only counted and kind 2 only shown. If 400
    // compressed bytes expand to 1000, the transfer grows by 400 and the display of a large object
    // by 1000.
    if (kind == 1 || kind == 3) {
        counters_.bytesTransferred += count;
        counters_.transferTime += elapsed;
    }
    display_.displayBits = 0;
    if (display_.largeObject && (kind == 1 || kind == 2)) {
        tasklet_.showProgress(count);
        display_.displayBits |= displayBit::dataArrives;
    }
}

// One deletion raises three counters, sent, inspected and deleted. The message type is that of a
// prompt, but it is only posted and nobody waits for an answer.
Rc RestoreNewsHandler::deleted(Id id, std::uint32_t auditMessage) {
    tasklet_.audit(auditMessage, info_.source);
    {
        const Lock lock(tasklet_.mutex_);
        show(info_.source, displayBit::object);
        ++counters_.objectsSent;
        ++counters_.objectsInspected;
        ++counters_.objectsDeleted;
    }
    return tell<QzcTaskletMsgNamePrompt>(id, [&](auto& message) {
        message.names = info_.source;
        message.size = sizeOfObject();
    });
}

Rc RestoreNewsHandler::searchFound() {
    const Lock lock(tasklet_.mutex_);
    // An empty text leaves the previous one on display.
    if (!info_.messageText.empty()) display_.statusText = info_.messageText;
    display_.displayBits = 0;
    show(info_.source, displayBit::found);
    display_.largeObject = false;
    ++counters_.objectsSent;
    ++counters_.objectsInspected;
    // A find changes only display and counters; no message goes out, so the mutex can be held
    // throughout.
    return {};
}

Rc RestoreNewsHandler::backupsetVolume() {
    const auto message = question<QzcTaskletMsgBackupset>(Id::backupsetVolume);
    // Only position and request flag go into the question, so a name left in info_ from before
    // cannot pass for the answer.
    message->volume.positionKind = info_.backupsetVolume.positionKind;
    message->volume.requestFlag = info_.backupsetVolume.requestFlag;
    const bool asked = tasklet_.ask(message) != rc::abortedByUser;
    // An abort or an empty name resets the whole volume in the caller's info, and the return value
    // below is then abortedByUser in both cases.
    info_.backupsetVolume = asked && !message->volume.name.empty() ? message->volume : BackupsetVolume();
    return info_.backupsetVolume.name.empty() ? rc::abortedByUser : rc::success;  // the name is the answer
}

Rc RestoreNewsHandler::mountVolume() {
    const auto message = question<QzcTaskletMsgWait>(Id::restoreWait);
    message->names = info_.source;
    message->volumes = info_.volumes;
    message->ofRestore = true;
    message->reason = info_.waitReason;
    return tasklet_.ask(message);
}

Rc RestoreNewsHandler::dataLost(RestoreNews news) {
    const bool skipped = news == RestoreNews::dataSkipped;  // which is no failure
    {
        const Lock lock(tasklet_.mutex_);
        display_.displayBits = 0;
        // Neither variant touches objectsInspected, which is why countFailure() is not used here.
        if (!skipped) ++counters_.objectsFailed;
    }
    logEvent(skipped ? MessageNumber(14988) : MessageNumber(14035), info_.destination);
    // The message carries a fixed code in place of value_: 40 for skipped data, 14 for unavailable
    // data.
    return tellFailure(skipped ? Id::dataSkipped : Id::dataUnavailable, skipped ? 40 : 14, info_.destination);
}

Rc RestoreNewsHandler::fileReadonly() {
    countFailure();
    const ObjectNames& names = info_.destination.ll.empty() ? info_.source : info_.destination;
    logEvent(14007, names);
    const Rc told = tellFailure(Id::fileReadonly, 106, names);
    // Nobody is asked, so a message that went out well becomes the answer to skip this object; an
    // error in telling is returned as it is.
    return told.ok() ? answer::skipThis : told;
}

Rc RestoreNewsHandler::changed(RestoreNews news) {
    const bool expired = news == RestoreNews::backupExpired;
    // Expiry is reported by the destination names, the other two by the source. Each news raises
    // objectsInspected and one counter of its own: expired, deleted or updated.
    const ObjectNames& names = expired ? info_.destination : info_.source;
    if (expired) tasklet_.audit(1657, names);
    {
        const Lock lock(tasklet_.mutex_);
        // The tasklet's show() is called directly, so the display bits stay as they are.
        tasklet_.show(names, sizeOfObject());
        ++counters_.objectsInspected;
        ++(expired                             ? counters_.objectsExpired
           : news == RestoreNews::groupDeleted ? counters_.objectsDeleted
                                               : counters_.objectsUpdated);
    }
    const Id id = expired                             ? Id::backupExpired
                  : news == RestoreNews::groupDeleted ? Id::groupDeleted
                                                      : Id::retentionEvent;
    return tell<QzcTaskletMsgNamePrompt>(id, [&](auto& message) {
        message.names = names;
        message.size = sizeOfObject();
    });
}

Rc RestoreNewsHandler::keyWanted() {
    const auto message = question<QzcTaskletMsgKey>(Id::restoreKeyWanted);
    message->names = info_.source;
    message->keyId = info_.keyId;
    const Rc answer = tasklet_.ask(message);
    // The key is moved out of the message, which must not be read for it afterwards. After an
    // abort the caller's key stays untouched.
    if (info_.enteredKey && answer != rc::abortedByUser) *info_.enteredKey = std::move(message->key);
    return answer;
}

Rc RestoreNewsHandler::encryptionNotAuthorized() {
    {
        const Lock lock(tasklet_.mutex_);
        ++counters_.objectsFailed;
        // Moves the object from sent to failed, which presumes that it was counted as sent
        // earlier. objectsInspected does not change.
        --counters_.objectsSent;
    }
    const auto message = question<QzcTaskletMsgEncNotAuthorized>(Id::encryptionNotAuthorized);
    message->names = info_.source;
    (void)tasklet_.ask(message);  // shown until it is answered, whatever the answer
    return {};
}

Rc RestoreNewsHandler::lanFreeStats() {
    const auto message = question<QzcTaskletMsgLanFreeStats>(Id::lanFreeStats);
    message->counters = info_.lanFree;
    // Posted directly, because tell() would drop the message when the run has no listener and the
    // counters would be missing from the sum.
    return tasklet_.run_.ccPostMsg(message);  // the run adds them up
}

Rc RestoreNewsHandler::statusMessage() {
    // Has to come before the block below, since countFailure() takes the same mutex.
    if (value_ != 0) countFailure();  // the text says of what
    {
        const Lock lock(tasklet_.mutex_);
        display_.displayBits = 0;
        display_.statusText = info_.messageText;
    }
    return tell<QzcTaskletMsgStatus>(Id::status, [&](auto& message) {
        message.statusKind = static_cast<std::uint16_t>(StatusKind::text);
        message.text = info_.messageText;
        message.number = info_.number;
        message.largeNumber = info_.largeNumber;
    });
}

Rc RestoreNewsHandler::yesNo() {
    // The text goes on display before the question, which carries it too. The lock ends with this
    // block, so the mutex is free while the answer is awaited.
    if (!info_.messageText.empty()) {
        const Lock lock(tasklet_.mutex_);
        display_.displayBits = 0;
        display_.statusText = info_.messageText;
    }
    return askPlain(Id::yesNo);
}

}  // namespace zar
