/*
 * Judges whether a new object was made in the folder that a restore knows by that name. know
 * stores the folder's numbers, owner, group and mode under a hash of its name; isRightFor compares
 * them with the folder where the object lies, and learns a folder that it meets first. A match is
 * noted at the object's birthplace with the current moment, which spares the next look until know
 * replaces a folder. The mutex guards the table, while the moment is atomic and can be read
 * without it.
 */
#include "platform/files/watched_folders.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <functional>
#include <memory>
#include <string>

#include "platform/files/open_file.h"
#include "platform/names/path_map.h"

namespace zar {
namespace {

std::size_t keyOf(std::u16string_view name) {
    return std::hash<std::u16string_view>()(name);
}

// Where the object is, or will get its name.
bool lookAtFolderOf(const DiskFile* object, std::u16string_view folder, struct stat& facts) {
    if (object && object->birthplace()) return fstat(object->birthplace()->directory.number(), &facts) == 0;
    // ".." of the open folder is its true parent, whatever its name leads to by now.
    if (object && S_ISDIR(object->type())) return fstatat(object->descriptor(), "..", &facts, 0) == 0;
    const LinuxPath path(std::u16string(folder) + u'\\');
    return !path.error() && stat(path.c_str(), &facts) == 0;
}

}  // namespace

// Counted for the whole process, so a moment noted under one WatchedFolders does not match that of
// another.
std::uint64_t WatchedFolders::nextMoment() {
    static std::atomic<std::uint64_t> last{0};
    return ++last;
}

// Without a folder that is right only one is that nobody else can open.
void WatchedFolders::know(std::u16string_view name, HANDLE folder) {
    // Group and others have no bits here, so a folder of mode 0700 can pass later and one of 0755
    // can't.
    Facts known{0, 0, geteuid(), getegid(), 0};
    if (folder) {
        const OpenFile* const opened = openFile(folder);
        struct stat facts {};
        if (!opened || fstat(opened->descriptor(), &facts) != 0 || !S_ISDIR(facts.st_mode)) return;
        known = {facts.st_dev, facts.st_ino, facts.st_uid, facts.st_gid, facts.st_mode};
    }
    const std::lock_guard lock(mutex_);
    const auto [found, isFirst] = folders_.try_emplace(keyOf(name), known);
    if (!isFirst && (found->second.number != known.number || found->second.device != known.device))
        moment_ = nextMoment();
    found->second = known;
}

bool WatchedFolders::isRightFor(std::u16string_view name, HANDLE object) {
    const DiskFile* const made = objectOf<DiskFile>(object);
    const DiskFile::Birthplace* const born = made ? made->birthplace() : nullptr;
    if (born && born->seenAt == moment_) return true;
    struct stat now {};
    const std::u16string_view folder = name.substr(0, name.rfind(u'\\'));
    if (!lookAtFolderOf(made, folder, now)) return true;  // the object tells why
    const std::lock_guard lock(mutex_);
    const auto [found, isFirst] = folders_.try_emplace(
        keyOf(folder), Facts{now.st_dev, now.st_ino, now.st_uid, now.st_gid, now.st_mode});
    const Facts& known = found->second;
    if (isFirst || (known.number == now.st_ino && known.device == now.st_dev)) {
        if (born) born->seenAt = moment_.load();
        return true;
    }
    // Its owner may have made it anew, and not every file system keeps to its numbers.
    const bool isOfGroup = now.st_gid == known.group || !(now.st_mode & S_IRWXG);
    // With a known mode of 0750, one of 0700 adds nothing and passes, while 0755 adds 0005 and
    // fails.
    return (now.st_uid == known.owner || now.st_uid == geteuid()) && isOfGroup &&
           !(now.st_mode & (S_IRWXG | S_IRWXO) & ~known.mode);
}

bool isEmptyFolder(HANDLE folder) {
    const OpenFile* const opened = openFile(folder);
    // Opened anew, so that reading starts at the first entry and closedir leaves the caller's
    // descriptor open.
    const int copy =
        opened ? openat(opened->descriptor(), ".", O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC) : -1;
    const std::unique_ptr<DIR, int (*)(DIR*)> inside(copy < 0 ? nullptr : fdopendir(copy), &closedir);
    if (!inside) return false;
    while (const dirent* const entry = readdir(inside.get()))
        if (const std::string_view name = entry->d_name; name != "." && name != "..") return false;
    return true;
}

}  // namespace zar
