// A mutex that processes share by name. Threads of one process use pkMutex,
// which costs far less.
#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "base/codes.h"
#include "platform/types.h"

namespace zar {

// Its holder may take it again and has to release it as often.
class psMutex : NoCopy {
public:
    ~psMutex();

    // -1 when the platform refuses it.
    Rc init(const std::u16string& name);

    // rc::timedOut after the limit, if there is one; rc::abortedByUser when the
    // thread is asked to stop. What a holder left behind that ended without a
    // release goes to the next one who waits.
    Rc lock(std::optional<std::chrono::milliseconds> limit = std::nullopt);
    Rc tryLock();  // rc::busy when another thread holds it
    Rc unlock();   // -1 when the caller does not hold it

private:
    HANDLE mutex_ = nullptr;
};

}  // namespace zar
