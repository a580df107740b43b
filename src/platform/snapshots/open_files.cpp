#include "platform/snapshots/open_files.h"

#include <dirent.h>
#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <set>
#include <utility>

#include "platform/files/descriptor.h"
#include "platform/processes/each_program.h"
#include "platform/snapshots/their_files.h"

namespace zar {
namespace {

using FileId = std::pair<dev_t, ino_t>;

template <class Take>
void forEachName(int directory, Take take) {
    DIR* const list = fdopendir(directory);
    if (!list) {
        ::close(directory);
        return;
    }
    while (const dirent* entry = readdir(list))
        if (entry->d_name[0] >= '0' && entry->d_name[0] <= '9') take(entry->d_name);
    closedir(list);
}

int openDirectory(int from, const char* name) {
    return openat(from, name, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
}

template <class Take>
void forEachOpenFile(const std::string& process, Take take) {
    const int files = openDirectory(AT_FDCWD, ("/proc/" + process + "/fd").c_str());
    if (files < 0) return;
    forEachName(files, [&](const char* name) {
        char path[PATH_MAX];
        const ssize_t length = readlinkat(files, name, path, sizeof path);
        if (length > 0 && path[0] == '/')
            take(files, name, std::string_view(path, static_cast<std::size_t>(length)));
    });
}

}  // namespace

std::vector<std::string> openFiles(const Wanted& wanted, ProgramsNow& programs) {
    std::set<FileId> own;
    forEachOpenFile("self", [&](int files, const char* name, std::string_view) {
        struct stat facts;
        if (fstatat(files, name, &facts, 0) == 0) own.emplace(facts.st_dev, facts.st_ino);
    });
    std::vector<std::string> found;
    for (const auto& [link, path] : programs.openFiles()) {
        if (!isBelow(path, wanted.directory) || !wanted.includes(path)) continue;
        const Descriptor there = lookFor(path);
        struct stat here;
        struct statx its;
        if (there.open() && fstat(there.number(), &here) == 0 && S_ISREG(here.st_mode) &&
            statx(AT_FDCWD, link.c_str(), AT_STATX_DONT_SYNC, STATX_INO, &its) == 0 &&
            its.stx_ino == here.st_ino && makedev(its.stx_dev_major, its.stx_dev_minor) == here.st_dev &&
            !own.contains({here.st_dev, here.st_ino}))
            found.push_back(path);
    }
    std::ranges::sort(found);
    found.erase(std::ranges::unique(found).begin(), found.end());
    return found;
}

bool isOpenInOwnPrograms(std::string_view path) {
    const std::string self = std::to_string(getpid());
    return std::ranges::any_of(runningPrograms(), [&](const std::string& process) {
        struct stat facts;
        if (process == self || stat(("/proc/" + process).c_str(), &facts) != 0 || facts.st_uid != geteuid())
            return false;
        bool isOpen = false;
        forEachOpenFile(process, [&](int, const char*, std::string_view its) { isOpen |= its == path; });
        return isOpen;
    });
}

}  // namespace zar
