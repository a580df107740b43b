// File servers that make images of themselves, and what the engine tells of their work.
#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include "base/codes.h"
#include "engine/test_engine.h"
#include "filedata/codes.h"
#include "folder_filer.h"
#include "image/nas/nas_domain.h"
#include "options/codes.h"
#include "runs.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/test_peer.h"
#include "system/codes.h"
#include "wire/filespace_verbs.h"
#include "wire/remote_op_verbs.h"

namespace zar {
namespace {

// How a server tells of an operation, question by question.
struct Told {
    OperationState state;
    std::uint64_t bytes = 0;
    std::uint8_t reason = 0;
    std::uint16_t askAgainAfter = 0;
};

class FileServers : public testing::Test {
protected:
    struct People : QzcStatusOutput {
        Rc ccOutputMsg(const QzcStatusBlock&, QzcTaskletMsg& message) override {
            ++heard[message.msgID];
            const auto* const failed = dynamic_cast<const QzcTaskletMsgFailed*>(&message);
            if (failed) failure = failed->failure;
            return rc::success;
        }
        std::map<TaskletMsgId, int> heard;
        Rc failure;
    };

    FileServers() {
        peer.functions.set(ServerFunction::nas, true);
        peer.on<verb::RemoteOpProgress>([this](TestPeer::Client& client, const ReceivedVerb&) {
            const Told& now = told[std::min(asked++, told.size() - 1)];
            verb::RemoteOpProgressResp answer;
            answer.verbVersion = 1;
            answer.bytesMoved = now.bytes;
            answer.status = static_cast<std::uint8_t>(now.state);
            answer.abortReasonCode = now.reason;
            answer.statusQryDelay = now.askAgainAfter;
            return send(client.connection, answer);
        });
        const auto hasNone = [](TestPeer::Client& client, const ReceivedVerb&) {
            return TestPeer::endQuery(client, Vote::commit, abortReason::noMatch);
        };
        peer.on<verb::FSQry>(hasNone);
        peer.on<verb::FSQryEnhanced>(hasNone);
        engine.machine().write("filer/volumes/docs/letter", "of today");
        session = new_SessionObject();
        session->attr.password = Secret("secret");
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
    }

    // The run's result. Why an object failed stands in `people`.
    Rc backUp(std::string_view fsName, RequestType type = RequestType::nas) {
        people = {};
        baSpec request = baInitSpec(fmNewFileSpec(fsName, "", ""), type);
        request.extras.get<NasRequest>().monitored = true;
        return runBackup(session, request, people);
    }
    Rc restore(std::string_view fsName, std::string_view destination) {
        people = {};
        auto spec = std::make_shared<restoreSpec>();
        spec->initSpec(*session, fmNewFileSpec(fsName, "", ""), fmNewFileSpec(destination, "", ""),
                       RestoreFunc::nasImage);
        spec->extras.get<NasRequest>() = {.monitored = true, .files = {u"/letter"}};
        return runRestore(session, spec, people);
    }

    TestEngine engine{"COMMMETHOD TSMEM\nNODENAME FRIDA\nNASNODENAME FILER\n"};
    TestPeer peer;
    std::vector<Told> told{{OperationState::completed, 100}};
    std::size_t asked = 0;
    FolderFiler filer{engine.machine().linuxPath("filer")};
    const LibraryInPlace library{u"filer.dll", filer.functions()};
    PluginTable table;
    const Present<PluginTable> present{table};
    std::shared_ptr<SessionObject> session;
    People people;
};

TEST_F(FileServers, makeImagesOfThemselvesAndTakeThemBack) {
    EXPECT_EQ(backUp("/docs"), Rc());
    EXPECT_EQ(people.failure, rc::pluginMissing);
    ASSERT_TRUE(table.add(u"filer.dll"));

    told = {{OperationState::waits}, {OperationState::waits}, {OperationState::completed, 100}};
    EXPECT_EQ(backUp("/docs"), Rc()) << engine.shown();
    EXPECT_EQ(people.failure, Rc());
    EXPECT_EQ(people.heard[TaskletMsgId::remoteOperation], 1);
    EXPECT_EQ(people.heard[TaskletMsgId::wait], 1);
    EXPECT_EQ(people.heard[TaskletMsgId::sent], 1);
    EXPECT_EQ(filer.send.operation, 13u);
    EXPECT_EQ(textIn(filer.send.hl) + textIn(filer.send.ll), u"/NAS/IMAGE");
    EXPECT_EQ(textIn(filer.send.fsType), u"WAFL");
    EXPECT_EQ(textIn(filer.send.nasNode), u"FILER");
    EXPECT_EQ(filer.send.capacity.low, 1000u);
    EXPECT_EQ(backUp("/docs", RequestType::nasDifferential), Rc());
    EXPECT_EQ(filer.send.operation, 14u);
    EXPECT_EQ(backUp("/none"), Rc());
    EXPECT_EQ(people.failure, rc::invalidFileSystem);

    engine.machine().write("filer/volumes/other/old", "");
    EXPECT_EQ(restore("/docs", "/other"), Rc()) << engine.shown();
    EXPECT_EQ(people.heard[TaskletMsgId::restored], 1);
    EXPECT_EQ(engine.machine().read("filer/volumes/other/letter"), "of today");
    EXPECT_EQ(filer.file, u"/letter");
    EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(filer.get.objectInfo), 5),
              std::string_view("info\0", 5));

    filer.capacity = filer.imageSize;  // it just fits
    EXPECT_EQ(restore("/docs", "/other"), Rc());
    --filer.capacity;
    EXPECT_EQ(restore("/docs", "/other"), Rc(4184));
    EXPECT_EQ(people.failure, Rc(4184));
    EXPECT_EQ(restore("/docs", "/none"), rc::invalidFileSystem);
    EXPECT_EQ(filer.opened, 0);
}

TEST_F(FileServers, areFollowedToTheirEnd) {
    using enum OperationState;
    const struct {
        std::vector<Told> told;
        Rc result;
        std::vector<int> waits;  // in seconds, between the questions
    } cases[] = {
        {{{running, 10, 0, 10}, {moves, 20, 0, 0}, {completed, 30}}, {}, {10, 1}},
        {{{prepares}, {finishes}, {aborted}}, rc::abortedByUser, {1, 1}},
        {{{failed, 5, 11}}, 11, {}},
        {{{failedAtServer, 5, 0}}, rc::systemError, {}},
    };
    for (const auto& one : cases) {
        told = one.told;
        asked = 0;
        struct Ear : OperationNews {
            std::optional<Rc> hear(const OperationProgress& progress, std::uint64_t moved) override {
                bytes += moved;
                return operationResult(progress);
            }
            bool isStopped() const override { return stopped; }
            std::uint64_t bytes = 0;
            bool stopped = false;
        } ear;
        std::vector<int> waits;
        std::size_t before = std::string::npos;
        const Pause pause = [&](std::chrono::milliseconds) {
            if (std::exchange(before, asked) != asked) waits.push_back(0);
            ++waits.back();
            return Rc();
        };
        EXPECT_EQ(monitorProcess(*session, {1, 2}, ear, pause), one.result);
        EXPECT_EQ(waits, one.waits);
        EXPECT_EQ(ear.bytes, one.told.back().bytes);
        ear.stopped = true;
        EXPECT_EQ(monitorProcess(*session, {1, 2}, ear, pause), rc::abortedByUser);
    }
}

TEST_F(FileServers, areSignedOnToByAdministrators) {
    ASSERT_TRUE(table.add(u"filer.dll"));
    Rc rc;
    const auto nas = new_NasObject(*session, rc);
    ASSERT_TRUE(nas) << rc.number();
    nas->admin = u"ANNA";
    nas->adminPassword = Secret("hidden");
    EXPECT_EQ(nas->nasSignOnAsAdmin(), rc::passwordExpired);
    EXPECT_EQ(session->attr.adminAuthority, 5);
    EXPECT_EQ(textIn(filer.signOn.adminPassword), u"hidden");
    EXPECT_EQ(textIn(filer.signOn.options), u"-IGNOREFAIL=YES -TAPEPROMPT=NO");

    nas->verifier.challengeA = {{1, 2, 3}, 3};
    nas->verifier.firstOnly = true;
    EXPECT_EQ(nas->nasSignonAuthEx(), Rc());
    EXPECT_EQ(nas->verifier.answerC.bytes[0], 3);
    EXPECT_EQ(nas->nasSoAuthResult(), Rc());
    EXPECT_EQ(nas->verifier.result.user.kind, 0);
    nas->verifier.firstOnly = false;
    EXPECT_EQ(nas->nasSoAuthResult(), Rc());
    EXPECT_EQ(nas->verifier.result.user.kind, 7);
    EXPECT_EQ(nas->nasSignonAuthEx(), rc::systemError);  // an answer that is longer than its field
    nas->verifier.verifierF = {{9}, 1};
    EXPECT_EQ(nas->nasBeginVerifierUpdate(), Rc());
    EXPECT_EQ(nas->nasVerifierUpdate(), Rc());
    EXPECT_EQ(filer.verifiers.verifierF.bytes[0], 9);

    nas->source = fmNewFileSpec("/docs", "", "");
    nas->deleteType = 3;
    EXPECT_EQ(nas->nasDelete(), Rc());
    EXPECT_EQ(filer.erased.deleteType, 3u);
    EXPECT_EQ(textIn(filer.erased.fsName), u"/docs");
    NasObject::TocLoading loading{.token = 4};
    EXPECT_EQ(nas->nasLoadToc(loading), Rc());
    EXPECT_EQ(loading.token, 5u);
    EXPECT_EQ(loading.askAgainAfter, 10);
    nas->source.fs = std::u16string(2400, u'f');
    EXPECT_EQ(nas->nasDelete(), rc::nameTooLong);
    EXPECT_EQ(nas->nasBeginQuery(), rc::nameTooLong);

    session->attr.serverFunctions = {};
    EXPECT_EQ(new_NasObject(*session, rc), nullptr);
    EXPECT_EQ(rc, rc::serverTooOld);
}

TEST_F(FileServers, haveFileSystemsThatDomainsName) {
    ASSERT_TRUE(table.add(u"filer.dll"));
    engine.machine().write("filer/volumes/mail/box", "");
    std::vector<nasQueryResp> list;
    EXPECT_EQ(nasGetOptionValue(*session, list, u"DOMAIN.NAS"), Rc());
    EXPECT_EQ(textIn(filer.query.name), u"DOMAIN.NAS");
    ASSERT_EQ(list.size(), 2u);
    EXPECT_TRUE(SearchFSInList(list, u"/MAIL", true, NasName::fileSpace));
    EXPECT_FALSE(SearchFSInList(list, u"/MAIL", false, NasName::fileSpace));
    EXPECT_TRUE(SearchFSInList(list, u"FILER/mail", false, NasName::qualified));

    using Names = std::vector<std::u16string>;
    const auto namesOf = [](NasDomain named, Rc end) {
        nasDomainIterator domain(std::move(named));
        Names names;
        Rc rc = domain.StartNasDomainIterator();
        for (; rc.ok(); rc = domain.GetNextnasDomain()) names.push_back(domain.fsName());
        EXPECT_EQ(rc, end);
        return names;
    };
    EXPECT_EQ(namesOf({.operands = {u"{/a}", u"{/b}"}}, rc::finished), (Names{u"/a", u"/b"}));
    EXPECT_EQ(namesOf({.operands = {u"{/a}", u"/b"}}, rc::nameInvalid), Names{u"/a"});
    EXPECT_EQ(namesOf({.operation = NasDomain::Operation::oneFileSpace, .fsName = u"/a"}, rc::finished),
              Names{u"/a"});
    EXPECT_EQ(namesOf({.nasNode = u"filer", .list = list, .name = NasName::qualified}, rc::finished).size(),
              2u);
    EXPECT_EQ(namesOf({.nasNode = u"other", .list = list, .name = NasName::qualified}, rc::refused), Names{});
    EXPECT_EQ(namesOf({}, rc::refused), Names{});
}

}  // namespace
}  // namespace zar
