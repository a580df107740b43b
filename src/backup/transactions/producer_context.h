// What a producer thread works with, handed to every step of a request.
#pragma once

#include <memory>

#include "backup/transactions/transaction_list.h"
#include "status/tasklet_status.h"

namespace zar {

class SessionObject;

class QzcBackupController;

struct baProducerCtx {
    baProducerCtx(QzcBackupController& controller, std::shared_ptr<SessionObject> session,
                  std::shared_ptr<QzcTaskletStatus> tasklet)
        : controller(controller), session(session), tasklet(tasklet), list(session, tasklet) {}

    QzcBackupController& controller;
    const std::shared_ptr<SessionObject> session;
    const std::shared_ptr<QzcTaskletStatus> tasklet;
    txnList list;
    bool isEndTold = false;  // why the request ends, if it does so early

    // For a failure that ends the request, with what people answered to it.
    Rc endTold(Rc why, Rc answer) {
        isEndTold = answer.ok();
        return isEndTold ? why : answer;
    }
};

}  // namespace zar
