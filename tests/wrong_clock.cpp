// The clock that programs see when it is preloaded, which the system's own can't be for one test alone.
//
//     export LD_PRELOAD=wrong_clock.so WRONG_CLOCK=file
//
// Each line of the file says from when on, by the right time, the clock was how many seconds ahead:
// "1798225200 -7200". Files were changed when the clock said so, too.
#include <dlfcn.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>

namespace {

constexpr int most = 1000;
struct Jump {
    long long from, ahead;
} jumps[most];
int count = 0;

__attribute__((constructor)) void read() {
    const char* const name = std::getenv("WRONG_CLOCK");
    std::FILE* const file = name ? std::fopen(name, "r") : nullptr;
    if (!file) return;
    while (count < most && std::fscanf(file, "%lld %lld", &jumps[count].from, &jumps[count].ahead) == 2)
        ++count;
    std::fclose(file);
}

long long aheadAt(long long time) {
    long long ahead = 0;
    for (int i = 0; i < count && jumps[i].from <= time; ++i) ahead = jumps[i].ahead;
    return ahead;
}

}  // namespace

extern "C" {

int clock_gettime(clockid_t clock, timespec* time) noexcept {
    const long result = syscall(SYS_clock_gettime, clock, time);
    if (result == 0 && (clock == CLOCK_REALTIME || clock == CLOCK_REALTIME_COARSE))
        time->tv_sec += aheadAt(time->tv_sec);
    return static_cast<int>(result);
}

time_t time(time_t* result) noexcept {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    if (result) *result = now.tv_sec;
    return now.tv_sec;
}

int gettimeofday(timeval* result, void*) noexcept {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    *result = {now.tv_sec, now.tv_nsec / 1000};
    return 0;
}

int statx(int directory, const char* path, int flags, unsigned mask, struct statx* facts) noexcept {
    static const auto next = reinterpret_cast<decltype(&statx)>(dlsym(RTLD_NEXT, "statx"));
    const int result = next(directory, path, flags, mask, facts);
    if (result == 0) facts->stx_ctime.tv_sec += aheadAt(facts->stx_ctime.tv_sec);
    return result;
}
}
