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

    // What a queue showed last time.
    struct Seen {
        std::uint64_t head = 0;  // 0: no transaction
    };

    bool isOver();
    void keepGoing();
    void evaluate();
    void evaluate(const TxnSlotPtr& slot);
    void evaluateRequests();

    QzcBackupController& controller_;
    const std::int32_t consumerThreshold_;  // milliseconds that consumers may wait
    std::int32_t producerThreshold_;        // below 0: that producers may; each retired consumer lowers it
    const std::chrono::milliseconds interval_;
    std::map<const txnQueueSlot*, Seen> seen_;
    Seen seenRequest_;
};

}  // namespace zar
