/*
 * Brings together what the workers of a run report and shows it to the attached output, one thread
 * at a time. Workers queue messages and leave counts in their tasklets; HandleMessages() collects
 * the counts, shows the progress, then passes each queued message on and releases whoever waits
 * for its answer. It runs on the thread in ccMsgLoop() or, with Drain::byWorkers, on the reporting
 * worker. draining_ is recursive and is taken before mutex_ or waking_, not while one of them is
 * held. An abort is kept in aborted_, since later results overwrite the one returned.
 */
#include "status/task_status.h"

#include <algorithm>
#include <utility>

#include "base/answer.h"
#include "base/codes.h"
#include "base/trace/trace.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/data_sealing.h"
#include "system/machine/performance_counters.h"

namespace zar {

using namespace std::chrono_literals;

QzcTaskStatus::QzcTaskStatus(std::shared_ptr<SessionObject> session, RunKind kind,
                             std::u16string_view runName, Drain drain, const FileSpaceNames* fileSpaces)
    : session_(std::move(session)), drain_(drain), fileSpaces_(fileSpaces), block_(kind, runName) {
    const Options options = optGetCurrentOptions();
    block_.encryptionType = sealsData(*options) ? EncryptionType::aes256 : options->encryptionType;
    block_.dedupOn = options->deduplication;
    // The argument has been moved from, so the member is read here. Without a session the run does
    // not count as LAN-free.
    block_.lanFreeSession = session_ && session_->attr.mode == SessionMode::lanFree;
}

void QzcTaskStatus::ccSetStatusOutput(QzcStatusOutput* output, Shows shows) {
    output_ = output;
    shows_ = shows;
    if (output_) output_->outputMode = shows.outputMode;
}

std::shared_ptr<QzcTaskletStatus> QzcTaskStatus::ccAddTasklet(std::shared_ptr<SessionObject> session) {
    const std::lock_guard lock(mutex_);
    tasklets_.push_back(std::make_shared<QzcTaskletStatus>(*this, std::move(session), nextTasklet_++));
    return tasklets_.back();
}

void QzcTaskStatus::ccDeleteTasklet(const std::shared_ptr<QzcTaskletStatus>& tasklet) {
    const std::lock_guard lock(mutex_);
    // Erasing and adding happen under one lock, so ccUpdateStats() finds the counts either in the
    // list or in ofEnded_. A second call for the same tasklet erases nothing and adds nothing.
    if (std::erase(tasklets_, tasklet) > 0) ofEnded_ += tasklet->collect().counters;
}

void QzcTaskStatus::ccAddStats(const TaskletCounters& counters) {
    const std::lock_guard lock(mutex_);
    ofEnded_ += counters;
}

void QzcTaskStatus::ccAddFailure(Rc rc, MessageNumber message, const ObjectNames& names) {
    const std::lock_guard lock(mutex_);
    newFailures_.push_back({rc, message, names});
}

// The caller holds draining_, which guards block_.
void QzcTaskStatus::ccUpdateStats() {
    std::vector<Failure> failures;
    {
        const std::lock_guard lock(mutex_);
        block_.total += std::exchange(ofEnded_, {});
        block_.workers.clear();
        for (const auto& tasklet : tasklets_) {
            // collect() has to yield what is new since its last call, because the total is added
            // to at each pass.
            TaskletReport report = tasklet->collect();
            block_.total += report.counters;
            // Overwritten by each tasklet in turn, so the last in the list decides.
            block_.cacheLoad = report.cacheLoad;
            block_.cachePass = report.cachePass;
            block_.workers.push_back(std::move(report.display));
        }
        // Taken out here and entered below without mutex_, so that workers can go on reporting
        // meanwhile.
        failures.swap(newFailures_);
    }
    block_.allPlanned = allPlanned_;
    for (const Failure& failure : failures) block_.ccAddFailure(failure.rc, failure.message, failure.names);
    block_.ccComputeStats();
}

// --- Posting and asking, on the workers' threads ---

Rc QzcTaskStatus::ccPostMsg(std::shared_ptr<QzcTaskletMsg> message) {
    constexpr std::size_t many = 1000;
    const Rc rc = messages_.insert(std::move(message));
    if (messages_.count() >= many) wakeUp();  // long before the queue is full
    return rc;
}

void QzcTaskStatus::wakeUp() {
    {
        const std::lock_guard lock(waking_);
        // While the flag is up, another call has nothing to add. It stays up until the loop
        // sleeps, so a call made while the loop is busy is not lost: the next sleep ends at once.
        if (std::exchange(woken_, true)) return;
    }
    woke_.notify_all();
}

void QzcTaskStatus::showNews() {
    if (drain_ == Drain::byWorkers) (void)HandleMessages();
}

void QzcTaskStatus::waitForAnswer(const QzcTaskletMsg& question) {
    // The question must have been posted before. If another worker has taken it from the queue,
    // HandleMessages() waits on draining_ until that worker is through, so it has been dealt with
    // either way.
    if (drain_ == Drain::byWorkers) {
        (void)HandleMessages();  // its result stands in the abort flag
        return;
    }
    wakeUp();
    // Waits in steps of a second, so that a request to stop is noticed even when no answer comes.
    // The question may then still be unanswered.
    std::unique_lock lock(waking_);
    while (question.wantsAnswer && !threadStopRequested()) answered_.wait_for(lock, 1s);
}

// --- Showing, on the thread that drains ---

Rc QzcTaskStatus::HandleMessages() {
    const pkMutexGuard draining(draining_);
    Rc result = ccRefreshProgress();
    if (result == rc::abortedByUser) aborted_ = true;

    while (true) {
        auto entry = messages_.flushing();
        if (!entry.hasValue()) return result;
        QzcTaskletMsg& message = **entry;
        result = ccProcessMsg(message);
        if (result == rc::abortedByUser) aborted_ = true;
        if (message.wantsAnswer) {
            {
                // Cleared after the answer is in place, because the asker reads it once this is
                // false. The lock keeps the notice from slipping in between the asker's check and
                // its wait.
                const std::lock_guard lock(waking_);
                message.wantsAnswer = false;
            }
            answered_.notify_all();
        }
    }
}

void QzcTaskStatus::ccLockAndHandleMsgs() {
    // Locking just once, however often this is called, lets a single ccUnlockMsgs() release it.
    if (!draining_.heldBySelf()) draining_.lock();
    (void)HandleMessages();
}

void QzcTaskStatus::ccSetCompleteAndHandleMsgs(bool complete) {
    if (output_) output_->complete = complete;
    (void)HandleMessages();
}

void QzcTaskStatus::ccSetOutputFlagAndHandleMsgs() {
    if (output_) output_->ccSetOutputFlag(1);
    (void)HandleMessages();
}

void QzcTaskStatus::ccSetOutputOption(std::uint32_t option) {
    if (output_) output_->ccSetOutputOption(option);
}

void QzcTaskStatus::ccSetOutputMode(std::uint32_t mode) {
    if (output_) output_->outputMode = mode;
}

Rc QzcTaskStatus::ccRefreshProgress() {
    const pkMutexGuard draining(draining_);
    ccUpdateStats();
    return output_ ? output_->ccOutputProgress(block_) : Rc();
}

void QzcTaskStatus::ccSetSnapDiffError(std::u16string_view reason) {
    const pkMutexGuard draining(draining_);
    if (block_.ccGetSnapDiffError().empty()) block_.ccSetSnapDiffError(reason);
}

void QzcTaskStatus::sleepASecondAtMost() {
    std::unique_lock lock(waking_);
    woke_.wait_for(lock, 1s, [this] { return woken_; });
    woken_ = false;
    // Sets the flag but does not leave ccMsgLoop(), which goes on until finished is set.
    if (threadStopRequested()) aborted_ = true;
}

Rc QzcTaskStatus::ccMsgLoop(const std::atomic<bool>& finished, bool wait) {
    constexpr double shortRun = 1e6;  // nobody watches it
    PerformanceStatistics published;
    bool isPublished = false;
    Rc result;
    while (!finished) {
        result = HandleMessages();
        {
            // HandleMessages() has let go of the lock, and readStatistics() on another thread
            // could change block_ while it is read here.
            const pkMutexGuard draining(draining_);
            if (!isPublished && block_.elapsedTime > shortRun) {
                (void)published.perfStatsStart();
                isPublished = true;
            }
            const TaskletCounters& total = block_.total;
            published.counters = {total.bytesTransferred, total.bytesPreCompress, total.objectsSent};
        }
        published.perfStatsCompute();
        if (!wait) break;
        sleepASecondAtMost();
    }
    if (output_) output_->complete = true;
    (void)HandleMessages();  // what came after the last pass; its result stands in the abort flag
    return aborted_ ? rc::abortedByUser : result;
}

Rc QzcTaskStatus::forward(QzcTaskletMsg& message) {
    return output_ ? output_->ccOutputMsg(block_, message) : Rc();
}

Rc QzcTaskStatus::ccProcessMsg(QzcTaskletMsg& message) {
    block_.lastMsgID = message.msgID;
    switch (message.msgID) {
        case TaskletMsgId::sent:
        case TaskletMsgId::status:
            if (message.statusKind == static_cast<std::uint16_t>(StatusKind::snapDiffQuery) ||
                message.statusKind == static_cast<std::uint16_t>(StatusKind::snapDiffEnded))
                block_.snapDiff = true;
            return forward(message);
        case TaskletMsgId::reopen:
        case TaskletMsgId::restoreReopen:
            // Two sessions that begin, one that ends and one that fails bring the count back to 0;
            // waits and tells leave it alone. A begin without its end would keep
            // ccNoReopenPending() false.
            if (message.subKind == QzcTaskletMsgReopen::begins) ++reopens_;
            if (message.subKind == QzcTaskletMsgReopen::ended ||
                message.subKind == QzcTaskletMsgReopen::failed)
                --reopens_;
            return forward(message);
        case TaskletMsgId::wait:
        case TaskletMsgId::restoreWait:
            return askOnce(message, remembered_.wait,
                           {answer::waitForVolume, answer::skipAll, rc::abortedByUser});
        case TaskletMsgId::fsRename:
            return askOnce(message, remembered_.rename,
                           {answer::renameAll, answer::keepAll, rc::abortedByUser});
        case TaskletMsgId::fileExists:
            // The casts in this switch go by msgID alone, so a message must be made as the class
            // that belongs to its id.
            return processFileExists(static_cast<QzcTaskletMsgFileError&>(message));
        case TaskletMsgId::accessDenied:
            return processAccessDenied(static_cast<QzcTaskletMsgFileError&>(message));
        case TaskletMsgId::restoreKeyWanted:
            return processKeyQuestion(message);
        case TaskletMsgId::lanFreeStats: {
            const auto& counters = static_cast<QzcTaskletMsgLanFreeStats&>(message).counters;
            // Enters the total directly, not through a tasklet's counters, so each message must
            // bring new amounts.
            for (std::size_t i = 0; i < counters.size(); ++i) block_.total.lanFree[i] += counters[i];
            return forward(message);
        }
        case TaskletMsgId::none:
        case TaskletMsgId::backupsetQuery:
            ZAR_TRACE(TR_GENERAL, "Invalid QzcTaskletMsg.msgID ==> %d", message.msgID);
            return {};
        default:
            return forward(message);
    }
}

// A question whose answer may hold for the rest of the run.
Rc QzcTaskStatus::askOnce(QzcTaskletMsg& message, Rc& remembered, std::initializer_list<Rc> kept) {
    Rc result;
    // A successful code means that nothing is remembered yet, so kept must not list one. After a
    // first answer of skipAll, the next question gets skipAll without reaching the output; after
    // an answer outside kept it is asked again.
    if (remembered.ok()) {
        result = forward(message);
        if (std::ranges::find(kept, message.answer) != kept.end()) remembered = message.answer;
    } else {
        message.answer = remembered;
    }
    // A remembered abort is returned for each later question too.
    return remembered == rc::abortedByUser ? remembered : result;
}

Rc QzcTaskStatus::processFileExists(QzcTaskletMsgFileError& message) {
    if (!output_) return {};
    // The message still goes to the output, which sees in promptKind what was decided. Skipping
    // wins if both were chosen.
    if (remembered_.existsSkipAll)
        message.promptKind = PromptKind::skip;
    else if (remembered_.existsReplaceAll)
        message.promptKind = PromptKind::replace;
    const Rc result = forward(message);
    if (message.answer == answer::noToAll) remembered_.existsSkipAll = true;
    if (message.answer == answer::yesToAll) remembered_.existsReplaceAll = true;
    return result;
}

Rc QzcTaskStatus::processAccessDenied(QzcTaskletMsgFileError& message) {
    if (shows_.scheduleLog && message.promptKind == PromptKind::replace) {
        message.answer = answer::noToAll;  // nobody is there to ask
        return {};
    }
    // Of the remembered answers only yesToAll settles a question here, and only where
    // skipAllApplies. After noToAll the output is still called, with allInForce set.
    if (message.skipAllApplies && remembered_.accessDeniedForceAll) {
        message.answer = answer::yesToAll;
        return {};
    }
    if (!output_) return {};
    if (remembered_.accessDeniedAll) message.allInForce = true;
    const Rc result = forward(message);
    if (message.answer == answer::noToAll) remembered_.accessDeniedAll = true;
    if (message.answer == answer::yesToAll && message.skipAllApplies) remembered_.accessDeniedForceAll = true;
    return result;
}

Rc QzcTaskStatus::processKeyQuestion(QzcTaskletMsg& message) {
    if (remembered_.keyAsked) {
        message.answer = answer::skipped;
        return {};
    }
    if (!output_) return {};
    const Rc result = forward(message);
    // noMoreKeys does not reach the asker, who gets skipped, as for each later question. Other
    // answers are not remembered, so the next key is asked for.
    if (message.answer == answer::noMoreKeys) {
        message.answer = answer::skipped;
        remembered_.keyAsked = true;
    }
    return result;
}

}  // namespace zar
