// One direction of a connection inside the process: a writer puts buffers in, a
// reader takes them out. The writer may be ahead by two buffers full of verbs, or by
// several with little in them. Either side waits a moment with open eyes before it
// sleeps, so that a question and its answer take no call of the system.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>

#include "session/conversation/buffer_lease.h"

namespace zar {

class VerbQueue {
public:
    enum class Outcome {
        done,
        ended,    // the other side has closed
        aborted,  // by one side or the other
    };

    // One thread at a time for each of these. The last two buffers do not wait.
    Outcome put(BufferLease& buffer, std::size_t size, bool last);
    Outcome take(BufferLease& buffer, std::size_t& size);

    // From any thread. What was put in before the end can still be taken.
    void end() { tell(ended); }
    void abort() { tell(aborted); }

private:
    // A power of two, because the counters run over. The last two buffers may use them all;
    // others leave enough in the pool for whoever reads to answer.
    static constexpr std::size_t places = 16, usedPlaces = 10;

    // Low bits of both counters; a place is one step of them.
    static constexpr std::uint32_t ended = 1, aborted = 2, place = 4;

    struct Place {
        BufferLease buffer;
        std::size_t size = 0;
    };

    // How one side waits, by what it has seen so far.
    class Patience {
    public:
        void wait(const std::atomic<std::uint32_t>& counter, std::uint32_t seen);
        // By whoever has changed the counter.
        void wake();

    private:
        bool pays_ = true;
        unsigned tries_ = 0;
        // std::atomic::wait gives the processor away before it sleeps, for long on a busy machine.
        std::atomic<bool> sleeps_{false};
        std::mutex mutex_;
        std::condition_variable changed_;
    };

    static std::uint32_t count(std::uint32_t counter) { return counter / place; }
    void tell(std::uint32_t what);
    bool hasRoom(std::uint32_t taken, std::size_t size, bool last) const;

    std::array<Place, places> ring_;
    alignas(64) std::atomic<std::uint32_t> written_{0};
    Patience writer_;
    alignas(64) std::atomic<std::uint32_t> taken_{0};
    Patience reader_;
    alignas(64) std::atomic<std::size_t> bytes_{0};  // in the ring
};

}  // namespace zar
