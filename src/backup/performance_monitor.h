// The monitor of a run: it brings in producers and consumers where work waits, sends them
// away where they wait for work, and ends the run when nothing is left. Nobody else does.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>

#include "backup/backup_controller.h"

namespace zar {

class QzcBaPerformanceMonitor {
public:
    explicit QzcBaPerformanceMonitor(QzcBackupController& controller);

    // Until the run is over.
    void Monitor();

private:
    using Clock = std::chrono::steady_clock;

    // The first entry of a queue, and since when it has been that.
    struct Head {
        std::uint64_t number = 0;  // 0: there is none
        Clock::time_point since;
    };

    bool isOver();
    void keepGoing();
    template <class Queue>
    bool isStuck(Queue& queue, Head& head) const;
    void bringIn();
    void startConsumer(const TxnSlotPtr& slot);
    void evaluate();
    void evaluate(const TxnSlotPtr& slot);
    void evaluateRequests();

    QzcBackupController& controller_;
    const std::int32_t consumerThreshold_;  // milliseconds that consumers may wait
    std::int32_t producerThreshold_;        // below 0: that producers may; each retired consumer lowers it
    const std::chrono::milliseconds interval_;
    const std::chrono::milliseconds patience_;  // with work that nobody takes
    std::map<const txnQueueSlot*, Head> heads_;
    Head request_;
};

}  // namespace zar
