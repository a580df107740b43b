// Lets people outside switch the trace of a running engine on and off, and ask for its state. A thread
// waits for them on a named pipe; nothing in the engine ever waits for that thread's work.
#pragma once

#include "base/threads/thread_manager.h"
#include "engine/member.h"

namespace zar {

class TraceListener : public EngineMember {
public:
    // With the option ZARTRACELISTEN. The engine does without a listener that can't start.
    Rc start(StartUp& startUp) override;

private:
    ManagedThread thread_;
};

}  // namespace zar
