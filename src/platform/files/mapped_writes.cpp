#include "platform/files/mapped_writes.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <ctime>

#include "platform/files/open_file.h"

namespace zar {

int whyNoLease(int descriptor) {
    // The system would tell by a signal that ends programs. This one is ignored.
    fcntl(descriptor, F_SETSIG, SIGURG);
    if (fcntl(descriptor, F_SETLEASE, F_RDLCK) != 0) return errno;
    fcntl(descriptor, F_SETLEASE, F_UNLCK);
    return 0;
}

void settleDates(HANDLE file) {
    constexpr std::time_t minute = 60;
    const DiskFile* const open = objectOf<DiskFile>(file);
    if (!open || open->openedAs().changed.tv_sec + minute < std::time(nullptr)) return;
    if (whyNoLease(open->descriptor()) != 0) (void)fdatasync(open->descriptor());
}

}  // namespace zar
