// RESOURCEUTILIZATION: how many sessions and producers a run may have, and how
// soon the monitor brings in more.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <iterator>

namespace zar {

struct RunLimits {
    std::uint32_t sessions;          // no worker opens one beyond these
    std::uint32_t producerSessions;  // producers beyond these share a session
    std::chrono::seconds time;       // of waiting until the monitor acts
};

constexpr RunLimits runLimitsOf(std::int32_t utilization, bool serverTakesMany) {
    using std::chrono::seconds;
    constexpr RunLimits rows[] = {
        {2, 1, seconds(45)}, {1, 0, seconds(45)}, {2, 1, seconds(45)}, {3, 1, seconds(45)},
        {3, 1, seconds(30)}, {4, 2, seconds(30)}, {4, 2, seconds(20)}, {5, 2, seconds(20)},
        {6, 3, seconds(20)}, {7, 3, seconds(20)}, {8, 4, seconds(10)},
    };
    if (utilization >= 3 && !serverTakesMany) utilization = 0;
    if (utilization < static_cast<std::int32_t>(std::size(rows))) return rows[std::max(utilization, 0)];
    const auto sessions = static_cast<std::uint32_t>(utilization);
    return {sessions, sessions / 2, seconds(10)};
}

}  // namespace zar
