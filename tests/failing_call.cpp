// Calls fail in the program that this is preloaded into: memory, a thread, or the disk.
//
//     LD_PRELOAD=failing_call.so FAILING_CALL="read 12 /srv/backup" FAILING_NOTE=file zarc ...
//
// The 12th read of a file fails in whose path this stands, and one more of each number behind it: "read 12
// /srv 5" lets five fail. "memory 12" and "thread 12" need no path. With "open" too many files are open, with
// "lock" the file system has no locks, as some network disks, with "find" no file of a name that it lists.
// With "kill" the program is killed at a write, with "killread" at a read, with "stop" it stops at a write
// until SIGCONT, with "rename" or "unlink" it is killed before a file gets another name, or loses it. With
// "job" it stops before the host of its virtual machines begins a backup. The note, if there is one, gets
// what failed, and at the end how many calls of that kind there were; with 0 none fails. "timeout" before the
// program, and programs that it starts itself, are spared.
#include <dlfcn.h>
#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

extern "C" {
void* __libc_malloc(std::size_t size);
void* __libc_calloc(std::size_t count, std::size_t size);
void* __libc_realloc(void* before, std::size_t size);
void* __libc_memalign(std::size_t alignment, std::size_t size);
}

namespace {

enum class Kind {
    none,
    memory,
    thread,
    read,
    write,
    sync,
    open,
    lock,
    find,
    job,
    stop,
    kill,
    rename,
    unlink,
    killRead
};
constexpr const char* names[] = {"none", "memory", "thread", "read", "write",  "sync",   "open",    "lock",
                                 "find", "job",    "stop",   "kill", "rename", "unlink", "killread"};

Kind kind = Kind::none;
unsigned long wanted = 0;
char part[512];
int note = -1;
std::atomic<unsigned long> calls{0};
std::atomic<bool> hasBegun{false};  // before main nobody could handle it
int (*programsMain)(int, char**, char**) = nullptr;
std::atomic<long> left{1};  // that are to fail
thread_local bool isInside __attribute__((tls_model("initial-exec"))) = false;

void write(const char* text) {
    if (note >= 0) syscall(SYS_write, note, text, std::strlen(text));
}

__attribute__((constructor)) void begin() {
    const char* const call = std::getenv("FAILING_CALL");
    const char* const file = std::getenv("FAILING_NOTE");
    char name[16] = "";
    long count = 1;
    if (!call || std::strcmp(program_invocation_short_name, "timeout") == 0 ||
        std::sscanf(call, "%15s %lu %511s %ld", name, &wanted, part, &count) < 2)
        return;
    left = count;
    unsetenv("LD_PRELOAD");
    if (file)
        note = static_cast<int>(
            syscall(SYS_openat, AT_FDCWD, file, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
    for (int one = 1; one < static_cast<int>(std::size(names)); ++one)
        if (std::strcmp(name, names[one]) == 0) kind = static_cast<Kind>(one);
}

__attribute__((destructor)) void end() {
    if (kind == Kind::none) return;
    char text[80];
    std::snprintf(text, sizeof text, "calls %lu\n", calls.load());
    write(text);
}

bool isMeant(int file) {
    char link[40], path[4096];
    std::snprintf(link, sizeof link, "/proc/self/fd/%d", file);
    const long size = syscall(SYS_readlinkat, AT_FDCWD, link, path, sizeof path - 1);
    path[size > 0 ? size : 0] = 0;
    return std::strstr(path, part);
}
bool isMeant(const char* path) {
    return !path || std::strstr(path, part);
}

// What the C library and the loader need for themselves they can't do without.
bool isTheirs(const void* caller) {
    Dl_info info{};
    if (!dladdr(caller, &info) || !info.dli_fname) return true;
    const char* const slash = std::strrchr(info.dli_fname, '/');
    const char* const library = slash ? slash + 1 : info.dli_fname;
    return std::strncmp(library, "libc.", 5) == 0 || std::strncmp(library, "ld-", 3) == 0;
}

constexpr const char* noFile = nullptr;

template <class File>
bool fails(Kind one, File file, const void* caller) {
    if (one == Kind::write && (kind == Kind::kill || kind == Kind::stop)) one = kind;
    if (one == Kind::read && kind == Kind::killRead) one = kind;
    if (one != kind || isInside || !hasBegun) return false;
    isInside = true;
    const int before = errno;
    bool failing = false;
    if (isMeant(file)) {
        const unsigned long number = ++calls;
        failing = wanted != 0 && number >= wanted && left > 0 && !isTheirs(caller) && left-- > 0;
    }
    if (failing) {
        char text[80];
        std::snprintf(text, sizeof text, "failed %s\n", names[static_cast<int>(one)]);
        write(text);
        if (kind >= Kind::kill) ::kill(getpid(), SIGKILL);
        if (kind == Kind::stop || kind == Kind::job) {
            ::kill(getpid(), SIGSTOP);
            failing = false;
        }
    }
    errno = before;
    isInside = false;
    return failing;
}

template <class Function>
Function next(const char* name) {
    const bool before = isInside;
    isInside = true;
    const auto found = reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
    isInside = before;
    return found;
}

int mainOfProgram(int count, char** arguments, char** environment) {
    hasBegun = true;
    return programsMain(count, arguments, environment);
}

}  // namespace

#define CALLER __builtin_return_address(0)
#define NEXT(name) static const auto real = next<decltype(&::name)>(#name)
#define FAIL(kind, file, code, result) \
    if (fails(kind, file, CALLER)) return errno = code, result

extern "C" {

using Main = int (*)(int, char**, char**);
int __libc_start_main(Main main, int count, char** arguments, void (*begin)(), void (*end)(),
                      void (*unload)(), void* stack) {
    using Start = int (*)(Main, int, char**, void (*)(), void (*)(), void (*)(), void*);
    programsMain = main;
    return next<Start>("__libc_start_main")(mainOfProgram, count, arguments, begin, end, unload, stack);
}

void* malloc(std::size_t size) noexcept {
    FAIL(Kind::memory, noFile, ENOMEM, nullptr);
    return __libc_malloc(size);
}
void* calloc(std::size_t count, std::size_t size) noexcept {
    FAIL(Kind::memory, noFile, ENOMEM, nullptr);
    return __libc_calloc(count, size);
}
void* realloc(void* before, std::size_t size) noexcept {
    if (size != 0) FAIL(Kind::memory, noFile, ENOMEM, nullptr);
    return __libc_realloc(before, size);
}
void* aligned_alloc(std::size_t alignment, std::size_t size) noexcept {
    FAIL(Kind::memory, noFile, ENOMEM, nullptr);
    return __libc_memalign(alignment, size);
}

int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*start)(void*),
                   void* argument) noexcept {
    NEXT(pthread_create);
    if (fails(Kind::thread, noFile, CALLER)) return EAGAIN;
    return real(thread, attributes, start, argument);
}

ssize_t read(int file, void* bytes, std::size_t size) {
    NEXT(read);
    FAIL(Kind::read, file, EIO, -1);
    return real(file, bytes, size);
}
ssize_t pread(int file, void* bytes, std::size_t size, off_t position) {
    NEXT(pread);
    FAIL(Kind::read, file, EIO, -1);
    return real(file, bytes, size, position);
}
ssize_t pread64(int file, void* bytes, std::size_t size, off64_t position) {
    NEXT(pread64);
    FAIL(Kind::read, file, EIO, -1);
    return real(file, bytes, size, position);
}
ssize_t write(int file, const void* bytes, std::size_t size) {
    NEXT(write);
    FAIL(Kind::write, file, EIO, -1);
    return real(file, bytes, size);
}
ssize_t pwrite(int file, const void* bytes, std::size_t size, off_t position) {
    NEXT(pwrite);
    FAIL(Kind::write, file, EIO, -1);
    return real(file, bytes, size, position);
}
ssize_t pwrite64(int file, const void* bytes, std::size_t size, off64_t position) {
    NEXT(pwrite64);
    FAIL(Kind::write, file, EIO, -1);
    return real(file, bytes, size, position);
}
// Of a file that the call may make.
#define MODE(how)                                                               \
    va_list more;                                                               \
    va_start(more, how);                                                        \
    const mode_t mode = how & (O_CREAT | O_TMPFILE) ? va_arg(more, mode_t) : 0; \
    va_end(more)
int open(const char* path, int how, ...) {
    NEXT(open);
    FAIL(Kind::open, path, EMFILE, -1);
    MODE(how);
    return real(path, how, mode);
}
int open64(const char* path, int how, ...) {
    MODE(how);
    return open(path, how | O_LARGEFILE, mode);
}
int openat(int folder, const char* path, int how, ...) {
    NEXT(openat);
    FAIL(Kind::open, path, EMFILE, -1);
    MODE(how);
    return real(folder, path, how, mode);
}
int fcntl64(int file, int what, ...) {
    NEXT(fcntl64);
    const bool isLock = what == F_SETLK || what == F_SETLKW || what == F_OFD_SETLK || what == F_OFD_SETLKW;
    if (isLock) FAIL(Kind::lock, file, ENOLCK, -1);
    va_list more;
    va_start(more, what);
    void* const with = va_arg(more, void*);
    va_end(more);
    return real(file, what, with);
}
int fcntl(int file, int what, ...) {
    va_list more;
    va_start(more, what);
    void* const with = va_arg(more, void*);
    va_end(more);
    return fcntl64(file, what, with);
}
int statx(int folder, const char* path, int how, unsigned what, struct statx* facts) noexcept {
    NEXT(statx);
    FAIL(Kind::find, path, ENOENT, -1);
    return real(folder, path, how, what, facts);
}
int rename(const char* from, const char* to) noexcept {
    NEXT(rename);
    FAIL(Kind::rename, from, EIO, -1);
    return real(from, to);
}
int renameat2(int folder, const char* from, int other, const char* to, unsigned how) noexcept {
    NEXT(renameat2);
    FAIL(Kind::rename, from, EIO, -1);
    return real(folder, from, other, to, how);
}
int unlink(const char* path) noexcept {
    NEXT(unlink);
    FAIL(Kind::unlink, path, EIO, -1);
    return real(path);
}
int unlinkat(int folder, const char* path, int how) noexcept {
    NEXT(unlinkat);
    FAIL(Kind::unlink, path, EIO, -1);
    return real(folder, path, how);
}
int fsync(int file) {
    NEXT(fsync);
    FAIL(Kind::sync, file, EIO, -1);
    return real(file);
}
int fdatasync(int file) {
    NEXT(fdatasync);
    FAIL(Kind::sync, file, EIO, -1);
    return real(file);
}
// Of a library that the program loads itself.
int virDomainBackupBegin(void* machine, const char* job, const char* checkpoint, unsigned flags) {
    using Begin = int (*)(void*, const char*, const char*, unsigned);
    static const auto real = reinterpret_cast<Begin>(
        dlsym(dlopen("libvirt.so.0", RTLD_LAZY | RTLD_NOLOAD), "virDomainBackupBegin"));
    (void)fails(Kind::job, noFile, CALLER);
    return real(machine, job, checkpoint, flags);
}
}
