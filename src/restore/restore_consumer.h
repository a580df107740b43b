// A thread of a restore run: takes requests and works them through over one session.
#pragma once

#include <memory>
#include <vector>

#include "restore/request_steps.h"
#include "restore/restore_controller.h"

namespace zar {

class QzcRestoreConsumer {
public:
    explicit QzcRestoreConsumer(QzcRestoreController& controller) : controller_(controller) {}

    void Run();

private:
    Rc HandleQueue();
    Rc getReady();  // without a restore object afterwards: others have to do the work
    Rc handle(restQueueEntry& entry);
    Rc finishUnit();
    Rc SetupSession(std::shared_ptr<SessionObject>& session);

    QzcRestoreController& controller_;
    std::shared_ptr<QzcTaskletStatus> tasklet_;
    std::vector<std::shared_ptr<restoreSpec>> unit_;
    std::unique_ptr<restoreObj> restObj_;  // goes first: its list names the unit's requests
};

}  // namespace zar
