#include "platform/files/sqlite_calls.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <utility>

namespace zar {

int giveEmptyLog(int file, uid_t user, gid_t group) {
    struct stat facts {};
    if (fstat(file, &facts) != 0 || facts.st_size != 0 || facts.st_nlink != 1) return 0;
    return fchown(file, user, group);
}

static thread_local FileIdentity opened;

int openNoted(const char* path, int flags, int mode) {
    const int file = ::open(path, flags, mode);
    struct stat facts {};
    opened =
        file >= 0 && fstat(file, &facts) == 0 ? FileIdentity{facts.st_dev, facts.st_ino} : FileIdentity();
    return file;
}

FileIdentity takeOpened() {
    return std::exchange(opened, {});
}

}  // namespace zar
