/*
 * Collects the regular files that other programs or loop devices can write to at this moment.
 * writableFiles() goes through each running program's open files and then its shared writable
 * mappings, and last through the loop devices. look() takes the facts from the kernel's link to
 * the file, and add() checks whether the program's path leads to the same file here. If not, the
 * entry also carries a handle of the folder.
 */
#include "platform/changes/written_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>

#include "platform/changes/change_watch.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/processes/each_program.h"
#include "platform/snapshots/programs_now.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

// Nobody watches file systems that may not answer: there all is looked at.
void add(const std::string& process, std::string path, const struct stat& facts,
         std::vector<WritableFile>& found) {
    if (path.empty() || mayNotAnswer(path)) return;
    struct stat here;
    const bool isHere =
        lstat(path.c_str(), &here) == 0 && here.st_dev == facts.st_dev && here.st_ino == facts.st_ino;
    // Made before the path is moved away in the next statement. Going through the program's own
    // root finds the folder even where its mounts differ from ours.
    const std::string folder = process + "/root" + path.substr(0, path.rfind('/'));
    found.push_back({std::move(path), facts, isHere ? std::string() : handleOf(folder)});
}

// As the system knows them: somebody's own file system may never answer, and no kill ends the wait.
bool look(const std::string& link, struct stat& facts) {
    struct statx known;
    constexpr unsigned what = STATX_TYPE | STATX_INO | STATX_NLINK;
    if (statx(AT_FDCWD, link.c_str(), AT_STATX_DONT_SYNC, what, &known) != 0) return false;
    facts = {};
    facts.st_dev = makedev(known.stx_dev_major, known.stx_dev_minor);
    facts.st_ino = known.stx_ino;
    facts.st_mode = known.stx_mode;
    facts.st_nlink = known.stx_nlink;
    // A file without any name left is passed over: no path could lead to it.
    return S_ISREG(facts.st_mode) && facts.st_nlink != 0;
}

// "7f1200000000-7f1200001000 rw-s 00000000 fe:00 1234   /srv/data"
void mappedFiles(const std::string& process, std::vector<WritableFile>& found) {
    std::string maps;
    if (readWholeFile(process + "/maps", maps) != 0) return;
    // Finds mappings that are both writable and shared; private ones never reach the file.
    for (std::size_t at = maps.find(" rw-s "); at != maps.npos; at = maps.find(" rw-s ", at + 1)) {
        const std::size_t start = maps.rfind('\n', at) + 1, end = std::min(maps.find('\n', at), maps.size());
        const std::size_t path = maps.find('/', at + 6);
        if (path >= end) continue;
        struct stat facts;  // through the mapping: the name may be gone, or mean another file
        // The address range at the start of the line is also the name of the link in map_files.
        const std::string range = maps.substr(start, maps.find(' ', start) - start);
        if (look(process + "/map_files/" + range, facts))
            add(process, maps.substr(path, end - path), facts, found);
    }
}

}  // namespace

std::vector<WritableFile> writableFiles() {
    const std::string self = std::to_string(getpid());
    std::vector<WritableFile> found = ofRunningPrograms([&](const std::string& number) {
        std::vector<WritableFile> its;
        const std::string process = "/proc/" + number;
        // The files that this process itself has open are left out.
        if (number == self) return its;
        for (const auto& [link, path] : openFilesOf(number)) {
            struct stat rights, facts;  // the link's tell how the file was opened
            if (lstat(link.c_str(), &rights) == 0 && rights.st_mode & S_IWUSR && look(link, facts))
                add(process, path, facts, its);
        }
        mappedFiles(process, its);
        return its;
    });
    std::error_code error;
    // A loop device without a file has no backing_file to read and is skipped. The newline that
    // ends the text is cut off, as stat() would take it for a part of the name.
    for (const std::string& name : namesIn("/sys/block", error)) {
        std::string path;
        if (!name.starts_with("loop") ||
            readWholeFile("/sys/block/" + name + "/loop/backing_file", path) != 0)
            continue;
        while (path.ends_with('\n')) path.pop_back();
        struct stat facts;
        if (stat(path.c_str(), &facts) == 0) found.push_back({path, facts, {}});
    }
    return found;
}

}  // namespace zar
