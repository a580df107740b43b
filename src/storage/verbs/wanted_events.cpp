#include "storage/verbs/wanted_events.h"

#include <algorithm>
#include <array>

namespace zar {
namespace {

constexpr unsigned firstEvent = 14000;
// Backups of virtual machines, and what comes back of them: when it began, how much it was, and how it ended.
constexpr std::array wanted = {14172u, 14173u, 14174u, 14175u, 14176u, 14177u, 14180u, 14185u, 14188u,
                               14189u, 14190u, 14192u, 14306u, 14307u, 14308u, 14309u, 14310u, 14311u};

constexpr auto bits = [] {
    std::array<std::uint8_t, 125> vector{};
    for (const unsigned event : wanted)
        vector[(event - firstEvent) / 8] |= static_cast<std::uint8_t>(0x80 >> (event - firstEvent) % 8);
    return vector;
}();

}  // namespace

ByteView wantedEvents() {
    return bits;
}

bool isWantedEvent(unsigned event) {
    return std::ranges::find(wanted, event) != wanted.end();
}

}  // namespace zar
