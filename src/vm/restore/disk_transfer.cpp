/*
 * Copies a disk's objects to its place: several sessions take objects from one shared list, cut
 * each extent into pieces of the write buffer's size and hand them to one writer behind them. A
 * bringer asks the writer for its failure before each piece, and an object that a helper could not
 * finish goes back to the list for the first session. restoreDisk therefore joins the sessions,
 * then waits for the writer, then closes the place. HostDisk is such a place: it repeats failed
 * writes for a while and fills up the last block with zeros where whole blocks are written.
 */
#include "vm/restore/disk_transfer.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <new>
#include <ranges>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/threads/blocks_behind.h"
#include "base/threads/thread_manager.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "restore/restore_object.h"
#include "session/session.h"
#include "vm/model/disk_reader.h"
#include "vm/mover/session_start.h"
#include "vm/restore/codes.h"

namespace zar {
namespace {

// What one write takes. A bringer sets both fields anew before each put, so nothing depends on
// what put leaves behind in them.
struct Piece {
    std::uint64_t sector = 0;
    std::vector<std::uint8_t> bytes;

    void clear() { bytes.clear(); }
};

// Writes pieces one after the other, whoever brings them. Its first failure is one for all.
class Writer {
public:
    Writer(DiskPlace& place, const DiskProgress& progress) : place_(place), progress_(progress) {}

    void put(Piece& piece) { behind_.put(piece); }
    // Asked by the bringers while the writer notes its results, hence the lock.
    Rc failure() {
        const std::lock_guard lock(mutex_);
        return failure_.result();
    }
    Rc end() {
        // Waiting comes first: a piece that is still queued may fail, and to ask before it is done
        // would miss that.
        behind_.wait();
        return failure();
    }

private:
    // An exception that left this noexcept function would end the process, so lack of memory
    // becomes a result like others.
    void write(const Piece& piece) noexcept {
        Rc rc;
        try {
            // The mutex is not held here: writeOne takes it in failure(), and bringers that ask
            // would have to wait as long as the disk does.
            rc = writeOne(piece);
        } catch (const std::bad_alloc&) {
            rc = rc::noMemory;
        }
        const std::lock_guard lock(mutex_);
        failure_.note(rc);
    }
    Rc writeOne(const Piece& piece) {
        // After a failure the pieces that are still queued are passed over, not written.
        if (const Rc rc = failure(); rc.failed()) return rc;
        const auto start = std::chrono::steady_clock::now();
        Rc rc = place_.write(piece.sector, piece.bytes);
        // Progress hears only of pieces that were written, and its own failure is noted like that
        // of a write.
        if (rc.ok())
            rc = progress_(
                piece.bytes.size(),
                std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count());
        return rc;
    }

    DiskPlace& place_;
    const DiskProgress& progress_;
    std::mutex mutex_;
    FirstFailure failure_;
    // This and behind_ are declared last so that they are destroyed first: write() uses the mutex
    // and the failure above.
    Crew crew_{u"Disk Writer", 1};
    BlocksBehind<Piece> behind_{crew_, [this](const Piece& piece) noexcept { write(piece); }};
};

// Brings objects by one session.
class Bringer {
public:
    Bringer(vmAPISendData& api, Writer& writer, std::atomic<std::uint64_t>& lanFree)
        : api_(api), writer_(writer), lanFree_(lanFree) {}

    Rc bring(const DataObject& object) {
        std::uint16_t most = 0;
        if (const Rc rc = api_.getMaxObjPerGetData(most); rc.failed()) return rc;
        std::span<const vmDatExtent> left = object.extents;
        while (!left.empty()) {
            // With 10 extents and a limit of 4 the requests have 4, 4 and 2. A limit of 0 counts
            // as 1, since a request without extents would leave `left` as it is and the loop would
            // not end.
            const auto now = left.first(std::min<std::size_t>(left.size(), std::max<std::uint16_t>(most, 1)));
            // What was written before the line was lost is written again.
            const Rc rc = api_.despiteLostLines([&] { return bring(object.id, now); });
            if (rc.failed()) return rc;
            left = left.subspan(now.size());
        }
        return {};
    }

private:
    // One request: its extents come in the order in which they were asked for, each between getObj
    // and endGetObj.
    Rc bring(std::uint64_t id, std::span<const vmDatExtent> extents) {
        std::vector<ObjectExtent> parts;
        for (const vmDatExtent& extent : extents)
            parts.push_back({extent.offsetInDatFile, extent.numSectors});
        if (const Rc rc = api_.beginGetData(parts, id); rc.failed()) return rc;
        for (const vmDatExtent& extent : extents) {
            Rc rc = api_.getObj(id);
            if (rc == rc::dataFollows) rc = bring(extent);
            // There must be some: the tables say so.
            if (rc == rc::finished) rc = rc::backupIncomplete;
            // The object is still open here, so the request is ended together with it; after
            // endGetObj the request alone is. What ending it returns is dropped, to keep the
            // failure that came first.
            if (rc.failed()) {
                (void)api_.termGetDataWithObj();
                return rc;
            }
            if (rc = api_.endGetObj(); rc.failed()) {
                (void)api_.termGetData();
                return rc;
            }
        }
        std::uint64_t bytes = 0;
        const Rc rc = api_.termGetData(&bytes);
        // The count is atomic because the bringers of the other sessions add to it too.
        lanFree_ += bytes;
        return rc;
    }

    // Leaves out no sector: it succeeds only when the whole extent has been handed to the writer.
    Rc bring(const vmDatExtent& extent) {
        std::uint64_t left = extent.numSectors * diskSectorSize;
        Rc more = moreFollows;
        while (left) {
            // Without this a session would go on reading for a disk that takes no more.
            if (const Rc rc = writer_.failure(); rc.failed()) return rc;
            // An extent of 1280 sectors of 512 bytes with pieces of 256 KiB gives 256, 256 and 128
            // KiB, at 0, 512 and 1024 sectors from its start.
            piece_.sector = extent.startSector + extent.numSectors - left / diskSectorSize;
            const std::size_t wanted = std::min<std::uint64_t>(left, size_);
            piece_.bytes.resize(wanted);
            std::size_t filled = 0;
            // An answer may bring fewer bytes than there is room for, so the piece is filled by as
            // many as it takes.
            while (filled < wanted && more == moreFollows) {
                std::uint32_t count = 0;
                more = api_.getData(std::span(piece_.bytes).subspan(filled), count);
                if (more.failed() && more != moreFollows) return more;
                // The 1001st empty answer in a row ends the wait for a server that promises more
                // but sends nothing. The row goes on across pieces and extents until a byte comes.
                if (!count && more == moreFollows && ++empty_ > 1000) return rc::backupIncomplete;
                if (count) empty_ = 0;
                filled += count;
            }
            // The server ended before the extent did. `more` lives longer than a piece, so an end
            // that falls just between two pieces is found here in the next turn.
            if (filled < wanted) return rc::backupIncomplete;
            left -= wanted;
            writer_.put(piece_);
        }
        return {};
    }

    vmAPISendData& api_;
    Writer& writer_;
    std::atomic<std::uint64_t>& lanFree_;
    const std::size_t size_ = vmGetWriteBufferSize();
    Piece piece_;
    unsigned empty_ = 0;  // answers without a byte, one after the other
};

// Several sessions share the objects of a disk. No sector is in two of them, so any may come first.
class Transfer {
public:
    Transfer(const std::shared_ptr<SessionObject>& session, std::span<const DataObject> objects,
             Writer& writer)
        : session_(session), writer_(writer) {
        // take() removes from the back, so reversing makes the first object the first one taken.
        // Only pointers are kept: the caller's objects must outlive this.
        for (const DataObject& object : objects | std::views::reverse) left_.push_back(&object);
    }

    Rc run(vmAPISendData& api) {
        // The calling thread is one of the sessions, so one helper fewer is needed. The max keeps
        // a disk without objects from giving 0 - 1, a huge number.
        std::vector<ManagedThread> helpers(std::max<std::size_t>(wanted(), 1) - 1);
        for (ManagedThread& helper : helpers)
            if (BeginNamedThread(
                    helper, u"disk bringer", [this] { help(); }, ThreadLimit::helps)
                    .failed())
                break;
        const Rc rc = bringAll(api);
        // The list may look empty while a helper still holds an object that it will give back.
        // Only after the joins is it certain what is left for the last round.
        for (ManagedThread& helper : helpers) {
            if (rc.failed()) helper.requestStop();
            helper.join();
        }
        return rc.ok() ? bringAll(api) : rc;  // what they gave back at last
    }
    std::uint64_t lanFree() const { return lanFree_; }

private:
    // A server with tapes has no more drives than that for us.
    std::size_t wanted() const {
        constexpr std::size_t usual = 3;
        return std::min<std::size_t>({usual, left_.size(), session_->attr.maxMountPoints});
    }

    // A helper that gets no session, or fails, is no failure: the first session does its part, waits for a
    // server that is away, and says what is wrong.
    void help() {
        vmAPISendData api;
        if (VmStartAPISession(session_, api, {.disableDedup = true}).ok()) (void)bringAll(api);
    }

    Rc bringAll(vmAPISendData& api) {
        Bringer bringer(api, writer_, lanFree_);
        while (const DataObject* const object = take())
            if (const Rc rc = bring(bringer, *object); rc.failed()) {
                // Given back whole: whoever takes it next begins at its first extent and writes
                // the same bytes again to the same sectors.
                const std::lock_guard lock(mutex_);
                left_.push_back(object);
                return rc;
            }
        return {};
    }
    // A helper without memory would just end, and its object be missing in the disk.
    static Rc bring(Bringer& bringer, const DataObject& object) try {
        return bringer.bring(object);
    } catch (const std::bad_alloc&) {
        return rc::noMemory;
    }
    const DataObject* take() {
        const std::lock_guard lock(mutex_);
        if (left_.empty()) return nullptr;
        const DataObject* const object = left_.back();
        left_.pop_back();
        return object;
    }

    const std::shared_ptr<SessionObject>& session_;
    Writer& writer_;
    std::atomic<std::uint64_t> lanFree_ = 0;
    std::mutex mutex_;
    std::vector<const DataObject*> left_;  // the next one last: to give it back takes no memory
};

}  // namespace

// The result is a multiple of the sector size, on which the bringer's reckoning of sectors relies.
// With sectors of 512 bytes a flag of 2048 gives 1 MiB, while 100 gives 50 KiB and is raised to
// 256 KiB.
std::size_t vmGetWriteBufferSize() {
    constexpr std::size_t usual = 256 << 10, most = 16 << 20;
    if (!testFlag(TEST_VMRESTORE_WRITE_IO_SIZE)) return usual;
    const std::int64_t wanted = std::int64_t{testFlagNumber(TEST_VMRESTORE_WRITE_IO_SIZE)} * diskSectorSize;
    return static_cast<std::size_t>(std::clamp<std::int64_t>(wanted, usual, most));
}

Rc restoreDisk(vmAPISendData& api, const std::shared_ptr<SessionObject>& session,
               std::span<const DataObject> objects, DiskPlace& place, const DiskProgress& progress,
               std::uint64_t& lanFree) {
    Writer writer(place, progress);
    Transfer transfer(session, objects, writer);
    // When run returns the helpers are joined, so no piece can be put after the writer's end was
    // awaited.
    Rc rc = transfer.run(api);
    lanFree = transfer.lanFree();
    const Rc written = writer.end();  // why reading ended, if it did not end by itself
    if (rc.ok()) rc = written;
    // Closed after a failure too, but what closing returns counts only if nothing failed before.
    const Rc closed = place.close();
    return rc.failed() ? rc : closed;
}

Rc restoreDisk(vmAPISendData& api, restoreObj& restObj, const DiskPlan& plan, DiskPlace& place,
               const DiskProgress& progress) {
    // A reference into the restore's own news: the call below fills it, and the reports after it
    // can tell of it.
    std::uint64_t& lanFree = restObj.notifyInfo.lanFree[3];
    Rc rc = restoreDisk(api, restObj.sessP, plan.objects(), place, progress, lanFree);
    if (rc.ok() && lanFree != 0) rc = restObj.report(RestoreNews::lanFreeStats);
    return rc.ok() ? restObj.report(RestoreNews::restored, {}, plan.bytes()) : rc;
}

Rc HostDisk::open(DiskConnection* connection, const std::string& path, std::uint64_t dataSize,
                  std::uint32_t blockSizeMB) {
    if (const Rc rc = visdk()->vddksdkOpen(connection, path, 4, "", disk_); rc.failed()) return rc;
    dataEnd_ = blockEnd_ = dataSize / diskSectorSize;
    // Over the storage network whole blocks are written.
    if (blockSizeMB && transport().find("san") != std::string::npos) {
        // Rounds up to whole blocks: with 1 MB blocks of 2048 sectors, data that ends at 5000 is
        // filled up to 6144. Data that ends on a block's edge stays as it is.
        const std::uint64_t block = (std::uint64_t{blockSizeMB} << 20) / diskSectorSize;
        blockEnd_ = (dataEnd_ + block - 1) / block * block;
    }
    return {};
}

Rc HostDisk::write(std::uint64_t sector, std::span<const std::uint8_t> bytes) {
    if (const Rc rc = writeToVMDKDisk(sector, bytes); rc.failed()) return rc;
    // Last by its place, not by time: pieces come in any order, and the one that ends where the
    // data ends brings the filling along.
    const bool isLast = sector + bytes.size() / diskSectorSize == dataEnd_;
    return isLast && blockEnd_ > dataEnd_ ? writeToEndOfBlock() : Rc();
}

Rc HostDisk::writeToEndOfBlock() {
    const std::vector<std::uint8_t> zeros(vmGetWriteBufferSize());
    // From 5000 to 6144 with a buffer of 512 sectors this writes 512, 512 and 120.
    for (std::uint64_t at = dataEnd_; at < blockEnd_;) {
        const std::uint64_t count = std::min<std::uint64_t>(blockEnd_ - at, zeros.size() / diskSectorSize);
        if (const Rc rc = writeToVMDKDisk(at, std::span(zeros).first(count * diskSectorSize)); rc.failed())
            return rc;
        at += count;
    }
    return {};
}

Rc HostDisk::writeToVMDKDisk(std::uint64_t sector, std::span<const std::uint8_t> bytes) {
    const std::uint64_t count = bytes.size() / diskSectorSize;
    Rc rc = visdk()->vddksdkWrite(disk_, sector, count, bytes.data());
    if (rc.ok()) return rc;
    ZAR_TRACE(TR_VMREST, "Write failed (rc=%d): startSector=%lld, numberOfSectors=%lld\n", rc, sector, count);
    if (testFlag(TEST_VMRESTORE_VDDK_SINGLERETRY))
        rc = visdk()->vddksdkWrite(disk_, sector, count, bytes.data());
    else if (rc != rc::diskFull)  // who waits should know at once
        rc = retryWrite(sector, bytes, rc);
    // With this flag a failed write is reported as done and the restore goes on; only the user's
    // abort still ends it.
    return testFlag(TEST_VMRESTORE_CONTINUE_ON_WRITE_FAILURE) && rc != rc::abortedByUser ? Rc() : rc;
}

Rc HostDisk::retryWrite(std::uint64_t sector, std::span<const std::uint8_t> bytes, Rc first) {
    using std::chrono::seconds, std::chrono::steady_clock;
    constexpr seconds usual{120}, delay{10};
    const std::int32_t wanted = testFlagNumber(TEST_VMRESTORE_VDDK_WRITERETRY);
    const auto end = steady_clock::now() + (wanted >= 1 ? seconds(wanted) : usual);
    // The first repetition comes at once, the next ones 10 seconds after the last has failed. The
    // time limit is looked at only between writes, so there is at least one, however short the
    // limit.
    for (Rc rc = first;;) {
        rc = visdk()->vddksdkWrite(disk_, sector, bytes.size() / diskSectorSize, bytes.data());
        if (rc.ok()) return rc;
        // Waits in steps of 100 ms, so that an abort or the end of the time is noticed soon and
        // not after the full delay.
        for (const auto next = steady_clock::now() + delay; steady_clock::now() < next;) {
            if (steady_clock::now() >= end) return rc;
            if (const Rc asked = goesOn_(); asked.failed()) return asked;
            if (const Rc slept = psThreadDelay(std::chrono::milliseconds(100)); slept.failed()) return slept;
        }
    }
}

Rc HostDisk::close() {
    // The handle is cleared before the call, so the destructor closes nothing a second time, even
    // if this close failed.
    return disk_ ? visdk()->vddksdkClose(std::exchange(disk_, nullptr)) : Rc();
}

}  // namespace zar
