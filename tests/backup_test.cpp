// A folder is backed up to a storage server, changed, and backed up again.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>
#include <string>

#include "backup/backup_controller.h"
#include "engine/test_engine.h"
#include "session/session_check.h"
#include "session/sign_on.h"
#include "storage/test_client.h"
#include "storage/test_server.h"
#include "system/operands.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

constexpr const char* optionsFile =
    "COMMMETHOD TSMEM\n"
    "NODENAME TESTNODE\n"
    "COMMRESTARTDURATION 1\n";

class Backup : public testing::Test {
protected:
    // What a run has done, as its statistics say.
    struct Result {
        Rc rc;
        std::uint32_t inspected = 0, sent = 0, expired = 0, failed = 0, updated = 0;
    };

    explicit Backup(std::string_view moreOptions = {})
        : engine(std::string(optionsFile).append(moreOptions)) {
        session = new_SessionObject();
        session->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
    }

    Result backUp(std::u16string_view operand, RequestType type = RequestType::incremental,
                  const std::function<void(baSpec&)>& edit = {}) {
        Result result;
        fileSpec_t fileSpec;
        result.rc = parseBackOperand(operand, fileSpec);
        if (result.rc.failed()) return result;
        baSpec spec = baInitSpec(fileSpec, type);
        spec.subPath = !fileSpec.hl.empty();
        spec.allNames = fileSpec.ll == u"\\*";
        spec.subdirs = true;
        if (edit) edit(spec);

        QzcBackupController controller;
        QzcBackupController::Run run;
        run.session = session;
        if (result.rc = controller.bacInit(run); result.rc.failed()) return result;
        if (result.rc = controller.bacRequestHandler(spec); result.rc.failed()) return result;
        controller.bacSetAllRequestsIn();
        result.rc = controller.bacWaitTillComplete(false);
        controller.bacGetTaskStatus().readStatistics([&](const QzcStatusBlock& block) {
            const TaskletCounters& total = block.total;
            result.inspected = total.objectsInspected;
            result.sent = total.objectsSent;
            result.expired = total.objectsExpired;
            result.failed = total.objectsFailed;
            result.updated = total.objectsUpdated + total.objectsRebound;
        });
        return result;
    }

    // Full paths of what the server has.
    std::multiset<std::string> atServer() {
        StorageTestClient client;
        EXPECT_EQ(client.open(server.commInfo()), Rc());
        std::multiset<std::string> names;
        for (std::uint32_t fileSpace = 1; fileSpace < 4; ++fileSpace)
            for (const FoundObject& object : client.find(fileSpace, u"*", u"*")) {
                std::string name = toUtf8(object.hl + object.ll);
                std::ranges::replace(name, '\\', '/');
                if (object.type == ObjType::directory) name += '/';
                names.insert(name);
            }
        return names;
    }

    TestMachine& machine() { return engine.machine(); }

    TestEngine engine;
    TestStorageServer server;
    std::shared_ptr<SessionObject> session;
};

TEST_F(Backup, sendsWhatChanged) {
    for (const char* name : {"a", "b", "c", "d", "sub/e", "sub/f", "sub/deeper/g"})
        machine().write(std::string("data/") + name, std::string("content of ") + name);
    const Result first = backUp(u"C:\\data\\");
    EXPECT_EQ(first.rc, Rc()) << engine.shown();
    EXPECT_EQ(first.sent, 10U);
    EXPECT_EQ(first.failed, 0U);
    EXPECT_EQ(atServer(), (std::multiset<std::string>{"/data/", "/data/a", "/data/b", "/data/c", "/data/d",
                                                      "/data/sub/", "/data/sub/e", "/data/sub/f",
                                                      "/data/sub/deeper/", "/data/sub/deeper/g"}));

    const Result second = backUp(u"C:\\data\\");
    EXPECT_EQ(second.rc, Rc());
    EXPECT_EQ(second.inspected, first.inspected);
    EXPECT_EQ(second.sent + second.expired + second.updated + second.failed, 0U);

    machine().write("data/a", "another content");
    machine().write("data/sub/e", "more");
    fs::permissions(machine().linuxPath("data/b"), fs::perms::owner_read);
    fs::remove(machine().linuxPath("data/c"));
    machine().write("data/new", "");
    machine().write("data/sub/new", "x");
    const auto touched = fs::last_write_time(machine().linuxPath("data"));
    const Result third = backUp(u"C:\\data\\");
    EXPECT_EQ(third.rc, Rc());
    EXPECT_EQ(third.sent, 5U + 2U);  // two directories have other times
    EXPECT_EQ(third.expired, 1U);
    EXPECT_EQ(fs::last_write_time(machine().linuxPath("data")), touched);
    EXPECT_EQ(atServer().count("/data/c"), 0U);
}

}  // namespace
}  // namespace zar
