/*
 * Lends container files to writers and reads streams back from them. A Writer borrows a container,
 * appends streams, syncs them and then keeps them with a description; what lies behind `kept` when
 * it is given back is cut off. The byte locked in open() holds other writers off, also those of
 * other processes, while mutex_ guards the lists of free and lent containers. take() brings the
 * size in the catalogue and the one on the disk together before anything is appended. A Reader
 * takes no lock and gets its bytes through a window, expanding blocks where a stream has them.
 */
#include "storage/containers/containers.h"

#include <chrono>
#include <cstring>
#include <limits>
#include <utility>

#include "base/crc32.h"
#include "base/files/long_path.h"
#include "base/text/format.h"
#include "base/win32_rc.h"
#include "localdb/codes.h"
#include "platform/files/directory_reader.h"
#include "platform/files/disk_sync.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/security/security.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "platform/volumes/volumes.h"

namespace zar {
namespace {

// Small streams are gathered up to this size before they go to the file.
constexpr std::size_t gatherSize = 256 * 1024;
// So many bytes may wait behind `leaving` before the disk is told to begin. Writer::write looks at
// the free space in the same rhythm.
constexpr std::size_t writeBackSize = 2 << 20;

// Somebody may put a link there while the store is in use.
Rc openItself(FileHandle& file, std::u16string_view path, DWORD access) {
    // Everything is shared here, so opening keeps nobody out. Only the locked byte does that among
    // writers.
    return psFileOpen(file, path, access, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                      OPEN_EXISTING, FILE_FLAG_OPEN_REPARSE_POINT);
}

// What others may have moved their way is nothing for them to read.
Rc makeItself(FileHandle& file, std::u16string_view path) {
    const std::vector<BYTE> ownerOnly = ownerOnlySecurity();
    const SECURITY_ATTRIBUTES security{ownerOnly};
    DWORD error = 0;
    file = FileHandle(uc_CreateFile(path, GENERIC_READ | GENERIC_WRITE,
                                    FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, CREATE_NEW,
                                    FILE_FLAG_OPEN_REPARSE_POINT, error, &security));
    return file.isOpen() ? Rc() : TransWin32RC(error, u"containers");
}

// Of one that can't be looked at now. It is not empty: what it holds counts as unread, and stays.
constexpr std::uint64_t unknownSize = std::numeric_limits<std::int64_t>::max();

// Who writes to a container has this byte of it locked. No data lies there.
constexpr DWORD writerByteHigh = 0x40000000;

// The disk begins with what is there while more comes, so that the sync finds little to do.
Rc writeBehind(ContainerStore::Container& container, ByteView bytes) {
    // Raised before the write, since a write that fails may still have left bytes in the file.
    // giveBack compares it with `kept` to see whether something must be cut.
    container.reached = std::max(container.reached, container.written + bytes.size());
    if (const Rc rc = writeOn(container.file, container.written, bytes); rc.failed()) return rc;
    container.written += bytes.size();
    container.unsure = container.written - container.kept;
    // After two writes of 1 MiB each, the first returns below with 1 MiB waiting, and the second
    // starts the write-back for both.
    const std::uint64_t waiting = container.written - container.leaving;
    if (waiting < writeBackSize) return {};
    startWriteBack(container.file.get(), container.leaving, waiting);
    container.leaving = container.written;
    return {};
}

std::uint32_t numberOf(std::u16string_view name) {
    std::uint32_t number = 0;
    // Takes just the eight hexadecimal digits that pathOf makes: "0000001f" gives 31. Any other
    // name gives 0, which list() passes over.
    return name.size() == 8 && readNumber(toUtf8(name), number, 16) ? number : 0;
}

}  // namespace

std::uint32_t streamChecksum(ByteView bytes, std::uint32_t before) {
    // Goes on from the result of the piece before, so a stream can be summed in parts as long as
    // they come in order.
    return crc32c(bytes, before);
}

std::u16string ContainerStore::pathOf(std::uint32_t container) const {
    return formatText(u"%s\\data\\%08x", folder_.path(), container);
}

std::u16string ContainerStore::nameOf(std::uint32_t container) const {
    return folder_.nameOf(formatText(u"data\\%08x", container));
}

Rc ContainerStore::open(std::uint32_t id, DWORD disposition, Container& container) const {
    const Rc rc = disposition == CREATE_NEW
                      ? makeItself(container.file, nameOf(id))
                      : openItself(container.file, nameOf(id), GENERIC_READ | GENERIC_WRITE);
    if (rc.failed()) return rc;
    // LockFile does not wait: a second writer gets rc::fileInUse at once. The lock lasts as long
    // as the handle, so dropping a Container also frees it for others.
    if (!LockFile(container.file.get(), 0, writerByteHigh, 1, 0)) {
        const DWORD error = GetLastError();
        return error == ERROR_LOCK_VIOLATION ? rc::fileInUse : TransWin32RC(error, u"containers");
    }
    // It may have been removed before the lock was taken.
    if (!psFileExists(nameOf(id))) return rc::notFound;
    // Remembered so that isInPlace can tell later whether the name still leads to this file.
    container.identity = identityOf(LinuxPath(nameOf(id)).c_str());
    container.id = id;
    // Without holes it gives room back only as a whole, and what counts of it has to find some first.
    std::uint64_t end = 0;
    if (const Rc sized = sizeOf(container.file, end); sized.failed()) return sized;
    // The trial asks for one byte behind the end, where no data can be hurt. If others hold the
    // directory, `full` is not set here; take() does not cut a container whose `full` is 0, and
    // borrowing it by number is refused.
    if (othersHoldText(container.file.get(), std::string(LinuxPath(directory()).view())).empty())
        container.full = freePart(container.file, end, end + 1) ? size_ : std::min(size_, room().reserve);
    return vault_.mark(id, container.mark);
}

Rc ContainerStore::list(std::vector<ContainerOnDisk>& containers) const {
    DirectoryReader reader;
    DirectoryEntry entry;
    if (const DWORD error = reader.open(directory())) return TransWin32RC(error, u"containers");
    while (reader.next(entry))
        if (const std::uint32_t id = numberOf(entry.name))
            containers.push_back({id, entry.error ? unknownSize : entry.size});
    // next() also ends on a failure, so the error has to be asked for; otherwise half a list would
    // pass for a whole one.
    return reader.error() == 0 ? rc::success : TransWin32RC(reader.error(), u"containers");
}

ContainerStore::Room ContainerStore::room() const {
    constexpr std::uint64_t most = 64 << 20;
    ULARGE_INTEGER left{}, all{};
    const bool isKnown = GetDiskFreeSpaceExW(directory().c_str(), &left, &all, nullptr) && all.QuadPart != 0;
    // An unknown disk counts as having endless room, so that writers are not stopped for want of
    // an answer.
    if (!isKnown) return {std::numeric_limits<std::int64_t>::max(), most, 0};
    // A fiftieth of the disk is held back, but at most 64 MiB: about 20 MiB of 1 GiB, and 64 MiB
    // from 3200 MiB upwards.
    return {left.QuadPart, std::min(all.QuadPart / 50, most), all.QuadPart};
}

Rc ContainerStore::openToRead(std::uint32_t id, FileHandle& file, ContainerMark& mark) const {
    // Does not take the writer's byte, so reading goes on while somebody appends.
    const Rc rc = openItself(file, nameOf(id), GENERIC_READ);
    return rc.ok() ? vault_.mark(id, mark) : rc;
}

Rc ContainerStore::openToChange(std::uint32_t id, FileHandle& file) const {
    return openItself(file, nameOf(id), GENERIC_READ | GENERIC_WRITE);
}

bool ContainerStore::isInPlace(const Container& container) const {
    return !container.identity.hasLeft(LinuxPath(nameOf(container.id)).c_str());
}

std::unique_ptr<ContainerStore::Container> ContainerStore::takeFree(std::uint32_t id) {
    std::lock_guard lock(mutex_);
    // A file may have been removed or replaced while its container lay here. Appending to it would
    // put data where no name leads.
    std::erase_if(free_, [this](const auto& free) { return !isInPlace(*free); });
    // Number 0 asks for any container and gets the one that came back last.
    const auto found =
        id == 0 && !free_.empty() ? free_.end() - 1 : std::ranges::find(free_, id, &Container::id);
    if (found == free_.end()) return nullptr;
    std::unique_ptr<Container> container = std::move(*found);
    free_.erase(found);
    return container;
}

Rc ContainerStore::take(ObjectCatalogue& catalogue, std::uint32_t id, std::unique_ptr<Container>& container) {
    // A container from the free list was reconciled when it was first taken, and giveBack has set
    // it back to `kept`; it needs no second look.
    if (container = takeFree(id); container) return {};
    auto taken = std::make_unique<Container>();
    if (const Rc rc = open(id, OPEN_EXISTING, *taken); rc.failed()) return rc;
    // What counts is known only now that nobody else can add to it.
    Rc rc;
    const auto known = catalogue.sql().value(rc, "SELECT size FROM containers WHERE id = ?", id);
    if (rc.failed()) return rc;
    if (!known) return rc::notFound;
    auto size = static_cast<std::uint64_t>(*known);
    std::uint64_t onDisk = 0;
    if (rc = sizeOf(taken->file, onDisk); rc.failed()) return rc;
    if (onDisk > size) {
        DescriptionWalk behind(taken->file, taken->mark, onDisk, size);
        // A whole description behind the size in the catalogue means that the container knows more
        // than the catalogue. Cutting would destroy it, so the container is refused.
        if (behind.next()) return rc::dbDownlevel;
        // A catalogue that is older than the first description can't tell what the rest is.
        DescriptionWalk last(taken->file, taken->mark, size);
        const bool isEnd = size == 0 || last.isHere();
        // What could not be read is not cut off.
        for (const DescriptionWalk* const walk : {&behind, &last})
            if (walk->result().failed()) return walk->result();
        // Only a rest behind a description that is whole, or behind nothing at all, is cut off.
        // Otherwise it stays, and new data goes behind it.
        if (!isEnd || taken->full == 0)
            size = onDisk;
        else if (const Rc cut = cutAt(taken->file, size); cut.failed())
            return cut;
    }
    // The last description may not have come to the disk: maintenance tells everything again.
    if (onDisk < size) {
        // With 10000 in the catalogue and 8192 on the disk, appending goes on at 8192. toldOf goes
        // back to 0 in the same statement.
        size = onDisk;
        rc = catalogue.sql().run("UPDATE containers SET toldOf = 0, size = ? WHERE id = ?", size, id);
    } else if (size > 0 && !DescriptionWalk(taken->file, taken->mark, size).isHere()) {
        rc = catalogue.sql().run("UPDATE containers SET toldOf = 0 WHERE id = ? AND toldOf > 0", id);
    }
    if (rc.failed()) return rc;
    // All four begin equal: nothing is unsynced, waiting or written in vain yet.
    taken->kept = taken->written = taken->leaving = taken->reached = size;
    container = std::move(taken);
    return {};
}

Rc ContainerStore::removeLeftovers(ObjectCatalogue& catalogue) {
    std::vector<ContainerOnDisk> all;
    if (const Rc rc = list(all); rc.failed()) return rc;
    Rc rc;
    // Numbers are given out once.
    const auto last = catalogue.sql().value(rc, "SELECT seq FROM sqlite_sequence WHERE name = 'containers'");
    for (const ContainerOnDisk& one : all) {
        if (rc.failed()) return rc;
        // Without a sequence `last` counts as 0 and every file is passed over. A number above it
        // was not given out by this catalogue, so its file is left alone.
        if (one.id > static_cast<std::uint64_t>(last.value_or(0))) continue;
        auto container = std::make_unique<Container>();
        // Opening takes the lock, so a container that somebody is writing to fails here and stays.
        // The catalogue is asked only after that.
        if (open(one.id, OPEN_EXISTING, *container).failed()) continue;
        const auto known = catalogue.sql().value(rc, "SELECT 1 FROM containers WHERE id = ?", one.id);
        if (rc.failed() || known) continue;
        // Sealed with another key it looks as if nothing were in it, and may be all that somebody has.
        const bool isOurs =
            one.size == 0 || DescriptionWalk(container->file, container->mark, one.size).isHere();
        if (isOurs) rc = remove(std::move(container));
    }
    return rc;
}

Rc ContainerStore::make(ObjectCatalogue& catalogue, std::unique_ptr<Container>& container) const {
    if (catalogue.sql().isGone()) return rc::dbCannotOpen;
    std::uint32_t id = 0;
    do {
        // A catalogue that was made anew does not know files in which it has found nothing.
        if (id != 0) (void)catalogue.sql().run("DELETE FROM containers WHERE id = ?", id);
        const Rc rc = catalogue.sql().run(
            "INSERT INTO containers(size, live, firstId, lastId) VALUES(0, 0, 0x7FFFFFFFFFFFFFFF, 0)");
        if (rc.failed()) return rc;
        id = static_cast<std::uint32_t>(catalogue.sql().lastRow());
    } while (psFileExists(nameOf(id)));
    auto made = std::make_unique<Container>();
    if (const Rc opened = open(id, CREATE_NEW, *made); opened.failed()) {
        // With rc::fileInUse another process has locked the new file first and works with this
        // row, so the row must stay.
        if (opened != rc::fileInUse) (void)catalogue.sql().run("DELETE FROM containers WHERE id = ?", id);
        return opened;
    }
    // Its name must last as long as its data.
    FileHandle folder;
    // A directory can only be opened with FILE_FLAG_BACKUP_SEMANTICS.
    const Rc named = psFileOpen(folder, directory(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE,
                                OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS);
    if (named.failed()) return named;
    if (const Rc synced = psFileSync(folder); synced.failed()) return synced;
    container = std::move(made);
    return {};
}

Rc ContainerStore::borrow(ObjectCatalogue& catalogue, Writer& writer) {
    // Gives back what the writer still holds, and cuts off what it had not kept, before it gets
    // another one.
    writer.close();
    writer.container_ = takeFree(0);
    // One that another process has left unfilled.
    std::vector<std::uint32_t> unfilled;
    Rc rc;
    // Asks for those under three quarters of size_, newest first. With size_ at 1000 a container
    // of 740 is tried and one of 750 is not.
    if (!writer.container_)
        rc = catalogue.sql().list(
            unfilled, "SELECT id FROM containers WHERE size < ? ORDER BY id DESC LIMIT 8", size_ / 4 * 3);
    if (rc.failed()) return rc;
    for (const std::uint32_t id : unfilled) {
        rc = take(catalogue, id, writer.container_);
        // `full` may be smaller than size_, so a container from the list can still have no room.
        // One that can't be taken is no failure either: the next is tried.
        if (rc.ok() && writer.container_->kept < writer.container_->full) break;
        writer.container_.reset();
    }
    // Another process that looks for an unfilled one may be quicker with the new one, too.
    for (int tries = 1; !writer.container_; ++tries)
        if (rc = make(catalogue, writer.container_); rc.failed() && (rc != rc::fileInUse || tries == 10))
            return rc;
    lend(writer);
    return {};
}

Rc ContainerStore::borrow(ObjectCatalogue& catalogue, std::uint32_t id, Writer& writer) {
    writer.close();
    if (const Rc rc = take(catalogue, id, writer.container_); rc.failed()) return rc;
    if (writer.container_->full == 0) {
        // It has not been lent yet, so it is dropped here without giveBack.
        writer.container_.reset();
        return rc::fileInUse;
    }
    lend(writer);
    return {};
}

void ContainerStore::lend(Writer& writer) {
    writer.store_ = this;
    std::lock_guard lock(mutex_);
    // The list only points to it, the writer owns it. giveBack has to strike it out before the
    // container can go away.
    lent_.push_back(writer.container_.get());
}

void ContainerStore::giveBack(std::unique_ptr<Container> container) {
    container->gathered.clear();
    // What was written in vain goes. A container that can't be cut is left to the next recovery.
    const bool inVain = container->reached > container->kept;
    const bool sound = !inVain || cutAt(container->file, container->kept).ok();
    container->written = container->leaving = container->reached = container->kept;
    container->unsure = 0;
    container->synced = {};
    {
        std::lock_guard lock(mutex_);
        std::erase(lent_, container.get());
        // Counted under the lock and before the notice below, as those who wait in again() look
        // for this change.
        if (inVain) ++returns_;
        // One that is full, could not be cut or finds eight others here is closed when this method
        // ends, which also gives up its lock.
        if (sound && container->kept < container->full && free_.size() < 8)
            free_.push_back(std::move(container));
    }
    ended_.notify_all();
}

// Decides who goes on when the disk is full. The writer with the most unkept data finds nobody
// ahead, gets false at once and fails; those with less wait until its data has gone. With 10 MiB
// against 3 MiB, the one with 3 MiB waits.
bool ContainerStore::TriesForRoom::again() {
    constexpr auto patience = std::chrono::minutes(1);  // with somebody who does not go on
    const std::uint64_t mine = writer_.open() ? writer_.container_->unsure.load() : 0;
    // Of two that have as much, one gives way.
    const auto hasMore = [&](const Container* other) {
        const std::uint64_t its = other->unsure;
        // With equal amounts the higher number counts as more, so of containers 4 and 7 the writer
        // of 7 gives up. `mine > 0` also keeps a writer without a container from being asked for
        // its number.
        return its > mine || (its == mine && mine > 0 && other->id > writer_.container_->id);
    };
    const auto isDecided = [&] {
        return store_.returns_ != returns_ || std::ranges::none_of(store_.lent_, hasMore);
    };
    std::unique_lock lock(store_.mutex_);
    (void)store_.ended_.wait_for(lock, patience, isDecided);
    const std::uint64_t before = std::exchange(returns_, store_.returns_);
    // True only if something was given back since the last look. A wait that ran out, or that
    // ended because nobody has more, gives false.
    return returns_ != before;
}

Rc ContainerStore::remove(std::unique_ptr<Container> container) {
    // The container is held until this returns, so its lock keeps other writers out while the file
    // is deleted.
    return DeleteFileW(nameOf(container->id).c_str()) ? rc::success
                                                      : TransWin32RC(GetLastError(), u"containers");
}

void ContainerStore::close() {
    std::lock_guard lock(mutex_);
    free_.clear();
}

// --- Writer ---

void ContainerStore::Writer::close() {
    if (container_) store_->giveBack(std::move(container_));
    taker_.reset();
}

void ContainerStore::Writer::writeFor(RoomShares::Taker taker) {
    taker_ = std::move(taker);
    // Only what is written from here on is charged to the taker. A container has to be borrowed
    // before.
    counted_ = container_->written;
}

void ContainerStore::Writer::begin() {
    stream_ = {container_->id, container_->end(), 0, 0};
}

Rc ContainerStore::Writer::write(ByteView bytes) {
    TriesForRoom tries(*store_, *this);
    const auto isFull = [&] {
        // `leaving` equals `written` at the start and whenever a write-back has just begun, so the
        // disk is asked about once in 2 MiB.
        if (usesReserve_ || container_->leaving != container_->written)
            return false;  // now and then is enough
        const Room room = store_->room();
        if (room.left < room.reserve) return true;
        const std::uint64_t end = container_->written + bytes.size();
        // Charges everything since the last look, including writes that were not checked. counted_
        // moves only on success, so a refused try is not charged twice.
        if (taker_ && !store_->shares_.take(*taker_, end - counted_, room.left, room.all)) return true;
        counted_ = end;
        return false;
    };
    Rc rc;
    do {
        // A failed write does not move `written`, so the next try puts the same bytes in the same
        // place.
        rc = isFull() ? rc::diskFull : writeBehind(*container_, bytes);
    } while (rc == rc::diskFull && tries.again());
    return rc;
}

// What was gathered goes to the file.
Rc ContainerStore::Writer::pour() {
    if (container_->gathered.empty()) return {};
    const Rc rc = write(container_->gathered);
    // After a failure the bytes stay gathered, and a later call can pour them again.
    if (rc.ok()) container_->gathered.clear();
    return rc;
}

Rc ContainerStore::Writer::append(ByteView bytes) {
    stream_.crc = streamChecksum(bytes, stream_.crc);
    stream_.length += bytes.size();
    std::vector<std::uint8_t>& gathered = container_->gathered;
    // Order is kept by pouring first. With 200 KiB gathered and 100 KiB coming, the 200 are poured
    // and the 100 go straight to the file; with only 10 KiB gathered, both wait together.
    if (gathered.size() + bytes.size() > gatherSize)
        if (const Rc rc = pour(); rc.failed()) return rc;
    if (bytes.size() > gatherSize / 4 && gathered.empty()) return write(bytes);
    gathered.insert(gathered.end(), bytes.begin(), bytes.end());
    return {};
}

StoredStream ContainerStore::Writer::end() {
    // The end of the stream may still be only gathered; sync() brings it to the file.
    return stream_;
}

Rc ContainerStore::Writer::sync() {
    if (const Rc rc = pour(); rc.failed()) return rc;
    if (container_->written == container_->kept) return {};
    // Data synced to a file that its name no longer leads to would be lost, so this must not count
    // as success.
    if (!store_->isInPlace(*container_)) return rc::dbCannotOpen;
    // A network disk that is full forgets what it could not write, and says the next time that all is there.
    if (container_->synced.ok()) container_->synced = psFileSync(container_->file);
    return container_->synced;
}

void ContainerStore::Writer::keep(std::uint64_t number, ByteView facts) {
    Container& container = *container_;
    // Has to come after sync(): the data is taken to end at `written`, and bytes still gathered
    // would not be counted. Data begins at `kept`, where the description before ended.
    const std::vector<std::uint8_t> description =
        describedBytes(container.mark, number, container.kept, container.written, facts);
    const std::uint64_t end = container.written + description.size();
    (void)writeBehind(container, description);
    // Moves on whether the description was written or not. If it is missing at the end later,
    // take() notices and sets toldOf to 0.
    container.kept = container.written = container.reached = end;
    container.unsure = 0;
}

Rc ContainerStore::Writer::read(std::uint64_t position, std::span<std::uint8_t> room) {
    // Part of what is asked for may still be gathered and not in the file.
    if (position + room.size() > container_->written)
        if (const Rc rc = pour(); rc.failed()) return rc;
    return readAt(container_->file, position, room);
}

// --- Reader ---

Rc ContainerStore::Reader::open(const ContainerStore& store, const StoredStream& stream,
                                std::uint64_t bytesBehind) {
    // File and window are kept for the next stream of the same container, so small neighbours can
    // come from one read. For another container the window is emptied.
    if (!file_.isOpen() || container_ != stream.container) {
        const Rc rc = openItself(file_, store.nameOf(stream.container), GENERIC_READ);
        if (rc.failed()) return rc;
        container_ = stream.container;
        windowEnd_ = 0;
    }
    stream_ = stream;
    behind_ = bytesBehind;
    done_ = 0;
    crc_ = 0;
    expanded_.clear();
    block_ = taken_ = 0;
    // Such a stream is stored as it is and has no table of blocks.
    if (stream.plain == 0) return {};
    const std::uint64_t table = BlockPlaces::tableSize(stream.plain);
    table_.clear();
    if (table != 0) {
        // Memory is taken for what is there, and not for what a catalogue says.
        std::uint64_t size = 0;
        if (const Rc rc = sizeOf(file_, size); rc.failed()) return rc;
        if (stream.length > size || table > stream.length) return rc::crcMismatch;
        table_.resize(static_cast<std::size_t>(table));
        // The table is the last part of the stream: with start 1000, length 5000 and a table of 40
        // bytes it is read at 5960.
        if (const Rc rc = readAt(file_, stream.start + stream.length - table, table_); rc.failed()) return rc;
    }
    return places_.read(table_, stream.length, stream.plain) ? rc::success : rc::crcMismatch;
}

Rc ContainerStore::Reader::fetch(std::uint64_t position, std::span<std::uint8_t> room) {
    while (!room.empty()) {
        if (position >= windowStart_ && position < windowEnd_) {
            const std::size_t size =
                std::min<std::size_t>(room.size(), static_cast<std::size_t>(windowEnd_ - position));
            std::memcpy(room.data(), window_.data() + (position - windowStart_), size);
            room = room.subspan(size);
            position += size;
            continue;
        }
        // From a quarter of the window on, a request goes straight into the room, which spares the
        // copy.
        if (room.size() >= windowSize / 4) return readAt(file_, position, room);
        // Reads ahead past this stream by at most the bytes that the caller of open() says follow
        // it. `position` must not lie behind that end, or the subtraction would wrap.
        const auto size = static_cast<std::size_t>(
            std::min<std::uint64_t>(windowSize, stream_.start + stream_.length + behind_ - position));
        window_.resize(windowSize);
        // The read below overwrites the window. If it fails, the old bounds must not vouch for
        // what is in it.
        windowEnd_ = 0;
        // Where the file ends too early, each stream is on its own.
        if (readAt(file_, position, std::span(window_).first(size)).failed())
            return readAt(file_, position, room);
        windowStart_ = position;
        windowEnd_ = position + size;
    }
    return {};
}

Rc ContainerStore::Reader::read(std::span<std::uint8_t> room) {
    if (room.size() > left()) return rc::ioFailure;
    if (stream_.plain != 0) return readBlocks(room);
    if (const Rc rc = fetch(stream_.start + done_, room); rc.failed()) return rc;
    done_ += room.size();
    // With a digest no running checksum is kept here. Blocks are summed in any case.
    if (!stream_.hasDigest) crc_ = streamChecksum(room, crc_);
    return {};
}

Rc ContainerStore::Reader::readBlocks(std::span<std::uint8_t> room) {
    if (room.empty()) return {};  // also at the end, where the table counts once
    while (!room.empty()) {
        // Uses the rest of an expanded block first, then expands whole blocks right into the room.
        // A block larger than the room goes to expanded_ and is copied in the next round: with
        // blocks of 64 and a room of 100, the second gives 36 bytes and keeps 28.
        std::size_t some = std::min(room.size(), expanded_.size() - taken_);
        if (some != 0) {
            std::memcpy(room.data(), expanded_.data() + taken_, some);
            taken_ += some;
        } else if (room.size() >= places_.plainSize(block_)) {
            some = places_.plainSize(block_);
            if (const Rc rc = readBlock(room.first(some)); rc.failed()) return rc;
        } else {
            expanded_.resize(places_.plainSize(block_));
            taken_ = 0;
            if (const Rc rc = readBlock(expanded_); rc.failed()) return rc;
        }
        room = room.subspan(some);
        done_ += some;
    }
    // The table lies behind the blocks, so it is summed last, once the last plain byte has been
    // handed out. Until then crc_ does not cover the whole stream.
    if (left() == 0) crc_ = streamChecksum(table_, crc_);
    return {};
}

Rc ContainerStore::Reader::readBlock(std::span<std::uint8_t> room) {
    packed_.resize(places_.sizeOf(block_));
    if (const Rc rc = fetch(stream_.start + places_.start(block_), packed_); rc.failed()) return rc;
    // Sums the packed bytes, as append() did when they were stored. This works only if the blocks
    // are read in order, from the first.
    crc_ = streamChecksum(packed_, crc_);
    ++block_;
    return expandBlock(packed_, room) ? rc::success : rc::crcMismatch;
}

}  // namespace zar
