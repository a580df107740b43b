#include <sys/stat.h>
#include <unistd.h>

#include "platform/security/security.h"

namespace zar {

std::vector<BYTE> ownerOnlySecurity() {
    return securityOf({geteuid(), getegid(), S_IFREG | S_IRUSR | S_IWUSR});
}

std::vector<BYTE> ownerOnlyDirectorySecurity() {
    return securityOf({geteuid(), getegid(), S_IFDIR | S_IRWXU});
}

}  // namespace zar
