/*
 * Keeps notes of unfinished work as files in a folder of the machine, each locked by the process
 * that still works on it. begin() writes a note and keeps its lock; add() appends to it; end()
 * removes it. When a process dies the kernel drops its lock, so that take() can get the note for
 * takeOver() or payDebts(). Names that begin with a dot are notes not yet complete, and their text
 * is not used.
 */
#include "platform/files/debts.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <system_error>
#include <utility>

#include "platform/errors.h"
#include "platform/files/disk_sync.h"
#include "platform/files/home.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"

namespace zar {
namespace {

std::string folderFor(std::string_view name) {
    const Machine* const machine = current<Machine>();
    return machine ? machine->file(name) : std::string();
}

constexpr time_t longestBeginning = 24 * 60 * 60;

// A text may be a command.
bool isOwn(const Descriptor& file) {
    struct stat facts;
    // Others could have put a file there or changed it, so the owner must be the effective user,
    // and neither group nor others may write (022).
    return fstat(file.number(), &facts) == 0 && facts.st_uid == geteuid() && (facts.st_mode & 022) == 0;
}

}  // namespace

DWORD Debt::begin(std::string_view folder, std::string_view text) {
    static std::atomic<unsigned> count = 0;
    const std::string place = folderFor(folder);
    // Without a machine there is nowhere to write: the answer is success, and file_ stays as it
    // was.
    if (place.empty()) return 0;
    std::error_code error;
    std::filesystem::create_directories(place, error);
    std::string name;
    do name = std::to_string(getpid()) + '-' + std::to_string(++count);
    while (std::filesystem::exists(place + '/' + name, error));  // somebody had this number before
    // Nobody takes it before it is locked. Where a file can be without a name, a kill leaves none until then.
    const std::string begun = place + "/." + name;
    file_ = place + '/' + name;
    // O_TMPFILE makes a file without a name; the branch below serves file systems that do not
    // offer it.
    lock_ = Descriptor(::open(place.c_str(), O_RDWR | O_APPEND | O_TMPFILE | O_CLOEXEC, 0600));
    const bool isNameless = lock_.open();
    if (!isNameless) {
        std::remove(begun.c_str());
        lock_ = Descriptor(::open(begun.c_str(), O_RDWR | O_APPEND | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    }
    const auto getsName = [&] {
        const std::string itself = lock_.path();
        // The path is a link in /proc, so linkat has to follow it to reach the nameless file.
        return isNameless ? linkat(AT_FDCWD, itself.c_str(), AT_FDCWD, file_.c_str(), AT_SYMLINK_FOLLOW) == 0
                          : rename(begun.c_str(), file_.c_str()) == 0;
    };
    DWORD written = 0;
    // The order matters: the file gets its final name only when it is locked, written and on the
    // disk, so whoever finds that name finds a whole text.
    const bool isNoted = lock_.open() && flock(lock_.number(), LOCK_EX) == 0 &&
                         lock_.write({reinterpret_cast<const BYTE*>(text.data()), text.size()}, written) &&
                         fdatasync(lock_.number()) == 0 && getsName();
    if (!isNoted) {
        const bool isFull = errno == ENOSPC || errno == EDQUOT;
        // Read before end(), whose calls may change errno.
        const DWORD why = errorFromErrno(errno);
        end();
        return isFull && giveReserve(current<Machine>()->file("reserve")) ? begin(folder, text) : why;
    }
    syncNames(place);
    return 0;
}

bool Debt::take(const std::string& file, std::string& text) {
    const bool isBegun = !std::string_view(file).substr(file.rfind('/') + 1).starts_with('.');
    Descriptor lock(::open(file.c_str(), O_RDWR | O_APPEND | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat facts;
    // A lock that is held means that the work still goes on. No links are left when somebody
    // settled the debt between the open and the lock here.
    if (!lock.open() || flock(lock.number(), LOCK_EX | LOCK_NB) != 0 || fstat(lock.number(), &facts) != 0 ||
        facts.st_nlink == 0 || !isOwn(lock))
        return false;
    // Nothing was done yet; who begins it now may not have locked it.
    if (!isBegun && facts.st_mtime + longestBeginning < time(nullptr)) std::remove(file.c_str());
    if (!isBegun || readWholeFile(lock.path(), text) != 0) return false;
    file_ = file;
    lock_ = std::move(lock);
    return true;
}

bool Debt::takeOver(std::string_view folder, std::string_view text) {
    const std::string place = folderFor(folder);
    std::error_code error;
    for (const std::string& name : place.empty() ? std::vector<std::string>() : namesIn(place, error)) {
        std::string found;
        if (take(place + '/' + name, found) && found == text) return true;
    }
    // take() keeps each debt that it gets, also one with another text. Forgotten here, it cannot
    // be removed by a later end().
    file_.clear();
    lock_.close();
    return false;
}

void Debt::add(std::string_view text) {
    DWORD written = 0;
    if (lock_.open() && lock_.write({reinterpret_cast<const BYTE*>(text.data()), text.size()}, written))
        (void)fdatasync(lock_.number());
}

void Debt::end() {
    // Removed while the lock is held, so that nobody can take it in between.
    if (!file_.empty()) std::remove(file_.c_str());
    file_.clear();
    lock_.close();
}

void payDebts(std::string_view folder, const std::function<bool(const std::string& text)>& pay) {
    const std::string place = folderFor(folder);
    std::error_code error;
    std::vector<std::string> names;
    if (!place.empty()) names = namesIn(place, error);
    // What was done last is paid first: one mount may lie in another.
    std::ranges::sort(names, std::greater(),
                      [](const std::string& one) { return std::pair(one.size(), one); });
    for (const std::string& name : names) {
        Debt debt;
        std::string text;
        // If pay answers false, only the lock goes with debt; the file waits for the next call.
        if (debt.take(place + '/' + name, text) && pay(text)) debt.end();
    }
}

std::vector<std::string> debtsOf(std::string_view folder) {
    const std::string place = folderFor(folder);
    std::error_code error;
    std::vector<std::string> texts;
    if (place.empty()) return texts;
    for (const std::string& name : namesIn(place, error)) {
        const Descriptor file(
            ::open((place + '/' + name).c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        std::string text;
        // No lock is asked for, so debts of living processes are read too.
        if (!name.starts_with('.') && file.open() && isOwn(file) && readWholeFile(file.path(), text) == 0)
            texts.push_back(std::move(text));
    }
    return texts;
}

}  // namespace zar
