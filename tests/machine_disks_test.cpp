// Disks of virtual machines on their way to a real server, from a disk in memory: each backup by itself tells
// the whole disk, and sends only what has changed.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "engine/test_engine.h"
#include "filespace/codes.h"
#include "session/session.h"
#include "session/session_check.h"
#include "storage/catalogue/sqlite.h"
#include "storage/test_server.h"
#include "vm/backup/codes.h"
#include "vm/backup/disk_sending.h"
#include "vm/backup/side_objects.h"
#include "vm/chains/backup_check.h"
#include "vm/model/codes.h"
#include "vm/mover/job_services.h"
#include "vm/mover/session_start.h"
#include "vm/mover/storage_policy.h"
#include "vm/tables/chain_queries.h"
#include "vm/tables/control_files.h"
#include "wire/backup_verbs.h"

namespace zar {
namespace {

// Blocks that were written since a moment are known by the moment's number, as long as nobody forgets.
class MemoryDisk final : public DiskReader {
public:
    static constexpr std::uint64_t grain = 65536;

    explicit MemoryDisk(std::size_t size) : bytes_(size), lastWrite_((size + grain - 1) / grain) {}

    std::uint64_t size() const override { return bytes_.size(); }
    Rc read(std::uint64_t at, std::span<std::byte> bytes) override {
        if (at + bytes.size() > bytes_.size()) return rc::readFailed;
        std::copy_n(bytes_.begin() + static_cast<std::ptrdiff_t>(at), bytes.size(), bytes.begin());
        return {};
    }
    std::optional<Areas> areas(const std::string& changeId) override {
        const int since = changeId == "*" ? 0 : std::atoi(changeId.c_str());
        if (since < known_ && changeId != "*") return std::nullopt;
        Areas found;
        for (std::size_t i = 0; i < lastWrite_.size(); ++i)
            if (lastWrite_[i] > since) found.push_back({i * grain / diskSectorSize, grain / diskSectorSize});
        return found;
    }

    void write(std::uint64_t at, std::size_t size) {
        for (std::uint64_t i = at; i < std::min<std::uint64_t>(at + size, bytes_.size()); ++i) {
            bytes_[i] = static_cast<std::byte>(random_() >> 7);
            lastWrite_[i / grain] = now_;
        }
    }
    void grow(std::size_t by) {
        bytes_.resize(bytes_.size() + by);
        lastWrite_.resize((bytes_.size() + grain - 1) / grain);
    }
    std::u16string moment() { return toUtf16(std::to_string(now_++)); }
    void forget() { known_ = now_; }
    const std::vector<std::byte>& bytes() const { return bytes_; }

private:
    std::vector<std::byte> bytes_;
    std::vector<int> lastWrite_;
    int now_ = 1, known_ = 0;
    std::minstd_rand random_{7};
};

struct Host final : VmBackupHost {
    Rc vmBackupPostMessage(VmMessageKind, const std::u16string& text) override {
        said += toUtf8(text) + '\n';
        return {};
    }
    Rc ovfPutConfiguration(std::vector<std::uint8_t>&) override { return {}; }
    std::string said;
};

class MachineDisks : public ::testing::Test {
protected:
    MachineDisks() {
        session->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
    }

    std::unique_ptr<vmBackupData_t> context(VmOperation operation) {
        auto backup = std::make_unique<vmBackupData_t>(session, host);
        backup->operation = operation;
        backup->vmName = u"web";
        backup->fsName = vmFileSpaceOf(u"web");
        backup->machine.uuid = u"4d0e1d9e-0000-0000-0000-000000000001";
        backup->snapshot.time = formatText(u"202601%02d030405", ++day);
        EXPECT_EQ(VmStartAPISession(session, backup->api), Rc()) << engine.shown();
        EXPECT_EQ(VmSetDATAndCTLMgmtClasses(*backup), Rc());
        VmFilespaceNews news;
        EXPECT_EQ(VmAddOrUpdateVmFilespace(*backup, u"KRVVM", news), Rc()) << engine.shown();
        VmObjInfo last;
        std::uint16_t since = 0;
        EXPECT_EQ(VmGetPreviousBackupInfo(*backup, last, since), Rc());
        return backup;
    }

    // A backup that fails is undone.
    Rc tryToBackUp(MemoryDisk& disk, int aborts = 0) {
        const auto backup = context(VmOperation::ifIncr);
        SentDisks sent;
        VmObjInfo info;
        Rc rc = VmCreateGroup(*backup, info);
        server.voteAbort(11, aborts);
        const DiskToSend wanted{.number = 1, .uuid = uuid, .changeId = disk.moment(), .reader = &disk};
        if (rc.ok()) rc = VmSendDisk(*backup, wanted, tables, sent);
        if (rc.ok()) rc = VmCommitBackup(*backup, info);
        if (rc.failed()) {
            EXPECT_EQ(VmRollbackBackup(*backup), Rc());
        }
        return rc;
    }

    // What it sent.
    SentDisks backUp(MemoryDisk& disk, VmOperation operation = VmOperation::ifIncr,
                     std::uint8_t excluded = 0) {
        const auto backup = context(operation);
        SentDisks sent;
        VmObjInfo info;
        EXPECT_EQ(VmCreateGroup(*backup, info), Rc()) << engine.shown();
        const DiskToSend wanted{.number = 1, .uuid = uuid, .changeId = disk.moment(), .reader = &disk};
        EXPECT_EQ(excluded ? VmSendExcludedDiskInfo(*backup, wanted, excluded)
                           : VmSendDisk(*backup, wanted, tables, sent),
                  Rc())
            << engine.shown() << host.said;
        EXPECT_EQ(VmCommitBackup(*backup, info), Rc()) << engine.shown();
        EXPECT_FALSE(engine.machine().exists("tables/Hard Disk 1"));
        return sent;
    }

    // The disk as the last backup has it.
    std::vector<std::byte> restored(std::size_t size) {
        const auto backup = context(VmOperation::ifIncr);
        const DiskGeometry geometry = geometryOfNewDisk(size);
        VolumeControl tables({u"C:\\back", JobNumber(0), geometry});
        std::set<Megablock> all;
        for (Megablock megablock; geometry.startOf(megablock) * diskSectorSize < size; ++megablock)
            all.insert(megablock);
        EarlierJob job;
        EXPECT_EQ(VmRetrieveCTLFiles(*backup, 1, all, tables, job), Rc()) << engine.shown();
        std::map<std::pair<Megablock, JobNumber>, std::vector<std::uint8_t>> data;
        for (const JobObject& object : job.objects.all())
            if (object.kind == JobObject::Kind::data) {
                EXPECT_EQ(VmRestoreFile(backup->api, object.id, u"C:\\data"), Rc());
                const std::string bytes = engine.machine().read("data");
                data[{object.megablock, object.job}].assign(bytes.begin(), bytes.end());
            }
        std::vector<std::byte> disk(size);
        const std::size_t blocks = (size + geometry.blockSize - 1) / geometry.blockSize;
        std::vector<std::optional<BlockPlace>> places(blocks);
        EXPECT_EQ(tables.getBlocksControlData(Block(0), places), Rc());
        for (std::size_t i = 0; i < blocks; ++i) {
            if (!places[i]) continue;
            const std::size_t at = i * geometry.blockSize,
                              count = std::min<std::size_t>(geometry.blockSize, size - at);
            const auto& object = data[{geometry.megablockOf(Block(i)), places[i]->job}];
            const std::size_t from = places[i]->sector * diskSectorSize;
            if (from + count > object.size()) {
                ADD_FAILURE() << "block " << i << " lies beyond its object";
                continue;
            }
            std::memcpy(disk.data() + at, object.data() + from, count);
        }
        return disk;
    }

    Host host;
    TestEngine engine{"COMMMETHOD TSMEM\n"};
    TestStorageServer server;
    std::shared_ptr<SessionObject> session = new_SessionObject();
    std::u16string uuid = u"disk-1";
    std::u16string tables = u"C:\\tables";
    int day = 0;
};

TEST_F(MachineDisks, eachBackupTellsTheWholeDisk) {
    MemoryDisk disk((130 << 20) + 512 * 5);  // a megablock, and a piece of another
    std::minstd_rand random(3);
    disk.write(0, 3 << 20);
    disk.write(129 << 20, 2 << 20);
    EXPECT_GT(backUp(disk).bytes, std::uint64_t{4} << 20);
    EXPECT_TRUE(restored(disk.size()) == disk.bytes());
    for (int i = 0; i < 6; ++i) {
        disk.write(random() % disk.size(), 1 + random() % 300'000);
        disk.write(random() % disk.size(), 1);
        if (i == 3) disk.grow(100'352);
        EXPECT_LT(backUp(disk).bytes, 700'000u);
        ASSERT_TRUE(restored(disk.size()) == disk.bytes()) << "backup " << i;
    }
    EXPECT_EQ(backUp(disk).bytes, 0u);
    EXPECT_TRUE(restored(disk.size()) == disk.bytes());
}

TEST_F(MachineDisks, areSentWholeWhereChangesMeanNothing) {
    MemoryDisk disk(4 << 20);
    disk.write(0, 1 << 20);
    backUp(disk);
    const auto expectWhole = [&](const char* why) {
        EXPECT_GE(backUp(disk).bytes, 1u << 20) << why;
        EXPECT_TRUE(restored(disk.size()) == disk.bytes()) << why;
        EXPECT_FALSE(host.said.empty()) << why;
        host.said.clear();
    };
    disk.forget();
    expectWhole("QEMU was killed");
    uuid = u"disk-2";
    expectWhole("another disk");
    backUp(disk, VmOperation::ifIncr, 1);
    disk.write(3 << 20, 1);
    expectWhole("it was left out");
}

TEST_F(MachineDisks, goOnWhenTheLineIsLost) {
    MemoryDisk disk(300 << 20);
    for (std::size_t at = 0; at < disk.size(); at += 100 << 20) disk.write(at, 2 << 20);
    server.dropLineAt<verb::BackIns>(7);
    backUp(disk);
    EXPECT_TRUE(restored(disk.size()) == disk.bytes());
}

TEST_F(MachineDisks, loseNothingWhereADiskIsFull) {
    MemoryDisk disk(8 << 20);
    disk.write(0, 1 << 20);
    backUp(disk);
    const std::vector<std::byte> before = disk.bytes();
    disk.write(2 << 20, 1 << 20);
    EXPECT_EQ(tryToBackUp(disk, 1), rc::noServerSpace);
    EXPECT_TRUE(restored(disk.size()) == before);
    tables = u"C:\\full";  // no folder can be made there
    engine.machine().write("full", "");
    EXPECT_EQ(tryToBackUp(disk), rc::vmBackupFailed);
    EXPECT_TRUE(host.said.find("/full/Hard Disk 1") != std::string::npos) << host.said;
    EXPECT_TRUE(restored(disk.size()) == before);
    tables = u"C:\\tables";
    backUp(disk);
    EXPECT_TRUE(restored(disk.size()) == disk.bytes());
}

// What the server lacks is named, whatever else it has.
TEST_F(MachineDisks, areCheckedWithoutTheirData) {
    MemoryDisk disk(260 << 20);
    disk.write(0, 1 << 20);
    disk.write(200 << 20, 1 << 20);
    backUp(disk);
    disk.write(5, 1);
    backUp(disk);
    const auto backup = context(VmOperation::ifIncr);
    std::vector<vmQueryEntry> snapshots, members, objects;
    const VmObjectName any{backup->fsName, {}, {}};
    ASSERT_EQ(vmGetSnapshotsForFull(backup->api, u"web", backup->fsName, {.leader = backup->previous.full},
                                    snapshots),
              Rc());
    ASSERT_EQ(snapshots.size(), 1u);
    ASSERT_EQ(backup->api.queryAll(
                  {.type = apiQuery::groupMembers, .name = any, .leader = snapshots.front().objId}, members),
              Rc());
    BackupContents contents;
    contents.fs = backup->fsName;
    contents.info.mblkNameLength = 8;
    std::optional<VmDiskInfo> info;
    ASSERT_EQ(lastDiskInfo(*backup, 1, info), Rc());
    const auto job = std::ranges::find(members, true, &vmQueryEntry::isGroupLeader);
    ASSERT_TRUE(job != members.end());
    contents.disks.push_back({.diskNumber = 1, .diskObjId = job->objId, .diskObjInfo = *info});
    const auto missing = [&] {
        std::string names;
        const auto note = [&](std::uint32_t, const std::u16string& name) { names += toUtf8(name) + ' '; };
        const Rc rc = vmVerifySnapshot(backup->api, contents, {.isMissing = note});
        EXPECT_EQ(rc, names.empty() ? rc::success : rc::partsMissing);
        return names;
    };
    EXPECT_EQ(missing(), "");
    ASSERT_EQ(
        backup->api.queryAll({.type = apiQuery::groupMembers, .name = any, .leader = job->objId}, objects),
        Rc());
    EXPECT_EQ(objects.size(), 6u);  // three of data, two tables, the bitmap
    for (const vmQueryEntry& object : objects) {
        SqlDatabase catalogue;
        ASSERT_EQ(catalogue.open(u"C:\\storage\\catalogue.db"), Rc());
        const auto change = [&](const char* statement) {
            return catalogue.run(statement, job->objId, object.objId);
        };
        ASSERT_EQ(change("DELETE FROM members WHERE leader = ? AND member = ?"), Rc());
        const std::string name = toUtf8(object.ll);
        EXPECT_NE(missing().find(name), std::string::npos) << name;
        ASSERT_EQ(change("INSERT INTO members VALUES (?, ?, 2)"), Rc());
    }
}

}  // namespace
}  // namespace zar
