/*
 * Reads a disk out of a backup on the server as if it lay here. open collects the ids of data and
 * control objects; tableOf loads a megablock's lookup table when it is first needed; locate turns
 * a range into parts of data objects, and fetch gets them over a ServerLine. read goes through a
 * cache of windows, which load fills and readAhead has threads fill in advance. mutex_ guards
 * tables and windows and is let go during transfers. open must be done before reading starts, as
 * data_ is read without a lock.
 */
#include "vm/agent/server_disk.h"

#include <algorithm>
#include <utility>

#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/transport/comm_object.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/client_api.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"
#include "vm/tables/chain_queries.h"
#include "vm/tables/object_names.h"

namespace zar {
namespace {

Rc readPart(vmAPISendData& api, std::uint64_t object, std::span<std::uint8_t> room) {
    if (const Rc rc = api.getObj(object); rc != Rc(apiRc::moreData))
        return rc.ok() ? rc::backupIncomplete : rc;
    while (!room.empty()) {
        std::uint32_t count = 0;
        const Rc rc = api.getData(room, count);
        if (rc.failed() && rc != moreFollows) return rc;
        room = room.subspan(count);
        // Success tells that the data has ended; if room is left by then, the backup holds less
        // than was asked for.
        if (rc.ok() && !room.empty()) return rc::backupIncomplete;
    }
    return api.endGetObj();
}

}  // namespace

Rc ServerDisk::open(const BackupContents& backup, const DiskRestoreData& disk) {
    size_ = disk.diskObjInfo.capacity;
    if (geometryOf(disk.diskObjInfo, geometry_).failed()) return rc::backupIncomplete;
    std::vector<vmQueryEntry> members;
    const Rc asked = line_.with([&](vmAPISendData& api) {
        // line_.with may run this again after a broken line, so what an earlier run left has to
        // go.
        members.clear();
        return vmMembersOf(api, backup.fs, disk.diskObjId, members);
    });
    if (asked.failed()) return asked;
    JobObjects objects;
    for (const vmQueryEntry& member : members)
        if (const Rc rc = objects.add(member.hl, member.ll, member.objId); rc.failed()) return rc;
    if (!objects.hasTablesForAllData()) return rc::backupIncomplete;
    for (const JobObject& object : objects.all()) {
        if (object.kind == JobObject::Kind::data) data_[{object.megablock, object.job}] = object.id;
        // The newest table of a megablock tells all of it.
        if (object.kind != JobObject::Kind::control) continue;
        Table& table = tables_[object.megablock];
        if (object.job >= table.job) table = {object.job, object.id, nullptr};
    }
    return {};
}

Rc ServerDisk::tableOf(Megablock megablock, std::shared_ptr<const LookupTable>& table) {
    std::uint64_t id = 0;
    {
        const std::lock_guard lock(mutex_);
        const auto found = tables_.find(megablock);
        if (found == tables_.end()) return {};  // there is nothing on this part of the disk
        table = found->second.content;
        id = found->second.id;
    }
    if (table) return {};
    std::vector<std::uint8_t> bytes;
    if (const Rc rc = line_.with([&](vmAPISendData& api) { return readObject(api, id, bytes); }); rc.failed())
        return rc;
    const auto read = std::make_shared<LookupTable>(megablock, geometry_);
    if (const Rc rc = read->take(std::move(bytes)); rc.failed()) return rc;
    table = read;
    const std::lock_guard lock(mutex_);
    tables_[megablock].content = table;
    return {};
}

DiskArea ServerDisk::area(std::uint64_t at) {
    DiskArea found;
    for (bool isFirst = true; at < size_; isFirst = false) {
        const Block block = geometry_.blockOf(at / diskSectorSize);
        const Megablock megablock = geometry_.megablockOf(block);
        const Block first = geometry_.firstBlock(megablock);
        std::shared_ptr<const LookupTable> table;
        if (tableOf(megablock, table).failed()) return {size_};  // who reads is told
        const auto inside = static_cast<std::uint32_t>((block - first).value);
        const bool hasData = table && table->at(inside);
        if (!isFirst && hasData != found.hasData) break;
        // Without a table the rest of the megablock is passed in one step: with 8 blocks to a
        // megablock and the place in block 3, that is 5 blocks. The next line first rounds down to
        // the block's start, so an odd offset doesn't push the end too far.
        const std::uint64_t blocks = table ? 1 : geometry_.blocksPerMegablock - inside;
        at = at / geometry_.blockSize * geometry_.blockSize + blocks * geometry_.blockSize;
        found = {std::min(at, size_), hasData};
    }
    return found;
}

Rc ServerDisk::locate(std::uint64_t at, std::uint64_t size, std::vector<Part>& parts) {
    for (std::uint64_t done = 0; done < size;) {
        const Block block = geometry_.blockOf((at + done) / diskSectorSize);
        const Megablock megablock = geometry_.megablockOf(block);
        const std::uint64_t inBlock = (at + done) % geometry_.blockSize,
                            count = std::min(size - done, geometry_.blockSize - inBlock);
        std::shared_ptr<const LookupTable> table;
        if (const Rc rc = tableOf(megablock, table); rc.failed()) return rc;
        const auto place =
            table ? table->at(static_cast<std::uint32_t>((block - geometry_.firstBlock(megablock)).value))
                  : std::nullopt;
        // A block without a place gives no part; fetch notices the gap by the sum of the sizes and
        // fills it with zeros.
        if (place) {
            const auto object = data_.find({megablock, place->job});
            if (object == data_.end()) return rc::backupIncomplete;
            const Part part{object->second, place->sector * std::uint64_t{diskSectorSize} + inBlock, count,
                            done};
            // Neighbours are joined only if they touch both in the object and in the target. Two
            // that follow each other in the object stay apart if a hole lies between them on the
            // disk.
            if (Part* const last = parts.empty() ? nullptr : &parts.back();
                last && last->object == part.object && last->offset + last->size == part.offset &&
                last->to + last->size == part.to)
                last->size += count;
            else
                parts.push_back(part);
        }
        done += count;
    }
    return {};
}

// Both the place and the size of the room have to be whole sectors, as the extents are counted in
// sectors.
Rc ServerDisk::fetch(std::uint64_t at, std::span<std::uint8_t> room) {
    std::vector<Part> parts;
    if (const Rc rc = locate(at, room.size(), parts); rc.failed()) return rc;
    std::uint64_t filled = 0;
    for (const Part& part : parts) filled += part.size;
    // Parts don't overlap, so a sum equal to the room means that it has no gaps and needs no
    // zeros.
    if (filled != room.size()) std::ranges::fill(room, std::uint8_t{0});
    // Brings the parts of one object together so that they can share a request. Each part knows
    // its target, so the order of arrival doesn't matter.
    std::ranges::stable_sort(parts, {}, &Part::object);
    return line_.with([&](vmAPISendData& api) {
        std::uint16_t most = 1;
        if (const Rc rc = api.getMaxObjPerGetData(most); rc.failed()) return rc;
        for (auto part = parts.begin(); part != parts.end();) {
            std::vector<ObjectExtent> extents;
            const std::uint64_t object = part->object;
            auto end = part;
            // With a limit of 4, ten parts of one object go as 4, 4 and 2. The limit is taken as
            // at least 1, else a 0 would leave the outer loop without progress.
            for (; end != parts.end() && end->object == object &&
                   extents.size() < std::max<std::size_t>(most, 1);
                 ++end)
                extents.push_back({end->offset, end->size / diskSectorSize});
            if (const Rc rc = api.beginGetData(extents, object); rc.failed()) return rc;
            Rc rc;
            for (; part != end && rc.ok(); ++part)
                rc = readPart(api, object, room.subspan(part->to, part->size));
            const Rc ended = rc.failed() ? api.termGetDataWithObj() : api.termGetData();
            if (rc.failed()) return rc;
            if (ended.failed()) return ended;
        }
        return Rc();
    });
}

// To be called with mutex_ held. A window under way counts as known, so nobody loads it a second
// time.
bool ServerDisk::isKnown(std::uint64_t number) const {
    return underWay_.contains(number) || known_.contains(number);
}

// Several at once. Nobody else reads them meanwhile.
Rc ServerDisk::load(std::unique_lock<std::mutex>& lock, std::uint64_t first, std::size_t most) {
    // The caller holds the lock and has seen that the first window is not known. With a most of 4
    // and window 12 known, a load from 10 takes 10 and 11.
    std::uint64_t count = 1;
    while (count < most && (first + count) * windowSize < size_ && !isKnown(first + count)) ++count;
    for (std::uint64_t i = 0; i < count; ++i) underWay_.insert(first + i);
    lock.unlock();
    const std::uint64_t at = first * windowSize, size = std::min(count * windowSize, size_ - at);
    std::shared_ptr<std::uint8_t[]> run;
    std::span<std::uint8_t> bytes;
    Rc rc;
    try {
        // The memory isn't cleared, so fetch has to fill all of it. The windows of a run share it,
        // and it lasts until the last of them, or a reader's copy, is gone.
        run = std::make_shared_for_overwrite<std::uint8_t[]>(size);
        bytes = {run.get(), size};
        rc = fetch(at, bytes);
    } catch (const std::bad_alloc&) {  // others wait for what is under way
        rc = rc::noMemory;
    }
    lock.lock();
    // Backwards, so that the first window ends up at the front and eviction, which takes from the
    // back, meets the farthest of the run first. The marks go after a failure too, else those who
    // wait would not try for themselves.
    for (std::uint64_t i = count; i-- > 0;) {
        underWay_.erase(first + i);
        const std::uint64_t begin = i * windowSize;
        if (rc.failed()) continue;
        windows_.push_front({first + i, run, bytes.subspan(begin, std::min(windowSize, size - begin))});
        known_[first + i] = windows_.begin();
    }
    for (; windows_.size() > mostWindows; windows_.pop_back()) known_.erase(windows_.back().number);
    changed_.notify_all();
    return rc;
}

void ServerDisk::readAhead(std::uint64_t behind) {
    const std::uint64_t last = behind + readersAhead * windowsAhead;
    // Looks for the first gap, with mutex_ held. With 2 readers of 4 windows each, the search
    // behind window 10 ends at 18; if 11 to 14 are known, 15 is wanted.
    std::uint64_t next = behind + 1;
    while (next <= last && isKnown(next)) ++next;
    if (next > last || next * windowSize >= size_) return;
    wanted_ = next;
    for (ManagedThread& reader : ahead_)
        if (!reader.running()) (void)BeginNamedThread(reader, u"reading ahead", [this] { serveAhead(); });
    changed_.notify_all();
}

void ServerDisk::serveAhead() {
    std::unique_lock lock(mutex_);
    while (changed_.wait(lock, threadStopToken(), [this] { return wanted_.has_value(); })) {
        const std::uint64_t first = *std::exchange(wanted_, std::nullopt);
        if (!isKnown(first)) (void)load(lock, first, windowsAhead);  // who needs it tries again
    }
}

Rc ServerDisk::window(std::uint64_t number, Window& window) {
    std::unique_lock lock(mutex_);
    // Asked once at the start, as the window before may be evicted while this waits or loads.
    const bool oneAfterTheOther = number > 0 && isKnown(number - 1);
    while (true) {
        if (const auto found = known_.find(number); found != known_.end()) {
            windows_.splice(windows_.begin(), windows_, found->second);
            // The copy shares the run, so its bytes stay valid if the window is evicted once the
            // lock is gone.
            window = windows_.front();
            if (oneAfterTheOther) readAhead(number);
            return {};
        }
        if (underWay_.contains(number))
            changed_.wait(lock);
        else if (const Rc rc = load(lock, number, oneAfterTheOther ? windowsAhead : 1); rc.failed())
            return rc;
    }
}

// What lies beside damaged data is good.
Rc ServerDisk::readAlone(std::uint64_t at, std::span<std::uint8_t> room) {
    // For 600 bytes at 500 and sectors of 512, before is 500 and (500 + 600 + 511) / 512 gives 3
    // sectors, read from 0.
    const std::uint64_t before = at % diskSectorSize,
                        sectors = (before + room.size() + diskSectorSize - 1) / diskSectorSize;
    std::vector<std::uint8_t> bytes(sectors * diskSectorSize);
    const Rc rc = fetch(at - before, bytes);
    if (rc.ok()) std::copy_n(bytes.begin() + static_cast<std::ptrdiff_t>(before), room.size(), room.begin());
    return rc;
}

Rc ServerDisk::read(std::uint64_t at, std::span<std::uint8_t> room) {
    while (!room.empty()) {
        Window one;
        if (window(at / windowSize, one).failed()) return readAlone(at, room);
        const std::uint64_t inside = at % windowSize,
                            count = std::min<std::uint64_t>(room.size(), one.bytes.size() - inside);
        std::copy_n(one.bytes.begin() + static_cast<std::ptrdiff_t>(inside), count, room.begin());
        room = room.subspan(count);
        at += count;
    }
    return {};
}

ServerLine::~ServerLine() {
    for (std::unique_ptr<vmAPISendData>& api : idle_) (void)vmVddkQueryVMTerm(std::move(api));
}

Rc ServerLine::take(std::unique_ptr<vmAPISendData>& api) {
    const std::lock_guard lock(mutex_);
    if (idle_.empty()) return vmVddkQueryVMInit(session_, api, false, {.fromNode = node_});
    api = std::move(idle_.back());
    idle_.pop_back();
    return {};
}

// The time counts from the first who met it, so that later ones need not wait it out again.
bool ServerLine::isWorthWaiting() {
    const RestartTimes times = RestartTimes::of(*session_->options());
    const auto now = std::chrono::steady_clock::now();
    const std::lock_guard lock(mutex_);
    if (!brokenSince_) brokenSince_ = now;
    // If the duration is 60 seconds and the line broke 50 seconds ago, a caller who fails now has
    // 10 left.
    return times.endless || now - *brokenSince_ < times.duration;
}

Rc ServerLine::with(const std::function<Rc(vmAPISendData&)>& work) {
    // The work may run several times and must bear that. The pauses are 100, 200, 400, 800, 1600,
    // 3200 and from then on 5000 milliseconds.
    for (std::chrono::milliseconds pause(100);;
         pause = std::min(2 * pause, std::chrono::milliseconds(5000))) {
        std::unique_ptr<vmAPISendData> api;
        Rc rc = take(api);
        if (rc.ok()) rc = work(*api);
        // Any other result, good or bad, ends the attempts: the connection goes back for others to
        // use, and the time of the break is forgotten.
        if (!isCommFailure(rc)) {
            const std::lock_guard lock(mutex_);
            if (api) idle_.push_back(std::move(api));
            brokenSince_.reset();
            return rc;
        }
        ZAR_TRACE(TR_VMRESTFILE, "ServerLine: the line broke, rc = %d\n", rc);
        (void)vmVddkQueryVMTerm(std::move(api));
        if (!isWorthWaiting()) return rc;
        if (const Rc stopped = psThreadDelay(pause); stopped.failed()) return stopped;
    }
}

}  // namespace zar
