
// Whether a backup of a virtual machine is whole, and one full backup made out of periodic ones: how long
// that takes over so many objects, in a server inside the process. Beside it what sqlite3 takes to list the
// same objects from the catalogue, and cp to copy their tables.
#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <vector>

#include "base/text/format.h"
#include "engine/test_engine.h"
#include "session/session.h"
#include "session/session_check.h"
#include "storage/test_server.h"
#include "vm/chains/backup_check.h"
#include "vm/chains/last_backup_check.h"
#include "vm/mover/job_services.h"
#include "vm/mover/session_start.h"
#include "vm/mover/storage_policy.h"
#include "vm/tables/control_files.h"
#include "vm/tables/lookup_table.h"
#include "vm/tables/megablock_bitmap.h"
#include "vm/tables/transactions.h"

namespace {

using namespace zar;

struct Host final : VmBackupHost {
    Rc ovfPutConfiguration(std::vector<std::uint8_t>& document) override {
        document = {'o', 'v', 'f'};
        return {};
    }
};

// A full backup with 50 objects for each megablock, and an incremental one that needs nearly all of them.
class Chain {
public:
    static constexpr std::uint32_t jobs = 50;

    explicit Chain(std::uint32_t megablocks) : megablocks_(megablocks) {
        session_->attr.password = Secret(TestStorageServer::password);
        Rc rc = checkSession(*session_, CheckFor::options);
        if (rc.ok()) rc = send(VmOperation::full, 1, megablocks);
        if (rc.ok()) rc = send(VmOperation::incr, 0, 1);
        if (rc.ok()) rc = begin(VmOperation::ifIncr);
        if (rc.failed()) problem = formatNarrow("no chain: %d", rc);
    }

    Rc check() {
        BackupContents backup;
        Rc rc = vmGetRestoreDetails(last_->api, u"bench", std::nullopt, backup);
        const SnapshotNews nobody{.isMissing = [](std::uint32_t, const std::u16string&) {}};
        return rc.ok() ? vmVerifySnapshot(last_->api, backup, nobody) : rc;
    }
    Rc makeFull() {
        bool isNew = false;
        const Rc rc = LastBackups().vmGenerateSyntheticFull(*last_, isNew);
        return rc.ok() && !isNew ? Rc(1) : rc;
    }
    // What the system's own tools need.
    bool copy() {
        const std::string home = engine_.machine().linuxPath("");
        const std::string list =
            "sqlite3 -readonly " + engine_.machine().linuxPath("storage/catalogue.db") +
            " 'SELECT v.id, v.shortName, d.path FROM members m JOIN versions v ON v.id = "
            "m.member JOIN directories d ON d.id = v.directory' >" +
            home + "/list && rm -rf " + home + "/copies && cp -r " + home + "/tables " + home + "/copies";
        return std::system(list.c_str()) == 0;
    }
    void keepTables() {
        for (std::uint32_t i = 0; i < megablocks_; ++i) {
            const std::vector<std::uint8_t> bytes = table(i);
            engine_.machine().write("tables/" + std::to_string(i),
                                    {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
        }
    }

    std::string problem;

private:
    // Small blocks: what counts is how many objects there are.
    static constexpr DiskGeometry geometry{1024, 512};

    Rc begin(VmOperation operation) {
        last_ = std::make_unique<vmBackupData_t>(session_, host_);
        vmBackupData_t& backup = *last_;
        backup.operation = operation;
        backup.vmName = u"bench";
        backup.fsName = vmFileSpaceOf(backup.vmName);
        backup.machine.uuid = u"4d0e1d9e-0000-0000-0000-000000000001";
        backup.snapshot.time = operation == VmOperation::full ? u"20260102030405" : u"20260103030405";
        VmFilespaceNews news;
        VmObjInfo last;
        std::uint16_t since = 0;
        Rc rc = VmStartAPISession(session_, backup.api);
        if (rc.ok()) rc = backup.turn.take(backup.vmName);
        if (rc.ok()) rc = VmSetDATAndCTLMgmtClasses(backup);
        if (rc.ok()) rc = VmAddOrUpdateVmFilespace(backup, u"KRVVM", news);
        return rc.ok() ? VmGetPreviousBackupInfo(backup, last, since) : rc;
    }

    static std::vector<std::uint8_t> table(std::uint32_t megablock) {
        std::vector<std::uint8_t> bytes((20 + 9 * geometry.blocksPerMegablock + 511) / 512 * 512);
        LookupTable made(Megablock(megablock), geometry);
        for (std::uint32_t block = 0; block < geometry.blocksPerMegablock; ++block) {
            const std::uint32_t job = block % jobs + 1;
            std::uint8_t* const entry = &bytes[20 + 9 * block];
            std::fill_n(entry, 9, std::uint8_t{0});
            entry[4] = static_cast<std::uint8_t>(job);
        }
        for (int i = 0; i < 4; ++i)
            bytes[8 + static_cast<std::size_t>(i)] = static_cast<std::uint8_t>(megablock >> (8 * i));
        return bytes;
    }

    Rc put(const std::u16string& name, std::uint32_t job, ByteView content) {
        vmBackupData_t& backup = *last_;
        const VmObjectName object{backup.fsName, backup.snapshot.hlOfDisk(u"Hard Disk 1") + vmJobLl(job),
                                  u'\\' + name};
        Rc rc = joinJob(backup, backup.api, 1);
        if (rc.ok())
            rc = backup.api.initSendData(
                {.name = object, .mgmtClass = backup.dataMgmtClass, .size = content.size()});
        if (rc.ok()) rc = backup.api.sendData(content);
        return rc.ok() ? backup.api.termSendData() : rc;
    }

    Rc send(VmOperation operation, std::uint32_t first, std::uint32_t end) {
        if (const Rc rc = begin(operation); rc.failed()) return rc;
        vmBackupData_t& backup = *last_;
        VmObjInfo info;
        info.size = u"1";
        if (const Rc rc = VmCreateGroup(backup, info); rc.failed()) return rc;
        const std::vector<std::uint8_t> disk =
            vmSetObjInfoDiskData({.capacity = megablocks_ * geometry.sectorsPerMegablock() * 512,
                                  .label = u"Hard Disk 1",
                                  .blocksPerMblk = geometry.blocksPerMegablock,
                                  .blockSize = geometry.blockSize});
        Rc rc = VmCreateDiskGroup(backup.api,
                                  {.snapshot = backup.snapshot,
                                   .fs = backup.fsName,
                                   .mgmtClass = backup.dataMgmtClass,
                                   .diskName = u"Hard Disk 1",
                                   .objInfo = disk,
                                   .jobOffset = 1,
                                   .closeLeader = backup.backupLeader(),
                                   .snapshotLeader = backup.snapshotLeader()},
                                  backup.jobLeader);
        if (rc.ok()) rc = VmSendOVF(backup);
        const std::uint32_t own = backup.snapshot.number + 1;
        const std::vector<std::uint8_t> data(geometry.blockSize, 'x');
        if (rc.ok())
            rc = inTransactions(
                backup, std::size_t{end - first} * (jobs + 1), [&](std::size_t index, std::uint64_t& bytes) {
                    const auto megablock = first + static_cast<std::uint32_t>(index / (jobs + 1));
                    const auto job = static_cast<std::uint32_t>(index % (jobs + 1));
                    const std::vector<std::uint8_t> content = job == 0 ? table(megablock) : data;
                    bytes = content.size();
                    if (job == 0) bitmap_.mark(Megablock(megablock), JobNumber(own));
                    return put(formatText(job == 0 ? u"MBLK%04x.CTL" : u"MBLK%04x.DAT", megablock),
                               job == 0 ? own : job, content);
                });
        if (rc.ok()) rc = bitmap_.write(u"C:\\bitmap");
        if (rc.ok())
            rc = inTransactions(backup, 1, [&](std::size_t, std::uint64_t& bytes) {
                const std::string file = engine_.machine().read("bitmap");
                bytes = file.size();
                return put(u"BITMAP.DAT", own,
                           {reinterpret_cast<const std::uint8_t*>(file.data()), file.size()});
            });
        if (rc.ok()) rc = VmCommitBackup(backup, {.numberOfDisks = 1});
        last_.reset();
        return rc;
    }

    const std::uint32_t megablocks_;
    TestEngine engine_{"COMMMETHOD TSMEM\nDEDUPLICATION NO\nVMBACKDIR C:\\machines\n"};
    TestStorageServer server_;
    std::shared_ptr<SessionObject> session_ = new_SessionObject();
    Host host_;
    MegablockBitmap bitmap_;
    std::unique_ptr<vmBackupData_t> last_;
};

void overObjects(benchmark::State& state) {
    Chain chain(static_cast<std::uint32_t>(state.range(0)) / Chain::jobs);
    if (!chain.problem.empty()) return state.SkipWithError(chain.problem.c_str());
    chain.keepTables();
    const auto seconds = [](auto&& work) {
        const auto begin = std::chrono::steady_clock::now();
        work();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
    };
    Rc rc;
    for ([[maybe_unused]] auto _ : state) {
        state.counters["tools"] = seconds([&] { (void)chain.copy(); });
        state.counters["check"] = seconds([&] { rc = chain.check(); });
        if (rc.ok()) state.counters["newFull"] = seconds([&] { rc = chain.makeFull(); });
    }
    if (rc.failed()) state.SkipWithError(formatNarrow("rc = %d", rc).c_str());
}
BENCHMARK(overObjects)->Arg(10000)->Arg(100000)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
