/*
 * Chooses Windows error codes for names that failed or may not be touched, by looking at more than
 * errno. nameError goes from the particular reasons to the plain ones, so a volume that is not
 * mounted is not taken for a missing file. refuseRemoval builds on refuseRename and adds the
 * read-only mark.
 */
#include "platform/names/name_errors.h"

#include <sys/stat.h>

#include <cerrno>

#include "platform/files/extras.h"
#include "platform/files/files.h"
#include "platform/files/folder_kinds.h"
#include "platform/files/share_rules.h"
#include "platform/machine.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/volumes/mounts.h"

namespace zar {

DWORD nameError(const LinuxPath& path, int number) {
    if (number != ENOENT) return errorFromErrno(number);
    Machine* machine = current<Machine>();
    if (machine &&
        machine->mounts().isMissing(path.isHeld() || path.isShortened() ? liveSpelling(path) : path.view()))
        return ERROR_NOT_READY;
    if (isInLockedFolder(path.c_str())) return ERROR_DECRYPTION_FAILED;  // nobody can tell
    struct stat ignored;
    // For /a/b/c this asks for "/a/b/.", for a bare name ".": is the folder at least there?
    return stat(path.sibling(".").c_str(), &ignored) == 0 ? ERROR_FILE_NOT_FOUND : ERROR_PATH_NOT_FOUND;
}

DWORD refuseRename(const char* path) {
    struct stat facts;
    // lstat, since a link is itself renamed, not what it leads to.
    if (!anyRestrictsDeletion() || lstat(path, &facts) != 0) return 0;
    return mayDelete({facts.st_dev, facts.st_ino, 0}) ? 0 : ERROR_SHARING_VIOLATION;
}

DWORD refuseRemoval(const char* path) {
    // Asked first, so 32 wins over 5 when both hold.
    if (const DWORD refused = refuseRename(path)) return refused;
    return readExtras(ObjectRef(path), false).attributes & FILE_ATTRIBUTE_READONLY ? ERROR_ACCESS_DENIED : 0;
}

}  // namespace zar
