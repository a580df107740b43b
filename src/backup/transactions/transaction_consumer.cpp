// A consumer thread: it takes transactions from one queue and has them sent and committed
// over a session, its own or one that it shares with the queue's producer.
#include <memory>
#include <new>
#include <optional>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "backup/object_news.h"
#include "backup/request_completion.h"
#include "backup/transactions/abort_handling.h"
#include "backup/transactions/commit_loop.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/moved_files.h"
#include "backup/transactions/transaction_queues.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "filespace/codes.h"
#include "object/file_names.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/session_lock.h"
#include "settings/client_options.h"

namespace zar {

class QzcTxnConsumer {
public:
    // `beside` is the session of the queue's producer, to be shared or for want of another.
    QzcTxnConsumer(QzcBackupController& controller, TxnSlotPtr slot, std::shared_ptr<SessionObject> beside,
                   bool share);
    ~QzcTxnConsumer();
    QzcTxnConsumer(const QzcTxnConsumer&) = delete;
    QzcTxnConsumer& operator=(const QzcTxnConsumer&) = delete;

    // Until its queue has ended, and those that it took over. The last one of the run then tells the server
    // what is gone.
    void Run();

private:
    using Entry = QueueEntry<txnSpecPtr>;
    enum class Next {
        goOn,
        queueEnded,
        others,  // others take over
        stop,    // the thread is asked to
    };

    Next HandleQueue();
    Next handleNext();
    Rc nextEntry(Entry& entry, std::optional<SessionLock>& lock);
    Next handle(txnSpecPtr spec, std::optional<SessionLock>& lock);
    void send(txnSpec& spec);
    Next HandleRcPrivFlush(txnSpecPtr spec, std::optional<SessionLock>& lock);
    std::optional<Next> leaveToOthers(txnSpecPtr& spec, std::optional<SessionLock>& lock);
    Next passOn(txnSpecPtr spec);
    void fail(txnSpecPtr spec);
    void finishUnsent(txnSpecPtr spec);
    void tellEnded();

    void giveUp(const funcSpecPtr& request);
    txnSpecPtr nextGone(const funcSpecPtr& request) noexcept;

    Rc openSession();
    bool renewSession(std::optional<SessionLock>& lock);

    QzcBackupController& controller_;
    TransactionQueues& queues_;
    TxnSlotPtr slot_;
    TxnSlotPtr passesTo_;  // takes everything that comes out of slot_
    const std::shared_ptr<SessionObject> beside_;
    const bool share_;
    txnConCtx ctx_;
};

QzcTxnConsumer::QzcTxnConsumer(QzcBackupController& controller, TxnSlotPtr slot,
                               std::shared_ptr<SessionObject> beside, bool share)
    : controller_(controller),
      queues_(controller.txnQueues_),
      slot_(std::move(slot)),
      beside_(std::move(beside)),
      share_(share),
      ctx_(controller, controller.status_->ccAddTasklet(beside_)) {
    ctx_.gathersEnded = !controller.dispatcher_;  // whose next requests may wait for the end of others
    ZAR_TRACE(TR_THREAD, "====> Consumer Thread (%p) created", this);
}

QzcTxnConsumer::~QzcTxnConsumer() {
    controller_.status_->ccDeleteTasklet(ctx_.tasklet);
    ZAR_TRACE(TR_THREAD, "====> Consumer Thread (%p) destroyed", this);
}

void QzcTxnConsumer::Run() {
    queues_.consumerStarted(*slot_);
    for (TxnSlotPtr other = slot_; other;) {
        slot_ = std::move(other);
        const Next next = HandleQueue();
        if (next == Next::stop) queues_.consumerLeft(*slot_);
        const bool isFree = next == Next::queueEnded && !passesTo_;
        if (passesTo_) queues_.producerLeft(*std::exchange(passesTo_, nullptr));
        other = isFree ? queues_.takeParked() : nullptr;
    }
    try {
        for (const funcSpecPtr& request : controller_.takeStored()) giveUp(request);
        tellEnded();
    } catch (const std::bad_alloc&) {
        controller_.lacksMemory();
    }
    if (ctx_.noSpace.happened) controller_.bacSetRunRc(rc::noServerSpace, {});
}

QzcTxnConsumer::Next QzcTxnConsumer::HandleQueue() {
    while (true) {
        try {
            if (const Next next = handleNext(); next != Next::goOn) return next;
        } catch (const std::bad_alloc&) {  // producers still wait for their queue to get empty
            controller_.lacksMemory();
        }
    }
}

QzcTxnConsumer::Next QzcTxnConsumer::handleNext() {
    Entry entry;
    std::optional<SessionLock> lock;
    if (nextEntry(entry, lock).failed()) return Next::stop;
    if (entry.isNone()) return Next::goOn;
    if (!entry.isStop()) return handle(std::move(*entry), lock);
    lock.reset();
    return queues_.mayLeave(*slot_) ? Next::queueEnded : Next::goOn;
}

// Holds the session for the entry. While somebody else works with it, the entry is left to
// consumers that have one of their own.
Rc QzcTxnConsumer::nextEntry(Entry& entry, std::optional<SessionLock>& lock) {
    TxnQueue::Turn turn;
    {
        const InstrInterval timed(InstrCategory::threadWait);
        if (const Rc rc = slot_->queue.wait(turn); rc.failed()) return rc;
    }
    if (ctx_.session) {
        lock.emplace(*ctx_.session, std::try_to_lock);
        if (!lock->held()) {
            turn.release();
            lock.emplace(*ctx_.session);
            entry = slot_->queue.flushing();
            return {};
        }
    }
    entry = turn.take();
    return {};
}

QzcTxnConsumer::Next QzcTxnConsumer::handle(txnSpecPtr spec, std::optional<SessionLock>& lock) {
    if (passesTo_) return passOn(std::move(spec));
    if (!ctx_.session) {
        // The end of a request that sent nothing needs no session of its own.
        const bool empty = spec->items.empty() && spec->idList.empty() && beside_;
        const Rc rc = empty ? Rc() : openSession();
        if (rc.failed()) {
            if (queues_.giveBack(*slot_, spec)) return Next::others;
            spec->result = rc;
            fail(std::move(spec));
            return Next::goOn;
        }
        if (empty) {
            const SessionLock borrowed(*beside_);
            ctx_.session = beside_;
            tlPostProcessTxnSpec(ctx_, std::move(spec), {});
            ctx_.session = nullptr;
            return Next::goOn;
        }
        lock.emplace(*ctx_.session);
    }
    if (controller_.bacIsAborted()) {
        finishUnsent(std::move(spec));
        return Next::goOn;
    }
    if (!spec->items.empty() || !spec->idList.empty()) {
        if (const Rc rc = CheckSession2(*ctx_.session, reopenNews(ctx_.tasklet)); rc.failed()) {
            spec->result = rc;
            fail(std::move(spec));
            return Next::goOn;
        }
        noteEnded(ctx_);
    }
    send(*spec);
    return HandleRcPrivFlush(std::move(spec), lock);
}

// For the first time or again.
void QzcTxnConsumer::send(txnSpec& spec) {
    BackupKind* const kind = kindOf(spec.funcSpec->request.opType);
    if (!spec.items.empty()) spec.funcSpec->hasSent = true;
    spec.result = kind && !spec.items.empty() ? kind->send(ctx_, spec) : Rc();
    if (spec.result.ok() && !spec.idList.empty()) GroupAssign(ctx_, spec);
}

// What becomes of a transaction after it was sent, or was not.
QzcTxnConsumer::Next QzcTxnConsumer::HandleRcPrivFlush(txnSpecPtr spec, std::optional<SessionLock>& lock) {
    while (true) {
        const TxnVerdict verdict = judge(*spec);
        ZAR_TRACE(TR_TXN, "HandleRcPrivFlush(): rcPrivFlush %d", spec->result);
        if (verdict.fate == TxnVerdict::Fate::later || verdict.fate == TxnVerdict::Fate::otherConsumer) {
            const Rc before = spec->result;
            const bool waits = controller_.triesLater(*spec->funcSpec, spec->result);
            if (waits || verdict.fate == TxnVerdict::Fate::later || spec->result != before) {
                const Rc rc = waits ? Rc() : spec->result;
                if (rc.failed()) tlReportFailedObjects(ctx_, *spec, rc);
                tlPostProcessTxnSpec(ctx_, std::move(spec), rc);
                return Next::goOn;
            }
        }
        switch (verdict.fate) {
            case TxnVerdict::Fate::done:
                tlPostProcessTxnSpec(ctx_, std::move(spec), {});
                return Next::goOn;
            case TxnVerdict::Fate::later:  // dealt with
            case TxnVerdict::Fate::failed:
                fail(std::move(spec));
                return Next::goOn;
            case TxnVerdict::Fate::otherConsumer:
                if (const std::optional<Next> next = leaveToOthers(spec, lock)) return *next;
                break;  // who had the drive may have left it just now
            case TxnVerdict::Fate::otherSession:
                break;
        }
        const bool spent = verdict.tries != 0 && ++spec->retries > verdict.tries;
        if (spent || !renewSession(lock)) {
            const Rc why = spent ? verdict.whenSpent : spec->result;
            tlReportFailedObjects(ctx_, *spec, why);
            tlPostProcessTxnSpec(ctx_, std::move(spec), why);
            return Next::goOn;
        }
        send(*spec);
    }
}

// The server has no drive for one more session. Nothing when there is nobody else.
std::optional<QzcTxnConsumer::Next> QzcTxnConsumer::leaveToOthers(txnSpecPtr& spec,
                                                                  std::optional<SessionLock>& lock) {
    controller_.workerInError();  // no further workers are started
    if (queues_.giveBack(*slot_, spec)) return Next::others;
    if (controller_.run_.noMoreConsumers) {
        if (queues_.park(slot_, spec)) return Next::others;
    } else if (TxnSlotPtr other = queues_.passOn(*slot_)) {
        passesTo_ = std::move(other);
        lock.reset();
        ctx_.use(nullptr);
        return passOn(std::move(spec));
    }
    return std::nullopt;
}

QzcTxnConsumer::Next QzcTxnConsumer::passOn(txnSpecPtr spec) {
    if (passesTo_->queue.insert(std::move(spec)).failed()) finishUnsent(std::move(spec));
    return Next::goOn;
}

// A failure that concerns more than one object ends the run. The consumer stays until its
// queue has ended, so that no producer waits for it in vain.
void QzcTxnConsumer::fail(txnSpecPtr spec) {
    const Rc rc = spec->result;
    // Another one has ended the run: this transaction was stopped in the middle.
    if (rc == rc::abortedByUser && controller_.bacGetRunRc() == rc::noServerSpace)
        return finishUnsent(std::move(spec));
    reportBlamed(ctx_, *spec);
    controller_.workerInError();
    controller_.bacSetRunRc(rc, spec->funcSpec->request.fileSpec);
    controller_.bacAbortRun();
    tlPostProcessTxnSpec(ctx_, std::move(spec), rc);
}

// Objects for which no room was left are missing in the backup, whether they were tried or not.
void QzcTxnConsumer::finishUnsent(txnSpecPtr spec) {
    const bool lackedRoom = controller_.bacGetRunRc() == rc::noServerSpace;
    if (ctx_.options->enhancedAuditLogging && lackedRoom) {
        for (const TxnItem& item : spec->items) {
            const std::u16string text = nlMsgTextW(2105, fmGetRealFullName(item.fileSpec));
            (void)errorLogWrite(text);
            auditLogWrite(text);
        }
    }
    if (lackedRoom) tlReportFailedObjects(ctx_, *spec, rc::noServerSpace);
    tlPostProcessTxnSpec(ctx_, std::move(spec), rc::runEnded);
}

// With the session at hand, as the end of each.
void QzcTxnConsumer::tellEnded() {
    const std::shared_ptr<SessionObject> own = ctx_.session;
    if (!own) ctx_.session = beside_;
    if (ctx_.session && !ctx_.ended.empty()) {
        const SessionLock lock(*ctx_.session);
        noteEnded(ctx_);
    }
    ctx_.session = own;
}

// --- What is gone ---

void QzcTxnConsumer::giveUp(const funcSpecPtr& request) {
    txnSpecPtr last = transactionOf(request);  // the request ends with it
    const auto handleOne = [this](txnSpecPtr spec) {
        std::optional<SessionLock> lock;
        if (ctx_.session) lock.emplace(*ctx_.session);
        (void)handle(std::move(spec), lock);
    };
    txnSpecPtr next = nextGone(request);
    Crew looking(u"gone objects", 1);  // whether they are still gone, while others are on their way
    while (next) {
        txnSpecPtr now = std::move(next);
        if (!request->gone.empty()) looking.run([&]() noexcept { next = nextGone(request); });
        handleOne(std::move(now));
        looking.wait();
    }
    handleOne(std::move(last));
}

// Without room for all that is new nothing goes.
txnSpecPtr QzcTxnConsumer::nextGone(const funcSpecPtr& request) noexcept try {
    // Each has two verbs: why it goes, and that it does.
    constexpr std::uint32_t usual = 256, verbsForEach = 2;
    const std::uint32_t limit = controller_.run_.session->attr.txnGroupLimit;
    const std::uint32_t most = std::max(1U, (limit != 0 ? limit : usual) / verbsForEach);
    if (controller_.lacksRoom_) request->noteResult(rc::noServerSpace);
    std::vector<TxnItem> gone;
    std::vector<fileSpec_t> back;
    const auto* const moved = request->request.extras.find<MovedFiles>();
    std::optional<Present<const MovedFiles>> present;
    if (moved) present.emplace(*moved);
    while (gone.empty() && !request->gone.empty() && request->rc().ok() && !controller_.bacIsAborted()) {
        request->noteResult(request->gone.take(most, gone, back));
        std::erase_if(gone, [&](const TxnItem& item) {
            const bool stays = controller_.unread.keep(item.fileSpec, item.attrib);
            if (stays) back.push_back(item.fileSpec);
            return stays;
        });
    }
    for (const fileSpec_t& object : back) noteLeftOut(request.get(), object);
    if (gone.empty()) return nullptr;
    txnSpecPtr spec = transactionOf(request);
    spec->items = std::move(gone);
    return spec;
} catch (const std::bad_alloc&) {
    request->noteResult(rc::noMemory);
    return nullptr;
}

// --- Its session ---

Rc QzcTxnConsumer::openSession() try {
    const bool wantsOwn = !share_ || ctx_.options->deduplication;
    std::shared_ptr<SessionObject> session;
    Rc rc = wantsOwn ? controller_.openOwnSession(session) : Rc();
    if (!session) session = beside_;
    if (!session) return rc.failed() ? rc : rc::limitReached;
    ctx_.use(session);
    ctx_.dedup = controller_.dedupFor(*session);
    ctx_.deltas = controller_.subfile.deltas(*session);
    return {};
} catch (const std::bad_alloc&) {
    return rc::noMemory;
}

// What the server holds of the old session must not meet the transaction again.
bool QzcTxnConsumer::renewSession(std::optional<SessionLock>& lock) {
    lock.reset();
    ctx_.dedup.reset();
    ctx_.use(nullptr);
    if (openSession().failed()) return false;
    lock.emplace(*ctx_.session);
    return true;
}

bool QzcBackupController::startConsumer(const TxnSlotPtr& slot, std::shared_ptr<SessionObject> beside,
                                        bool share) {
    txnQueues_.consumerStarting(*slot);
    const Rc rc = startThread(u"B/A Txn Consumer", [this, slot, beside = std::move(beside), share] {
        std::optional<QzcTxnConsumer> consumer;
        try {
            consumer.emplace(*this, slot, beside, share);
        } catch (const std::bad_alloc&) {
            lacksMemory();
            return txnQueues_.consumerNotStarted(*slot);
        }
        consumer->Run();
    });
    if (rc.failed()) txnQueues_.consumerNotStarted(*slot);
    return rc.ok();
}

// --- What nobody sends any more ends, too ---

void QzcBackupController::finishLitter(txnQueueSlot& slot) {
    while (true) {
        QueueEntry<txnSpecPtr> entry = slot.queue.flushing();
        if (entry.isNone()) return;
        if (!entry.isStop()) finishUnsent(std::move(*entry));
    }
}

void QzcBackupController::dropStored() {
    std::vector<funcSpecPtr> stored;
    {
        const Lock lock(mutex_);
        stored.swap(stored_);
    }
    for (const funcSpecPtr& request : stored) finishUnsent(transactionOf(request));
}

void QzcBackupController::finishUnsent(txnSpecPtr spec) {
    txnConCtx ctx(*this, status_->ccAddTasklet(run_.session));
    tlPostProcessTxnSpec(ctx, std::move(spec), rc::runEnded);
    status_->ccDeleteTasklet(ctx.tasklet);
}

}  // namespace zar
