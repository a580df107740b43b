/*
 * Runs commands from many threads one at a time on a single worker. Starts and ends are counted:
 * the first start creates the worker, and the last end lets it empty the queue and joins it.
 * Callers and worker share one condition variable, so each change wakes all of them and each looks
 * at its own condition.
 */
#include "vm/backup/utility_thread.h"

#include <chrono>
#include <string>
#include <utility>

#include "base/files/log_file.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace_flags.h"

namespace zar {

Rc DiskUtilityThread::vmStartUtilityThread() {
    const std::lock_guard starting(starting_);
    if (users_ == 0) {
        // Held until the flags are set, since the new thread begins by taking this mutex. After an
        // earlier round ends_ is still true, and a worker that saw it would leave at once. A
        // failed start leaves users_ at 0, so the next one tries again.
        const std::lock_guard lock(mutex_);
        const Rc rc = BeginNamedThread(thread_, u"HyperVUtility", [this] { work(); });
        if (rc.failed()) return rc;
        runs_ = true;
        ends_ = false;
    }
    ++users_;
    return rc::success;
}

void DiskUtilityThread::vmEndUtilityThread() {
    const std::lock_guard starting(starting_);
    if (users_ == 0 || --users_ > 0) return;
    {
        const std::lock_guard lock(mutex_);
        ends_ = true;
    }
    // The mutex is free again by now: the worker needs it to finish, and join would otherwise wait
    // forever.
    changed_.notify_all();
    thread_.join();
}

// A command must not call this itself: the only worker would wait for a request that it can't
// reach.
Rc DiskUtilityThread::HandleVddkUtilityCmd(std::function<Rc()> command) {
    const InstrInterval timed(InstrCategory::vmVcmLock);
    if (testFlag(TEST_VMBACKUP_NO_OPEN_CLOSE_THREAD)) return command();
    std::unique_lock lock(mutex_);
    if (!runs_ || ends_) return rc::systemError;
    const auto request = std::make_shared<Request>(Request{std::move(command)});
    requests_.push_back(request);
    changed_.notify_all();
    const std::int32_t wanted = testFlagNumber(TEST_VMBACKUP_OPEN_CLOSE_THREAD_WAIT_TIME);
    const std::chrono::minutes longest(wanted > 0 ? wanted : 60);
    // A timeout only writes to the log, and the wait goes on. The command may refer to the
    // caller's variables, so returning early would leave the worker with dead references.
    while (!changed_.wait_for(lock, longest, [&] { return request->done || !runs_; }))
        (void)errorLogWrite("The VDDK Utility Thread may be hung: a request has waited for " +
                            std::to_string(longest.count()) + " minutes.\n");
    return request->result;
}

void DiskUtilityThread::work() {
    std::unique_lock lock(mutex_);
    while (true) {
        changed_.wait(lock, [this] { return ends_ || !requests_.empty(); });
        // Reached with an empty queue only when ends_ is set, so what was queued before the end is
        // still done.
        if (requests_.empty()) break;
        const std::shared_ptr<Request> request = std::move(requests_.front());
        requests_.pop_front();
        // Others can queue requests while the command runs.
        lock.unlock();
        const Rc rc = request->command();
        lock.lock();
        request->result = rc;
        request->done = true;
        changed_.notify_all();
    }
    runs_ = false;
    changed_.notify_all();
}

}  // namespace zar
