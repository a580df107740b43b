#include "platform/files/mapped_writes.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "platform/files/open_file.h"

namespace zar {

int whyNoLease(int descriptor) {
    // The system would tell by a signal that ends programs. This one is ignored.
    fcntl(descriptor, F_SETSIG, SIGURG);
    if (fcntl(descriptor, F_SETLEASE, F_RDLCK) != 0) return errno;
    fcntl(descriptor, F_SETLEASE, F_UNLCK);
    return 0;
}

bool isSettled(std::time_t changed) {
    constexpr std::time_t minute = 60;
    return changed + minute < std::time(nullptr);
}

void settleDates(HANDLE file) {
    const DiskFile* const open = objectOf<DiskFile>(file);
    if (!open || isSettled(open->openedAs().changed.tv_sec)) return;
    if (whyNoLease(open->descriptor()) != 0) (void)fdatasync(open->descriptor());
}

}  // namespace zar
