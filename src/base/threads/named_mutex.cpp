/*
 * Wraps a named mutex of the platform and turns the results of its calls into return codes. A
 * successful init has to come before lock and unlock, and the handle is closed with the object.
 * Waits also watch the thread's stop token.
 */
#include "base/threads/named_mutex.h"

#include "base/threads/threads.h"
#include "base/trace/trace_diagnostics.h"
#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/processes/sync.h"

namespace zar {

psMutex::~psMutex() {
    if (mutex_) CloseHandle(mutex_);
}

Rc psMutex::init(const std::u16string& name) {
    mutex_ = CreateMutexW(nullptr, FALSE, name.c_str());
    if (mutex_) return {};
    traceErrorMsg(TR_GENERAL, "Create mutex failed; reason %d.", GetLastError());
    return rc::refused;
}

Rc psMutex::lock(std::optional<std::chrono::milliseconds> limit) {
    switch (waitFor(mutex_, limit ? static_cast<DWORD>(limit->count()) : INFINITE, threadStopToken())) {
        // The former holder ended without a release, but the mutex now belongs to this caller, who
        // has to release it like after an ordinary lock.
        case WAIT_ABANDONED:
            traceErrorMsg(TR_GENERAL, "Mutex lock failed (abandoned): %d., attempting to reacquire mutex.",
                          WAIT_ABANDONED);
            return {};
        case WAIT_OBJECT_0:
            return {};
        case WAIT_TIMEOUT:
            return threadStopRequested() ? rc::abortedByUser : rc::timedOut;
        default:
            if (threadStopRequested()) return rc::abortedByUser;
            traceErrorMsg(TR_GENERAL, "Mutex lock failed: %d.", GetLastError());
            return rc::refused;
    }
}

Rc psMutex::tryLock() {
    // A limit of 0 makes one try without waiting. Only its timeout becomes busy; a stop request or
    // a refusal passes through unchanged.
    const Rc rc = lock(std::chrono::milliseconds(0));
    return rc == rc::timedOut ? rc::busy : rc;
}

Rc psMutex::unlock() {
    if (ReleaseMutex(mutex_)) return {};
    traceErrorMsg(TR_GENERAL, "Release mutex failed; reason %d.", GetLastError());
    return rc::refused;
}

}  // namespace zar
