/*
 * Replaces the contents of places on the disk, folders or single files, so that the step can be
 * undone after a failure or a kill. What was there moves to a name that carries the id of the
 * restore, and a small text file under that id notes the places and the phase: moving, coming,
 * then complete. Later runs read these records and, by the phase, bring the old contents back,
 * keep them under a plain name or delete them. Work in a place goes through a held descriptor, so
 * that a path that changes meanwhile leads nowhere else. PlaceLocks keeps two restores out of one
 * folder and fills in the folder numbers that the later checks compare.
 */
#include "platform/snapshots/restore_record.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <set>
#include <system_error>

#include "platform/errors.h"
#include "platform/files/file_facts.h"
#include "platform/files/names_in.h"
#include "platform/files/new_folder.h"
#include "platform/files/object_ref.h"
#include "platform/files/unfinished_files.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/processes/service_folder.h"
#include "platform/snapshots/commands.h"
#include "platform/snapshots/programs_now.h"
#include "platform/snapshots/replaced_folders.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/snapshots/their_files.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// The hexadecimal digits of 64 bits. all() tells by this length which names with a dot belong to a
// record.
constexpr std::size_t lengthOfId = 16;
constexpr std::string_view halfRestored = ".zar-half-restored.";
// What people are to decide on. In a folder that is a disk by itself it stays under such a name alone.
constexpr std::string_view earlierState = ".before-restore", half = ".half-restored",
                           ofOthers = ".put-there-since";
// Positions are values of Phase: write() uses the phase as an index, and readAgain() casts the
// index back. The order has to follow that type, and a new phase needs its word here.
constexpr std::string_view phases[] = {"moving", "coming", "complete"};

DWORD errorOf(const std::error_code& error) {
    return error ? errorFromErrno(error.value()) : 0;
}

// Without a Machine the path lies below /dev/null, which is no folder, so that reading and writing
// there fail instead of reaching some real folder.
std::string recordsFolder() {
    const Machine* const machine = current<Machine>();
    return machine ? machine->file("restores") : "/dev/null/restores";
}

// Links are not followed: one that leads nowhere still takes the name, and counts.
bool isThere(const fs::path& path) {
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

// Sixteen digits with leading zeros, so that 255 gives 00000000000000ff. The answer is empty if
// the system has no random bytes to give.
std::string newId() {
    std::uint64_t number = 0;
    char text[lengthOfId + 1];
    if (getrandom(&number, sizeof number, 0) < 0) return {};
    std::snprintf(text, sizeof text, "%016llx", static_cast<unsigned long long>(number));
    return text;
}

// The folder in which the work is done: /srv/db for the folder /srv/db, and also for the file
// /srv/db/a.ibd.
std::string folderOf(const RestoreRecord::Place& place) {
    return place.isFolder ? place.path : fs::path(place.path).parent_path().string();
}

// All that a folder has besides what lies aside in it, or was kept there, and the snapshots of its file
// system.
std::vector<std::string> othersIn(const fs::path& folder, const fs::path& aside, std::error_code& error) {
    std::vector<std::string> names = namesIn(folder, error);
    std::erase_if(names, [&](const std::string& name) {
        // The beginnings are compared, not whole names, since keepAside() adds a number when a
        // name is taken, as in .before-restore-2.
        return name == aside.filename() || name == snapshotStore.substr(1) ||
               name.starts_with(earlierState) || name.starts_with(half) || name.starts_with(ofOthers);
    });
    return names;
}

// Whether a file was written after this moment. One that was restored has the time of its original, so that
// only its own change is later.
bool isWrittenSince(const fs::path& file, const timespec& moment) {
    struct stat facts;
    // If a restore began at 10:00, a file written at 10:05 has both times at 10:05 and counts. One
    // that was given its old time of 08:00 does not, nor does one whose content time was set to
    // later than its last change, which no plain write brings about.
    return lstat(file.c_str(), &facts) == 0 && S_ISREG(facts.st_mode) && isLater(facts.st_mtim, moment) &&
           !isLater(facts.st_mtim, facts.st_ctim) && !file.filename().native().starts_with(".zar-");
}

// What MariaDB and MySQL have besides their tables: space that these share, logs, and notes of the server.
bool isOfWholeServer(std::string_view name) {
    constexpr std::string_view begins[] = {"ibdata",   "ib_",          "ibtmp",   "undo",
                                           "aria_log", "ddl_recovery", "#ib",     "#innodb",
                                           "tc.log",   "multi-master", "auto.cnf"};
    constexpr std::string_view ends[] = {".err", ".pid", ".index", ".pem"};
    // Exactly six digits after the last dot, as binary logs have: in binlog.000012 the dot is at 6
    // and the length is 13, which is 6 + 7.
    const std::size_t dot = name.rfind('.');
    const bool isNumbered = dot != name.npos && dot + 7 == name.size() &&
                            name.find_first_not_of("0123456789", dot + 1) == name.npos;
    return isNumbered || std::ranges::any_of(begins, [&](auto one) { return name.starts_with(one); }) ||
           std::ranges::any_of(ends, [&](auto one) { return name.ends_with(one); });
}

// What could not be looked at may hold somebody's work.
bool isUnseen(const std::error_code& error) {
    // "Not a directory" is a usual answer here, since isWrittenSince() also starts its walk at
    // plain files. A refusal of access does not count as unseen either.
    return error && error != std::errc::no_such_file_or_directory && error != std::errc::not_a_directory &&
           error != std::errc::permission_denied;
}

// A program that finds no file makes an empty one, which is no work.
bool isEmptyFile(const fs::path& file) {
    struct stat facts;
    return lstat(file.c_str(), &facts) == 0 && S_ISREG(facts.st_mode) && facts.st_size == 0;
}

// As much as can be moved; the first failure is the answer.
DWORD moveAll(const fs::path& from, const fs::path& to, const fs::path& aside) {
    // An error from the listing is kept as the first one, too. A name that fails does not hold
    // back the others, but the caller learns that something has stayed behind.
    std::error_code first;
    for (const std::string& name : othersIn(from, aside, first)) {
        std::error_code error;
        fs::rename(from / name, to / name, error);
        if (!first) first = error;
    }
    return errorOf(first);
}

// Takes away what a restore has brought, and what a program of the folder's owner has written since. What
// somebody else has moved or copied there is as old as it was, and stays; so does what others write, whose
// folder the owner may have moved there.
class Removal {
public:
    // The order of the fields matters: noted_ is built before error_, which takes over its error.
    // With notes that can't be read, removeNew() stops before it removes anything.
    Removal(const std::string& notes, const timespec& begun, std::vector<std::string>& left)
        : noted_(notes), begun_(begun), left_(left), error_(noted_.error()) {}

    // Goes down from the held folder by descriptor and name; the path serves for the list of what
    // is left. The owner is that of the place and stays the same all the way down, so that files
    // of others in deeper folders are not taken for the owner's.
    void remove(const Descriptor& folder, const std::string& name, const std::string& path, uid_t owner) {
        struct statx facts;
        if (statx(folder.number(), name.c_str(), AT_SYMLINK_NOFOLLOW, NotedFiles::facts, &facts) != 0)
            return note(errno);
        if (!S_ISDIR(facts.stx_mode)) {
            if (!isOfRestore(name, facts, owner))
                left_.push_back(path);
            else if (unlinkat(folder.number(), name.c_str(), 0) != 0)
                note(errno);
            return;
        }
        {
            // Should a link have taken the folder's place since statx, the opening fails instead
            // of leading out of the place.
            const Descriptor inside(
                openat(folder.number(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
            if (!inside.open()) return note(errno);
            std::error_code error;
            for (const std::string& one : namesIn(inside.path(), error))
                remove(inside, one, path + '/' + one, owner);
            note(error.value());
        }
        // A folder goes after its contents. If it isn't empty, something in it was left on
        // purpose, which is no failure.
        if (unlinkat(folder.number(), name.c_str(), AT_REMOVEDIR) != 0 && errno != ENOTEMPTY) note(errno);
    }
    DWORD error() const { return error_; }

private:
    // Without notes everything counts as brought. Otherwise one of three grounds is enough: the
    // notes have the file, its name is that of an unfinished one, or the place's owner has written
    // it since. With a start at 10:00, the owner's file written at 10:07 goes, while one moved in
    // at 10:07 with its time of 08:00 stays and is listed.
    bool isOfRestore(const std::string& name, const struct statx& facts, uid_t owner) const {
        const auto time = [](const statx_timestamp& one) { return timespec{one.tv_sec, one.tv_nsec}; };
        const timespec written = time(facts.stx_mtime);
        return !noted_.areThere() || noted_.contain(facts) || isUnfinishedName(toUtf16(name)) ||
               (facts.stx_uid == owner && isLater(written, begun_) &&
                !isLater(written, time(facts.stx_ctime)));
    }
    // The first reason is kept. A file that has vanished meanwhile is none, since it was to go
    // anyway.
    void note(int reason) {
        if (error_ == 0 && reason != 0 && reason != ENOENT) error_ = errorFromErrno(reason);
    }

    const NotedFiles noted_;
    const timespec begun_;
    std::vector<std::string>& left_;
    DWORD error_;
};

// Who works in the folders may change them at any moment, or put links in their places: they are held while
// something is done in them.
class HeldPlace {
public:
    // A place whose number is 0 has not been through PlaceLocks::add() yet, so there is nothing to
    // compare. Otherwise the folder must still have the inode that was noted. Callers have to ask
    // error() before they use the paths.
    HeldPlace(const RestoreRecord::Place& place, const std::string& nameAside)
        : folder_(LinuxPath(folderOf(place), Folder::Links::trusted).openFolder()), nameAside_(nameAside) {
        struct stat facts {};
        if (!folder_.open())
            error_ = whyNotReached();
        else if (place.number != 0 && fstat(folder_.number(), &facts) == 0 && facts.st_ino != place.number)
            error_ = ERROR_FILE_INVALID;  // another one has its name
        // This path goes through the open descriptor, so it reaches the same folder even if that
        // is renamed. For the file /srv/db/a.ibd it ends in /a.ibd; for a folder it is the
        // descriptor's path itself.
        what_ = folder_.path();
        if (!place.isFolder) what_ /= fs::path(place.path).filename();
    }

    DWORD error() const { return error_; }
    const fs::path& what() const { return what_; }
    fs::path aside() const { return fs::path(folder_.path()) / nameAside_; }
    const Descriptor& folder() const { return folder_; }

    // All that is in the folder goes to one that is aside, or comes back from there.
    DWORD moveAside(std::uint64_t& number) const {
        // Made for this program's user alone, and handed to the folder's owner before anything is
        // moved in.
        const Descriptor others = makeFolder(folder_.number(), nameAside_.c_str(), 0700);
        struct stat facts {};
        if (!others.open() || fstat(others.number(), &facts) != 0) return errorFromErrno(errno);
        // Has to be taken here, because the next call fills the same facts with those of the
        // folder itself.
        number = facts.st_ino;
        if (fstat(folder_.number(), &facts) != 0) return errorFromErrno(errno);
        // Who works in the folder may look into all of it.
        if (facts.st_uid != geteuid() &&
            fchownat(others.number(), "", facts.st_uid, facts.st_gid, AT_EMPTY_PATH) != 0)
            return errorFromErrno(errno);
        // The folder aside lies within the one that is emptied, so its name is passed to be left
        // out: it can't be moved into itself.
        return moveAll(what_, others.path(), nameAside_);
    }
    // The same of what has come since, but not by a link that somebody has put there. A killed one may have
    // begun.
    DWORD moveNewAside(const fs::path& old) const {
        struct stat facts {};
        if (fstat(folder_.number(), &facts) != 0) return errorFromErrno(errno);
        Descriptor others = makeFolder(folder_.number(), nameAside_.c_str(), facts.st_mode & 0777);
        if (!others.open() && errno == EEXIST) others = folderAside();
        if (!others.open()) return errorFromErrno(errno);
        std::error_code error;
        for (const std::string& name : othersIn(what_, old, error)) {
            // othersIn() leaves out the folder with the old contents, but not the one being filled
            // here, hence the check of its name. Unlike moveAll(), this ends at the first failure;
            // a later call goes on with the folder that exists by then.
            if (name != nameAside_ && !error) fs::rename(what_ / name, fs::path(others.path()) / name, error);
            if (error) break;
        }
        return errorOf(error);
    }
    // To a name beside the folder, or beside the file.
    DWORD keepAside(bool isFolder, std::string& kept, std::string_view end = earlierState) const {
        // For a folder the new name is in its parent, for a file in the same folder. The
        // descriptor ".." starts from the held folder and not from a path.
        const Descriptor outer(
            openat(folder_.number(), isFolder ? ".." : ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
        std::error_code error;
        const fs::path folder = fs::read_symlink(folder_.path(), error);
        if (!outer.open() || error) return ERROR_PATH_NOT_FOUND;
        // Tries the plain name, then the same with -2, -3 and so on. RENAME_NOREPLACE leaves alone
        // what an earlier restore has kept; any failure but a taken name ends the search. The path
        // that was tried last is in kept.
        const auto isMoved = [&](const Descriptor& to, const fs::path& name) {
            kept = name;
            for (int number = 2;; ++number) {
                if (renameat2(folder_.number(), nameAside_.c_str(), to.number(),
                              fs::path(kept).filename().c_str(), RENAME_NOREPLACE) == 0)
                    return true;
                if (errno != EEXIST) return false;
                kept = name.string() + '-' + std::to_string(number);
            }
        };
        const fs::path beside = isFolder ? folder.parent_path() : folder;
        // /srv/db gives /srv/db.before-restore, and a.ibd gives a.ibd.before-restore in its own
        // folder. If that can't be done, the name within the folder is the bare ending, and if
        // that fails, too, the contents stay where they are. The answer is 0 all the same, and
        // kept tells the place.
        const std::string name = (isFolder ? folder : what_).filename().string().append(end);
        // The folder is a disk by itself, say: it stays in there.
        if (!isMoved(outer, beside / name) && !isMoved(folder_, folder / end)) kept = folder / nameAside_;
        return 0;
    }
    // It was another one's: somebody who may exchange names there can have put it into the way.
    bool wasOthers(bool isFolder) const {
        // moveAside() has given the folder aside the owner of that time, so a difference means
        // that the place has changed hands. A folder is asked with stat, since its path is the
        // link of a descriptor, and lstat would describe that link. An empty folder aside has
        // nothing that anybody could miss.
        struct stat before {};
        struct stat now {};
        std::error_code error;
        const bool areKnown = lstat(aside().c_str(), &before) == 0 &&
                              (isFolder ? stat(what_.c_str(), &now) : lstat(what_.c_str(), &now)) == 0;
        return areKnown && before.st_uid != now.st_uid && !(isFolder && fs::is_empty(aside(), error));
    }
    DWORD bringOthers() const {
        const Descriptor others = folderAside();
        if (!others.open())
            return errno == ENOENT || errno == ENOTDIR ? 0 : errorFromErrno(errno);  // it is deleted next
        // In a table space each version of PostgreSQL has a folder of its own, and an earlier one may be
        // kept.
        std::error_code error;
        // A name that the restore has brought is left alone: if both sides have PG_15, and PG_14
        // is only aside, PG_14 alone moves.
        for (const std::string& name : namesIn(others.path(), error))
            if (!error && name.starts_with("PG_") && !zar::isThere(what_ / name))
                fs::rename(fs::path(others.path()) / name, what_ / name, error);
        return error ? errorOf(error) : bringOthersFiles(others, folder_);
    }
    DWORD moveBack() const {
        const Descriptor others = folderAside();
        if (!others.open()) return errorFromErrno(errno);
        // A rename replaces a file of the same name, but fails on a folder that has something in
        // it. That is one reason why bringBack() takes away the new contents first. The folder
        // aside is then removed only if it is empty, so nothing that remained in it is lost.
        if (const DWORD failed = moveAll(others.path(), what_, nameAside_)) return failed;
        return unlinkat(folder_.number(), nameAside_.c_str(), AT_REMOVEDIR) == 0 ? 0 : errorFromErrno(errno);
    }

private:
    // A link under this name is refused, as who works in the folder could have put one there.
    Descriptor folderAside() const {
        return Descriptor(
            openat(folder_.number(), nameAside_.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    }

    const Descriptor folder_;
    const std::string nameAside_;
    fs::path what_;
    DWORD error_ = 0;
};

}  // namespace

// Nothing is on the disk until write() is called, and the numbers of the places come from
// PlaceLocks::add(). The id is empty if none could be made.
RestoreRecord RestoreRecord::begin(std::string writer, std::vector<Place> places) {
    return {newId(), std::move(writer), Phase::moving, std::move(places), {}, false};
}

// Fills a record of its own and replaces this one at the end: if the file can't be read, this one
// stays as it was. False also means a record without places, which is of no use.
bool RestoreRecord::readAgain() {
    std::string text;
    if (readWholeFile(recordsFolder() + "/" + id, text) != 0) return false;
    RestoreRecord record;
    record.id = id;
    // A new part begins at each "place" and "component"; what comes before them is the head. The
    // first word of a part tells its kind.
    for (const TextPart& part : readText(text, {"place", "component"})) {
        if (part.values().empty()) continue;
        const std::string& kind = part.values().front().word;
        // Numbers that write() has left out come back as 0, which means "not known". Without a
        // kind the place counts as a folder.
        if (kind == "place")
            record.places.push_back({part.get("place"), part.get("kind") != "file", part.get("made"),
                                     std::strtoull(part.get("number").c_str(), nullptr, 10),
                                     static_cast<mode_t>(std::strtoul(part.get("mode").c_str(), nullptr, 10)),
                                     std::strtoull(part.get("aside").c_str(), nullptr, 10)});
        else if (kind == "component")
            record.stopped.push_back(readText(part.get("component"), {}).front());
        if (kind != "writer") continue;
        record.writer = part.get("writer");
        record.hadNothing = part.get("before") == "nothing";
        // An unknown word counts as moving, the phase in which bringBack() removes nothing new.
        const auto phase = std::ranges::find(phases, part.get("phase"));
        record.phase = static_cast<Phase>(phase == std::end(phases) ? 0 : phase - std::begin(phases));
    }
    *this = std::move(record);
    return !places.empty();
}

std::vector<RestoreRecord> RestoreRecord::all() {
    std::vector<RestoreRecord> found;
    std::error_code none;
    const fs::path folder = recordsFolder();
    for (const std::string& id : namesIn(folder, none)) {
        // Such names belong to a record, as in 00000000000000ff.files, where the dot is at 16.
        // They are removed once there is no record 00000000000000ff; other names with a dot are
        // not touched.
        if (const std::size_t end = id.find('.'); end != id.npos) {
            if (end != lengthOfId) continue;
            // Who writes it has the lock; who was killed when he first did has left it.
            const Descriptor writers = lockOf(recordsFolder());
            if (writers.open() && !zar::isThere(folder / id.substr(0, end))) fs::remove(folder / id, none);
            continue;
        }
        RestoreRecord record;
        record.id = id;
        if (record.readAgain()) found.push_back(std::move(record));
    }
    return found;
}

std::string RestoreRecord::lockOfPrograms() const {
    return recordsFolder() + "/" + id + ".programs";
}

std::string RestoreRecord::notesOfFiles() const {
    return recordsFolder() + "/" + id + ".files";
}

bool RestoreRecord::waitForPrograms() const {
    return waitForCommand(lockOfPrograms());
}

// Compares inodes, since a path can exist and still be another folder: where a disk isn't mounted,
// its mount point has a number of its own.
bool RestoreRecord::isReachable() const {
    return std::ranges::all_of(places, [](const Place& place) {
        struct stat facts;
        return stat(folderOf(place).c_str(), &facts) == 0 && facts.st_ino == place.number;
    });
}

// Flushes the whole file system of each place, as renames in its folders have to last, too. A
// folder that can't be opened is passed over.
DWORD RestoreRecord::sync() const {
    for (const Place& place : places) {
        const Descriptor folder(::open(folderOf(place).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (folder.open() && syncfs(folder.number()) != 0) return errorFromErrno(errno);
    }
    return 0;
}

DWORD RestoreRecord::write(Phase next) {
    // First the files, then the word about them: otherwise a record could say after a power cut
    // that a phase is reached whose files never came to the disk.
    if (const DWORD failed = sync()) return failed;
    TextPart head;
    head.set("writer", writer);
    head.set("phase", phases[static_cast<std::size_t>(next)]);
    if (hadNothing) head.set("before", "nothing");
    std::string text = head.text();
    for (const Place& place : places) {
        TextPart part;
        part.set("place", place.path);
        part.set("kind", place.isFolder ? "folder" : "file");
        part.set("made", place.made);
        part.set("number", std::to_string(place.number));
        // Zeros are left out, and readAgain() gets them back from the missing entries.
        if (place.mode != 0) part.set("mode", std::to_string(place.mode));
        if (place.aside != 0) part.set("aside", std::to_string(place.aside));
        text += part.text();
    }
    for (const TextPart& component : stopped) {
        TextPart part;
        part.set("component", component.text());
        text += part.text();
    }
    std::error_code error;
    fs::create_directories(recordsFolder(), error);
    const Descriptor writing = lockOf(recordsFolder());  // see all()
    const DWORD failed = replaceFile(recordsFolder() + "/" + id, text, 0600);
    // After a failure the object keeps the phase of the record that was written before.
    if (failed == 0) phase = next;
    return failed;
}

// The lock and the notes of files go along, since their names begin with the id and a dot.
void RestoreRecord::forget() const {
    std::error_code error;
    // Also what a kill has left of it while it was written.
    for (const std::string& name : namesIn(recordsFolder(), error))
        if (name == id || name.starts_with(id + ".")) fs::remove(recordsFolder() + "/" + name, error);
}

// Has to run before the folders are closed, or the closed rights would be noted as the real ones.
// Files keep a mode of 0, which open() passes over.
void RestoreRecord::noteModes() {
    for (Place& place : places) {
        const Descriptor folder = LinuxPath(place.path, Folder::Links::trusted).openFolder();
        struct stat facts;
        if (place.isFolder && folder.open() && fstat(folder.number(), &facts) == 0)
            place.mode = facts.st_mode & 07777;
    }
}

void RestoreRecord::open() const {
    for (const Place& place : places) {
        // A folder counts as closed while its owner may not enter it. If 0750 was noted and the
        // owner's x is missing, 0750 comes back; if it is there, somebody has set the rights
        // since, and they stay.
        if (place.mode == 0) continue;
        const Descriptor folder = LinuxPath(place.path, Folder::Links::trusted).openFolder();
        struct stat facts;
        // Somebody may have opened it, or has restored it since.
        if (folder.open() && fstat(folder.number(), &facts) == 0 && !(facts.st_mode & S_IXUSR))
            ObjectRef(folder.number(), true).setMode(place.mode);
    }
}

// For a folder the name lies within it, as .zar-before-restore. and the id; for a.ibd it lies
// beside the file and begins with a.ibd. Both are on the same file system as the place, so that a
// rename is enough.
std::string RestoreRecord::nameAside(const Place& place) const {
    return (place.isFolder ? "" : fs::path(place.path).filename().string()) + ".zar-before-restore." + id;
}

// An empty folder aside counts as nothing: moveAside() makes one even if there was nothing to
// move.
bool RestoreRecord::hasAnythingAside() const {
    return std::ranges::any_of(places, [&](const Place& place) {
        std::error_code error;
        const fs::path aside = fs::path(folderOf(place)) / nameAside(place);
        return place.isFolder ? !namesIn(aside, error).empty() : zar::isThere(aside);
    });
}

// Who has restored to a folder since, from another home, has taken with him what was aside in it. Whose
// single files are only notes tell: a log alone would spoil any other database that comes beside it.
bool RestoreRecord::isHalfWhereNothingWas() const {
    // Since moveAside() makes its folder even for an empty place, a missing one shows that
    // somebody else has dealt with the place since. A record with single files alone needs its
    // notes.
    return phase == Phase::coming && hadNothing &&
           (std::ranges::any_of(places, &Place::isFolder) || zar::isThere(notesOfFiles())) &&
           std::ranges::all_of(places, [&](const Place& place) {
               return !place.isFolder || zar::isThere(fs::path(place.path) / nameAside(place));
           });
}

bool RestoreRecord::hasBeenUsedSince() const {
    // What a program notes of its own start is no work: one that has failed writes it, too.
    std::set<fs::path> notes;
    // Files are known by their last name alone, so a note counts as such in any subfolder. Those
    // that were "touched" are passed over only while files are coming.
    for (const TextPart& component : stopped) {
        for (const fs::path note : component.all("without")) notes.insert(note.filename());
        if (phase != Phase::coming) continue;  // then none is new
        for (const fs::path note : component.all("touched")) notes.insert(note.filename());
    }
    return isWrittenSince([&](const fs::path& file) { return !notes.contains(file.filename()); });
}

// The place is taken for that of MariaDB or MySQL if ibdata1 is there or aside. What a start alone
// writes, such as ib_logfile0 or undo_001, doesn't count, but a shop/orders.ibd written since
// makes the answer false.
bool RestoreRecord::mayOnlyHaveBeenStarted() const {
    const bool isTheirs = std::ranges::any_of(places, [&](const Place& place) {
        const fs::path folder = folderOf(place);
        return place.isFolder &&
               (zar::isThere(folder / "ibdata1") || zar::isThere(folder / nameAside(place) / "ibdata1"));
    });
    return isTheirs && (phase == Phase::coming || !mayHaveRun()) &&
           !isWrittenSince([](const fs::path& file) { return !isOfWholeServer(file.filename().native()); });
}

// The folder mysql alone is not enough: a redo log, under either of its two names, has to be there
// as well.
bool RestoreRecord::mayHaveRun() const {
    return std::ranges::any_of(places, [this](const Place& place) {
        const fs::path folder = folderOf(place);
        if (zar::isThere(folder / (std::string(halfRestored) + id))) return true;  // some of it is in there
        return zar::isThere(folder / "mysql") &&
               (zar::isThere(folder / "ib_logfile0") || zar::isThere(folder / "#innodb_redo"));
    });
}

DWORD RestoreRecord::removeStarted() const {
    if (phase != Phase::moving) return 0;  // then all that is there goes
    for (const Place& place : places) {
        if (!place.isFolder) continue;
        const HeldPlace held(place, nameAside(place));
        if (held.error()) return held.error();
        std::error_code error;
        // The names come from the folder aside, so a server's file in the place goes only if an
        // older one of that name waits to come back.
        for (const std::string& name : namesIn(held.aside(), error)) {
            if (!isOfWholeServer(name)) continue;
            if (const DWORD failed = removeTheirs(held.folder(), name, {})) return failed;
        }
    }
    return 0;
}

bool RestoreRecord::isWrittenSince(const std::function<bool(const fs::path& file)>& isWork) const {
    // The time of the record is the moment when its phase was written, and so the moment after
    // which a write counts. Each doubt below is answered with true, so that somebody's work is not
    // taken for nothing.
    struct stat record;
    if (stat((recordsFolder() + "/" + id).c_str(), &record) != 0) return true;  // nobody can tell
    return std::ranges::any_of(places, [&](const Place& place) {
        const HeldPlace held(place, nameAside(place));
        if (held.error()) return true;
        if (!place.isFolder && isEmptyFile(held.what())) return false;
        std::error_code error;
        // While things are moving, times tell nothing, since the files in the place are old ones.
        // A name that is both aside and in the place shows that a program has made it again.
        if (phase == Phase::moving) {
            // A name is here or there, unless somebody has made it anew.
            if (!place.isFolder) return zar::isThere(held.what()) && zar::isThere(held.aside());
            const std::vector<std::string> names = namesIn(held.aside(), error);
            return isUnseen(error) || std::ranges::any_of(names, [&](const std::string& name) {
                       return isWork(name) && zar::isThere(held.what() / name);
                   });
        }
        if (!place.isFolder) return zar::isWrittenSince(held.what(), record.st_mtim);
        const std::vector<std::string> names = othersIn(held.what(), held.aside(), error);
        if (isUnseen(error)) return true;
        for (const std::string& name : names) {
            // A top name that is no work takes all below it out of the search.
            if (!isWork(name)) continue;
            if (zar::isWrittenSince(held.what() / name, record.st_mtim)) return true;
            // For a plain file this gives "not a directory" and the loop is skipped; the line
            // before has looked at the file itself. Links to folders are not followed.
            fs::recursive_directory_iterator file(held.what() / name, error), end;
            for (; !error && file != end; file.increment(error))
                if (isWork(*file) && zar::isWrittenSince(*file, record.st_mtim)) return true;
            if (isUnseen(error)) return true;
        }
        return false;
    });
}

// Asked both ways, because either may hold the other: a restore to /srv meets one to /srv/db,
// whichever came first.
bool RestoreRecord::meets(const RestoreRecord& other) const {
    return std::ranges::any_of(places, [&](const Place& one) {
        return std::ranges::any_of(other.places, [&](const Place& another) {
            return isBelow(one.path, another.path) || isBelow(another.path, one.path);
        });
    });
}

// Ends at the first failure and leaves the earlier places moved. bringBack() can undo that, since
// it looks in every place for something aside.
DWORD RestoreRecord::putAside() {
    bool isAny = false;
    for (Place& place : places) {
        const HeldPlace held(place, nameAside(place));
        if (held.error()) return held.error();
        std::error_code error;
        if (place.isFolder) {
            if (const DWORD failed = held.moveAside(place.aside)) return failed;
            isAny |= !namesIn(held.aside(), error).empty();
        } else if (zar::isThere(held.what())) {
            fs::rename(held.what(), held.aside(), error);
            isAny = true;
        }
        if (error) return errorOf(error);
    }
    // Reached only when all places are done, and it comes to the disk with the next write().
    hadNothing = !isAny;
    return 0;
}

DWORD RestoreRecord::removeNew(std::vector<std::string>& left) const {
    struct stat record {};
    static_cast<void>(stat((recordsFolder() + "/" + id).c_str(), &record));
    // The record still has the time at which "coming" was written, which is why this has to run
    // before the record is written again.
    Removal removal(notesOfFiles(), record.st_mtim, left);
    for (const Place& place : places) {
        const HeldPlace held(place, nameAside(place));
        if (held.error()) return held.error();
        if (removal.error()) break;
        struct stat facts {};
        if (!place.isFolder) {
            // A single file is measured by its own owner, as there is no folder that would tell
            // whose place it is.
            if (lstat(held.what().c_str(), &facts) == 0)
                removal.remove(held.folder(), fs::path(place.path).filename(), place.path, facts.st_uid);
            continue;
        }
        if (fstat(held.folder().number(), &facts) != 0) return errorFromErrno(errno);
        std::error_code error;
        // othersIn() doesn't leave out folders with the beginning of halfRestored. The one with
        // this id is reported as left, and those of other restores are passed over without a word.
        for (const std::string& name : othersIn(held.what(), held.aside(), error)) {
            if (name == std::string(halfRestored) + id)
                left.push_back(place.path + '/' + name);  // a killed one has begun to keep it
            else if (!name.starts_with(halfRestored))
                removal.remove(held.folder(), name, place.path + '/' + name, facts.st_uid);
        }
        if (error) return errorOf(error);
    }
    return removal.error();
}

DWORD RestoreRecord::bringBack(std::vector<std::string>& left, std::vector<std::string>& kept) {
    if (phase == Phase::coming) {
        if (const DWORD failed = removeNew(left)) return failed;
        // What is left would be in the way of the old contents, so it moves out under a name of
        // its own, and kept tells where. If nothing is aside, it can stay, and left goes to the
        // caller as it is.
        if (!left.empty() && hasAnythingAside()) {
            if (const DWORD failed = keepNew(kept, ofOthers)) return failed;
            for (const Place& place : places) {
                if (place.isFolder) continue;
                // Here the file's present name serves as the name aside, so that keepAside()
                // renames the new file itself. The second object knows where the old one lies.
                const HeldPlace held(place, fs::path(place.path).filename()), old(place, nameAside(place));
                if (held.error()) return held.error();
                if (zar::isThere(held.what()) && zar::isThere(old.aside()))
                    if (const DWORD failed = held.keepAside(false, kept.emplace_back(), ofOthers))
                        return failed;
            }
            left.clear();
        }
        // From here on old files are in the place again. Were the record to say "coming" still, a
        // run after a kill would go through removeNew() once more, and without notes that takes
        // everything there as brought by the restore.
        if (const DWORD failed = write(Phase::moving)) return failed;
    }
    for (const Place& place : places) {
        const HeldPlace held(place, nameAside(place));
        if (held.error()) return held.error();
        // Nothing is aside: the place had none, or an earlier run has brought it back already. So
        // this can be repeated.
        if (!zar::isThere(held.aside())) continue;
        std::error_code error;
        if (!place.isFolder) fs::rename(held.aside(), held.what(), error);
        if (error) return errorOf(error);
        if (place.isFolder)
            if (const DWORD failed = held.moveBack()) return failed;
    }
    for (const Place& place : places) {
        if (place.made.empty()) continue;
        // Those that are empty still.
        for (fs::path one = folderOf(place); isBelow(one.string(), place.made); one = one.parent_path()) {
            // Goes upwards from the place: with /srv/a/b/c it tries c, then b. rmdir refuses a
            // folder that has something in it, and the way up ends there.
            const LinuxPath empty(one.native(), Folder::Links::refuse);
            if (empty.error() || rmdir(empty.c_str()) != 0) break;
        }
    }
    // The rights come last, so that nobody enters a folder whose old contents are only partly
    // back.
    open();
    return sync();  // its record says "moving", if it ever came to one: there may be no room for another
}

DWORD RestoreRecord::removeAside(Others others) {
    for (const Place& place : places) {
        const HeldPlace held(place, nameAside(place));
        if (held.error()) return held.error();
        // This has to come before the deletion, which could not be undone: after a change of owner
        // the old contents get a lasting name, and a notice tells which.
        if (phase == Phase::complete && held.wasOthers(place.isFolder)) {
            std::string kept;
            if (const DWORD failed = held.keepAside(place.isFolder, kept)) return failed;
            noticeOnce(place.path +
                       " belonged to somebody else before it was restored. What was there is now " + kept +
                       ": delete it once you know that nobody misses it.");
            continue;
        }
        // What is to stay moves over now, since the rest of the folder aside is deleted below.
        if (place.isFolder && phase == Phase::complete && others == Others::stay)
            if (const DWORD failed = held.bringOthers()) return failed;
        std::error_code error;
        if (phase != Phase::complete) {
            if (place.isFolder)
                fs::remove(held.aside(), error);  // nothing was seen in it: what is there all the same stays
            if (error) return errorOf(error);
            continue;
        }
        // If access is denied, the old contents are kept under a plain name with a notice, and the
        // other places still get their turn. Any other failure ends the work.
        const DWORD failed = removeTheirs(held.folder(), nameAside(place), place.aside);
        if (failed != ERROR_ACCESS_DENIED) {
            if (failed) return failed;
            continue;
        }
        std::string kept;
        if (const DWORD stays = held.keepAside(place.isFolder, kept)) return stays;
        noticeOnce("What was in " + place.path +
                   " before it was restored holds something that its owner may not delete. It is now " +
                   kept + ": delete it once you know that nobody misses it.");
    }
    return 0;
}

DWORD RestoreRecord::keepAside(std::vector<std::string>& kept) const {
    for (const Place& place : places) {
        const HeldPlace held(place, nameAside(place));
        if (held.error()) return held.error();
        if (!zar::isThere(held.aside())) continue;
        if (const DWORD failed = held.keepAside(place.isFolder, kept.emplace_back())) return failed;
    }
    return 0;
}

// Collects the new contents in a folder with the id, then gives that its lasting name in one
// rename. A kill between the two leaves the folder with the id, which a later call finishes.
// Single files are not handled here.
DWORD RestoreRecord::keepNew(std::vector<std::string>& kept, std::string_view end) const {
    for (const Place& place : places) {
        if (!place.isFolder) continue;
        const HeldPlace old(place, nameAside(place)), held(place, std::string(halfRestored) + id);
        if (held.error()) return held.error();
        std::error_code error;
        // The folder of a killed run is among these names, too, so that it gets its lasting name
        // even if nothing else is new. With an error the work goes on to the move, which reports
        // it.
        if (othersIn(held.what(), old.aside(), error).empty() && !error) continue;
        if (const DWORD failed = held.moveNewAside(old.aside())) return failed;
        if (const DWORD failed = held.keepAside(true, kept.emplace_back(), end)) return failed;
    }
    return 0;
}

// Earlier releases know this lock alone. Others can have it, too: it counts for a program of this user's.
DWORD PlaceLocks::addForEarlierReleases(const Descriptor& place) {
    Descriptor folder(openat(place.number(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // Only a lock in other hands counts as taken. Otherwise the descriptor is kept, and with it
    // the lock, until folders_ lets go of it.
    const bool isTaken =
        folder.open() && flock(folder.number(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    if (!isTaken) return folders_.push_back(std::move(folder)), 0;
    std::error_code error;
    const fs::path path = fs::read_symlink(folder.path(), error);
    return !error && isOpenInOwnPrograms(path.native()) ? ERROR_LOCK_VIOLATION : 0;
}

PlaceLocks::~PlaceLocks() {
    folders_.clear();  // who gets the other lock next has to find them free
    // The files go while their locks are still held. Who had opened one before gets his lock on a
    // file without a name, which add() sees by its link count.
    for (const auto& [file, lock] : locks_) unlink(file.c_str());
}

DWORD PlaceLocks::add(std::vector<RestoreRecord::Place>& places) {
    for (RestoreRecord::Place& place : places) {
        const std::string path = folderOf(place);
        if (const DWORD failed = makeFolders(path, place.made)) return failed;
        const Descriptor reached = LinuxPath(path, Folder::Links::trusted).openFolder();
        if (!reached.open()) return whyNotReached();
        struct stat facts;
        if (fstat(reached.number(), &facts) != 0) return errorFromErrno(errno);
        place.number = facts.st_ino;
        // A folder of its own: every server that shares memory removes files that nobody shares.
        const std::string shared = memoryFolder();
        const std::string folder = shared.empty() ? recordsFolder() : shared + "/restores";
        std::error_code error;
        fs::create_directories(folder, error);
        // Named after device and inode, as in restored.2049-131, so that two paths to one folder
        // meet at the same lock.
        const std::string file =
            folder + "/restored." + std::to_string(facts.st_dev) + '-' + std::to_string(facts.st_ino);
        // Two files in one folder share its lock. A second opening would be refused by the first,
        // since such locks belong to the opening and not to the process.
        if (locks_.contains(file)) continue;
        Descriptor lock;
        // The count starts at 0, so the file is opened at least once. If it is still 0 once the
        // lock is held, the former holder has deleted the file; a lock on it would keep nobody
        // out, and a new one is made.
        for (struct stat held{}; held.st_nlink == 0;) {  // who ends takes the file with it
            lock = Descriptor(::open(file.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
            if (!lock.open()) return errorFromErrno(errno);
            if (flock(lock.number(), LOCK_EX | LOCK_NB) != 0)
                return errno == EWOULDBLOCK ? ERROR_LOCK_VIOLATION : errorFromErrno(errno);
            if (fstat(lock.number(), &held) != 0) return errorFromErrno(errno);
        }
        locks_.emplace(file, std::move(lock));
        // The new lock is already in locks_, so that the destructor releases it even if this
        // fails.
        if (const DWORD taken = addForEarlierReleases(reached)) return taken;
    }
    return 0;
}

}  // namespace zar
