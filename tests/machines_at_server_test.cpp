// Backups of virtual machines at a real server, by way of the client API: they count at once or not at all,
// any part of an object can be read, and what is damaged is told of.
#include <gtest/gtest.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <random>

#include "base/codes.h"
#include "engine/test_engine.h"
#include "folder_windows_guest.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/password_utilities.h"
#include "storage/catalogue/sqlite.h"
#include "storage/containers/store_repair.h"
#include "storage/test_server.h"
#include "vm/groups/group_backup.h"
#include "vm/groups/group_contents.h"
#include "vm/guest/codes.h"
#include "vm/guest/machine_scan.h"
#include "vm/model/application_info.h"
#include "vm/model/codes.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/job_services.h"
#include "vm/mover/session_start.h"
#include "vm/mover/storage_policy.h"
#include "vm/mover/vapp_info.h"
#include "vm/restore/disk_plan.h"
#include "vm/tables/control_files.h"
#include "wire/query_verbs.h"
#include "wire/restore_verbs.h"

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;

// The bytes follow from size and seed alone, so a test can build the same content again instead of
// keeping it. The shift drops the lowest eight bits of the generator, and the cast keeps the eight
// above them.
Bytes contentOf(std::size_t size, unsigned seed) {
    std::minstd_rand random(seed);
    Bytes bytes(size);
    for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random() >> 8);
    return bytes;
}

// Stands in for the host program. Messages are kept as UTF-8, so that a test can look for an
// option's name in the last one, and the configuration is three fixed bytes, as no real machine is
// there to describe itself.
struct Host final : VmBackupHost {
    Rc vmBackupPostMessage(VmMessageKind, const std::u16string& text) override {
        messages.push_back(toUtf8(text));
        return {};
    }
    Rc ovfPutConfiguration(std::vector<std::uint8_t>& document) override {
        document = {'o', 'v', 'f'};
        return {};
    }
    std::vector<std::string> messages;
};

class MachinesAtServer : public ::testing::Test {
protected:
    // The options are appended to text that already ends in a line break, so each one has to be a
    // whole line with its own break, as the derived fixtures pass them. The password must be set
    // before checkSession looks at the session.
    explicit MachinesAtServer(std::string_view options = {})
        : engine(std::string("COMMMETHOD TSMEM\n") += options, {"-TESTFLAGS=VMSCAN_ALLVM"}) {
        session->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
    }

    // A backup of the machine "web" that has begun.
    std::unique_ptr<vmBackupData_t> begin(VmOperation operation = VmOperation::ifFull,
                                          const char16_t* time = u"20260102030405") {
        // Goes through the steps of a backup in order up to the point where data can be sent:
        // session, turn for the name, management classes, file space, previous backup, then the
        // group and the group of its disk. Later steps use what earlier ones left in the backup,
        // such as fsName, dataMgmtClass and jobLeader. What is returned is still open, and it
        // counts only after commit.
        auto backup = std::make_unique<vmBackupData_t>(session, host);
        backup->operation = operation;
        backup->vmName = u"web";
        backup->fsName = vmFileSpaceOf(u"web");
        backup->machine.uuid = u"4d0e1d9e-0000-0000-0000-000000000001";
        backup->snapshot.time = time;
        EXPECT_EQ(VmStartAPISession(session, backup->api), Rc()) << engine.shown();
        EXPECT_EQ(backup->turn.take(backup->vmName), Rc());
        EXPECT_EQ(VmSetDATAndCTLMgmtClasses(*backup), Rc());
        (void)VmIsCompressionEnabled(*backup);
        VmFilespaceNews news;
        EXPECT_EQ(VmAddOrUpdateVmFilespace(*backup, u"API:Wardel", news), Rc()) << engine.shown();
        VmObjInfo last, info;
        std::uint16_t since = 0;
        EXPECT_EQ(VmGetPreviousBackupInfo(*backup, last, since), Rc());
        EXPECT_EQ(VmRebindBackups(*backup), Rc());
        // The size fits the disk made below if read in units of 1024 bytes: 4194304 * 1024 is 4 <<
        // 30.
        info.size = u"4194304";
        EXPECT_EQ(VmCreateGroup(*backup, info), Rc()) << engine.shown();
        const Bytes disk =
            vmSetObjInfoDiskData({.capacity = std::uint64_t{4} << 30, .label = u"Hard Disk 1"});
        // Fills in jobLeader, the leader under which send puts its objects. The offset of 1 has to
        // agree with dataName, which builds its path from snapshot.number + 1.
        EXPECT_EQ(VmCreateDiskGroup(backup->api,
                                    {.snapshot = backup->snapshot,
                                     .fs = backup->fsName,
                                     .mgmtClass = backup->dataMgmtClass,
                                     .diskName = u"Hard Disk 1",
                                     .objInfo = disk,
                                     .jobOffset = 1,
                                     .snapshotLeader = backup->snapshotLeader()},
                                    backup->jobLeader),
                  Rc());
        return backup;
    }
    // The number is written as four hexadecimal digits, so 1 gives \MBLK0001.DAT and 26 would give
    // \MBLK001a.DAT. The same backup and number give the same name, which is how send finds its
    // object again.
    static VmObjectName dataName(const vmBackupData_t& backup, int number) {
        return {backup.fsName, backup.snapshot.hlOfDisk(u"Hard Disk 1") + vmJobLl(backup.snapshot.number + 1),
                formatText(u"\\MBLK%04x.DAT", number)};
    }
    std::uint64_t send(vmBackupData_t& backup, int number, const Bytes& content) {
        return send(backup, dataName(backup, number), content);
    }
    // Sends one object in a transaction of its own and returns the id the server gave it, or 0 if
    // it is not found. The object is put into the group of the job before its data follows, so
    // that it belongs to the backup from the start.
    std::uint64_t send(vmBackupData_t& backup, const VmObjectName& name, const Bytes& content) {
        vmAPISendData& api = backup.api;
        EXPECT_EQ(api.beginTxn(), Rc());
        EXPECT_EQ(api.openGroup({.step = vmAPISendData::GroupStep::add,
                                 .name = name,
                                 .kind = VmObjectKind::file,
                                 .leader = backup.jobLeader}),
                  Rc());
        EXPECT_EQ(api.initSendData({.name = name, .mgmtClass = backup.dataMgmtClass, .size = content.size()}),
                  Rc());
        // Content goes in pieces of at most 256 KiB. 3,000,000 bytes make eleven full pieces and a
        // twelfth of 116,416 bytes. Empty content would send no piece at all.
        for (std::size_t at = 0; at < content.size(); at += 262144)
            EXPECT_EQ(api.sendData(
                          ByteView(content).subspan(at, std::min<std::size_t>(262144, content.size() - at))),
                      Rc());
        vmAPISendData::Sent sent;
        EXPECT_EQ(api.termSendData(&sent), Rc());
        EXPECT_EQ(sent.bytes, content.size());
        EXPECT_EQ(api.endTxn(), Rc());
        // The id is asked for by name once the transaction has ended. Exactly one entry may come
        // back, so a name must not be sent twice within one backup.
        std::vector<vmQueryEntry> found;
        EXPECT_EQ(api.queryAll({.name = name}, found), Rc());
        EXPECT_EQ(found.size(), 1u);
        return found.empty() ? 0 : found.front().objId;
    }
    // Until this has run, the backup is not among those that backups() finds.
    void commit(vmBackupData_t& backup) {
        EXPECT_EQ(VmCommitBackup(backup, {.numberOfDisks = 1}), Rc()) << engine.shown();
    }

    // Asks over an API session of its own, so the answer comes from the server and not from what
    // an open backup remembers.
    std::vector<vmQueryEntry> backups(std::uint8_t state = 1) {
        std::unique_ptr<vmAPISendData> api;
        std::vector<vmQueryEntry> found;
        EXPECT_EQ(vmVddkQueryVMInit(session, api), Rc());
        EXPECT_EQ(vmVddkQueryBackups(*api, {.fs = vmFileSpaceOf(u"web"), .vmName = u"web", .objState = state},
                                     found),
                  Rc());
        EXPECT_EQ(vmVddkQueryVMTerm(std::move(api)), Rc());
        return found;
    }

    // Reads parts; the codes of those that fail stand in `failed`.
    static void expectParts(vmAPISendData& api, std::uint64_t id, const Bytes& content, std::size_t count,
                            unsigned seed) {
        // Extents are chosen at random from the seed: every fiftieth, beginning with the first,
        // has up to 4096 sectors, the others up to 64. Offsets are in bytes and need not fall on a
        // sector, while lengths are in sectors of 512 bytes. The content must be larger than 4096
        // * 512 bytes, or the subtraction for the offset could wrap around.
        std::minstd_rand random(seed);
        std::vector<ObjectExtent> extents;
        for (std::size_t i = 0; i < count; ++i) {
            const std::uint64_t sectors = 1 + random() % (i % 50 == 0 ? 4096 : 64);
            extents.push_back({random() % (content.size() - sectors * 512), sectors});
        }
        // All extents are asked for in one request and come back in the same order, so the loop
        // below can match each answer to its extent. A failed ASSERT leaves only this function,
        // and the calling test goes on.
        ASSERT_EQ(api.beginGetData(extents, id), Rc());
        Bytes room(4096 * 512);
        for (const ObjectExtent& extent : extents) {
            // Here moreData is the good answer: the part is there and its bytes wait for getData.
            ASSERT_EQ(api.getObj(id), Rc(apiRc::moreData));
            std::uint32_t got = 0;
            ASSERT_EQ(api.getData(std::span(room).first(extent.sectors * 512), got), Rc());
            ASSERT_EQ(got, extent.sectors * 512);
            ASSERT_TRUE(std::equal(room.begin(), room.begin() + got,
                                   content.begin() + static_cast<std::ptrdiff_t>(extent.offset)))
                << extent.offset;
            ASSERT_EQ(api.endGetObj(), Rc());
        }
        ASSERT_EQ(api.termGetData(), Rc());
    }

    // The body stands in the base fixture so that the tests with and without deduplication can run
    // the very same steps.
    void objectsLiveAsLongAsOneOfTheirGroups();

    Host host;
    // Members are built in this order and destroyed in reverse: the engine with its options is
    // there before the server and the session, and the session goes first at the end.
    TestEngine engine;
    TestStorageServer server;
    std::shared_ptr<SessionObject> session = new_SessionObject();
};

// Every test of this fixture stores its data deduplicated and compressed, so what is read back has
// to be put together from chunks.
class DeduplicatedMachines : public MachinesAtServer {
protected:
    DeduplicatedMachines() : MachinesAtServer("DEDUPLICATION YES\nCOMPRESSION YES\n") {}
};

// The oldest backups have lists of extents in place of tables. Each disk is laid out of all since the full
// one.
TEST_F(MachinesAtServer, listsOfExtentsMakeUpADisk) {
    struct Extent {
        std::uint64_t start, count;
    };
    // Makes one whole backup in the old form: an object with the sectors of all extents one after
    // another, and beside it a list telling where on the disk each run belongs. Returns the id of
    // the data object.
    const auto sendJob = [&](vmBackupData_t& backup, const std::vector<Extent>& extents) {
        // The header takes 2 + 1 + 4 + 4 + 4 + 1 = 16 bytes and each extent two numbers of 8
        // bytes, hence 16 * (n + 1). Two extents make a list of 48 bytes.
        Bytes list(16 * (extents.size() + 1));
        ByteWriter out(list);
        out.u16(0xEDDE);
        out.u8(1);
        out.u32(static_cast<std::uint32_t>(list.size()));
        out.u32(static_cast<std::uint32_t>(extents.size()));
        out.u32(512);
        out.u8(0);
        std::size_t size = 0;
        for (const Extent& extent : extents) {
            out.u64(extent.start);
            out.u64(extent.count);
            size += extent.count * 512;
        }
        VmObjectName name = dataName(backup, 0);
        const std::uint64_t data = send(backup, 0, contentOf(size, 1));
        // Only the last part of the name changes, so the list lies under the same path as its
        // data.
        name.ll = u"\\MBLK   0.NCTL";
        send(backup, name, list);
        EXPECT_EQ(VmSendOVF(backup), Rc());
        commit(backup);
        return data;
    };
    // The temporary backup lives to the end of the statement, past the commit inside sendJob, and
    // is gone before the next one begins.
    const std::uint64_t full = sendJob(*begin(VmOperation::full), {{0, 100}, {1000, 100}});
    const std::uint64_t incr = sendJob(*begin(VmOperation::incr, u"20260103030405"), {{50, 10}, {1090, 20}});

    std::unique_ptr<vmAPISendData> api;
    ASSERT_EQ(vmVddkQueryVMInit(session, api), Rc());
    BackupContents backup;
    ASSERT_EQ(vmGetRestoreDetails(*api, u"web", std::nullopt, backup), Rc());
    // begin does not mark its backups as being of the old form, so the format is set by hand
    // before the plan is read.
    backup.info.dataFormat = extentLists;
    ASSERT_EQ(backup.disks.size(), 1u);
    DiskPlan plan;
    ASSERT_EQ(plan.read(*api, backup, backup.disks[0]), Rc());
    std::string found;
    // The incremental backup covers sectors 50 to 59 and 1090 to 1109. That splits the first run
    // of the full one into 0+50 and 60+40 and cuts the second to 1000+90. Places within an object
    // stay as they were sent: 60+40 is still at 60, and 1000 begins at 100, after the first
    // hundred sectors.
    for (const DataObject& object : plan.objects())
        for (const vmDatExtent& extent : object.extents)
            found += formatNarrow("%s %llu+%llu at %llu\n",
                                  object.id == full   ? "full"
                                  : object.id == incr ? "incr"
                                                      : "?",
                                  extent.startSector, extent.numSectors, extent.offsetInDatFile / 512);
    EXPECT_EQ(found,
              "full 0+50 at 0\nfull 60+40 at 60\nfull 1000+90 at 100\nincr 50+10 at 0\nincr 1090+20 at 10\n");
    EXPECT_EQ(vmVddkQueryVMTerm(std::move(api)), Rc());
}

TEST_F(MachinesAtServer, aBackupCountsAtOnceOrNotAtAll) {
    auto first = begin();
    const Bytes content = contentOf(3'000'000, 1);
    send(*first, 0, content);
    // The data has arrived and its transaction has ended, yet no backup is listed before the
    // commit.
    EXPECT_TRUE(backups().empty());
    commit(*first);
    ASSERT_EQ(backups().size(), 1u);
    const std::uint64_t good = backups().front().objId;
    const std::uint32_t number = first->snapshot.number;
    first.reset();

    // Another one breaks off.
    auto second = begin(VmOperation::ifIncr, u"20260103030405");
    EXPECT_EQ(second->snapshot.number, number + 1000);
    send(*second, 0, content);
    // Giving up the object without a commit is what breaks the backup off. Its group stays open at
    // the server, and the older backup remains the one listed.
    second.reset();
    EXPECT_EQ(backups().front().objId, good);

    StorageSettings settings = server.server().settings();
    // With this right withdrawn, the two halves below differ: groups left open can still be
    // cleaned up, while a complete backup has to stay.
    settings.backupDelete = false;
    server.server().setSettings(settings);
    std::unique_ptr<vmAPISendData> api;
    ASSERT_EQ(vmVddkQueryVMInit(session, api), Rc());
    const VmObjectName name = vmLeaderName(vmFileSpaceOf(u"web"), fullLeaderHl, u"web");
    std::vector<std::uint64_t> open;
    EXPECT_EQ(VmFindOpenGroups(*api, apiQuery::openGroups, name, open), Rc());
    // The one open group is that of the broken second backup; the first was closed by its commit.
    EXPECT_EQ(open.size(), 1u);
    EXPECT_EQ(VmVddkCleanupGroups(*api, u"web", name.fs), Rc()) << engine.shown();
    open.clear();
    EXPECT_EQ(VmFindOpenGroups(*api, apiQuery::openGroups, name, open), Rc());
    EXPECT_TRUE(open.empty());
    EXPECT_EQ(api->beginTxn(), Rc());
    // The request itself is accepted. The refusal comes only with the end of the transaction, so
    // it is endTxn whose code has to be looked at.
    EXPECT_EQ(api->deleteObject(good), Rc());
    EXPECT_NE(api->endTxn(), Rc());  // a complete one is not for the node to delete
    EXPECT_EQ(vmVddkQueryVMTerm(std::move(api)), Rc());
    EXPECT_EQ(backups().front().objId, good);
}

void MachinesAtServer::objectsLiveAsLongAsOneOfTheirGroups() {
    auto first = begin();
    const Bytes content = contentOf(3'000'000, 2);
    // This large object belongs to the first backup alone. Once that is deleted, its 9,000,000
    // bytes are free, which gives reclaim something to do around the object that stays.
    send(*first, 1, contentOf(9'000'000, 8));
    const std::uint64_t id = send(*first, 0, content), leader = first->full.leader;
    commit(*first);
    first.reset();
    auto second = begin(VmOperation::ifIncr, u"20260103030405");
    EXPECT_EQ(second->api.beginTxn(), Rc());
    // The second backup sends no data. It takes the existing object into its own group under its
    // own name, so from here on the object has two groups.
    EXPECT_EQ(second->api.assignBatchOfObjectsToGroup(dataName(*second, 0), second->jobLeader, {&id, 1}),
              Rc());
    EXPECT_EQ(second->api.endTxn(), Rc());
    commit(*second);
    // Deleting the leader of a backup's full group takes the backup away. Both removals go through
    // the session of the second backup, as the first object is gone by then.
    const auto remove = [&](std::uint64_t leader) {
        EXPECT_EQ(second->api.beginTxn(), Rc());
        EXPECT_EQ(second->api.deleteObject(leader), Rc());
        EXPECT_EQ(second->api.endTxn(), Rc());
    };
    expectParts(second->api, id, content, 20, 1);
    remove(leader);
    EXPECT_EQ(server.server().reclaim(), Rc());  // what stays may move
    expectParts(second->api, id, content, 20, 1);
    remove(second->full.leader);
    // With the last group gone the object must no longer be readable, even by its id.
    EXPECT_NE(second->api.initGetData(id), Rc());
}

TEST_F(MachinesAtServer, anObjectLivesAsLongAsOneOfItsGroups) {
    objectsLiveAsLongAsOneOfTheirGroups();
}
TEST_F(DeduplicatedMachines, soDoObjectsInChunks) {
    objectsLiveAsLongAsOneOfTheirGroups();
}

TEST_F(MachinesAtServer, anyPartCanBeReadAndDamageIsFound) {
    auto backup = begin();
    const Bytes content = contentOf(24 << 20, 3), small = contentOf(700, 4);
    const std::uint64_t id = send(*backup, 0, content), tiny = send(*backup, 1, small);
    commit(*backup);
    // Each round reads other parts, as the round is also the seed. The line is dropped in rounds 2
    // and 5, and the same checks must hold there.
    for (unsigned i = 0; i < 8; ++i) {
        if (i % 3 == 2) server.dropLineAt<verb::ObjectRtrvPartial>();  // who reads does not notice
        expectParts(backup->api, id, content, mostParts, i);
    }
    // The room is larger than the object of 700 bytes. The comparison takes both ends of both
    // ranges, so it also fails if got is anything but 700.
    Bytes room(2000);
    std::uint32_t got = 0;
    ASSERT_EQ(backup->api.initGetData(tiny), Rc());
    EXPECT_EQ(backup->api.getData(room, got), Rc());
    EXPECT_TRUE(std::equal(small.begin(), small.end(), room.begin(), room.begin() + got));
    EXPECT_EQ(backup->api.termGetDataWithObj(), Rc());

    // One byte in the middle: only what lies around it is lost.
    const std::uint64_t at = 12 << 20;
    for (const auto& file : std::filesystem::directory_iterator(engine.machine().linuxPath("storage/data"))) {
        std::fstream container(file.path(), std::ios::in | std::ios::out | std::ios::binary);
        // The place is found by searching the stored files for 64 bytes of the content. That works
        // only because this fixture neither compresses nor deduplicates, so the bytes lie in the
        // container as they were sent.
        std::string all(std::istreambuf_iterator<char>(container), {});
        const std::string part(content.begin() + at, content.begin() + at + 64);
        const std::size_t place = all.find(part);
        if (place == all.npos) continue;
        container.clear();
        // The seek finds the place and also turns the stream from reading to writing, which a file
        // open for both needs. Flipping the lowest bit makes sure that the byte differs from
        // before.
        container.seekp(static_cast<std::streamoff>(place));
        container.put(static_cast<char>(all[place] ^ 1));
    }
    // One sector on the damage and 100 sectors a mebibyte to each side of it. Only the middle part
    // may fail.
    const std::vector<ObjectExtent> extents{{at - (1 << 20), 100}, {at, 1}, {at + (1 << 20), 100}};
    ASSERT_EQ(backup->api.beginGetData(extents, id), Rc());
    EXPECT_EQ(backup->api.getObj(id), Rc(apiRc::moreData));
    EXPECT_EQ(backup->api.endGetObj(), Rc());
    // The damage is reported before any byte of the part is handed out. The part still has to be
    // closed with endGetObj, after which the next one can be read.
    EXPECT_EQ(backup->api.getObj(id), rc::crcMismatch);
    EXPECT_EQ(backup->api.endGetObj(), Rc());
    EXPECT_EQ(backup->api.getObj(id), Rc(apiRc::moreData));
    // The third part is still open here; this call ends it together with the whole request.
    EXPECT_EQ(backup->api.termGetDataWithObj(), Rc());
}

TEST_F(DeduplicatedMachines, partsAreTheSame) {
    auto backup = begin();
    Bytes content = contentOf(8 << 20, 5);
    std::fill(content.begin() + (2 << 20), content.begin() + (5 << 20), std::uint8_t{7});  // compressed
    const std::uint64_t id = send(*backup, 0, content);
    // The same content a second time, so its chunks are already in the store. Round 1 below reads
    // this copy, rounds 0 and 2 the first.
    const std::uint64_t again = send(*backup, 1, content);
    commit(*backup);
    for (unsigned i = 0; i < 3; ++i) expectParts(backup->api, i % 2 ? again : id, content, 500, i);
}

TEST_F(MachinesAtServer, aLostCatalogueComesBackWithItsGroups) {
    auto backup = begin();
    const Bytes content = contentOf(3 << 20, 6);
    const std::uint64_t id = send(*backup, 0, content);
    commit(*backup);
    backup.reset();
    (void)session->close();
    server.server().stop();
    // SQLite keeps recent changes in the -wal file and its index in -shm. All three have to go, or
    // parts of the old catalogue could be left. A file that does not exist is no error for remove.
    for (const char* name : {"catalogue.db", "catalogue.db-wal", "catalogue.db-shm"})
        std::filesystem::remove(engine.machine().linuxPath(std::string("storage/") + name));
    StoreRepair repair;
    ASSERT_EQ(server.server().repair(repair), Rc());
    ASSERT_EQ(server.server().listenInProcess(), Rc());
    // The backup is listed again, so its group has come back, and the object is read below by the
    // id it had before the repair.
    ASSERT_EQ(backups().size(), 1u);
    std::unique_ptr<vmAPISendData> api;
    ASSERT_EQ(vmVddkQueryVMInit(session, api), Rc());
    expectParts(*api, id, content, 200, 1);
    EXPECT_EQ(vmVddkQueryVMTerm(std::move(api)), Rc());
}

TEST_F(MachinesAtServer, anotherMachineOfTheSameNameIsRefused) {
    // Leaves the file space behind, with the id of the machine that begin uses, but without a
    // backup in it.
    EXPECT_EQ(VmRollbackBackup(*begin()), Rc());
    // As long as there is no backup, any machine may take the name. The second round returns to
    // the id that begin uses, so the backup made after the loop is from the same machine.
    for (const char16_t* const machine : {u"next", u"4d0e1d9e-0000-0000-0000-000000000001"}) {
        vmBackupData_t next(session, host);
        next.vmName = u"web";
        next.fsName = vmFileSpaceOf(u"web");
        next.machine.uuid = machine;
        ASSERT_EQ(VmStartAPISession(session, next.api), Rc());
        VmFilespaceNews news;
        EXPECT_EQ(VmAddOrUpdateVmFilespace(next, u"API:Wardel", news), Rc()) << "there is no backup";
    }
    commit(*begin());
    vmBackupData_t other(session, host);
    other.vmName = u"web";
    other.fsName = vmFileSpaceOf(u"web");
    other.machine.uuid = u"other";
    ASSERT_EQ(VmStartAPISession(session, other.api), Rc());
    VmFilespaceNews news;
    // Now a backup exists, and a different id is turned away. The message has to name the option
    // by which the user can take the name over.
    EXPECT_EQ(VmAddOrUpdateVmFilespace(other, u"API:Wardel", news), rc::vmBackupFailed);
    ASSERT_FALSE(host.messages.empty());
    EXPECT_NE(host.messages.back().find("-vmbackupupdateguid=yes"), std::string::npos);
    other.takesOverName = true;
    EXPECT_EQ(VmAddOrUpdateVmFilespace(other, u"API:Wardel", news), Rc());
    // Once the name has been taken over, asking again has to succeed as well.
    EXPECT_EQ(VmAddOrUpdateVmFilespace(other, u"API:Wardel", news), Rc());
}

TEST_F(MachinesAtServer, aFileGoesAsItIsOrNotAtAll) {
    auto backup = begin();
    // One byte more than 256 KiB, so the size is no round number of blocks and a lost remainder
    // would show in sent.bytes.
    const Bytes content = contentOf(262'145, 7);
    engine.machine().write("BITMAP.DAT", std::string(content.begin(), content.end()));
    engine.machine().write("empty", "");
    VmObjectName name = dataName(*backup, 0);
    name.ll = u"\\BITMAP.DAT";
    vmAPISendData::Sent sent;
    LocalFileObject object{.name = name,
                           .mgmtClass = backup->ctlMgmtClass,
                           .localPath = u"C:\\BITMAP.DAT",
                           .group = &name,
                           .groupLeader = backup->jobLeader};
    EXPECT_EQ(vmSendViaFile(backup->api, object, sent), Rc());
    EXPECT_EQ(sent.bytes, content.size());
    object.localPath = u"C:\\empty";
    // An empty file is refused instead of being stored as an object without content.
    EXPECT_EQ(vmSendViaFile(backup->api, object, sent), rc::refused);
}

TEST_F(MachinesAtServer, whatAGuestSaysOfItsDatabasesLivesAndGoesWithTheBackup) {
    writeGuestPrograms(engine.machine());
    EXPECT_EQ(pswdFSetOtherPswd(StoredKind::vmGuest, u"ALLVM", {u"anna", Secret("secret")}), Rc());
    WindowsGuest guest(engine.machine().linuxPath("guest"));
    // The guest reports two databases: orders with one file, and old with a state of 1 and no
    // files, which has to be told of as dismounted.
    guest.manifest = {{"APPPROTECTIONDBINFO.XML",
                       "<VMname><APPServerInstance><name>SQL</name><APPDB><name>orders</name><APPDB_PATH>"
                       "<path>D:\\orders.mdf</path><diskType>Basic</diskType><partStyle>MBR</partStyle>"
                       "</APPDB_PATH></APPDB><APPDB><name>old</name><state>1</state></APPDB>"
                       "</APPServerInstance></VMname>"},
                      {"writer.xml", "<writer/>"}};
    GuestMarks marks;
    const AcmTools tools{marks, guest.maker(), u"C:\\programs"};
    viEntry machine{};
    describeWindows(machine, u"web");
    const MachineFolder folder(u"C:\\machines", u"web", u"1");

    auto backup = begin();
    send(*backup, 0, contentOf(1'000'000, 1));
    commit(*backup);
    ACM acm(machine, folder, tools);
    ASSERT_EQ(acm.Init({}), Rc()) << engine.shown();
    // Runs after the commit, so what the guest said is added to a backup that is already complete.
    EXPECT_EQ(acm.Complete(true, false, session.get(), backup.get()), Rc()) << engine.shown();
    EXPECT_TRUE(engine.shows("dismounted database old"));
    EXPECT_EQ(acm.isolated(), acm.detected());

    // The files of the guest lie under the path of the snapshot, in a directory of their own. The
    // document is fetched from there, restored and parsed, so the test covers the whole way from
    // guest to server and back.
    const VmObjectName name{backup->fsName, backup->snapshot.hl() + u"\\VSS_METADATA",
                            u"\\APPPROTECTIONDBINFO.XML"};
    std::vector<vmQueryEntry> found;
    EXPECT_EQ(backup->api.queryAll({.name = name}, found), Rc());
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(VmRestoreFile(backup->api, found[0].objId, u"C:\\info.xml"), Rc());
    VmApplicationInfo info;
    EXPECT_EQ(vmAppParseVMInfo(u"C:\\info.xml", info), Rc());
    EXPECT_EQ(vmAppGetDatabaseFiles(info, "SQL", "orders").size(), 1u);

    EXPECT_EQ(backup->api.beginTxn(), Rc());
    EXPECT_EQ(backup->api.deleteObject(backup->full.leader), Rc());
    EXPECT_EQ(backup->api.endTxn(), Rc());
    // The document goes with the backup's full group, although it was sent after the commit.
    EXPECT_NE(backup->api.initGetData(found[0].objId), Rc());

    // A name in the manifest that leads out of its directory makes Complete end with 6513.
    guest.namesInManifest = {"..\\..\\x.xml"};
    EXPECT_EQ(acm.Complete(true, false, session.get(), backup.get()), Rc(6513));
}

class MachinesDespiteLostLines : public MachinesAtServer {
protected:
    // With no interval between attempts to reconnect, the dropped lines do not slow the tests
    // down.
    MachinesDespiteLostLines() : MachinesAtServer("COMMRESTARTINTERVAL 0\n") {}
};

TEST_F(MachinesDespiteLostLines, countWhereTheLineIsLostAtTheirEnd) {
    for (int step = 1; step <= 2; ++step) {
        auto backup = begin();
        // Set only after begin, so the transactions counted are those of the commit. The line is
        // lost at the first of them, then at the second.
        server.dropLineAt<verb::EndTxnEnhanced>(step);
        commit(*backup);
        // One is right in both rounds: the second backup takes the place of the first, and a
        // repeated commit must not make two.
        EXPECT_EQ(backups().size(), 1u);
    }
}

TEST_F(MachinesDespiteLostLines, aLostLineLeavesNoneOut) {
    for (int step = 1; step <= 6; ++step) {
        MachineGroup group("vapp Shop\nmachine web\nmachine db\n");
        GroupBackup backup(session, group);
        // The loss is set up anew before each of the two calls, so both the start and the
        // completion of the group meet it at the same step.
        server.dropLineAt<verb::EndTxnEnhanced>(step);
        ASSERT_EQ(backup.BackupVAppInfo(), Rc()) << engine.shown();
        // No machine is really backed up here. Success is written into the outcome that the group
        // shares with its members, and the completion counts from it: web and db make 2.
        for (const VappMachine& member : backup.members())
            *member.outcome = {Rc(), u"\\SNAPSHOT_002000000_20260102030405", 1 << 20, 1 << 20, true};
        server.dropLineAt<verb::EndTxnEnhanced>(step);
        EXPECT_EQ(backup.PerformVAppCompletion(), Rc()) << engine.shown();
        EXPECT_EQ(backup.completed(), 2u) << "when the line is lost at the end of transaction " << step;
    }
    std::unique_ptr<vmAPISendData> api;
    ASSERT_EQ(vmVddkQueryVMInit(session, api), Rc());
    std::vector<GroupVersion> versions;
    EXPECT_EQ(vmQueryGroups(*api, u"Shop", versions), Rc());
    ASSERT_FALSE(versions.empty());
    EXPECT_TRUE(versions.back().isLast);
    EXPECT_EQ(versions.back().info.getVmBackedUpCount(), 2);
    EXPECT_EQ(vmVddkQueryVMTerm(std::move(api)), Rc());
}

TEST_F(MachinesDespiteLostLines, aListThatIsCutOffIsAskedForAgainOrAFailure) {
    auto backup = begin();
    const VmObjectName any{backup->fsName, u"\\*", u"\\*"};
    std::vector<vmQueryEntry> found;
    EXPECT_EQ(backup->api.queryAll({.name = any}, found), Rc());
    const std::size_t all = found.size();
    // The backup is not committed, but its groups already give enough entries for a list that can
    // be cut off.
    EXPECT_GT(all, 3u);
    server.dropLineAt<verb::BackQryEnhanced3>();
    EXPECT_EQ(backup->api.queryAll({.name = any}, found), Rc());
    // An equal count shows that the entries received before the loss are not kept alongside those
    // of the second answer.
    EXPECT_EQ(found.size(), all);
    // Takes away the means to reopen the session, so the next loss cannot be made good. The call
    // must then fail and leave the list empty, though it held entries before, so that nobody takes
    // a part for the whole.
    backup->api.reopensBy({});
    server.dropLineAt<verb::BackQryEnhanced3>();
    EXPECT_NE(backup->api.queryAll({.name = any}, found), Rc());
    EXPECT_TRUE(found.empty());
}

class ScannedMachines : public MachinesAtServer {
protected:
    ScannedMachines() : MachinesAtServer("VMBACKDIR C:\\machines\n") {}
};

TEST_F(ScannedMachines, haveTheirLastScanKept) {
    writeGuestPrograms(engine.machine());
    EXPECT_EQ(pswdFSetOtherPswd(StoredKind::vmGuest, u"WEB", {u"anna", Secret("secret")}), Rc());
    WindowsGuest guest(engine.machine().linuxPath("guest"));
    GuestMarks marks;
    const AcmTools tools{marks, guest.maker(), u"C:\\programs"};
    const auto machine = std::make_shared<viEntry>();
    describeWindows(*machine, u"web");
    machine->datacenter.put(u"ha-datacenter");
    const MachineScan scan{machine, u"ANNA", u"localhost"};
    // Looks into the server's catalogue directly. Each row gives two numbers, the result of the
    // scan and 1 or 0 for whether applications were stored, so a list of two means a single row.
    const auto kept = [&] {
        SqlDatabase sql;
        EXPECT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
        SqlRows rows = sql.query("SELECT result, length(applications) > 0 FROM platforms");
        std::vector<int> found;
        while (rows.next()) found.insert(found.end(), {rows.number<int>(0), rows.number<int>(1)});
        return found;
    };
    EXPECT_EQ(vmVddkScanVM(scan, session, tools), Rc()) << engine.shown();
    EXPECT_EQ(kept(), (std::vector{0, 1}));
    // The scan holds the same machine by shared pointer and sees the change. The failed scan
    // replaces the earlier row and its applications instead of adding a second.
    machine->vmPowerState = host::powerState::off;
    EXPECT_EQ(vmVddkScanVM(scan, session, tools), Rc(6542));
    EXPECT_EQ(kept(), (std::vector{6542, 0}));
}

// --- Records ---

TEST(MachineRecords, comeBackAsTheyWere) {
    // The texts are long on purpose: 60 times ä alone is 120 bytes in UTF-8. The length of the
    // record stands in its second byte, so the whole may not exceed 255.
    const VmObjInfo info{.displayName = std::u16string(60, u'ä'),
                         .ipAddress = std::u16string(40, u'1'),
                         .host = std::u16string(60, u'h'),
                         .size = u"1234567890123456789",
                         .uuid = std::u16string(39, u'u'),
                         .timestamp = u"20260102030405",
                         .backupType = VmInfoBackupType::ifIncr,
                         .numberOfDisks = 7,
                         .mblkNameLength = 12};
    const Bytes record = vmSetObjInfoVM(info);
    ASSERT_LE(record.size(), 255u);
    EXPECT_EQ(record[1], record.size());
    VmObjInfo read;
    ASSERT_EQ(vmGetObjInfoVM(record, read), Rc());
    EXPECT_EQ(read.uuid, info.uuid);
    EXPECT_EQ(read.size, info.size);
    EXPECT_EQ(read.timestamp, info.timestamp);
    EXPECT_EQ(read.backupType, info.backupType);
    EXPECT_EQ(read.numberOfDisks, 7);
    // The display name is the one field here that may come back shortened; the others checked have
    // to be whole.
    EXPECT_TRUE(info.displayName.starts_with(read.displayName));

    const VmDiskInfo disk{.label = u"Hard Disk 1",
                          .changeId = std::u16string(79, u'c'),
                          .uuid = std::u16string(38, u'd'),
                          .location = std::u16string(90, u'/')};
    VmDiskInfo readDisk;
    const Bytes diskRecord = vmSetObjInfoDiskData(disk);
    ASSERT_LE(diskRecord.size(), 255u);
    ASSERT_EQ(vmGetObjInfoDisk(diskRecord, readDisk), Rc());
    EXPECT_EQ(readDisk.changeId, disk.changeId);
    EXPECT_EQ(readDisk.uuid, disk.uuid);
    // The writer was given no block size, so this is the value that stands when none is set.
    EXPECT_EQ(readDisk.blockSize, 16384u);

    CVMRefObjInfo reference;
    // The number is 0x0102030405060708. All its bytes differ, so one that is lost or read from the
    // wrong place changes the result.
    reference.setSize(72623859790382856);
    EXPECT_EQ(reference.record().size(), 21u);
    EXPECT_EQ(CVMRefObjInfo(reference.record()).getSize(), 72623859790382856u);
}

// Passes if the four readers get through 20,000 records of 0 to 255 random bytes; what they return
// does not matter.
TEST(MachineRecords, ofAnyBytesDoNoHarm) {
    std::minstd_rand random(1);
    for (int i = 0; i < 20000; ++i) {
        Bytes bytes(random() % 256);
        for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random() >> 9);
        // Purely random bytes would seldom have a plausible beginning. Every second record
        // therefore gets a first byte from 0 to 8 and a zero as its third, if it has more than
        // four bytes, so that the readers get further into it.
        if (bytes.size() > 4 && i % 2) bytes[0] = static_cast<std::uint8_t>(i % 9), bytes[2] = 0;
        VmObjInfo machine;
        VmDiskInfo disk;
        VmFsInfo fileSpace;
        (void)vmGetObjInfoVM(bytes, machine);
        (void)vmGetObjInfoDisk(bytes, disk);
        (void)vmGetFsInfo(bytes, fileSpace);
        (void)CVMRefObjInfo(bytes).getIncSize();
    }
}

}  // namespace
}  // namespace zar
