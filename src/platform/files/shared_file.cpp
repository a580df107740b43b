/*
 * Lets processes share memory and a few state words through a mapped file, and finds out by byte
 * locks whether anybody still uses it. open() holds the setup byte while takePart() either begins
 * the file anew or joins it; the destructor takes the same byte before it decides whether the file
 * goes. Each user keeps a shared lock on the use byte, so an exclusive one can be had only where
 * nobody else is left. waitWhile() and wakeWaiters() let processes sleep on a word in that memory.
 */
#include "platform/files/shared_file.h"

#include <fcntl.h>
#include <linux/futex.h>
#include <openssl/evp.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

// Bytes of the file that stand for locks, not for data.
enum Lock : off_t {
    setup = 0,  // exclusive while somebody joins or leaves
    use = 1,    // shared by all users
    own = 2,    // exclusive, by the holder of a mutex
};

bool lock(int descriptor, Lock what, int kind, bool wait = false) {
    return lockBytes(descriptor, kind, what, 1, wait);
}

constexpr std::size_t page = 4096;

constexpr auto longestSleep = std::chrono::milliseconds(50);

}  // namespace

std::unique_ptr<SharedFile> SharedFile::open(const std::string& path, Kind kind, const Beginning& beginning,
                                             bool create, bool& existed) {
    for (;;) {
        const int descriptor =
            path.empty()
                ? memfd_create("zar", MFD_CLOEXEC)
                : ::open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW | (create ? O_CREAT : 0), 0600);
        if (descriptor < 0) {
            failWithErrno();
            return nullptr;
        }
        // From here the object closes the descriptor on each way out. Its path is still empty, so
        // until line by line success is known the destructor removes nothing.
        std::unique_ptr<SharedFile> file(new SharedFile(descriptor));
        lock(descriptor, setup, F_WRLCK, true);
        struct stat status;
        if (fstat(descriptor, &status) != 0) {
            failWithErrno();
            return nullptr;
        }
        // The last user may have removed it between the opening and the lock.
        if (!path.empty() && status.st_nlink == 0) continue;
        const DWORD error = file->takePart(kind, beginning, create, existed);
        // The path is what makes the destructor try to remove the file. It is set for a user and
        // for a failed beginner, but not for one who could not join a file that others use.
        if (error == 0 || !existed) file->path_ = path;  // without users it goes again
        if (error == 0) {
            lock(descriptor, setup, F_UNLCK);
            return file;
        }
        // Who joins next waits until this one has left, or each would wait for the other's lock.
        file.reset();
        SetLastError(error);
        return nullptr;
    }
}

DWORD SharedFile::takePart(Kind kind, const Beginning& beginning, bool create, bool& existed) {
    // Getting this byte exclusively proves that there is no user: the file is new or stale, and
    // what it holds is thrown away.
    if (lock(descriptor_, use, F_WRLCK)) {
        existed = false;
        if (!create) return ERROR_FILE_NOT_FOUND;
        if (ftruncate(descriptor_, 0) != 0) return errorFromErrno(errno);
        // Where there is no room, it must show now and not when somebody writes.
        const std::size_t size = (beginning.size + page - 1) / page * page + page;
        const auto whole = static_cast<off_t>(size);
        // Where the file system cannot reserve room, the file just gets its length. Other
        // failures, a full disk among them, end the beginning here.
        if (fallocate(descriptor_, 0, 0, whole) != 0 &&
            (errno != EOPNOTSUPP || ftruncate(descriptor_, whole) != 0))
            return errorFromErrno(errno);
        if (!map(size)) return errorFromErrno(errno);
        state_->size = beginning.size;
        state_->word = beginning.word;
        state_->flag = beginning.flag;
        state_->kind = kind;
        // From exclusive to shared only now that the state is filled in. Who wants to join still
        // waits for the setup byte, which open() gives back afterwards.
        lock(descriptor_, use, F_RDLCK);
        return 0;
    }
    existed = true;
    struct stat status;
    if (!lock(descriptor_, use, F_RDLCK, true) || fstat(descriptor_, &status) != 0 ||
        !map(static_cast<std::size_t>(status.st_size)))
        return errorFromErrno(errno);
    if (state_->kind != kind) return ERROR_INVALID_HANDLE;
    // Asking for less than there is succeeds, and 0 fits any size; asking for more is refused,
    // since the file does not grow.
    return state_->size < beginning.size ? ERROR_ACCESS_DENIED : 0;
}

bool SharedFile::map(std::size_t size) {
    if (size < page) return errno = EINVAL, false;  // its maker was killed
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor_, 0);
    if (memory == MAP_FAILED) return false;
    start_ = static_cast<BYTE*>(memory);
    // The state is found from the end of the file, so who joins needs only the file's length and
    // not the size that its maker asked for.
    state_ = reinterpret_cast<State*>(start_ + size - page);
    mapped_ = size;
    return true;
}

SharedFile::~SharedFile() {
    if (start_) munmap(start_, mapped_);
    if (!path_.empty()) {
        // Setup comes first, so that nobody joins between the test for other users and the
        // removal. Who waits for it in open() then sees a link count of 0 and starts again.
        // Closing drops the locks.
        lock(descriptor_, setup, F_WRLCK, true);
        if (lock(descriptor_, use, F_WRLCK)) unlink(path_.c_str());
    }
    close(descriptor_);
}

// Takes the name away at once. Those who have the file mapped go on with it, and with the path
// empty this object's destructor leaves the name alone.
void SharedFile::forgetPath() {
    if (!path_.empty()) unlink(path_.c_str());
    path_.clear();
}

void SharedFile::removeLeft(const std::string& path, const std::string& beside) {
    const int descriptor = ::open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW);
    if (descriptor < 0) return;
    SharedFile file(descriptor);
    // Who joins or leaves it right now has left nothing, and may have been stopped meanwhile.
    struct stat status;
    if (!lock(descriptor, setup, F_WRLCK) || fstat(descriptor, &status) != 0 || status.st_nlink == 0) return;
    // With the path set, the destructor does the removal, under the setup lock that is already
    // held. What lies beside the file goes before it, and only when the use byte shows that nobody
    // is left.
    file.path_ = path;
    if (!beside.empty() && lock(descriptor, use, F_WRLCK)) unlink(beside.c_str());
}

bool SharedFile::tryOwn() {
    return lock(descriptor_, Lock::own, F_WRLCK);
}

void SharedFile::disown() {
    lock(descriptor_, Lock::own, F_UNLCK);
}

std::string sharedFilePath(std::string_view folder, std::u16string_view name) {
    const Machine* machine = current<Machine>();
    if (!machine) return {};
    const std::string path = machine->file(folder);
    // The result does not matter: mostly the folder is there already, and a real failure shows
    // when the file is opened.
    mkdir(path.c_str(), 0700);
    return sharedFilePathIn(path, name);
}

std::string sharedFilePathIn(std::string path, std::u16string_view name) {
    const std::string text = toUtf8(name);
    unsigned char digest[EVP_MAX_MD_SIZE];
    EVP_Digest(text.data(), text.size(), digest, nullptr, EVP_sha256(), nullptr);
    path += '/';
    // Half of the 32 bytes of the digest make 32 hex digits; the byte 0xa7 becomes "a7". So a name
    // with a slash or of great length is still one plain file name.
    for (unsigned i = 0; i < 16; ++i) {
        path += "0123456789abcdef"[digest[i] >> 4];
        path += "0123456789abcdef"[digest[i] & 15];
    }
    return path;
}

void waitWhile(const std::atomic<std::uint32_t>& word, std::uint32_t expected, const Deadline& until,
               const std::stop_token& stop, Sleep sleep) {
    using namespace std::chrono;
    // A deadline that has passed gives a negative time, and the call returns without sleeping.
    nanoseconds time = until ? duration_cast<nanoseconds>(*until - steady_clock::now()) : nanoseconds::max();
    // No wake comes from a stop request, nor from a process that was killed.
    if (sleep == Sleep::isShort || stop.stop_possible()) time = std::min<nanoseconds>(time, longestSleep);
    if (time <= nanoseconds::zero() || stop.stop_requested()) return;
    const timespec limit = {static_cast<time_t>(time.count() / 1'000'000'000),
                            static_cast<long>(time.count() % 1'000'000'000)};
    // The kernel compares the word with the expected value before it sleeps, so a change made just
    // before is not missed. The private form of the futex would not do, as the waker may be
    // another process. The result is ignored because the caller looks again.
    syscall(SYS_futex, &word, FUTEX_WAIT, expected, &limit, nullptr, 0);
}

void wakeWaiters(const std::atomic<std::uint32_t>& word, int count) {
    syscall(SYS_futex, &word, FUTEX_WAKE, count, nullptr, nullptr, 0);
}

}  // namespace zar
