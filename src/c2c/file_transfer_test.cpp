/*
 * Runs whole-file transfers against an agent that serves in this process on a folder tree of the
 * test's own, where links and a closed subfolder try to lead out of the one open folder. Most
 * tests go through the client calls; those that need to stop, abort or change something midway
 * send the verbs themselves, always a begin, the action, then Data until an end verb whose reason
 * tells the outcome. The agent asks the work object for its open folders, so a test can close them
 * while a file travels. The last test adds a server peer and sends files on behalf of another
 * node.
 */
#include "c2c/file_transfer.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <map>

#include "base/codes.h"
#include "c2c/agent.h"
#include "c2c/codes.h"
#include "c2c/node_files.h"
#include "c2c/remote_files.h"
#include "filedata/codes.h"
#include "localdb/codes.h"
#include "options/codes.h"
#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "reduction/cipher.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/password_cipher.h"
#include "session/test_peer.h"
#include "wire/client_contact_verbs.h"
#include "wire/data_verbs.h"
#include "wire/proxy_verbs.h"
#include "wire/vm_file_verbs.h"

namespace zar {
namespace {

// Stands in for the agent's real work: backup, restore and queries are refused, so that only the
// folders it names bear on a transfer.
struct NoWork : AgentWork {
    Rc backUp(const AgentVisitor&, const AgentBackup&, AgentReport&, int&) override { return rc::notOffered; }
    Rc restore(const AgentVisitor&, const AgentRestore&, AgentReport&, int&) override {
        return rc::notOffered;
    }
    Rc queryWriters(AgentReport&, std::vector<FoundComponent>&) override { return rc::notOffered; }
    Rc query(const AgentQuery&, AgentReport&) override { return rc::notOffered; }
    AgentState state() override { return {}; }
    // All of C:\open is reachable except C:\open\others within it. Once closed, the empty result
    // leaves no folder open at all.
    OpenFolders openFolders(const AgentVisitor&) override {
        if (isClosed) return {};
        return {{u"C:\\open"}, {u"C:\\open\\others"}};
    }
    void stop() override {}

    // Set by a test while the agent may be asking for the folders of a transfer under way, hence
    // atomic.
    std::atomic<bool> isClosed{false};
};

class FileTransfer : public testing::Test {
protected:
    // Both links are relative to the folder they lie in, so from open they lead to closed beside
    // it. EXPECT is used since an ASSERT can't return from a constructor.
    FileTransfer() {
        machine().write("open/here", "old");
        machine().write("closed/secret", "closed");
        machine().write("open/others/secret", "closed");
        machine().write("open/others2", "mine");
        std::filesystem::create_symlink("../closed/secret", machine().linuxPath("open/way-out"));
        std::filesystem::create_directory_symlink("../closed", machine().linuxPath("open/closed"));
        EXPECT_EQ(call(session_), Rc());
    }
    TestMachine& machine() { return process_.machine; }
    CommObject& line() { return session_.line(); }
    // The line has to be open before the sign-on. The password must be the word that the door
    // below gives out.
    Rc call(AgentSession& agent) {
        if (const Rc rc = agent.line().open(server_.info()); rc.failed()) return rc;
        return agent.signOn({{}, 0, {u"anna", true}, Secret(std::string_view("word"))});
    }

    // The order of these members matters: the server's handler uses the door and the work, so both
    // are made before it. The session, declared last, is destroyed first.
    TestProcess process_;
    NoWork work_;
    AgentDoor door_{[] { return AgentFacts(); },
                    [](const AgentVisitor&) { return Secret(std::string_view("word")); }, 0};
    TestServer server_{Way::inProcess, [this](CommObject& line) { serveVisitor(line, door_, work_); }};
    AgentSession session_;
};

TEST_F(FileTransfer, bringsEveryByteThereAndBack) {
    // An empty file has to arrive as an empty file, and the largest has to be put together from
    // many pieces.
    for (const std::size_t size : {0, 1, 32764, 32765, 3'000'000}) {
        std::string content(size, '\0');
        // The shift comes after the multiplication: byte 11 is 121 >> 7 = 0, byte 12 is 144 >> 7 =
        // 1 and byte 128 is 16384 >> 7 = 128, so zeros and values above 127 both occur.
        for (std::size_t i = 0; i < size; ++i) content[i] = static_cast<char>(i * i >> 7);
        machine().write("sent", content);
        ASSERT_EQ(icFileDataPut(line(), u"C:\\sent", "C:\\open\\there"), Rc()) << size;
        EXPECT_EQ(machine().read("open/there"), content) << size;
        ASSERT_EQ(icFileDataGet(line(), "C:\\open\\there", u"C:\\back"), Rc()) << size;
        EXPECT_EQ(machine().read("back"), content) << size;
    }
}

// The refused names leave by "..", by links, by a component that doesn't exist and by mixed
// separators. C:\openly only shares its first letters with the open folder, and "secret" and the
// empty name are no full paths. Each is tried in both directions.
TEST_F(FileTransfer, staysInTheFoldersThatAreOpen) {
    machine().write("mine", "mine");
    for (const char* path :
         {"C:\\closed\\secret", "C:\\open\\..\\closed\\secret", "C:\\open\\way-out",
          "C:\\open\\closed\\secret", "C:\\open\\others\\secret", "C:\\openly", "secret", "",
          "C:\\open\\missing\\..\\..\\closed\\secret", "C:\\open\\a/../../closed/secret"}) {
        EXPECT_EQ(icFileDataGet(line(), path, u"C:\\mine"), rc::accessDenied) << path;
        EXPECT_EQ(icFileDataPut(line(), u"C:\\mine", path), rc::accessDenied) << path;
    }
    // A refused put must not have touched the target, nor a refused get the local file that it
    // would have replaced.
    EXPECT_EQ(machine().read("closed/secret"), "closed");
    EXPECT_EQ(machine().read("mine"), "mine");
    for (const char* const folder : {"C:\\open\\closed", "C:\\open\\others"})
        EXPECT_EQ(listRemoteFolder(line(), folder, {}), rc::accessDenied) << folder;
    // Closing others must not close others2: names are compared as whole components, not by their
    // beginning.
    EXPECT_EQ(icFileDataGet(line(), "C:\\open\\others2", u"C:\\mine"), Rc());
}

// Each client has a fence of its own, which stands when the first one has ended.
TEST_F(FileTransfer, fencesOfSeveralClientsStandByThemselves) {
    std::filesystem::create_directories(machine().linuxPath("srv/exchange"));
    for (const char16_t* const folder : {u"C:\\srv\\exchange", u"C:\\srv", u"C:\\"}) {
        const OpenFolders open{{folder}};
        // The list is taken once with no fence standing and again while the first one does. If
        // that fence changed the answer, a second client would be fenced differently. The folders
        // go from a nested one out to the whole drive.
        const std::vector<std::string> alone = fencedFolders(open);
        ASSERT_EQ(alone.size(), 1u);
        const Fences first(alone);
        EXPECT_EQ(fencedFolders(open), alone);
    }
}

TEST_F(FileTransfer, aFailureLeavesBothSidesAsTheyWere) {
    machine().write("mine", "mine");
    const char left[] = "open/.zar-99999999-1600000000-1";  // by a process that was killed
    machine().write(left, "half");
    // The leftover lies in the folder that this put writes to, and a successful transfer there has
    // to clear it away.
    EXPECT_EQ(icFileDataPut(line(), u"C:\\mine", "C:\\open\\new"), Rc());
    EXPECT_FALSE(std::filesystem::exists(machine().linuxPath(left)));
    // Here the sender can't open its own file, and in the next line the agent has none to send. In
    // both cases the file at the receiving end exists already and must keep its content.
    EXPECT_EQ(icFileDataPut(line(), u"C:\\missing", "C:\\open\\here"), Rc(110));
    EXPECT_EQ(icFileDataGet(line(), "C:\\open\\missing", u"C:\\mine"), rc::notFound);
    // A sender that gives up in the middle.
    verb::IcPerformAction action;
    action.appType = verb::IcPerformAction::files;
    action.actionType = verb::IcPerformAction::takeFile;
    action.fileName = std::u16string_view(u"C:\\open\\here");
    verb::Data data;
    // These 100 bytes reach the agent before the abort. It must drop them and answer with the
    // sender's own reason, 12.
    const std::vector<std::uint8_t> half(100);
    data.data = half;
    verb::DiEndTxn end;
    end.vote = Vote::abort;
    end.reason = 12;
    ASSERT_EQ(send(line(), verb::DiBeginTxn()), Rc());
    ASSERT_EQ(send(line(), action), Rc());
    ASSERT_EQ(send(line(), data), Rc());
    Received<verb::DiEndTxn> answer;
    ASSERT_EQ(ask(line(), end, answer), Rc());
    EXPECT_EQ(answer->reason, 12);

    // The agent has answered the end by now, so whatever it does to the file has been done.
    EXPECT_EQ(machine().read("open/here"), "old");
    EXPECT_EQ(machine().read("mine"), "mine");
    EXPECT_EQ(icFileDataGet(line(), "C:\\open\\here", u"C:\\mine"), Rc());  // the line goes on
}

// What was secret stays so, and holes take no room.
TEST_F(FileTransfer, aNewFileIsNoMoreOpenThanThere) {
    // The expected modes below depend on this mask, which holds for the whole process and so for
    // the agent as well: 0666 without 0022 is 0644.
    const mode_t before = umask(0022);
    const std::string here = machine().linuxPath("sent"), there = machine().linuxPath("open/there"),
                      back = machine().linuxPath("back");
    machine().write("sent", "secret");
    const auto modeOf = [](const std::string& file) {
        struct stat facts {};
        EXPECT_EQ(stat(file.c_str(), &facts), 0) << file;
        return facts.st_mode & 07777;
    };
    // A right of the group that others lack does not come along, so 0640 arrives as 0600, while
    // 0644 stays whole. The set-user-ID bit is dropped: 04755 arrives as 0755.
    const struct {
        mode_t sent, arrived;
    } cases[] = {{0600, 0600}, {0644, 0644}, {0755, 0755}, {0666, 0644}, {0640, 0600}, {04755, 0755}};
    for (const auto& c : cases) {
        // Both targets must be new in each round, since a file that is there already keeps its own
        // rights, as the steps after the loop show.
        std::filesystem::remove(there);
        std::filesystem::remove(back);
        ASSERT_EQ(chmod(here.c_str(), c.sent), 0);
        ASSERT_EQ(icFileDataPut(line(), u"C:\\sent", "C:\\open\\there"), Rc());
        EXPECT_EQ(modeOf(there), c.arrived) << std::oct << c.sent;
        // The copy may have arrived with fewer rights than were sent, so the way back has to start
        // from the full mode again.
        ASSERT_EQ(chmod(there.c_str(), c.sent), 0);
        ASSERT_EQ(icFileDataGet(line(), "C:\\open\\there", u"C:\\back"), Rc());
        EXPECT_EQ(modeOf(back), c.arrived) << std::oct << c.sent;
    }
    // The source still has 04755 from the last round, but the existing target's 0640 counts.
    ASSERT_EQ(chmod(back.c_str(), 0640), 0);  // whoever reads it may do so on
    ASSERT_EQ(icFileDataGet(line(), "C:\\open\\there", u"C:\\back"), Rc());
    EXPECT_EQ(modeOf(back), 0640U);
    // Of an existing target's rights the set-ID bits alone are lost: 06755 becomes 0755.
    ASSERT_EQ(chmod(there.c_str(), 06755), 0);  // what comes was not given those rights
    ASSERT_EQ(icFileDataPut(line(), u"C:\\sent", "C:\\open\\there"), Rc());
    EXPECT_EQ(modeOf(there), 0755U);
    std::filesystem::remove(back);
    std::filesystem::create_symlink("nowhere", back);  // a link that leads nowhere lets nobody read
    ASSERT_EQ(chmod(there.c_str(), 0600), 0);
    ASSERT_EQ(icFileDataGet(line(), "C:\\open\\there", u"C:\\back"), Rc());
    // stat follows links, so this would fail if the name still led nowhere. The rights are those
    // of the source, as for a new file.
    EXPECT_EQ(modeOf(back), 0600U);
    umask(before);

    constexpr std::uintmax_t size = 50'000'001;
    // Growing the six bytes of "secret" leaves a hole up to the end. The odd size makes the file
    // end in the middle of a block.
    std::filesystem::resize_file(here, size);
    ASSERT_EQ(icFileDataPut(line(), u"C:\\sent", "C:\\open\\there"), Rc());
    struct stat facts {};
    ASSERT_EQ(stat(there.c_str(), &facts), 0);
    EXPECT_EQ(static_cast<std::uintmax_t>(facts.st_size), size);
    // st_blocks counts units of 512 bytes, whatever the block size of the file system. Half of the
    // file's size is the limit, which a copy written out in full would exceed.
    EXPECT_LT(facts.st_blocks * 512, 25'000'000);  // some give more than is written
    EXPECT_EQ(machine().read("open/there"), machine().read("sent"));
}

// Its first half, or two halves of two days, would look like the file.
TEST_F(FileTransfer, aFileThatChangesOnItsWayDoesNotArrive) {
    const std::string there = machine().linuxPath("open/big");
    constexpr std::size_t size = 20'000'000;
    char* memory = nullptr;  // of a program that has the file in it
    // Bytes that were there at the start must not change, but more may follow them: appending
    // alone succeeds. The last case does both, so that growth can't hide the overwritten
    // beginning.
    const struct {
        const char* what;
        std::function<void()> change;
        Rc result;
    } cases[] = {
        {"cut", [&] { std::filesystem::resize_file(there, 5'000'000); }, rc::fileChanging},
        {"written over",
         [&] { std::fstream(there, std::ios::in | std::ios::out).seekp(19'000'000) << "new"; },
         rc::fileChanging},
        {"written over through memory", [&] { memory[size - 1] = 'n'; }, rc::fileChanging},
        {"written on", [&] { std::ofstream(there, std::ios::app) << "more"; }, rc::success},
        {"written over and on",
         [&] {
             std::fstream(there, std::ios::in | std::ios::out) << "new";
             std::ofstream(there, std::ios::app) << "more";
         },
         rc::fileChanging},
    };
    for (const auto& c : cases) {
        machine().write("open/big", std::string(size, 'x'));
        const Descriptor file(open(there.c_str(), O_RDWR | O_CLOEXEC));
        memory =
            static_cast<char*>(mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file.number(), 0));
        ASSERT_NE(memory, MAP_FAILED);
        // The page is written to before the transfer, so a later store through the mapping may go
        // without a page fault and leave the file's time as it was. The third case then can't be
        // noticed by the time alone.
        memory[size - 1] = 'm';
        // With a time an hour back, a write during the transfer gives a clearly different one.
        std::filesystem::last_write_time(
            there, std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
        verb::IcPerformAction action;
        action.appType = verb::IcPerformAction::files;
        action.actionType = verb::IcPerformAction::sendFile;
        action.fileName = std::u16string_view(u"C:\\open\\big");
        ASSERT_EQ(send(line(), verb::DiBeginTxn()), Rc());
        ASSERT_EQ(send(line(), action), Rc());
        ReceivedVerb received;
        verb::DiEndTxn end;
        // A first piece shows that the agent has opened the file and begun, so the change falls
        // into the transfer and not before it.
        ASSERT_EQ(line().receiveVerb(received), Rc());  // most of it has no room on the line yet
        c.change();
        while (received.read(end).failed()) ASSERT_EQ(line().receiveVerb(received), Rc());
        EXPECT_EQ(end.reason, c.result.number()) << c.what;
        munmap(memory, size);
    }
}

// Whoever is quick enough to begin could hold it open for days.
TEST_F(FileTransfer, aFolderThatIsClosedMeanwhileKeepsItsFiles) {
    const std::string there = machine().linuxPath("open/big");
    machine().write("open/big", std::string(20'000'000, 'x'));
    for (const std::uint8_t what : {verb::IcPerformAction::sendFile, verb::IcPerformAction::takeFile}) {
        // The round before has closed the folder, and the action must find it open to be let in at
        // all.
        work_.isClosed = false;
        verb::IcPerformAction action;
        action.appType = verb::IcPerformAction::files;
        action.actionType = what;
        action.fileName = std::u16string_view(u"C:\\open\\big");
        ASSERT_EQ(send(line(), verb::DiBeginTxn()), Rc());
        ASSERT_EQ(send(line(), action), Rc());
        ReceivedVerb received;
        verb::DiEndTxn end;
        if (what == verb::IcPerformAction::sendFile) {
            ASSERT_EQ(line().receiveVerb(received), Rc());
            work_.isClosed = true;
        } else {
            // It has begun once it reads: what there is no room for on the line waits for that.
            verb::Data piece;
            const std::vector<std::uint8_t> bytes(30000);
            piece.data = bytes;
            // That is 30,000,000 bytes, more than the line holds, so the last send can't return
            // before the agent has taken some of them.
            for (int count = 0; count < 1000; ++count) ASSERT_EQ(send(line(), piece), Rc());
            // Closing comes before the end verb, so the agent can't have put the new file in place
            // yet.
            work_.isClosed = true;
            ASSERT_EQ(send(line(), end), Rc());
            ASSERT_EQ(line().flushVerbs(), Rc());
        }
        do {
            ASSERT_EQ(line().receiveVerb(received), Rc());
        } while (received.read(end).failed());
        EXPECT_EQ(end.reason, rc::accessDenied.number()) << int{what};
        // Had the taken file arrived, it would have 30,000,000 bytes.
        EXPECT_EQ(std::filesystem::file_size(there), 20'000'000) << int{what};
    }
}

// Names are any bytes here; each comes as it is, and leads to its file.
TEST_F(FileTransfer, listsAFolder) {
    // Among these are names that Windows forbids or treats specially, such as CON, a colon or a
    // trailing dot, and bytes that are not valid UTF-8, such as FF FE.
    const std::string odd[] = {
        "\xC3\xA4 b:c", "a\\b", "a*?\"<>|", "\xFF\xFE", "line\nbreak",  " lead", "trail ",    "trail.", "...",
        "\xED\xA0\x80", "\x01", "-x",       "CON",      "\xEF\x80\xAA", "~",     "e\xCC\x81", "%s",     "$"};
    std::map<std::string, std::uint64_t> expected = {
        {"here", 3}, {"others", 0}, {"others2", 4}};  // links lead elsewhere
    for (const std::string& name : odd) {
        // The map grows by one with each name, so the sizes run 70003, 70004 and so on. A name
        // that led to another one's file would show by its size.
        const std::string content(70000 + expected.size(), 'x');
        machine().write("open/" + name, content);
        expected[name] = content.size();
    }
    std::map<std::string, std::uint64_t> sizes;
    const auto note = [&](const RemoteFile& file) {
        std::string name;
        EXPECT_TRUE(appendLinuxName(name, file.name));
        sizes[name] = file.size;
    };
    ASSERT_EQ(listRemoteFolder(line(), "C:\\open", note), Rc());
    EXPECT_EQ(sizes, expected);
    for (const std::string& name : odd) {
        EXPECT_EQ(icFileDataGet(line(), machine().linuxPath("open/" + name), u"C:\\back"), Rc()) << name;
        EXPECT_EQ(machine().read("back").size(), expected[name]) << name;
    }
    EXPECT_EQ(listRemoteFolder(line(), "C:\\open\\none", {}), rc::pathNotFound);
}

// The agent may read everything; who asks as a user sees what that one may.
TEST_F(FileTransfer, listsForAUserWhatThatOneMayRead) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    // Accepts "right" for any user, so that nobody signs on successfully and is stopped by the
    // rights of the folder alone.
    struct : LogonCheck {
        DWORD check(std::u16string_view, std::u16string_view, std::u16string_view password) override {
            return password == u"right" ? 0 : ERROR_LOGON_FAILURE;
        }
    } users;
    const Present<LogonCheck> present(users);
    // Everyone may pass through the outer folder, but open itself is left to its owner, which is
    // root here.
    chmod(machine().folder().c_str(), 0755);
    chmod(machine().linuxPath("open").c_str(), 0700);
    const struct {
        std::u16string user;
        std::string_view password;
        bool sees;
    } cases[] = {{u"root", "right", true}, {u"root", "wrong", false}, {u"nobody", "right", false}};
    for (const auto& c : cases) {
        verb::DiFLRGetDirEntries question;
        question.hl = std::u16string_view(u"C:\\open");
        question.userName = std::u16string_view(c.user);
        Secret password;
        ASSERT_EQ(sessionCipher(CipherMode::encrypt, cipher::aes128, session_.key(),
                                Secret(c.password).revealBytes(), password),
                  Rc());
        question.password.bytes = password.revealBytes();
        ASSERT_EQ(send(line(), verb::DiBeginTxn()), Rc());
        ASSERT_EQ(send(line(), question), Rc());
        ReceivedVerb received;
        verb::DiEndTxn end;
        // Any verb before the end is an entry of the folder. A refusal must come as the end alone,
        // with a reason other than 0.
        bool sees = false;
        while (line().receiveVerb(received).ok() && received.read(end).failed()) sees = true;
        EXPECT_EQ(sees, c.sees) << c.password;
        EXPECT_EQ(end.reason == 0, c.sees) << end.reason;
    }
}

// Whatever happens, the session then acts for the node that it acted for before.
TEST_F(FileTransfer, bringsTheFilesOfANodeToAnotherMachine) {
    TestPeer peer(Way::tcp);  // the agent listens in the process
    // Serves both proxy verbs. An end verb can't be read as a begin, so it is never refused; a
    // begin is refused for FOREIGN only.
    const TestPeer::Answer answer = [](TestPeer::Client& client, const ReceivedVerb& verb) {
        verb::ProxyNodeBegin begin;
        verb::ProxyNodeOpResp response;
        const bool refused =
            verb.read(begin).ok() && begin.targetNode.text(client.connection.text) == u"FOREIGN";
        response.opRc = refused ? 3 : 0;
        return send(client.connection, response);
    };
    peer.on<verb::ProxyNodeBegin>(answer);
    peer.on<verb::ProxyNodeEnd>(answer);
    const auto server = peer.session();
    const SessionNames& names = server->attr.names;
    server->attr.names.setAsNode(u"DIEGO");
    ASSERT_EQ(checkSession(*server, CheckFor::options), Rc());

    std::u16string actsFor;
    // Notes the node at the moment the agent is called, which is when the session should be acting
    // for the other one.
    const auto open = [&](AgentSession& agent) {
        actsFor = names.node();
        return call(agent);
    };
    const auto silent = [](AgentSession&) { return rc::refused; };
    const std::u16string here = u"C:\\open\\here", closed = u"C:\\closed\\secret";
    const struct {
        const char* what;
        std::u16string node;
        std::vector<std::u16string> files;
        C2C::Work open;
        Rc result;
    } cases[] = {
        {"a file", u"SHOP", {here}, open, {}},
        {"none", u"SHOP", {}, open, {}},
        {"one that may not come there", u"SHOP", {here, closed}, open, rc::filesNotSent},
        {"no agent", u"SHOP", {here}, silent, rc::filesNotSent},
        {"a node of others", u"FOREIGN", {here}, open, rc::filesNotSent},
        {"no name of a node", std::u16string(65, u'x'), {here}, open, rc::filesNotSent},
    };
    for (const auto& c : cases) {
        // Otherwise the node noted in an earlier round could pass for this one's.
        actsFor.clear();
        EXPECT_EQ(sendFilesOnC2C(*server, c.node, c.open, c.files), c.result) << c.what;
        if (c.result.ok()) {
            EXPECT_EQ(actsFor, c.node) << c.what;
        }
        // names refers to the session's own attributes, so this reads them as they are after the
        // call, also when it failed.
        EXPECT_EQ(names.node(), u"DIEGO") << c.what;
        EXPECT_EQ(checkSession(*server), Rc()) << c.what;
    }
    EXPECT_EQ(machine().read("open/here"), "old");
}

}  // namespace
}  // namespace zar
