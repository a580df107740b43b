// The status of one run. Workers report through tasklets; the thread that
// controls the run drains their messages, keeps the statistics, shows both to
// the attached output and prints the final statistics.
//
//     QzcTaskStatus status(session, RunKind::incremental, name);
//     status.ccSetStatusOutput(&output, {.console = true});
//     ... workers: auto tasklet = status.ccAddTasklet(session); ...
//     Rc rc = status.ccMsgLoop(finished, true);
//     status.ccFinalStats();
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

#include "base/threads/fifo_queue.h"
#include "base/threads/mutex.h"
#include "status/status_block.h"
#include "status/status_output.h"
#include "status/tasklet_status.h"

namespace zar {

class QzcTaskStatus final {
public:
    enum class Drain : std::uint8_t {
        byLoop,     // one thread runs ccMsgLoop
        byWorkers,  // there is none: each worker shows its own news
    };

    QzcTaskStatus(std::shared_ptr<SessionObject> session, RunKind kind, std::u16string_view runName = {},
                  Drain drain = Drain::byLoop, const FileSpaceNames* fileSpaces = nullptr);

    struct Shows {
        bool console = true;       // the final statistics
        bool scheduleLog = false;  // those too
        std::uint32_t outputMode = 0;
    };
    // Before the workers start. The output outlives the run.
    void ccSetStatusOutput(QzcStatusOutput* output, Shows shows);

    // --- Workers ---
    std::shared_ptr<QzcTaskletStatus> ccAddTasklet(std::shared_ptr<SessionObject> session);
    void ccDeleteTasklet(const std::shared_ptr<QzcTaskletStatus>& tasklet);  // its counts stay
    void ccAddStats(const TaskletCounters& counters);                        // of what no worker has done
    void allIsPlanned() { allPlanned_ = true; }                              // from any thread

    // --- The controlling thread ---
    // Shows what there is until the run has finished; with wait false one pass.
    // rc::abortedByUser when the run was aborted.
    Rc ccMsgLoop(const std::atomic<bool>& finished, bool wait);
    void wakeUp();  // the loop looks again now, not within its second
    Rc HandleMessages();
    void ccFinalStats();

    // For whoever has a loop of his own: no other thread shows anything between these two.
    void ccLockAndHandleMsgs();
    void ccUnlockMsgs() { draining_.unlock(); }
    // They tell the output, if there is one, and show what there is.
    void ccSetCompleteAndHandleMsgs(bool complete);
    void ccSetOutputFlagAndHandleMsgs();
    void ccSetOutputOption(std::uint32_t option);
    void ccSetOutputMode(std::uint32_t mode);
    std::uint32_t ccGetOutputMode() const { return output_ ? output_->outputMode : 0; }
    Rc ccRefreshProgress();  // the figures alone

    // Why a run could not go by the differences of snapshots. The first reason stays.
    void ccSetSnapDiffError(std::u16string_view reason);

    bool ccGetAbortFlag() const { return aborted_; }
    void ccSetAbortFlag(bool aborted) { aborted_ = aborted; }
    // While sessions are being opened again no further workers are started.
    bool ccNoReopenPending() const { return reopens_ == 0; }

    // The statistics as they are now.
    auto readStatistics(auto reader) {
        const pkMutexGuard draining(draining_);
        ccUpdateStats();
        return reader(block_);
    }

private:
    friend class QzcTaskletStatus;
    friend class RestoreNewsHandler;

    // What was answered for the rest of the run.
    struct Remembered {
        Rc wait, rename;
        bool accessDeniedAll = false, accessDeniedForceAll = false;
        bool existsSkipAll = false, existsReplaceAll = false;
        bool keyAsked = false;
    };

    struct Failure {
        Rc rc;
        MessageNumber message;
        ObjectNames names;
    };

    // --- What tasklets ask and tell ---
    bool listens() const { return output_ != nullptr; }  // otherwise no messages are needed
    Rc ccPostMsg(std::shared_ptr<QzcTaskletMsg> message);
    void waitForAnswer(const QzcTaskletMsg& question);
    void showNews();  // at once, where each worker shows its own
    void ccAddFailure(Rc rc, MessageNumber message, const ObjectNames& names);

    // All below: by the thread that drains.
    void ccUpdateStats();
    Rc ccProcessMsg(QzcTaskletMsg& message);
    Rc forward(QzcTaskletMsg& message);
    Rc askOnce(QzcTaskletMsg& message, Rc& remembered, std::initializer_list<Rc> kept);
    Rc processFileExists(QzcTaskletMsgFileError& message);
    Rc processAccessDenied(QzcTaskletMsgFileError& message);
    Rc processKeyQuestion(QzcTaskletMsg& message);
    void sleepASecondAtMost();

    const std::shared_ptr<SessionObject> session_;
    const Drain drain_;
    const FileSpaceNames* const fileSpaces_;  // null: nobody knows them
    QzcStatusOutput* output_ = nullptr;
    std::atomic<bool> allPlanned_{false};
    Shows shows_;

    pkMutex draining_;  // one thread at a time collects, shows and asks; guards the next two
    QzcStatusBlock block_;
    Remembered remembered_;

    std::mutex mutex_;  // guards the next four; never held while something is shown
    std::vector<std::shared_ptr<QzcTaskletStatus>> tasklets_;
    std::uint32_t nextTasklet_ = 1;
    TaskletCounters ofEnded_;  // counts of tasklets that are gone
    std::vector<Failure> newFailures_;

    FifoQueue<std::shared_ptr<QzcTaskletMsg>> messages_;
    std::mutex waking_;  // guards woken_ and the answers of questions
    std::condition_variable woke_, answered_;
    bool woken_ = false;

    std::atomic<bool> aborted_{false};
    std::atomic<std::int32_t> reopens_{0};
};

}  // namespace zar
