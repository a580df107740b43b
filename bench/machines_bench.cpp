
// Disks of virtual machines on their way to a server inside the process and back. bench/machines runs it
// beside the system's own tools; MACHINE_DISK names the file that is sent, in chunks
// with MACHINE_DEDUP.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <random>
#include <vector>

#include "base/text/format.h"
#include "engine/test_engine.h"
#include "session/session.h"
#include "session/session_check.h"
#include "storage/test_server.h"
#include "vm/mover/job_services.h"
#include "vm/mover/server_groups.h"
#include "vm/mover/session_start.h"

namespace {

using namespace zar;

// The backup data can't be made without a host. This one reports success and leaves the vector as
// it is.
struct Host final : VmBackupHost {
    Rc ovfPutConfiguration(std::vector<std::uint8_t>&) override { return {}; }
};

// A server that has the disk as one object.
class SentDisk {
public:
    // Sends the whole disk. After the first failure the steps that depend on rc are passed over,
    // and id stays 0, which is how the benchmarks learn that there is nothing to read.
    SentDisk() {
        session_->attr.password = Secret(TestStorageServer::password);
        const char* const name = std::getenv("MACHINE_DISK");
        if (!name || checkSession(*session_, CheckFor::options).failed()) return;
        Host host;
        vmBackupData_t backup(session_, host);
        VmFilespaceNews news;
        backup.vmName = u"bench";
        backup.fsName = vmFileSpaceOf(backup.vmName);
        const VmObjectName object{backup.fsName, u"\\bench", u"\\disk"};
        Rc rc = VmStartAPISession(session_, api_);
        // Two starts on one session: api_ carries the data and stays for the later reads, while
        // backup.api serves the file space and goes with the constructor.
        if (rc.ok()) rc = VmStartAPISession(session_, backup.api);
        if (rc.ok()) rc = VmAddOrUpdateVmFilespace(backup, u"API", news);
        const int file = open(name, O_RDONLY | O_CLOEXEC);
        // Seeking to the end gives the size of a block device too, where stat would say 0. The
        // position left behind doesn't matter, because pread takes its own.
        size = static_cast<std::uint64_t>(lseek(file, 0, SEEK_END));
        // The time runs from beginTxn to endTxn, so it includes reading the disk's file but not
        // making the file space.
        const auto begin = std::chrono::steady_clock::now();
        if (rc.ok()) rc = api_.beginTxn();
        if (rc.ok()) rc = api_.initSendData({.name = object, .size = size});
        std::vector<std::uint8_t> block(1 << 20);
        for (std::uint64_t at = 0; rc.ok() && at < size;) {
            const ssize_t count = pread(file, block.data(), block.size(), static_cast<off_t>(at));
            if (count <= 0) break;
            rc = api_.sendData(ByteView(block).first(static_cast<std::size_t>(count)));
            // Goes on by what was really read: after a short read of 4096 bytes the next one
            // starts 4096 further on.
            at += static_cast<std::uint64_t>(count);
        }
        if (rc.ok()) rc = api_.termSendData();
        if (rc.ok()) rc = api_.endTxn();
        seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
        close(file);
        std::vector<vmQueryEntry> found;
        // Reading needs the object's id, so the server is asked for it by the name used for
        // sending.
        if (rc.ok()) rc = api_.queryAll({.name = object}, found);
        if (rc.ok() && !found.empty()) id = found.front().objId;
        // Set after success as well, but shown only if id is 0. An empty answer to the query thus
        // reads "nothing was sent: 0".
        problem = formatNarrow("nothing was sent: %d", rc);
    }
    // The disk is sent at the first call, whichever benchmark makes it, and later calls get the
    // same one.
    static SentDisk& only() {
        static SentDisk disk;
        return disk;
    }

    // So that the next one reads from the disk.
    void forgetCached() {
        // Offset 0 with length 0 stands for the whole file.
        for (const auto& container :
             std::filesystem::directory_iterator(engine_.machine().linuxPath("storage/data"))) {
            const int file = open(container.path().c_str(), O_RDONLY | O_CLOEXEC);
            (void)posix_fadvise(file, 0, 0, POSIX_FADV_DONTNEED);
            close(file);
        }
    }

    // Reads parts one behind the other, each whole.
    Rc read(std::span<const ObjectExtent> extents, std::vector<std::uint8_t>& room) {
        // All extents are announced at once and then fetched in the same order. room must hold the
        // largest of them, since first() doesn't check; each extent overwrites the one before.
        Rc rc = api_.beginGetData(extents, id);
        for (const ObjectExtent& extent : extents) {
            std::uint32_t count = 0;
            // Here moreData is the good answer: it says that bytes follow. Any other answer, even
            // plain success, becomes an error.
            if (rc.ok()) rc = api_.getObj(id) == Rc(apiRc::moreData) ? Rc() : Rc(1);
            if (rc.ok()) rc = api_.getData(std::span(room).first(extent.sectors * 512), count);
            if (rc.ok()) rc = api_.endGetObj();
        }
        return rc.ok() ? api_.termGetData() : rc;
    }

    std::uint64_t id = 0, size = 0;
    double seconds = 0;
    std::string problem = "there is no disk";

private:
    // += and ?: group from the right, so YES or NO is chosen first and then appended. The variable
    // only has to be set; its value isn't looked at.
    TestEngine engine_{std::string("COMMMETHOD TSMEM\nDEDUPLICATION ") +=
                       std::getenv("MACHINE_DEDUP") ? "YES\n" : "NO\n"};
    TestStorageServer server_;
    std::shared_ptr<SessionObject> session_ = new_SessionObject();
    vmAPISendData api_;
};

void send(benchmark::State& state) {
    SentDisk& disk = SentDisk::only();
    if (disk.id == 0) return state.SkipWithError(disk.problem.c_str());
    // The sending happened inside only(), before this loop, so the loop hands over the time that
    // was measured there.
    for ([[maybe_unused]] auto _ : state) state.SetIterationTime(disk.seconds);
    state.SetBytesProcessed(static_cast<std::int64_t>(disk.size));
}
BENCHMARK(send)->Iterations(1)->UseManualTime();

void read1300PartsARequest(benchmark::State& state) {
    SentDisk& disk = SentDisk::only();
    if (disk.id == 0) return state.SkipWithError(disk.problem.c_str());
    disk.forgetCached();
    constexpr std::uint64_t part = 64 * 1024;
    std::vector<std::uint8_t> room(part);
    std::uint64_t bytes = 0;
    for ([[maybe_unused]] auto _ : state)
        for (std::uint64_t at = 0; at < disk.size / part * part;) {
            // Each request takes up to mostParts parts of 64 KiB, or 128 sectors. What is left
            // behind the last whole part isn't read: of 200,000 bytes, 3 parts or 196,608 bytes
            // are. Both loops stop at that same boundary.
            std::vector<ObjectExtent> extents;
            for (; extents.size() < mostParts && at + part <= disk.size; at += part)
                extents.push_back({at, part / 512});
            if (disk.read(extents, room).failed()) return state.SkipWithError("read");
            bytes += extents.size() * part;
        }
    state.SetBytesProcessed(static_cast<std::int64_t>(bytes));
}
BENCHMARK(read1300PartsARequest)->Iterations(1)->UseRealTime();

void readAnywhere(benchmark::State& state) {
    SentDisk& disk = SentDisk::only();
    if (disk.id == 0) return state.SkipWithError(disk.problem.c_str());
    disk.forgetCached();
    std::vector<std::uint8_t> room(4096);
    std::uint64_t at = 0;
    for ([[maybe_unused]] auto _ : state) {
        // Eight sectors are 4096 bytes, just what room holds. Rounding down is needed because at
        // may leave the 4096 grid once it has wrapped round.
        const ObjectExtent extent{at / 4096 * 4096, 8};
        if (disk.read({&extent, 1}, room).failed()) return state.SkipWithError("read");
        // Moves on by 257 blocks of 4096, so neighbouring reads lie more than 1 MiB apart. The
        // remainder keeps the block inside the disk, which must be larger than 4096 bytes.
        at = (at + 1052672) % (disk.size - 4096);
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(readAnywhere)->Iterations(50000)->UseRealTime();

}  // namespace
