#include "platform/files/disk_sync.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "platform/errors.h"
#include "platform/files/descriptor.h"

namespace zar {

void syncNames(const std::string& folder) {
    const Descriptor names(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (names.open()) (void)fsync(names.number());
}

DWORD syncFileSystem(const std::string& path) {
    const Descriptor some(::open(path.empty() ? "/" : path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    return !some.open() || syncfs(some.number()) == 0 ? 0 : errorFromErrno(errno);
}

}  // namespace zar
