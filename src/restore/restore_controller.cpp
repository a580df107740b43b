#include "restore/restore_controller.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "filedata/restore_folders.h"
#include "restore/receiving/decryption_key.h"
#include "session/session.h"
#include "session/session_check.h"
#include "settings/client_options.h"
#include "system/codes.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t mostWaitingRequests = 50;

}  // namespace

QzcRestoreController::~QzcRestoreController() {
    releaseRun();
}

// Nothing that a thread uses goes before the thread has ended.
void QzcRestoreController::releaseRun() {
    if (!status_) return;
    if (!finished_) {
        setAbortFlag();
        status_->wakeUp();
        Lock lock(mutex_);
        changedCond_.wait_for(lock, 5s, [this] { return finished_.load(); });
    }
    std::list<ManagedThread> threads;
    {
        const Lock lock(mutex_);
        threads.swap(threads_);
    }
    for (ManagedThread& thread : threads) thread.requestStop();
    threads.clear();  // waits for them
    status_.reset();
}

// --- The embedding program ---

void QzcRestoreController::setStatusOutput(QzcStatusOutput* output, QzcTaskStatus::Shows shows) {
    output_ = output;
    shows_ = shows;
}

Rc QzcRestoreController::init(const Run& run) {
    releaseRun();
    if (!run.session) return rc::invalidParameter;
    run_ = run;
    openInfo_ = sessGetOpenInfo(*run.session);
    openEntries_ = consumers_ = 0;
    firstSessionTaken_ = shutdownMark_ = aborted_ = finished_ = false;
    runRc_.store(Rc());
    sysStateResult_ = SysStateResult::none;
    conQueue_ = std::make_unique<FifoQueue<restQueueEntry>>();
    monQueue_ = std::make_unique<FifoQueue<restMonEntry>>();

    const Options options = run.session->options();
    shared_ = {};
    shared_.globalData->replaceMode = options->replace;
    shared_.globalData->tapePrompt = options->tapePrompt;
    shared_.keyRing = newKeyRing(*run.session, options->runAsService ? MayPrompt::no : MayPrompt::yes);
    shared_.controller = this;
    forgetLastCleared();

    maxSessions_ = 1;
    if (sessTestFuncMap(*run.session, ServerFunction::version5_1))
        maxSessions_ = static_cast<std::uint32_t>(std::clamp<std::int32_t>(
            options->resourceUtilization, 1, std::max<std::int32_t>(run.session->attr.maxMountPoints, 1)));
    ZAR_TRACE(TR_RESTORE, "Max number of restore sessions set to: %d\n", maxSessions_);

    const RunKind byMode = run.mode == RestoreMode::retrieve ? RunKind::retrieve : RunKind::restore;
    status_ = std::make_unique<QzcTaskStatus>(run.noServer ? nullptr : run.session, run.kind.value_or(byMode),
                                              run.session->attr.label);
    if (output_) status_->ccSetStatusOutput(output_, shows_);

    Rc rc = startMonitor();
    if (rc.failed()) {
        finished_ = true;  // nobody will end the run
        return rc;
    }
    if (!startConsumer()) rc = rc::limitReached;
    setRunRc(rc);
    if (rc.failed()) setAbortFlag();
    return rc;
}

Rc QzcRestoreController::addRequest(std::shared_ptr<restoreSpec> spec, LastOfUnit done) {
    if (!spec && done == LastOfUnit::no) return rc::noMemory;
    if (!status_ || finished_) return rc::runEnded;
    for (std::uint64_t seen = 0; openEntries_ >= mostWaitingRequests && !finished_ && !aborted_;) {
        waitForChange(seen, run_.tick);
        (void)status_->HandleMessages();  // questions of the workers, too
    }
    if (spec)
        ZAR_TRACE(TR_RESTORE,
                  "addRequest(): Adding restoreSpecP %x, srcFileSpec = '%s%s%s', fsID = %d, bDone = %s\n",
                  spec.get(), spec->srcFileSpec.fs, spec->srcFileSpec.hl, spec->srcFileSpec.ll,
                  spec->srcFileSpec.fsID, done == LastOfUnit::yes ? "TRUE" : "FALSE");
    return queue({.spec = std::move(spec), .done = done, .finishRc = {}});
}

void QzcRestoreController::setShutdownMark() {
    shutdownMark_ = true;
    changed();
}

Rc QzcRestoreController::waitTillComplete(bool printFinalStats) {
    if (!status_) return rc::notOpened;
    const Rc rc = status_->ccMsgLoop(finished_, shutdownMark_);
    if (rc == rc::abortedByUser) {
        setRunRc(rc);
        setAbortFlag();
    }
    if (finished_ && shutdownMark_) shared_.globalData->readable.tell();
    if (finished_ && shutdownMark_ && printFinalStats) status_->ccFinalStats();
    const Rc result = getRunRc();
    return result.failed() ? result : rc;
}

std::unique_ptr<restoreObj> QzcRestoreController::newRestoreObj(
    std::shared_ptr<SessionObject> session, const std::shared_ptr<QzcTaskletStatus>& tasklet) {
    return std::make_unique<restoreObj>(std::move(session), run_.mode, tasklet->restoreCallback(), shared_);
}

// --- Everybody ---

void QzcRestoreController::setAbortFlag() {
    if (aborted_.exchange(true)) return;
    status_->ccSetAbortFlag(true);
    changed();
}

void QzcRestoreController::clearAbortFlag() {
    aborted_ = false;
    status_->ccSetAbortFlag(false);
}

void QzcRestoreController::setRunRc(Rc rc) {
    Rc none;
    if (rc.failed()) runRc_.compare_exchange_strong(none, rc);
}

Rc QzcRestoreController::signalMonitor(restMonEntry entry) {
    if (!monQueue_) return rc::noMemory;
    const Rc rc = monQueue_->insert(std::move(entry));
    changed();
    return rc;
}

// --- Workers ---

Rc QzcRestoreController::queue(restQueueEntry entry) {
    ++openEntries_;
    const Rc rc = conQueue_->insertB4DT(std::move(entry));
    if (rc.failed()) --openEntries_;
    changed();
    return rc;
}

void QzcRestoreController::entryDone() {
    --openEntries_;
    changed();
}

Rc QzcRestoreController::giveBack(restQueueEntry entry) {
    const Rc rc = conQueue_->push(std::move(entry));
    if (rc.failed()) entryDone();
    return rc;
}

void QzcRestoreController::consumerLeft() {
    --consumers_;
    changed();
}

Rc QzcRestoreController::openOwnSession(std::shared_ptr<SessionObject>& session) {
    session = new_SessionObject(run_.session->optionSet);
    if (!session) return rc::limitReached;
    sessSetOpenInfo(*session, *openInfo_);
    session->attr.child = true;
    return checkSession(*session);
}

// --- The monitor ---

void QzcRestoreController::stopConsumers() {
    while (conQueue_->count() < consumers_)
        if (conQueue_->insertStop().failed()) return;
}

void QzcRestoreController::dropRequests() {
    while (hasWork()) {
        const QueueEntry<restQueueEntry> entry = conQueue_->flushing();
        if (entry.isNone()) return;
        if (entry.hasValue()) --openEntries_;
    }
}

void QzcRestoreController::changed() {
    {
        const Lock lock(mutex_);
        ++changes_;
    }
    changedCond_.notify_all();
}

void QzcRestoreController::waitForChange(std::uint64_t& seen, std::chrono::milliseconds limit) {
    Lock lock(mutex_);
    changedCond_.wait_for(lock, limit, [&] { return changes_ != seen; });
    seen = changes_;
}

}  // namespace zar
