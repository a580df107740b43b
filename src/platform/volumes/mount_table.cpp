/*
 * Answers questions about mounts from the text of mountinfo: forEachLine fetches it, read turns a
 * line into a Line, and callbacks pick out what they need. For an open object, statx gives the id
 * of its mount and the line with that id is taken, because several mounts may share one place.
 * Other questions compare directories as text, in which the root is the empty string and no
 * directory ends in a slash. areSomeLeftToUsers keeps its answer between calls, until poll reports
 * that the table has changed.
 */
#include "platform/volumes/mount_table.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <utility>

#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/text/digits.h"
#include "platform/text/parts.h"
#include "platform/volumes/mount_options.h"
#include "platform/volumes/mounts.h"
#include "platform/volumes/private_mounts.h"

namespace zar {
namespace {

std::string withoutSlash(std::string path) {
    while (!path.empty() && path.back() == '/') path.pop_back();
    return path;
}

struct Line {
    MountedFileSystem mount;
    std::uint64_t id = 0;
    // Points into the text that forEachLine holds, so whoever wants it after the callback has to
    // copy it.
    std::string_view options;
    bool isUsers = false;   // a program of an ordinary user serves it
    bool isForAll = false;  // else for him alone: root gets no answer, either
    uid_t user = 0;
    bool isPrivate = true;  // it changes for nobody else, and hears of nobody
};

// "36 35 98:0 /root /directory rw,noatime shared:1 - ext4 /dev/sda1 rw,errors=continue"
bool read(std::string_view text, Line& line) {
    // The example gives eleven words, with the dash at index 7. From index 6 up to the dash stands
    // a varying number of optional ones, so type, source and the file system's options are counted
    // from the dash.
    std::vector<std::string_view> words;
    while (!text.empty()) words.push_back(takePart(text, ' '));
    const auto dash = std::find(words.begin(), words.end(), "-");
    // Without a dash the distance is 0. What passes has dash[1] to dash[3], which are used below.
    if (words.size() < 7 || words.end() - dash < 4) return false;
    line.id = std::strtoull(std::string(words[0]).c_str(), nullptr, 10);
    line.isPrivate = std::none_of(words.begin() + 6, dash, [](std::string_view word) {
        return word.starts_with("shared:") || word.starts_with("master:");
    });
    line.mount.device = words[2];
    line.mount.root = withoutSlash(wordOfMounts(words[3]));
    line.mount.directory = withoutSlash(wordOfMounts(words[4]));
    line.options = words[5];
    line.mount.type = dash[1];
    line.mount.source = wordOfMounts(dash[2]);
    constexpr std::string_view user = "user_id=";
    // FUSE names the user here, as in "user_id=1000". Where that is missing, or is 0 for root, the
    // line does not count as an ordinary user's.
    const std::size_t server = dash[3].find(user);
    line.user = server == dash[3].npos ? 0 : leadingNumber<uid_t>(dash[3].substr(server + user.size()));
    line.isUsers = line.mount.type.starts_with("fuse") && line.user != 0;
    line.isForAll = dash[3].find("allow_other") != dash[3].npos;
    // These options belong to the file system. A mount that is read-only by itself has its "ro" in
    // words[5], and the same file system may be written to at another place.
    line.mount.readOnly = dash[3] == "ro" || dash[3].starts_with("ro,");
    return true;
}

std::uint64_t mountIdOf(const std::string& path) {
    struct statx facts;
    const char* name = path.empty() ? "/" : path.c_str();
    if (statx(AT_FDCWD, name, AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC, STATX_MNT_ID, &facts) != 0) return 0;
    // A kernel that does not know this field leaves its bit out of the mask. 0 stands for that, as
    // for a failure.
    return facts.stx_mask & STATX_MNT_ID ? facts.stx_mnt_id : 0;
}

// Each line of the table that can be read.
void forEachLine(auto take, const std::string& process = "self") {
    std::string table;
    // If the table can't be read there are no calls, and the callers answer with what they began
    // with.
    if (readWholeFile("/proc/" + process + "/mountinfo", table) != 0) return;
    for (std::string_view rest = table; !rest.empty();) {
        Line line;
        if (read(takePart(rest, '\n'), line)) take(line);
    }
}

// Nobody has named it.
bool isLeftForAll(const Line& line) {
    Machine* const machine = line.isUsers && line.isForAll ? current<Machine>() : nullptr;
    return line.isUsers && line.isForAll && !(machine && machine->mounts().knows(line.mount.directory));
}

}  // namespace

std::string wordOfMounts(std::string_view text) {
    std::string out;
    const auto isOctal = [](char c) { return c >= '0' && c <= '7'; };
    for (std::size_t i = 0; i < text.size(); ++i) {
        // "\040" gives 0 * 64 + 4 * 8 + 0 = 32, a blank. A backslash without three octal digits
        // behind it stays as it is.
        const bool escaped = text[i] == '\\' && i + 3 < text.size() && isOctal(text[i + 1]) &&
                             isOctal(text[i + 2]) && isOctal(text[i + 3]);
        out += escaped
                   ? static_cast<char>((text[i + 1] - '0') * 64 + (text[i + 2] - '0') * 8 + text[i + 3] - '0')
                   : text[i];
        if (escaped) i += 3;
    }
    return out;
}

bool isBelow(std::string_view path, std::string_view directory) {
    // "/home2" begins with "/home" but has '2' behind it instead of a slash, so it is not below
    // it. For an empty directory that character is the first one of the path.
    return path.starts_with(directory) && (path.size() == directory.size() || path[directory.size()] == '/');
}

std::string pathInside(const MountedFileSystem& mount, std::string_view path) {
    // With the root "/@home" at "/home", the path "/home/a" becomes "/@home/a".
    return mount.root + std::string(path.substr(std::min(mount.directory.size(), path.size())));
}

std::vector<MountedFileSystem> mountsOf(std::string_view directory) {
    while (!directory.empty() && directory.back() == '/') directory.remove_suffix(1);
    const std::uint64_t holder = mountIdOf(std::string(directory));
    std::vector<MountedFileSystem> found;
    forEachLine([&](Line& line) {
        const bool below =
            line.mount.directory.size() > directory.size() && isBelow(line.mount.directory, directory);
        // statx at a path meets the mount on top there, so a line with another id is covered and
        // falls out. The holder is found by id alone, since its directory may lie above the one
        // asked for.
        if (line.id == holder || (below && mountIdOf(line.mount.directory) == line.id))
            found.push_back(std::move(line.mount));
    });
    // What is mounted on another has the longer directory, so length puts it behind. The holder's
    // directory is the one asked for or one above, which brings it to the front.
    std::ranges::stable_sort(found, {},
                             [](const MountedFileSystem& mount) { return mount.directory.size(); });
    return found;
}

bool isMountedInItself(const std::string& directory) {
    const std::vector<MountedFileSystem> mounts = mountsOfProcess("self");
    const MountedFileSystem* const here = holderOf(directory, mounts);
    const MountedFileSystem* const above =
        holderOf(std::string_view(directory).substr(0, directory.rfind('/')), mounts);
    // With "/" bound to "/mnt" both roots are "" and "/mnt" lies below "", so the answer is yes.
    // With "/srv" bound there, the folder is "/mnt" in the file system, which is not below "/srv":
    // no.
    return here && above && here != above && here->device == above->device &&
           isBelow(here->root, above->root) && isBelow(pathInside(*above, directory), here->root);
}

std::vector<MountedFileSystem> mountsOfProcess(const std::string& process) {
    std::vector<MountedFileSystem> found;
    forEachLine([&](Line& line) { found.push_back(std::move(line.mount)); }, process);
    return found;
}

// A thread can have mounts of its own, and "self" would show those of the main thread. Sources
// such as "tmpfs" have no slash in front and drop out.
std::vector<std::string> privateMountsOfDisks() {
    std::vector<std::string> found;
    forEachLine(
        [&](const Line& line) {
            if (line.isPrivate && line.mount.source.starts_with('/')) found.push_back(line.mount.directory);
        },
        "thread-self");
    return found;
}

std::string optionsOf(const MountedFileSystem& mount) {
    // A MountedFileSystem carries no id, so directory and device number have to find its line. It
    // stays empty when there is none.
    std::string options;
    forEachLine([&](const Line& line) {  // the last one covers the others
        if (line.mount.directory == mount.directory && line.mount.device == mount.device)
            options = line.options;
    });
    return options;
}

std::optional<uid_t> userServing(int object) {
    constexpr decltype(statfs::f_type) fuse = 0x65735546;
    constexpr uid_t nobody = 65534;
    struct statfs kind {};
    struct statx facts {};
    if (fstatfs(object, &kind) == 0 && kind.f_type != fuse) return std::nullopt;  // it may refuse to answer
    uid_t user = nobody;  // of one that is mounted here no longer
    if (statx(object, "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, 0, &facts) == 0)
        forEachLine([&](const Line& line) {
            if (line.id == facts.stx_mnt_id) user = line.user;
        });
    // Disks, and FUSE served by root, have user 0 in their lines. If statx fails or no line has
    // the id, 65534 remains, so what can't be found counts as served by somebody.
    return user == 0 ? std::nullopt : std::optional(user);
}

const MountedFileSystem* holderOf(std::string_view path, const std::vector<MountedFileSystem>& mounts) {
    // The longest directory that contains the path wins. The result points into `mounts` and must
    // not outlive it.
    const MountedFileSystem* holder = nullptr;  // the last one that is mounted at a place covers the others
    for (const MountedFileSystem& mount : mounts)
        if (isBelow(path, mount.directory) && (!holder || mount.directory.size() >= holder->directory.size()))
            holder = &mount;
    return holder;
}

bool mayNotAnswer(std::string_view path) {
    // These are beginnings, so "nfs4" and "fuse.sshfs" match too. The path is compared as text and
    // not looked up, so links in it are not followed.
    constexpr std::string_view served[] = {"fuse", "nfs", "cifs", "smb", "9p", "ceph", "afs"};
    const std::vector<MountedFileSystem> mounts = mountsOfProcess("self");
    const MountedFileSystem* const holder = holderOf(path, mounts);
    return holder &&
           std::ranges::any_of(served, [&](std::string_view type) { return holder->type.starts_with(type); });
}

std::optional<MountedFileSystem> mountOf(int object) {
    struct statx facts {};
    std::optional<MountedFileSystem> found;
    if (statx(object, "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, 0, &facts) == 0)
        forEachLine([&](Line& line) {
            if (line.id == facts.stx_mnt_id) found = std::move(line.mount);
        });
    return found;
}

bool isServedByUser(std::uint64_t mount) {
    // Looks for proof of the opposite, a line with this id that no ordinary user serves. Without
    // such a line, also when the table can't be read, the answer is yes.
    bool isOthers = false;
    forEachLine([&](const Line& line) { isOthers = isOthers || (line.id == mount && !line.isUsers); });
    return !isOthers;
}

bool isLeftToUser(int directory, const char* name) {
    struct statx facts;
    constexpr int how = AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC;
    // Who asks for nothing is told what the system itself knows.
    if (statx(directory, name, how, 0, &facts) != 0 || !(facts.stx_attributes & STATX_ATTR_MOUNT_ROOT))
        return false;
    bool found = false;
    // A mount for its user alone counts even when it has been named, one for everybody just while
    // it has not.
    forEachLine([&](const Line& line) {
        found |= line.id == facts.stx_mnt_id && line.isUsers && (!line.isForAll || isLeftForAll(line));
    });
    return found;
}

std::optional<uid_t> whoseAloneIs(std::string_view directory) {
    std::optional<uid_t> user;
    forEachLine([&](const Line& line) {
        if (line.mount.directory == directory && line.isUsers && !line.isForAll) user = line.user;
    });
    return user;
}

std::vector<MountOfUser> mountsLeftToUsers() {
    std::vector<MountOfUser> found;
    // The device "0:57" gives "57", since FUSE numbers its connections by the minor part.
    forEachLine([&](const Line& line) {
        if (isLeftForAll(line))
            found.push_back(
                {line.mount.directory, line.mount.device.substr(line.mount.device.find(':') + 1)});
    });
    return found;
}

Descriptor withoutMounts(int directory) {
    // Without AT_RECURSIVE the copy consists of this one mount, so the folders beneath other
    // mounts show their own content in it.
    return Descriptor(static_cast<int>(
        syscall(SYS_open_tree, directory, "", AT_EMPTY_PATH | OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC)));
}

// All threads at once ask this for each file.
bool areSomeLeftToUsers() {
    static std::mutex mutex;
    static Descriptor table;  // tells once when something is mounted
    static std::atomic<bool> isKnown = false, found = false;
    // A child may have mounts of its own.
    static const bool asksAnew = pthread_atfork(nullptr, nullptr, [] {
                                     // The inherited descriptor would go on telling of the
                                     // parent's mounts.
                                     table = Descriptor();
                                     isKnown = false;
                                 }) == 0;
    const auto hasChanged = [] {
        pollfd change{table.number(), POLLPRI, 0};
        // An open table reports a change once, so whoever sees it here has to read anew. A failing
        // poll counts as a change.
        return poll(&change, 1, 0) != 0;
    };
    // The user is asked for at each call and not kept, since a process can change it.
    if (isKnown && !hasChanged()) return found && geteuid() == 0;
    // Cleared before waiting for the lock, so that other threads come here too instead of using
    // the old answer.
    isKnown = false;
    const std::lock_guard lock(mutex);
    // Opened before the lines are read: a mount that comes in between is then reported to the next
    // call.
    if (!table.open()) table = Descriptor(::open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC));
    bool isOne = false;
    // Named ones count here as well; isLeftToUser draws the finer line for a single directory.
    forEachLine([&](const Line& line) { isOne |= line.isUsers && line.isForAll; });
    found = isOne;
    // Without the handler for forks nothing is kept, and each call reads the table.
    isKnown = asksAnew;
    return isOne && geteuid() == 0;
}

std::uint64_t diskOf(const std::string& path) {
    struct stat facts {};
    return stat(path.c_str(), &facts) == 0 ? facts.st_dev : 0;
}

std::string deviceMountedAt(const std::string& directory) {
    std::error_code error;
    // The table has real paths, so links are resolved first. For a folder that is no mount, the
    // front of mountsOf is the mount above it, whose directory differs, and the answer is empty.
    std::string whole = std::filesystem::canonical(directory, error).string();
    if (whole == "/") whole.clear();
    const std::vector<MountedFileSystem> mounts = error ? std::vector<MountedFileSystem>() : mountsOf(whole);
    const bool isMounted = !mounts.empty() && mounts.front().directory == whole;
    return isMounted && mounts.front().source.starts_with("/dev/") ? mounts.front().source : std::string();
}

std::optional<MountedFileSystem> mountOfDevice(std::uint64_t number) {
    // btrfs has a number such as 0:57 in the table, not that of its disk, so the node that the
    // source names is asked. Of several places the shortest directory comes first.
    for (MountedFileSystem& mount : mountsOf("")) {
        struct stat facts;
        if (mount.source.starts_with('/') && stat(mount.source.c_str(), &facts) == 0 &&
            S_ISBLK(facts.st_mode) && facts.st_rdev == number)
            return std::move(mount);
    }
    return std::nullopt;
}

std::string folderOfDevice(const std::string& device) {
    struct stat facts;
    if (stat(device.c_str(), &facts) != 0 || !S_ISBLK(facts.st_mode)) return {};
    const std::optional<MountedFileSystem> mount = mountOfDevice(facts.st_rdev);
    // The root is "" in the table and has to become "/" here, where empty means not mounted.
    return !mount ? std::string() : mount->directory.empty() ? "/" : mount->directory;
}

}  // namespace zar
