#include "backup/backup_controller.h"

#include <ranges>

#include "backup/backup_kind.h"
#include "backup/codes.h"
#include "base/codes.h"
#include "base/trace/trace.h"
#include "object/file_names.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "session/session_check.h"
#include "settings/client_options.h"
#include "system/codes.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

std::size_t mostTransactionQueues() {
    const std::int32_t wanted = testFlag(TEST_NUMBERTXNQS) ? testFlagNumber(TEST_NUMBERTXNQS) : 0;
    return wanted > 0 ? std::min(static_cast<std::size_t>(wanted), TransactionQueues::mostQueues)
                      : TransactionQueues::mostQueues;
}

}  // namespace

QzcBackupController::QzcBackupController() : txnQueues_(mostTransactionQueues(), [this] { changed(); }) {}

QzcBackupController::~QzcBackupController() {
    if (!status_) return;
    if (!finished_) {
        bacAbortRun();
        const auto limit = std::chrono::steady_clock::now() + 2s;
        Lock lock(mutex_);
        changedCond_.wait_until(lock, limit, [this] { return finished_.load(); });
    }
    joinThreads();
    dropRequests();
    for (const TxnSlotPtr& slot : txnQueues_.slots()) finishLitter(*slot);
    dropStored();
}

// --- The embedding program ---

void QzcBackupController::bacSetStatusOutput(QzcStatusOutput* output, QzcTaskStatus::Shows shows) {
    output_ = output;
    shows_ = shows;
}

Rc QzcBackupController::bacInit(const Run& run) {
    if (!run.session || status_) return rc::invalidParameter;
    run_ = run;
    const SessionTable* sessions = current<SessionTable>();
    if (!sessions || sessions->threshold() >= 2) {
        limits_ = runLimitsOf(run.resourceUtil, sessTestFuncMap(*run.session, ServerFunction::version3_5));
        maxProducers_ = run.oneProducer ? 1 : limits_.producerSessions;
        if (testFlag(TEST_SESSTHRESHOLD))
            limits_.sessions = static_cast<std::uint32_t>(testFlagNumber(TEST_SESSTHRESHOLD));
        if (testFlag(TEST_TIMEOUT)) limits_.time = std::chrono::seconds(testFlagNumber(TEST_TIMEOUT));
        if (testFlag(TEST_MAXPRODUCERS))
            maxProducers_ = static_cast<std::uint32_t>(testFlagNumber(TEST_MAXPRODUCERS));
    } else {
        limits_ = {1, 1, 60s};
        run_.consumersOwnSession = false;
        if (!run_.sharedSess) run_.sharedSess = run.session;
    }
    ZAR_TRACE(TR_GENERAL, "ba controller using %d session threshold, %d time, %d producer sessions",
              limits_.sessions, limits_.time.count(), limits_.producerSessions);
    openInfo_ = sessGetOpenInfo(*run.session);
    status_ = std::make_unique<QzcTaskStatus>(run.session, run.kind, run.session->attr.label);
    if (output_) status_->ccSetStatusOutput(output_, shows_);
    if (run.dispatch) dispatcher_.emplace(*run.dispatch);

    if (const Rc rc = startMonitor(); rc.failed()) {
        finished_ = true;  // nobody will end the run
        return rc;
    }
    if (startProducer()) return {};
    bacAbortRun();
    return rc::limitReached;
}

Rc QzcBackupController::bacRequestHandler(baSpec& spec) {
    if (!status_ || aborted_ || finished_) return rc::abortedByUser;
    auto copy = std::make_shared<baSpec>(spec);
    copy->controller = this;
    copy->specId = ++specIdCounter_;
    open(copy);

    FirstFailure result;
    for (RequestStep* step : backupKinds().steps) result.note(step->queued(*copy, *run_.session));
    ++waitingRequests_;
    if (dispatcher_) {
        dispatcher_->add(std::move(copy));
        return result.result();
    }
    ZAR_TRACE(TR_GENERAL, "bacRequestHandler adding baSpecID: %d to the baSpecQueue for processing.",
              copy->specId);
    const Rc queued = baSpecQ_.insert(std::move(copy));
    if (queued.failed()) --waitingRequests_;
    return queued.failed() ? queued : result.result();
}

// The run goes on until nobody has the request any more.
void QzcBackupController::open(const std::shared_ptr<baSpec>& request) {
    ++openRequests_;
    request->openRequest = std::shared_ptr<const void>(this, [](QzcBackupController* controller) {
        if (--controller->openRequests_ == 0 || controller->dispatcher_) controller->changed();
    });
}

void QzcBackupController::bacSetAllRequestsIn() {
    allRequestsIn_ = true;
    changed();
}

Rc QzcBackupController::bacWaitTillComplete(bool printFinalStats) {
    if (!status_) return rc::notOpened;
    const Rc rc = status_->ccMsgLoop(finished_, allRequestsIn_);
    if (rc == rc::abortedByUser) {
        bacSetRunRc(rc, {});
        bacAbortRun();
    }
    if (!finished_ || !allRequestsIn_) return rc;

    joinThreads();
    for (RequestStep* step : std::views::reverse(backupKinds().steps)) bacSetRunRc(step->runEnds(), {});
    (void)status_->ccMsgLoop(finished_, false);
    if (printFinalStats) status_->ccFinalStats();
    return bacGetRunRc();
}

// --- Everybody ---

void QzcBackupController::bacAbortRun() {
    if (aborted_.exchange(true)) return;
    status_->ccSetAbortFlag(true);
    changed();
}

void QzcBackupController::bacSetRunRc(Rc rc, const fileSpec_t& fileSpec) {
    if (rc.ok()) return;
    const Lock lock(mutex_);
    if (runRc_.failed()) return;
    runRc_ = rc;
    runFileSpec_ = fileSpec;
}

Rc QzcBackupController::bacGetRunRc() const {
    const Lock lock(mutex_);
    return runRc_;
}

void QzcBackupController::lacksMemory() {
    bacSetRunRc(rc::noMemory, {});
    bacAbortRun();
}

fileSpec_t QzcBackupController::bacGetRunFileSpec() const {
    const Lock lock(mutex_);
    return runFileSpec_;
}

// --- Threads ---

// Those that don't end by themselves are asked to.
void QzcBackupController::joinThreads() {
    std::list<ManagedThread> threads;
    {
        const Lock lock(mutex_);
        threads.swap(threads_);
    }
    for (ManagedThread& thread : threads)
        if (finished_) (void)thread.join(2s);
    for (ManagedThread& thread : threads) thread.requestStop();
}

void QzcBackupController::changed() {
    {
        const Lock lock(mutex_);
        changed_ = true;
    }
    changedCond_.notify_all();
}

void QzcBackupController::waitForChange(std::chrono::steady_clock::time_point until) {
    Lock lock(mutex_);
    changedCond_.wait_until(lock, until, [this] { return changed_; });
    changed_ = false;
}

bool QzcBackupController::mayStartWorker() const {
    const SessionTable* sessions = current<SessionTable>();
    return !aborted_ && !workerInError_ && status_->ccNoReopenPending() &&
           (!sessions || sessions->serverSessions() < limits_.sessions);
}

// --- Producers ---

std::uint32_t QzcBackupController::producers() const {
    const Lock lock(mutex_);
    return producers_;
}

bool QzcBackupController::isOnlyProducer() const {
    return producers() == 1;
}

bool QzcBackupController::mayStartProducer() const {
    {
        const Lock lock(mutex_);
        if (producerStarting_ || producers_ >= maxProducers_) return false;
    }
    return mayStartWorker();
}

std::shared_ptr<SessionObject> QzcBackupController::sessionForProducer() {
    const Lock lock(mutex_);
    if (producersMade_++ == 0 || ownSessions_ >= limits_.producerSessions) return run_.sharedSess;
    return nullptr;
}

void QzcBackupController::producerStarted() {
    const Lock lock(mutex_);
    producerStarting_ = false;
}

bool QzcBackupController::producerMayLeave() {
    if (allRequestsTaken()) return true;
    const Lock lock(mutex_);
    if (retiringProducers_ == 0) return false;
    --retiringProducers_;
    return producers_ > 1;
}

bool QzcBackupController::retireProducer() {
    const Lock lock(mutex_);
    if (producers_ < retiringProducers_ + 2) return false;
    ++retiringProducers_;
    return baSpecQ_.insertStop().ok();
}

// One that failed to start matters only when nobody else could take what waits.
void QzcBackupController::producerLeft(Rc rc) {
    const bool wasLast = [&] {
        const Lock lock(mutex_);
        return --producers_ == 0;
    }();
    if (wasLast) status_->allIsPlanned();
    if (rc.failed() && wasLast && waitingRequests_ > 0) {
        bacSetRunRc(rc, {});
        bacAbortRun();
    }
    changed();
}

void QzcBackupController::waitForAllRequests() {
    Lock lock(mutex_);
    while (!allRequestsIn_ && !aborted_ && !threadStopRequested()) changedCond_.wait_for(lock, run_.tick);
}

void QzcBackupController::waitTillStored(const funcSpecInfo& request) {
    if (isOnlyProducer() && allRequestsTaken()) status_->allIsPlanned();
    Lock lock(mutex_);
    while (!request.isStored() && !aborted_ && !threadStopRequested()) changedCond_.wait_for(lock, run_.tick);
}

void QzcBackupController::storedSome(const funcSpecInfo& request) {
    if (!request.looksAgain || !request.isStored()) return;
    const Lock lock(mutex_);
    changedCond_.notify_all();
}

void QzcBackupController::dispatch() {
    if (!dispatcher_) return;
    if (aborted_) return dropRequests();
    if (!allRequestsIn_) return;
    for (std::shared_ptr<baSpec>& request : dispatcher_->next())
        if (baSpecQ_.insert(std::move(request)).failed()) --waitingRequests_;
}

bool QzcBackupController::triesLater(funcSpecInfo& funcSpec, Rc& why) {
    if (!dispatcher_ || aborted_) return false;
    std::shared_ptr<baSpec> again = dispatcher_->takeBack(funcSpec.request.specId, why);
    if (!again) return false;
    ZAR_TRACE(TR_GENERAL, "bacDispatcher() requeued baSpecID: %d to the baSpecList, rc = %d.", again->specId,
              why);
    funcSpec.triedLater = true;
    // A walk may work with the session: the server hears of it later.
    if (why == rc::noMountPoint)
        (void)cuLogEvent(eventTo::machineLog | eventTo::serverLater, run_.session.get(), 1004,
                         fmGetFullName(again->fileSpec));
    open(again);
    ++waitingRequests_;
    dispatcher_->add(std::move(again));
    return true;
}

void QzcBackupController::dropRequests() {
    if (dispatcher_) waitingRequests_ -= static_cast<std::uint32_t>(dispatcher_->drop().size());
    while (true) {
        const QueueEntry<std::shared_ptr<baSpec>> entry = baSpecQ_.flushing();
        if (entry.isNone()) return;
        if (entry.hasValue()) --waitingRequests_;
    }
}

// --- Requests that found something to be gone ---

bool QzcBackupController::waitsForOthers(const funcSpecPtr& request) {
    const Lock lock(mutex_);
    if (aborted_) return false;
    stored_.push_back(request);
    return true;
}

bool QzcBackupController::hasStored() const {
    const Lock lock(mutex_);
    return !stored_.empty() && openRequests_ == stored_.size();
}

std::vector<funcSpecPtr> QzcBackupController::takeStored() {
    if (!allRequestsTaken() || txnQueues_.allConsumers() > 0 || !hasStored()) return {};
    const Lock lock(mutex_);
    return std::exchange(stored_, {});
}

// --- Consumers ---

bool QzcBackupController::mayStartConsumer(const txnQueueSlot& slot) const {
    return !run_.noMoreConsumers && !txnQueues_.consumerIsStarting(slot) && mayStartWorker();
}

Rc QzcBackupController::openOwnSession(std::shared_ptr<SessionObject>& session) {
    std::shared_ptr<SessionObject> own;
    {
        const std::lock_guard lock(openingSession_);
        const SessionTable* sessions = current<SessionTable>();
        if (sessions && sessions->serverSessions() >= limits_.sessions) return {};
        own = new_SessionObject(run_.session->optionSet);
    }
    if (!own) return {};
    sessSetOpenInfo(*own, *openInfo_);
    own->policy = run_.session->policy;  // classes are known by the numbers of the run
    own->attr.child = true;
    own->attr.takeParentAffinity = own->options()->deduplication;
    const Rc rc = checkSession(*own);
    if (rc.failed()) return rc;
    session = std::move(own);
    const Lock lock(mutex_);
    ++ownSessions_;
    return {};
}

std::shared_ptr<SessionObject> QzcBackupController::openQuestionSession(const SessionObject* parent) {
    if (limits_.sessions < 2) return nullptr;
    std::shared_ptr<SessionObject> own = new_SessionObject(run_.session->optionSet, Counted::no);
    if (!own) return nullptr;
    sessSetOpenInfo(*own, *openInfo_);
    own->attr.child = true;
    own->attr.sendParentAffinity = own->attr.parentAffinityId != 0;  // whose questions these are
    own->attr.extraBuffers = 4;  // questions and answers are on their way at once
    if (parent) {
        own->attr.parentAffinityId = parent->attr.parentAffinityId;
        own->attr.sendParentAffinity = true;
    }
    return checkSession(*own).ok() ? own : nullptr;
}

std::unique_ptr<ConsumerDedup> QzcBackupController::dedupFor(SessionObject& session) {
    return ConsumerDedup::of(dedup_, session, [this, &session] { return openQuestionSession(&session); });
}

std::int32_t resourcesInForce() {
    return optGetCurrentOptions()->resourceUtilization;
}

}  // namespace zar
