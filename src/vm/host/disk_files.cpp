/*
 * Opens and removes files relative to the folder that placeToChange has already opened, so the
 * path is not walked a second time and cannot lead elsewhere in between.
 */
#include "vm/host/disk_files.h"

#include <unistd.h>

#include "platform/names/fences.h"

namespace zar {

int openToChange(const std::string& file, int flags) {
    // A new file takes the name as it stands; for an existing one a link is resolved here, because
    // O_NOFOLLOW below refuses any that is still the last name.
    const PlaceToChange place = placeToChange(file, flags & O_CREAT ? LastName::asItIs : LastName::followed);
    if (!place.directory.open()) return -1;
    return openat(place.directory.number(), place.name.c_str(), flags | O_RDWR | O_NOFOLLOW | O_CLOEXEC,
                  S_IRUSR | S_IWUSR);
}

bool removeFile(const std::string& file) {
    const PlaceToChange place = placeToChange(file, LastName::asItIs);
    return place.directory.open() && unlinkat(place.directory.number(), place.name.c_str(), 0) == 0;
}

}  // namespace zar
