#include "storage/processor_share.h"

#include <algorithm>
#include <cmath>
#include <system_error>
#include <thread>

#include "platform/processes/threads.h"

namespace zar {
namespace {

constexpr int mostSteps = 19;

thread_local int stepsBack = 0;

// What the process has been started with.
int usual() {
    static const int priority = GetThreadPriority(GetCurrentThread());
    return priority;
}

// Not every user may take the way back. Where no thread can be tried, none goes there for now.
bool mayComeBack() try {
    static const bool may = [] {
        bool back = false;
        std::thread([&back, priority = usual()] {
            back = SetThreadPriority(GetCurrentThread(), priority - 1) &&
                   SetThreadPriority(GetCurrentThread(), priority);
        }).join();
        return back;
    }();
    return may;
} catch (const std::system_error&) {
    return false;
}

}  // namespace

void shareProcessorWith(std::size_t threads) {
    constexpr double step = 1.25;  // each takes a fifth of what is left
    const double steps = std::log(static_cast<double>(std::max<std::size_t>(threads, 1))) / std::log(step);
    const int wanted = std::min(mostSteps, static_cast<int>(steps));
    if (wanted == stepsBack || !mayComeBack()) return;
    stepsBack = wanted;
    (void)SetThreadPriority(GetCurrentThread(), usual() - wanted);
}

void hurry(bool on) {
    if (stepsBack != 0) (void)SetThreadPriority(GetCurrentThread(), usual() - (on ? 0 : stepsBack));
}

}  // namespace zar
