#include "platform/changes/written_files.h"

#include <dirent.h>
#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <string_view>

#include "platform/changes/change_watch.h"
#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/processes/each_program.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

template <class Each>
void forEachNameIn(const std::string& directory, Each each) {
    DIR* const list = opendir(directory.c_str());
    if (!list) return;
    while (const dirent* entry = readdir(list))
        if (entry->d_name[0] != '.') each(dirfd(list), entry->d_name);
    closedir(list);
}

// Nobody watches file systems that may not answer: there all is looked at.
void add(const std::string& process, std::string path, const struct stat& facts,
         std::vector<WritableFile>& found) {
    if (path.empty() || mayNotAnswer(path)) return;
    struct stat here;
    const bool isHere =
        lstat(path.c_str(), &here) == 0 && here.st_dev == facts.st_dev && here.st_ino == facts.st_ino;
    const std::string folder = process + "/root" + path.substr(0, path.rfind('/'));
    found.push_back({std::move(path), facts, isHere ? std::string() : handleOf(folder)});
}

// As the system knows them: somebody's own file system may never answer, and no kill ends the wait.
bool look(int directory, const char* name, struct stat& facts) {
    struct statx known;
    if (statx(directory, name, AT_STATX_DONT_SYNC, STATX_TYPE | STATX_INO | STATX_NLINK, &known) != 0)
        return false;
    facts = {};
    facts.st_dev = makedev(known.stx_dev_major, known.stx_dev_minor);
    facts.st_ino = known.stx_ino;
    facts.st_mode = known.stx_mode;
    facts.st_nlink = known.stx_nlink;
    return S_ISREG(facts.st_mode) && facts.st_nlink != 0;
}

void openedFiles(const std::string& process, std::vector<WritableFile>& found) {
    forEachNameIn(process + "/fd", [&](int files, const char* name) {
        struct stat link, facts;  // the link's rights tell how the file was opened
        if (fstatat(files, name, &link, AT_SYMLINK_NOFOLLOW) != 0 || !(link.st_mode & S_IWUSR) ||
            !look(files, name, facts))
            return;
        char path[PATH_MAX];
        const ssize_t length = readlinkat(files, name, path, sizeof path);
        add(process, {path, static_cast<std::size_t>(std::max<ssize_t>(length, 0))}, facts, found);
    });
}

// "7f1200000000-7f1200001000 rw-s 00000000 fe:00 1234   /srv/data"
void mappedFiles(const std::string& process, std::vector<WritableFile>& found) {
    std::string maps;
    if (readWholeFile(process + "/maps", maps) != 0) return;
    for (std::size_t at = maps.find(" rw-s "); at != maps.npos; at = maps.find(" rw-s ", at + 1)) {
        const std::size_t start = maps.rfind('\n', at) + 1, end = std::min(maps.find('\n', at), maps.size());
        const std::size_t path = maps.find('/', at + 6);
        if (path >= end) continue;
        struct stat facts;  // through the mapping: the name may be gone, or mean another file
        const std::string range = maps.substr(start, maps.find(' ', start) - start);
        if (look(AT_FDCWD, (process + "/map_files/" + range).c_str(), facts))
            add(process, maps.substr(path, end - path), facts, found);
    }
}

}  // namespace

std::vector<WritableFile> writableFiles() {
    const std::string self = std::to_string(getpid());
    std::vector<WritableFile> found = ofRunningPrograms([&](const std::string& number) {
        std::vector<WritableFile> its;
        const std::string process = "/proc/" + number;
        if (number == self) return its;
        openedFiles(process, its);
        mappedFiles(process, its);
        return its;
    });
    forEachNameIn("/sys/block", [&](int, const char* name) {
        std::string path;
        if (!std::string_view(name).starts_with("loop") ||
            readWholeFile(std::string("/sys/block/") + name + "/loop/backing_file", path) != 0)
            return;
        while (path.ends_with('\n')) path.pop_back();
        struct stat facts;
        if (stat(path.c_str(), &facts) == 0) found.push_back({path, facts, {}});
    });
    return found;
}

}  // namespace zar
