// Who changes the catalogue next: one at a time, administrators before all others, and then the node that
// has taken least time. So one that stores without end makes others wait for a change of its, not for all.
//
// Other processes come between two turns here: an administrator's program need not hit upon a moment in which
// nobody writes.
//
// A thread works for one node, and says for which once it knows. All new nodes (new_nodes.h) are one here.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <map>
#include <mutex>

#include "platform/types.h"

namespace zar {

class WriteTurns {
public:
    static constexpr std::int64_t administrator = -1, newNodes = 0;
    static void workFor(std::int64_t node);

    // A file that all of them have open to write, for its locks.
    void shareBy(HANDLE file) { file_ = file; }

    // As a mutex.
    void lock();
    void unlock();

private:
    using Clock = std::chrono::steady_clock;
    struct Waiting {
        std::int64_t node;
        bool hasTurn = false;
        std::condition_variable woken{};
    };

    void waitForProcesses();
    void letProcessesIn();

    HANDLE file_ = nullptr;
    bool isLocked_ = false;  // by who has the turn

    std::mutex mutex_;
    std::list<Waiting*> waiting_;                   // as they came
    std::map<std::int64_t, Clock::duration> used_;  // by those who have not been idle
    Clock::duration reached_{};                     // what the last one had used when its turn came
    Clock::time_point since_;
    std::int64_t node_ = 0;
    bool taken_ = false;
};

}  // namespace zar
