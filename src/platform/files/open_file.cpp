/*
 * Carries out reads, writes, seeks, locks and closing for a file on disk, on the one descriptor
 * that it owns. Byte ranges are kept twice: in locks_, which refuses overlaps within this handle,
 * and with the system through lockBytes(). Whatever gives the descriptor up leaves the sharing
 * entry first.
 */
#include "platform/files/open_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/errors.h"
#include "platform/names/path_map.h"

namespace zar {

// The file's number may be another one's as soon as it is gone: its place among the handles goes first.
DiskFile::~DiskFile() {
    sharing().leave();
    // The name goes by its folder's descriptor, so it is still found when the folder has been
    // renamed since.
    if (directory_.open()) unlinkat(directory_.number(), nameToDelete_.c_str(), 0);
}

void DiskFile::deleteOnClose(const LinuxPath& path) {
    directory_ = Descriptor(::open(path.sibling(".").c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    nameToDelete_ = path.view().substr(path.view().rfind('/') + 1);
}

bool DiskFile::readAt(std::span<BYTE> room, DWORD& count, const std::uint64_t* at) {
    return file_.read(room, count, at);
}

bool DiskFile::writeAt(std::span<const BYTE> bytes, DWORD& count, const std::uint64_t* at) {
    return file_.write(bytes, count, at);
}

bool DiskFile::seek(std::int64_t distance, DWORD method, std::uint64_t& position) {
    return file_.seek(distance, method, position);
}

bool DiskFile::size(std::uint64_t& size) {
    return file_.size(size);
}

bool DiskFile::cutHere() {
    std::uint64_t position = 0;
    // Moving by 0 from the current position (method 1) only asks where the pointer is.
    return file_.seek(0, 1, position) && file_.resize(position);
}

bool DiskFile::flush() {
    return fsync(file_.number()) == 0 || failWithErrno();
}

DWORD DiskFile::lastClose() {
    sharing().leave();
    return file_.close() ? 0 : GetLastError();
}

void DiskFile::become(Descriptor other, mode_t type) {
    sharing().leave();
    file_ = std::move(other);
    pathOnly_ = true;
    type_ = type;
}

// The kernel lets one open file take a range twice; Windows does not.
bool DiskFile::lock(std::uint64_t from, std::uint64_t count, bool exclusive, bool wait) {
    const Range wanted{from, count, exclusive};
    {
        const std::lock_guard guard(locksMutex_);
        for (const Range& held : locks_) {
            // Ends don't count: a held range of 10 from 0 meets one from 9 but not one from 10.
            const bool meets = from < held.from + held.count && held.from < from + count;
            if (meets && (exclusive || held.exclusive)) return failWith(ERROR_LOCK_VIOLATION);
        }
        // Listed before the kernel is asked, since that may wait and the mutex is free by then; a
        // refusal takes it out again.
        locks_.push_back(wanted);
    }
    if (setLock(exclusive ? F_WRLCK : F_RDLCK, from, count, wait)) return true;
    const std::lock_guard guard(locksMutex_);
    locks_.erase(std::find(locks_.begin(), locks_.end(), wanted));
    return false;
}

bool DiskFile::unlock(std::uint64_t from, std::uint64_t count) {
    const std::lock_guard guard(locksMutex_);
    const auto held = std::find_if(locks_.begin(), locks_.end(), [&](const Range& range) {
        // Only a range with the same start and length is given back; a part of one is not found.
        return range.from == from && range.count == count;
    });
    if (held == locks_.end()) return failWith(ERROR_NOT_LOCKED);
    locks_.erase(held);
    return setLock(F_UNLCK, from, count, false);
}

bool DiskFile::setLock(int kind, std::uint64_t from, std::uint64_t count, bool wait) const {
    // Windows counts may be larger than off_t: all ones from 100 becomes INT64_MAX - 100.
    const auto most = static_cast<off_t>(std::min<std::uint64_t>(count, INT64_MAX - from));
    if (lockBytes(file_.number(), kind, static_cast<off_t>(from), most, wait)) return true;
    return errno == EACCES ? failWith(ERROR_LOCK_VIOLATION) : failWithErrno();
}

}  // namespace zar
