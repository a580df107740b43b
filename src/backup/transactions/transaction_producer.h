// A producer thread: it takes units of work from the controller, walks them and fills its
// transaction queue.
#pragma once

#include <memory>

#include "backup/backup_controller.h"

namespace zar {

struct baProducerCtx;

class QzcTxnProducer {
public:
    explicit QzcTxnProducer(QzcBackupController& controller) : controller_(controller) {}

    // Until there are no more requests. What it works over is the run's session or its own.
    void Run();

private:
    Rc begin(TxnSlotPtr& slot);
    void work(const TxnSlotPtr& slot);
    Rc openSession();
    void HandleQueue(baProducerCtx& ctx);
    void handle(baProducerCtx& ctx, std::shared_ptr<baSpec> spec);

    QzcBackupController& controller_;
    std::shared_ptr<SessionObject> session_;
};

}  // namespace zar
