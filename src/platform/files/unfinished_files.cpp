/*
 * Names files that are still being written so that leftovers can be told from files in use, and
 * removes the leftovers. A name carries the process and a second, from which hasLivingOwner()
 * judges whether the writer still runs; a lock taken by holdUnfinishedFile() shows it where the
 * process number does not. removeIn() walks a folder, and on request those below it, and deletes
 * what has no living owner. Apart from that, each thread remembers the final name of the last file
 * it announced.
 */
#include "platform/files/unfinished_files.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <cstdint>
#include <ctime>
#include <memory>
#include <utility>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/folder.h"
#include "platform/files/open_file.h"
#include "platform/names/path_map.h"
#include "platform/processes/each_program.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::string_view beginning = ".zar-";

constexpr long long firstSecond = 1'500'000'000;  // no program of this kind is older

// ".zar-<process>-<second of its first such file>-<number>"; no process for any other name.
struct Owner {
    pid_t process = 0;
    long long second = 0;
};
// ".zar-412-1700000000-3" gives process 412 and second 1700000000. A part that is missing, zero or
// negative gives no process, and so does anything after the third number: files with such names
// are never removed here.
Owner ownerOf(std::string_view name) {
    if (!name.starts_with(beginning)) return {};
    name.remove_prefix(beginning.size());
    long long parts[3] = {};
    for (long long& part : parts) {
        const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), part);
        if (error != std::errc() || part <= 0) return {};
        name.remove_prefix(static_cast<std::size_t>(end - name.data()));
        // The third number must end the name, and the first two must have a '-' behind them.
        const bool last = &part == &parts[2];
        if (last != name.empty() || (!last && name.front() != '-')) return {};
        if (!last) name.remove_prefix(1);
    }
    return parts[1] < firstSecond ? Owner() : Owner{static_cast<pid_t>(parts[0]), parts[1]};
}

// Some computers start with a clock that is decades behind.
long long secondForNames() {
    const long long now = std::time(nullptr);
    // A clock at 1000 gives 1500001000, which ownerOf() accepts; the bare 1000 would make the file
    // look like a stranger's.
    return now < firstSecond ? now + firstSecond : now;
}

std::string ownBeginning() {
    static std::atomic<std::uint64_t> known{0};  // with the process in front: one that was forked is younger
    const auto process = static_cast<std::uint64_t>(getpid());
    std::uint64_t own = known;
    // The upper half holds the process and the lower half the second. A forked child inherits the
    // parent's value, sees that the process differs and takes a second of its own.
    if (own >> 32 != process) {
        const std::uint64_t first = process << 32 | static_cast<std::uint32_t>(secondForNames());
        // When the exchange fails, it puts the other thread's value into own, so all threads use
        // the same beginning.
        if (known.compare_exchange_strong(own, first)) own = first;  // else another thread was faster
    }
    return std::string(beginning) + std::to_string(process) + '-' +
           std::to_string(static_cast<std::uint32_t>(own)) + '-';
}

bool hasLivingOwner(int directory, const char* name) {
    if (std::string_view(name).starts_with(ownBeginning())) return true;  // another thread writes it
    // 100 seconds after the one in the name, ago is 98; a second that lies ahead of the clock
    // gives 0 and not a negative time.
    const auto [owner, second] = ownerOf(name);
    // The moment may have been any within that second, and clocks are corrected a little.
    const std::chrono::seconds ago(std::max(std::time(nullptr) - second - 2, 0LL));
    // In a container a number is always the same.
    if (owner != getpid() && isStillRunning(owner, ago)) return true;
    // O_NONBLOCK keeps a pipe of such a name from holding up the search.
    const Descriptor file(openat(directory, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (!file.open()) return lacksFiles(errno);  // nobody can tell
    // The writer's lock is exclusive, so a shared one that would have to wait means that somebody
    // still holds the file. The probe's own lock ends when the descriptor is closed.
    return flock(file.number(), LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

void removeIn(Descriptor folder, bool below) {
    struct stat top {};
    const auto close = [](DIR* open) { closedir(open); };
    if (!folder.open() || fstat(folder.number(), &top) != 0) return;
    const std::unique_ptr<DIR, decltype(close)> entries(fdopendir(folder.number()), close);
    if (!entries) return;
    // The directory stream owns the descriptor from now on and closes it; without the release it
    // would be closed twice.
    const int directory = folder.release();
    while (const dirent* entry = readdir(entries.get())) {
        const std::string_view name = entry->d_name;
        // Tried as a file first, and as a folder only if the system says it is one. A folder that
        // still has something in it stays.
        if (ownerOf(name).process != 0 && !hasLivingOwner(directory, entry->d_name) &&
            unlinkat(directory, entry->d_name, 0) != 0 && errno == EISDIR)
            unlinkat(directory, entry->d_name, AT_REMOVEDIR);
        // Some file systems do not tell the type; then the O_DIRECTORY below decides.
        if (!below || name == "." || name == ".." || (entry->d_type != DT_DIR && entry->d_type != DT_UNKNOWN))
            continue;
        Descriptor inside(openat(directory, entry->d_name, O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW));
        struct stat facts {};
        // Stays on the disk of the folder it came from, so nothing in a file system mounted below
        // is touched.
        if (inside.open() && fstat(inside.number(), &facts) == 0 && facts.st_dev == top.st_dev)
            removeIn(std::move(inside), below);
    }
}

void removeIn(std::u16string_view directory, bool below) {
    DWORD error = 0;
    // Opening "." anew gives a descriptor that may be handed over and closed, while the folder
    // keeps its own.
    if (const FolderPtr folder = Folder::open(directory, Folder::Links::trusted, error))
        removeIn(Descriptor(openat(folder->number(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)), below);
}

}  // namespace

static thread_local std::pair<std::string, std::string> lastNames;  // without their folder

// Only the last pair is kept, and for this thread alone: laterNameOf() must be called on the same
// thread, before the next file is announced.
void willBeCalled(std::u16string_view unfinished, std::u16string_view name) {
    const auto last = [](std::u16string_view path) {
        const LinuxPath whole(path);
        return std::string(whole.view().substr(whole.view().rfind('/') + 1));
    };
    lastNames = {last(unfinished), last(name)};
}

std::string laterNameOf(std::string path) {
    const std::size_t begin = path.rfind('/') + 1;
    // With "a.txt" announced for ".zar-412-1700000000-3", "/x/.zar-412-1700000000-3" becomes
    // "/x/a.txt". Other paths come back unchanged.
    if (path.substr(begin) == lastNames.first) path.replace(begin, path.npos, lastNames.second);
    return path;
}

bool isUnfinishedName(std::u16string_view name) {
    // The beginning is compared first, which spares most names the conversion to UTF-8.
    return name.starts_with(u".zar-") && ownerOf(toUtf8(name)).process != 0;
}

std::string unfinishedFileName() {
    static std::atomic<unsigned> number{0};
    // Counts from 1, because ownerOf() does not accept a 0. The number is shared by all threads,
    // so no two get the same name.
    return ownBeginning() + std::to_string(++number);
}

void holdUnfinishedFile(HANDLE file) {
    // This is the lock that hasLivingOwner() looks for. It does not wait, and a failure is not
    // reported: then only the process and the second speak for the file.
    if (const OpenFile* object = openFile(file)) flock(object->descriptor(), LOCK_EX | LOCK_NB);
}

void removeUnfinishedFiles(std::u16string_view directory) {
    removeIn(directory, false);
}

void removeUnfinishedFilesBelow(std::u16string_view directory) {
    removeIn(directory, true);
}

}  // namespace zar
