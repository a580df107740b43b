/*
 * Lists a directory, one DirectoryEntry for each call of next(). open() clears the state with
 * begin(), and read() decides whether the place is listed, passed over as empty, or refused.
 * next() takes names from the piece that fill() has read and looks at each object. When the names
 * run out, a walk may go through the directory again with lookAgain(); objects from a snapshot and
 * mounts that have gone missing come last. An error_ or empty_ that is set ends the listing, so
 * callers have to tell the two apart.
 */
#include "platform/files/directory_reader.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <functional>
#include <string_view>
#include <utility>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/file_facts.h"
#include "platform/files/files.h"
#include "platform/files/folder_kinds.h"
#include "platform/machine.h"
#include "platform/names/name_errors.h"
#include "platform/names/path_map.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/mounts.h"
#include "platform/volumes/places_of_disks.h"

namespace zar {
namespace {

constexpr std::size_t bufferSize = 32768;
// The first look counts, so a directory is gone through again at most five times.
constexpr int mostLooks = 6;

// Linux 6.13 lists attributes relative to a directory, which spares the look-up of the
// whole path. Older kernels answer ENOSYS once.
constexpr long listAttributesAt = 465;

ssize_t attributeNamesAt(int directory, const std::string& path, const char* name, char* names,
                         std::size_t size) {
    static std::atomic<bool> offered{true};
    // Relaxed order is enough: a thread that sees the old value makes one more call that fails and
    // then takes the long way as well.
    if (offered.load(std::memory_order_relaxed)) {
        const long length = syscall(listAttributesAt, directory, name, AT_SYMLINK_NOFOLLOW, names, size);
        if (length >= 0 || errno != ENOSYS) return length;
        offered.store(false, std::memory_order_relaxed);
    }
    return llistxattr((path + name).c_str(), names, size);
}

// While a directory is read, btrfs leaves out a file that takes the place of another one of its name.
bool mayLackNames(int directory) {
    struct statfs facts {};
    return fstatfs(directory, &facts) == 0 && facts.f_type == BTRFS_SUPER_MAGIC;
}

bool entersNetwork(const std::string& spelled, bool isMount, DirectoryReader::Network network) {
    Machine* const machine = current<Machine>();
    if (!machine || network == DirectoryReader::Network::read) return true;
    if (network == DirectoryReader::Network::begin) {
        machine->mounts().rememberMountOf(spelled);
        return true;
    }
    // A walk that comes along from above goes into a network mount only when the machine knows it
    // already, as after a walk that began there. Folders inside are not mount roots and need no
    // question.
    return !isMount || machine->mounts().knows(spelled);  // inside is only who has entered it
}

// What the system keeps in memory while it runs is gone after its next start. The disks that are mounted in
// there are not: the names that lead to them.
constexpr std::string_view runtimeFolder = "/run";

std::vector<std::string> namesOfDisksIn(std::string_view directory, const MountMemory& seen) {
    std::vector<std::string> names = seen.namesTowards(directory);
    // The mount of the directory itself is left out by the length of its name, and what has no
    // device behind it by its source.
    for (const MountedFileSystem& mount : mountsOf(directory))
        if (mount.directory.size() > directory.size() && mount.source.starts_with("/dev/"))
            names.push_back(firstNameBelow(directory, mount.directory));
    return names;
}

}  // namespace

// buffer_ is kept for the next directory. What is not cleared here, such as mayLackNames_ or
// alwaysLost_, is set anew before a listing uses it.
void DirectoryReader::begin(Network network) {
    directory_.close();
    folder_ = nullptr;
    error_ = 0;
    finished_ = empty_ = leavesOutNetwork_ = false;
    names_.clear();
    met_.clear();
    lost_.clear();
    missingMounts_.clear();
    onlyThose_.reset();
    copies_ = nullptr;
    at_ = copiesTaken_ = metBefore_ = 0;
    looks_ = 1;
    clock_gettime(CLOCK_REALTIME_COARSE, &lookedAt_);  // which gives files their times
    isWalk_ = network != Network::read;
    isRootsWalk_ = network == Network::comeAlong && geteuid() == 0;
}

DWORD DirectoryReader::open(std::u16string_view name, Links links, Network network) {
    begin(network);
    if (isRootsWalk_ && areSomeLeftToUsers()) {
        const LinuxPath path(name);
        if (path.error()) return error_ = path.error();
        // Asked before Folder::open() touches the place. The listing is then empty, without an
        // error, and leavesOutNetwork_ tells why.
        if (isLeftToUser(AT_FDCWD, path.c_str())) {
            empty_ = leavesOutNetwork_ = true;
            return 0;
        }
    }
    const FolderPtr folder = Folder::open(name, links, error_);
    return folder ? read(folder, network) : error_;
}

DWORD DirectoryReader::open(const FolderPtr& folder, Network network) {
    begin(network);
    return read(folder, network);
}

DWORD DirectoryReader::read(const FolderPtr& folder, Network network) {
    folder_ = folder;
    if (isRootsWalk_ && folder->isLeftToUser()) {
        empty_ = leavesOutNetwork_ = true;
        return 0;
    }
    constexpr int how = O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NONBLOCK;
    // Opened anew instead of duplicated, so that this reader has a read position of its own.
    directory_ = Descriptor(openat(folder->number(), ".", how));
    // Looking up "." needs the right to search the directory, which a mode like 0444 does not
    // give; the link in /proc needs only the right to read.
    if (!directory_.open() && errno == EACCES)  // who may read its names, and not look at what they mean
        directory_ = Descriptor(::open(folder->directory().path().c_str(), how));
    if (!directory_.open()) return error_ = errorFromErrno(errno);
    const struct statx& facts = folder->facts();
    // btrfs shows device numbers with major 0, so disks with a real major number are spared the
    // question.
    mayLackNames_ = isWalk_ && facts.stx_dev_major == 0 && mayLackNames(directory_.number());
    written_ = {facts.stx_mtime.tv_sec, facts.stx_mtime.tv_nsec};
    // Without its key an encrypted directory lists names that are not the real ones, so it is
    // refused.
    if (facts.stx_attributes & STATX_ATTR_ENCRYPTED && isLocked(directory_.number()))
        return error_ = ERROR_DECRYPTION_FAILED;

    const SnapshotView* const view = folder->volume() ? folder->volume()->view.get() : nullptr;
    if (view) copies_ = view->in(folder->inVolume());
    const std::string& spelled = folder->spelled();
    const bool isMount = facts.stx_attributes & STATX_ATTR_MOUNT_ROOT;
    const FileSystemKind kind = fileSystemKind(directory_.number());
    const bool isWalkedAlways = isWalked(directory_.number(), kind, folder->volume());
    // entersNetwork() stands last because it may also remember the mount: it must run for network
    // file systems alone.
    leavesOutNetwork_ =
        !isWalkedAlways && kind == FileSystemKind::network && !entersNetwork(spelled, isMount, network);
    // Places that are passed over without an error: the store of snapshots, network mounts not
    // entered, pseudo file systems, and mounts met on the way that hold a backup or are mounted in
    // themselves. isWalkedAlways lifts the rules that go by the kind of file system, not the
    // others.
    empty_ = (view ? folder->inVolume() : spelled).ends_with(snapshotStore) || leavesOutNetwork_ ||
             (!isWalkedAlways && kind == FileSystemKind::pseudo) ||
             (isMount && network == Network::comeAlong &&
              (beginsBackup(directory_.number()) || isMountedInItself(spelled)));
    if (Machine* machine = current<Machine>()) {
        MountMemory& mounts = machine->mounts();
        // Mounts that are listed get remembered, so that their absence is noticed later. If
        // /mnt/disk is known and nothing is mounted there now, the answer is ERROR_NOT_READY and
        // not an empty folder, which would look as if all its files had been deleted.
        if (isMount && !empty_) {
            const bool belongs = kind == FileSystemKind::local ||
                                 (kind == FileSystemKind::network && network != Network::read);
            // A snapshot is put together from mounts of its own, also where none is otherwise.
            if (!spelled.empty() && belongs && !mounts.knows(spelled))
                view ? mounts.rememberMountOf(spelled) : mounts.remember(spelled);
            if (machine->missedMounts().knows(spelled)) machine->missedMounts().forget(spelled);
        } else if (isMount && isMountedInItself(spelled)) {
            mounts.forget(spelled);          // backups of earlier versions went in there
        } else if (mounts.knows(spelled)) {  // nothing is mounted, or another one that is not walked
            return error_ = ERROR_NOT_READY;
        }
        // All mounts known in this directory at first. next() strikes out each name that it meets,
        // and nextMissingMount() reports the rest.
        missingMounts_ = mounts.namesIn(spelled);
        // Only for a walk that comes from above: one that begins in this folder lists all of it.
        if (spelled == runtimeFolder && isMount && kind == FileSystemKind::passing &&
            network == Network::comeAlong)
            onlyThose_ = namesOfDisksIn(runtimeFolder, mounts);
    }
    path_ = directory_.path() + '/';
    if (!buffer_) buffer_ = std::make_unique_for_overwrite<char[]>(bufferSize);
    return error_ = 0;
}

// The next piece of the directory. Its objects are looked at in the order in which
// they lie on the disk, not in the order of the names.
bool DirectoryReader::fill() {
    // names_ holds offsets into buffer_, so the old ones have to go before the buffer is
    // overwritten.
    names_.clear();
    at_ = 0;
    const ssize_t size = getdents64(directory_.number(), buffer_.get(), bufferSize);
    // A directory that vanishes after the first look has been listed already, so that ends the
    // listing without an error.
    if (size < 0 && !(errno == ENOENT && looks_ > 1))
        error_ = errno == ENOENT ? ERROR_PATH_NOT_FOUND : errorFromErrno(errno);  // it was removed
    if (size <= 0) return false;
    for (std::size_t at = 0; at < static_cast<std::size_t>(size);) {
        const char* record = buffer_.get() + at;
        std::uint64_t inode = 0;
        std::uint16_t length = 0;
        // Copied out of the bytes, as the buffer holds records of varying length and no dirent64
        // objects.
        std::memcpy(&inode, record + offsetof(dirent64, d_ino), sizeof inode);
        std::memcpy(&length, record + offsetof(dirent64, d_reclen), sizeof length);
        const char* name = record + offsetof(dirent64, d_name);
        const bool dots = name[0] == '.' && (name[1] == 0 || (name[1] == '.' && name[2] == 0));
        // A walk leaves out the store of snapshots; a plain read shows it.
        const bool isPassed = dots || (isWalk_ && snapshotStore.substr(1) == name);
        if (!isPassed)
            names_.push_back({inode, static_cast<std::uint32_t>(at + offsetof(dirent64, d_name)),
                              static_cast<unsigned char>(record[offsetof(dirent64, d_type)])});
        at += length;
    }
    meetsUsersMounts_ = isRootsWalk_ && areSomeLeftToUsers();
    std::sort(names_.begin(), names_.end(), [](const Name& a, const Name& b) { return a.inode < b.inode; });
    return true;
}

bool DirectoryReader::next(DirectoryEntry& entry) {
    if (!directory_.open() || error_ || empty_) return false;
    while (true) {
        // A loop, since a piece can be without a usable name, as when it holds only the two dot
        // entries.
        while (at_ == names_.size()) {
            if (!finished_) finished_ = !fill();
            if (finished_ && lookAgain()) continue;
            if (finished_) return !error_ && (nextCopy(entry) || nextMissingMount(entry));
        }
        const Name& place = names_[at_++];
        const char* name = buffer_.get() + place.offset;
        if (onlyThose_ && std::ranges::find(*onlyThose_, name) == onlyThose_->end()) continue;
        if (!missingMounts_.empty()) std::erase(missingMounts_, name);
        // nextCopy() gives this name later, from the snapshot; both would list it twice.
        if (copies_ && isCopied(name)) continue;
        const bool wasLost = looks_ > 1 && std::binary_search(alwaysLost_.begin(), alwaysLost_.end(), name);
        // Where lists are complete, a further look is only for names that led nowhere in the look
        // before.
        if (looks_ > 1 && !mayLackNames_ && !wasLost) continue;
        if (mayLackNames_) {
            const std::size_t hash = std::hash<std::string_view>()(name);
            const auto metBefore = met_.begin() + static_cast<std::ptrdiff_t>(metBefore_);
            // Only the sorted part from earlier looks is searched. After a first look with 3 names
            // metBefore_ is 3; a new name in the second look goes to index 3, behind that part,
            // until lookAgain() sorts all.
            if (std::binary_search(met_.begin(), metBefore, hash)) continue;
            met_.push_back(hash);
        }

        // Asked before statx, which would go to the file system of the user's mount.
        if (meetsUsersMounts_ && isLeftToUser(directory_.number(), name)) {
            describeCovered(place, entry);
            return true;
        }
        struct statx facts;
        FileExtras extras;
        // The caller may pass the same entry again and again, so flags of the object before must
        // not remain.
        entry.plain = entry.plainSecurity = false;
        entry.error = 0;
        // AT_NO_AUTOMOUNT keeps the listing from mounting whatever it passes.
        if (statx(directory_.number(), name, AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT,
                  STATX_BASIC_STATS | STATX_BTIME, &facts) == 0) {
            if (wasLost && !mayLackNames_) continue;  // it comes and goes
            if (facts.stx_mode & (S_ISUID | S_ISGID) || S_ISLNK(facts.stx_mode))
                countAsOthers(facts, ObjectRef((path_ + name).c_str()));
            char few[1024];
            const ssize_t size = attributeNamesAt(directory_.number(), path_, name, few, sizeof few);
            if (size > 0) {
                const AttributeSummary summary = summarizeAttributes({few, static_cast<std::size_t>(size)});
                const std::string path = path_ + name;
                if (summary.extras) extras = readExtras(ObjectRef(path.c_str()), S_ISLNK(facts.stx_mode));
                entry.plainSecurity = !summary.protection;
                entry.plain = entry.plainSecurity && !summary.streams;
            } else if (size == 0 || errno == ENOTSUP) {
                // No attributes, or a file system that has none: mode and owner say everything.
                entry.plain = entry.plainSecurity = true;
            } else if (errno == ERANGE) {
                // The list of names is longer than few. Both flags stay false, so the object does
                // not pass for a plain one.
                const std::string path = path_ + name;
                extras = readExtras(ObjectRef(path.c_str()), S_ISLNK(facts.stx_mode));
            }
        } else if (errno == ENOENT && !(wasLost && looks_ == mostLooks)) {
            // Kept for the next look. A name that is still lost in the sixth does not come here:
            // it is listed below with its error, so that the walk does not drop it silently.
            if (isWalk_ && (looks_ == 1 || wasLost)) lost_.emplace_back(name);  // most are removed by now
            // It was not listed, so a later look must not take it for one that was.
            if (mayLackNames_) met_.pop_back();
            continue;
        } else if (errno == EACCES && isRootsWalk_ && isLeftToUser(directory_.number(), name)) {
            // Root is refused by a user's mount that the question above did not catch, for
            // instance one made since fill() asked.
            describeCovered(place, entry);
            return true;
        } else {
            // Only the kind from the directory record is left. If the file system did not tell it,
            // the mode becomes 0, which stands for unknown.
            entry.error = errorFromErrno(errno);
            facts = {};
            facts.stx_mode = static_cast<std::uint16_t>(DTTOIF(place.type));
        }
        describe(facts, extras, entry);
        entry.name.clear();
        appendWindowsName(entry.name, name);
        return true;
    }
}

bool DirectoryReader::hasChanged() {
    struct stat facts {};
    timespec now{};
    if (fstat(directory_.number(), &facts) != 0) return false;
    clock_gettime(CLOCK_REALTIME, &now);
    const timespec before = std::exchange(written_, facts.st_mtim);
    // A changed time counts in both directions, as clocks can be set back. The last part is for a
    // change within the same tick: looked at 10.004 and written at 10.004, a file may have come
    // after its place was read. Times in the future do not count, or they would ask for every
    // look.
    return isLater(written_, before) || isLater(before, written_) ||
           (!isLater(lookedAt_, written_) && !isLater(written_, now));
}

// For names that it may lack, and those that lead nowhere: some disks always list a name that they never
// find, in letters that their mount does not know.
bool DirectoryReader::lookAgain() {
    if (!isWalk_ || error_ || looks_ == mostLooks) return false;
    // hasChanged() also stores the new time, so the next comparison is with this look.
    if (lost_.empty() && !(mayLackNames_ && hasChanged())) return false;
    // Taken before the rewind, so that changes during the new look are noticed after it.
    clock_gettime(CLOCK_REALTIME_COARSE, &lookedAt_);
    // NFS keeps its lists for up to a minute, with names that others have removed meanwhile.
    struct statx now;
    statx(directory_.number(), "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_BASIC_STATS, &now);
    // Sets getdents64 back to the first name; without that there is no further look.
    if (lseek(directory_.number(), 0, SEEK_SET) != 0) return false;
    ++looks_;
    std::ranges::sort(met_);
    metBefore_ = met_.size();
    // Names lost in the look that has ended are the ones to try now, and lost_ collects afresh.
    // Both lists are sorted because next() searches them by halves.
    alwaysLost_ = std::exchange(lost_, {});
    std::ranges::sort(alwaysLost_);
    finished_ = false;
    return true;
}

// The folder that is there without the mount.
void DirectoryReader::describeCovered(const Name& place, DirectoryEntry& entry) const {
    const char* const name = buffer_.get() + place.offset;
    // Reached through a view of the directory without its mounts, so the user's file system is not
    // asked.
    const Descriptor below = withoutMounts(directory_.number());
    struct statx facts {};
    entry.error = 0;
    if (!below.open() || statx(below.number(), name, AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS, &facts) != 0) {
        entry.error = ERROR_ACCESS_DENIED;
        facts = {};
        facts.stx_mode = static_cast<std::uint16_t>(DTTOIF(place.type));
    }
    describe(facts, {}, entry);
    // Marked as plain so that nobody has to open the name, which would lead into the mount.
    entry.plain = entry.plainSecurity = true;
    entry.name.clear();
    appendWindowsName(entry.name, name);
}

bool DirectoryReader::isCopied(const char* name) const {
    return std::ranges::any_of(*copies_, [&](const SnapshotView::Name& one) {
        return one.name == name && one.isOf(folder_->facts().stx_ino);
    });
}

bool DirectoryReader::nextCopy(DirectoryEntry& entry) {
    // copiesTaken_ goes on from call to call, so each copy is offered once.
    while (copies_ && copiesTaken_ < copies_->size()) {
        const SnapshotView::Name& one = (*copies_)[copiesTaken_++];
        if (!one.isOf(folder_->facts().stx_ino)) continue;
        const DWORD error = describe(ObjectRef(one.copy.c_str()), entry);
        if (error == ERROR_FILE_NOT_FOUND) continue;  // the snapshot has no such object
        entry.error = error;
        entry.name.clear();
        appendWindowsName(entry.name, one.name);
        return true;
    }
    return false;
}

// A file system that was mounted on a directory which is gone, too: removable media.
// The directory is listed as one that can't be read.
bool DirectoryReader::nextMissingMount(DirectoryEntry& entry) {
    if (missingMounts_.empty()) return false;
    // There is nothing to ask about the object, so a folder with mode 0755 is made up to give the
    // entry a kind; error says that it cannot be read.
    struct statx facts = {};
    facts.stx_mode = S_IFDIR | 0755;
    facts.stx_nlink = 1;
    describe(facts, {}, entry);
    entry.plain = entry.plainSecurity = false;
    entry.error = ERROR_NOT_READY;
    entry.name.clear();
    appendWindowsName(entry.name, missingMounts_.back());
    missingMounts_.pop_back();
    return true;
}

DWORD readEntry(std::u16string_view name, DirectoryEntry& entry) {
    const LinuxPath path(name);
    if (path.error()) return path.error();
    // From /srv/a.txt comes a.txt; without a slash the whole text is the name.
    const std::size_t slash = path.view().rfind('/');
    entry.name.clear();
    if (path.volume() && path.volume()->view)
        entry.name = name.substr(name.rfind(u'\\') + 1);  // what stands for it may be called otherwise
    else
        appendWindowsName(entry.name, path.view().substr(slash == std::string_view::npos ? 0 : slash + 1));
    entry.error = 0;
    const DWORD error = describe(ObjectRef(path.c_str()), entry);
    // nameError() gets the whole path to choose the code for something that is not there.
    return error == ERROR_FILE_NOT_FOUND ? nameError(path, ENOENT) : error;
}

void forEachNumber(const Folder& folder,
                   const std::function<void(std::u16string_view name, std::uint64_t fileIndex)>& take) {
    const int opened = openat(folder.number(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NONBLOCK);
    const auto close = [](DIR* open) { ::closedir(open); };
    // fdopendir takes over the descriptor, so closedir closes both. If the folder cannot be
    // opened, the loop ends at once and take is never called.
    const std::unique_ptr<DIR, decltype(close)> open(opened < 0 ? nullptr : ::fdopendir(opened));
    std::u16string name;
    while (const dirent* const entry = open ? ::readdir(open.get()) : nullptr) {
        if (entry->d_type == DT_DIR) continue;
        // The text is used again for each name: take has to copy what it wants to keep.
        name.clear();
        appendWindowsName(name, entry->d_name);
        take(name, entry->d_ino);
    }
}

}  // namespace zar
