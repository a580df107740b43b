#include "platform/files/written_by.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/files/home.h"
#include "platform/names/fences.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "platform/volumes/places_of_disks.h"

namespace zar {

std::string whoElseWroteText(const std::string& file) {
    if (const std::string owner = otherWriting(file); !owner.empty()) return file + " belongs to " + owner;
    const LinuxPath place(file, Folder::Links::trusted);
    const Descriptor opened(place.open(O_PATH));
    const Descriptor folder(openat(place.folder(), ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
    struct stat facts {};
    if (!opened.open() || !folder.open() || fstat(opened.number(), &facts) != 0) return {};
    if (geteuid() == 0 && isOnPassingDisk(folder)) return "the disk of " + file + " may come from anybody";
    if (const std::string exposed = exchangeablePlaceText(folder.path()); !exposed.empty()) return exposed;
    return S_ISREG(facts.st_mode) && othersMayWrite(opened.number(), facts) ? "others may write to " + file
                                                                            : std::string();
}

}  // namespace zar
