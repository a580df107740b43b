/*
 * Copies the bytes of one open file into another by the cheapest way that works. copyData() first
 * asks for shared blocks with FICLONE; if that fails, it goes from one stretch of data to the
 * next, and copyRange() lets the kernel copy each, leaving to copyByHand() what the kernel
 * declines. The length is set last, which also makes a hole at the end. The descriptors stay open
 * and belong to the caller.
 */
#include "platform/files/data_copy.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <limits>
#include <vector>

#include "platform/errors.h"
#include "platform/files/open_file.h"

namespace zar {
namespace {

constexpr off_t atOnce = 64 << 20;  // between two words of what has been done

int copyByHand(int from, int to, off_t at, off_t end) {
    std::vector<char> block(1 << 18);  // stays in the processor's cache: twice as fast as a megabyte
    while (at < end) {
        const std::size_t wanted = std::min(static_cast<std::size_t>(end - at), block.size());
        const ssize_t count = pread(from, block.data(), wanted, at);
        if (count == 0) return 0;
        if (count < 0 && errno != EINTR) return errno;
        // After an interrupted pread count is -1: this loop does not run, at stays, and the same
        // block is read again.
        for (ssize_t done = 0; done < count;) {
            const auto left = static_cast<std::size_t>(count - done);
            const ssize_t written = pwrite(to, block.data() + done, left, at + done);
            if (written < 0 && errno != EINTR) return errno;
            done += std::max<ssize_t>(written, 0);
        }
        at += std::max<ssize_t>(count, 0);
    }
    return 0;
}

int copyRange(int from, int to, off_t at, off_t end) {
    off_t target = at;
    while (at < end) {
        // The kernel moves at and target on by what it has copied, so at is where copyByHand()
        // goes on after a failure half way.
        const ssize_t count = copy_file_range(from, &at, to, &target, static_cast<std::size_t>(end - at), 0);
        if (count > 0 || (count < 0 && errno == EINTR)) continue;
        // Some file systems answer that nothing is left, and have copied nothing.
        const bool byHand =
            count == 0 || errno == EXDEV || errno == EINVAL || errno == ENOSYS || errno == ENOTSUP;
        return byHand ? copyByHand(from, to, at, end) : errno;
    }
    return 0;
}

}  // namespace

int copyData(int from, int to, std::uint64_t size, const CopyNews& copied) {
    const auto whole = static_cast<off_t>(size);
    const bool shared = size > 0 && ioctl(to, FICLONE, from) == 0;
    if (shared && copied && !copied(size)) return ECANCELED;
    for (off_t at = 0; !shared && at < whole;) {
        off_t data = lseek(from, at, SEEK_DATA);
        if (data < 0 && errno == ENXIO) break;
        off_t end = data < 0 ? whole : lseek(from, data, SEEK_HOLE);
        if (data < 0) data = at;  // this file system does not tell
        if (end < 0) end = whole;
        // With data from 10 to 150 MiB, the first round copies 10 to 74 and reports 74, the hole
        // included; the next ones report 64 and 12.
        end = std::min({end, whole, data + atOnce});
        if (const int failed = copyRange(from, to, data, end)) return failed;
        if (copied && !copied(static_cast<std::uint64_t>(end - at))) return ECANCELED;
        at = end;
    }
    struct stat facts;  // cutting is dear on some file systems, even where nothing is to be cut
    const bool isRight = fstat(to, &facts) == 0 && facts.st_size == whole;
    return isRight || ftruncate(to, whole) == 0 ? 0 : errno;
}

DWORD copyFileData(HANDLE from, HANDLE to, std::uint64_t size, const CopyNews& copied) {
    OpenFile* const source = openFile(from);
    OpenFile* const target = openFile(to);
    if (!source || !target) return GetLastError();
    if (source->descriptor() < 0 || target->descriptor() < 0) return ERROR_NOT_SUPPORTED;
    return errorFromErrno(copyData(source->descriptor(), target->descriptor(), size, copied));
}

std::uint64_t nextData(const Descriptor& file, std::uint64_t at) {
    const off_t data = lseek(file.number(), static_cast<off_t>(at), SEEK_DATA);
    // Other failures answer `at` itself, as if data began there: the caller then reads a hole as
    // zeros instead of passing over data.
    if (data < 0) return errno == ENXIO ? std::numeric_limits<std::uint64_t>::max() : at;
    return static_cast<std::uint64_t>(data);
}

}  // namespace zar
