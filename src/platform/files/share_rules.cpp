/*
 * Keeps one table for the process of what its handles have open, and refuses a handle that clashes
 * with one already there. enter() checks and records under one lock, leave() takes the record out,
 * and mayDelete() asks the same records. A separate count of entries that forbid deletion lets
 * anyRestrictsDeletion() answer without a lock.
 */
#include "platform/files/share_rules.h"

#include <array>
#include <atomic>
#include <mutex>
#include <vector>

#include "platform/files/files.h"

namespace zar {
namespace {

struct Open {
    FileKey key;
    Sharing sharing;
};

// Parts keep threads that open different files out of each other's way.
struct Part {
    std::mutex mutex;
    std::vector<Open> files;
};
std::array<Part, 64> parts;
std::atomic<int> restrictions{0};

// Only the file number chooses the part, so all streams of a file meet in one and mayDelete()
// needs a single lock.
Part& partOf(const FileKey& key) {
    return parts[key.file % parts.size()];
}

}  // namespace

bool ShareEntry::enter(const FileKey& key, const Sharing& sharing) {
    Part& part = partOf(key);
    const std::lock_guard lock(part.mutex);
    // Both sides must agree: a handle that uses FILE_SHARE_WRITE (2) beside one that allows only
    // FILE_SHARE_READ (1) gives 2 & ~1 = 2 and is refused.
    for (const Open& other : part.files)
        if (other.key == key &&
            ((sharing.uses & ~other.sharing.allows) || (other.sharing.uses & ~sharing.allows)))
            return false;
    part.files.push_back({key, sharing});
    if (!(sharing.allows & FILE_SHARE_DELETE)) restrictions.fetch_add(1, std::memory_order_relaxed);
    key_ = key;
    sharing_ = sharing;
    entered_ = true;
    return true;
}

void ShareEntry::leave() {
    if (!entered_) return;
    entered_ = false;
    if (!(sharing_.allows & FILE_SHARE_DELETE)) restrictions.fetch_sub(1, std::memory_order_relaxed);
    Part& part = partOf(key_);
    const std::lock_guard lock(part.mutex);
    for (Open& open : part.files) {
        if (open.key == key_ && open.sharing.uses == sharing_.uses &&
            open.sharing.allows == sharing_.allows) {
            // The order has no meaning, so the last entry fills the gap. Just one equal entry
            // goes, since several handles may be alike.
            open = part.files.back();
            part.files.pop_back();
            return;
        }
    }
}

bool anyRestrictsDeletion() {
    return restrictions.load(std::memory_order_relaxed) > 0;
}

bool mayDelete(const FileKey& key) {
    Part& part = partOf(key);
    const std::lock_guard lock(part.mutex);
    for (const Open& open : part.files)
        if (open.key.volume == key.volume && open.key.file == key.file &&
            !(open.sharing.allows & FILE_SHARE_DELETE))
            return false;
    return true;
}

}  // namespace zar
