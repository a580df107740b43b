/*
 * Keeps a log of fixed-size records about a restore, so that an interrupted one can go on and tell
 * its own files from those of others. Writers append records as files come, get their names and
 * are synced; find(), findFolder() and mayHaveLost() first catch up through read(), which hands
 * new records to take(). Those before since_ are from earlier runs. Files are known by disk and
 * inode number, with times of change. mutex_ guards what was read, waitingMutex_ the notes held
 * back; the second may be taken under the first, not the other way.
 */
#include "platform/files/restore_notes.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <functional>
#include <system_error>
#include <tuple>

#include "platform/current.h"
#include "platform/files/disk_sync.h"
#include "platform/files/names_in.h"
#include "platform/files/open_file.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/volumes/mounts.h"
#include "platform/volumes/volume_identity.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// A record has its kind and three numbers.
enum Kind : std::uint64_t {
    // These numbers stand in files that a later run reads, so they must keep their meaning. take()
    // passes over a kind that it doesn't know.
    run = 1,     // begins: the computer's run, the moment
    top = 2,     // the disk
    folder = 3,  // its path, disk, number
    coming = 4,  // a file: disk, number, time of change
    standing = 5,
    replaced = 6,  // one that keeps other names: disk, number, when it was written
    synced = 7,    // disk, and the record up to which all is on it
    named = 8,     // the one that was coming stands: disk, number, by when it had its name
    mounted = 9,   // disk, and what tells this mount from all others
};

constexpr std::int64_t syncedEvery = 60;  // seconds

std::uint64_t numberOf(std::u16string_view text) {
    return std::hash<std::u16string_view>()(text);
}

// 0: nobody can tell.
std::uint64_t mountOf(int object) {
    constexpr unsigned uniqueMount = ObjectRef::uniqueMount;
    struct statx facts {};
    const bool isKnown =
        statx(object, "", AT_EMPTY_PATH, uniqueMount, &facts) == 0 && facts.stx_mask & uniqueMount;
    // The number is unique only until the computer stops, so the run is mixed in; equal results
    // mean that the disk stayed mounted all the time between.
    return isKnown ? facts.stx_mnt_id ^ numberOf(runOfMachine()) : 0;
}

std::uint64_t nanoseconds(const auto& time) {
    return static_cast<std::uint64_t>(time.tv_sec) * 1'000'000'000 + static_cast<std::uint64_t>(time.tv_nsec);
}

fs::path folderOfNotes() {
    const Machine* const machine = current<Machine>();
    // Nothing can lie under /dev/null, so without a Machine each attempt there fails and
    // openNotes() falls back to memory.
    return machine ? machine->file("interrupted") : "/dev/null/interrupted";
}

// Those of restores that nobody went on with.
void removeOld(const fs::path& notes) {
    constexpr auto kept = std::chrono::days(30);
    std::error_code failed;
    for (fs::directory_iterator entry(notes, failed), end; !failed && entry != end; entry.increment(failed)) {
        std::error_code gone;
        const auto written = entry->last_write_time(gone);
        if (!gone && written + kept < fs::file_time_type::clock::now()) fs::remove(entry->path(), gone);
    }
}

Descriptor openNotes(const std::string& name) {
    if (!name.empty()) {
        const fs::path notes = folderOfNotes();
        (void)mkdir(notes.c_str(), 0700);
        removeOld(notes);
        Descriptor file(
            open((notes / name).c_str(), O_RDWR | O_CREAT | O_APPEND | O_NOFOLLOW | O_CLOEXEC, 0600));
        struct stat facts {};
        if (file.open() && fstat(file.number(), &facts) == 0 && isTrusted(facts.st_uid)) return file;
    }
    // memfd_create takes no flag for appending, yet write() counts on it, so it is set afterwards.
    Descriptor file(memfd_create("restore", MFD_CLOEXEC));
    (void)fcntl(file.number(), F_SETFL, O_APPEND);
    return file;
}

}  // namespace

RestoreNotes::RestoreNotes(const std::string& name, std::uint64_t begun)
    : file_(openNotes(name)), synced_(time(nullptr)) {
    std::uint64_t size = 0;
    if (file_.size(size)) since_ = written_ = size / sizeof(Note);
    // Those of the earlier run never reached the disk.
    lacksNotes_ = begun != 0 && written_ == 0;
    (void)file_.resize(written_ * sizeof(Note));  // without half a record at the end
    // By the clock that files have, which may lag behind others. Who looks between two changes gets two
    // times.
    Facts now;
    for (int change = 0; begun == 0 && change < 2; ++change) {
        note({});
        (void)look(file_.number(), "", AT_EMPTY_PATH, now);
    }
    // take() keeps the moment of the first such record, so a run that goes on passes the old one
    // along in case the earlier notes are gone.
    note({run, numberOf(runOfMachine()), begun == 0 ? now.changed : begun, 0});
    if (name.empty()) return;
    (void)fsync(file_.number());  // after a power cut nobody could go on without it
    // The file's name stands in its folder and the folder's in the parent; both must be on disk
    // for the notes to be found.
    syncNames(folderOfNotes());
    syncNames(folderOfNotes().parent_path());
}

RestoreNotes::~RestoreNotes() {
    // First, because sync() counts the records in the file, and one still held back would not be
    // covered.
    writeWaiting();
    syncAtEnd();
}

void RestoreNotes::remove(const std::string& name) {
    std::error_code ignored;
    fs::remove(folderOfNotes() / name, ignored);
    fs::remove(folderOfNotes(), ignored);  // unless there are others
}

// --- What is there ---

bool RestoreNotes::look(int folder, const char* path, int flags, Facts& facts) {
    struct statx found {};
    if (statx(folder, path, flags | AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS | STATX_BTIME, &found) != 0)
        return false;
    const std::uint64_t device = makedev(found.stx_dev_major, found.stx_dev_minor);
    // Where the birth time isn't known 0 stands for it, and find() then can't notice a reused
    // number. A folder has 1 name here, as its link count may include subfolders.
    facts = {.object = {volumeOf(device, folder, path).identity, found.stx_ino},
             .written = nanoseconds(found.stx_mtime),
             .changed = nanoseconds(found.stx_ctime),
             .born = found.stx_mask & STATX_BTIME ? nanoseconds(found.stx_btime) : 0,
             .names = S_ISDIR(found.stx_mode) ? 1 : found.stx_nlink};
    return true;
}

RestoreNotes::Volume RestoreNotes::volumeOf(std::uint64_t device, int folder, const char* path) {
    // The last entry is had without the lock, so entries of volumes_ must neither move nor go
    // while this object lives.
    const Volumes::value_type* const last = lastVolume_.load(std::memory_order_acquire);
    if (last && last->first == device) return last->second;
    // This is why callers such as find() look first and take mutex_ afterwards: look() may need it
    // here.
    const std::lock_guard lock(mutex_);
    auto known = volumes_.find(device);
    if (known == volumes_.end()) {
        const Descriptor object(*path ? openat(folder, path, O_PATH | O_NOFOLLOW | O_CLOEXEC) : dup(folder));
        const std::uint64_t volume = volumeIdentity(object.number());
        if (volume == 0) return {};  // it may be known next time
        const bool hasOurClock = fileSystemKind(object.number()) != FileSystemKind::network;
        known = volumes_.emplace(device, Volume{volume, hasOurClock}).first;
        // Stands before any record that this run makes of a file on the disk, so that take() can
        // first see whether the mount is still the same.
        note({mounted, volume, mountOf(object.number()), 0});
    }
    lastVolume_.store(&*known, std::memory_order_release);
    return known->second;
}

bool RestoreNotes::look(const std::string& path, Facts& facts) {
    return look(AT_FDCWD, path.c_str(), 0, facts);
}

bool RestoreNotes::look(std::u16string_view name, Facts& facts) {
    const LinuxPath path(name);
    return !path.error() && look(AT_FDCWD, path.c_str(), 0, facts);
}

bool RestoreNotes::look(HANDLE file, Facts& facts) {
    const OpenFile* const opened = openFile(file);
    // For a file without a name yet, what was learned at its opening still holds and saves a call;
    // only object and changed are filled in then.
    if (const auto* const disk = dynamic_cast<const DiskFile*>(opened);
        disk && disk->isNew() && disk->openedAs().number != 0) {
        const DiskFile::Version& now = disk->openedAs();
        facts = {.object = {volumeOf(now.volume, disk->descriptor(), "").identity, now.number},
                 .changed = nanoseconds(now.changed)};
        return true;
    }
    return opened && opened->descriptor() >= 0 && look(opened->descriptor(), "", AT_EMPTY_PATH, facts);
}

// --- Writing ---

// The kernel puts them behind the others. What can't be written is not known later: it comes once more, or
// stays and is named.
void RestoreNotes::write(std::span<const Note> notes) {
    // Counted before the write: read() may then find fewer than it was told and stops, but it
    // can't overlook a record already there. Of 3 notes with 2 written whole, 1 is taken off
    // again.
    written_ += notes.size();
    DWORD count = 0;
    (void)file_.write({reinterpret_cast<const BYTE*>(notes.data()), notes.size_bytes()}, count);
    written_ -= notes.size() - count / sizeof(Note);
}

void RestoreNotes::note(const Note& note) {
    std::array<Note, std::tuple_size_v<decltype(waiting_)> + 1> notes;
    std::size_t count = 0;
    {
        const std::lock_guard lock(waitingMutex_);
        count = std::exchange(waits_, 0);
        std::copy_n(waiting_.begin(), count, notes.begin());
    }
    notes[count++] = note;
    write(std::span(notes).first(count));
}

// Should the next one never come, the file is known as one that was coming.
void RestoreNotes::noteWithNext(const Note& note) {
    {
        // Saves a write for each file; when waiting_ is full, note() sends them all, in their
        // order and before the new one.
        const std::lock_guard lock(waitingMutex_);
        if (waits_ < waiting_.size()) {
            waiting_[waits_++] = note;
            return;
        }
    }
    this->note(note);
}

void RestoreNotes::writeWaiting() {
    const std::lock_guard lock(waitingMutex_);
    if (waits_ != 0) write(std::span(waiting_).first(std::exchange(waits_, 0)));
}

// Climbs from the place to the nearest folder that exists and compares its disk with the one
// noted. The "/." behind the path makes a link count as the folder that it leads to. With no disk
// noted yet this one is noted and the answer is true, as it is when nothing can be looked at.
bool RestoreNotes::isSameDisk(std::u16string_view place) {
    fs::path there = std::string(LinuxPath(place).view());
    Facts facts;
    while (there.has_relative_path() && !look(there.string() + "/.", facts)) there = there.parent_path();
    if (!look(there.string() + "/.", facts)) return true;
    const std::lock_guard lock(mutex_);
    read();
    topFolder_ = there;
    if (top_ != 0) return top_ == facts.object.first;
    note({top, facts.object.first, 0, 0});
    return true;
}

void RestoreNotes::comes(HANDLE file) {
    Facts facts;
    if (!look(file, facts)) return;
    // Before the new note, so that the record of the sync doesn't stand for a file that has only
    // begun to come.
    syncNowAndThen(openFile(file)->descriptor(), facts.object.first);
    note({coming, facts.object.first, facts.object.second, facts.changed});
}

void RestoreNotes::comes(std::u16string_view hiddenName) {
    Facts facts;
    if (!look(hiddenName, facts)) return;
    note({coming, facts.object.first, facts.object.second, facts.changed});
}

void RestoreNotes::replaces(std::u16string_view file) {
    Facts facts;
    // Losing one of its names moves such a file's time of change, so the time of its data is noted
    // for find() to compare.
    if (!look(file, facts) || facts.names < 2) return;
    note({replaced, facts.object.first, facts.object.second, facts.written});
}

void RestoreNotes::stands(std::u16string_view file) {
    Facts facts;
    if (!look(file, facts)) return;
    noteWithNext({standing, facts.object.first, facts.object.second, facts.changed});
}

void RestoreNotes::stands(HANDLE file) {
    if (const DiskFile* const disk = objectOf<DiskFile>(file); disk && disk->openedAs().number != 0) {
        const Volume volume = volumeOf(disk->openedAs().volume, disk->descriptor(), "");
        timespec now{};
        clock_gettime(CLOCK_REALTIME, &now);
        // The clock of this computer may close the span only where it also stamps the files; on a
        // network disk the file is looked at instead.
        if (volume.hasOurClock)
            return noteWithNext({named, volume.identity, disk->openedAs().number, nanoseconds(now)});
    }
    Facts facts;
    if (!look(file, facts)) return;
    noteWithNext({standing, facts.object.first, facts.object.second, facts.changed});
}

void RestoreNotes::standsFolder(std::u16string_view name, std::u16string_view openName) {
    Facts facts;
    if (!look(openName, facts) || facts.object.first == 0) return;  // its disk can't be told now
    note({folder, numberOf(name), facts.object.first, facts.object.second});
}

void RestoreNotes::syncNowAndThen(int descriptor, std::uint64_t volume) {
    std::int64_t last = synced_;
    const std::int64_t now = time(nullptr);
    // Of several threads just one wins the exchange and syncs. After one at 1000 the next can come
    // at 1060.
    if (now < last + syncedEvery || !synced_.compare_exchange_strong(last, now)) return;
    (void)sync(descriptor, volume);
}

bool RestoreNotes::sync(int descriptor, std::uint64_t volume) {
    std::uint64_t size = 0;
    // The size is taken before syncfs: a record added meanwhile may be of data that the sync
    // missed, and must not count.
    if (!file_.size(size) || syncfs(descriptor) != 0) return false;
    note({synced, volume, size / sizeof(Note), 0});
    return fdatasync(file_.number()) == 0;
}

// What has come is safe then, also when somebody takes the disk away. Nobody goes on with notes that have no
// name, or none any more.
void RestoreNotes::syncAtEnd() {
    struct stat facts {};
    if (topFolder_.empty() || fstat(file_.number(), &facts) != 0 || facts.st_nlink == 0) return;
    const Descriptor folder(open(topFolder_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    Facts top;
    if (folder.open() && look(folder.number(), "", AT_EMPTY_PATH, top))
        (void)sync(folder.number(), top.object.first);
}

// --- Reading ---

void RestoreNotes::read() {
    writeWaiting();
    if (read_ >= written_) return;
    std::vector<Note> notes(std::min<std::uint64_t>(4096, written_ - read_));
    while (read_ < written_) {
        const std::uint64_t wanted = std::min<std::uint64_t>(notes.size(), written_ - read_),
                            at = read_ * sizeof(Note);
        DWORD count = 0;
        const std::span room(reinterpret_cast<BYTE*>(notes.data()), wanted * sizeof(Note));
        // read_ stays at the first record not taken, and the next call goes on there.
        if (!file_.read(room, count, &at) || count < sizeof(Note)) return;
        for (const Note& one : std::span(notes).first(count / sizeof(Note))) take(one, read_++);
    }
}

void RestoreNotes::take(const Note& one, std::uint64_t position) {
    const Object object{one.first, one.second};
    const bool isOfFile = one.kind == coming || one.kind == standing || one.kind == named;
    // One past the last file record of earlier runs, in the same count as synced: a last one at 41
    // gives 42, and a sync at 42 covers it.
    if (isOfFile && position < since_) disks_[one.first].end = position + 1;
    switch (one.kind) {
        case run:
            if (begun_ == 0) begun_ = one.second;
            // After a restart of the computer, notes that had not reached the disk may be missing.
            lacksNotes_ |= run_ != 0 && one.first != run_;
            run_ = one.first;
            break;
        case top:
            top_ = one.first;
            break;
        case folder:
            folders_.insert_or_assign(one.first, Object{one.second, one.third});
            break;
        case replaced:
            if (const auto known = objects_.find(object); known != objects_.end()) {
                if (known->second.kind == standing) known->second.kind = coming;  // ours, and changed by us
                break;
            }
            [[fallthrough]];
        case coming:
        case standing:
            objects_.insert_or_assign(object, Known{one.kind, one.third, one.third, position});
            break;
        case named:
            // Keeps since and moves until, so any time of change between the two passes for ours.
            // Without an earlier record there is no since, and the note is dropped.
            if (const auto known = objects_.find(object); known != objects_.end())
                known->second = {standing, known->second.since, one.third, position};
            break;
        case synced:
            disks_[one.first].synced = one.second;
            break;
        case mounted: {
            Disk& disk = disks_[one.first];
            // A new mount, or one that can't be told (0), sets down what had been noted before it:
            // with end at 10, endBefore becomes 10 and stays so while the mount does.
            if (one.second == 0 || one.second != disk.mount) {
                disk.mount = one.second;
                disk.mountedAt = position;
                disk.endBefore = disk.end;
            }
            disk.isHere = position >= since_;
            break;
        }
        default:
            break;
    }
}

bool RestoreNotes::isProven(const Object& object, const Known& known) const {
    const auto disk = disks_.find(object.first);
    // What this run noted itself needs no proof; older records need a disk that holds() them.
    return known.position >= since_ || (disk != disks_.end() && disk->second.holds(known.position));
}

RestoreNotes::Found RestoreNotes::find(std::u16string_view file) {
    Facts facts;
    if (!look(file, facts)) return Found::nothing;
    const std::lock_guard lock(mutex_);
    read();
    const Found changed = lacksNotes_ ? Found::unnoted : Found::others;
    const auto found = objects_.find(facts.object);
    // A file that was made later may have the number of one that is gone. On FAT nobody can tell: what was
    // restored there seems changed at the date of its data, before it was made.
    const bool canTell = facts.born <= facts.changed;
    // Unknown, or made after the note and so another file with the same number. A replaced one is
    // left out of that test, as its since is a time of writing.
    if (found == objects_.end() ||
        (canTell && found->second.kind != replaced && facts.born > found->second.since)) {
        const bool isInside = std::ranges::any_of(
            ofOthers_, [&](const std::u16string& folder) { return file.starts_with(folder + u'\\'); });
        if (isInside) return Found::others;
        // With begun_ at 500, a change at 400 gives before and one at 600 others, or unnoted when
        // notes may be missing.
        return facts.changed >= begun_ ? changed : Found::before;
    }
    const Known& known = found->second;
    if (known.kind == replaced) return known.since == facts.written ? Found::before : Found::others;
    // For a file noted once both ends are equal; a named one that was noted at 100 and had its
    // name by 130 may have changed at 120.
    const bool isSame = known.since <= facts.changed && facts.changed <= known.until;
    // A second name can move the time of change without new content, so a file that has one isn't
    // laid to others here.
    if (!isSame && known.kind == standing && facts.names < 2) return changed;
    if (!isProven(facts.object, known)) return Found::unproven;
    return isSame ? Found::ours : Found::touched;
}

RestoreNotes::Folder RestoreNotes::findFolder(std::u16string_view name) {
    Facts facts;
    if (!look(name, facts)) return Folder::same;
    const std::lock_guard lock(mutex_);
    read();
    const auto known = folders_.find(numberOf(name));
    if (known == folders_.end() || known->second == facts.object) return Folder::same;
    if (known->second.first != facts.object.first) return Folder::onOtherDisk;
    // Remembered for find(), which then gives unknown files inside it to others, whatever their
    // dates.
    ofOthers_.emplace(name);
    return Folder::ofOthers;
}

bool RestoreNotes::mayHaveLost() {
    const std::lock_guard lock(mutex_);
    read();
    // On a disk still mounted as before, the kernel keeps what it hasn't written yet, so only
    // endBefore counts: 10 against a sync at 12 is no loss. A disk that this run hasn't met counts
    // up to end.
    return lacksNotes_ || std::ranges::any_of(disks_, [](const auto& disk) {
               return (disk.second.isHere ? disk.second.endBefore : disk.second.end) > disk.second.synced;
           });
}

}  // namespace zar
