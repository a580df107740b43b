// Databases that a groupware server's plug-in saves and brings back.
#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include "base/codes.h"
#include "engine/test_engine.h"
#include "folder_groupware.h"
#include "runs.h"
#include "session/session.h"
#include "session/session_check.h"
#include "storage/test_server.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

class Groupware : public testing::Test {
protected:
    struct People : QzcStatusOutput {
        Rc ccOutputMsg(const QzcStatusBlock& block, QzcTaskletMsg& message) override {
            (void)block;
            if (const auto* sent = dynamic_cast<const QzcTaskletMsgSent*>(&message))
                saved.push_back(sent->names.ll);
            if (const auto* restored = dynamic_cast<const QzcTaskletMsgRestored*>(&message))
                broughtBack.push_back(restored->names.ll);
            if (const auto* one = dynamic_cast<const QzcTaskletMsgFailed*>(&message))
                failed[one->names.ll] = one->failure;
            return rc::success;
        }
        std::vector<std::u16string> saved, broughtBack;
        std::map<std::u16string, Rc> failed;
    };

    Groupware() {
        for (const char* name : {"anna.nsf", "ben.nsf"})
            engine.machine().write("mail/live/" + std::string(name), name);
        session = new_SessionObject();
        session->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
        EXPECT_EQ(ParseTqkOperand(u"\\mail\\*", source), Rc());
    }

    Rc backUp(std::vector<std::u16string> databases) {
        people = {};
        baSpec request = baInitSpec(source, RequestType::groupware);
        request.extras.get<GroupwareRequest>() = {u"argument", 3, 5, std::move(databases)};
        return runBackup(session, request, people);
    }
    Rc restore(std::vector<TqkReceiving> databases) {
        people = {};
        auto spec = std::make_shared<restoreSpec>();
        spec->initSpec(*session, source, {}, RestoreFunc::groupware);
        spec->extras.get<GroupwareRestoreRequest>() = {u"", std::move(databases)};
        return runRestore(session, spec, people);
    }

    using Names = std::vector<std::u16string>;
    using Failures = std::map<std::u16string, Rc>;
    TestEngine engine{"COMMMETHOD TSMEM\nNODENAME TESTNODE\n"};
    TestStorageServer server;
    FolderGroupware groupware{engine.machine().linuxPath("mail")};
    const LibraryInPlace library{u"mail.dll", groupware.functions()};
    PluginTable table;
    const Present<PluginTable> present{table};
    std::shared_ptr<SessionObject> session;
    fileSpec_t source;
    People people;
};

TEST_F(Groupware, databasesAreSavedAndComeBack) {
    EXPECT_EQ(backUp({u"mail\\anna.nsf"}), Rc());
    EXPECT_EQ(people.failed.size(), 1u);  // there is no plug-in
    ASSERT_TRUE(table.add(u"mail.dll"));

    groupware.gone = "old.nsf";
    EXPECT_EQ(backUp({u"mail\\anna.nsf", u"mail\\none.nsf", u"mail\\old.nsf", u"mail\\ben.nsf"}), Rc())
        << engine.shown();
    EXPECT_EQ(people.saved, (Names{u"anna.nsf", u"ben.nsf"}));
    EXPECT_EQ(people.failed, (Failures{{u"none.nsf", rc::notFound}}));
    EXPECT_TRUE(engine.shows("The plug-in reported: no such database")) << engine.shown();
    EXPECT_EQ(std::string_view(groupware.init.argument), "argument");
    EXPECT_EQ(groupware.send.operation, 3u);
    EXPECT_EQ(groupware.send.value, 5u);
    EXPECT_EQ(groupware.send.isLast, 1u);

    engine.machine().write("mail/live/anna.nsf", "damaged");
    EXPECT_EQ(restore({{.database = u"mail\\anna.nsf", .names = {u"", u"", u"a name that is not short"}}}),
              Rc());
    EXPECT_EQ(engine.machine().read("mail/live/anna.nsf"), "anna.nsf");
    EXPECT_EQ(people.broughtBack, Names{u"mail\\anna.nsf"});
    EXPECT_EQ(groupware.thirdName, "a name that is not short");
    EXPECT_EQ(groupware.receive.names[0], nullptr);

    // Both ways of telling, and the run knows of a failure.
    EXPECT_EQ(restore({{.database = u"mail\\none.nsf"}}), rc::notFound);
    EXPECT_EQ(people.failed, (Failures{{u"mail\\none.nsf", rc::notFound}}));
    EXPECT_EQ(restore({{.operation = 2, .database = u"mail\\ben.nsf"}}), Rc());
    EXPECT_EQ(people.broughtBack, Names{u"mail\\ben.nsf"});
    EXPECT_EQ(groupware.opened, 0);
    EXPECT_EQ(groupware.begun, 0);
}

TEST_F(Groupware, aPluginThatCannotBeginTellsWhy) {
    ASSERT_TRUE(table.add(u"mail.dll"));
    engine.machine().write("mail/log", "the mail server sleeps");
    groupware.log = "C:\\mail\\log";
    groupware.refuses = 109;
    Rc rc;
    EXPECT_EQ(new_TqkObject(*session, u"", rc), nullptr);
    EXPECT_EQ(rc, rc::invalidParameter);
    EXPECT_TRUE(engine.shows("the mail server sleeps")) << engine.shown();
}

TEST_F(Groupware, itsDatabasesCanBeAskedAbout) {
    ASSERT_TRUE(table.add(u"mail.dll"));
    Rc rc;
    const auto object = new_TqkObject(*session, u"", rc);
    ASSERT_TRUE(object);
    std::u16string words;
    EXPECT_EQ(object->tqkBeginQuery({.numbers = {0, 0, 9}}, words), Rc(9));  // the plug-in's own result
    EXPECT_EQ(object->tqkBeginQuery({}, words), Rc());
    std::array<int, 6> results{};
    std::array<void*, 6> places{};
    for (std::size_t i = 0; i < results.size(); ++i) places[i] = &results[i];
    EXPECT_EQ(object->tqkGetNextQObj(0, places), Rc());
    EXPECT_EQ(results, (std::array<int, 6>{0, 1, 0, 0, 0, 6}));
    EXPECT_EQ(object->tqkEndQuery(0), Rc());

    EXPECT_EQ(tqkTraceClasses(u"session,service"), u"SERVICE");
    EXPECT_EQ(tqkTraceClasses(u"session"), u"");
}

}  // namespace
}  // namespace zar
