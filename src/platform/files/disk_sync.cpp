/*
 * Pushes written data towards the disk at three widths: the names of one folder, a whole file
 * system, or a range of an open file, the last without waiting.
 */
#include "platform/files/disk_sync.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "platform/errors.h"
#include "platform/files/open_file.h"

namespace zar {

void syncNames(const std::string& folder) {
    const Descriptor names(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (names.open()) (void)fsync(names.number());
}

DWORD syncFileSystem(const std::string& path) {
    // An empty path means the root. O_NONBLOCK keeps a FIFO without a writer from blocking the
    // open.
    const Descriptor some(::open(path.empty() ? "/" : path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    return !some.open() || syncfs(some.number()) == 0 ? 0 : errorFromErrno(errno);
}

void startWriteBack(HANDLE handle, std::uint64_t offset, std::uint64_t length) {
    if (const OpenFile* file = openFile(handle); file && file->descriptor() >= 0)
        (void)sync_file_range(file->descriptor(), static_cast<off_t>(offset), static_cast<off_t>(length),
                              SYNC_FILE_RANGE_WRITE);
}

}  // namespace zar
