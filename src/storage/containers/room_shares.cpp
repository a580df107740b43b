/*
 * Decides under one lock whether a node may take more room. While a tenth of the disk is left the
 * answer is yes; below that, limits for each node and for new ones together apply, and the first
 * such call reports the shortage.
 */
#include "storage/containers/room_shares.h"

#include <algorithm>

#include "storage/disk_failures.h"

namespace zar {

bool RoomShares::take(const Taker& taker, std::uint64_t bytes, std::uint64_t left, std::uint64_t all) {
    const std::uint64_t tenth = all / 10;
    const std::lock_guard lock(mutex_);
    Node& node = nodes_[taker.node];
    node.name = taker.name;
    node.grown += bytes;
    if (left >= tenth) {
        isScarce_ = false;
        return true;
    }
    // Counting starts afresh with each new shortage.
    if (!isScarce_) {
        isScarce_ = true;
        ofNewNodes_ = 0;
        for (auto& [id, each] : nodes_) each.ofTheLast = 0;
        tell(left, all);
    }
    // With all = 1000, a known node may take 50 of the last 100 bytes and a new one 10.
    const std::uint64_t most = tenth / 2, mostOfNew = tenth / 10;
    const bool isTooMuch = node.ofTheLast + bytes > (taker.isNew ? mostOfNew : most) ||
                           (taker.isNew && ofNewNodes_ + bytes > most);
    if (!taker.isAlone && isTooMuch) return false;
    node.ofTheLast += bytes;
    if (taker.isNew) ofNewNodes_ += bytes;
    return true;
}

void RoomShares::tell(std::uint64_t left, std::uint64_t all) const {
    // Needs at least one node, which take() has just entered.
    const auto most =
        std::ranges::max_element(nodes_, {}, [](const auto& each) { return each.second.grown; });
    // A server that has begun with a full disk has seen little, and who comes first is not who filled it.
    const bool saysWho = most->second.grown >= all / 1000;
    tellScarceRoom(left, saysWho ? most->second.name : u"", most->second.grown);
}

}  // namespace zar
