#include "programs/interrupt.h"

#include <mutex>
#include <utility>

#include "platform/console.h"

namespace zar {
namespace {

std::mutex mutex;
std::function<void()> stopWork;  // empty once it was asked

BOOL onConsoleEvent(DWORD) {
    const std::lock_guard lock(mutex);
    const std::function<void()> stop = std::exchange(stopWork, {});
    if (!stop) return false;  // the next handler ends the process
    stop();
    return true;
}

}  // namespace

StopAtInterrupt::StopAtInterrupt(std::function<void()> stop) {
    {
        const std::lock_guard lock(mutex);
        stopWork = std::move(stop);
    }
    SetConsoleCtrlHandler(onConsoleEvent, true);
}

StopAtInterrupt::~StopAtInterrupt() {
    SetConsoleCtrlHandler(onConsoleEvent, false);
    const std::lock_guard lock(mutex);
    stopWork = {};
}

}  // namespace zar
