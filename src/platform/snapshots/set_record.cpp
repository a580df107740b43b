/*
 * Keeps the records of snapshot sets as text in a store: a directory with a folder for each set,
 * named by its id, in which the record lies. A lock on the store is held while sets are added or
 * swept; one on a set's folder belongs to whoever works with the set, so that a folder which can
 * be locked has no owner any more. Sets can also be noted in a store on the disk that they are of,
 * where they are found again after it was mounted elsewhere. As others may write to such a disk,
 * what lies there is opened without following links.
 */
#include "platform/snapshots/set_record.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "platform/errors.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/snapshots/quiet_change.h"
#include "platform/snapshots/snapshot_view.h"

namespace zar {
namespace {

constexpr char recordName[] = "record";
// 64 MiB: readIn() takes anything larger for corrupt before it reads any of it.
constexpr off_t largestRecord = 64 << 20;

// Whoever owns the top of a disk may put there what he likes, and links that lead away.
Descriptor openStore(const std::string& directory) {
    // Only the name tells a store on a disk from the machine's own, which may well be reached
    // through links.
    return directory.ends_with(snapshotStore)
               ? openOwnFolder(directory)
               : Descriptor(::open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

// As it is once a set was added to it. Another folder may have got its name on somebody's disk since: one in
// which he has something, so that root changes that.
Descriptor openClosed(const std::string& directory) {
    Descriptor store = openStore(directory);
    struct stat facts {};
    const bool isOnDisk = directory.ends_with(snapshotStore);
    // Nobody but the owner may have any rights: 0700 & 077 is 0 and passes, 0755 & 077 is 055 and
    // is refused. A store that could not be opened is handed back as it is, with errno from that.
    if (!store.open() || !isOnDisk || (fstat(store.number(), &facts) == 0 && !(facts.st_mode & 077)))
        return store;
    store.close();
    // Set after the closing, which may change errno itself; callers make their answer of it.
    errno = EACCES;
    return store;
}

// What lies in a store may be somebody's, too: nothing there leads out of it, lasts for ever or fills the
// memory.
Descriptor openSet(const Descriptor& store, const std::string& id) {
    return Descriptor(openat(store.number(), id.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

DWORD readIn(const Descriptor& set, const char* name, std::string& text) {
    // Without O_NONBLOCK, opening a pipe of this name would wait until somebody writes to it. What
    // it is gets asked of the open file, as the name may stand for another one a moment later.
    const Descriptor file(openat(set.number(), name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat facts {};
    if (!file.open() || fstat(file.number(), &facts) != 0) return errorFromErrno(errno);
    if (!S_ISREG(facts.st_mode) || facts.st_size > largestRecord) return ERROR_FILE_CORRUPT;
    return readWholeFile(file.path(), text);
}

// Nobody adds or removes sets meanwhile. All that is quickly done: whoever has it for longer had opened a
// folder that lies on a disk of his, and would keep it for ever.
Descriptor lockDirectory(const std::string& directory) {
    using std::chrono::steady_clock;
    constexpr std::chrono::minutes longest(2);
    constexpr std::chrono::milliseconds moment(20);
    Descriptor lock = openStore(directory);
    if (lock.open()) fchmod(lock.number(), 0700);  // from now on nobody else opens it
    // Tries every 20 ms instead of waiting in flock, which knows no time limit. Only a lock that
    // somebody else has and an interrupting signal are worth another try; other errors end it at
    // once.
    for (const auto until = steady_clock::now() + longest;
         lock.open() && flock(lock.number(), LOCK_EX | LOCK_NB) != 0; std::this_thread::sleep_for(moment))
        if ((errno != EINTR && errno != EWOULDBLOCK) || steady_clock::now() > until) return {};
    struct stat facts;
    // A folder that was removed while this waited has no links left. A lock on it would keep
    // nobody out, since the next store of that name is another folder.
    if (!lock.open() || fstat(lock.number(), &facts) != 0 || facts.st_nlink > 0) return lock;
    lock.close();
    errno = ENOENT;  // somebody has removed it meanwhile
    return lock;
}

constexpr char placeName[] = "mounted";  // beside the record: where the disk was

std::string storeOn(const std::string& disk) {
    return disk + std::string(snapshotStore);
}

// False for a record whose drive has no place here that holds the disk.
bool move(SetRecord& record, const std::string& from, const std::string& to) {
    // With /mnt/a as `from` and /media/b as `to`, /mnt/a/x becomes /media/b/x. Fields that hold no
    // absolute path stay as they are, unless they are just `from`.
    const auto follow = [&](std::string& path) {
        if (path == from || (path.starts_with('/') && isBelow(path, from))) path.replace(0, from.size(), to);
    };
    for (VolumeRecord& volume : record.volumes) {
        follow(volume.directory);
        for (SnapshotPiece& piece : volume.pieces) {
            follow(piece.at);
            follow(piece.of);
            follow(piece.copy);
            // Copies of whole devices have it at the end of their names.
            if (piece.copy.ends_with(" " + from))
                piece.copy.replace(piece.copy.size() - from.size(), from.size(), to);
            // What was changed until then stays changed, so a record that gets false here is not
            // to be used.
            if (!isBelow(piece.at, volume.directory)) return false;
        }
    }
    return true;
}

}  // namespace

// The owner is checked on the open folder, not by its path, so that nobody can exchange it in
// between. O_NOFOLLOW concerns the last name of the path only. An owner who can't be found out is
// refused, too.
Descriptor openOwnFolder(const std::string& path) {
    Descriptor folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat facts {};
    if (!folder.open() || (fstat(folder.number(), &facts) == 0 && isTrusted(facts.st_uid))) return folder;
    folder.close();
    errno = EACCES;
    return {};
}

std::string textOf(const SnapshotPiece& piece) {
    TextPart line;
    // Has to come first: SetRecord::read() knows a part by its first word.
    line.set("piece", piece.maker);
    line.set("disk", piece.device);
    line.set("of", piece.of);
    line.set("copy", piece.copy);
    line.set("part", piece.part);
    line.set("at", piece.at);
    return line.text();
}

SnapshotPiece pieceOf(const TextPart& part) {
    // Filled by position: the order has to be that of the fields in SnapshotPiece.
    return {part.get("piece"), part.get("disk"), part.get("of"),
            part.get("copy"),  part.get("part"), part.get("at")};
}

// Decides how writeIn() writes. A set that isn't kept and has only Btrfs pieces need not; one
// piece of another maker is enough to change that. Pieces without a maker don't count.
bool SetRecord::mustSurvive() const {
    return keep || std::ranges::any_of(pieces(), [](const SnapshotPiece& piece) {
               return !piece.maker.empty() && piece.maker != "btrfs";
           });
}

// The order carries meaning: each volume is followed by its own pieces, and read() gives a piece
// to the last volume that it has seen.
std::string SetRecord::text() const {
    TextPart head;
    head.set("taken", std::to_string(taken));
    if (keep) head.set("keep", keptAs);
    std::string out = head.text();
    for (const VolumeRecord& volume : volumes) {
        TextPart part;
        part.set("volume", volume.volume);
        part.set("device", volume.device);
        part.set("directory", volume.directory);
        if (!volume.exposed.empty()) part.set("exposed", volume.exposed);
        for (const Copied& copied : volume.copies) part.set("copied", copied.at + "\n" + copied.copy);
        out += part.text();
        for (const SnapshotPiece& piece : volume.pieces) out += textOf(piece);
    }
    return out;
}

SetRecord SetRecord::read(const std::string& id, std::string_view text) {
    SetRecord record;
    record.id = id;
    for (const TextPart& part : readText(text, {"volume", "piece"})) {
        const std::string_view kind = part.values().empty() ? "" : std::string_view(part.values()[0].word);
        if (kind == "volume") {
            VolumeRecord volume{part.get("volume"), part.get("device"), part.get("directory"), {}, {},
                                part.get("exposed")};
            for (const std::string& both : part.all("copied")) {
                // The last line break is the border, since the name of a file may have some
                // itself: "/a\nb\n/c" is the place "/a\nb" with its copy "/c". The copy's path
                // must therefore have none.
                const std::size_t end = both.rfind('\n');
                if (end != both.npos) volume.copies.push_back({both.substr(0, end), both.substr(end + 1)});
            }
            record.volumes.push_back(std::move(volume));
        } else if (kind == "piece" && !record.volumes.empty()) {
            record.volumes.back().pieces.push_back(pieceOf(part));
        } else {
            // Whatever is neither a volume nor a piece after one is read as the head. Without
            // "taken" the time is 0.
            record.taken = std::strtoll(part.get("taken").c_str(), nullptr, 10);
            record.keptAs = part.get("keep");
            // The word counts, not its value: a set can be kept with an empty text.
            for (const NamedText& value : part.values()) record.keep = record.keep || value.word == "keep";
        }
    }
    return record;
}

// Makes the folder of the set, and the store if need be, and hands the owner's lock to the caller
// in `lock`. The set counts as owned for as long as that stays open.
DWORD RecordStore::add(SetRecord& record, Descriptor& lock,
                       const std::function<void(const std::vector<SetRecord>&)>& complete) {
    Descriptor others;
    // Not a failure yet: it only lets the loop begin.
    int failed = ENOENT;
    // Whoever removes the last set takes the directory with it, at any moment before this one is there.
    while (failed == ENOENT) {
        std::error_code error;
        const std::string above = std::filesystem::path(directory_).parent_path();
        std::filesystem::create_directories(above, error);
        const auto make = [&] { return mkdir(directory_.c_str(), 0700) == 0; };
        if (!error && !changeQuietly(above, make) && errno != EEXIST) return errorFromErrno(errno);
        if (error) return errorFromErrno(error.value());
        others = lockDirectory(directory_);
        // Called with the sets that are already there, while nobody can add another and before the
        // id is used, so it can still change the record. It may be called again when the loop goes
        // round.
        if (others.open() && complete) complete(all());
        // ENOENT means that the store went away in between, and all begins anew. Other errors end
        // the loop, also EEXIST for an id that is taken.
        failed = others.open() && mkdirat(others.number(), record.id.c_str(), 0700) == 0 ? 0 : errno;
    }
    if (failed) return errorFromErrno(failed);
    lock = openSet(others, record.id);
    if (!lock.open()) return errorFromErrno(errno);
    // The store is still locked by `others`, so that no sweep() can take the new folder for one
    // without an owner before this lock is there.
    while (flock(lock.number(), LOCK_EX) != 0)  // somebody may just look whether it has an owner
        if (errno != EINTR) return errorFromErrno(errno);
    return writeIn(lock, record);
}

// Changes the record of a set that was added before; when its folder is gone, that is an error and
// nothing is made.
DWORD RecordStore::write(const SetRecord& record) {
    const Descriptor store = openClosed(directory_),
                     set = store.open() ? openSet(store, record.id) : Descriptor();
    return set.open() ? writeIn(set, record) : errorFromErrno(errno);
}

DWORD RecordStore::writeIn(const Descriptor& set, const SetRecord& record) {
    const std::string text = record.text();
    // Others are written in place, which is cheaper but can leave an empty or half record when the
    // machine stops in the middle.
    if (record.mustSurvive()) return replaceFile(set.path() + '/' + recordName, text, 0600);
    const Descriptor written(
        openat(set.number(), recordName, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600));
    DWORD count = 0;
    if (!written.open()) return errorFromErrno(errno);
    return written.write({reinterpret_cast<const BYTE*>(text.data()), text.size()}, count) ? 0
                                                                                           : GetLastError();
}

std::vector<std::string> RecordStore::ids(const std::string& held, bool* unread) {
    std::error_code error;
    std::vector<std::string> found = namesIn(held, error);
    if (unread && error) *unread = true;
    std::erase_if(found, [&](const std::string& id) {
        // `none` is what an error gives, and such a name stays in the list: then opening it fails
        // and is noticed. Plain files, links and names that have vanished are dropped.
        const auto type = std::filesystem::symlink_status(held + "/" + id, error).type();
        return type != std::filesystem::file_type::directory && type != std::filesystem::file_type::none;
    });
    return found;
}

// `unread` is only ever set to true, so the caller has to begin with false. A store that doesn't
// exist is an empty one and no failure.
std::vector<SetRecord> RecordStore::all(bool* unread) const {
    const Descriptor store = openStore(directory_);
    if (!store.open()) {
        if (unread && errno != ENOENT && errno != ENOTDIR) *unread = true;
        return {};
    }
    const std::string held = store.path();
    std::vector<SetRecord> found;
    for (const std::string& id : ids(held, unread)) {
        std::string text;
        const Descriptor set = openSet(store, id);
        const DWORD error = set.open() ? readIn(set, recordName, text) : errorFromErrno(errno);
        if (error == 0) found.push_back(SetRecord::read(id, text));
        // A folder or record that is missing belongs to a set which is just being added or
        // removed.
        if (unread && error != 0 && error != ERROR_FILE_NOT_FOUND && error != ERROR_PATH_NOT_FOUND)
            *unread = true;
    }
    return found;
}

Descriptor RecordStore::lock() const {
    return lockDirectory(directory_);
}

// A shared lock, so that two who ask at once don't take each other for the owner. It goes with the
// descriptor on return. A folder that can't be opened has no owner.
bool RecordStore::isOwned(std::string_view id) const {
    const Descriptor owner(::open(folder(id).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return owner.open() && flock(owner.number(), LOCK_SH | LOCK_NB) != 0;
}

void RecordStore::sweep(const std::function<bool(const SetRecord&, const Descriptor& folder)>& remove) {
    // Held to the end: otherwise a set could be swept between the making of its folder and its
    // owner's lock.
    const Descriptor others = lockDirectory(directory_);
    if (!others.open()) return;
    const std::string held = others.path();
    for (const std::string& id : ids(held)) {
        const Descriptor owner = openSet(others, id);
        // Does not wait: a folder that is locked has an owner and is left alone. Once taken, the
        // lock is held while `remove` works.
        if (!owner.open() || flock(owner.number(), LOCK_EX | LOCK_NB) != 0) continue;
        std::string text;
        const DWORD unread = readIn(owner, recordName, text);
        // Without a record, whoever made the folder ended before he wrote it; `remove` then gets
        // one with nothing but the id. A record that is there but can't be read keeps its folder.
        if (unread && unread != ERROR_FILE_NOT_FOUND) continue;
        const SetRecord record = SetRecord::read(id, text);
        std::error_code error;
        if (remove(record, owner)) std::filesystem::remove_all(held + "/" + id, error);
    }
}

// The place is written after the record. When this ends in between, notedOn() passes the set over,
// as it can't tell from where its paths are to be moved.
DWORD noteOnDisk(const std::string& disk, const SetRecord& record) {
    const std::string directory = storeOn(disk);
    Descriptor owner;  // not kept: the disk can be unmounted while the set's process works
    SetRecord own = record;
    if (const DWORD error = RecordStore(directory).add(own, owner)) return error;
    return replaceFile(owner.path() + '/' + placeName, disk, 0600);
}

DWORD forgetOnDisk(const std::string& disk, std::string_view id) {
    const std::string directory = storeOn(disk);
    const Descriptor folder = openClosed(directory);
    // A disk without a store has nothing to forget, which is success; so is an id that isn't
    // there.
    if (!folder.open()) return errno == ENOENT ? 0 : errorFromErrno(errno);
    std::error_code error;
    std::filesystem::remove_all(folder.path() + '/' + std::string(id), error);
    if (error) return errorFromErrno(error.value());
    // rmdir removes only an empty folder, so its failure is expected and not told.
    changeQuietly(disk, [&] { return rmdir(directory.c_str()) == 0; });  // others may have sets there
    return 0;
}

void forgetMachine(SetRecord& record) {
    for (VolumeRecord& volume : record.volumes) {
        // Those without a copy, and those whose copy is at the place itself, stay.
        std::erase_if(volume.copies,
                      [](const Copied& one) { return !one.copy.empty() && one.copy != one.at; });
        volume.exposed.clear();
    }
}

std::vector<SetRecord> notedOn(const MountedFileSystem& mount, std::string_view maker) {
    if (mount.readOnly) return {};  // what is shown of a copy has the records of its time
    const Descriptor held = openOwnFolder(storeOn(mount.directory));
    std::vector<SetRecord> found = RecordStore(storeOn(mount.directory)).all();
    std::erase_if(found, [&](SetRecord& record) {
        const bool isIts = std::ranges::any_of(
            record.pieces(), [&](const SnapshotPiece& piece) { return piece.maker == maker; });
        forgetMachine(record);
        std::string then;
        // The order matters: move() changes the record and needs the place that was read just
        // before. A set noted when its disk was at /mnt/a comes out with its paths below /media/b
        // if the disk is mounted there now.
        return !record.keep || !isIts || readIn(openSet(held, record.id), placeName, then) != 0 ||
               !move(record, then, mount.directory);
    });
    return found;
}

}  // namespace zar
