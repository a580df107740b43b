#include "base/text/uuid.h"

#include <mutex>
#include <random>

#include "base/text/format.h"
#include "platform/time.h"

namespace zar {
namespace {

// What keeps UUIDs apart: one for the whole process, for as long as it runs.
class UuidSource {
public:
    UuidSource() {
        std::random_device random;
        sequence_ = random() % sequences;
        // Not the address of a network card: that would tell which machine it was.
        for (auto& byte : node_) byte = static_cast<std::uint8_t>(random());
        node_[0] |= 1;  // marks an address that no card has
    }

    Uuid next() {
        const std::lock_guard lock(mutex_);
        const std::uint64_t now = theClock().wall() + gregorianDistance;
        if (now > last_) {
            last_ = now;
        } else if (last_ - now < mostAhead) {
            ++last_;  // asked more often than the clock ticks
        } else {
            sequence_ = sequence_ % (sequences - 1) + 1;  // the clock was set back
            last_ = now;
        }
        return {static_cast<std::uint32_t>(last_),
                static_cast<std::uint16_t>(last_ >> 32),
                static_cast<std::uint16_t>((last_ >> 48 & 0xFFF) | 0x1000),
                static_cast<std::uint8_t>((sequence_ >> 8 & 0x3F) | 0x80),
                static_cast<std::uint8_t>(sequence_),
                node_};
    }

private:
    static constexpr std::uint64_t gregorianDistance =
        5748192000000000;  // steps from 1582-10-15 to 1601-01-01
    static constexpr std::uint64_t mostAhead = 32767;
    static constexpr unsigned sequences = 1 << 14;

    std::mutex mutex_;
    std::uint64_t last_ = 0;
    unsigned sequence_;
    std::array<std::uint8_t, 6> node_;
};

}  // namespace

std::string Uuid::text() const {
    std::string text = formatNarrow("%08x-%04x-%04x-%02x%02x-", timeLow, timeMid, timeHighAndVersion,
                                    clockSequenceHigh, clockSequenceLow);
    for (const std::uint8_t byte : node) text += formatNarrow("%02x", byte);
    return text;
}

Uuid uuidCreate() {
    static UuidSource source;
    return source.next();
}

}  // namespace zar
