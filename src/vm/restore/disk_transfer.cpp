#include "vm/restore/disk_transfer.h"

#include <algorithm>
#include <chrono>
#include <mutex>

#include "base/codes.h"
#include "base/threads/blocks_behind.h"
#include "base/trace/trace_flags.h"
#include "vm/model/disk_reader.h"
#include "vm/mover/codes.h"
#include "vm/restore/codes.h"

namespace zar {
namespace {

struct Piece {
    std::uint64_t sector = 0;
    std::vector<std::uint8_t> bytes;

    void clear() { bytes.clear(); }
};

class Transfer {
public:
    Transfer(vmAPISendData& api, DiskPlace& place, const DiskProgress& progress)
        : api_(api), place_(place), progress_(progress) {}

    Rc bring(const DataObject& object) {
        std::uint16_t most = 0;
        if (const Rc rc = api_.getMaxObjPerGetData(most); rc.failed()) return rc;
        std::span<const vmDatExtent> left = object.extents;
        while (!left.empty()) {
            const auto now = left.first(std::min<std::size_t>(left.size(), std::max<std::uint16_t>(most, 1)));
            // What was written before the line was lost is written again.
            const Rc rc = api_.despiteLostLines([&] { return bring(object.id, now); });
            if (rc.failed()) return rc;
            left = left.subspan(now.size());
        }
        return {};
    }

    Rc end() {
        behind_.wait();
        return failure();
    }

private:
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
            if (rc.failed()) {
                (void)api_.termGetDataWithObj();
                return rc;
            }
            if (rc = api_.endGetObj(); rc.failed()) {
                (void)api_.termGetData();
                return rc;
            }
        }
        return api_.termGetData();
    }

    Rc bring(const vmDatExtent& extent) {
        std::uint64_t left = extent.numSectors * diskSectorSize;
        Rc more = moreFollows;
        while (left) {
            if (const Rc rc = failure(); rc.failed()) return rc;
            piece_.sector = extent.startSector + extent.numSectors - left / diskSectorSize;
            const std::size_t wanted = std::min<std::uint64_t>(left, size_);
            piece_.bytes.resize(wanted);
            std::size_t filled = 0;
            while (filled < wanted && more == moreFollows) {
                std::uint32_t count = 0;
                more = api_.getData(std::span(piece_.bytes).subspan(filled), count);
                if (more.failed() && more != moreFollows) return more;
                if (!count && more == moreFollows && ++empty_ > 1000) return rc::backupIncomplete;
                if (count) empty_ = 0;
                filled += count;
            }
            if (filled < wanted) return rc::backupIncomplete;
            left -= wanted;
            behind_.put(piece_);
        }
        return {};
    }

    void write(const Piece& piece) {
        if (failure().failed()) return;
        const auto start = std::chrono::steady_clock::now();
        Rc rc = place_.write(piece.sector, piece.bytes);
        if (rc.ok())
            rc = progress_(
                piece.bytes.size(),
                std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count());
        const std::lock_guard lock(mutex_);
        failure_.note(rc);
    }
    Rc failure() {
        const std::lock_guard lock(mutex_);
        return failure_.result();
    }

    vmAPISendData& api_;
    DiskPlace& place_;
    const DiskProgress& progress_;
    const std::size_t size_ = vmGetWriteBufferSize();
    Piece piece_;
    unsigned empty_ = 0;  // answers without a byte, one after the other
    std::mutex mutex_;
    FirstFailure failure_;
    Crew writer_{u"Disk Writer", 1};
    BlocksBehind<Piece> behind_{writer_, [this](const Piece& piece) { write(piece); }};
};

}  // namespace

std::size_t vmGetWriteBufferSize() {
    constexpr std::size_t usual = 256 << 10, most = 16 << 20;
    if (!testFlag(TEST_VMRESTORE_WRITE_IO_SIZE)) return usual;
    const std::int64_t wanted = std::int64_t{testFlagNumber(TEST_VMRESTORE_WRITE_IO_SIZE)} * diskSectorSize;
    return static_cast<std::size_t>(std::clamp<std::int64_t>(wanted, usual, most));
}

Rc restoreDisk(vmAPISendData& api, const DiskPlan& plan, DiskPlace& place, const DiskProgress& progress) {
    Transfer transfer(api, place, progress);
    Rc rc;
    for (const DataObject& object : plan.objects())
        if (rc = transfer.bring(object); rc.failed()) break;
    const Rc written = transfer.end();  // why reading ended, if it did not end by itself
    if (rc.ok()) rc = written;
    const Rc closed = place.close();
    return rc.failed() ? rc : closed;
}

}  // namespace zar
