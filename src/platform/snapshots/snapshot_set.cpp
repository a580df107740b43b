/*
 * Takes snapshots of a machine's volumes, shows them under device names, and later opens, exposes,
 * restores or removes them. Data flows from add(), which plans the pieces for each mounted file
 * system and collects the files that programs are writing, to take(), which registers the record,
 * freezes the pieces, copies what could not be frozen soundly and maps a readable view. Entry i of
 * record_.volumes, drives_ and snapshots_ belongs to the same volume, so these lists must grow
 * together and in one order. The record is registered before the first piece is taken, so that a
 * later run can clear away what a broken one left. The list of restless files and lost time is
 * shared by the sets of the process and guarded by one mutex.
 */
#include "platform/snapshots/snapshot_set.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <mutex>
#include <set>
#include <thread>

#include "platform/errors.h"
#include "platform/files/disk_sync.h"
#include "platform/guid.h"
#include "platform/machine.h"
#include "platform/snapshots/btrfs.h"
#include "platform/snapshots/owner.h"
#include "platform/snapshots/programs_now.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/snapshots/sqlite_writer.h"
#include "platform/text/text.h"
#include "platform/volumes/mounts.h"
#include "platform/volumes/places_of_disks.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto timeToHold = 1s;  // for all components of a set: a snapshot is good without, too
constexpr char16_t devicePrefix[] = u"\\\\?\\GLOBALROOT\\Device\\";
constexpr std::string_view deviceName = "HarddiskVolumeShadowCopy";

// Is lost at most over what one person's programs don't keep still. Where many programs wait for each
// processor, all take as many times longer; who makes a machine busier still gets no more for it.
std::chrono::seconds timeToCopy() {
    // If the load can't be read, `programs` stays 0 and the clamp gives the plain 30 s. A load of
    // 16 on 4 processors gives a factor of 4 and so 120 s; from a factor of 10 on it stays at 300
    // s. hardware_concurrency() may answer 0, so the divisor is at least 1.
    constexpr auto onIdleMachine = 30s;
    constexpr double mostTimes = 10;
    double programs = 0;
    static_cast<void>(getloadavg(&programs, 1));
    const double times = programs / std::max(1U, std::thread::hardware_concurrency());
    return std::chrono::ceil<std::chrono::seconds>(onIdleMachine * std::clamp(times, 1.0, mostTimes));
}

// Returns a random UUID as text, or an empty string when the kernel gives no random bytes.
std::string newId() {
    std::array<unsigned char, 16> bytes{};
    if (getrandom(bytes.data(), bytes.size(), 0) < 0) return {};
    // The upper half of byte 6 holds the version, 4 for random ones, and the top two bits of byte
    // 8 hold the variant, binary 10. 0xAB becomes 0x4B in the first, 0xFF becomes 0xBF in the
    // second.
    bytes[6] = static_cast<unsigned char>((bytes[6] & 0x0F) | 0x40);
    bytes[8] = static_cast<unsigned char>((bytes[8] & 0x3F) | 0x80);
    return uuidText(bytes.data());
}

// Goes on after a failure, so that one stubborn piece doesn't keep the others on the disk, and
// returns the first error. A piece whose maker isn't in `makers` counts as a failure: callers then
// keep the record, without which nobody would know of the piece.
DWORD removePieces(const SnapshotMakers& makers, const SetRecord& record) {
    DWORD first = 0;
    for (const SnapshotPiece& piece : record.pieces()) {
        if (piece.maker.empty()) continue;
        SnapshotMaker* const maker = makerOf(makers, piece);
        const DWORD error = maker ? maker->remove(piece) : ERROR_NOT_SUPPORTED;
        if (!first) first = error;
    }
    return first;
}

// `elsewhere`: pieces that stand in ordinary directories, and have no place in the live file system any more.
DWORD placePieces(const SnapshotMakers& makers, const VolumeRecord& volume, const std::string& spot,
                  std::vector<Copied>* elsewhere = nullptr) {
    for (const SnapshotPiece& piece : volume.pieces) {
        // The part of the path below the volume's directory is put below `spot`: with the volume
        // at /mnt/d and a piece at /mnt/d/data, a spot of /x/tree0 gives /x/tree0/data. The pieces
        // must come outer ones first, or an outer mount would cover an inner one.
        const std::string at = spot + piece.at.substr(volume.directory.size());
        SnapshotMaker* const maker = makerOf(makers, piece);
        const DWORD code = piece.maker.empty() ? mountLive(piece.at, at)
                           : maker             ? maker->place(piece, at)
                                               : ERROR_NOT_SUPPORTED;
        // The ordinary directory is a way out when placing has failed, for a caller that passed
        // `elsewhere`. Other callers get the error.
        const std::string path = code && elsewhere && maker ? maker->pathOf(piece) : std::string();
        if (!path.empty() && access(path.c_str(), F_OK) == 0) {
            elsewhere->push_back({piece.at, path});
            continue;
        }
        // A directory without its file system would look empty, as if all in it were deleted.
        if (code && access(piece.at.c_str(), F_OK) == 0) return code;
        // Getting here with an error means that the place is gone from the live file system too;
        // such a piece is passed over without failing the volume.
        if (!code) showsLive(at, piece.at);
    }
    return 0;
}

// Gives the volumes of a new record names that no other has.
struct DeviceNames {
    // A reference, so that the names reach the caller's record although the call operator is
    // const.
    SetRecord& record;

    // Takes the highest number in use and counts on from there. If the others have names ending in
    // 3 and 7, two new volumes get 8 and 9; with no others, counting starts at 1.
    void operator()(const std::vector<SetRecord>& others) const {
        int last = 0;
        for (const SetRecord& other : others)
            for (const VolumeRecord& volume : other.volumes)
                if (volume.device.starts_with(deviceName))
                    last = std::max(last, std::atoi(volume.device.c_str() + deviceName.size()));
        for (VolumeRecord& volume : record.volumes)
            volume.device = std::string(deviceName) + std::to_string(++last);
    }
};

// The restless files of all sets, and the time that went to copying them.
struct RestlessFiles {
    using Time = std::chrono::steady_clock::duration;

    // Guards both maps below. It is not recursive: code that holds it must not call leftFor(),
    // whyRestless() or noteRestless().
    std::mutex mutex;
    // A multimap, because several sets can find the same file restless. Each set takes back one
    // entry for each that it added, and those of the others stay.
    std::multimap<std::string, DWORD> names;  // with the reasons
    std::map<uid_t, Time> lost;               // nobody's programs cost others their time

    // With 30 s allowed and 12 s lost, 18 s are left. The allowance follows the present load, so
    // it can fall below what is already lost; the result is then 0 and not negative.
    Time leftFor(uid_t user) {
        const std::lock_guard lock(mutex);
        return std::max<Time>(timeToCopy() - lost[user], 0s);
    }
};
RestlessFiles& restlessFiles() {
    // Never deleted, so that sets destroyed while the process ends can still take back their
    // entries.
    static auto* const instance = new RestlessFiles;
    return *instance;
}

RecordStore store() {
    const Machine* const machine = current<Machine>();
    // Without a machine there are none: nobody can make a folder in a device.
    return RecordStore(machine ? machine->file("snapshots") : "/dev/null/snapshots");
}

// What a snapshot would have to keep, if it could.
bool isWorthTelling(const MountedFileSystem& mount, const std::string& directory) {
    if (mount.type == "fuse" || mount.type.starts_with("fuse.")) return false;  // it may never answer
    // An empty directory stands for the root. O_NONBLOCK keeps the open from waiting, since a
    // mount point can also be a file such as a pipe.
    const Descriptor opened(
        ::open(directory.empty() ? "/" : directory.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    return !mount.readOnly && opened.open() && fileSystemKind(opened.number()) == FileSystemKind::local;
}

// Whether files are read from a file system: it holds a wanted folder, or is mounted below one.
bool holdsAny(const MountedFileSystem& mount, const std::vector<MountedFileSystem>& mounts,
              const Wanted& wanted) {
    // A folder belongs to the deepest mount that holds it. With file systems at /srv and /srv/db,
    // the folder /srv/db/main counts for the second and not for the first, although it is below
    // both.
    const auto isIn = [&](const std::string& folder) {
        if (isBelow(mount.directory, folder)) return true;
        const auto isNearer = [&](const MountedFileSystem& other) {
            return other.directory.size() > mount.directory.size() && isBelow(folder, other.directory);
        };
        return isBelow(folder, mount.directory) && std::ranges::none_of(mounts, isNearer);
    };
    // No folders means the whole volume, so any mount counts.
    return wanted.folders.empty() || std::ranges::any_of(wanted.folders, isIn);
}

// Databases that no writer knows: they are sound as they were at one moment, and not otherwise.
class UnknownDatabases : public Writer {
public:
    // The empty name is also a mark: copyComponents() reckons no size for a component whose writer
    // has none.
    std::string_view name() const override { return {}; }
    std::vector<Component> components(const Wanted&) override { return {}; }
};

// What a copy takes, with something over.
std::uintmax_t roomFor(const Component& component) {
    // An eighth more, as files may grow while they are copied: 800 MB ask for 900 MB.
    const std::uintmax_t size = sizeOfFiles(component, Size::copied);
    return size + size / 8;
}

// It only stands for its copy.
bool standsForDump(const Component& component) {
    struct stat facts;
    return component.isCopied && lstat(component.files.front().c_str(), &facts) == 0 &&
           S_ISREG(facts.st_mode) && facts.st_size == 0;
}

bool hasRoom(std::uintmax_t size, const std::string& directory) {
    struct statvfs facts;
    // f_bavail counts the blocks that ordinary users may fill, without those reserved for root. A
    // directory that can't be asked counts as full.
    return statvfs(directory.c_str(), &facts) == 0 && facts.f_bavail * facts.f_frsize > size;
}

// Of a snapshot that somebody has removed the names are still known for a while.
bool isGone(const Descriptor& directory) {
    std::error_code error;
    // The kernel adds this ending to the link of a descriptor whose directory was removed. A link
    // that can't be read gives an empty path, which counts as not gone.
    return std::filesystem::read_symlink(directory.path(), error).native().ends_with(" (deleted)");
}

ino_t numberOf(const std::string& folder) {
    struct stat facts {};
    // 0 stands for a folder that can't be looked at.
    return stat(folder.c_str(), &facts) == 0 ? facts.st_ino : 0;
}

// Clones and copied databases are files like others: a power cut would leave a version without them.
DWORD syncCopies(const SetRecord& record, const std::string& folder) {
    // Must come before the record is written for good: a record that reached the disk first could
    // name copies that a power cut had lost.
    for (const VolumeRecord& volume : record.volumes) {
        for (const SnapshotPiece& piece : volume.pieces)
            if (const DWORD error = piece.maker.empty() ? 0 : syncFileSystem(piece.at)) return error;
        // The copied databases lie in the set's own folder, which may be on another file system
        // than the pieces.
        if (!volume.copies.empty())
            if (const DWORD error = syncFileSystem(folder)) return error;
    }
    return 0;
}

}  // namespace

bool Wanted::includes(std::string_view path) const {
    const auto meets = [&](std::string_view folder) {
        // Both directions count: what lies in a wanted folder, and what leads to one. For
        // /srv/data, both /srv and /srv/data/a are included, but /srv/other is not. The folders
        // above are needed to mount the inner ones.
        return isBelow(path, folder) || isBelow(folder, path);
    };
    return folders.empty() ? meets(directory) : std::ranges::any_of(folders, meets);
}

// The id is fixed here because add() already hands it to the makers with their plans.
SnapshotSet::SnapshotSet() : makers_(snapshotMakers()), writers_(machineWriters(true)) {
    record_.id = newId();
    record_.taken = std::time(nullptr);
}

// The order matters: first the devices lose their mapping, so that no new reader comes in, then
// the trees go with the drives, and last the pieces that were mounted in them.
SnapshotSet::~SnapshotSet() {
    if (Machine* machine = current<Machine>())
        for (const Snapshot& snapshot : snapshots_) machine->paths().mapVolume(snapshot.device, {});
    {
        const std::lock_guard lock(restlessFiles().mutex);
        for (const Snapshot& snapshot : snapshots_)
            for (const std::string& file : snapshot.restless) restlessFiles().names.extract(file);
        // The lost time belongs to a user only while the set lives; lost_ holds this set's share,
        // so that what other sets lost stays counted.
        for (const auto& [user, time] : lost_) restlessFiles().lost[user] -= time;
    }
    drives_.clear();
    // owner_ is open once take() has registered the record. A set that never got so far, or that
    // open() filled from a stored record, removes nothing here.
    if (!owner_.open() || record_.keep) return;
    // What can't be removed now keeps its record for the next run.
    std::error_code error;
    if (removePieces(makers_, record_) == 0) std::filesystem::remove_all(store().folder(record_.id), error);
}

// Returns 0 for a file that isn't restless. With entries from several sets, the reason of one of
// them is given.
DWORD SnapshotSet::whyRestless(const std::string& file) {
    const std::lock_guard lock(restlessFiles().mutex);
    const auto found = restlessFiles().names.find(file);
    return found == restlessFiles().names.end() ? 0 : found->second;
}

void SnapshotSet::withoutHardware() {
    // Has to be called before add(), which plans with makers_ and writes the chosen maker into
    // each piece.
    std::erase_if(makers_, [](const auto& maker) { return maker->isHardware(); });
}

// Plans one volume and changes nothing on the disk. The set itself changes at the very end, so an
// error leaves it as it was and the caller may go on with other volumes.
DWORD SnapshotSet::add(std::u16string_view name, std::vector<std::string> folders, Of what) {
    const Volume* const volume = name.empty() ? nullptr : pathMap().drive(name[0]);
    if (!volume || !current<Machine>()) return ERROR_PATH_NOT_FOUND;
    // What lies in another one comes with that.
    std::ranges::sort(folders, {}, &std::string::size);
    // The shortest come first, so that an outer folder is here before those inside it are tested:
    // of /a/b, /c/d and /a there remain /a and /c/d.
    std::vector<std::string> apart;
    for (const std::string& folder : folders)
        if (std::ranges::none_of(apart, [&](const std::string& one) { return isBelow(folder, one); }))
            apart.push_back(folder);
    auto drive = std::make_unique<Drive>();
    drive->wanted = {record_.id,
                     drives_.empty() ? 0 : drives_.back()->wanted.number,
                     volume->directory,
                     std::move(apart),
                     record_.keptAs == newVersion,
                     programs_};
    Wanted& wanted = drive->wanted;

    std::vector<SnapshotPiece> pieces;
    const std::vector<MountedFileSystem> mounts = mountsOf(volume->directory);
    // True when each known mount lies strictly below the volume's directory, so that none of them
    // holds the directory itself.
    const bool lacksDrive =
        !mounts.empty() && std::ranges::all_of(mounts, [&](const MountedFileSystem& mount) {
            return mount.directory.size() > volume->directory.size() &&
                   isBelow(mount.directory, volume->directory);
        });
    for (const std::string& folder : wanted.folders)
        if (lacksDrive && std::ranges::none_of(mounts, [&](const MountedFileSystem& mount) {
                return isBelow(folder, mount.directory);
            }))
            current<Machine>()->noticeOnce(
                toUtf16((folder.empty() ? "/" : folder) +
                        " is read without a snapshot: on which disk it lies can't be "
                        "seen from here, as in a folder that 'chroot' made the root."));
    bool frozen = false;
    for (const MountedFileSystem& mount : mounts) {
        // max() compares text, and where one path begins with the other it gives the longer: of
        // /srv and /srv/d the second. A mount that starts above the volume is so taken from the
        // volume's directory on.
        const std::string& at = std::max(mount.directory, volume->directory);
        if (!wanted.includes(at)) continue;
        const bool isRead = holdsAny(mount, mounts, wanted);  // or it is only on the way
        std::vector<SnapshotPiece> made;
        // The makers are asked in their order, and the first that has a plan for this mount gets
        // it.
        for (const auto& maker : makers_)
            if (made.empty() && isRead && (what != Of::devices || maker->copiesDevices()))
                made = maker->plan(mount, wanted);
        wanted.number += made.size();
        if (made.empty()) {
            // Without a maker the piece is live: it has just its source and its place, and is
            // mounted from the running system later. It is needed even where nothing is read, to
            // lead to the mounts below it.
            made.push_back({"", mount.source, "", "", "", at});
            if (isRead && !onlyDumps_ && isWorthTelling(mount, at)) drive->live.push_back(mount);
        }
        // One mount can give several pieces. The first stands for the mount itself and stays;
        // another is dropped if a deeper mount hides its place, because the live system doesn't
        // show it either.
        for (SnapshotPiece& piece : made) {
            // Another file system may be mounted over it.
            const auto covers = [&](const MountedFileSystem& other) {
                return other.directory.size() > mount.directory.size() && isBelow(piece.at, other.directory);
            };
            if (&piece != &made.front() && std::ranges::any_of(mounts, covers)) continue;
            frozen = frozen || !piece.maker.empty();
            pieces.push_back(std::move(piece));
        }
    }
    // A set that must be whole can't have parts that go on changing under it.
    if (wanted.whole && !drive->live.empty()) return ERROR_NOT_SUPPORTED;
    // Outer pieces before inner ones: placePieces() mounts in this order, and isKept() takes the
    // last match as the innermost.
    std::ranges::stable_sort(pieces, {}, [](const SnapshotPiece& piece) { return piece.at.size(); });
    // The log of a database that nobody will read is worth nothing.
    const auto isLeftOut = [&](const std::string& file) {
        return isLeftOut_ && (isLeftOut_(file) || isLeftOut_(databaseOf(file)));
    };
    // A component is left out if each of its files is; one wanted file keeps it together with its
    // log.
    for (const auto& writer : writers_)
        for (Component& component :
             what == Of::fileSystems ? std::vector<Component>() : writer->components(wanted))
            if (!component.files.empty() && !std::ranges::all_of(component.files, isLeftOut) &&
                (!onlyDumps_ || standsForDump(component)))
                drive->components.push_back({writer.get(), std::move(component)});
    if (what != Of::fileSystems && !onlyDumps_) addUnkept(*drive, isLeftOut);
    // With nothing frozen, a set is still of use for the databases it can copy, but not to one who
    // asked for devices.
    if (!frozen && (drive->components.empty() || what == Of::devices)) return ERROR_NOT_SUPPORTED;
    // The device name stays empty until the record is registered, when DeviceNames gives it one
    // that is free among the stored sets.
    record_.volumes.push_back({toUtf8(volume->name), "", volume->directory, std::move(pieces), {}});
    drives_.push_back(std::move(drive));
    return 0;
}

bool SnapshotSet::readsLive() const {
    return std::ranges::any_of(drives_, [](const auto& drive) { return !drive->live.empty(); });
}

void SnapshotSet::addUnkept(Drive& drive, const std::function<bool(const std::string&)>& isLeftOut) {
    // Static, because the components keep a pointer to it for longer than this call.
    static UnknownDatabases unknown;
    for (const std::string& folder : foldersOfRunningDatabases(*programs_)) {
        const auto isKnown = [&](const InUse& one) {
            return std::ranges::any_of(one.component.files,
                                       [&](const std::string& file) { return isBelow(folder, file); });
        };
        // includes() is also true for folders above the wanted ones, so the folder must lie in the
        // volume too. A database that a writer has already named isn't added a second time.
        if (drive.wanted.includes(folder) && isBelow(folder, drive.wanted.directory) && !isLeftOut(folder) &&
            std::ranges::none_of(drive.components, isKnown))
            drive.components.push_back(
                {&unknown, {.name = folder, .files = {folder}, .momentIsEnough = true}});
    }
}

// Plans as add() does, but takes nothing. A file system that no maker has a plan for doesn't count
// against the answer, since nothing would be kept there. An empty `folder` asks about the whole
// machine.
bool SnapshotSet::hasRoomFor(const std::string& folder, const std::string& withoutSet) {
    const SnapshotMakers makers = snapshotMakers();
    const std::vector<MountedFileSystem> mounts = mountsOf("");
    Wanted wanted;
    if (!folder.empty()) wanted.folders = {folder};
    for (const MountedFileSystem& mount : mounts) {
        if (!holdsAny(mount, mounts, wanted)) continue;
        std::vector<SnapshotPiece> pieces;
        for (const auto& maker : makers) {
            // The first maker with a plan decides, as in add(); the ones after it aren't asked
            // even if it lacks room.
            if (pieces = maker->plan(mount, wanted); pieces.empty()) continue;
            const auto hasRoom = [&](const SnapshotPiece& piece) {
                return maker->hasRoom(piece, withoutSet);
            };
            if (!std::ranges::all_of(pieces, hasRoom)) return false;
            break;
        }
    }
    return true;
}

SnapshotSet::Kept SnapshotSet::isKept(std::size_t drive, const Component& component) const {
    const std::vector<SnapshotPiece>& pieces = record_.volumes[drive].pieces;  // in the order of their depth
    // The pieces that hold some part of the component. A null stands for a file that no piece
    // holds.
    std::set<const SnapshotPiece*> holders;
    for (const std::string& file : component.files) {
        const SnapshotPiece* holder = nullptr;
        // Each match replaces the one before, so the deepest piece wins. A component's file may be
        // a folder, and pieces inside it hold parts of it as well: a database in /srv/db with its
        // log mounted at /srv/db/log has two holders.
        for (const SnapshotPiece& piece : pieces) {
            if (isBelow(file, piece.at)) holder = &piece;
            if (piece.at.size() > file.size() && isBelow(piece.at, file)) holders.insert(&piece);
        }
        holders.insert(holder);
    }
    if (std::ranges::any_of(holders, [](const SnapshotPiece* one) { return !one || one->maker.empty(); }))
        return Kept::live;
    // No holder is null here, and there is at least one because add() refuses components without
    // files. Two holders are taken one after the other, and some makers take the files of a single
    // piece in turn: neither gives one moment.
    const SnapshotMaker* const maker = makerOf(makers_, **holders.begin());
    return holders.size() == 1 && maker && !maker->takesFilesInTurn() ? Kept::atOneMoment : Kept::inPieces;
}

// Flushes and prepares first, then holds the programs, then takes the pieces, so that programs
// wait for as little as possible.
DWORD SnapshotSet::takePieces() {
    struct Place {
        Drive& drive;
        SnapshotPiece& piece;
    };
    // Holds references into record_, so its volumes and pieces may be exchanged here but not added
    // or removed.
    std::vector<Place> places;
    for (std::size_t i = 0; i < drives_.size(); ++i)
        for (SnapshotPiece& piece : record_.volumes[i].pieces)
            if (!piece.maker.empty()) places.push_back({*drives_[i], piece});
    // What is written now need not be written while programs wait.
    for (const auto& [drive, piece] : places) static_cast<void>(syncFileSystem(piece.at));
    std::vector<SnapshotPiece> failed;
    // Puts a live piece in the place of one that can't be taken, and goes on. In a set that is to
    // be kept this isn't allowed: the error comes back and ends the taking.
    const auto doWithout = [&](const Place& place, SnapshotMaker& maker, DWORD error) {
        MissingSnapshot missing{place.piece.at, maker.whyNot(error)};
        // The same reason is told once for an outer directory and not again for what lies in it.
        const auto says = [&](const MissingSnapshot& other) {
            return other.why == missing.why && isBelow(missing.directory, other.directory);
        };
        if (std::ranges::none_of(place.drive.missing, says))
            place.drive.missing.push_back(std::move(missing));
        if (record_.keep) return error;
        const SnapshotPiece live{"", place.piece.device, "", "", "", place.piece.at};
        // The old piece goes to `failed`, since its maker may have to clear up what it began; the
        // reference in `place` now shows the live one.
        failed.push_back(std::exchange(place.piece, live));
        return DWORD{0};
    };
    for (const auto& maker : makers_) {
        // Before any program is held, as preparing can take time. A maker that can't begin loses
        // its pieces here.
        const DWORD error = maker->begin(record_);
        for (const Place& place : places)
            if (error && place.piece.maker == maker->name())
                if (const DWORD fatal = doWithout(place, *maker, error)) return fatal;
    }
    // Entry i of `holds` belongs to entry i of `held`. The holds last until this method returns.
    std::vector<std::unique_ptr<Writer::Hold>> holds;
    std::vector<InUse*> held;
    // One deadline for the components together: what the first uses up is missing for the next.
    const Writer::Deadline until = std::chrono::steady_clock::now() + timeToHold;
    for (std::size_t i = 0; i < drives_.size(); ++i)
        for (InUse& one : drives_[i]->components) {
            const Kept kept = isKept(i, one.component);
            // Holding helps nothing when the files are read live afterwards, and isn't needed when
            // one piece has them all at a moment that is good enough. A component that recovers by
            // itself is still held, which spares it the recovery.
            if (kept == Kept::live || (kept == Kept::atOneMoment && one.component.momentIsEnough)) continue;
            if (auto hold = one.writer->hold(one.component, until)) {
                holds.push_back(std::move(hold));
                held.push_back(&one);
            }
        }
    // A piece exchanged for a live one has no maker any more and is passed over.
    for (const Place& place : places) {
        SnapshotMaker* const maker = makerOf(makers_, place.piece);
        if (const DWORD error = maker ? maker->take(place.piece) : 0)
            if (const DWORD fatal = doWithout(place, *maker, error)) return fatal;
    }
    // Asked after the last piece is taken: a hold that ran out before then proves nothing about
    // the later pieces.
    for (std::size_t i = 0; i < holds.size(); ++i) held[i]->held = holds[i]->isStill();
    for (const SnapshotPiece& piece : failed) static_cast<void>(makerOf(makers_, piece)->remove(piece));
    return 0;
}

// Copies the components that the pieces don't hold in a sound state. One that fails is noted as
// restless and doesn't stop the others.
void SnapshotSet::copyComponents(std::size_t index, const std::stop_token& stop) {
    std::vector<Copied>& copies = record_.volumes[index].copies;
    // What is worth nothing in a backup, like the number of the process that runs, is not there.
    for (const InUse& one : drives_[index]->components)
        for (std::string& file : one.component.text.all("without")) copies.push_back({std::move(file), {}});
    const std::string folder = store().folder(record_.id);
    std::size_t number = 0;
    for (const auto& [writer, component, held] : drives_[index]->components) {
        const Kept kept = isKept(index, component);
        // A component that recovers is sound as it was at one moment, as after a power cut. In
        // several pieces it is sound only if it was held throughout; read live, never, because the
        // hold is over by then.
        const bool isSound = kept == Kept::atOneMoment && (component.momentIsEnough || component.recovers);
        const bool isStill = isSound || (held && kept != Kept::live);
        if (isStill || !component.isCopied) continue;
        if (stop.stop_requested()) return;
        // The number counts copied components within the volume: the first one of the second
        // volume goes to "1.0" in the set's folder.
        const std::string directory = folder + "/" + std::to_string(index) + "." + std::to_string(number++);
        std::error_code error;
        std::vector<Copied> made;
        // Stays so if there is no room or the directory can't be made; otherwise the writer's own
        // result takes its place.
        DWORD failed = ERROR_DISK_FULL;
        struct stat facts {};
        static_cast<void>(lstat(component.files.front().c_str(), &facts));
        // Each may take half of what is left: none is left without.
        const uid_t user = personOf(facts.st_uid);
        const auto begun = std::chrono::steady_clock::now();
        // With 30 s left, the first gets 15 s. If it uses them up in vain, the next of the same
        // user gets 7.5 s; a copy that succeeds costs nothing.
        const auto most = restlessFiles().leftFor(user) / 2;
        const std::uintmax_t size = writer->name().empty() ? 0 : roomFor(component);
        if (!hasRoom(size, folder))
            snapshots_[index].tooLarge[component.files.front()] = size;
        else if (std::filesystem::create_directory(directory, error))
            failed = writer->copy(component, directory, begun + most, made, stop);
        if (failed == 0) {
            std::ranges::move(made, std::back_inserter(copies));
            ++snapshots_[index].copied;
        } else {
            // A dump, and files that are large, may take longer: that is nobody else's loss.
            const auto time = std::min(std::chrono::steady_clock::now() - begun, most);
            // Removes the half-made copy, so that nothing incomplete stays in the set's folder.
            std::filesystem::remove_all(directory, error);
            // It can't be read behind this link: the last backup stays.
            if (standsForDump(component) && std::filesystem::create_directory(directory, error)) {
                // The link points to itself, so a path through it ends in an error about too many
                // links and not in "no such file". The file seems unreadable, then, and not
                // deleted.
                std::filesystem::create_symlink("0", directory + "/0", error);
                copies.push_back({component.files.front(), directory + "/0/0"});
            }
            // Must stay above the lock below: it takes the same mutex itself, and would wait for
            // ever.
            noteRestless(index, component, failed);
            lost_[user] += time;
            const std::lock_guard lock(restlessFiles().mutex);
            restlessFiles().lost[user] += time;
        }
    }
}

// Notes the file twice, for this snapshot and for the process. The destructor uses the first list
// to clear the second.
void SnapshotSet::noteRestless(std::size_t index, const Component& component, DWORD why) {
    snapshots_[index].restless.push_back(component.files.front());
    const std::lock_guard lock(restlessFiles().mutex);
    restlessFiles().names.emplace(component.files.front(), why);
}

// What its own program finds bad is worth nothing, however still it was.
void SnapshotSet::checkComponents(std::size_t index) {
    const VolumeRecord& volume = record_.volumes[index];
    const FrozenTree& tree = drives_[index]->tree;
    // /proc/self means another process to whoever opens it. With the number of this one,
    // /proc/self/fd/9 becomes a path such as /proc/4711/fd/9, which a program started for the
    // check can open too.
    const std::string top = !tree.open() ? volume.directory
                                         : "/proc/" + std::to_string(getpid()) +
                                               tree.directory().substr(std::string_view("/proc/self").size());
    // A file with a copy is checked there, since that is what a reader will get; an entry with an
    // empty copy marks a file that is left out.
    const auto pathOf = [&](const std::string& file) {
        for (const Copied& copied : volume.copies)
            if (copied.at == file && !copied.copy.empty()) return copied.copy;
        return top + file.substr(volume.directory.size());
    };
    for (const InUse& one : drives_[index]->components) {
        const Component& component = one.component;
        // Its copy has already failed; checking the files again would only add a second entry for
        // the same file.
        if (std::ranges::count(snapshots_[index].restless, component.files.front()) > 0) continue;
        std::vector<std::string> files;
        std::ranges::transform(component.files, std::back_inserter(files), pathOf);
        if (const DWORD error = one.writer->check(component, files)) noteRestless(index, component, error);
    }
}

// Builds the tree of a volume if it has a frozen piece, lays the copies over it and maps the
// device to the result. Without a frozen piece the live directory is shown, with copies in the
// place of restless files.
DWORD SnapshotSet::makeReadable(std::size_t index) {
    const VolumeRecord& volume = record_.volumes[index];
    FrozenTree& tree = drives_[index]->tree;
    const std::string& live = volume.directory;
    std::string directory = live.empty() ? "/" : live;
    std::vector<Copied> elsewhere;
    if (std::ranges::any_of(volume.pieces, [](const SnapshotPiece& piece) { return !piece.maker.empty(); })) {
        const std::string spot = store().folder(record_.id) + "/tree" + std::to_string(index);
        std::error_code error;
        std::filesystem::create_directory(spot, error);
        const DWORD failed = tree.make(spot, [&] { return placePieces(makers_, volume, spot, &elsewhere); });
        if (failed) return failed;
        directory = tree.directory();
    }
    auto view = std::make_shared<SnapshotView>(live);
    // Without a tree the whole volume is one live part.
    if (!tree.open()) view->addPart("", true);
    bool hasNumbers = true;
    for (const SnapshotPiece& piece : volume.pieces) {
        if (tree.open()) view->addPart(piece.at.substr(live.size()), piece.maker.empty());
        const SnapshotMaker* const maker = makerOf(makers_, piece);
        // A single maker that takes files in turn is enough to make the comparison of folder
        // numbers below meaningless.
        hasNumbers &= !maker || !maker->takesFilesInTurn();  // those of clones are others
    }
    for (const auto* const copies : {&std::as_const(elsewhere), &volume.copies})
        for (const Copied& copied : *copies) {
            const std::string at = copied.at.substr(live.size());
            // An entry whose copy is its own path names a file that is good as the tree holds it,
            // and needs no other source.
            const bool stays = copied.copy == copied.at && tree.open();  // as the tree has it
            const bool moves = view->isReadLive(at);
            // The copy was made next to a folder with a certain number. If the frozen tree has
            // another folder under that name, the copy isn't of the file seen there and is left
            // out. For /a/b.db the path is cut to /a/ before asking.
            if (!moves && hasNumbers && copied.folder != 0 &&
                numberOf(directory + at.substr(0, at.rfind('/') + 1)) != copied.folder)
                continue;
            // Who owns the folder may have given its name to another one.
            const bool isHeld = !stays && copied.around;
            // A held folder is reached through its open descriptor and not by name. The view gets
            // the folder's number where the place is read live and no descriptor vouches for it.
            view->replace(at,
                          stays    ? directory + at
                          : isHeld ? copied.around->path() + at.substr(at.rfind('/'))
                                   : copied.copy,
                          moves && !isHeld ? copied.folder : 0);
        }
    current<Machine>()->paths().mapVolume(snapshots_[index].device, directory, std::move(view));
    return 0;
}

// Leftovers of earlier runs go first, which can free room and names. Needs at least one add() that
// succeeded.
DWORD SnapshotSet::take(const std::stop_token& stop) {
    if (drives_.empty()) return ERROR_INVALID_PARAMETER;
    sweep();
    if (const DWORD error = store().add(record_, owner_, DeviceNames{record_})) return error;
    const DWORD error = takeAll(stop);
    // A set that should be kept but failed becomes an ordinary one. The destructor then removes
    // it, and as the record says so on disk too, a later sweep() can do it if this process ends
    // early.
    if (error && std::exchange(record_.keep, false)) static_cast<void>(store().write(record_));
    return error;
}

DWORD SnapshotSet::takeAll(const std::stop_token& stop) {
    if (const DWORD error = takePieces()) return error;
    for (std::size_t i = 0; i < drives_.size(); ++i) {
        // Comes before the copying, which writes its counts and restless files into this entry.
        snapshots_.push_back(describe(i));
        copyComponents(i, stop);
    }
    if (stop.stop_requested()) return ERROR_OPERATION_ABORTED;
    if (record_.keep) {
        // Copies first, then the record that names them.
        if (const DWORD error = syncCopies(record_, store().folder(record_.id))) return error;
        if (const DWORD error = store().write(record_)) return error;
        // So that it never goes back into the empty folder where its disk was.
        for (const SnapshotPiece& piece : record_.pieces())
            current<Machine>()->mounts().rememberMountOf(piece.at);
    }
    if (const DWORD error = makeAllReadable()) return error;
    // Last, because the checks read through the trees that were just made.
    for (std::size_t i = 0; i < drives_.size(); ++i) checkComponents(i);
    return 0;
}

// Shows a stored set again. Nothing is planned or copied, the drives stay without components, and
// owner_ stays closed, so closing the set leaves the pieces alone.
DWORD SnapshotSet::open(const SetRecord& record) {
    record_ = record;
    for (std::size_t i = 0; i < record_.volumes.size(); ++i) {
        drives_.push_back(std::make_unique<Drive>());
        snapshots_.push_back(describe(i));
    }
    return makeAllReadable();
}

Snapshot SnapshotSet::describe(std::size_t index) const {
    const VolumeRecord& volume = record_.volumes[index];
    Snapshot snapshot;
    snapshot.volume = toUtf16(volume.volume);
    snapshot.device = devicePrefix + toUtf16(volume.device);
    snapshot.home = current<Machine>()->directory();
    const Drive& drive = *drives_[index];
    // Looking for open files is spared when no part is live. Of the live parts, those are told in
    // which a program has a file open, as others are unlikely to change while they are read.
    const std::vector<std::string> inUse =
        drive.live.empty() ? std::vector<std::string>() : openFiles(drive.wanted);
    std::ranges::copy_if(drive.live, std::back_inserter(snapshot.live), [&](const MountedFileSystem& mount) {
        return std::ranges::any_of(inUse, [&](const auto& file) { return isBelow(file, mount.directory); });
    });
    // Names the first maker found; it stays empty when each piece is live.
    for (const SnapshotPiece& piece : volume.pieces)
        if (snapshot.provider.empty()) snapshot.provider = piece.maker;
    return snapshot;
}

DWORD SnapshotSet::makeAllReadable() {
    for (std::size_t i = 0; i < drives_.size(); ++i)
        if (const DWORD error = makeReadable(i)) return error;
    return 0;
}

// Gives the maker's device for the first frozen piece that came from `device`, or an empty string
// if there is none.
std::string SnapshotSet::deviceOf(const std::string& device) const {
    for (const SnapshotPiece& piece : record_.pieces()) {
        SnapshotMaker* const maker = makerOf(makers_, piece);
        if (maker && piece.device == device) return maker->deviceOf(piece);
    }
    return {};
}

bool SnapshotSet::isReadable(std::size_t index) const {
    const FrozenTree& tree = drives_[index]->tree;
    if (!tree.open()) return true;  // the live drive, with copies
    const VolumeRecord& volume = record_.volumes[index];
    return std::ranges::none_of(volume.pieces, [&](const SnapshotPiece& piece) {
        // Live pieces can't be lost by removing a snapshot, so they aren't tested.
        if (piece.maker.empty()) return false;
        const std::string at = tree.directory() + piece.at.substr(volume.directory.size());
        const Descriptor directory(::open(at.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        // A missing place is no sign of loss either, since placePieces() passes over pieces whose
        // place is gone. Other errors are.
        if (!directory.open()) return errno != ENOENT && errno != ENOTDIR;  // it may be of a file
        char few[1024];
        // Opening can succeed on a snapshot that is no longer there; reading the entries asks the
        // file system itself.
        return getdents64(directory.number(), few, sizeof few) < 0 || isGone(directory);
    });
}

std::vector<SetRecord> SnapshotSet::kept(bool* unread) {
    std::vector<SetRecord> all = store().all(unread);
    std::erase_if(all, [](const SetRecord& record) { return !record.keep; });
    return all;
}

// Also finds sets that aren't kept, such as one that another process is using now.
std::optional<SetRecord> SnapshotSet::find(const std::string& id, bool* unread) {
    const std::vector<SetRecord> all = store().all(unread);
    const auto found = std::ranges::find(all, id, &SetRecord::id);
    return found == all.end() ? std::nullopt : std::optional(*found);
}

// Puts the pieces at and below `directory` back in the place of the live data. The checks come
// before the first change, so a set that isn't whole is refused with nothing touched.
DWORD SnapshotSet::bringBack(const SetRecord& record, const std::string& directory, Refusal* refusal) {
    const SnapshotMakers all = snapshotMakers();
    std::vector<SnapshotPiece> pieces;
    std::ranges::copy_if(record.pieces(), std::back_inserter(pieces),
                         [&](const SnapshotPiece& piece) { return isBelow(piece.at, directory); });
    // The outer ones come first: what lies in them moves along.
    std::ranges::stable_sort(pieces, {}, [](const SnapshotPiece& piece) { return piece.at.size(); });
    std::vector<Descriptor> turns;  // who has one may have unmounted the volume for a moment
    if (const DWORD error = takeTurns(pieces, turns)) return error;
    if (isOfOtherVolume(record, directory)) return ERROR_NOT_SUPPORTED;
    // The outermost piece must stand at the directory itself, and each piece needs a maker that
    // still has its copy. Otherwise a part of the directory would stay new while the rest went
    // back.
    const bool isWhole = !pieces.empty() && pieces.front().at == directory &&
                         std::ranges::all_of(pieces, [&](const SnapshotPiece& piece) {
                             SnapshotMaker* const maker = makerOf(all, piece);
                             return maker && maker->stateOf(piece) != CopyState::gone;
                         });
    if (!isWhole) return ERROR_NOT_SUPPORTED;
    while (!pieces.empty()) {
        // A copy and not a reference, because the partition and the erase below move the elements.
        const SnapshotPiece first = pieces.front();
        // Brings the pieces of one maker and device to the front and keeps their order: A1 B1 A2
        // becomes A1 A2 and B1, and the outer ones stay first within each group.
        const auto others = std::ranges::stable_partition(pieces, [&](const SnapshotPiece& piece) {
            return piece.maker == first.maker && piece.device == first.device;
        });
        const std::span<const SnapshotPiece> together(pieces.begin(), others.begin());
        SnapshotMaker* const maker = makerOf(all, first);
        DWORD error = 0;
        // Btrfs gets its pieces in one call; other makers get them one by one, until the first
        // error.
        if (auto* const btrfs = dynamic_cast<BtrfsMaker*>(maker))
            error = btrfs->bringBack(together);
        else
            for (const SnapshotPiece& piece : together)
                if (!error) error = maker->bringBack(piece);
        // A busy volume and an unsupported piece are ordinary answers that the error code tells
        // well enough. Other errors come with the maker's own words.
        const bool isRefused = error && error != ERROR_BUSY && error != ERROR_NOT_SUPPORTED;
        if (isRefused && refusal) *refusal = {std::string(maker->name()), maker->whyNot(error)};
        if (error) return error;
        pieces.erase(pieces.begin(), others.begin());
    }
    return 0;
}

DWORD SnapshotSet::keepAs(const SetRecord& record, std::string_view as) {
    // The caller's record stays as it was; the change is in the stored one.
    SetRecord changed = record;
    changed.keptAs = as;
    return store().write(changed);
}

bool SnapshotSet::isOwned(const SetRecord& record) {
    return store().isOwned(record.id);
}

// Pieces that are live or whose maker isn't here don't count. A lost piece weighs more than an
// unfinished one: of three pieces with one gone and one still being made, the set is incomplete.
// With nothing to count it is whole.
SnapshotSet::State SnapshotSet::stateOf(const SetRecord& record) {
    const SnapshotMakers all = snapshotMakers();
    std::size_t pieces = 0, gone = 0, stillMade = 0;
    for (const SnapshotPiece& piece : record.pieces()) {
        SnapshotMaker* const maker = piece.maker.empty() ? nullptr : makerOf(all, piece);
        if (!maker) continue;
        const CopyState state = maker->stateOf(piece);
        ++pieces;
        gone += state == CopyState::gone;
        stillMade += state == CopyState::stillMade;
    }
    if (gone > 0) return gone == pieces ? State::gone : State::incomplete;
    return stillMade > 0 ? State::stillMade : State::whole;
}

// What is exposed is unmounted first, since a mounted piece is in use. If a piece can't be
// removed, the folder with the record stays and the removal can be tried again.
DWORD SnapshotSet::remove(const SetRecord& record) {
    for (std::size_t i = 0; i < record.volumes.size(); ++i)
        if (!record.volumes[i].exposed.empty())
            if (const DWORD error = expose(record, i, {})) return error;
    if (const DWORD error = removePieces(snapshotMakers(), record)) return error;
    std::error_code error;
    std::filesystem::remove_all(store().folder(record.id), error);
    return error ? ERROR_ACCESS_DENIED : 0;
}

void SnapshotSet::sweep() {
    const auto all = snapshotMakers();
    store().sweep([&](const SetRecord& record, const Descriptor&) {
        // True just for a set that isn't to be kept and whose pieces are gone; one whose removal
        // failed keeps its record.
        return !record.keep && removePieces(all, record) == 0;
    });
}

// Touches kept sets with the mark `as` whose id isn't in `ids`. Those with other marks stay, and
// sets that aren't kept are left to sweep().
void SnapshotSet::keepOnly(std::string_view as, const std::vector<std::string>& ids) {
    const auto all = snapshotMakers();
    store().sweep([&](const SetRecord& record, const Descriptor&) {
        const bool isWanted = !record.keep || record.keptAs != as || std::ranges::count(ids, record.id) > 0;
        return !isWanted && removePieces(all, record) == 0;
    });
}

// Drops the record on this machine but leaves the pieces on their disk. It is allowed if the disk
// stores the set itself, so that discover() can find it again.
DWORD SnapshotSet::forget(const SetRecord& record) {
    const SnapshotMakers makers = snapshotMakers();
    std::set<std::string> onDisk;
    for (const MountedFileSystem& mount : mountsOf(""))
        for (const auto& maker : makers)
            for (const SetRecord& one : maker->storedOn(mount)) onDisk.insert(one.id);
    // Copied databases and exposed directories exist through this machine's record and would be
    // lost or left behind with it.
    const auto needsMachine = [](const VolumeRecord& volume) {
        return std::ranges::any_of(volume.copies, [](const Copied& one) { return !one.copy.empty(); }) ||
               !volume.exposed.empty();
    };
    if (!onDisk.contains(record.id) || std::ranges::any_of(record.volumes, needsMachine))
        return ERROR_NOT_SUPPORTED;
    std::error_code error;
    std::filesystem::remove_all(store().folder(record.id), error);
    return error ? ERROR_ACCESS_DENIED : 0;
}

// Whoever had the disk may have written the record. It names copies of its own set, and shows nothing else
// that lies here.
static bool namesItselfAlone(const SnapshotMakers& makers, const MountedFileSystem& mount,
                             SetRecord& record) {
    const std::string folder = std::string(snapshotStore.substr(1)) + "/" + record.id + "/";
    const auto isOfSet = [&](const SnapshotPiece& piece) {
        const SnapshotMaker* const maker = makerOf(makers, piece);
        return !maker || (maker->mayBeCopy(piece.copy) &&
                          (piece.copy.starts_with(record.id) || piece.copy.find(folder) != piece.copy.npos));
    };
    const auto staysInside = [](const std::filesystem::path& path) {
        return std::ranges::find(path, "..") == path.end();
    };
    // Not a mere test: it also takes pieces out of `record`, which the caller then stores.
    return std::ranges::all_of(record.volumes, [&](VolumeRecord& volume) {
        // Above the copies the machine's own folders lead to them.
        const std::vector<SnapshotPiece> all = volume.pieces;
        // Drops live pieces outside this mount that lie above a copy: they describe folders of the
        // machine that wrote the record.
        std::erase_if(volume.pieces, [&](const SnapshotPiece& piece) {
            const auto holds = [&](const SnapshotPiece& one) {
                return !one.maker.empty() && isBelow(piece.at, one.at);
            };
            return piece.maker.empty() && !isBelow(piece.at, mount.directory) &&
                   std::ranges::any_of(all, holds);
        });
        return std::ranges::all_of(volume.pieces, [&](const SnapshotPiece& piece) {
            // The tests for ".." are needed besides isBelow(): a path like /srv/a/../../etc begins
            // in the right place and leads out of it.
            return isOfSet(piece) && isBelow(piece.at, volume.directory) && staysInside(piece.at) &&
                   staysInside(piece.copy) && staysInside(piece.part);
        });
    });
}

// Adds sets found on the mounted disks to this machine's store; `only` limits it to one id. On an
// error `found` tells how many were added before it.
DWORD SnapshotSet::discover(std::size_t& found, std::string_view only) {
    found = 0;
    std::set<std::string> known;
    for (const SetRecord& record : store().all()) known.insert(record.id);
    const SnapshotMakers makers = snapshotMakers();
    for (const MountedFileSystem& mount : mountsOf(""))
        for (const auto& maker : makers)
            for (SetRecord& record : maker->storedOn(mount)) {
                // The id is noted as known last, so that a record refused by the tests before
                // doesn't hide a good one with the same id. The same set seen through two mounts
                // is added once.
                if ((!only.empty() && record.id != only) || !namesItselfAlone(makers, mount, record) ||
                    !known.insert(record.id).second)
                    continue;
                record.keptAs.clear();  // nobody here knows it
                // Closed at the end of each turn, so the set isn't held as one in use by this
                // process.
                Descriptor owner;
                if (const DWORD error = store().add(record, owner, DeviceNames{record})) return error;
                ++found;
            }
    return 0;
}

// What is mounted there lies on it and goes with it.
DWORD SnapshotSet::expose(SetRecord record, std::size_t index, const std::string& directory) {
    VolumeRecord& volume = record.volumes[index];
    if (!volume.exposed.empty()) {
        const DWORD error = unmountAll(volume.exposed);
        if (error && error != ERROR_INVALID_PARAMETER) return error;  // the machine has started anew
    }
    volume.exposed = directory;
    if (!directory.empty()) {
        // No `elsewhere` is given: a real directory has no view to send readers to another place,
        // so a piece that can't be mounted is an error.
        DWORD error = placePieces(snapshotMakers(), volume, directory);
        // The copies are mounted over their files after the pieces, or the pieces would cover
        // them. Entries without a copy, or whose copy is the file itself, need no mount.
        for (const Copied& copied : volume.copies)
            if (!error && !copied.copy.empty() && copied.copy != copied.at)
                error = mountLive(copied.copy, directory + copied.at.substr(volume.directory.size()));
        if (!error) error = showOnly(directory);
        if (error) {
            // Takes down what was mounted before the error, so that no half-filled directory
            // stays.
            static_cast<void>(unmountAll(directory));
            return error;
        }
    }
    return store().write(record);
}

}  // namespace zar
