// Who may give commands, and what becomes of them.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <deque>
#include <string>
#include <vector>

#include "session/codes.h"
#include "session/conversation/admin_commands.h"
#include "session/session.h"
#include "session/test_server.h"
#include "settings/codes.h"
#include "storage/containers/store_repair.h"
#include "storage/settings/settings_in_force.h"
#include "storage/test_client.h"
#include "storage/test_clock.h"
#include "storage/test_server.h"
#include "storage/verbs/pending_changes.h"
#include "system/codes.h"
#include "wire/command_answer.h"

namespace zar {
namespace {

// The owner's session runs over the server's own commInfo() and needs no password, while
// overNetwork() leads through the TCP port, where clients have to prove who they are. The
// command() helper speaks the verbs directly, so tests see the raw result number.
class AdministrationTest : public testing::Test {
protected:
    AdministrationTest() {
        server.server().followSettings(u"C:\\storage\\server.opt");
        // Port 0 lets the system choose a free one; overNetwork() asks the server for it
        // afterwards.
        EXPECT_EQ(server.server().listenTcp(0), Rc());
        EXPECT_EQ(
            owner.open(server.commInfo(), {.sessionType = sessionType::adminGeneral, .administrator = true}),
            Rc());
    }
    CommInfo overNetwork() {
        CommInfo info;
        info.method = CommMethod::tcpip;
        info.tcp.serverAddress = "127.0.0.1";
        info.tcp.port = server.server().port();
        info.largeVerbs = true;
        return info;
    }
    enum class Commit : bool { no, yes };
    // Its result; -1 when the server has ended the session. What it says stands in `said`.
    int command(StorageTestClient& client, std::string_view text, Commit commit = Commit::yes,
                bool confirm = false) {
        verb::AdmCmd command;
        Secret field{text};
        // A session with a key expects the command encrypted, as the server decrypts it then.
        // Without a key the field goes out as typed.
        if (!client.sessionKey.empty()) {
            EXPECT_EQ(sessionCipher(CipherMode::encrypt, client.cipherType, client.sessionKey,
                                    Secret(text).revealBytes(), field),
                      Rc());
        }
        command.command = field;
        command.impliedCommit = commit == Commit::yes;
        command.confirmation = confirm;
        said.clear();
        if (send(client.line, command).failed() || client.line.flushVerbs().failed()) return -1;
        while (true) {
            Received<verb::AdmCmdResp> answer;
            if (receive(client.line, answer).failed()) return -1;
            said.append(answer->piece.begin(), answer->piece.end());
            // The answer ends with seven bytes: 0xFF, the result with its high byte first, and
            // four zeros. For result 12 they are FF 00 0C 00 00 00 00, and 0 << 8 | 12 gives 12.
            // Pieces are joined before the test, since the end may be split between two verbs.
            if (said.size() >= 7 && said[said.size() - 7] == '\xFF' &&
                said.ends_with(std::string_view("\0\0\0\0", 4)))
                return static_cast<unsigned char>(said[said.size() - 6]) << 8 |
                       static_cast<unsigned char>(said[said.size() - 5]);
        }
    }
    bool says(std::string_view text) const { return said.find(text) != std::string::npos; }

    TestProcess process;
    TestStorageServer server;
    StorageTestClient owner;
    std::string said;
};

// A node without the right gets the same return code as a name that doesn't exist, so the answer
// doesn't tell which nodes there are. Once the right is given, a wrong password has its own code.
TEST_F(AdministrationTest, isForAdministratorsAlone) {
    struct {
        const char* what;
        StorageTestUser who;
        Rc rc;
    } const cases[] = {
        {"a node", {.sessionType = sessionType::adminGeneral, .administrator = true}, rc::nodeUnknown},
        {"nobody",
         {.node = u"NOBODY", .sessionType = sessionType::adminGeneral, .administrator = true},
         rc::nodeUnknown},
        {"one that registers",
         {.node = u"NOBODY", .sessionType = sessionType::openRegistration, .administrator = true},
         51},
        {"one of another kind", {.sessionType = sessionType::general, .administrator = true}, 51},
    };
    // A new client for each case, so that no state of a refused session reaches the next one.
    for (const auto& c : cases) EXPECT_EQ(StorageTestClient().open(overNetwork(), c.who), c.rc) << c.what;

    EXPECT_EQ(command(owner, "update node testnode administrator=yes"), 0) << said;
    StorageTestClient administrator;
    EXPECT_EQ(StorageTestClient().open(
                  overNetwork(),
                  {.password = "wrong", .sessionType = sessionType::adminGeneral, .administrator = true}),
              rc::authenticationFailure);
    ASSERT_EQ(
        administrator.open(overNetwork(), {.sessionType = sessionType::adminGeneral, .administrator = true}),
        Rc());
    EXPECT_EQ(command(administrator, "query node"), 0);
    EXPECT_TRUE(says("TESTNODE"));
    // The session of the administrator stays open; the next command shows that the right is
    // checked per command and not just at sign-on.
    EXPECT_EQ(command(owner, "update node testnode administrator=no"), 0);
    EXPECT_EQ(command(administrator, "query node"), 12) << "its right was taken back";

    // A node gives no commands, and an administrator touches no backups.
    StorageTestClient node;
    ASSERT_EQ(node.open(overNetwork()), Rc());
    // Here the server ends the session, which is why it is -1 and not the 12 that a former
    // administrator gets.
    EXPECT_EQ(command(node, "query node"), -1);
    // begin() succeeds on the client's side; the refusal shows when end() waits for the server's
    // answer.
    EXPECT_EQ(owner.begin(), Rc());
    EXPECT_EQ(owner.end(), -1);
}

TEST_F(AdministrationTest, seesNamesOfClientsWithoutOrdersForItsTerminal) {
    StorageTestClient node;
    ASSERT_EQ(node.open(server.commInfo()), Rc());
    // U+009B begins a terminal's control sequence and U+202E turns the direction of writing; both
    // must come out as a question mark. The plain ~ is kept but gets a backslash in front.
    EXPECT_NE(node.addFileSpace(u"f\u009B2J\u202Es~"), 0U);
    EXPECT_EQ(command(owner, "query filespace"), 0);
    EXPECT_TRUE(says("f?2J?s\\~")) << said;
}

// A server has room for as many sessions as it may open files for.
class SmallProcess {
protected:
    // Lowers just the soft limit. The hard one stays, so the destructor may raise the soft one
    // again without special rights.
    SmallProcess() {
        EXPECT_EQ(getrlimit(RLIMIT_NOFILE, &before_), 0);
        rlimit small = before_;
        small.rlim_cur = 256;
        EXPECT_EQ(setrlimit(RLIMIT_NOFILE, &small), 0);
    }
    ~SmallProcess() { (void)setrlimit(RLIMIT_NOFILE, &before_); }

private:
    rlimit before_{};
};
// The order of the bases matters: the limit must be in force before AdministrationTest builds its
// server, and it is put back after the server is gone, since bases are destroyed in reverse.
class CrowdedServer : private SmallProcess, public AdministrationTest {};

// Forty new nodes fill the server while their sessions stay open. A node that was there two days
// before, and then an administrator, must still get in and be served.
TEST_F(CrowdedServer, hasPlacesForKnownNodesAndAdministrators) {
    WrongClock clock;
    // Two days back, 172,800 seconds, so that the node's first session and its backup lie well in
    // the past when the crowd comes.
    clock.ahead = -2 * 24 * 60 * 60;
    std::uint32_t fs = 0;
    {
        // The block ends this session before the clock is set right, so it takes up no place
        // later.
        StorageTestClient known;
        ASSERT_EQ(known.open(overNetwork()), Rc());
        fs = known.addFileSpace(u"fs");
        ASSERT_EQ(known.store(fs, u"\\", u"old", "of that day"), 0);
    }
    clock.ahead = 0;
    EXPECT_EQ(command(owner, "query node"), 0);
    EXPECT_FALSE(says("Yes")) << "nobody is new";

    // A deque leaves its elements where they are when it grows, so open sessions aren't moved.
    // They live to the end of the test, which keeps the server crowded.
    std::deque<StorageTestClient> crowd;
    for (int i = 0; i < 40; ++i) {
        const std::u16string name = u"NEW" + toUtf16(std::to_string(i));
        ASSERT_EQ(server.server().registerNode(name, Secret("x")), Rc());
        StorageTestClient& one = crowd.emplace_back();
        ASSERT_EQ(one.open(overNetwork(), {.node = name, .password = "x"}), Rc());
        // Signing on succeeds for all forty; whether there is a place shows with the first verb.
        // Those that got one also begin a transaction and leave it open.
        Received<verb::Ping> pong;
        if (ask(one.line, verb::Ping(), pong).failed()) continue;  // no place for it
        (void)one.begin();
        (void)one.line.flushVerbs();
    }
    EXPECT_EQ(command(owner, "query node"), 0);
    EXPECT_TRUE(says("Yes"));

    StorageTestClient known;
    ASSERT_EQ(known.open(overNetwork()), Rc());
    EXPECT_EQ(known.store(fs, u"\\", u"today", "of today"), 0);
    std::vector<std::uint64_t> ids;
    // Looks up the names in this order so that the ids, and with them the contents below, come
    // back as old and then today.
    for (const char16_t* const name : {u"old", u"today"})
        for (const FoundObject& found : known.find(fs, u"\\", name)) ids.push_back(found.id);
    EXPECT_EQ(known.retrieve(ids), (std::vector<std::string>{"of that day", "of today"}));

    ASSERT_EQ(command(owner, "update node testnode administrator=yes"), 0);
    StorageTestClient administrator;
    ASSERT_EQ(
        administrator.open(overNetwork(), {.sessionType = sessionType::adminGeneral, .administrator = true}),
        Rc());
    EXPECT_EQ(command(administrator, "query node"), 0);
}

// Follows one node from its lock to its removal. Each step needs the one before: the file space
// has to go before the node can, and the node has to go before its open session ends.
TEST_F(AdministrationTest, locksNodesAndForgetsThem) {
    EXPECT_EQ(command(owner, "update node testnode lock=yes"), 0);
    EXPECT_EQ(StorageTestClient().open(overNetwork()), 61);
    // Single quotes let the password hold a blank and a double quote; the sign-on below proves
    // that neither was lost or changed.
    EXPECT_EQ(command(owner, "update node testnode lock=no password='a \"b'"), 0);
    StorageTestClient node;
    ASSERT_EQ(node.open(overNetwork(), {.password = "a \"b"}), Rc());
    const std::uint32_t fs = node.addFileSpace(u"fs");
    EXPECT_EQ(node.store(fs, u"\\", u"a", "content"), 0);
    EXPECT_EQ(command(owner, "query occupancy"), 0);
    EXPECT_TRUE(says("Backup"));

    EXPECT_EQ(command(owner, "remove node testnode"), 12) << "it has backups";
    // With confirm set the deletion is tried and undone, and confirmationWanted comes back. The
    // same command without it, further down, really deletes.
    EXPECT_EQ(command(owner, "delete filespace testnode fs", Commit::yes, true), confirmationWanted);
    EXPECT_EQ(node.fileSpace(u"fs"), fs) << "nobody has said yes";
    EXPECT_EQ(command(owner, "delete filespace testnode other"), 12);
    EXPECT_EQ(command(owner, "delete filespace testnode fs"), 0);
    EXPECT_EQ(node.fileSpace(u"fs"), 0u);
    EXPECT_EQ(command(owner, "remove node testnode"), 0);
    // What still acts for the old node never acts for a new one.
    EXPECT_EQ(command(owner, "register node next password=x"), 0);
    ReceivedVerb none;
    EXPECT_TRUE(node.line.receiveVerb(none).failed()) << "its session has ended";
    // The result 8 means that nothing was found: the new node exists but has taken over no file
    // space.
    EXPECT_EQ(command(owner, "query filespace next"), 8);
}

// Commands sent with Commit::no wait in the session, and each is judged with those before it in
// effect.
TEST_F(AdministrationTest, carriesOutWhatBelongsTogetherOrNothing) {
    EXPECT_EQ(command(owner, "register node a password=x", Commit::no), 0);
    EXPECT_EQ(command(owner, "update node a lock=yes", Commit::no), 0) << "it knows what came before";
    // Fails because of the first, uncommitted registration. A failed command isn't kept, so it
    // doesn't spoil the commit below.
    EXPECT_EQ(command(owner, "register node a password=x", Commit::no), 12);
    EXPECT_EQ(command(owner, "query node a"), 0) << "it sees what it has done";
    // Puts a change of the settings file into the same commit as the changes of the catalogue.
    EXPECT_EQ(command(owner, "update class mine versions=1 deleted=1 extradays=1 onlydays=1", Commit::no), 0);
    EXPECT_EQ(command(owner, "commit"), 0);
    EXPECT_EQ(command(owner, "query node a"), 0);
    EXPECT_EQ(command(owner, "query class mine"), 0);
    EXPECT_EQ(command(owner, "register node b password=x", Commit::no), 0);
    EXPECT_EQ(command(owner, "rollback"), 0);
    // Nothing is pending after the rollback, so this commit succeeds without doing anything; had b
    // survived, it would be stored now and the query would find it.
    EXPECT_EQ(command(owner, "commit"), 0);
    EXPECT_EQ(command(owner, "query node b"), 8);
}

// Covers the parser and the checks of the commands themselves. Words may be shortened as long as
// they stay clear: "q n" is enough for query node, while "re" fits both register and remove and is
// refused.
TEST_F(AdministrationTest, tellsWhatItDoesNotUnderstand) {
    struct {
        const char *typed, *said;
        int result;
    } const cases[] = {
        {"", "Which command", 12},
        {"query", "Say more", 12},
        {"re node x", "Say more", 12},
        {"dance", "There is no command", 12},
        {"remove node", "It is typed so", 12},
        {"query node a b", "It is typed so", 12},
        {"query node x=y", "There is no \"x=\"", 12},
        {"register node x", "Which password", 12},
        {"register node x password=", "1 to 64", 12},
        {"register node x* password=y", "without *", 12},
        {"update node nobody lock=yes", "There is no node NOBODY", 12},
        {"update node testnode lock=maybe", "yes or no", 12},
        {"update class standrad versions=3", "There is no class", 12},
        {"update class standard versions=0", "one version is kept", 12},
        {"update class standard versions=nolimit deleted=nolimit extradays=0 onlydays=0", "nolimit keeps",
         12},
        {"update class standard default=no", "another class", 12},
        {"update class \"two words\" versions=1 deleted=1 extradays=1 onlydays=1", "without blanks", 12},
        {"q n test*", "TESTNODE", 0},
        {"help update", "update class", 0},
    };
    for (const auto& c : cases) {
        // Uses the default Commit::yes, so no case leaves a pending change that could alter the
        // next one.
        EXPECT_EQ(command(owner, c.typed), c.result) << c.typed;
        EXPECT_TRUE(says(c.said)) << c.typed << ": " << said;
    }
}

// --- The settings file ---

class SettingsFile : public testing::Test {
protected:
    // The members stand in the order they depend on: the process provides the machine whose files
    // are used, and the settings are built on the store.
    void write(std::string_view text) { process.machine.write("server.opt", text); }
    // Reads the third number of the first CLASS line, which makes it easy to tell from outside
    // which text is in force.
    std::uint16_t extraDays() const { return settings.current()->policy.classes.front().backup->retainExtra; }

    TestProcess process;
    ObjectStore store{u"C:\\storage", 1 << 20};
    SettingsInForce settings{store, {}};
};

TEST_F(SettingsFile, comesIntoForceOnceItIsSettled) {
    write("CLASS STANDARD 1 1 30 1\n");
    settings.follow(u"C:\\server.opt");
    EXPECT_EQ(extraDays(), 60) << "who starts the server has read it";
    write("CLASS STANDARD 1 1 40 1\n");
    settings.lookAtFile();
    EXPECT_EQ(extraDays(), 60) << "somebody may still write";
    // This look finds the same text as the one before, and so it is taken up.
    settings.lookAtFile();
    EXPECT_EQ(extraDays(), 40);
    write("");
    settings.lookAtFile();
    // Even a second look at the unchanged empty file doesn't put it in force; the last good
    // settings stay.
    settings.lookAtFile();
    EXPECT_EQ(extraDays(), 40) << "a full disk has cut it";
    // The fourth number is missing, so the line can't be read and 40 stays in force.
    write("CLASS STANDARD 1 1 50\n");
    settings.lookAtFile();
    settings.lookAtFile();
    EXPECT_EQ(extraDays(), 40) << "it has a mistake";
    // With a mistake in the file nothing is written to it, so the text that somebody still has to
    // correct survives unchanged.
    EXPECT_EQ(settings.writeClasses(settings.current()->policy, {u"STANDARD"}), rc::optionInvalid);
    EXPECT_EQ(process.machine.read("server.opt"), "CLASS STANDARD 1 1 50\n");
}

// Rewriting one class must leave other lines as they were typed, including the comment, the small
// letters and TXNGROUPMAX in the middle. The line of class one changes in just one point: it loses
// its "default", because TWO becomes the default class.
TEST_F(SettingsFile, keepsWhatPeopleHaveWritten) {
    write("* mine\nclass one 1 1 1 1 default\nARCHIVE ONE 9\nTXNGROUPMAX 5\nCLASS TWO 2 2 2 2");
    settings.follow(u"C:\\server.opt");
    StorageSettings now;
    std::u16string problem;
    // Reads the file separately and changes that copy, so the settings in force stay as they are
    // until takeUpWritten().
    ASSERT_EQ(readStorageSettings(u"C:\\server.opt", now, problem), Rc());
    MgmtClass two = now.policy.classes.back();
    two.backup->retainExtra = noLimit;
    setClass(now.policy, two, true);
    ASSERT_EQ(settings.writeClasses(now.policy, {u"TWO"}), Rc());
    // The last line had no line break at its end and gets one, and the ARCHIVE line for TWO is
    // added behind it.
    EXPECT_EQ(process.machine.read("server.opt"),
              "* mine\nclass one 1 1 1 1\nARCHIVE ONE 9\nTXNGROUPMAX 5\nCLASS TWO 2 2 NOLIMIT 2 DEFAULT\n"
              "ARCHIVE TWO 365\n");
    ASSERT_EQ(settings.takeUpWritten(), Rc());
    EXPECT_EQ(settings.current()->policy.defaultClassName, u"TWO");
    EXPECT_EQ(settings.current()->txnGroupLimit, 5);
}

// Without a DEFAULT mark on a line, the class that is named DEFAULT is the default here, though it
// isn't the first. An explicit choice of STANDARD must win over that name after the file is
// written and read again.
TEST_F(SettingsFile, hasTheDefaultThatWasChosenLast) {
    write("CLASS STANDARD 9 9 300 300\nCLASS DEFAULT 2 1 5 5\nLANFREE STANDARD");
    settings.follow(u"C:\\server.opt");
    ASSERT_EQ(settings.takeUpWritten(), Rc());
    EXPECT_EQ(settings.current()->policy.defaultClassName, u"DEFAULT");
    PolicySet policy = settings.current()->policy;
    const MgmtClass standard = policy.classes.front();
    // A copy of the class carries its LANFREE mark, so setting it again as the default must not
    // lose the mark.
    ASSERT_TRUE(standard.backup->lanFree);
    setClass(policy, standard, true);
    ASSERT_EQ(settings.writeClasses(policy, {u"STANDARD"}), Rc());
    ASSERT_EQ(settings.takeUpWritten(), Rc());
    EXPECT_EQ(settings.current()->policy.defaultClassName, u"STANDARD");
    EXPECT_TRUE(settings.current()->policy.classes.front().backup->lanFree);

    // Has no CLASS line, so writing STANDARD puts its line behind the LANFREE one. Reading must
    // then still join the two, whichever comes first.
    write("LANFREE STANDARD\n");
    ASSERT_EQ(settings.takeUpWritten(), Rc());
    ASSERT_EQ(settings.writeClasses(settings.current()->policy, {u"STANDARD"}), Rc());
    ASSERT_EQ(settings.takeUpWritten(), Rc());
    EXPECT_TRUE(settings.current()->policy.classes.front().backup->lanFree) << "in front of its line";
}

}  // namespace
}  // namespace zar
