// One request through a whole run, over the session at hand. Both answer the run's result.
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "backup/backup_controller.h"
#include "restore/restore_controller.h"

namespace zar {

inline Rc runBackup(const std::shared_ptr<SessionObject>& session, baSpec& request, QzcStatusOutput& people) {
    QzcBackupController controller;
    controller.bacSetStatusOutput(&people, {false, false});
    EXPECT_EQ(controller.bacInit({.session = session, .sharedSess = session, .consumersOwnSession = true}),
              Rc());
    EXPECT_EQ(controller.bacRequestHandler(request), Rc());
    controller.bacSetAllRequestsIn();
    return controller.bacWaitTillComplete(false);
}

inline Rc runRestore(const std::shared_ptr<SessionObject>& session, std::shared_ptr<restoreSpec> request,
                     QzcStatusOutput& people) {
    QzcRestoreController controller;
    controller.setStatusOutput(&people, {false, false});
    EXPECT_EQ(controller.init({.session = session}), Rc());
    EXPECT_EQ(controller.addRequest(std::move(request), LastOfUnit::yes), Rc());
    controller.setShutdownMark();
    return controller.waitTillComplete(false);
}

}  // namespace zar
