/*
 * Keeps the tables of one job: a bitmap that tells which job wrote each megablock's table, and the
 * tables themselves, read when first needed and held within a limit of memory. Changes are made to
 * tables that may come from an earlier job, but are written under the current one, so earlier
 * files stay as they are. The public methods take the mutex, while load, loadToChange, makeRoom
 * and save expect it to be held. The recorders at the end turn the extents sent into block places
 * or into a plain list.
 */
#include "vm/tables/volume_control.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "vm/tables/codes.h"
#include "vm/tables/whole_files.h"

namespace zar {
namespace {

constexpr std::size_t memoryOfTables = std::size_t{16} << 20;

constexpr std::size_t record = 16;  // of a list of extents

}  // namespace

// Reads the bitmap only; tables follow on demand. Tables still in memory are dropped without being
// written, so this belongs before any change.
Rc VolumeControl::copyVolumeControlData(JobNumber previous) {
    std::lock_guard lock(mutex_);
    loaded_.clear();
    return bitmap_.read(job_.file(previous, bitmapName), previous);
}

Rc VolumeControl::setBlockRangeControlData(Block first, std::span<const BlockPlace> places) {
    std::lock_guard lock(mutex_);
    while (!places.empty()) {
        const Megablock megablock = job_.geometry.megablockOf(first);
        const auto at = static_cast<std::uint32_t>((first - job_.geometry.firstBlock(megablock)).value);
        // Takes as much as fits in this megablock. With 8192 blocks in each, five places from
        // block 8190 on go as two into the first and three into the next.
        const std::size_t count = std::min<std::size_t>(job_.geometry.blocksPerMegablock - at, places.size());
        Loaded* loaded = nullptr;
        if (Rc rc = loadToChange(megablock, loaded); rc.failed()) return rc;
        for (std::uint32_t i = 0; i < count; ++i) loaded->table.set(at + i, places[i]);
        places = places.subspan(count);
        first += Block(count);
    }
    return rc::success;
}

// Empties the table but keeps it as one of this job, so the blocks not recorded afterwards have no
// place, rather than one in an older object.
Rc VolumeControl::beginAnew(Megablock megablock) {
    std::lock_guard lock(mutex_);
    Loaded* loaded = nullptr;
    if (Rc rc = loadToChange(megablock, loaded); rc.failed()) return rc;
    loaded->table.clear();
    return rc::success;
}

Rc VolumeControl::getBlocksControlData(Block first, std::span<std::optional<BlockPlace>> places) {
    std::lock_guard lock(mutex_);
    while (!places.empty()) {
        const Megablock megablock = job_.geometry.megablockOf(first);
        const auto at = static_cast<std::uint32_t>((first - job_.geometry.firstBlock(megablock)).value);
        const std::size_t count = std::min<std::size_t>(job_.geometry.blocksPerMegablock - at, places.size());
        Loaded* loaded = nullptr;
        if (Rc rc = load(megablock, loaded); rc.failed()) return rc;
        // A megablock without a table is no failure: its blocks have no place.
        for (std::uint32_t i = 0; i < count; ++i)
            places[i] = loaded ? loaded->table.at(at + i) : std::nullopt;
        places = places.subspan(count);
        first += Block(count);
    }
    return rc::success;
}

// Adds to what the set already holds. Without a table it adds nothing and succeeds.
Rc VolumeControl::jobsOf(Megablock megablock, std::set<JobNumber>& jobs) {
    std::lock_guard lock(mutex_);
    Loaded* loaded = nullptr;
    if (Rc rc = load(megablock, loaded); rc.failed() || !loaded) return rc;
    // Neighbouring blocks mostly come from the same job, and this spares the set a search for each
    // of them.
    JobNumber last;
    for (std::uint32_t block = 0; block < job_.geometry.blocksPerMegablock; ++block)
        if (const auto place = loaded->table.at(block); place && place->job != last) {
            last = place->job;
            jobs.insert(last);
        }
    return rc::success;
}

Rc VolumeControl::covered(const std::set<Megablock>& megablocks, std::uint64_t capacity,
                          std::uint64_t& bytes) {
    std::lock_guard lock(mutex_);
    bytes = 0;
    for (const Megablock megablock : megablocks) {
        Loaded* loaded = nullptr;
        if (Rc rc = load(megablock, loaded); rc.failed()) return rc;
        if (loaded) bytes += loaded->table.covered(capacity);
    }
    return rc::success;
}

JobNumber VolumeControl::getJobIdForMegablock(Megablock megablock) const {
    std::lock_guard lock(mutex_);
    return bitmap_.getJobIdForMegablock(megablock);
}

std::vector<ControlFile> VolumeControl::controlFiles() const {
    std::lock_guard lock(mutex_);
    return bitmap_.controlFiles();
}

Rc VolumeControl::flush() {
    std::lock_guard lock(mutex_);
    // The tables go first, so that a bitmap is written only when all the tables it names for this
    // job are on disk.
    for (auto& [megablock, loaded] : loaded_)
        if (Rc rc = save(megablock, loaded); rc.failed()) return rc;
    // A table that makeRoom could not write may have been written by now, yet the earlier failure
    // still counts.
    if (failure_.failed()) return failure_;
    return bitmap_.write(job_.file(job_.job, bitmapName));
}

Rc VolumeControl::load(Megablock megablock, Loaded*& loaded) {
    // Success with a null pointer means that no job has written this megablock. A pointer that is
    // given is good only until the next load, which may push its table out.
    loaded = nullptr;
    if (const auto found = loaded_.find(megablock); found != loaded_.end()) {
        loaded = &found->second;
        return rc::success;
    }
    const JobNumber job = bitmap_.getJobIdForMegablock(megablock);
    if (job == JobNumber()) return rc::success;
    // Before the new table is read, so that the limit holds with both in memory.
    if (Rc rc = makeRoom(); rc.failed()) return rc;
    LookupTable table(megablock, job_.geometry);
    if (Rc rc = table.read(fileOf({job, megablock})); rc.failed()) return rc;
    loaded = &loaded_.emplace(megablock, Loaded{std::move(table)}).first->second;
    return rc::success;
}

// Gives a table in every case but failure, an empty one where there was none, and marks it as this
// job's.
Rc VolumeControl::loadToChange(Megablock megablock, Loaded*& loaded) {
    if (Rc rc = load(megablock, loaded); rc.failed()) return rc;
    if (!loaded) {
        if (Rc rc = makeRoom(); rc.failed()) return rc;
        loaded = &loaded_.emplace(megablock, Loaded{LookupTable(megablock, job_.geometry)}).first->second;
    }
    // Must be asked before the bitmap is marked, since afterwards the jobs would be equal. A table
    // of this job that was written out and read in again is not begun a second time.
    if (bitmap_.getJobIdForMegablock(megablock) != job_.job) loaded->table.beginNewJob();
    bitmap_.mark(megablock, job_.job);
    loaded->modified = true;
    return rc::success;
}

// The lowest goes first: work ascends through the disk and does not come back to it.
Rc VolumeControl::makeRoom() {
    // Counts the table that is about to come. If each took 1 MiB, 16 would fit, so with 16 loaded
    // one has to go. One is left in any case, even if it is larger than the limit.
    while (loaded_.size() > 1 &&
           (loaded_.size() + 1) * loaded_.begin()->second.table.size() > memoryOfTables) {
        const auto oldest = loaded_.begin();
        if (Rc rc = save(oldest->first, oldest->second); rc.failed()) return rc;
        loaded_.erase(oldest);
    }
    return rc::success;
}

Rc VolumeControl::save(Megablock megablock, Loaded& loaded) {
    if (!loaded.modified) return rc::success;
    // Written under the current job, whichever job the table was read from. If that fails, it
    // stays marked as modified and a later flush tries again.
    if (Rc rc = loaded.table.write(fileOf({job_.job, megablock})); rc.failed()) {
        if (failure_.ok()) failure_ = rc;
        return rc;
    }
    loaded.modified = false;
    return rc::success;
}

// Expects an extent that is not empty, begins at a block and stays within one megablock, as
// splitAlongMblks makes them. Extents of a megablock must follow one another, because its count of
// sectors starts from zero whenever the megablock changes.
Rc ExtentRecorder::VmProcessExtent(const vmExtent& extent, bool& newMegablock) {
    const DiskGeometry& geometry = tables_.job().geometry;
    const Block first = geometry.blockOf(extent.start);
    const Block last = geometry.blockOf(extent.end() - 1);
    const Megablock megablock = geometry.megablockOf(first);
    newMegablock = megablock_ != megablock;
    if (newMegablock) recorded_ = 0;
    megablock_ = megablock;

    std::vector<BlockPlace> places((last - first).value + 1);
    // Places are relative to the job's data object. With blocks of 32 sectors and 96 recorded so
    // far, an extent of 64 sectors gives its two blocks the places 96 and 128, and the next one
    // begins at 160.
    for (std::size_t i = 0; i < places.size(); ++i)
        places[i] = {static_cast<std::uint32_t>(recorded_ + geometry.startOf(Block(i))), tables_.job().job};
    recorded_ += extent.count;
    return tables_.setBlockRangeControlData(first, places);
}

// The whole file is laid out in memory at once, since its header already tells the size and the
// number of extents.
ExtentListRecorder::ExtentListRecorder(const vmVolCtlHandle& disk, std::uint32_t extents)
    : path_(disk.file(disk.job, u"MBLK   0.NCTL")), bytes_((std::size_t{extents} + 1) * record) {
    constexpr std::uint16_t mark = 0xEDDE;
    ByteWriter out(bytes_);
    out.u16(mark);
    out.u8(1);
    out.u32(static_cast<std::uint32_t>(bytes_.size()));
    out.u32(extents);
    out.u32(diskSectorSize);
    // The header fields take 15 bytes; the sixteenth stays zero.
    at_ = record;
}

// The number of extents must be the one announced: with fewer no file is written, and one more is
// refused.
Rc ExtentListRecorder::VmProcessExtent(const vmExtent& extent, bool& newMegablock) {
    if (at_ == bytes_.size()) return rc::invalidParameter;
    // All extents go into a single list, so only the first is reported as new, whatever megablock
    // it is in.
    newMegablock = at_ == record;
    ByteWriter out(std::span<std::uint8_t>(bytes_).subspan(at_));
    out.u64(extent.start);
    out.u64(extent.count);
    at_ += record;
    return at_ == bytes_.size() ? writeWholeFile(path_, {bytes_}) : rc::success;
}

}  // namespace zar
