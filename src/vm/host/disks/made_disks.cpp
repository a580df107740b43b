#include "vm/host/disks/made_disks.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <vector>

#include "vm/host/machines/state_files.h"

namespace zar {
namespace {

// Named by what the file is: by its number and when it was made, or by what libvirt knows a volume by.
std::string noteOf(virConnect* connection, const std::string& file) {
    struct statx about {};
    if (statx(AT_FDCWD, file.c_str(), 0, STATX_TYPE | STATX_INO | STATX_BTIME, &about) < 0) return "";
    std::string name;
    if (S_ISREG(about.stx_mode)) {
        name = std::to_string(about.stx_ino) + '-' + std::to_string(about.stx_btime.tv_sec) + '.' +
               std::to_string(about.stx_btime.tv_nsec);
    } else if (const StorageVolume volume(virStorageVolLookupByPath(connection, file.c_str())); volume) {
        const char* const key = virStorageVolGetKey(volume.get());
        name = key ? key : "";
        std::ranges::replace(name, '/', '_');
    }
    return name.empty() ? "" : stateFile("made", name);
}

}  // namespace

Rc noteMade(virConnect* connection, const std::string& file) {
    const std::string note = noteOf(connection, file);
    return note.empty() ? Rc() : replaceLines(note, {file});
}

bool isMadeHere(virConnect* connection, const std::string& file) {
    const std::string note = noteOf(connection, file);
    return !note.empty() && linesOf(note) == std::vector{file};
}

bool forgetMade(virConnect* connection, const std::string& file) {
    std::error_code error;
    return isMadeHere(connection, file) && std::filesystem::remove(noteOf(connection, file), error);
}

}  // namespace zar
