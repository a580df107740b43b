/*
 * Changes the owner of an empty file with exactly one name; others are left alone and answer 0.
 */
#include "platform/files/sqlite_calls.h"

#include <sys/stat.h>
#include <unistd.h>

namespace zar {

int giveEmptyLog(int file, uid_t user, gid_t group) {
    struct stat facts {};
    if (fstat(file, &facts) != 0 || facts.st_size != 0 || facts.st_nlink != 1) return 0;
    return fchown(file, user, group);
}

}  // namespace zar
