/*
 * Accepts a directory, not a link to one, that belongs to uid 0 and that group and others can't
 * write to; failures count as no.
 */
#include "platform/security/trusted_folder.h"

#include <sys/stat.h>

#include "platform/names/path_map.h"

namespace zar {

bool isOnlyAdministrators(std::u16string_view folder) {
    const LinuxPath path(folder);
    struct stat facts;
    return !path.error() && lstat(path.c_str(), &facts) == 0 && S_ISDIR(facts.st_mode) && facts.st_uid == 0 &&
           (facts.st_mode & 022) == 0;
}

}  // namespace zar
