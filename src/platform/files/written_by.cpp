/*
 * Looks for somebody else who can have changed a file and answers with a few words on the first
 * finding. whoElseWroteText judges the owner, the disk and the way to the file, then hands the
 * opened object to whoElseWritesText, which looks at owner and write access.
 */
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

std::string whoElseWroteText(const std::string& file, const std::string& shown) {
    if (const std::string owner = otherWriting(file); !owner.empty()) return shown + " belongs to " + owner;
    const LinuxPath place(file, Folder::Links::trusted);
    // O_PATH needs no right to read the file itself, so one that is closed to the caller can be
    // judged as well.
    const Descriptor opened(place.open(O_PATH));
    const Descriptor folder(openat(place.folder(), ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!opened.open() || !folder.open()) return shown + " is not there any more";
    if (geteuid() == 0 && isOnPassingDisk(folder)) return "the disk of " + shown + " may come from anybody";
    const std::string exposed = exchangeablePlaceText(folder.path());
    return exposed.empty() ? whoElseWritesText(opened.path(), shown) : exposed;
}

std::string whoElseWritesText(const std::string& opened, const std::string& shown) {
    if (const std::string owner = otherWriting(opened); !owner.empty()) return shown + " belongs to " + owner;
    const Descriptor object(open(opened.c_str(), O_PATH | O_CLOEXEC));
    struct stat facts {};
    const bool isKnown = object.open() && fstat(object.number(), &facts) == 0;
    return isKnown && othersMayWrite(object.number(), facts) ? "others may write to " + shown : std::string();
}

}  // namespace zar
