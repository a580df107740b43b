/*
 * Recognises disks made here by inode number and time of creation, not by name. rememberNew()
 * keeps such marks in memory for this process, and isExchanged() compares against them. noteMade()
 * writes a lasting note, named by the mark, which isMadeHere() and forgetMade() look up again.
 */
#include "vm/host/disks/made_disks.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <vector>

#include "platform/names/path_map.h"
#include "platform/names/volume_names.h"
#include "vm/host/machines/state_files.h"

namespace zar {
namespace {

// What a file is, by its number and when it was made. Empty for all else.
std::string markOf(int object, const char* path = "") {
    struct statx about {};
    // Without a path the open descriptor itself is examined.
    const int how = *path ? 0 : AT_EMPTY_PATH;
    if (statx(object, path, how, STATX_TYPE | STATX_INO | STATX_BTIME, &about) < 0) return "";
    if (!S_ISREG(about.stx_mode)) return "";
    // Inode 12, made at second 1700000000 and 5 nanoseconds, gives "12-1700000000.5". The time is
    // needed because a number is given out again after a file is deleted.
    return std::to_string(about.stx_ino) + '-' + std::to_string(about.stx_btime.tv_sec) + '.' +
           std::to_string(about.stx_btime.tv_nsec);
}

std::mutex ofNew;
std::map<std::string, std::string> newFiles;  // their marks

bool isOther(const std::string& file, const std::string& mark) {
    const std::lock_guard lock(ofNew);
    const auto made = newFiles.find(file);
    // A file that was never remembered is not called another one; a remembered one that is gone
    // is, as its mark is now empty.
    return made != newFiles.end() && made->second != mark;
}

// Named by what the file is, or by what libvirt knows a volume by.
std::string noteOf(virConnect* connection, const std::string& file) {
    std::string name = markOf(AT_FDCWD, file.c_str());
    if (isOther(file, name)) return "";
    if (name.empty())
        if (const StorageVolume volume(virStorageVolLookupByPath(connection, file.c_str())); volume) {
            const char* const key = virStorageVolGetKey(volume.get());
            name = key ? key : "";
            // A key may be a path, and a slash would lead into other folders: "/dev/vg/disk"
            // becomes "_dev_vg_disk".
            std::ranges::replace(name, '/', '_');
        }
    return name.empty() ? "" : stateFile("made", name);
}

}  // namespace

void rememberNew(const std::string& file, const Descriptor& made) {
    struct stat about {};
    struct statfs system {};
    const std::u16string folder = pathMap().toWindows(std::filesystem::path(file).parent_path().native());
    // What is made on an overlay keeps its number as long as that is mounted.
    const bool isLasting = (fstatfs(made.number(), &system) == 0 && system.f_type == OVERLAYFS_SUPER_MAGIC) ||
                           (fstat(made.number(), &about) == 0 && keepsFileNumbers(folder, about.st_dev));
    // Where numbers do not last, an older mark under this name has to go, or the new file would
    // pass for an exchanged one.
    const std::lock_guard lock(ofNew);
    if (isLasting)
        newFiles[file] = markOf(made.number());
    else
        newFiles.erase(file);
}

bool isExchanged(const std::string& file, const Descriptor& found) {
    return isOther(file, markOf(found.number()));
}

Rc noteMade(virConnect* connection, const std::string& file) {
    const std::string note = noteOf(connection, file);
    return note.empty() ? Rc() : replaceLines(note, {file});
}

bool isMadeHere(virConnect* connection, const std::string& file) {
    const std::string note = noteOf(connection, file);
    // The name inside must match too: a renamed file keeps its mark, but no longer counts.
    return !note.empty() && linesOf(note) == std::vector{file};
}

bool forgetMade(virConnect* connection, const std::string& file) {
    std::error_code error;
    // Call this while the file still exists, since the note is found through its mark.
    return isMadeHere(connection, file) && std::filesystem::remove(noteOf(connection, file), error);
}

}  // namespace zar
