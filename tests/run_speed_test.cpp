// How long a run takes when there is next to nothing to do, and when many threads share much.
#include <gtest/gtest.h>

#include <chrono>
#include <string>

#include "backup/backup_controller.h"
#include "engine/test_engine.h"
#include "platform/test_speed.h"
#include "session/session.h"
#include "session/session_check.h"
#include "storage/test_server.h"
#include "system/paths/operands.h"
#include "wire/filespace_verbs.h"
#include "wire/transaction_verbs.h"

namespace zar {
namespace {

class RunSpeed : public testing::Test {
protected:
    RunSpeed() : engine("COMMMETHOD TSMEM\nNODENAME TESTNODE\n") {
        session = new_SessionObject();
        session->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
    }

    TaskletCounters backUp(const std::vector<std::u16string>& operands, int resourceUtil) {
        QzcBackupController controller;
        QzcBackupController::Run run;
        run.session = session;
        run.resourceUtil = resourceUtil;
        run.consumersOwnSession = resourceUtil > 2;
        EXPECT_EQ(controller.bacInit(run), Rc());
        for (const std::u16string& operand : operands) {
            fileSpec_t fileSpec;
            EXPECT_EQ(parseBackOperand(operand, fileSpec), Rc());
            baSpec spec = baInitSpec(fileSpec, RequestType::incremental);
            spec.subPath = spec.allNames = spec.subdirs = true;
            EXPECT_EQ(controller.bacRequestHandler(spec), Rc());
        }
        controller.bacSetAllRequestsIn();
        EXPECT_EQ(controller.bacWaitTillComplete(false), Rc()) << engine.shown();
        return controller.bacGetTaskStatus().readStatistics(
            [](const QzcStatusBlock& block) { return block.total; });
    }

    TestEngine engine;
    TestStorageServer server;
    std::shared_ptr<SessionObject> session;
};

TEST_F(RunSpeed, anUnchangedFolderWaitsForNoTick) {
    for (int i = 0; i < 10; ++i) engine.machine().write("data/" + std::to_string(i), "content");
    EXPECT_EQ(backUp({u"C:\\data\\"}, 2).objectsSent, 11U);
    // Whoever sleeps until the next tick needs a second every time; a busy machine does not.
    EXPECT_TRUE(canTakeLessThan(std::chrono::milliseconds(700),
                                [&] { EXPECT_EQ(backUp({u"C:\\data\\"}, 2).objectsSent, 0U); }));
}

TEST_F(RunSpeed, foldersShareProducersAndSessions) {
    std::vector<std::u16string> operands;
    for (int folder = 0; folder < 20; ++folder) {
        const std::string name = "folder" + std::to_string(folder);
        for (int i = 0; i < 50; ++i) engine.machine().write(name + "/" + std::to_string(i), name);
        operands.push_back(toUtf16("C:\\" + name + "\\"));
    }
    EXPECT_EQ(backUp(operands, 10).objectsSent, 20U * 51U);
    EXPECT_EQ(backUp(operands, 10).objectsSent, 0U);

    // The server hears that each was looked through, and writes that down for all at once.
    const int notes = server.count<verb::FSUpdEnhanced>(), votes = server.count<verb::EndTxnEnhanced>();
    EXPECT_EQ(backUp(operands, 2).objectsSent, 0U);
    EXPECT_GE(server.count<verb::FSUpdEnhanced>() - notes, 20);  // and how full the disk is, if that changes
    EXPECT_LT(server.count<verb::EndTxnEnhanced>() - votes, 20);
}

}  // namespace
}  // namespace zar
