/*
 * Tells from /proc which files programs hold open. openFiles() narrows the list of ProgramsNow to
 * ordinary files that are still the ones at their paths and that this process doesn't have open;
 * isOpenInOwnPrograms() looks anew at each call and compares paths alone.
 */
#include "platform/snapshots/open_files.h"

#include <fcntl.h>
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

std::vector<std::string> openFiles(const Wanted& wanted, ProgramsNow& programs) {
    // Device and inode together name a file, so one that is open here under another name is
    // recognised too.
    std::set<std::pair<dev_t, ino_t>> own;
    for (const auto& [link, path] : openFilesOf("self")) {
        struct stat facts;
        if (stat(link.c_str(), &facts) == 0) own.emplace(facts.st_dev, facts.st_ino);
    }
    std::vector<std::string> found;
    for (const auto& [link, path] : programs.openFiles()) {
        if (!isBelow(path, wanted.directory) || !wanted.includes(path)) continue;
        // The path may have been given to another file since it was opened, so what lies there
        // must have the inode and device of what the link leads to.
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
        // A process that has ended meanwhile fails here and counts as having nothing open.
        if (process == self || stat(("/proc/" + process).c_str(), &facts) != 0 || facts.st_uid != geteuid())
            return false;
        return std::ranges::count(openFilesOf(process), path, &ProgramsNow::OpenFile::path) > 0;
    });
}

}  // namespace zar
