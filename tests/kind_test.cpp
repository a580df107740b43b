// A kind of object that no room knows joins, goes to the server and comes back.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <thread>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "backup/transactions/producer_context.h"
#include "base/codes.h"
#include "engine/member.h"
#include "engine/test_engine.h"
#include "filespace/known_names.h"
#include "options/policy/policy_binding.h"
#include "restore/restore_controller.h"
#include "restore/restore_kind.h"
#include "session/session.h"
#include "session/session_check.h"
#include "storage/test_server.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

using Notes = std::map<std::u16string, std::string>;  // that live in memory alone

// No consumer goes on before another one works beside it.
class Meeting {
public:
    void come() {
        std::unique_lock lock(mutex_);
        consumers_.insert(std::this_thread::get_id());
        came_.notify_all();
        came_.wait_for(lock, std::chrono::minutes(5), [this] { return consumers_.size() > 1; });
    }
    std::size_t consumers() const { return consumers_.size(); }

private:
    std::mutex mutex_;
    std::condition_variable came_;
    std::set<std::thread::id> consumers_;
} meeting;

struct NoteSource : ObjectSource {
    explicit NoteSource(std::string note) : rest(std::move(note)) {}
    Rc open(const TxnItem&) override { return meeting.come(), Rc(); }
    Rc read(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState&) override {
        count = rest.copy(reinterpret_cast<char*>(room.data()), room.size());
        rest.erase(0, count);
        return count > 0 ? rc::success : rc::finished;
    }
    Rc close(const TxnItem&, bool&) override { return {}; }
    std::string rest;
};
struct NotePlace : ObjectPlace {
    explicit NotePlace(std::string& note) : note(note) {}
    Rc open(const restListEntry&, OpenMode) override { return {}; }
    Rc write(ByteView bytes) override { return note.append(bytes.begin(), bytes.end()), Rc(); }
    Rc close(bool& stands) override { return stands = true, Rc(); }
    std::string& note;
};

class NoteKinds : BackupKind, RestoreKind {
public:
    void join(BackupKinds& backups, RestoreKinds& restores) {
        backups.kinds[RequestType::groupware] = this;
        restores.kinds[RestoreFunc::groupware] = this;
    }
    inline static Notes notes, restored;

private:
    Rc walk(baProducerCtx& ctx, baSpec& spec) override {
        spec.requestDone = true;
        ctx.list.tlBegin(spec);
        for (const auto& [name, text] : notes) {
            fileSpec_t note = spec.fileSpec;
            note.ll = name;
            attrib_t attrib;
            attrib.type = 1;
            attrib.fileSize = text.size();
            pbFileBind(*ctx.session->policy->rules(), name, attrib, OperationKind::selective);
            if (const Rc rc = ctx.list.tlBackObj(AddCode::backupFile, spec, attrib, note); rc.failed())
                return rc;
        }
        return ctx.list.tlEnd();
    }
    std::unique_ptr<ObjectSource> sourceOf(const TxnItem& item) override {
        return std::make_unique<NoteSource>(notes.at(item.fileSpec.ll.str()));
    }
    std::unique_ptr<ObjectPlace> placeOf(const restListEntry& entry) override {
        return std::make_unique<NotePlace>(restored[std::u16string(entry.ll)]);
    }
};

// Finds something out before the walk, and wants it back when the last consumer is done.
struct Found {
    std::uint32_t request = 0;
};
class Finder : RequestStep {
public:
    void join(BackupKinds& backups, RestoreKinds&) { backups.steps.push_back(this); }
    inline static std::atomic<int> ended;

private:
    Rc begins(baProducerCtx&, baSpec& spec) override {
        spec.extras.get<Found>().request = spec.specId;
        spec.fileSpec.volAliasInUse = true;
        return {};
    }
    Rc ends(txnConCtx&, funcSpecInfo& funcSpec, bool failed) override {
        const Found* const found = funcSpec.request.extras.find<Found>();
        ended += !failed && found && found->request == funcSpec.request.specId &&
                 funcSpec.request.fileSpec.volAliasInUse;
        return {};
    }
};

TEST(Kind, comesAndGoesThroughTheWholeHouse) {
    TestEngine engine("COMMMETHOD TSMEM\nNODENAME TESTNODE\nRESOURCEUTILIZATION 10\n");
    StorageSettings settings;
    settings.txnGroupLimit = 10;
    TestStorageServer server(settings);
    const std::shared_ptr<SessionObject> session = new_SessionObject();
    session->attr.password = Secret(TestStorageServer::password);
    ASSERT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
    Joins<NoteKinds> kinds;
    Joins<Finder> finder;
    for (int i = 0; i < 200; ++i)
        NoteKinds::notes[u"\\note" + toUtf16(std::to_string(i))] =
            std::string(50 * i, static_cast<char>('a' + i % 26));

    fileSpec_t fileSpec;
    ASSERT_EQ(parseBackOperand(u"C:\\notes\\", fileSpec), Rc());
    QzcBackupController backup;
    ASSERT_EQ(backup.bacInit({.session = session, .sharedSess = session, .consumersOwnSession = true}), Rc());
    for (int i = 0; i < 3; ++i) {
        baSpec spec = baInitSpec(fileSpec, RequestType::groupware);
        ASSERT_EQ(backup.bacRequestHandler(spec), Rc());
    }
    backup.bacSetAllRequestsIn();
    EXPECT_EQ(backup.bacWaitTillComplete(false), Rc()) << engine.shown();
    EXPECT_GT(meeting.consumers(), 1U);
    EXPECT_EQ(Finder::ended, 3);

    auto table = std::make_shared<ServerCorrTable>();
    ServerFileSpaces fileSpaces(*table, *session);
    fileSpec_t source;
    ASSERT_EQ(parseRestOperand(u"C:\\notes\\", fileSpaces, source), Rc());
    auto spec = std::make_shared<restoreSpec>();
    spec->initSpec(*session, source, {}, RestoreFunc::groupware);
    QzcRestoreController restore;
    ASSERT_EQ(restore.init({.session = session}), Rc());
    ASSERT_EQ(restore.addRequest(spec, LastOfUnit::yes), Rc());
    restore.setShutdownMark();
    EXPECT_EQ(restore.waitTillComplete(false), Rc()) << engine.shown();
    EXPECT_EQ(NoteKinds::restored, NoteKinds::notes);
}

}  // namespace
}  // namespace zar
