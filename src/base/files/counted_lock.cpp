/*
 * Shares one lock object per path within the process and counts how often it is taken. Only the
 * first Lock touches the file and only the last Unlock closes it.
 */
#include "base/files/counted_lock.h"

#include <map>

#include "base/threads/threads.h"

namespace zar {

std::shared_ptr<gtex> gtex::gtexCreate(const std::u16string& path) {
    static std::mutex making;
    static std::map<std::u16string, std::weak_ptr<gtex>> all;
    const std::lock_guard lock(making);
    // The map holds weak pointers, so a lock lives as long as its users; entries of dead ones are
    // cleared here.
    std::erase_if(all, [](const auto& one) { return one.second.expired(); });
    std::shared_ptr<gtex> known = all[path].lock();
    if (!known) all[path] = known = std::make_shared<gtex>(path);
    return known;
}

Rc gtex::Lock(std::chrono::seconds wait) {
    constexpr std::chrono::milliseconds pause(50);
    // Held through the whole wait, so other threads that call Lock or Unlock on this object wait
    // as well.
    const std::lock_guard lock(mutex_);
    if (count_ == 0) {
        if (const Rc rc = file_.open(path_); rc.failed()) return rc;
        std::chrono::milliseconds left = wait;
        Rc rc = file_.lock(psLockFile::Wait::no);
        // A wait of one second allows 20 pauses of 50 ms, so 21 attempts; a wait of zero allows
        // one.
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
    if (count_ > 0 && --count_ == 0) file_.close();
}

}  // namespace zar
