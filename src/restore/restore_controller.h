// QzcRestoreController runs one restore: it takes requests, has consumer threads work them
// through, and ends when all is done.
//
//     QzcRestoreController controller;
//     controller.setStatusOutput(&output, {});
//     if (Rc rc = controller.init({.session = session}); rc.failed()) return rc;
//     rc = controller.addRequest(spec, LastOfUnit::yes);  // the requests of a unit share one list
//     controller.setShutdownMark();                       // nothing else does, and the run waits for it
//     return controller.waitTillComplete();
//
// Until the mark is set, waitTillComplete makes one pass over the news of the workers.
// Destroying the controller ends the run.
//
// The server is asked by one consumer; more come only when it offers further sessions for a
// restore that it works through by itself.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <optional>

#include "base/threads/fifo_queue.h"
#include "base/threads/thread_manager.h"
#include "restore/restore_object.h"
#include "restore/restore_spec.h"
#include "session/session_functions.h"
#include "status/task_status.h"

namespace zar {

class SessionObject;

enum class LastOfUnit : bool { no, yes };

// What consumers take.
struct restQueueEntry {
    std::shared_ptr<restoreSpec> spec;  // null: the unit ends without another request
    LastOfUnit done = LastOfUnit::no;
    bool byMonitor = false;   // a further session for the request: work on a copy
    bool endRequest = false;  // the server's own restore is over
    Rc finishRc;              // of the run, when the monitor queued it
};

// What the monitor hears of restores that the server works through by itself.
struct restMonEntry {
    std::shared_ptr<restoreSpec> spec;
    std::uint16_t addSessionsA = 0, addSessionsB = 0;  // offered
    Rc retCode;
    bool endRequest = false;
    bool additional = false;  // a session is wanted now
};

class QzcRestoreController {
public:
    struct Run {
        std::shared_ptr<SessionObject> session;  // signed on; the first consumer works over it
        RestoreMode mode = RestoreMode::restore;
        std::optional<RunKind> kind = {};      // as statistics call it; none: by the mode
        bool noServer = false;                 // nothing comes from one: the session was never signed on
        bool sharedOnly = false;               // all consumers do: there is no other way to the server
        std::chrono::milliseconds tick{1000};  // the longest that the monitor sleeps
    };

    QzcRestoreController() = default;
    ~QzcRestoreController();
    QzcRestoreController(const QzcRestoreController&) = delete;
    QzcRestoreController& operator=(const QzcRestoreController&) = delete;

    // --- The embedding program; one thread ---

    // Before init. The output outlives the controller.
    void setStatusOutput(QzcStatusOutput* output, QzcTaskStatus::Shows shows);
    // Ends what was before.
    Rc init(const Run& run);
    // Waits while fifty requests are in the queue. rc::noMemory for no request that ends no unit.
    Rc addRequest(std::shared_ptr<restoreSpec> spec, LastOfUnit done);
    Rc queueDoneToken() { return addRequest(nullptr, LastOfUnit::yes); }
    void setShutdownMark();  // all requests are in
    // The run's result: its first failure.
    Rc waitTillComplete(bool printFinalStats = true);

    // For callers without threads: everything that consumers work with, for their own.
    std::unique_ptr<restoreObj> newRestoreObj(std::shared_ptr<SessionObject> session,
                                              const std::shared_ptr<QzcTaskletStatus>& tasklet);

    // --- Everybody; any thread ---

    void setAbortFlag();
    void clearAbortFlag();
    bool isAborted() const { return aborted_; }
    bool isFinished() const { return finished_; }
    void setRunRc(Rc rc);  // keeps the first failure
    Rc getRunRc() const { return runRc_.load(); }
    SysStateResult getSysStateResult() const { return sysStateResult_; }
    QzcTaskStatus& getTaskStatus() { return *status_; }
    QzcRestoreGlobalData& getGlobalData() { return *shared_.globalData; }
    Rc signalMonitor(restMonEntry entry);

private:
    friend class QzcRestoreConsumer;
    friend class QzcRestoreMonitor;
    using Lock = std::unique_lock<std::mutex>;

    void releaseRun();

    // --- For the workers ---
    Rc queue(restQueueEntry entry);
    void entryDone();
    Rc giveBack(restQueueEntry entry);  // to another consumer, in front of all others
    void consumerLeft();
    Rc openOwnSession(std::shared_ptr<SessionObject>& session);
    bool takeFirstSession() { return !firstSessionTaken_.exchange(true); }

    // --- For the monitor ---
    bool startConsumer();
    std::uint32_t consumers() const { return consumers_; }
    bool hasWork() const { return openEntries_ > 0; }
    void stopConsumers();
    void dropRequests();
    // Until something has changed since `seen`.
    void waitForChange(std::uint64_t& seen, std::chrono::milliseconds limit);

    void changed();
    Rc startMonitor();
    Rc startThread(std::u16string_view name, auto routine);

    Run run_;
    std::optional<SessionOpenInfo> openInfo_;
    std::uint32_t maxSessions_ = 1;
    SharedByRun shared_;
    QzcStatusOutput* output_ = nullptr;
    QzcTaskStatus::Shows shows_;
    std::unique_ptr<QzcTaskStatus> status_;

    std::unique_ptr<FifoQueue<restQueueEntry>> conQueue_;
    std::unique_ptr<FifoQueue<restMonEntry>> monQueue_;
    std::atomic<std::uint32_t> openEntries_{0}, consumers_{0};
    std::atomic<bool> firstSessionTaken_{false};

    std::atomic<bool> shutdownMark_{false}, aborted_{false}, finished_{false};
    std::atomic<Rc> runRc_{Rc()};
    std::atomic<SysStateResult> sysStateResult_{SysStateResult::none};

    std::mutex mutex_;  // guards the rest
    std::condition_variable changedCond_;
    std::uint64_t changes_ = 0;
    std::list<ManagedThread> threads_;
};

}  // namespace zar
