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
bool lookAtFolderOf(HANDLE object, std::u16string_view name, struct stat& facts) {
    const DiskFile* const made = objectOf<DiskFile>(object);
    if (made && made->birthplace()) return fstat(made->birthplace()->directory.number(), &facts) == 0;
    if (made && S_ISDIR(made->type())) return fstatat(made->descriptor(), "..", &facts, 0) == 0;
    const LinuxPath path(std::u16string(name) + u'\\');
    return !path.error() && stat(path.c_str(), &facts) == 0;
}

}  // namespace

// Without a folder that is right only one is that nobody else can open.
void WatchedFolders::know(std::u16string_view name, HANDLE folder) {
    Facts known{0, 0, geteuid(), getegid(), 0};
    if (folder) {
        const OpenFile* const opened = openFile(folder);
        struct stat facts {};
        if (!opened || fstat(opened->descriptor(), &facts) != 0 || !S_ISDIR(facts.st_mode)) return;
        known = {facts.st_dev, facts.st_ino, facts.st_uid, facts.st_gid, facts.st_mode};
    }
    const std::lock_guard lock(mutex_);
    folders_.insert_or_assign(keyOf(name), known);
}

bool WatchedFolders::isRightFor(std::u16string_view name, HANDLE file) {
    struct stat now {};
    if (!lookAtFolderOf(file, name, now)) return true;  // the file tells why
    const std::lock_guard lock(mutex_);
    const auto [found, isFirst] =
        folders_.try_emplace(keyOf(name), Facts{now.st_dev, now.st_ino, now.st_uid, now.st_gid, now.st_mode});
    const Facts& known = found->second;
    if (isFirst || (known.number == now.st_ino && known.device == now.st_dev)) return true;
    // Its owner may have made it anew, and not every file system keeps to its numbers.
    const bool isOfGroup = now.st_gid == known.group || !(now.st_mode & S_IRWXG);
    return (now.st_uid == known.owner || now.st_uid == geteuid()) && isOfGroup &&
           !(now.st_mode & (S_IRWXG | S_IRWXO) & ~known.mode);
}

bool isEmptyFolder(HANDLE folder) {
    const OpenFile* const opened = openFile(folder);
    const int copy =
        opened ? openat(opened->descriptor(), ".", O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC) : -1;
    const std::unique_ptr<DIR, int (*)(DIR*)> inside(copy < 0 ? nullptr : fdopendir(copy), &closedir);
    if (!inside) return false;
    while (const dirent* const entry = readdir(inside.get()))
        if (const std::string_view name = entry->d_name; name != "." && name != "..") return false;
    return true;
}

}  // namespace zar
