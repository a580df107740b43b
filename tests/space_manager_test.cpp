// Backups beside a space manager that has moved the data of some files away, against a stand-in for its
// plug-in: it lists files to be backed up, and has the data of stubs.
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "backup/backup_kind.h"
#include "backup/codes.h"
#include "backup/file_kinds.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/migrated_files.h"
#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "cluster/test_cluster.h"
#include "engine/test_engine.h"
#include "filedata/attributes/attribute_reading.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "options/policy/policy_binding.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "runs.h"
#include "session/session.h"
#include "session/session_check.h"
#include "settings/client_options.h"
#include "storage/test_server.h"
#include "system/paths/operands.h"
#include "system/plugins/plugin_description.h"
#include "system/plugins/plugins.h"

namespace zar {
namespace {

std::vector<std::u16string> listed;   // by the manager
std::vector<std::u16string> fetched;  // stubs whose data were asked for
std::int16_t answer = 0;
int readers = 0;          // who told the manager that it reads stubs
bool isWanted = false;    // the stub's data are to be sent
std::uint32_t place = 0;  // of the data that was asked about

template <class Value>
void put(void* record, std::size_t at, Value value) {
    std::memcpy(static_cast<char*>(record) + at, &value, sizeof value);
}
const char16_t* textAt(const void* record, std::size_t at) {
    const char16_t* text = nullptr;
    std::memcpy(&text, static_cast<const char*>(record) + at, sizeof text);
    return text;
}

void query(const PiQueryAppIn*, PiQueryAppOut* out) {
    std::memset(static_cast<void*>(out), 0, sizeof *out);
    out->type = static_cast<std::uint8_t>(PluginType::hsm);
    out->functionMap = 0x7;
}
std::int16_t begin(const void*, void* out) {
    put(out, 0, std::uint32_t{1});
    for (std::size_t i = 0; i < 3; ++i) put(out, 4 + 2 * i, std::array<std::uint16_t, 3>{7, 1, 4}[i]);
    return 0;
}
std::int16_t server(const void*, void* out) {
    for (std::uint32_t i = 0; i < 6; ++i) put(out, 4 + 4 * i, i == 5 ? place / 10 : place % 10);
    return answer;
}
std::int16_t retrieve(const void* in, void*) {
    fetched.emplace_back(textAt(in, 4));
    std::ofstream(LinuxPath(textAt(in, 12)).c_str()) << "the data";
    return 0;
}
std::int16_t next(const void*, void* out) {
    if (listed.empty()) return 0;
    listed.back().copy(reinterpret_cast<char16_t*>(static_cast<char*>(out) + 4), listed.back().size());
    listed.pop_back();
    return 0;
}

std::int16_t registerReader(const void*, void*) {
    ++readers;
    return 0;
}

const LibraryFunction functions[] = {
    exported("piRegister", registerReader), exported("piQueryApp", query),
    exported("piHsmBaInit", begin),         exported("piQueryKRVInf", server),
    exported("piRetrieveFile", retrieve),   exported("piGetVolumeFileList", next),
};

constexpr std::uint32_t ofStubs =
    FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_OFFLINE | FILE_ATTRIBUTE_SPARSE_FILE;

attrib_t stubOf(const fileSpec_t& spec) {
    attrib_t attrib;
    EXPECT_EQ(fioGetAttrib(spec, attrib), Rc());
    attrib.flags |= attribFlag::migrated;
    attrib.dep.dwFileAttributes |= ofStubs;
    return attrib;
}

// Sends the file of the operand as if it were a stub: Linux has none.
Rc walkStub(baProducerCtx& ctx, baSpec& spec) {
    spec.requestDone = true;
    ctx.list.tlBegin(spec);
    ctx.list.tlSetSolveSparseTree(true);
    attrib_t attrib = stubOf(spec.fileSpec);
    if (isWanted) attrib.dep.dwFileAttributes &= ~FILE_ATTRIBUTE_OFFLINE;
    pbFileBind(*ctx.session->policy->rules(), u"C:\\data\\stub", attrib, OperationKind::incremental);
    if (const Rc rc = ctx.list.tlBackObj(AddCode::backupFile, spec, attrib, spec.fileSpec); rc.failed())
        return rc;
    return ctx.list.tlEnd();
}

class SpaceManagement : public testing::Test {
protected:
    SpaceManagement() {
        listed.clear();
        fetched.clear();
        answer = 0;
        readers = 0;
        isWanted = false;
        EXPECT_TRUE(current<PluginTable>()->add(u"C:\\piSample.dll"));
        session->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
        engine.machine().write("data/stub", "a stub");
        engine.machine().write("data/other", "plain");
    }

    Rc backUp(std::u16string_view operand, RequestType type) {
        fileSpec_t spec;
        EXPECT_EQ(parseBackOperand(operand, spec), Rc());
        baSpec request = baInitSpec(spec, type);
        request.subdirs = true;
        return runBackup(session, request, people);
    }
    std::string restored(std::u16string_view name) {
        auto table = std::make_shared<ServerCorrTable>();
        ServerFileSpaces fileSpaces(*table, *session);
        fileSpec_t source, target;
        EXPECT_EQ(parseRestOperand(name, fileSpaces, source), Rc());
        EXPECT_EQ(parseDestOperand(u"C:\\back\\file", &source, target), Rc());
        auto request = std::make_shared<restoreSpec>();
        request->initSpec(*session, source, target, RestoreFunc::restore);
        EXPECT_EQ(runRestore(session, request, people), Rc()) << engine.shown();
        return engine.machine().read("back/file");
    }

    const LibraryInPlace library{u"piSample.dll", functions};
    TestEngine engine{"COMMMETHOD TSMEM\nNODENAME TESTNODE\n"};
    TestStorageServer server_;
    const std::shared_ptr<SessionObject> session = new_SessionObject();
    struct : QzcStatusOutput {
        Rc ccOutputMsg(const QzcStatusBlock&, QzcTaskletMsg& message) override {
            if (const auto* one = dynamic_cast<const QzcTaskletMsgSent*>(&message))
                sent.push_back(one->names.ll);
            return rc::success;
        }
        std::vector<std::u16string> sent;
    } people;
};

TEST_F(SpaceManagement, bringsTheDataOfStubsThatTheServerLacks) {
    FileKind stubs(walkStub);
    for (const RequestType type : {RequestType::selective, RequestType::incremental}) {
        BackupKind*& kind = current<BackupKinds>()->kinds[type];
        BackupKind* const files = std::exchange(kind, &stubs);
        fetched.clear();
        EXPECT_EQ(backUp(u"C:\\data\\stub", type), Rc()) << engine.shown();
        kind = files;
        ASSERT_EQ(fetched.size(), 1u);
        EXPECT_EQ(restored(u"C:\\data\\stub"), "the data");
    }
}

TEST_F(SpaceManagement, sendsStubsAsFilesWhereTheServerCannotStoreThemAlone) {
    const TestFlagOn oldServer(TEST_DISABLEBYPASSRECOGTOKEN);
    FileKind stubs(walkStub);
    BackupKind*& kind = current<BackupKinds>()->kinds[RequestType::incremental];
    BackupKind* const files = std::exchange(kind, &stubs);
    for (const bool wanted : {false, true}) {
        isWanted = wanted;
        EXPECT_EQ(backUp(u"C:\\data\\stub", RequestType::incremental), Rc()) << engine.shown();
        // Only reading it brings its data, of which the manager hears.
        EXPECT_EQ(readers, wanted);
        EXPECT_EQ(restored(u"C:\\data\\stub"), wanted ? "a stub" : "");
    }
    kind = files;
    EXPECT_TRUE(fetched.empty());
}

TEST_F(SpaceManagement, marksFilesInLists) {
    fileSpec_t spec;
    ASSERT_EQ(parseBackOperand(u"C:\\data\\stub", spec), Rc());
    EXPECT_EQ(psParvexListMark(stubOf(spec), true), "(m) ");
    EXPECT_EQ(psParvexListMark(stubOf(spec), false), "(r) ");
}

TEST_F(SpaceManagement, hasFilesBackedUpThatItLists) {
    ASSERT_EQ(backUp(u"C:\\data\\*", RequestType::incremental), Rc()) << engine.shown();
    people.sent.clear();
    listed = {u"C:\\data\\other"};  // unchanged, and sent all the same
    ASSERT_EQ(backUp(u"C:\\data\\*", RequestType::incremental), Rc());
    EXPECT_EQ(people.sent, std::vector<std::u16string>{u"\\other"});
    EXPECT_EQ(restored(u"C:\\data\\other"), "plain");
}

TEST_F(SpaceManagement, decidesWhenAStubGoes) {
    fileSpec_t spec;
    ASSERT_EQ(parseBackOperand(u"C:\\data\\stub", spec), Rc());
    baSpec request = baInitSpec(spec, RequestType::incremental);
    clientOptions options;
    const attrib_t stub = stubOf(spec);
    attrib_t resident = stub, other = stub;
    resident.flags &= ~attribFlag::migrState;
    resident.dep.dwFileAttributes = 0;
    other.flags &= ~attribFlag::migrState;

    EXPECT_FALSE(MigratedFiles(*session, request, options).leavesOut(spec, stub));
    options.skipMigrated = true;
    EXPECT_TRUE(MigratedFiles(*session, request, options).leavesOut(spec, stub));
    EXPECT_FALSE(MigratedFiles(*session, request, options).leavesOut(spec, resident));

    using enum AttribChange;
    struct {
        const char* what;
        const attrib_t& stored;
        bool contentChanged;
        AttribChange before;
        std::int16_t answer;
        Rc rc;
        AttribChange after;
        bool recalled;
    } const cases[] = {
        {"the server has all of it", stub, false, equal, 0, {}, equal, false},
        {"new content", stub, true, backup, 0, {}, backup, true},
        {"new content over a file", resident, true, backup, 0, {}, backup, true},
        {"an old stub", other, false, equal, 0, {}, backup, true},
        {"on tape", stub, true, backup, 4012, 4012, backup, false},
        {"no stub after all", stub, true, backup, 906, 906, backup, false},
    };
    MigratedFiles migrated(*session, request, options);
    for (const auto& row : cases) {
        answer = row.answer;
        attrib_t found = stub;
        AttribChange change = row.before;
        EXPECT_EQ(migrated.psParvexCmpIncRecallCheck(spec, row.stored, row.contentChanged, found, change),
                  row.rc)
            << row.what;
        EXPECT_EQ(change, row.after) << row.what;
        EXPECT_EQ(!(found.dep.dwFileAttributes & FILE_ATTRIBUTE_OFFLINE), row.recalled) << row.what;
    }

    // With the inventory on disk the backup keeps the order itself.
    request.diskCacheMethod = true;
    answer = 4012;
    std::vector<std::u16string> order;
    for (const auto& [name, at] : {std::pair(u"first", 31u), {u"third", 71u}, {u"second", 39u}}) {
        place = at;
        spec.ll = std::u16string(u"\\") + name;
        EXPECT_EQ(migrated.psParvexTor(spec), rc::comesLater);
    }
    place = 5;  // nowhere
    EXPECT_EQ(migrated.psParvexTor(spec), Rc(115));
    EXPECT_EQ(migrated.forEachAfterWalk([&](const std::u16string& name) {
        order.push_back(name);
        return Rc();
    }),
              Rc());
    EXPECT_EQ(order,
              (std::vector<std::u16string>{u"C:\\data\\first", u"C:\\data\\second", u"C:\\data\\third"}));
}

}  // namespace
}  // namespace zar
