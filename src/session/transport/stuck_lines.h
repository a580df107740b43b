// Lines that let only small packets through, as some tunnels do: each new connection greets, and then takes
// nothing. What is connected after such a one sends smaller packets, and time without progress counts over
// all of them.
#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>

namespace zar {

class StuckLines {
public:
    // The other end has confirmed nothing for long, and so many bytes before.
    void noteStuck(std::uint64_t confirmed);
    void noteEnd(std::uint64_t confirmed);

    // For the next connection: bytes in a packet, 0 as the system finds best.
    int largestSegment() const;
    // How long such connections followed each other.
    std::chrono::steady_clock::duration lasting() const;

private:
    using Clock = std::chrono::steady_clock;

    mutable std::mutex mutex_;
    unsigned count_ = 0;
    Clock::time_point first_, last_;
};

}  // namespace zar
