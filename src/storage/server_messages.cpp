/*
 * Passes each line on to all who follow at that moment. Every Follower has its own queue, but one
 * mutex guards them all, and one condition wakes whoever waits.
 */
#include "storage/server_messages.h"

#include <utility>

#include "base/text/dates.h"
#include "base/text/format.h"

namespace zar {

void ServerMessages::tell(std::string_view text) {
    constexpr std::size_t mostWaiting = 1000;  // for one who reads too slowly
    // Read without the lock, so that talking to nobody costs little.
    if (!isFollowed_) return;
    while (text.ends_with('\n')) text.remove_suffix(1);
    const std::string line = timeToString(dateGetCurrent()) + " " + std::string(text);
    const std::lock_guard lock(mutex_);
    for (Follower* const follower : followers_)
        if (follower->lines_.size() < mostWaiting)
            follower->lines_.push_back(line);
        else
            ++follower->leftOut_;
    said_.notify_all();
}

ServerMessages::Follower::Follower(ServerMessages& all) : all_(all) {
    const std::lock_guard lock(all_.mutex_);
    all_.followers_.insert(this);
    all_.isFollowed_ = true;
}

ServerMessages::Follower::~Follower() {
    const std::lock_guard lock(all_.mutex_);
    all_.followers_.erase(this);
    // Others may still be listening.
    all_.isFollowed_ = !all_.followers_.empty();
}

std::vector<std::string> ServerMessages::Follower::wait(std::chrono::milliseconds limit) {
    std::unique_lock lock(all_.mutex_);
    all_.said_.wait_for(lock, limit, [&] { return !lines_.empty(); });
    std::vector<std::string> lines = std::exchange(lines_, {});
    // Told last, as a full queue drops the newest: of 1005 lines the first 1000 come, then a note
    // about 5.
    if (const std::size_t left = std::exchange(leftOut_, 0))
        lines.push_back(formatNarrow("%llu more lines came too fast.", left));
    return lines;
}

}  // namespace zar
