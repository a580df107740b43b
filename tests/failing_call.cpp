// One call fails, once, in the program that this is preloaded into: memory, a thread, or the disk.
//
//     LD_PRELOAD=failing_call.so FAILING_CALL="read 12 /srv/backup" FAILING_NOTE=file zarc ...
//
// The 12th read of a file below that folder fails; "memory 12" and "thread 12" have none. The note gets what
// failed, and at the end how many calls of that kind there were; with 0 none fails. Programs that this one
// starts are spared. With "kill" the program is killed at a write.
#include <dlfcn.h>
#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

extern "C" {
void* __libc_malloc(std::size_t size);
void* __libc_calloc(std::size_t count, std::size_t size);
void* __libc_realloc(void* before, std::size_t size);
void* __libc_memalign(std::size_t alignment, std::size_t size);
}

namespace {

enum class Kind { none, memory, thread, read, write, sync, kill };
constexpr const char* names[] = {"none", "memory", "thread", "read", "write", "sync", "kill"};

Kind kind = Kind::none;
unsigned long wanted = 0;
char folder[512];
int note = -1;
std::atomic<unsigned long> calls{0};
std::atomic<bool> hasBegun{false};  // before main nobody could handle it
int (*programsMain)(int, char**, char**) = nullptr;
std::atomic<bool> hasFailed{false};
thread_local bool isInside __attribute__((tls_model("initial-exec"))) = false;

void write(const char* text) {
    syscall(SYS_write, note, text, std::strlen(text));
}

__attribute__((constructor)) void begin() {
    const char* const call = std::getenv("FAILING_CALL");
    const char* const file = std::getenv("FAILING_NOTE");
    char name[16] = "";
    if (!call || !file || std::sscanf(call, "%15s %lu %511s", name, &wanted, folder) < 2) return;
    unsetenv("LD_PRELOAD");
    note = static_cast<int>(
        syscall(SYS_openat, AT_FDCWD, file, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
    for (int one = 1; one < 7; ++one)
        if (std::strcmp(name, names[one]) == 0) kind = static_cast<Kind>(one);
}

__attribute__((destructor)) void end() {
    if (kind == Kind::none) return;
    char text[80];
    std::snprintf(text, sizeof text, "calls %lu\n", calls.load());
    write(text);
}

bool isBelowFolder(int file) {
    char link[40], path[600];
    std::snprintf(link, sizeof link, "/proc/self/fd/%d", file);
    const long size = syscall(SYS_readlinkat, AT_FDCWD, link, path, sizeof path);
    const std::size_t length = std::strlen(folder);
    return size > static_cast<long>(length) && std::strncmp(path, folder, length) == 0;
}

// What the C library and the loader need for themselves they can't do without.
bool isTheirs(const void* caller) {
    Dl_info info{};
    if (!dladdr(caller, &info) || !info.dli_fname) return true;
    const char* const slash = std::strrchr(info.dli_fname, '/');
    const char* const library = slash ? slash + 1 : info.dli_fname;
    return std::strncmp(library, "libc.", 5) == 0 || std::strncmp(library, "ld-", 3) == 0;
}

bool fails(Kind one, int file, const void* caller) {
    if (one == Kind::write && kind == Kind::kill) one = kind;
    if (one != kind || isInside || !hasBegun) return false;
    isInside = true;
    const int before = errno;
    bool failing = false;
    if (file < 0 || isBelowFolder(file)) {
        const unsigned long number = ++calls;
        failing =
            wanted != 0 && number >= wanted && !hasFailed && !isTheirs(caller) && !hasFailed.exchange(true);
    }
    if (failing) {
        char text[80];
        std::snprintf(text, sizeof text, "failed %s\n", names[static_cast<int>(one)]);
        write(text);
        if (kind == Kind::kill) ::kill(getpid(), SIGKILL);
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
    FAIL(Kind::memory, -1, ENOMEM, nullptr);
    return __libc_malloc(size);
}
void* calloc(std::size_t count, std::size_t size) noexcept {
    FAIL(Kind::memory, -1, ENOMEM, nullptr);
    return __libc_calloc(count, size);
}
void* realloc(void* before, std::size_t size) noexcept {
    if (size != 0) FAIL(Kind::memory, -1, ENOMEM, nullptr);
    return __libc_realloc(before, size);
}
void* aligned_alloc(std::size_t alignment, std::size_t size) noexcept {
    FAIL(Kind::memory, -1, ENOMEM, nullptr);
    return __libc_memalign(alignment, size);
}

int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*start)(void*),
                   void* argument) noexcept {
    NEXT(pthread_create);
    if (fails(Kind::thread, -1, CALLER)) return EAGAIN;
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
}
