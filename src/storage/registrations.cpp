/*
 * Gives each network a queue of its own, in which every turn granted moves the next one further
 * off.
 */
#include "storage/registrations.h"

#include <algorithm>

#include "platform/time.h"

namespace zar {

std::optional<std::chrono::microseconds> Registrations::next(const std::string& network) {
    constexpr std::chrono::seconds longest(30);
    constexpr std::chrono::hours remembered(24);
    const std::lock_guard lock(mutex_);
    const Time now = theClock().steady();
    std::erase_if(networks_, [&](const auto& each) { return each.second.free + remembered < now; });
    Network& from = networks_.try_emplace(network, Network{0, now}).first->second;
    const Time turn = std::max(from.free, now);
    if (turn - now > longest) return std::nullopt;
    ++from.count;
    // The gap grows with the square: the 100th adds 10 ms, the 1000th a whole second. Who was
    // refused above is not counted.
    from.free = turn + std::chrono::microseconds(from.count * from.count);
    return std::chrono::ceil<std::chrono::microseconds>(turn - now);
}

}  // namespace zar
