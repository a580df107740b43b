#include "c2c/file_transfer.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <map>

#include "c2c/agent.h"
#include "c2c/remote_files.h"
#include "session/test_server.h"
#include "wire/client_contact_verbs.h"
#include "wire/data_verbs.h"

namespace zar {
namespace {

struct NoWork : AgentWork {
    Rc backUp(const AgentVisitor&, const AgentBackup&, AgentReport&, int&) override { return rc::notOffered; }
    Rc restore(const AgentVisitor&, const AgentRestore&, AgentReport&, int&) override {
        return rc::notOffered;
    }
    Rc queryWriters(AgentReport&) override { return rc::notOffered; }
    Rc query(const AgentQuery&, AgentReport&) override { return rc::notOffered; }
    AgentState state() override { return {}; }
    std::vector<std::u16string> openFolders() override { return {u"C:\\open"}; }
    void stop() override {}
};

class FileTransfer : public testing::Test {
protected:
    FileTransfer() {
        machine().write("open/here", "old");
        machine().write("closed/secret", "closed");
        std::filesystem::create_symlink("../closed/secret", machine().linuxPath("open/way-out"));
        std::filesystem::create_directory_symlink("../closed", machine().linuxPath("open/closed"));
        EXPECT_EQ(session_.line().open(server_.info()), Rc());
        EXPECT_EQ(session_.signOn({{}, 0, {u"anna", true}, Secret(std::string_view("word"))}), Rc());
    }
    TestMachine& machine() { return process_.machine; }
    CommObject& line() { return session_.line(); }

    TestProcess process_;
    NoWork work_;
    AgentDoor door_{[] { return AgentFacts(); },
                    [](const AgentVisitor&) { return Secret(std::string_view("word")); }, 0};
    TestServer server_{Way::inProcess, [this](CommObject& line) { serveVisitor(line, door_, work_); }};
    AgentSession session_;
};

TEST_F(FileTransfer, bringsEveryByteThereAndBack) {
    for (const std::size_t size : {0, 1, 32764, 32765, 3'000'000}) {
        std::string content(size, '\0');
        for (std::size_t i = 0; i < size; ++i) content[i] = static_cast<char>(i * i >> 7);
        machine().write("sent", content);
        ASSERT_EQ(icFileDataPut(line(), u"C:\\sent", "C:\\open\\there"), Rc()) << size;
        EXPECT_EQ(machine().read("open/there"), content) << size;
        ASSERT_EQ(icFileDataGet(line(), "C:\\open\\there", u"C:\\back"), Rc()) << size;
        EXPECT_EQ(machine().read("back"), content) << size;
    }
}

TEST_F(FileTransfer, staysInTheFoldersThatAreOpen) {
    machine().write("mine", "mine");
    for (const char* path : {"C:\\closed\\secret", "C:\\open\\..\\closed\\secret", "C:\\open\\way-out",
                             "C:\\open\\closed\\secret", "C:\\openly", "secret", "",
                             "C:\\open\\missing\\..\\..\\closed\\secret"}) {
        EXPECT_EQ(icFileDataGet(line(), path, u"C:\\mine"), rc::accessDenied) << path;
        EXPECT_EQ(icFileDataPut(line(), u"C:\\mine", path), rc::accessDenied) << path;
    }
    EXPECT_EQ(machine().read("closed/secret"), "closed");
    EXPECT_EQ(machine().read("mine"), "mine");
    EXPECT_EQ(listRemoteFolder(line(), "C:\\open\\closed", {}), rc::accessDenied);
}

TEST_F(FileTransfer, aFailureLeavesBothSidesAsTheyWere) {
    machine().write("mine", "mine");
    EXPECT_EQ(icFileDataPut(line(), u"C:\\missing", "C:\\open\\here"), Rc(110));
    EXPECT_EQ(icFileDataGet(line(), "C:\\open\\missing", u"C:\\mine"), rc::notFound);
    // A sender that gives up in the middle.
    verb::IcPerformAction action;
    action.actionType = verb::IcPerformAction::takeFile;
    action.fileName = std::u16string_view(u"C:\\open\\here");
    verb::Data data;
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

    EXPECT_EQ(machine().read("open/here"), "old");
    EXPECT_EQ(machine().read("mine"), "mine");
    EXPECT_EQ(icFileDataGet(line(), "C:\\open\\here", u"C:\\mine"), Rc());  // the line goes on
}

TEST_F(FileTransfer, listsAFolder) {
    machine().write("open/\xC3\xA4 b:c", std::string(70000, 'x'));
    std::map<std::string, std::uint64_t> sizes;
    ASSERT_EQ(
        listRemoteFolder(line(), "C:\\open", [&](const RemoteFile& file) { sizes[file.name] = file.size; }),
        Rc());
    EXPECT_EQ(sizes.size(), 4u);
    EXPECT_EQ(sizes["\xC3\xA4 b:c"], 70000u);
    EXPECT_EQ(sizes["here"], 3u);
    EXPECT_EQ(listRemoteFolder(line(), "C:\\open\\none", {}), rc::pathNotFound);
}

}  // namespace
}  // namespace zar
