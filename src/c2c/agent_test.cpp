#include "c2c/agent.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "base/codes.h"
#include "base/text/dates.h"
#include "c2c/applications.h"
#include "c2c/codes.h"
#include "c2c/machine_mounts.h"
#include "c2c/remote_backup.h"
#include "c2c/remote_files.h"
#include "c2c/remote_query.h"
#include "session/session.h"
#include "session/sign_on/password_cipher.h"
#include "session/test_server.h"
#include "system/codes.h"
#include "wire/client_action_verbs.h"
#include "wire/client_contact_verbs.h"
#include "wire/codes.h"
#include "wire/vm_file_verbs.h"
#include "wire/vm_query_verbs.h"

namespace zar {
namespace {

struct Work : AgentWork {
    std::function<Rc(const AgentBackup&, AgentReport&)> backUps;
    std::function<Rc(AgentReport&)> restores;
    std::atomic<int> stops{0};

    Rc backUp(const AgentVisitor&, const AgentBackup& backup, AgentReport& report, int& status) override {
        status = 4;
        return backUps(backup, report);
    }
    Rc restore(const AgentVisitor&, const AgentRestore& restore, AgentReport& report, int&) override {
        restored = restore;
        if (restores) return restores(report);
        report.failed({u"fs", u"\\d", u"\\f"}, 106);
        return {};
    }
    Rc queryWriters(AgentReport&, std::vector<FoundComponent>& found) override {
        found = {{9, 1, u"Files", u"*", u"", false}, component};
        return {};
    }
    Rc capacity(AgentReport&, const std::u16string& node, const std::u16string&,
                std::vector<FoundVolume>& found) override {
        found = {{u"C:\\", 1ULL << 40}, {node, 1}};
        return {};
    }
    Rc query(const AgentQuery& query, AgentReport& report) override {
        asked = query;
        if (const Rc rc = report.found(stored); rc.failed()) return rc;
        report.say("no more");
        return abortReason::noMatch;
    }
    Rc machines(AgentReport&, const std::u16string& name, std::vector<FoundMachine>& found) override {
        found = {machine};
        if (name.empty()) found.push_back({"db", "2", "off"});
        return {};
    }
    std::vector<std::u16string> machineGroups() override { return {u"Shop", u"\u00e4"}; }
    Rc seenBackups(std::vector<SeenBackup>& found) override {
        found = seen;
        return {};
    }
    AgentState state() override { return {"BERTA-PC", "7", "in /srv", "nothing"}; }
    Rc writers(const AgentVisitor& who, AgentWriters& writers) override {
        if (who.name.empty()) return rc::invalidParameter;
        writers = {u"C:\\zar", u"C:\\staging\\" + who.name, Rc(4011)};
        return {};
    }
    std::unique_ptr<MachineMounts> mountsFor(const AgentVisitor&) override {
        return mounts ? mounts() : nullptr;
    }
    OpenFolders openFolders(const AgentVisitor&) override {
        return isClosed ? OpenFolders() : OpenFolders{{u"C:\\open"}};
    }
    void stop() override { ++stops; }
    std::atomic<bool> isClosed{false};

    std::function<std::unique_ptr<MachineMounts>()> mounts;
    FoundMachine machine{"w\u00e4b", "1",       "running",    "berta", "Debian",
                         "10.0.0.1", "answers", "2026-12-24", 2};
    std::vector<SeenBackup> seen{{7,
                                  "web",
                                  "2026-12-24 18:30:00",
                                  "2026-12-25 09:00:00",
                                  "/mnt/then",
                                  {{"/mnt/then", "/"}, {"/mnt/then/b", ""}}},
                                 {8, "db", "", "", "/mnt/db"}};
    AgentQuery asked;
    AgentRestore restored;
    FoundComponent component{9,
                             1,
                             u"SQLite",
                             u"shop.db",
                             u"The shop",
                             false,
                             {"/srv/shop.db", "/srv/a b"},
                             {{"/srv", 1ULL << 40}, {"/", 7}}};
    FoundBackup stored{"/home/berta/\u00e4", "DEFAULT", 1ULL << 40, dsDate(2026, 12, 24, 18), true, false};
};

class Agent : public testing::Test {
protected:
    static constexpr std::string_view password = "open sesame", local = "0123456789";

    Rc call(AgentSession& session, AgentCall how) {
        if (const Rc rc = session.line().open(server_.info()); rc.failed()) return rc;
        return session.signOn(how);
    }
    Rc call(AgentSession& session) { return call(session, {{}, 0, {u"anna", true}, Secret(password)}); }

    TestProcess process_;
    Work work_;
    std::atomic<bool> isNewPassword_{false};
    AgentDoor door_{[] {
                        return AgentFacts{u"BERTA-PC", u"Linux", u"Vault"};
                    },
                    [this](const AgentVisitor& who) {
                        if (who.administrator && isNewPassword_) return Secret(std::string_view("open rye"));
                        return Secret(who.administrator ? password : local);
                    },
                    1581};
    TestServer server_{Way::inProcess, [this](CommObject& line) { serveVisitor(line, door_, work_); }};
};

TEST_F(Agent, hearsWhoseMachinesItIsAbout) {
    AgentVisitor heard;
    door_.passwordOf = [&](const AgentVisitor& who) {
        heard = who;
        return Secret(password);
    };
    door_.facts = [] {
        AgentFacts facts{u"BERTA-PC", u"Linux", u"Replica"};
        facts.isFailedOver = true;
        return facts;
    };
    AgentSession session;
    const VmcAccess host{u"esx.test", u"root", Secret(std::string_view("sesame"))};
    ASSERT_EQ(call(session, {{}, 0, {u"anna", true, {}, host}, Secret(password), u"Replica", u"Vault"}),
              Rc());
    EXPECT_EQ(heard.vmc.hostAddress, u"esx.test");
    EXPECT_EQ(heard.vmc.user, u"root");
    EXPECT_EQ(heard.vmc.password.reveal(), "sesame");
    EXPECT_EQ(session.primaryServer(), u"Vault");
    EXPECT_TRUE(session.agent().isFailedOver);
    EXPECT_EQ(session.agent().agentBuild, 44);
}

TEST_F(Agent, letsInWhoProvesAPassword) {
    const struct {
        const char* what;
        bool administrator;
        std::string_view typed;
        std::optional<std::u16string> server;
        Rc result;
    } cases[] = {
        {"the owner", true, password, {}, {}},
        {"a program of the installation", false, local, {}, {}},
        {"somebody", true, "open barley", {}, rc::authenticationFailure},
        {"the owner's password for a program", false, password, {}, rc::authenticationFailure},
        {"a client of the same server", true, password, u"Vault", {}},
        {"a client of another server", true, password, u"vault", rc::agentOfOtherServer},
    };
    for (const auto& c : cases) {
        AgentSession session;
        EXPECT_EQ(call(session, {{}, 0, {u"anna", c.administrator}, Secret(c.typed), c.server}), c.result)
            << c.what;
        EXPECT_EQ(session.key().empty(), c.result.failed()) << c.what;
        EXPECT_EQ(session.agent().machine, u"BERTA-PC");
    }
}

TEST_F(Agent, aNewPasswordEndsWhatTheOldOneHasOpened) {
    AgentSession anna, program;
    ASSERT_EQ(call(anna), Rc());
    ASSERT_EQ(call(program, {{}, 0, {u"anna", false}, Secret(local)}), Rc());
    AgentState state;
    EXPECT_EQ(queryState(anna.line(), state), Rc());
    isNewPassword_ = true;
    EXPECT_NE(queryState(anna.line(), state), Rc());
    EXPECT_EQ(queryState(program.line(), state), Rc());
}

TEST(AgentSession, provesThePasswordInTheWayThatIsHardToGuess) {
    TestProcess process;
    for (const bool isOlder : {false, true}) {
        Secret proof, plain;
        TestServer server(Way::inProcess, [&](CommObject& line) {
            Received<verb::DiIdentify> question;
            verb::DiIdentifyResp identity;
            identity.agentBuild = 44;
            identity.authentication = 1;
            identity.agentFuncMap[0] = 0x02;
            identity.agentFuncMap[12] = isOlder ? 0 : 0x04;
            Received<verb::DiSignOn> signOn;
            Received<verb::DiSignOnAuthEx> first;
            if (receive(line, question).ok() && send(line, identity).ok() && receive(line, signOn).ok() &&
                ask(line, verb::DiSignOnResp(), first).ok())
                proof = Secret(first->authMsgUserid);
        });
        AgentSession session;
        ASSERT_EQ(session.line().open(server.info()), Rc());
        const Secret password(std::string_view("open"));
        EXPECT_NE(session.signOn({{}, 0, {u"anna", true}, password}), Rc());
        ASSERT_FALSE(proof.empty());
        const Rc rc = scPswdDecipher(cipher::aes128, password, CS_ASCII, KeyType::authentication,
                                     proof.revealBytes(), plain);
        // With a wrong key, one of 256 ends like something that was enciphered; none has the size of two
        // keys.
        constexpr std::size_t twoKeys = 32;
        EXPECT_EQ(rc.ok() && plain.size() == twoKeys, isOlder);
    }
}

TEST(AgentSession, trustsNobodyWithoutAProof) {
    TestProcess process;
    const struct {
        const char* what;
        std::uint8_t build, authentication, functions;
        Rc result;
    } cases[] = {
        {"one that proves nothing", 44, 1, 0x02, rc::authenticationFailure},
        {"one of another version", 1, 1, 0x02, rc::agentOfOtherLevel},
        {"one that asks for no password", 44, 0, 0x02, rc::agentWithoutPasswords},
        {"one that wants a weak cipher", 44, 1, 0, rc::agentOfOtherLevel},
    };
    for (const auto& c : cases) {
        TestServer server(Way::inProcess, [&](CommObject& line) {
            Received<verb::DiIdentify> question;
            verb::DiIdentifyResp identity;
            identity.agentBuild = c.build;
            identity.authentication = c.authentication;
            identity.agentFuncMap[0] = c.functions;
            if (receive(line, question).failed() || send(line, identity).failed()) return;
            Received<verb::DiSignOn> signOn;
            Received<verb::DiSignOnAuthEx> proof;
            if (receive(line, signOn).failed() || ask(line, verb::DiSignOnResp(), proof).failed()) return;
            // Accepts whatever comes, to learn more.
            if (ask(line, *proof, proof).ok()) (void)send(line, verb::DiAuthResultEx());
            (void)line.flushVerbs();
        });
        AgentSession session;
        ASSERT_EQ(session.line().open(server.info()), Rc());
        EXPECT_EQ(session.signOn({{}, 0, {u"anna", true}, Secret(std::string_view("open"))}), c.result)
            << c.what;
    }
}

TEST(AgentSession, endsWithAnAgentThatAnswersWithoutEnd) {
    TestProcess process;
    TestServer server(Way::inProcess, [&](CommObject& line) {
        const std::u16string name(8000, u'x');
        verb::DiQueryVappInfoResp answer;
        answer.vappName = name;
        while (send(line, answer).ok()) continue;
    });
    AgentSession session;
    ASSERT_EQ(session.line().open(server.info()), Rc());
    std::vector<std::u16string> groups;
    EXPECT_EQ(queryMachineGroups(session.line(), groups), rc::outOfSequence);
}

TEST_F(Agent, tellsWhatItDoesAndEndsWhenAsked) {
    AgentBackup done;
    work_.backUps = [&](const AgentBackup& backup, AgentReport& report) {
        done = backup;
        report.say("Gr\u00fc\u00dfe");
        report.failed({u"fs", u"\\d", u"\\f"}, 106);
        report.sent({.objects = 3, .bytes = 1ULL << 40, .sent = 2});
        AgentProgress half{"half"};
        half.total.bytesTransferred = 5;
        while (report.goesOn(half)) {
        }
        return rc::abortedByUser;
    };
    AgentSession session;
    ASSERT_EQ(call(session), Rc());
    AgentBackup backup{RequestType::selective,
                       {{{{}, u"/srv", {}}, false}, {{u"\\\\pc\\c$", u"\\d", u"\\*"}, true}}};
    backup.description = "why";
    backup.more = {"-absolute", "-later=a b"};
    for (int round = 0; round < 2; ++round) {  // a line serves one request after the other
        ASSERT_EQ(askForBackup(session.line(), backup), Rc());
        std::vector<RemoteNews::Kind> kinds;
        RemoteNews news;
        int asked = 0;
        do {
            ASSERT_EQ(hearOfBackup(session.line(), news), Rc());
            switch (news.kind) {
                case RemoteNews::Kind::mayItGoOn:
                    ASSERT_EQ(letGoOn(session.line(), ++asked < 3), Rc());
                    break;
                case RemoteNews::Kind::text:
                    EXPECT_EQ(news.text, "Gr\u00fc\u00dfe");
                    break;
                case RemoteNews::Kind::failed:
                    EXPECT_EQ(news.object.ll, u"\\f");
                    break;
                case RemoteNews::Kind::progress:
                    EXPECT_EQ(news.progress.total.bytesTransferred, 5u);
                    break;
                case RemoteNews::Kind::component:
                    EXPECT_EQ(news.figures.bytes, 1ULL << 40);
                    EXPECT_EQ(news.figures.sent, 2u);
                    break;
                case RemoteNews::Kind::ended:
                    break;
            }
            kinds.push_back(news.kind);
        } while (news.kind != RemoteNews::Kind::ended);
        EXPECT_EQ(kinds.size(), 3u + 3 * 2 + 1);
        EXPECT_EQ(news.result, rc::abortedByUser);
        EXPECT_EQ(news.exitStatus, 4);
        EXPECT_EQ(done.more, backup.more);
    }
    EXPECT_EQ(done.type, RequestType::selective);
    ASSERT_EQ(done.operands.size(), 2u);
    EXPECT_EQ(done.operands[0].names.hl, u"/srv");
    EXPECT_FALSE(done.operands[0].subfolders);
    EXPECT_EQ(done.operands[1].names.fs, u"\\\\pc\\c$");
    EXPECT_EQ(done.description, "why");
}

// Nobody has looked whether they are open to others.
TEST_F(Agent, takesNoNamesAmongOptions) {
    for (const char* const word : {"/etc/shadow", "--", "-", "vm"}) {
        bool isDone = false;
        work_.backUps = [&](const AgentBackup&, AgentReport&) {
            isDone = true;
            return Rc();
        };
        AgentSession session;
        ASSERT_EQ(call(session), Rc());
        AgentBackup backup{RequestType::selective, {{{{}, u"/srv", {}}, false}}};
        backup.more = {"-absolute", word};
        RemoteNews news;
        EXPECT_TRUE(askForBackup(session.line(), backup).failed() ||
                    hearOfBackup(session.line(), news).failed());
        EXPECT_FALSE(isDone) << word;
    }
}

TEST_F(Agent, answersQuestions) {
    AgentSession session;
    ASSERT_EQ(call(session), Rc());
    std::vector<FoundBackup> found;
    std::string said;
    AgentQuery query{{{}, u"/home", {}}};
    query.subfolders = true;
    query.allVersions = true;
    EXPECT_EQ(queryBackups(
                  session.line(), query, [&](const FoundBackup& backup) { found.push_back(backup); },
                  [&](const std::string& text) { said += text; }),
              Rc(abortReason::noMatch));
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0], work_.stored);
    EXPECT_EQ(said, "no more");
    EXPECT_EQ(work_.asked.names.hl, u"/home");
    EXPECT_TRUE(work_.asked.subfolders && work_.asked.allVersions && !work_.asked.filesOnly);

    std::vector<FoundComponent> components;
    ASSERT_EQ(queryComponents(
                  session.line(), [&](const FoundComponent& one) { components.push_back(one); },
                  [](const std::string&) {}),
              Rc());
    ASSERT_EQ(components.size(), 2u);
    EXPECT_EQ(components[1], work_.component);
    EXPECT_TRUE(components[0].fileSystems.empty());

    std::vector<FoundVolume> volumes;
    ASSERT_EQ(queryCapacity(
                  session.line(), u"ANNA", [&](const FoundVolume& one) { volumes.push_back(one); },
                  [](const std::string&) {}),
              Rc());
    EXPECT_EQ(volumes, (std::vector<FoundVolume>{{u"C:\\", 1ULL << 40}, {u"ANNA", 1}}));

    const auto silently = [](const std::string&) {};
    std::vector<FoundMachine> machines;
    ASSERT_EQ(queryMachines(session.line(), u"", machines, silently), Rc());
    EXPECT_EQ(machines, (std::vector<FoundMachine>{work_.machine, {"db", "2", "off"}}));
    machines.clear();
    work_.machine.sqlVersion = "2012";
    ASSERT_EQ(queryMachines(session.line(), u"w\u00e4b", machines, silently), Rc());
    EXPECT_EQ(machines, std::vector{work_.machine});
    std::vector<std::u16string> groups;
    ASSERT_EQ(queryMachineGroups(session.line(), groups), Rc());
    EXPECT_EQ(groups, work_.machineGroups());
    std::vector<SeenBackup> seen;
    ASSERT_EQ(querySeenBackups(session.line(), seen), Rc());
    EXPECT_EQ(seen, work_.seen);

    AgentState state;
    ASSERT_EQ(queryState(session.line(), state), Rc());
    EXPECT_EQ(state, work_.state());
    AgentWriters writers;
    ASSERT_EQ(queryWriters(session.line(), writers), Rc());
    EXPECT_TRUE(writers.documents.starts_with(u"C:\\staging\\") && writers.plugin == Rc(4011));
    EXPECT_EQ(stopAgentsWork(session.line()), Rc());
    EXPECT_EQ(work_.stops, 1);
}

TEST_F(Agent, saysWhyItHasNoAnswer) {
    AgentSession session;
    ASSERT_EQ(call(session, {{}, 0, {u"", true}, Secret(password)}), Rc());
    AgentWriters writers;
    AgentState state;
    EXPECT_EQ(queryWriters(session.line(), writers), rc::invalidParameter);
    EXPECT_EQ(queryState(session.line(), state), Rc());  // the conversation goes on
}

TEST_F(Agent, looksAfterOneDatabaseForEachSession) {
    AgentSession session;
    ASSERT_EQ(call(session), Rc());
    ApplicationAnswer answer;
    Rc why;
    EXPECT_EQ(icTermApp(session, why), Rc(113));
    const ApplicationLogin login{u"inst", u"/home/inst", u"SHOP", {}, {}, Secret(std::string_view("pass"))};
    EXPECT_EQ(icInitApp(session, login, answer), Rc());
    EXPECT_FALSE(answer.osVersion.empty());
    EXPECT_EQ(icInitApp(session, login, answer), Rc(113));
    EXPECT_EQ(answer.agentRC, Rc(113));
    EXPECT_EQ(icTermApp(session, why), Rc());
    EXPECT_EQ(icInitApp(session, {}, answer), Rc());  // a login by the machine's user
}

TEST_F(Agent, restoresOnlyFromAndIntoOpenFolders) {
    AgentSession session;
    ASSERT_EQ(call(session), Rc());
    const struct {
        std::u16string from;
        std::string to;
        Rc result;
    } cases[] = {
        {u"C:\\open\\file", "", Rc()},
        {u"C:\\srv\\file", "C:\\open\\", rc::accessDenied},  // it was never open
        {u"C:\\srv\\file", "", rc::accessDenied},
        {u"C:\\open\\file", "C:\\srv\\", rc::accessDenied},
        {u"C:\\open\\..\\srv\\file", "", rc::accessDenied},
    };
    for (const auto& c : cases) {
        work_.restored = {};
        AgentRestore restore{RestoreFunc::restore, {{{{}, c.from, {}}, true}}, c.to};
        restore.latest = true;
        restore.replace = Replace::all;
        ASSERT_EQ(askForRestore(session.line(), restore), Rc());
        RemoteNews news;
        int failed = 0;
        do {
            ASSERT_EQ(hearOfBackup(session.line(), news), Rc());
            failed += news.kind == RemoteNews::Kind::failed;
        } while (news.kind != RemoteNews::Kind::ended);
        EXPECT_EQ(news.result, c.result) << c.to;
        EXPECT_EQ(failed, c.result.ok());
        ASSERT_EQ(work_.restored.operands.size(), c.result.ok() ? 1u : 0u);
        EXPECT_EQ(work_.restored.latest, c.result.ok());
        EXPECT_EQ(work_.restored.replace, c.result.ok() ? Replace::all : Replace::prompt);
    }
}

TEST_F(Agent, aFolderThatIsClosedEndsWhatChangesIt) {
    AgentSession session;
    ASSERT_EQ(call(session), Rc());
    for (const bool closes : {false, true}) {
        work_.restores = [&](AgentReport& report) {
            work_.isClosed = closes;
            return report.goesOn({}) ? Rc() : rc::abortedByUser;
        };
        ASSERT_EQ(
            askForRestore(session.line(), {RestoreFunc::restore, {{{{}, u"C:\\open\\file", {}}, true}}}),
            Rc());
        RemoteNews news;
        std::string said;
        do {
            ASSERT_EQ(hearOfBackup(session.line(), news), Rc());
            if (news.kind == RemoteNews::Kind::mayItGoOn) (void)letGoOn(session.line(), true);
            if (news.kind == RemoteNews::Kind::text) said += news.text;
        } while (news.kind != RemoteNews::Kind::ended);
        EXPECT_EQ(news.result, closes ? rc::abortedByUser : rc::success);
        EXPECT_EQ(said.find("was closed to others") != said.npos, closes) << said;
    }
}

TEST_F(Agent, saysThatItMountsNoVirtualDisks) {
    AgentSession session;
    ASSERT_EQ(call(session), Rc());
    const auto refusal = [&](const auto& request) {
        Received<verb::DiEndTxn> end;
        EXPECT_EQ(send(session.line(), verb::DiBeginTxn()), Rc());
        EXPECT_EQ(ask(session.line(), request, end), Rc());
        EXPECT_EQ(end->vote, Vote::abort);
        return end->reason;
    };
    verb::DiFLRGetDirEntries inGuest;
    inGuest.vmHostName = std::u16string_view(u"guest");
    EXPECT_EQ(refusal(inGuest), 632);
    inGuest.fs = std::u16string_view(u"\\\\guest\\c$");
    EXPECT_EQ(refusal(inGuest), 6809);
    verb::DiFLRRestoreFile copy;
    copy.mountID = 9;
    EXPECT_EQ(refusal(copy), 136);
    verb::IcVMFileLevelRestore action;
    action.actionType = 5;
    EXPECT_EQ(refusal(action), 113);

    action.actionType = verb::IcVMFileLevelRestore::verifyDataMover;
    Received<verb::IcVMFileLevelRestoreResp> answer;
    ASSERT_EQ(ask(session.line(), action, answer), Rc());
    EXPECT_EQ(answer->agentRC, 6566);
    Received<verb::DiEndTxn> end;
    EXPECT_EQ(receive(session.line(), end), Rc());
    EXPECT_EQ(end->vote, Vote::commit);
}

struct Mounts : MachineMounts {
    void answer(const MountRequest& request, MountAnswer& answer) override {
        EXPECT_EQ(request.targets.size(), request.action == MountAction::unmount ? 2u : 0u);
        EXPECT_EQ(request.vmUserPwd, Secret(std::string_view(request.vmUserName.empty() ? "" : "p\u00e4ss")));
        answer.prefix = request.prefix;
        answer.volumes = {{"", "/", "disk1p1", "ext4", "mounted", ""},
                          {"\u65e5\u672c", "/srv", "vg-srv", "xfs", "mount_failed", "a|b"}};
        if (request.prefix == "/closed") answer.rc = rc::accessDenied, answer.error = "not open";
        if (request.prefix == "/a|b") answer.volumes[0].name = "a|b";
    }
    Rc copyIntoMachine(const FileIntoMachine& request, std::string& said) override {
        if (request.mountID == 9) return rc::outOfSequence;
        said = request.userName + ' ' + request.sourceFile;
        return request.password == Secret(std::string_view("secret")) ? Rc() : rc::authenticationFailure;
    }
    Rc listMachine(const FolderInMachine& folder, std::vector<FileInMachine>& files) override {
        if (folder.login.password != Secret(std::string_view("secret"))) return rc::noGuestShare;
        files = {{toUtf8(folder.login.userId) + " on " + folder.vmHost, true},
                 {folder.drive + folder.folder, false, 7, {}, {}, dateFromHost({2026, 12, 24, 18, 30, 5})}};
        return {};
    }
};

TEST_F(Agent, listsFoldersInsideOfMachines) {
    work_.mounts = [] { return std::make_unique<Mounts>(); };
    AgentSession session;
    ASSERT_EQ(call(session), Rc());
    const struct {
        std::string folder, password;
        Rc rc;
        std::string seen;
    } cases[] = {{"\\\\web\\c$\\Users\\anna", "secret", {}, "anna on web|C/Users/anna|"},
                 {"//web/D$", "secret", {}, "anna on web|D|"},
                 {"\\\\web\\c$", "other", rc::noGuestShare, ""},
                 {"\\\\web\\share\\a", "secret", rc::noDriveShare, ""},
                 {"\\\\web\\c$Users", "secret", rc::noDriveShare, ""}};
    for (const auto& c : cases) {
        std::string seen;
        const auto note = [&](const RemoteFile& file) {
            seen += toUtf8(file.name) + '|';
            if (!file.folder) {
                EXPECT_EQ(file.modified, dateFromHost({2026, 12, 24, 18, 30, 5}));
            }
        };
        const StoredLogin login{u"anna", Secret(std::string_view(c.password))};
        EXPECT_EQ(listMachineFolder(session, c.folder, login, note), c.rc) << c.folder;
        EXPECT_EQ(seen, c.seen) << c.folder;
    }
}

TEST_F(Agent, mountsDisksOfMachinesForOthers) {
    work_.mounts = [] { return std::make_unique<Mounts>(); };
    AgentSession session;
    ASSERT_EQ(call(session), Rc());
    MountRequest request{
        .action = MountAction::mountDevices, .prefix = "/mnt/\u65e5", .devices = {{"disk1p1", "ext4"}}};
    MountAnswer answer;
    ASSERT_EQ(askMounts(session.line(), request, answer), Rc());
    EXPECT_EQ(answer.prefix, request.prefix);
    ASSERT_EQ(answer.volumes.size(), 2u);
    EXPECT_EQ(answer.volumes[0].originalMountPoint, "/");
    EXPECT_EQ(answer.volumes[1].name, "\u65e5\u672c");
    EXPECT_EQ(answer.volumes[1].error, "a/b");  // for people only

    request = {.action = MountAction::unmount,
               .prefix = "/closed",
               .targets = {{"web-1"}, {"web-2"}},
               .vmUserName = "anna",
               .vmUserPwd = Secret(std::string_view("p\u00e4ss"))};
    EXPECT_EQ(askMounts(session.line(), request, answer), rc::accessDenied);
    EXPECT_EQ(answer.error, "not open");
    // Names are whole, or they don't travel. Afterwards the session goes on.
    request.prefix = "/a|b";
    EXPECT_EQ(askMounts(session.line(), request, answer), 6400);
    request.targets[0].name = "web|1";
    EXPECT_EQ(askMounts(session.line(), request, answer), 6400);
    request.targets[0].name = std::string(40000, 'x');
    EXPECT_TRUE(askMounts(session.line(), request, answer).failed());

    std::string said;
    AgentSession again;
    ASSERT_EQ(call(again), Rc());
    FileIntoMachine file{7, "web", "anna", Secret(std::string_view("secret")), "/mnt/\u65e5", "", 0};
    EXPECT_EQ(askToCopyIntoMachine(again.line(), file, said), Rc());
    EXPECT_EQ(said, "anna /mnt/\u65e5");
    file.password = {};
    EXPECT_EQ(askToCopyIntoMachine(again.line(), file, said), rc::authenticationFailure);
}

// Its fields stand where other clients look for them.
TEST(MountVerbs, haveTheirLayout) {
    std::vector<std::uint8_t> room(4096);
    const auto number = [&](std::size_t at, std::size_t size) {
        std::uint64_t value = 0;
        for (std::size_t i = 0; i < size; ++i) value = value << 8 | room[at + i];
        return value;
    };
    const auto text = [&](std::size_t at) {
        std::u16string found;
        for (std::size_t i = 0; i < number(at + 2, 2); i += 2)
            found += static_cast<char16_t>(number(number(14, 2) + number(at, 2) + i, 2));
        return found;
    };
    verb::IcVMFileLevelRestore mount;
    mount.actionType = 21;
    mount.vmHost = std::u16string_view(u"web");
    mount.vmUserPwd = std::u16string_view(u"\u65e5");
    ASSERT_EQ(writeVerb(mount, room), Rc());
    EXPECT_EQ(number(0, 8), 0x000008A50001C100u);
    EXPECT_EQ(number(8, 8), 0x0000005000010048u);  // 80 bytes, version 1, texts from 72 on
    EXPECT_EQ(number(16, 1), 21u);
    EXPECT_EQ(text(60), u"web");
    EXPECT_EQ(text(68), u"\u65e5");

    verb::DiFLRRestoreFile file;
    file.mountID = 7;
    file.userName = std::u16string_view(u"anna");
    file.destFile = std::u16string_view(u"/x");
    file.finished = 1;
    file.resWriteMode = 2;
    ASSERT_EQ(writeVerb(file, room), Rc());
    EXPECT_EQ(number(4, 4), 0x1DF90u);
    EXPECT_EQ(number(14, 6), 0x2F00000007u);
    EXPECT_EQ(text(24), u"anna");
    EXPECT_EQ(number(32, 1), 1u);
    EXPECT_EQ(text(41), u"/x");
    EXPECT_EQ(number(45, 2), 2u);

    verb::DiFLRRestoreFileResp copied;
    copied.agentRC = 106;
    copied.agentErrMsg = std::u16string_view(u"no");
    copied.rc = 8;
    ASSERT_EQ(writeVerb(copied, room), Rc());
    EXPECT_EQ(number(4, 4), 0x1DFA0u);
    EXPECT_EQ(number(16, 2), 106u);
    EXPECT_EQ(text(22), u"no");
    EXPECT_EQ(number(26, 2), 8u);

    verb::IcVMFileLevelRestoreResp mounted;
    mounted.agentRC = 5;
    mounted.mountErrorList = std::u16string_view(u"|");
    mounted.vmAuthStatus = std::u16string_view(u"authenticated");
    ASSERT_EQ(writeVerb(mounted, room), Rc());
    EXPECT_EQ(number(14, 2), 100u);
    EXPECT_EQ(text(76), u"|");
    EXPECT_EQ(number(86, 2), 5u);
    EXPECT_EQ(text(96), u"authenticated");

    verb::DiFLRGetDirEntries question;
    question.fs = std::u16string_view(u"/mnt");
    question.userName = std::u16string_view(u"anna");
    question.mountID = 7;
    question.searchPattern = std::u16string_view(u"*.db");
    ASSERT_EQ(writeVerb(question, room), Rc());
    EXPECT_EQ(number(4, 4), 0x1DF70u);
    EXPECT_EQ(number(14, 2), 52u);
    EXPECT_EQ(text(16), u"/mnt");
    EXPECT_EQ(text(28), u"anna");
    EXPECT_EQ(number(36, 4), 7u);
    EXPECT_EQ(text(48), u"*.db");

    verb::DiFLRGetDirEntriesResp entry;
    entry.agentRC = 105;
    entry.name = std::u16string_view(u"prices.db");
    entry.canAccess = 1;
    entry.fileSize = 0x100000002;
    entry.lastModifiedDate = dateFromHost({2026, 12, 24, 18, 30, 5});
    entry.fileGroup = std::u16string_view(u"staff");
    ASSERT_EQ(writeVerb(entry, room), Rc());
    EXPECT_EQ(number(4, 4), 0x1DF80u);
    EXPECT_EQ(number(14, 4), 0x00490069u);
    EXPECT_EQ(text(26), u"prices.db");
    EXPECT_EQ(number(30, 2), 0x0001u);
    EXPECT_EQ(number(32, 8), 0x100000002u);
    EXPECT_EQ(number(54, 7), 0x07EA0C18121E05u);
    EXPECT_EQ(text(69), u"staff");
}

// Their numbers have a meaning only between programs for databases and storage hardware.
TEST_F(Agent, refusesActionsThatItDoesNotKnow) {
    AgentSession session;
    ASSERT_EQ(call(session), Rc());
    for (const std::uint8_t application : {0, 1, 3})
        for (std::uint8_t number = 0; number < 30; ++number) {
            if (application == verb::IcPerformAction::files && (number == 10 || number == 11)) continue;
            verb::IcPerformAction action;
            action.appType = application;
            action.actionType = number;
            action.fileName = std::u16string_view(u"C:\\open\\file");
            Received<verb::DiEndTxn> end;
            ASSERT_EQ(send(session.line(), verb::DiBeginTxn()), Rc());
            ASSERT_EQ(ask(session.line(), action, end), Rc());
            EXPECT_EQ(end->vote, Vote::abort);
            EXPECT_EQ(end->reason, 113) << int{application} << " " << int{number};
        }
    AgentState state;
    EXPECT_EQ(queryState(session.line(), state), Rc());
}

TEST_F(Agent, stopsItsWorkWhenTheLineIsLost) {
    std::atomic<bool> ended{false};
    work_.backUps = [&](const AgentBackup&, AgentReport& report) {
        while (report.goesOn({})) {
        }
        ended = true;
        return rc::abortedByUser;
    };
    {
        AgentSession session;
        ASSERT_EQ(call(session), Rc());
        ASSERT_EQ(askForBackup(session.line(), {RequestType::incremental, {{{{}, u"/", {}}, true}}}), Rc());
        RemoteNews news;
        ASSERT_EQ(hearOfBackup(session.line(), news), Rc());
    }
    server_.waitUntilServed(1);
    EXPECT_TRUE(ended);
}

}  // namespace
}  // namespace zar
