// Some libraries write to servers that may be gone, and know no other way to hear of it than a signal that
// ends the process. This thread does not get it meanwhile.
#pragma once

#include <pthread.h>
#include <signal.h>
#include <time.h>

#include "platform/no_copy.h"

namespace zar {

class NoPipeSignal : NoCopy {
public:
    NoPipeSignal() {
        sigemptyset(&signal_);
        sigaddset(&signal_, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &signal_, &before_);
    }
    ~NoPipeSignal() {
        constexpr timespec now{0, 0};
        if (sigismember(&before_, SIGPIPE)) return;
        while (sigtimedwait(&signal_, nullptr, &now) > 0) {
        }
        pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    }

private:
    sigset_t signal_, before_;
};

}  // namespace zar
