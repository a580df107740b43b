// The end of the process that is wished for from outside: Ctrl-C, a terminate
// signal, a terminal that closes. The first such event asks all work that can end in
// order to do so. Where there is none, and at the second, the process ends at once
// with code 12. The error log and the trace name each event.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <list>
#include <mutex>

#include "platform/no_copy.h"

namespace zar {

// Listens while it exists; the engine holds one (Present<Shutdown>) from before
// it starts threads to after the last one ended.
class Shutdown : NoCopy {
public:
    Shutdown();
    ~Shutdown();

    // False when nothing is left to ask.
    bool askWork();
    // Work was asked to end: it waits for nobody who has nothing to say.
    bool isWished() const { return isWished_; }
    // Since then somebody was waited for in vain: nobody waits for him again.
    std::atomic<bool> waitedInVain{false};

private:
    friend class StopAtInterrupt;

    std::atomic<bool> isWished_{false};
    std::mutex mutex_;
    std::list<std::function<void()>> stopWork_;  // empty ones were asked already
};

bool shutdownIsWished();

// Work that ends in order, as long as the object lives.
class StopAtInterrupt : NoCopy {
public:
    explicit StopAtInterrupt(std::function<void()> stop);
    ~StopAtInterrupt();

private:
    std::list<std::function<void()>>::iterator place_;
};

// What a console event does; the numbers are the platform's. Always true: the
// event is dealt with.
bool ConsoleEventHandler(std::uint32_t event);

}  // namespace zar
