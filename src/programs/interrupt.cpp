/*
 * Turns the first console event into a call of the function that the latest StopAtInterrupt has
 * set, and the next one into an exit with code 12. Nested objects must end in reverse order, since
 * each puts back what it found.
 */
#include "programs/interrupt.h"

#include <cstdlib>
#include <mutex>
#include <utility>

#include "platform/console.h"

namespace zar {
namespace {

std::mutex mutex;
std::function<void()> stopWork;  // empty once it was asked

BOOL onConsoleEvent(DWORD) {
    constexpr int interrupted = 12;
    const std::lock_guard lock(mutex);
    const std::function<void()> stop = std::exchange(stopWork, {});
    if (!stop) std::_Exit(interrupted);
    // The mutex is still held here, so stop must not create or destroy a StopAtInterrupt.
    stop();
    return true;
}

}  // namespace

StopAtInterrupt::StopAtInterrupt(std::function<void()> stop) {
    {
        const std::lock_guard lock(mutex);
        std::swap(stopWork, stop);
        before_ = std::move(stop);
    }
    SetConsoleCtrlHandler(onConsoleEvent, true);
}

StopAtInterrupt::~StopAtInterrupt() {
    SetConsoleCtrlHandler(onConsoleEvent, false);
    const std::lock_guard lock(mutex);
    stopWork = std::move(before_);
}

}  // namespace zar
