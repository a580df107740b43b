// What a thread knows of itself and may do to itself: its id, whether it is
// asked to stop, sleeping, priorities. Threads are started in thread_manager.h.
//
// Nobody ends a thread from outside. A thread is asked to stop; it notices at
// its next wait, which then gives rc::abortedByUser, or by asking itself.
#pragma once

#include <chrono>
#include <cstdint>
#include <stop_token>

#include "base/codes.h"

namespace zar {

std::uint32_t psThreadSelf();
std::uint32_t psGetMainThreadId();
bool psIsMainThread();

// The calling thread's stop request. A thread that nobody manages has one that
// is never made.
const std::stop_token& threadStopToken();
bool threadStopRequested();

// Sleeps; ends early with rc::abortedByUser when the thread is asked to stop.
Rc psThreadDelay(std::chrono::milliseconds time);
inline Rc psSleepSeconds(std::uint32_t seconds) {
    return psThreadDelay(std::chrono::seconds(seconds));
}
void psThreadYield();

// The platform's priority numbers; false when the platform refuses.
bool psSetProcessPriority(std::uint32_t priorityClass);
bool psSetThreadPriority(std::int32_t priority);  // of the calling thread

// Set by the thread manager while a thread runs that can be asked to stop.
inline thread_local constinit const std::stop_token* managedStopToken = nullptr;

inline bool threadStopRequested() {
    return managedStopToken && managedStopToken->stop_requested();
}

}  // namespace zar
