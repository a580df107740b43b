/*
 * Wraps the system calls on a file descriptor: transfers go on after a signal, and failures become
 * the last error. The two functions at the end take locks and report through errno instead;
 * lockOf() gives its lock back as a Descriptor, so closing that one releases it.
 */
#include "platform/files/descriptor.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/errors.h"
#include "platform/names/path_map.h"

namespace zar {

bool Descriptor::close() {
    // The number is given up before the call. Linux frees it even when close is interrupted, and a
    // second try could close a file that another thread has just opened.
    return number_ < 0 || ::close(std::exchange(number_, -1)) == 0 || errno == EINTR || failWithErrno();
}

bool Descriptor::read(std::span<BYTE> room, DWORD& count, const std::uint64_t* at) const {
    ssize_t got = 0;
    do
        got = at ? pread(number_, room.data(), room.size(), static_cast<off_t>(*at))
                 : ::read(number_, room.data(), room.size());
    while (got < 0 && errno == EINTR);
    count = got > 0 ? static_cast<DWORD>(got) : 0;
    return got >= 0 || failWithErrno();
}

bool Descriptor::write(std::span<const BYTE> bytes, DWORD& count, const std::uint64_t* at) const {
    count = 0;
    while (count < bytes.size()) {
        const BYTE* from = bytes.data() + count;
        const std::size_t left = bytes.size() - count;
        // With *at 100 and 30 bytes taken by the first call, the next one writes at 130. After a
        // failure count says how much was written.
        const ssize_t put =
            at ? pwrite(number_, from, left, static_cast<off_t>(*at + count)) : ::write(number_, from, left);
        if (put < 0 && errno == EINTR) continue;
        if (put <= 0) return failWithErrno();
        count += static_cast<DWORD>(put);
    }
    return true;
}

bool Descriptor::seek(std::int64_t distance, DWORD method, std::uint64_t& position) const {
    const int from = method == 0 ? SEEK_SET : method == 1 ? SEEK_CUR : SEEK_END;
    const off_t reached = lseek(number_, distance, from);
    // EINVAL is taken for a position before the start of the file.
    if (reached < 0) return errno == EINVAL ? failWith(ERROR_NEGATIVE_SEEK) : failWithErrno();
    position = static_cast<std::uint64_t>(reached);
    return true;
}

bool Descriptor::size(std::uint64_t& size) const {
    struct stat facts;
    if (fstat(number_, &facts) != 0) return failWithErrno();
    size = static_cast<std::uint64_t>(facts.st_size);
    return true;
}

bool Descriptor::resize(std::uint64_t size) const {
    int failed = 0;
    do failed = ftruncate(number_, static_cast<off_t>(size));
    while (failed && errno == EINTR);
    return !failed || failWithErrno();
}

bool lockBytes(int file, int kind, off_t from, off_t count, bool wait) {
    // Zeroed because locks of the F_OFD kind demand that l_pid is 0.
    struct flock range = {};
    range.l_type = static_cast<short>(kind);
    range.l_whence = SEEK_SET;
    range.l_start = from;
    range.l_len = count;
    int failed = 0;
    do failed = fcntl(file, wait ? F_OFD_SETLKW : F_OFD_SETLK, &range);
    while (failed && errno == EINTR);
    return !failed;
}

Descriptor lockOf(const std::string& path) {
    // The lock lies on a file beside the path: one on the file itself would stay with the old file
    // when a new one is renamed over it.
    Descriptor lock(LinuxPath(path + ".lock", Folder::Links::refuse).open(O_CREAT | O_RDWR, 0600));
    // A signal only repeats the wait. Other failures close the descriptor, which ends the loop.
    while (lock.open() && flock(lock.number(), LOCK_EX) != 0)
        if (errno != EINTR) lock.close();
    return lock;
}

}  // namespace zar
