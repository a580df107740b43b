// A disk that fails now and then, or at one place, for the programs that this is preloaded to.
//
//     export LD_PRELOAD=failing_disk.so FAILING_DISK="read /data/ 3 1"
//
// Of all reads of files whose paths hold "/data/" the third one fails, and one in all. With "open" it is the
// opening that fails, as where too many files are open, and with "lock" a lock, as on some network disks.
#include <dlfcn.h>
#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

struct Failure {
    char kind[8] = "", part[200] = "";
    long first = 0, count = 0;
    Failure() {
        const char* const text = std::getenv("FAILING_DISK");
        if (text && std::sscanf(text, "%7s %199s %ld %ld", kind, part, &first, &count) != 4) kind[0] = 0;
    }
};

bool fails(const char* kind, const char* path) {
    static const Failure failure;
    static std::atomic<long> calls{0};
    if (std::strcmp(kind, failure.kind) != 0 || !std::strstr(path, failure.part)) return false;
    const long call = ++calls;
    return call >= failure.first && call < failure.first + failure.count;
}

bool fails(const char* kind, int file) {
    char link[40], path[4096];
    std::snprintf(link, sizeof link, "/proc/self/fd/%d", file);
    const ssize_t length = readlink(link, path, sizeof path - 1);
    path[length > 0 ? length : 0] = 0;
    return fails(kind, path);
}

template <class Function>
Function next(const char* name) {
    return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}

ssize_t readOr(const char* name, int file, void* room, size_t size, off_t at) {
    static const auto real = next<ssize_t (*)(int, void*, size_t, off_t)>(name);
    if (!fails("read", file)) return real(file, room, size, at);
    errno = EIO;
    return -1;
}

int openOr(const char* name, const char* path, int how, mode_t mode) {
    static const auto real = next<int (*)(const char*, int, ...)>(name);
    if (!fails("open", path)) return real(path, how, mode);
    errno = EMFILE;
    return -1;
}

mode_t modeOf(int how, va_list more) {
    return how & (O_CREAT | O_TMPFILE) ? va_arg(more, mode_t) : 0;
}

}  // namespace

extern "C" {

ssize_t pread(int file, void* room, size_t size, off_t at) {
    return readOr("pread", file, room, size, at);
}
ssize_t pread64(int file, void* room, size_t size, off_t at) {
    return readOr("pread", file, room, size, at);
}

int fcntl(int file, int what, ...) {
    static const auto real = next<int (*)(int, int, ...)>("fcntl");
    va_list more;
    va_start(more, what);
    void* const with = va_arg(more, void*);
    va_end(more);
    if ((what != F_OFD_SETLK && what != F_OFD_SETLKW) || !fails("lock", file)) return real(file, what, with);
    errno = ENOLCK;
    return -1;
}

int open(const char* path, int how, ...) {
    va_list more;
    va_start(more, how);
    const mode_t mode = modeOf(how, more);
    va_end(more);
    return openOr("open", path, how, mode);
}
int open64(const char* path, int how, ...) {
    va_list more;
    va_start(more, how);
    const mode_t mode = modeOf(how, more);
    va_end(more);
    return openOr("open", path, how, mode);
}
}
