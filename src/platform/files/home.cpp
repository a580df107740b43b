/*
 * Finds where the program keeps its files and judges that place: whether it can be written, whose
 * it is, and who else could change or read what lies there. Much of it starts with whatIsThere(),
 * so that a place still to be made is judged by the nearest thing above it. Some file systems make
 * up owners and rights, so several checks make a trial file and look at what became of it.
 * LeftToOwner hands what root has made to the folder's owner, and BorrowedHome gives a passing
 * copy of a home; both finish their work in the destructor.
 */
#include "platform/files/home.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <system_error>
#include <utility>

#include "platform/errors.h"
#include "platform/files/locked_files.h"
#include "platform/files/names_in.h"
#include "platform/files/object_ref.h"
#include "platform/files/open_file.h"
#include "platform/files/unfinished_files.h"
#include "platform/names/fences.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "platform/security/account_names.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

constexpr std::uintmax_t largestCopy = 16 << 20;  // a trace, say, is nothing to read on

bool isSet(const char* value) {
    return value && *value;
}

std::string nameOf(uid_t id) {
    const std::string name = nameOfUser(id);
    return name.empty() ? "user " + std::to_string(id) : name;
}

// A file that was made for its owner alone, and has no name any more. Not open when none can be made.
Descriptor triedFile(const Descriptor& folder) {
    const std::string name = unfinishedFileName();
    Descriptor made(
        openat(folder.number(), name.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_NOFOLLOW | O_CLOEXEC, 0600));
    // The open descriptor keeps the file alive, and its space is given back on closing, even if
    // the program dies.
    if (made.open()) (void)unlinkat(folder.number(), name.c_str(), 0);
    return made;
}

std::int64_t nanoseconds(const auto& time) {
    return std::int64_t{time.tv_sec} * 1'000'000'000 + time.tv_nsec;
}

// What becomes of it.
bool tryFile(const Descriptor& folder, struct stat& facts) {
    const Descriptor made = triedFile(folder);
    return made.open() && fstat(made.number(), &facts) == 0;
}

// FAT says of all files that they belong to whoever has mounted it.
bool knowsOwners(const Descriptor& folder) {
    struct stat facts {};
    struct stat all {};
    // False takes a file that is not ours but has the owner of its folder: root on a FAT disk
    // mounted for user 1000 gets a file of 1000 in a folder of 1000. Where NFS maps root to 65534
    // the two differ, and owners count as known. So they do where no file can be made.
    return !tryFile(folder, facts) || fstat(folder.number(), &all) != 0 || facts.st_uid == geteuid() ||
           facts.st_uid != all.st_uid;
}

// Whether a file belongs to who has made it, and keeps the rights that he gives it. FAT and NTFS may say of
// all files that they are his.
bool keepsOwnersAndRights(const Descriptor& folder) {
    // The trial file is made with 0600, so 0640 shows whether a change of rights is really kept
    // and not merely accepted.
    constexpr mode_t some = 0640, all = 0777;
    struct stat facts {};
    const Descriptor made = triedFile(folder);
    if (!made.open()) return true;
    return fchmod(made.number(), some) == 0 && fstat(made.number(), &facts) == 0 &&
           (facts.st_mode & all) == some && facts.st_uid == geteuid();
}

std::string holdText(int file, const std::string& directory) {
    struct stat facts {};
    struct stat all {};
    if (fstat(file, &facts) != 0) return {};
    // A second hard link may lie in a folder that others can enter, where rights such as 0644 let
    // them open the file whatever protects this one.
    const bool isOpenElsewhere =
        S_ISREG(facts.st_mode) && facts.st_nlink > 1 && (facts.st_mode & (S_IRWXG | S_IRWXO)) != 0;
    if (isTrusted(facts.st_uid) && !isOpenElsewhere) return {};
    const Descriptor folder(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder.open() || fstat(folder.number(), &all) != 0 || !isTrusted(all.st_uid)) return {};
    const bool isShared = geteuid() != 0 && othersMayWrite(folder.number(), all);  // as its owner wants it
    if (isShared || !keepsOwnersAndRights(folder)) return {};
    return isTrusted(facts.st_uid) ? "is open to others under another name"
                                   : "belongs to " + nameOf(facts.st_uid);
}

// The path, or as much of it as there is.
fs::path whatIsThere(const std::string& name) {
    std::error_code failed;
    fs::path path = fs::absolute(name, failed);
    // What gives root no answer is there.
    const auto isMissing = [&] {
        // A link that leads nowhere still counts as there. For an ordinary user a failure means
        // missing, and the climb goes on; for root just ENOENT and ENOTDIR do, so it stops at a
        // mount that refuses him. With only /a there, /a/b/c ends at /a.
        const bool exists = fs::exists(fs::symlink_status(path, failed));
        return !exists && (!failed || geteuid() != 0 || failed == std::errc::no_such_file_or_directory ||
                           failed == std::errc::not_a_directory);
    };
    while (path.has_relative_path() && isMissing()) path = path.parent_path();
    return path;
}

}  // namespace

std::string homeOfUser() {
    if (const char* home = std::getenv("HOME"); isSet(home)) return home;
    return homeOfUser(nameOfUser(geteuid()));
}

std::string homeDirectory() {
    // An empty variable counts as unset. With HOME=/home/u and no ZAR_HOME the result is
    // /home/u/.zar.
    if (const char* home = std::getenv("ZAR_HOME"); isSet(home)) return home;
    const std::string user = homeOfUser();
    return user.empty() ? "/var/lib/zar" : user + "/.zar";
}

bool canKeepFiles(const std::string& directory) {
    // For a folder still to be made this asks where its first missing part would go: w to add a
    // name, x to get in.
    return access((whatIsThere(directory) / ".").c_str(), W_OK | X_OK) == 0;  // a file keeps none
}

std::string errorOfKeeping(const std::string& directory) {
    const std::string name = whatIsThere(directory) / unfinishedFileName();
    const Descriptor made(open(name.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_NOFOLLOW | O_CLOEXEC, 0600));
    int error = errno;
    if (made.open()) {
        const std::string content(64 << 10, '.');  // a full disk may have room for some bytes
        errno = ENOSPC;                            // in case that only a part is written
        // fsync() belongs to the test, as some file systems report a lack of room only when the
        // data goes to the disk.
        const bool isKept =
            write(made.number(), content.data(), content.size()) == static_cast<ssize_t>(content.size()) &&
            fsync(made.number()) == 0;
        error = isKept ? 0 : errno;
        (void)unlink(name.c_str());
    }
    return error == 0 ? "" : std::generic_category().message(error);
}

bool giveReserve(const std::string& file) {
    constexpr off_t once = 8 << 10;
    struct stat facts {};
    // Cuts 8192 bytes off the end to free room: 20000 become 11808. A shorter file is left alone,
    // and false tells that nothing was freed.
    return stat(file.c_str(), &facts) == 0 && facts.st_size >= once &&
           truncate(file.c_str(), facts.st_size - once) == 0;
}

bool diskAnswers(const std::string& file) {
    const Descriptor opened(open(file.c_str(), O_RDONLY | O_CLOEXEC));
    // A refusal or a missing file is an answer too; what counts is that the disk does not fail.
    if (!opened.open()) return errno == EACCES || lacksFiles(errno);
    (void)posix_fadvise(opened.number(), 0, 0, POSIX_FADV_DONTNEED);
    char first = 0;
    // The hint above lets the kernel drop cached pages, so that the read can go to the disk. An
    // empty file gives 0 bytes and passes, and EINVAL comes from objects that cannot be synced.
    return pread(opened.number(), &first, 1, 0) >= 0 && (fsync(opened.number()) == 0 || errno == EINVAL);
}

bool isUnusedCopy(const std::string& file) {
    struct statx facts {};
    const auto moment = [](const statx_timestamp& time) { return std::pair(time.tv_sec, time.tv_nsec); };
    // A copy that keeps the date of its original was changed before it was made: changed at 100,
    // made at 200. A write at 300 ends that. Without a time of making the answer is false.
    return statx(AT_FDCWD, file.c_str(), 0, STATX_MTIME | STATX_BTIME, &facts) == 0 &&
           facts.stx_mask & STATX_BTIME && moment(facts.stx_mtime) < moment(facts.stx_btime);
}

bool isOfRunningPrograms(std::u16string_view folder) {
    constexpr std::u16string_view end = u"\\machine\\objects";
    if (!folder.ends_with(end)) return false;
    folder.remove_suffix(end.size());
    const LinuxPath registry(std::u16string(folder) + u"\\machine\\registry");
    return access(std::string(registry.view()).c_str(), F_OK) == 0;
}

bool holdsBackups(const std::string& folder) {
    struct stat catalogue {};
    struct stat key {};
    struct stat top {};
    const auto has = [&](const char* name, struct stat& facts) {
        return lstat((folder + name).c_str(), &facts) == 0 && S_ISREG(facts.st_mode);
    };
    if (!has("/catalogue.db", catalogue) || !has("/key", key) || stat((folder + "/").c_str(), &top) != 0)
        return false;
    // Where everybody may write anybody can have made them. Somebody in a group could as well, but many keep
    // their backups so: those would be lost, and a folder that stays is named.
    const bool isOwners = catalogue.st_uid == top.st_uid && key.st_uid == top.st_uid;
    // In a folder with 0777, files of another owner do not count; with 0775 they do.
    return isOwners || (top.st_mode & S_IWOTH) == 0;
}

std::string ownerOf(const std::string& path) {
    struct stat found {};
    if (lstat(whatIsThere(path).c_str(), &found) != 0) return {};
    return nameOf(found.st_uid);
}

std::string sudoNameOwning(const std::string& path) {
    struct stat found {};
    if (lstat(whatIsThere(path).c_str(), &found) != 0) return {};
    const std::string name = nameOfUser(found.st_uid);
    // "#1234" is how sudo takes a user by number.
    return name.empty() ? "#" + std::to_string(found.st_uid) : name;
}

std::string lockedForEverybody(const std::string& path) {
    // First the path, then the folder that it lies in: "/a/b" gives "/a", and "/a" gives "/"
    // thanks to the minimum length of 1. The attributes asked for stop even root, and rights do
    // not show them.
    for (const std::string& each : {path, path.substr(0, std::max<std::size_t>(path.rfind('/'), 1))}) {
        struct statx facts;
        constexpr std::uint64_t locked = STATX_ATTR_IMMUTABLE | STATX_ATTR_APPEND;
        if (statx(AT_FDCWD, each.c_str(), AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT, STATX_TYPE, &facts) == 0 &&
            facts.stx_attributes & locked)
            return each;
    }
    return {};
}

std::string ownButLocked(const std::string& path) {
    std::error_code failed;
    struct stat found {};
    for (fs::path place = fs::absolute(path, failed); place.has_relative_path();
         place = place.parent_path()) {
        if (lstat(place.c_str(), &found) != 0 || found.st_uid != geteuid()) continue;
        // A folder needs 0700 and anything else 0400, so an own folder with 0500 is returned.
        const mode_t needed = S_ISDIR(found.st_mode) ? S_IRWXU : S_IRUSR;
        if ((found.st_mode & needed) != needed) return place;
    }
    return {};
}

bool isOwn(const std::string& path) {
    struct stat found {};
    return lstat(path.c_str(), &found) == 0 && found.st_uid == geteuid();
}

std::string strangerOwning(const std::string& directory) {
    return geteuid() == 0 ? otherOwning(directory) : std::string();
}

// Whose something is, when that is somebody else; `folder` gets itself, or the one that it lies in.
static std::string otherAt(const std::string& path, Descriptor& folder) {
    const LinuxPath place(path, Folder::Links::trusted);
    // The way is not followed any further then: ownerOf() goes by lstat(), and the folder stays
    // closed, so otherOwning() passes the name on without a trial file.
    if (place.error() == ERROR_UNTRUSTED_MOUNT_POINT) return ownerOf(path);
    const Descriptor object(place.open(O_PATH));
    struct stat facts {};
    if (!object.open() || statOwned(object.number(), facts) != 0 || isTrusted(facts.st_uid)) return {};
    folder = Descriptor(openat(S_ISDIR(facts.st_mode) ? object.number() : place.folder(), ".",
                               O_PATH | O_DIRECTORY | O_CLOEXEC));
    return nameOf(facts.st_uid);
}

std::string otherOwning(const std::string& path) {
    Descriptor folder;
    const std::string owner = otherAt(path, folder);
    // Where the file system makes up owners, as FAT does, the name would just be that of whoever
    // mounted the disk; otherWriting() gives it all the same.
    return !folder.open() || knowsOwners(folder) ? owner : std::string();
}

std::string otherWriting(const std::string& path) {
    Descriptor folder;
    return otherAt(path, folder);
}

std::string exposedPlaceText(const std::string& directory) {
    return geteuid() == 0 ? exchangeablePlaceText(directory) : std::string();
}

std::string exchangeablePlaceText(const std::string& directory) {
    std::string text;
    const Descriptor folder(open(whatIsThere(directory).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!folder.open()) return text;
    // The function returns false at the first finding, to end the climb. A folder of others counts
    // only if its owner is real. The sticky bit, as in /tmp with 1777, keeps others from renaming
    // what is not theirs, so such a folder passes.
    const bool isKnown = goUp(folder.number(), [&](int here, const struct stat& facts) {
        const std::string place = ObjectRef(here, true).currentPath();
        const bool isOfOthers = !isTrusted(facts.st_uid);
        if (isOfOthers && knowsOwners(Descriptor(openat(here, ".", O_PATH | O_DIRECTORY | O_CLOEXEC))))
            text = place + " belongs to " + nameOf(facts.st_uid);
        else if (!isOfOthers && !(facts.st_mode & S_ISVTX) && othersMayWrite(here, facts))
            text = "others may write to " + place;
        return text.empty();
    });
    // A climb that failed without a finding proves nothing, and so gets a text of its own.
    return text.empty() && !isKnown ? directory + " does not tell whose it is" : text;
}

std::string readersText(const std::string& directory) {
    struct stat facts {};
    const Descriptor folder = LinuxPath(whatIsThere(directory).native(), Folder::Links::trusted).openFolder();
    if (geteuid() != 0 || !folder.open() || !tryFile(folder, facts)) return {};
    // The trial file asked for 0600, so bits for group or others come from the file system, which
    // may give them to other files too.
    if (facts.st_mode & (S_IRGRP | S_IROTH)) return "everybody here";
    return isTrusted(facts.st_uid) ? "" : nameOf(facts.st_uid);
}

bool isOfStranger(const std::string& path) {
    struct stat name {};
    struct stat facts {};
    return geteuid() == 0 && ((lstat(path.c_str(), &name) == 0 && !isTrusted(name.st_uid)) ||
                              (stat(path.c_str(), &facts) == 0 && !isTrusted(facts.st_uid)));
}

std::string othersHoldText(HANDLE file, const std::string& folder) {
    const OpenFile* const opened = openFile(file);
    return opened ? holdText(opened->descriptor(), folder) : std::string();
}

std::string othersHoldText(const std::string& file) {
    const Descriptor opened(open(file.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    return opened.open() ? holdText(opened.number(), fs::path(file).parent_path()) : std::string();
}

std::string callerOwning(const std::string& directory) {
    struct stat facts {};
    if (geteuid() != 0 || lstat(whatIsThere(directory).c_str(), &facts) != 0) return {};
    if (facts.st_uid == 0 || !isTrusted(facts.st_uid)) return {};
    const std::string name = nameOfUser(facts.st_uid);
    // This is the form that chown takes: a colon after the name adds the user's login group, which
    // a number without an account does not have.
    return name.empty() ? std::to_string(facts.st_uid) : name + ":";
}

LeftToOwner::LeftToOwner(const std::string& directory) {
    timespec now;
    // The precise clock may be ahead of the coarse one, and then a file made right now would seem
    // older than begin_.
    clock_gettime(CLOCK_REALTIME_COARSE, &now);  // as file systems have it
    begin_ = nanoseconds(now);
    struct stat facts {};
    if (geteuid() != 0) return;
    const fs::path there = whatIsThere(directory);
    std::error_code failed;
    // For "/home/u/a/b" with only /home/u there, this is "a/b", and made_ becomes /home/u/a, the
    // topmost folder to hand over later.
    const fs::path missing = fs::absolute(directory, failed).lexically_relative(there);
    if (!failed && !missing.empty() && missing != "." && stat(there.c_str(), &facts) == 0 &&
        facts.st_uid != 0 && isTrusted(facts.st_uid)) {
        made_ = there / *missing.begin();
        owner_ = facts.st_uid;
        group_ = facts.st_gid;
        return;
    }
    Descriptor folder = LinuxPath(directory, Folder::Links::trusted).openFolder();
    if (!folder.open() || fstat(folder.number(), &facts) != 0 || facts.st_uid == 0 ||
        !isTrusted(facts.st_uid))
        return;
    owner_ = facts.st_uid;
    group_ = facts.st_gid;
    top_ = std::move(folder);
}

LeftToOwner::~LeftToOwner() {
    struct stat facts {};
    // The folder may have been made since the constructor ran. A link in its place is refused, as
    // it could lead to something elsewhere.
    if (!made_.empty()) top_ = LinuxPath(made_, Folder::Links::refuse).openFolder();
    if (!made_.empty() && top_.open() && fstat(top_.number(), &facts) == 0 && facts.st_uid == 0)
        (void)!fchownat(top_.number(), "", owner_, group_, AT_EMPTY_PATH);
    if (top_.open()) give(top_);
}

// Names may be changed for others at any moment: each object is opened, looked at, and given as it was
// opened.
void LeftToOwner::give(const Descriptor& folder) const {
    std::error_code unreadable;
    for (const std::string& name : namesIn(folder.path(), unreadable)) {
        const Descriptor object(openat(folder.number(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        struct statx facts {};
        if (!object.open() ||
            statx(object.number(), "", AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &facts) != 0 ||
            facts.stx_attributes & STATX_ATTR_MOUNT_ROOT)
            continue;
        // A file with another name elsewhere is not only in here, and an older one may have been moved in.
        const bool isFolder = S_ISDIR(facts.stx_mode);
        const bool isNew = !(facts.stx_mask & STATX_BTIME) || nanoseconds(facts.stx_btime) >= begin_;
        if (facts.stx_uid == 0 && isNew && (isFolder || facts.stx_nlink == 1))
            (void)!fchownat(object.number(), "", owner_, group_, AT_EMPTY_PATH);
        if (!isFolder) continue;
        // An O_PATH descriptor cannot be listed, so the folder is opened again through it. It is
        // entered even if it was not given itself, as an older folder may hold new files.
        const Descriptor inside(openat(object.number(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (inside.open()) give(inside);
    }
}

BorrowedHome::BorrowedHome(const std::string& original) {
    std::error_code failed;
    std::string room = (fs::temp_directory_path(failed) / "zar-home.XXXXXX").string();
    // mkdtemp() replaces the X's in the name and makes the folder for this user alone. On failure
    // directory_ stays empty, nothing is copied, and the destructor removes nothing.
    if (failed || !mkdtemp(room.data())) return;
    directory_ = room;
    // Copies regular files of one folder without going deeper; one that cannot be read is left out
    // and the rest go on.
    const auto copy = [&](const fs::path& from, const fs::path& to) {
        std::error_code missing;
        for (fs::directory_iterator entry(from, missing), end; !missing && entry != end;
             entry.increment(missing)) {
            std::error_code unreadable;
            if (entry->is_regular_file(unreadable) && entry->file_size(unreadable) <= largestCopy)
                fs::copy_file(entry->path(), to / entry->path().filename(), unreadable);
        }
    };
    // copy() makes no folders, so this one has to exist first.
    fs::create_directory(fs::path(room) / "machine", failed);
    copy(original, room);
    copy(fs::path(original) / "machine", fs::path(room) / "machine");
}

BorrowedHome::~BorrowedHome() {
    std::error_code failed;
    if (!directory_.empty()) fs::remove_all(directory_, failed);
}

}  // namespace zar
