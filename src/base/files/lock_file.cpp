/*
 * Keeps holders apart by an exclusive lock on one byte of a file, asked for again after pauses
 * because the lock call fails at once instead of waiting. psLockFile is one handle with a flag
 * that tells whether it has the lock, and must be opened before it is locked. gtex puts a mutex
 * and a count around such a file, so that a process holds the lock from its first Lock to its last
 * Unlock.
 */
#include "base/files/lock_file.h"

#include <map>

#include "base/files/private_files.h"
#include "base/threads/threads.h"
#include "base/win32_rc.h"
#include "platform/files/files.h"

namespace zar {
namespace {

constexpr std::chrono::milliseconds firstPause{1};
constexpr std::chrono::milliseconds longestPause{100};
constexpr std::chrono::seconds patience{10};

bool lockFirstByte(HANDLE file) {
    OVERLAPPED begin;
    return LockFileEx(file, LOCKFILE_EXCLUSIVE_LOCK | LOCKFILE_FAIL_IMMEDIATELY, 0, 1, 0, &begin);
}

}  // namespace

Rc psLockFile::open(std::u16string_view path) {
    if (file_.isOpen()) return {};
    const Rc rc = psFileOpen(file_, path, GENERIC_READ | GENERIC_WRITE,
                             FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, OPEN_ALWAYS);
    if (rc.ok()) psMakePrivate(path);  // whoever may read it could lock it
    return rc;
}

Rc psLockFile::lock(Wait wait) {
    if (held_) return {};
    // Only pauses count: the whole machine may stand still, and with it who has the lock.
    std::chrono::milliseconds left = wait == Wait::no ? std::chrono::milliseconds(0) : patience;
    // The pauses double from 1 ms to 64 ms, 127 ms together, then stay at 100 ms. Out of ten
    // seconds, 99 of those follow before the time left drops below zero.
    for (std::chrono::milliseconds pause = firstPause;; pause = std::min(pause * 2, longestPause)) {
        if (lockFirstByte(file_.get())) {
            held_ = true;
            return {};
        }
        if (const DWORD error = GetLastError(); error != ERROR_LOCK_VIOLATION)
            return TransWin32RC(error, u"psLockFileLock");
        if (left <= std::chrono::milliseconds(0)) return rc::fileInUse;
        if (const Rc rc = psThreadDelay(pause); rc.failed()) return rc;
        left -= pause;
    }
}

// The lock stands on a file beside the path, because a file that is replaced would take its lock
// away with it. There is no time limit: ten seconds in vain start another ten.
Rc psLockFile::lockToChange(std::u16string_view path) {
    if (const Rc rc = open(std::u16string(path) + u".lock"); rc.failed()) return rc;
    Rc rc = rc::fileInUse;
    while (rc == rc::fileInUse) rc = lock(Wait::tenSeconds);
    return rc;
}

void psLockFile::unlock() {
    if (!held_) return;
    OVERLAPPED begin;
    UnlockFileEx(file_.get(), 0, 1, 0, &begin);
    held_ = false;
}

bool psLockFile::isLocked() {
    if (held_) return true;
    // A failure of another kind counts as locked too, so false means that the lock could be had
    // just now.
    if (lock(Wait::no).failed()) return true;
    unlock();
    return false;
}

bool psLockFile::isAt(std::u16string_view path) const {
    FileHandle there;
    BY_HANDLE_FILE_INFORMATION mine{}, found{};
    return psFileOpen(there, path, 0, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, OPEN_EXISTING)
               .ok() &&
           GetFileInformationByHandle(file_.get(), &mine) &&
           GetFileInformationByHandle(there.get(), &found) &&
           mine.dwVolumeSerialNumber == found.dwVolumeSerialNumber &&
           mine.nFileIndexHigh == found.nFileIndexHigh && mine.nFileIndexLow == found.nFileIndexLow;
}

void psLockFile::close() {
    unlock();
    static_cast<void>(file_.close());
}

std::shared_ptr<gtex> gtex::gtexCreate(const std::u16string& path) {
    static std::mutex making;
    static std::map<std::u16string, std::weak_ptr<gtex>> all;
    const std::lock_guard lock(making);
    // Entries whose last holder has gone are dropped here, or the map would grow with each new
    // path.
    std::erase_if(all, [](const auto& one) { return one.second.expired(); });
    std::shared_ptr<gtex> known = all[path].lock();
    if (!known) all[path] = known = std::make_shared<gtex>(path);
    return known;
}

Rc gtex::Lock(std::chrono::seconds wait) {
    constexpr std::chrono::milliseconds pause(50);
    // The mutex stays held during the pauses, so other threads wait here, and in Unlock, until
    // this attempt ends.
    const std::lock_guard lock(mutex_);
    if (count_ == 0) {
        if (const Rc rc = file_.open(path_); rc.failed()) return rc;
        std::chrono::milliseconds left = wait;
        Rc rc = file_.lock(psLockFile::Wait::no);
        for (; rc == rc::fileInUse && left.count() > 0; left -= pause) {
            if (const Rc stopped = psThreadDelay(pause); stopped.failed()) return stopped;
            rc = file_.lock(psLockFile::Wait::no);
        }
        if (rc.failed()) return rc == rc::fileInUse ? Rc(rc::timedOut) : rc;
    }
    ++count_;
    return {};
}

void gtex::Unlock() {
    const std::lock_guard lock(mutex_);
    // Closing, and not just unlocking, makes the next Lock open what the path names then.
    if (count_ > 0 && --count_ == 0) file_.close();
}

}  // namespace zar
