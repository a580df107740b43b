// What was backed up comes back: to its place or another one, as it was.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "backup/backup_controller.h"
#include "base/answer.h"
#include "base/codes.h"
#include "base/text/dates.h"
#include "base/trace/trace_flags.h"
#include "engine/test_engine.h"
#include "filespace/known_names.h"
#include "platform/test_speed.h"
#include "restore/choosing/operand_objects.h"
#include "restore/receiving/streamed_restore.h"
#include "restore/reconcile.h"
#include "restore/restore_controller.h"
#include "restore/restore_kind.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/transport/in_process.h"
#include "settings/client_options.h"
#include "storage/test_server.h"
#include "system/paths/operands.h"
#include "wire/restore_verbs.h"

namespace zar {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr const char* optionsFile =
    "COMMMETHOD TSMEM\n"
    "NODENAME TESTNODE\n"
    "COMMRESTARTDURATION 1\n";

// Short enough for the report of a failure.
std::string contentOf(const std::string& bytes) {
    return bytes.size() < 100 ? bytes : std::to_string(std::hash<std::string>()(bytes));
}

// Answers the questions of a run, and counts what it hears.
class Person final : public QzcStatusOutput {
public:
    Rc ccOutputMsg(const QzcStatusBlock&, QzcTaskletMsg& message) override {
        ++heard[message.msgID];
        if (message.wantsAnswer) message.answer = answer(message);
        return rc::success;
    }

    std::function<Rc(const QzcTaskletMsg&)> answer = [](const QzcTaskletMsg&) { return rc::success; };
    std::map<TaskletMsgId, int> heard;
};

// Root may write anywhere. While this lives the machine and the process are somebody else's.
class OrdinaryUser {
public:
    explicit OrdinaryUser(const std::string& folder) {
        if (geteuid() != 0) return;
        EXPECT_EQ(lchown(folder.c_str(), nobody, nobody), 0);
        for (const auto& entry : fs::recursive_directory_iterator(folder))
            EXPECT_EQ(lchown(entry.path().c_str(), nobody, nobody), 0);
        EXPECT_EQ(setresuid(nobody, nobody, 0), 0);
    }
    ~OrdinaryUser() {
        const uid_t back = getuid() == nobody ? 0 : getuid();
        EXPECT_EQ(setresuid(back, back, back), 0);
    }
    OrdinaryUser(const OrdinaryUser&) = delete;
    OrdinaryUser& operator=(const OrdinaryUser&) = delete;

private:
    static constexpr uid_t nobody = 65534;
};

class Restore : public testing::Test {
protected:
    struct Result {
        Rc rc;
        std::uint32_t inspected = 0, restored = 0, failed = 0;
    };

    Restore() { signOn(new_SessionObject()); }

    void signOn(std::shared_ptr<SessionObject> with) {
        session = std::move(with);
        session->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
    }

    Rc backUp(std::u16string_view operand, RequestType type = RequestType::incremental) {
        fileSpec_t fileSpec;
        if (const Rc rc = parseBackOperand(operand, fileSpec); rc.failed()) return rc;
        baSpec spec = baInitSpec(fileSpec, type);
        spec.subPath = !fileSpec.hl.empty();
        spec.allNames = fileSpec.ll == u"\\*";
        spec.subdirs = true;
        QzcBackupController controller;
        QzcBackupController::Run run;
        run.session = session;
        if (const Rc rc = controller.bacInit(run); rc.failed()) return rc;
        if (const Rc rc = controller.bacRequestHandler(spec); rc.failed()) return rc;
        controller.bacSetAllRequestsIn();
        return controller.bacWaitTillComplete(false);
    }

    using Edit = std::function<void(restoreSpec&)>;
    Result restore(std::u16string_view source, std::u16string_view destination = {}, const Edit& edit = {}) {
        Result result;
        // An earlier run may have gone to its end without this session.
        if (result.rc = checkSession(*session); result.rc.failed()) return result;
        auto table = std::make_shared<ServerCorrTable>();
        ServerFileSpaces fileSpaces(*table, *session);
        auto spec = std::make_shared<restoreSpec>();
        fileSpec_t from;
        std::optional<fileSpec_t> to;
        result.rc = parseRestOperand(source, fileSpaces, from);
        if (result.rc.ok() && !destination.empty())
            result.rc = parseDestOperand(destination, &from, to.emplace());
        if (result.rc.failed()) return result;
        spec->initSpec(*session, from, to, RestoreFunc::restore);
        spec->subdir = true;
        if (edit) edit(*spec);

        QzcRestoreController controller;
        controller.setStatusOutput(&person, {.console = false});
        QzcRestoreController::Run run;
        run.session = session;
        if (result.rc = controller.init(run); result.rc.failed()) return result;
        controller.getGlobalData().replaceMode = replaceMode;
        if (result.rc = controller.addRequest(spec, LastOfUnit::yes); result.rc.failed()) return result;
        wantAnotherSession = [&] {
            return controller.signalMonitor({.spec = spec, .retCode = {}, .additional = true});
        };
        controller.setShutdownMark();
        result.rc = controller.waitTillComplete(false);
        controller.getTaskStatus().readStatistics([&](const QzcStatusBlock& block) {
            result.inspected = block.total.objectsInspected;
            result.restored = block.total.objectsSent;
            result.failed = block.total.objectsFailed;
        });
        return result;
    }

    // Each object below a folder: its kind, permissions, time and content.
    std::map<std::string, std::string> tree(const std::string& folder) {
        std::map<std::string, std::string> objects;
        const std::string root = machine().linuxPath(folder);
        if (!fs::exists(root)) return objects;
        const auto note = [&](const fs::path& path) {
            struct stat facts {};
            EXPECT_EQ(lstat(path.c_str(), &facts), 0);
            std::string text = std::to_string(facts.st_mode) + ' ' + std::to_string(facts.st_mtim.tv_sec) +
                               '.' + std::to_string(facts.st_mtim.tv_nsec / 100) + ' ';
            if (!fs::is_directory(path)) text += std::to_string(facts.st_nlink) + ' ';
            if (fs::is_symlink(path))
                text += fs::read_symlink(path);
            else if (fs::is_regular_file(path))
                text += contentOf(machine().read(path.lexically_relative(machine().linuxPath("")).string()));
            objects[path.lexically_relative(root).string()] = text;
        };
        note(root);
        for (const auto& entry : fs::recursive_directory_iterator(root)) note(entry.path());
        return objects;
    }
    std::string names(const std::string& folder) {
        std::string names;
        for (const auto& [name, facts] : tree(folder))
            if (name != ".") names += name + ' ';
        return names;
    }
    // The server works through the folder by itself.
    const Edit streamed = [this](restoreSpec& spec) {
        spec.noQryRestore = true;
        EXPECT_TRUE(nqrServes(*session, spec));
    };
    void remove(const std::string& name) { fs::remove_all(machine().linuxPath(name)); }

    TestMachine& machine() { return engine.machine(); }

    TestEngine engine{optionsFile};
    TestStorageServer server;
    std::shared_ptr<SessionObject> session;
    Person person;
    Replace replaceMode = Replace::prompt;
    std::function<Rc()> wantAnotherSession;  // for the restore at hand, while it runs
};

TEST_F(Restore, bringsATreeBackAsItWas) {
    std::string large;
    for (int i = 0; i < 300'000; ++i) large += std::to_string(i);
    machine().write("data/large", large);
    machine().write("data/empty", "");
    machine().write("data/sub/\xC3\xA4 b", "umlaut");
    machine().write("data/sub/a", "small a");
    machine().write("data/sub/A", "capital A");
    fs::create_directories(machine().linuxPath("data/nothing/in here"));
    fs::permissions(machine().linuxPath("data/sub/a"), fs::perms::owner_read);
    fs::create_symlink("sub/A", machine().linuxPath("data/link"));
    for (const char* name : {"data/large", "data/nothing/in here", "data/nothing", "data/sub", "data"})
        fs::last_write_time(machine().linuxPath(name), fs::file_time_type::clock::now() - 1000h);
    const auto before = tree("data");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc()) << engine.shown();

    const Result elsewhere = restore(u"C:\\data\\", u"C:\\other\\");
    EXPECT_EQ(elsewhere.rc, Rc()) << engine.shown();
    EXPECT_EQ(elsewhere.failed, 0U);
    EXPECT_EQ(tree("other/data"), before);

    remove("data");
    EXPECT_EQ(restore(u"C:\\data\\").rc, Rc()) << engine.shown();
    EXPECT_EQ(tree("data"), before);
}

TEST_F(Restore, bringsOddObjectsBackToAnOrdinaryUser) {
    machine().write("data/star*", "a star");
    machine().write("data/\xEF\x80\xAA", "the character that stands for it inside");
    machine().write("data/closed/file", "in a directory that nobody may write to");
    machine().write("data/one", "a file with two names");
    fs::create_directory(machine().linuxPath("data/sub"));
    fs::create_hard_link(machine().linuxPath("data/one"), machine().linuxPath("data/sub/two"));
    fs::permissions(machine().linuxPath("data/closed"), fs::perms(0555));

    const OrdinaryUser user(machine().folder());
    const auto before = tree("data");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc()) << engine.shown();
    const Result result = restore(u"C:\\data\\", u"C:\\other\\");
    EXPECT_EQ(result.rc, Rc()) << engine.shown();
    EXPECT_EQ(result.failed, 0U);
    EXPECT_EQ(tree("other/data"), before);
}

TEST_F(Restore, makesOneFileOfItsNamesAgain) {
    // The first name is sent before the walk meets the others.
    machine().write("data/a", "one file");
    for (const char* name : {"data/b", "data/sub/c", "data/z/d"}) {
        fs::create_directories(fs::path(machine().linuxPath(name)).parent_path());
        fs::create_hard_link(machine().linuxPath("data/a"), machine().linuxPath(name));
    }
    fs::create_symlink("a", machine().linuxPath("data/link"));
    fs::create_hard_link(machine().linuxPath("data/link"), machine().linuxPath("data/sub/link"));
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc()) << engine.shown();

    EXPECT_EQ(restore(u"C:\\data\\", u"C:\\other\\").rc, Rc()) << engine.shown();
    EXPECT_EQ(fs::hard_link_count(machine().linuxPath("other/data/a")), 4U);
    struct stat link {};
    EXPECT_EQ(lstat(machine().linuxPath("other/data/link").c_str(), &link), 0);
    EXPECT_EQ(link.st_nlink, 2U);
    EXPECT_EQ(fs::hard_link_count(machine().linuxPath("data/a")), 4U);
}

TEST_F(Restore, knowsAFileByEachOfItsNames) {
    const auto link = [&](const char* from, const char* to) {
        fs::create_hard_link(machine().linuxPath(from), machine().linuxPath(to));
    };
    for (const char* name : {"data/m", "data/twin", "data/empty"})
        machine().write(name, name == std::string_view("data/empty") ? "" : "equal");
    for (const char* name : {"data/m", "data/twin"})
        fs::last_write_time(machine().linuxPath(name), fs::file_time_type() + 1h);
    link("data/m", "data/n");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc()) << engine.shown();

    // New names stand before and behind those that the server has, and one is another by now.
    fs::rename(machine().linuxPath("data/n"), machine().linuxPath("data/a"));
    link("data/m", "data/z");
    link("data/twin", "data/twin2");
    link("data/empty", "data/empty2");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc()) << engine.shown();
    const auto before = tree("data");
    EXPECT_EQ(restore(u"C:\\data\\", u"C:\\other\\").rc, Rc()) << engine.shown();
    EXPECT_EQ(tree("other/data"), before);

    // The way of many programs to save a file: one name is another file now.
    machine().write("data/new", "equal");
    fs::last_write_time(machine().linuxPath("data/new"), fs::file_time_type() + 1h);
    fs::rename(machine().linuxPath("data/new"), machine().linuxPath("data/z"));
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc()) << engine.shown();
    const auto after = tree("data");
    EXPECT_EQ(restore(u"C:\\data\\", u"C:\\third\\").rc, Rc()) << engine.shown();
    EXPECT_EQ(tree("third/data"), after);
}

// One of its names lies in a folder that is backed up more often.
TEST_F(Restore, joinsNamesThatHaveTheSameContent) {
    machine().write("data/now/a", "old");
    for (const char* name : {"data/b", "data/c"})
        fs::create_hard_link(machine().linuxPath("data/now/a"), machine().linuxPath(name));
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc()) << engine.shown();
    std::ofstream(machine().linuxPath("data/now/a"), std::ios::app) << " and new";
    ASSERT_EQ(backUp(u"C:\\data\\now\\"), Rc()) << engine.shown();
    EXPECT_EQ(restore(u"C:\\data\\", u"C:\\other\\").rc, Rc()) << engine.shown();
    EXPECT_EQ(machine().read("other/data/now/a"), "old and new");
    EXPECT_EQ(machine().read("other/data/b"), "old");
    EXPECT_TRUE(fs::equivalent(machine().linuxPath("other/data/b"), machine().linuxPath("other/data/c")));
}

TEST_F(Restore, hasNothingOfWhatTheClientItselfWrites) {
    machine().write("home/storage/data/1", "backups of this very folder");
    ASSERT_EQ(backUp(u"C:\\home\\"), Rc()) << engine.shown();
    EXPECT_EQ(restore(u"C:\\home\\", u"C:\\other\\").rc, Rc()) << engine.shown();
    EXPECT_EQ(machine().read("other/home/zar.opt"), optionsFile);
    EXPECT_FALSE(machine().exists("other/home/storage"));
    EXPECT_TRUE(machine().exists("home/zarerror.log"));
    EXPECT_FALSE(machine().exists("other/home/zarerror.log"));
}

TEST_F(Restore, bringsTheVersionOfAMomentBack) {
    machine().write("data/a", "first");
    machine().write("data/gone", "deleted later");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    const dsDate between = dateGetCurrent();
    while (dateGetCurrent() == between) std::this_thread::sleep_for(10ms);
    machine().write("data/a", "second version");
    remove("data/gone");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());

    EXPECT_EQ(restore(u"C:\\data\\", u"C:\\now\\").rc, Rc());
    EXPECT_EQ(machine().read("now/data/a"), "second version");
    EXPECT_FALSE(fs::exists(machine().linuxPath("now/data/gone")));

    EXPECT_EQ(restore(u"C:\\data\\", u"C:\\then\\", [&](restoreSpec& spec) { spec.pitDate = between; }).rc,
              Rc());
    EXPECT_EQ(machine().read("then/data/a"), "first");
    EXPECT_EQ(machine().read("then/data/gone"), "deleted later");

    EXPECT_EQ(restore(u"C:\\data\\", u"C:\\all\\", [&](restoreSpec& spec) { spec.inactive = true; }).rc,
              Rc());
    EXPECT_EQ(machine().read("all/data/a"), "second version");
    EXPECT_EQ(machine().read("all/data/gone"), "deleted later");

    EXPECT_EQ(restore(u"C:\\data\\a", u"C:\\none\\", [&](restoreSpec& spec) { spec.toDate = between; }).rc,
              Rc(abortReason::noMatch));
}

// An image is older than the last backup of its files.
TEST_F(Restore, bringsFilesToALaterMoment) {
    for (const char* name : {"data/kept", "data/changed", "data/gone/deep/f", "data/gone/g"})
        machine().write(name, "first");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    fs::create_directory(machine().linuxPath("image"));
    fs::copy(machine().linuxPath("data"), machine().linuxPath("image/data"), fs::copy_options::recursive);
    machine().write("image/data/mine", "the server never had it");
    const dsDate ofImage = dateGetCurrent();
    while (dateGetCurrent() == ofImage) std::this_thread::sleep_for(10ms);
    remove("data/gone");
    machine().write("data/changed", "second version");
    machine().write("data/new/h", "new");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());

    ServerCorrTable table;
    ServerFileSpaces fileSpaces(table, *session);
    fileSpec_t source, destination;
    ASSERT_EQ(parseRestOperand(u"C:\\data\\", fileSpaces, source), Rc());
    ASSERT_EQ(parseDestOperand(u"C:\\image\\data\\", &source, destination), Rc());
    restoreObj restObj(session, RestoreMode::restore, {});
    EXPECT_EQ(rpPitReconcileAfterImage(
                  restObj, {},
                  {.source = source, .destination = destination, .image = {ofImage}, .to = dateGetCurrent()}),
              Rc())
        << engine.shown();
    EXPECT_EQ(names("image/data"), "changed kept mine new new/h ");
    EXPECT_EQ(machine().read("image/data/changed"), "second version");
}

TEST_F(Restore, preservesAsMuchOfThePathAsAsked) {
    machine().write("a/b/f", "1");
    machine().write("a/b/x/g", "2");
    ASSERT_EQ(backUp(u"C:\\a\\b\\"), Rc());
    struct {
        PreservePath preserve;
        const char* names;
    } const cases[] = {
        {PreservePath::none, "f g "},
        {PreservePath::subtree, "b b/f b/x b/x/g "},
        {PreservePath::complete, "a a/b a/b/f a/b/x a/b/x/g "},
        {PreservePath::noBase, "f x x/g "},
    };
    for (const auto& c : cases) {
        const Result result =
            restore(u"C:\\a\\b\\", u"C:\\out\\", [&](restoreSpec& spec) { spec.preservePath = c.preserve; });
        EXPECT_EQ(result.rc, Rc());
        EXPECT_EQ(names("out"), c.names);
        remove("out");
    }
    const auto single = [](restoreSpec& spec) { spec.subdir = false; };
    EXPECT_EQ(restore(u"C:\\a\\b\\f", u"C:\\out\\renamed", single).rc, Rc());
    EXPECT_EQ(machine().read("out/renamed"), "1");
}

TEST_F(Restore, asksBeforeItReplaces) {
    const std::vector<std::string> all = {"data/a", "data/b", "data/c"};
    for (const std::string& name : all) machine().write(name, "stored");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    struct Case {
        Replace mode;
        std::vector<Rc> answers;
        int replaced;
        int questions;
    };
    const Case cases[] = {
        {Replace::prompt, {answer::replace, answer::skipThis, answer::replace}, 2, 3},
        {Replace::prompt, {answer::yesToAll}, 3, 1},
        {Replace::prompt, {answer::noToAll}, 0, 1},
        {Replace::yes, {}, 3, 0},
        {Replace::all, {}, 3, 0},
        {Replace::no, {}, 0, 0},
    };
    const auto check = [&](const Case& c, const Edit& edit) {
        for (const std::string& name : all) machine().write(name, "local");
        std::size_t questions = 0;
        person.answer = [&](const QzcTaskletMsg& message) -> Rc {
            if (message.msgID != TaskletMsgId::fileExists) return rc::success;
            return questions < c.answers.size() ? c.answers[questions++] : rc::abortedByUser;
        };
        replaceMode = c.mode;
        const Result result = restore(u"C:\\data\\", {}, edit);
        EXPECT_EQ(result.rc, Rc());
        EXPECT_EQ(result.failed, 0U);
        int replaced = 0;
        for (const std::string& name : all) replaced += machine().read(name) == "stored";
        EXPECT_EQ(replaced, c.replaced);
        EXPECT_EQ(static_cast<int>(questions), c.questions);
    };
    for (const Case& c : cases)
        for (const Edit& edit : {Edit(), streamed}) check(c, edit);
}

TEST_F(Restore, leavesNewerFilesAlone) {
    machine().write("data/newer", "stored");
    machine().write("data/older", "stored");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    machine().write("data/newer", "local");
    machine().write("data/older", "local");
    fs::last_write_time(machine().linuxPath("data/newer"), fs::file_time_type::clock::now() + 1h);
    fs::last_write_time(machine().linuxPath("data/older"), fs::file_time_type::clock::now() - 1h);
    replaceMode = Replace::yes;
    EXPECT_EQ(restore(u"C:\\data\\", {}, [](restoreSpec& spec) { spec.restoreIfNewer = true; }).rc, Rc());
    EXPECT_EQ(machine().read("data/newer"), "local");
    EXPECT_EQ(machine().read("data/older"), "stored");
}

TEST_F(Restore, restoresTheRestWhereSomethingIsInTheWay) {
    machine().write("data/dir/f", "1");
    machine().write("data/file", "2");
    machine().write("data/other/g", "3");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    machine().write("out/data/dir", "no directory");
    const Result result = restore(u"C:\\data\\", u"C:\\out\\");
    EXPECT_EQ(result.rc, Rc());
    EXPECT_GE(result.failed, 1U);
    EXPECT_EQ(machine().read("out/data/dir"), "no directory");
    EXPECT_EQ(machine().read("out/data/file"), "2");
    EXPECT_EQ(machine().read("out/data/other/g"), "3");
}

TEST_F(Restore, endsAtOnceWhenTheUserWants) {
    for (int i = 0; i < 20; ++i) machine().write("data/" + std::to_string(i), std::string(1'000'000, 'x'));
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    machine().write("data/19", "in the way");
    person.answer = [](const QzcTaskletMsg&) { return rc::abortedByUser; };
    EXPECT_EQ(restore(u"C:\\data\\").rc, rc::abortedByUser);
    EXPECT_EQ(machine().read("data/19"), "in the way");
    EXPECT_EQ(restore(u"C:\\data\\", u"C:\\other\\").rc, Rc());  // over the same session
}

TEST_F(Restore, goesOnWhereTheLineWasLost) {
    for (int i = 0; i < 30; ++i) machine().write("data/" + std::to_string(i), std::string(1000, 'x'));
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    const auto before = tree("data");
    server.dropLineAt<verb::ObjRtrv>();
    const Result result = restore(u"C:\\data\\", u"C:\\other\\");
    EXPECT_EQ(result.rc, Rc()) << engine.shown();
    EXPECT_EQ(tree("other/data"), before);
}

// However often it is lost, as long as something arrives in between; over one session or several.
TEST_F(Restore, goesOnWhileTheServerSends) {
    std::string noise(600'000, 0);
    std::mt19937 random;
    for (int i = 0; i < 24; ++i) {
        std::ranges::generate(noise, [&] { return static_cast<char>(random()); });
        machine().write("data/" + std::to_string(i), noise);
    }
    for (const char* name : {"data/z/one", "data/z/two"}) {
        fs::create_directories(machine().linuxPath("data/z"));
        fs::create_hard_link(machine().linuxPath("data/7"), machine().linuxPath(name));
    }
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    const auto before = tree("data");
    clientOptions options = *session->options();
    options.txnByteLimit = 1 << 20;  // it comes in many parts
    options.resourceUtilization = 4;
    signOn(new_SessionObject(std::make_shared<OptionSet>(options)));
    const struct {
        int nth, times;
        bool several;
    } cases[] = {{2, 7, false}, {3, 1, true}, {2, 4, true}, {1, 3, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.nth << ", " << c.times << ", " << c.several);
        remove("other");
        const int asked = server.count<verb::NoQueryRestoreEnh>();
        setTestFlag(TEST_NQRONESRVSESS, !c.several);
        server.dropLineAt<verb::EndTxnResp>(c.nth, c.times);
        const Result result = restore(u"C:\\data\\", u"C:\\other\\", streamed);
        EXPECT_EQ(result.rc, Rc()) << engine.shown();
        EXPECT_EQ(tree("other/data"), before);
        EXPECT_GT(server.count<verb::NoQueryRestoreEnh>(), asked + 2);
    }
}

// Hears that somebody wants another session.
struct Doorman final : SessionPrompts {
    void notice(SessionObject&, SessionNotice what) override {
        if (what == SessionNotice::connecting) asked = true;
    }
    std::atomic<bool> asked{false};
};

TEST_F(Restore, doesWithoutAFurtherSession) {
    machine().write("data/a", "stored");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    machine().write("data/a", "local");
    Doorman doorman;
    const Present<SessionPrompts> present(doorman);
    InProcessListeners nobody;
    std::optional<Present<InProcessListeners>> closed;
    person.answer = [&](const QzcTaskletMsg& message) -> Rc {
        if (message.msgID != TaskletMsgId::fileExists) return rc::success;
        if (!closed) {
            closed.emplace(nobody);
            EXPECT_EQ(wantAnotherSession(), Rc());
            while (!doorman.asked) std::this_thread::yield();
        }
        return answer::replace;
    };
    EXPECT_EQ(restore(u"C:\\data\\").rc, Rc()) << engine.shown();
    EXPECT_EQ(machine().read("data/a"), "stored");
}

// Also in a program that has restored something there before.
TEST_F(Restore, removesWhatKilledOnesHaveLeft) {
    machine().write("data/a", "stored");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    for (int times = 2; times > 0; --times) {
        remove("data/a");
        machine().write("data/.zar-999999999-1600000000-1", "a part of it");
        EXPECT_EQ(restore(u"C:\\data\\").rc, Rc()) << engine.shown();
        EXPECT_EQ(names("data"), "a ");
        EXPECT_EQ(machine().read("data/a"), "stored");
    }
}

TEST_F(Restore, findsAnEmptyFolder) {
    fs::create_directories(machine().linuxPath("data/hollow"));
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    EXPECT_EQ(restore(u"C:\\data\\hollow\\").rc, Rc());
    const auto before = tree("data/hollow");
    remove("data");
    EXPECT_EQ(restore(u"C:\\data\\hollow\\").rc, Rc());
    EXPECT_EQ(tree("data/hollow"), before);
}

// Keeps what it restores in the test's memory.
struct Shelf final : RestoreKind {
    struct Place final : ObjectPlace {
        explicit Place(std::string& onShelf) : shelf(onShelf) {}
        Rc open(const restListEntry&, OpenMode) override { return {}; }
        Rc write(ByteView bytes) override {
            data.append(bytes.begin(), bytes.end());
            return {};
        }
        Rc close(bool& stands) override {
            shelf = std::move(data);
            stands = true;
            return {};
        }
        std::string& shelf;
        std::string data;
    };
    std::unique_ptr<ObjectPlace> placeOf(const restListEntry& entry) override {
        return std::make_unique<Place>(objects[toUtf8(entry.ll)]);
    }
    std::map<std::string, std::string> objects;
};

TEST_F(Restore, bringsObjectsWhereverTheirKindKeepsThem) {
    const std::string large = std::string(3'000'000, 'x') + "the end";
    machine().write("data/small", "a few bytes");
    machine().write("data/large", large);
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    Shelf shelf;
    current<RestoreKinds>()->kinds[RestoreFunc::groupware] = &shelf;
    const Result result = restore(u"C:\\data\\*", u"C:\\out\\", [](restoreSpec& spec) {
        spec.func = RestoreFunc::groupware;
        spec.filesOnly = true;
    });
    EXPECT_EQ(result.rc, Rc()) << engine.shown();
    EXPECT_EQ(result.restored, 2U);
    ASSERT_EQ(shelf.objects.size(), 2U);
    EXPECT_NE(shelf.objects["\\small"].find("a few bytes"), std::string::npos);
    EXPECT_NE(shelf.objects["\\large"].find(large), std::string::npos);
    EXPECT_FALSE(machine().exists("out"));
}

TEST_F(Restore, isOnlyOfferedForWhatIsThere) {
    machine().write("data/a", "stored");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    machine().write("volume", std::string(10000, 'v'));
    ASSERT_EQ(backUp(u"C:\\volume", RequestType::image), Rc()) << engine.shown();
    ServerCorrTable table;
    ServerFileSpaces fileSpaces(table, *session);
    const struct {
        const char16_t* operand;
        Repository repository;
        OperandObjects objects;
    } cases[] = {
        {u"*", Repository::backup, OperandObjects::some},
        {u"C:\\data\\a", Repository::backup, OperandObjects::some},
        {u"C:\\data\\", Repository::backup, OperandObjects::some},
        {u"C:\\data\\a", Repository::archive, OperandObjects::none},
        {u"C:\\data\\b", Repository::backup, OperandObjects::none},
        {u"C:\\volume", Repository::backup, OperandObjects::some},
        {u"C:\\volume", Repository::archive, OperandObjects::none},
        {u"{nowhere}\\a", Repository::backup, OperandObjects::noFileSpace},
    };
    for (const auto& c : cases)
        EXPECT_EQ(baQueryOperandObjects(*session, fileSpaces, c.repository, c.operand), c.objects)
            << toUtf8(c.operand);
}

TEST_F(Restore, tellsThatThereIsNothing) {
    machine().write("data/a", "1");
    ASSERT_EQ(backUp(u"C:\\data\\"), Rc());
    EXPECT_TRUE(canTakeLessThan(
        500ms, [&] { EXPECT_EQ(restore(u"C:\\data\\b", u"C:\\other\\").rc, Rc(abortReason::noMatch)); }));
    EXPECT_FALSE(fs::exists(machine().linuxPath("other")));
    EXPECT_EQ(restore(u"C:\\data\\a", {}, [](restoreSpec& spec) { spec.func = RestoreFunc::undefined; }).rc,
              rc::systemError);
}

}  // namespace
}  // namespace zar
