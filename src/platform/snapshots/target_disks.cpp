/*
 * Gives each disk to one copy at a time by means of a note, a file named after the disk that
 * contains the copy's name. Locking writes the name to a file of its own and links that to a
 * disk's note, which fails if the note exists, so the file system decides between processes.
 * Finding and giving back a disk go by what the notes say.
 */
#include "platform/snapshots/target_disks.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "platform/current.h"
#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/machine.h"

namespace zar {
namespace {

// "/dev/sdb" becomes "targets/%dev%sdb", a single file name. Empty without a machine.
std::string noteOf(const std::string& disk) {
    const Machine* const machine = current<Machine>();
    std::string name = disk;
    std::ranges::replace(name, '/', '%');
    return machine ? machine->file("targets/" + name) : std::string();
}

// What the system has no path for is not known: 0.
off_t sizeOf(const std::string& disk) {
    const Descriptor file(open(disk.c_str(), O_RDONLY | O_CLOEXEC));
    return file.open() ? lseek(file.number(), 0, SEEK_END) : 0;
}

bool fits(const std::string& disk, off_t needed) {
    const off_t has = sizeOf(disk);
    return has == 0 || has >= needed;
}

}  // namespace

bool TargetDisks::haveFree(const std::string& original, const std::string& set) const {
    const off_t needed = sizeOf(original);
    return std::ranges::any_of(disks_, [&](const std::string& disk) {
        std::string holds;
        // A disk without a readable note is free.
        const bool isFree =
            readWholeFile(noteOf(disk), holds) != 0 || (!set.empty() && holds.starts_with(set));
        return isFree && fits(disk, needed);
    });
}

// A link is there whole or not at all, and never takes another one's place.
DWORD TargetDisks::lock(const std::string& copy, const std::string& original) const {
    // In the same folder as the notes, since a hard link can't cross file systems.
    const std::string folder = std::filesystem::path(noteOf("any")).parent_path(),
                      mine = folder + "/." + copy;
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    std::ofstream note(mine, std::ios::trunc);
    note << copy;
    note.close();
    // Checked after close(), which writes out what was still buffered.
    if (!note) return ERROR_ACCESS_DENIED;
    const off_t needed = sizeOf(original);
    const bool isLocked = std::ranges::any_of(disks_, [&](const std::string& disk) {
        // Stops at the first link that succeeds; a disk that is taken just leads to the next.
        return fits(disk, needed) && link(mine.c_str(), noteOf(disk).c_str()) == 0;
    });
    // Removes one of two names: the note keeps the content.
    unlink(mine.c_str());
    return isLocked ? 0 : ERROR_BUSY;
}

std::string TargetDisks::diskOf(const std::string& copy) const {
    for (const std::string& disk : disks_)
        if (std::string holds; readWholeFile(noteOf(disk), holds) == 0 && holds == copy) return disk;
    return {};
}

void TargetDisks::giveBack(const std::string& copy) const {
    if (const std::string disk = diskOf(copy); !disk.empty()) unlink(noteOf(disk).c_str());
}

}  // namespace zar
