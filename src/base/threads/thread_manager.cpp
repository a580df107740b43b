/*
 * Starts threads, keeps a table of the live ones and brings them to an end by asking. A start
 * reserves a place in the table before the system thread exists; the new thread takes over its
 * record, runs the routine, lets its values go and then signs off. Signing off frees the place,
 * wakes whoever waits for the end and puts the record on a chain. Unless the owner joined them
 * first, the system threads on that chain are joined by a later start, by terminateAll or by the
 * destructor. The family's mutex guards table and chain; joining happens without it.
 */
#include "base/threads/thread_manager.h"

#include <algorithm>
#include <new>
#include <optional>
#include <span>
#include <system_error>

#include "base/threads/refused_threads.h"
#include "base/threads/thread_record.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace_diagnostics.h"
#include "platform/processes/threads.h"
#include "platform/security/accounts.h"

namespace zar {

using Moment = std::chrono::steady_clock::time_point;

namespace {

// Gives a record the first free index. The caller holds the family's mutex.
void enterTable(ThreadFamily& family, const std::shared_ptr<thrdRecord>& record) {
    // With main at 0, a free place at 1 and a worker at 2, the next thread gets index 1. The table
    // grows only when no place is free, and it does not shrink.
    auto free = std::find(family.table.begin(), family.table.end(), nullptr);
    if (free == family.table.end()) free = family.table.insert(free, nullptr);
    *free = record;
    record->place.index = static_cast<std::int32_t>(free - family.table.begin());
}

// Waits for the system threads behind records that are done; each of them is at
// its very end.
void joinFinished(ThreadFamily& family) {
    std::shared_ptr<thrdRecord> record;
    {
        const std::lock_guard lock(family.mutex);
        // Takes the whole chain at once, so that no two calls walk the same records and the joins
        // below hold up nobody who needs the mutex.
        record.swap(family.finished);
    }
    while (record) {
        {
            const std::lock_guard lock(record->joining);
            if (record->thread.joinable()) record->thread.join();
        }
        record = std::exchange(record->finishedBefore, nullptr);
    }
}

void leave(thrdRecord& self) {
    ThreadFamily& family = *self.place.family;
    std::shared_ptr<thrdRecord> parent;
    {
        const std::lock_guard lock(family.mutex);
        // Children pass to this thread's own creator: if main started A and A started B, B's
        // parent becomes main when A leaves. Lookups keep a whole chain, and no ended record is
        // kept alive by it.
        for (const auto& other : family.table)
            if (other && other->parent.get() == &self) other->parent = self.parent;
        parent.swap(self.parent);
        if (self.counts) --family.counted;
        self.finishedBefore = std::move(family.finished);
        // Moving the pointer empties the place for the next thread. If A and then B end, finished
        // is B and its finishedBefore is A.
        family.finished = std::move(family.table[static_cast<std::size_t>(self.place.index)]);
        self.ended = true;
    }
    family.ended.notify_all();
}

// Whatever becomes of a thread, others learn that it has ended.
struct SignOff {
    thrdRecord& self;
    ~SignOff() { leave(self); }
};

// What the system has refused ends this thread alone.
Rc resultOf(const std::function<Rc()>& entry) try { return entry(); } catch (const std::bad_alloc&) {
    return rc::noMemory;
} catch (const std::system_error&) {
    return rc::systemError;
}

void run(const std::shared_ptr<thrdRecord>& record, std::function<Rc()> entry) {
    // Declared first, so it signs off last, when the values are gone and the result stands.
    const SignOff signOff{*record};
    enterThread(record);
    nameCurrentThread(record->place.name);
    if (instrObj* const instrumentation = instrObj::started ? current<instrObj>() : nullptr)
        instrumentation->instrThreadBegin();
    RevertToSelf();  // whoever its creator acted as
    ZAR_TRACE(TR_THREAD, "Starting thread %s", record->place.name);
    record->result = resultOf(entry);
    // Frees what the routine holds before the thread counts as ended, because an owner may then
    // destroy the things it refers to.
    entry = nullptr;
    if (instrObj* const instrumentation = instrObj::started ? current<instrObj>() : nullptr)
        instrumentation->instrThreadEnd();
    ZAR_TRACE(TR_GENERAL, "Thread %s exiting, result =%d", record->place.name, record->result);
    pkTSD_callCleanUps();
}

std::vector<std::shared_ptr<thrdRecord>> others(ThreadFamily& family) {
    const thrdRecord* self = &thisThread();
    std::vector<std::shared_ptr<thrdRecord>> found;
    const std::lock_guard lock(family.mutex);
    // The main thread has index 0 and is left out even when a worker asks.
    for (const auto& record : family.table)
        if (record && record.get() != self && record->place.index != 0) found.push_back(record);
    return found;
}

// Waits until all of these have ended, or the time is over; without a time
// limit for as long as it takes.
bool waitForEnd(ThreadFamily& family, std::span<const std::shared_ptr<thrdRecord>> records,
                std::optional<Moment> until) {
    const auto allEnded = [&] {
        return std::all_of(records.begin(), records.end(), [](const auto& record) { return record->ended; });
    };
    std::unique_lock lock(family.mutex);
    if (until) return family.ended.wait_until(lock, *until, allEnded);
    family.ended.wait(lock, allEnded);
    return true;
}

void stopWhere(ThreadFamily& family, auto&& matches) {
    for (const auto& record : others(family))
        if (matches(record->place.name)) record->stop.request_stop();
}

}  // namespace

// --- ManagedThread ---

ManagedThread& ManagedThread::operator=(ManagedThread&& other) noexcept {
    ManagedThread before;
    // The new record is in place before the old thread, now held by the local owner, is asked to
    // stop and waited for at the return.
    before.record_ = std::exchange(record_, std::move(other.record_));
    return *this;
}

ManagedThread::~ManagedThread() {
    requestStop();
    join();
}

bool ManagedThread::running() const {
    if (!record_) return false;
    const std::lock_guard lock(record_->place.family->mutex);
    return !record_->ended;
}

void ManagedThread::requestStop() {
    if (record_) record_->stop.request_stop();
}

bool ManagedThread::join(std::chrono::milliseconds limit) {
    // Waits for the sign-off first, as a std::thread cannot be joined with a limit; the join below
    // then has only the thread's last steps to wait for.
    if (record_ &&
        !waitForEnd(*record_->place.family, {&record_, 1}, std::chrono::steady_clock::now() + limit))
        return false;
    join();
    return true;
}

void ManagedThread::join() {
    // A thread that holds its own owner object cannot wait for itself.
    if (!record_ || record_.get() == &thisThread()) return;
    const std::lock_guard lock(record_->joining);
    if (record_->thread.joinable()) record_->thread.join();
}

Rc ManagedThread::result() const {
    if (!record_) return {};
    const std::lock_guard lock(record_->place.family->mutex);
    // The thread writes its result without the mutex, so it is read only after ended was set.
    return record_->ended ? record_->result : Rc();
}

std::u16string ManagedThread::name() const {
    return record_ ? record_->place.name : std::u16string();
}

// --- thrdMgr ---

thrdMgr::thrdMgr() : family_(std::make_shared<ThreadFamily>()) {
    const std::shared_ptr<thrdRecord> main = shareThisThread();
    // Kept for the destructor: the thread may have belonged to another manager before.
    before_ = std::make_shared<thrdRecord::Place>(std::move(main->place));
    main->place = {family_, -1, u"main"};
    main->counts = true;
    family_->counted = 1;
    enterTable(*family_, main);
}

thrdMgr::~thrdMgr() {
    std::vector<std::shared_ptr<thrdRecord>> left;
    // Looks again after each wait, since a thread that is ending may have started another. Threads
    // that terminateAll passes over are asked here too.
    while (!(left = others(*family_)).empty()) {
        for (const auto& record : left) record->stop.request_stop();
        waitForEnd(*family_, left, std::nullopt);
    }
    joinFinished(*family_);
    const std::shared_ptr<thrdRecord> main = std::move(family_->table.front());
    main->place = std::move(*std::static_pointer_cast<thrdRecord::Place>(before_));
    // The noted counts belong to this family; another family's count could be equal by chance and
    // make a stale value look current.
    for (auto& inherited : main->inherited) inherited = {};
}

Rc thrdMgr::start(std::shared_ptr<thrdRecord>& record, std::u16string_view name, std::function<Rc()> entry,
                  ThreadLimit limit) try {
    joinFinished(*family_);
    const std::shared_ptr<thrdRecord> creator = shareThisThread();
    auto started = std::make_shared<thrdRecord>();
    started->place.family = family_;
    started->place.name = name.substr(0, maxName);
    started->stop = std::stop_source();
    started->counts = limit != ThreadLimit::exempt;
    const std::uint32_t most = limit == ThreadLimit::helps ? maxWithHelpers : maxThreads;
    {
        const std::lock_guard lock(family_->mutex);
        // With main and 59 workers counted is 60 and a further one is refused; helpers are refused
        // from 40 on, exempt threads not at all.
        if (started->counts && family_->counted >= most) started = nullptr;
        if (started) {
            // Only within one family, whose mutex guards the whole chain of creators.
            if (creator->place.family == family_) started->parent = creator;
            enterTable(*family_, started);
            // Last, because enterTable may throw for want of memory and the count must then be
            // unchanged.
            if (started->counts) ++family_->counted;
        }
    }
    if (!started) {
        if (limit != ThreadLimit::helps) traceErrorMsg(TR_THREAD, "Maximum number of threads exceeded.");
        return rc::refused;
    }
    const std::int32_t index = started->place.index;
    Rc rc;
    try {
        // Held until the handle is stored: the new thread may end at once, and whoever joins it
        // would otherwise find nothing to join.
        const std::lock_guard lock(started->joining);
        started->thread =
            std::thread([started, entry = std::move(entry)]() mutable { run(started, std::move(entry)); });
    } catch (const std::system_error&) {
        rc = rc::limitReached;
        if (limit != ThreadLimit::helps) threadsWereRefused = true;
    } catch (const std::bad_alloc&) {
        rc = rc::noMemory;
    }
    if (rc.failed()) {  // nobody waits for it
        {
            const std::lock_guard lock(family_->mutex);
            if (started->counts) --family_->counted;
            family_->table[static_cast<std::size_t>(index)].reset();
        }
        traceErrorMsg(TR_THREAD, "Thread creation failed; rc=%d.", rc);
        return rc;
    }
    ZAR_TRACE(TR_THREAD, "Thread %u (%s) has created new thread %u (%s)", creator->place.index,
              creator->place.name, index, name.substr(0, maxName));
    // Without an owner the caller drops this hold at once; the thread keeps the record for as long
    // as it runs.
    record = std::move(started);
    return {};
} catch (const std::bad_alloc&) {
    return rc::noMemory;
}

std::vector<std::u16string> thrdMgr::terminateAll(std::chrono::milliseconds limit) {
    const Moment until = std::chrono::steady_clock::now() + limit;
    std::vector<std::shared_ptr<thrdRecord>> left;
    // Threads that are ending may still start others.
    do {
        left = others(*family_);
        std::erase_if(left, [](const auto& record) { return record->donotSignal.load(); });
        for (const auto& record : left) {
            ZAR_TRACE(TR_THREAD, "Terminating thread (%s).", record->place.name);
            record->stop.request_stop();
        }
    } while (!left.empty() && waitForEnd(*family_, left, until));
    // Joins only threads that have signed off, so survivors cannot hold it up.
    joinFinished(*family_);

    std::vector<std::u16string> survivors;
    const std::lock_guard lock(family_->mutex);
    for (const auto& record : left)
        if (!record->ended) survivors.push_back(record->place.name);
    return survivors;
}

void thrdMgr::stopThreadsNamed(std::u16string_view name) {
    stopWhere(*family_, [&](std::u16string_view each) { return each == name; });
}

void thrdMgr::stopThreadsWithPrefix(std::u16string_view prefix) {
    stopWhere(*family_, [&](std::u16string_view each) { return each.starts_with(prefix); });
}

std::uint32_t thrdMgr::liveThreads() const {
    const std::lock_guard lock(family_->mutex);
    return static_cast<std::uint32_t>(std::count_if(family_->table.begin(), family_->table.end(),
                                                    [](const auto& record) { return record != nullptr; }));
}

// --- The calling thread ---

std::u16string thrdmgrGetThreadName() {
    return thisThread().place.name;
}

std::int32_t thrdmgrGetThreadIndex() {
    return thisThread().place.index;
}

bool thrdmgrHasChildren() {
    const thrdRecord& self = thisThread();
    if (!self.place.family) return false;
    const std::lock_guard lock(self.place.family->mutex);
    // Includes threads taken over from a child that has ended.
    return std::any_of(self.place.family->table.begin(), self.place.family->table.end(),
                       [&](const auto& record) { return record && record->parent.get() == &self; });
}

void thrdmgrSetCleanup(std::function<void()> cleanUp) {
    thisThread().cleanUp = std::move(cleanUp);
}

void pkTSD_setDonotSignalSelf() {
    thisThread().donotSignal = true;
}

}  // namespace zar
