#include "platform/files/file_identity.h"

#include <sys/stat.h>

namespace zar {

FileIdentity identityOf(const char* path) {
    struct stat facts;
    return stat(path, &facts) == 0 ? FileIdentity{facts.st_dev, facts.st_ino} : FileIdentity();
}

}  // namespace zar
