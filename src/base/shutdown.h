// The end of the process that is wished for from outside: an interrupt at the
// terminal ends it at once with code 12; any other console event lets the
// thread go on that waits for the shutdown, and that one ends the engine.
#pragma once

#include <cstdint>

#include "base/mutex.h"
#include "base/rc.h"

namespace zar {

// Listens while it exists; the engine holds one (Present<Shutdown>) from before
// it starts threads to after the last one ended.
class Shutdown {
public:
    Shutdown();
    ~Shutdown();
    Shutdown(const Shutdown&) = delete;
    Shutdown& operator=(const Shutdown&) = delete;

    void request() { requested_.post(); }
    // rc::abortedByUser when the waiting thread is asked to stop instead.
    Rc wait();

private:
    pkCondBlock requested_;
};

// Of the engine's Shutdown; -1 without one.
Rc psWaitForShutdown();

// What a console event does; the numbers are the platform's. Always true: the
// event is dealt with.
bool ConsoleEventHandler(std::uint32_t event);

}  // namespace zar
