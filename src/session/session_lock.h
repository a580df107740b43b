#pragma once

#include <mutex>

#include "base/threads/mutex.h"

#include "session/session_lock.h"

namespace zar {

class SessionObject;

// Holds a session for a conversation. Takes nest.
class SessionLock {
public:
    explicit SessionLock(const SessionObject& session);
    // Takes it only when it is free: a session that works is not disturbed.
    SessionLock(const SessionObject& session, std::try_to_lock_t);

    bool held() const { return lock_.owns_lock(); }

private:
    std::unique_lock<pkMutex> lock_;
};

}  // namespace zar
