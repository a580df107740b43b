/*
 * Turns the kernel's changes, told by handles of directories and files, into the sorted paths in
 * one folder that have to be looked at again. watchedFolder() pairs the mounted file systems with
 * their watch numbers, writableFiles() finds files that may change silently, and changedPaths()
 * runs one Search over what they and the caller bring. Search resolves handles through one Handles
 * for each mounted part, adds the paths it learns, and counts the names it met of each changed
 * file. If a file has more links than that, it walks the folder for the others. Inside, the root
 * directory is the empty string.
 */
#include "platform/changes/changed_paths.h"

#include <dirent.h>
#include <fcntl.h>
#include <limits.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <list>
#include <map>
#include <memory>
#include <set>
#include <unordered_map>

#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/processes/each_program.h"
#include "platform/snapshots/programs_now.h"
#include "platform/volumes/disks/block_device.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/mounts.h"

namespace zar {
namespace {

// Built at the first call and kept until the process ends.
const PathMap& commonMap() {
    static const PathMap map;
    return map;
}

// The root becomes empty so that appending a slash and a name gives /srv and not //srv.
std::string realPath(const std::string& path) {
    const std::unique_ptr<char, void (*)(void*)> real(realpath(path.empty() ? "/" : path.c_str(), nullptr),
                                                      free);
    std::string found = real ? real.get() : "";
    return found == "/" ? std::string() : found;
}

// The answer may point into the argument, so the string has to outlive its use.
const char* orRoot(const std::string& directory) {
    return directory.empty() ? "/" : directory.c_str();
}

using FileId = std::pair<dev_t, ino_t>;

FileId idOf(const struct stat& facts) {
    return {facts.st_dev, facts.st_ino};
}

// A name is one, by however many mounts it can be seen.
using NameInFolder = std::pair<FileId, std::string>;

// For /srv/a this looks at /srv/ and answers its id with the name a. The slash stays in the
// substring, so that /a looks at / and not at an empty path.
NameInFolder nameInFolder(const std::string& path) {
    const std::size_t slash = path.rfind('/');
    struct stat folder {};
    static_cast<void>(stat(path.substr(0, slash + 1).c_str(), &folder));
    return {idOf(folder), path.substr(slash + 1)};
}

// What a kernel's handle means, in one mounted file system.
class Handles {
public:
    // open_by_handle_at() looks a handle up in the file system that this descriptor belongs to, so
    // each file system needs a Handles of its own.
    explicit Handles(const std::string& mountedAt)
        : mount_(::open(orRoot(mountedAt), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {}

    // False when it is gone.
    bool facts(const std::string& handle, struct stat& facts) const {
        const Descriptor object = open(handle);
        return object.open() && fstat(object.number(), &facts) == 0;
    }

    // Where a directory is; null when it is gone, or can't be reached from here.
    const std::string* pathOf(const std::string& handle) {
        // Failures are kept as well: a directory that is gone is looked up once. The pointer that
        // is returned stays good while others are added, since an unordered_map doesn't move its
        // elements.
        const auto [known, isNew] = paths_.try_emplace(handle);
        if (isNew) known->second = findPath(handle);
        return known->second ? &*known->second : nullptr;
    }

private:
    Descriptor open(const std::string& handle) const {
        // The bytes of a string need not be aligned for a file_handle, hence the copy. A handle
        // shorter than the header or longer than the buffer opens nothing.
        alignas(file_handle) char copy[sizeof(file_handle) + MAX_HANDLE_SZ];
        if (handle.size() < sizeof(file_handle) || handle.size() > sizeof copy) return {};
        std::memcpy(copy, handle.data(), handle.size());
        return Descriptor(
            open_by_handle_at(mount_.number(), reinterpret_cast<file_handle*>(copy), O_PATH | O_CLOEXEC));
    }

    std::optional<std::string> findPath(const std::string& handle) const {
        const Descriptor directory = open(handle);
        char path[PATH_MAX];
        const ssize_t length = directory.open() ? readlink(directory.path().c_str(), path, sizeof path) : -1;
        if (length <= 0 || path[0] != '/') return std::nullopt;
        // readlink() writes no terminator: only the length tells where the text ends.
        std::string found(path, static_cast<std::size_t>(length));
        // The text alone proves nothing: another directory may lie at that path by now, or none.
        // Only a path that leads to the same device and inode is answered.
        struct stat its, here;
        if (fstat(directory.number(), &its) != 0 || lstat(found.c_str(), &here) != 0 ||
            idOf(its) != idOf(here))
            return std::nullopt;
        return found == "/" ? std::string() : std::move(found);
    }

    const Descriptor mount_;
    std::unordered_map<std::string, std::optional<std::string>> paths_;
};

class Search {
public:
    explicit Search(const WatchedFolder& folder) : folder_(folder) {}

    // The order matters. Changes and writable files first fill named_, changed_ and linked_;
    // findOtherNames() then compares these counts, which would ask for needless walks if names
    // were still to come.
    std::vector<ChangedPath> run(const WatchedFolder& before, std::span<const FileChange> changes,
                                 std::span<const WritableFile> writable) {
        // A list builds each Handles in place and never moves it. They are kept beyond the loop
        // because takeWritable() tries them all.
        std::list<Handles> all;
        for (const WatchedFolder::Part& part : folder_.parts) {
            Handles& handles = all.emplace_back(part.directory);
            const auto take = [&](bool withoutName) {
                for (const FileChange& change : changes)
                    if (change.fileSystem == part.fileSystem && change.directory.empty() == withoutName)
                        this->take(change, handles);
            };
            take(true);  // whose names matter
            take(false);
        }
        for (const WritableFile& file : writable) takeWritable(file, all);
        findOtherNames();
        // Once in each direction: the first call finds what was mounted since, the second what was
        // unmounted.
        addUnknownParts(folder_, before);
        addUnknownParts(before, folder_);

        std::vector<ChangedPath> paths;
        for (const auto& [path, withAllBelow] : found_)
            paths.push_back({commonMap().toWindows(orRoot(path)), withAllBelow});
        return paths;
    }

private:
    bool isInside(const std::string& path) const { return isBelow(path, folder_.path); }

    // Everything outside the folder is dropped here, so callers needn't check. A path that was
    // once added with all below it stays so when it is added again without.
    void add(const std::string& path, bool withAllBelow) {
        if (isInside(path)) found_[path] |= withAllBelow;
    }

    // A change gives found_ a path if it concerns the folder, named_ a name if that still leads to
    // a file, and changed_ or linked_ the file if it may have to be found by other names. When the
    // directory is gone, only the file's handle is left to go by.
    void take(const FileChange& change, Handles& handles) {
        const std::string* const directory =
            change.directory.empty() ? nullptr : handles.pathOf(change.directory);
        if (directory && change.name.empty())
            return add(*directory, true);  // perhaps it can be read only now
        const std::string path = directory ? *directory + '/' + change.name : std::string();
        struct stat now;
        if (directory && !isInside(path) && !isInside(*directory)) {
            // Elsewhere only files matter that have other names.
            if (change.isDirectory || change.file.empty() || !handles.facts(change.file, now)) return;
            // A single name outside can't lead into the folder. It is still counted if a change
            // without a name has put the file into changed_: one name met of one link then saves
            // the walk. That is why run() takes changes without names first.
            if (now.st_nlink == 1 && !changed_.contains(idOf(now))) return;
        } else if (directory) {
            add(path, change.named || change.isDirectory);
            if (change.named) add(*directory, false);  // its own time has changed
        }
        if (change.isDirectory || change.file.empty()) return;
        // The name counts for what it leads to now, which may be another file than the one the
        // change was about.
        if (directory && lstat(path.c_str(), &now) == 0 && !S_ISDIR(now.st_mode))
            named_[idOf(now)].insert(nameInFolder(path));
        // From here on it is the file behind the handle, not the one at the path. Its link count
        // is the present one.
        if (!change.contents || !handles.facts(change.file, now) || S_ISDIR(now.st_mode)) return;
        // The only name was told with the change. If it is gone, the file has moved, which tells the new one.
        if (!change.directory.empty() && now.st_nlink == 1) return;
        (change.onlyLinks && now.st_nlink > 1 ? linked_ : changed_)[idOf(now)] = now.st_nlink;
    }

    // A part is unknown if its number is 0 or if the other side has no part with the same
    // directory and number. A file system mounted anew at the same place, 3 before and 5 now,
    // differs in both calls, yet found_ holds its path once. The first part may be mounted above
    // the folder, where add() drops it; WatchedFolder::continues() is what compares that one.
    void addUnknownParts(const WatchedFolder& folder, const WatchedFolder& other) {
        for (const WatchedFolder::Part& part : folder.parts)
            if (part.fileSystem == 0 || std::ranges::find(other.parts, part) == other.parts.end())
                add(part.directory, true);
    }

    // The file counts as changed whether or not a name of it is found here, so that
    // findOtherNames() looks for those still missing.
    void takeWritable(const WritableFile& file, std::list<Handles>& all) {
        const FileId id = idOf(file.facts);
        // A path is taken only if it leads to this very file at the moment.
        const auto takeName = [&](const std::string& path) {
            struct stat here;
            if (lstat(path.c_str(), &here) != 0 || idOf(here) != id) return;
            add(path, false);
            named_[id].insert(nameInFolder(path));
        };
        if (file.directory.empty()) takeName(file.path);
        // Nothing tells which file system the handle is from, so each is tried. If a wrong one
        // resolves it to some directory, takeName() refuses what it finds there.
        for (Handles& handles : all)
            if (const std::string* const directory =
                    file.directory.empty() ? nullptr : handles.pathOf(file.directory))
                takeName(*directory + file.path.substr(file.path.rfind('/')));
        changed_[id] = file.facts.st_nlink;
    }

    // Counts names by folder and name, not by path: a file seen through two mounts of one folder
    // is met once, as its link count has it.
    std::size_t namesMet(const FileId& file) const {
        const auto met = named_.find(file);
        return met == named_.end() ? 0 : met->second.size();
    }

    // Changed files that have more names than were met so far.
    void findOtherNames() {
        // A changed file with three links and one name met is wanted. A file in linked_ is wanted
        // only when a single name is missing: if b was added beside a, there are two links and b
        // was met, so a is looked for. With a third name c, 1 + 1 is not 3, and a and b are left
        // alone.
        std::set<FileId> wanted;
        for (const auto& [file, links] : changed_)
            if (namesMet(file) < links) wanted.insert(file);
        // Backups note of a file whether it has several names: the only one before may not know yet.
        for (const auto& [file, links] : linked_)
            if (namesMet(file) + 1 == links) wanted.insert(file);
        if (wanted.empty()) return;
        for (const WatchedFolder::Part& part : folder_.parts) {
            // The first part may begin far above the folder, so its walk starts at the folder
            // itself.
            const std::string& top = &part == &folder_.parts.front() ? folder_.path : part.directory;
            struct stat facts;
            if (stat(orRoot(top), &facts) != 0) continue;
            // An inode number means something only together with its device, so each part gets
            // just its own.
            std::set<ino_t> numbers;
            for (const FileId& file : wanted)
                if (file.first == facts.st_dev) numbers.insert(file.second);
            if (!numbers.empty()) findNames(top, facts.st_dev, numbers);
        }
    }

    // Listing names costs much less than looking at what they lead to.
    void findNames(const std::string& directory, dev_t device, const std::set<ino_t>& wanted) {
        DIR* const list = opendir(orRoot(directory));
        if (!list) return;
        std::vector<std::string> below;
        struct stat facts;
        // A directory of another device is a mount point. It is left alone here, since
        // findOtherNames() begins a walk of its own for each part that has wanted files.
        const bool isHere = fstat(dirfd(list), &facts) == 0 && facts.st_dev == device;
        while (const dirent* entry = isHere ? readdir(list) : nullptr) {
            const std::string_view name = entry->d_name;
            if (name == "." || name == "..") continue;
            // An entry of unknown type is tried both ways: its inode is compared, and opendir()
            // fails later if it is a plain file.
            if (entry->d_type == DT_DIR || entry->d_type == DT_UNKNOWN)
                below.push_back(directory + '/' + entry->d_name);
            if (entry->d_type != DT_DIR && wanted.contains(entry->d_ino))
                add(directory + '/' + entry->d_name, false);
        }
        // Closed before going deeper, so that a deep tree doesn't hold one descriptor for each
        // level.
        closedir(list);
        for (const std::string& next : below) findNames(next, device, wanted);
    }

    const WatchedFolder& folder_;
    std::map<std::string, bool> found_;  // by path: with all below it
    std::map<FileId, std::set<NameInFolder>> named_;
    std::map<FileId, nlink_t> changed_, linked_;  // with the number of their names
};

// Nobody watches file systems that may not answer: there all is looked at.
void add(const std::string& process, std::string path, const struct stat& facts,
         std::vector<WritableFile>& found) {
    if (path.empty() || mayNotAnswer(path)) return;
    struct stat here;
    // The program may have another root or other mounts, so the same path can mean another file
    // here. Only then is the folder's handle needed.
    const bool isHere =
        lstat(path.c_str(), &here) == 0 && here.st_dev == facts.st_dev && here.st_ino == facts.st_ino;
    // For /data/db of process 812 this is /proc/812/root/data: the folder as that program sees it.
    const std::string folder = process + "/root" + path.substr(0, path.rfind('/'));
    found.push_back({std::move(path), facts, isHere ? std::string() : handleOf(folder)});
}

// As the system knows them: somebody's own file system may never answer, and no kill ends the wait.
bool look(const std::string& link, struct stat& facts) {
    struct statx known;
    constexpr unsigned what = STATX_TYPE | STATX_INO | STATX_NLINK;
    if (statx(AT_FDCWD, link.c_str(), AT_STATX_DONT_SYNC, what, &known) != 0) return false;
    // Only device, inode, mode and link count are filled in; size and times stay zero and must not
    // be relied on.
    facts = {};
    facts.st_dev = makedev(known.stx_dev_major, known.stx_dev_minor);
    facts.st_ino = known.stx_ino;
    facts.st_mode = known.stx_mode;
    facts.st_nlink = known.stx_nlink;
    return S_ISREG(facts.st_mode) && facts.st_nlink != 0;
}

// "7f1200000000-7f1200001000 rw-s 00000000 fe:00 1234   /srv/data"
void mappedFiles(const std::string& process, std::vector<WritableFile>& found) {
    std::string maps;
    if (readWholeFile(process + "/maps", maps) != 0) return;
    for (std::size_t at = maps.find(" rw-s "); at != maps.npos; at = maps.find(" rw-s ", at + 1)) {
        // On the first line rfind() finds nothing, and npos + 1 is 0, the start of the text. On a
        // last line without a newline the end is the size.
        const std::size_t start = maps.rfind('\n', at) + 1, end = std::min(maps.find('\n', at), maps.size());
        // The search begins behind the six characters of the match. A mapping without a path finds
        // a slash in a later line or none, both at or behind the end, and is skipped.
        const std::size_t path = maps.find('/', at + 6);
        if (path >= end) continue;
        struct stat facts;  // through the mapping: the name may be gone, or mean another file
        const std::string range = maps.substr(start, maps.find(' ', start) - start);
        if (look(process + "/map_files/" + range, facts))
            add(process, maps.substr(path, end - path), facts, found);
    }
}

}  // namespace

std::vector<ChangedPath> changedPaths(const WatchedFolder& folder, const WatchedFolder& before,
                                      std::span<const FileChange> changes,
                                      std::span<const WritableFile> writable) {
    return Search(folder).run(before, changes, writable);
}

std::u16string commonPathOf(std::u16string_view path) {
    const LinuxPath local(path);
    if (local.error()) return {};
    const std::string real = realPath(std::string(local.view()));
    struct stat facts;
    return stat(orRoot(real), &facts) == 0 ? commonMap().toWindows(orRoot(real)) : std::u16string();
}

std::optional<WatchedFolder> watchedFolder(ChangeWatch& watch, std::u16string_view path, bool begin) {
    const LinuxPath local(path);
    struct stat facts;
    if (local.error() || stat(local.c_str(), &facts) != 0 || !S_ISDIR(facts.st_mode)) return std::nullopt;
    WatchedFolder folder;
    folder.path = realPath(std::string(local.view()));
    // Without a handle, another folder put in this place later couldn't be told from this one.
    folder.identity = handleOf(orRoot(folder.path));
    if (folder.identity.empty()) return std::nullopt;
    for (const MountedFileSystem& mount : mountsOf(folder.path)) {
        const Descriptor top(::open(orRoot(mount.directory), O_PATH | O_DIRECTORY | O_CLOEXEC));
        // If the first file system isn't walked, there is nothing to watch. One further below is
        // merely left out, as walks don't enter it either.
        if (!top.open() || !isWalked(top.number(), fileSystemKind(top.number()), nullptr)) {
            if (folder.parts.empty()) return std::nullopt;
            continue;
        }
        const std::string directory = orRoot(mount.directory);
        // A part that can't be watched is kept with number 0, so that addUnknownParts() reports it
        // whole each time.
        folder.parts.push_back({mount.directory, begin ? watch.watch(directory) : watch.watched(directory)});
    }
    if (folder.parts.empty()) return std::nullopt;
    return folder;
}

std::vector<WritableFile> writableFiles() {
    const std::string self = std::to_string(getpid());
    std::vector<WritableFile> found = ofRunningPrograms([&](const std::string& number) {
        std::vector<WritableFile> its;
        const std::string process = "/proc/" + number;
        if (number == self) return its;
        for (const auto& [link, path] : openFilesOf(number)) {
            struct stat rights, facts;  // the link's tell how the file was opened
            // The rights come from the link itself by lstat(), the facts from the file behind it.
            if (lstat(link.c_str(), &rights) == 0 && rights.st_mode & S_IWUSR && look(link, facts))
                add(process, path, facts, its);
        }
        mappedFiles(process, its);
        return its;
    });
    std::error_code error;
    for (const std::string& name : namesIn("/sys/block", error)) {
        const std::string path = fileOfLoop("/sys/block/" + name);
        struct stat facts;
        // The handle stays empty, so takeWritable() tries the path as it stands.
        if (stat(path.c_str(), &facts) == 0) found.push_back({path, facts, {}});
    }
    return found;
}

}  // namespace zar
