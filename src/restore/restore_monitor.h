// The thread that watches over a restore run: it ends the consumers when all requests are
// done, replaces the last one, and starts more when the server offers further sessions.
#pragma once

#include <chrono>
#include <cstdint>

#include "restore/restore_controller.h"

namespace zar {

class QzcRestoreMonitor {
public:
    explicit QzcRestoreMonitor(QzcRestoreController& controller)
        : controller_(controller), maxSessions_(static_cast<std::int32_t>(controller.maxSessions_)) {}

    void Monitor();

private:
    Rc HandleQueue();
    Rc endRequest(restMonEntry& entry);
    Rc offer(restMonEntry& entry);
    Rc addSession(const restMonEntry& entry);
    Rc QueueEntry(const restMonEntry& entry);

    QzcRestoreController& controller_;
    std::int32_t maxSessions_;
    std::int32_t numRequests_ = 1;
    std::uint32_t pendingSessionsA_ = 0, pendingSessionsB_ = 0;
    bool needRequest_ = false;
    bool firstEntry_ = true;
    Rc finishRc_;
    std::chrono::steady_clock::time_point lastQueued_ = std::chrono::steady_clock::now();
};

}  // namespace zar
