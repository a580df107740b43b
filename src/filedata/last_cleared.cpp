/*
 * Keeps a mark of the folder asked about last, one for the whole process, and tells whether the
 * next one is the same.
 */
#include "filedata/last_cleared.h"

#include <array>
#include <cstdint>
#include <mutex>
#include <utility>

#include "platform/files/folder.h"

namespace zar {
namespace {

using Mark = std::array<std::uint64_t, 5>;

Mark exchangeLast(const Mark& now) {
    static std::mutex mutex;
    static Mark last{};
    const std::lock_guard guard(mutex);
    return std::exchange(last, now);
}

}  // namespace

bool wasLastCleared(const Folder& folder) {
    const struct statx& facts = folder.facts();
    // The time of birth tells a new folder from a deleted one whose inode number it has got.
    const Mark now{facts.stx_dev_major, facts.stx_dev_minor, facts.stx_ino,
                   static_cast<std::uint64_t>(facts.stx_btime.tv_sec), facts.stx_btime.tv_nsec};
    return exchangeLast(now) == now;
}

void forgetLastCleared() {
    exchangeLast({});
}

}  // namespace zar
