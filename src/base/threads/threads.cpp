/*
 * Keeps the calling thread's record and stop token in thread-local storage and wraps the
 * platform's calls for ids, sleeping and priorities. The thread manager hands a new thread its
 * record through enterThread before the routine runs; a thread that no manager started gets a
 * plain record on first use. managedStopToken points into this storage, so that asking for a stop
 * needs no record, and an empty token answers where it is null.
 */
#include "base/threads/threads.h"

#include <thread>

#include "base/threads/thread_record.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace_diagnostics.h"
#include "platform/errors.h"
#include "platform/processes/process.h"
#include "platform/processes/threads.h"
#include "platform/time.h"

namespace zar {

namespace {

// The library's code is loaded by the process's first thread.
const std::uint32_t mainThread = GetCurrentThreadId();

struct ThisThread {
    // Lets the values go when a thread ends that no manager does it for.
    ~ThisThread() {
        // A thread that a manager started has already done this at the end of run.
        if (record && !record->place.family) pkTSD_callCleanUps();
        // The token it points to is destroyed with this object.
        managedStopToken = nullptr;
    }
    std::shared_ptr<thrdRecord> record;
    std::stop_token stop;
};

ThisThread& here() {
    thread_local ThisThread thread;
    return thread;
}

}  // namespace

thrdRecord& thisThread() {
    return *shareThisThread();
}

const std::shared_ptr<thrdRecord>& shareThisThread() {
    ThisThread& thread = here();
    if (!thread.record) thread.record = std::make_shared<thrdRecord>();
    return thread.record;
}

void enterThread(std::shared_ptr<thrdRecord> record) {
    ThisThread& thread = here();
    // Taken before the record is moved from.
    thread.stop = record->stop.get_token();
    thread.record = std::move(record);
    managedStopToken = &thread.stop;
}

std::uint32_t psThreadSelf() {
    return GetCurrentThreadId();
}

std::uint32_t psGetMainThreadId() {
    return mainThread;
}

bool psIsMainThread() {
    return psThreadSelf() == mainThread;
}

const std::stop_token& threadStopToken() {
    // Has no stop source behind it, so stop_requested stays false.
    static const std::stop_token never;
    return managedStopToken ? *managedStopToken : never;
}

Rc psThreadDelay(std::chrono::milliseconds time) {
    const InstrInterval timed(InstrCategory::sleep);
    const bool told = time >= std::chrono::seconds(1);
    if (told)
        ZAR_TRACE(TR_THREAD_STATUS, "Thread %d delaying for %d milliseconds.", psThreadSelf(), time.count());
    // The end is fixed on the steady clock; false means that the stop request came first.
    const bool whole = theClock().sleepUntil(theClock().steady() + time, threadStopToken());
    if (told) ZAR_TRACE(TR_THREAD_STATUS, "Thread %d awakened.", psThreadSelf());
    return whole ? Rc() : rc::abortedByUser;
}

void psThreadYield() {
    ZAR_TRACE(TR_THREAD, "Thread %d is yielding.", psThreadSelf());
    std::this_thread::yield();
}

// Applies to the whole process, unlike psSetThreadPriority.
bool psSetProcessPriority(std::uint32_t priorityClass) {
    const TraceScope scope("psSetProcessPriority");
    if (!SetPriorityClass(GetCurrentProcess(), priorityClass)) {
        traceErrorMsg(TR_THREAD, "psSetProcessPriority(): SetPriorityClass: Win32 R=%d .", GetLastError());
        return false;
    }
    ZAR_TRACE(TR_THREAD, "psSetProcessPriority(): Set base process priority class to %d .", priorityClass);
    return true;
}

bool psSetThreadPriority(std::int32_t priority) {
    const TraceScope scope("psSetThreadPriority");
    if (!SetThreadPriority(GetCurrentThread(), priority)) {
        traceErrorMsg(TR_THREAD, "psSetThreadPriority(): SetThreadPriority: Win32 R=%d .", GetLastError());
        return false;
    }
    ZAR_TRACE(TR_THREAD, "psSetThreadPriority(): Set thread priority to %d .", priority);
    return true;
}

}  // namespace zar
