/*
 * Damages protected verbs on request of a test flag, so that tests can see the receiver notice.
 * spoil splits the flag into fields, lets isDue decide and flips bits in the CRC verb or in the
 * verb behind it. The count and the time carry over from call to call.
 */
#include "session/transport/crc_faults.h"

#include "base/trace/trace.h"

namespace zar {

bool isDataVerb(std::uint32_t code) {
    return code == 7 || code == 256 || code == 0x21000;
}

bool CrcFaults::isDue(std::uint32_t when, std::uint32_t n, std::uint32_t code) {
    const auto everyNth = [&] {
        // With n = 3 the third call is due and counting restarts; 0 and 1 make every call due.
        if (++counted_ < n) return false;
        counted_ = 0;
        return true;
    };
    switch (when) {
        case 1:
            return code == n;
        case 2: {
            const auto now = std::chrono::steady_clock::now();
            // The first verb only starts the clock.
            const bool due = next_ && now >= *next_;
            if (due || !next_) next_ = now + std::chrono::seconds(n);
            return due;
        }
        case 4:
            return everyNth();
        default:
            // Other verbs stop at the first test and so are not counted.
            return isDataVerb(code) && (when != 0 || n == 0 || everyNth());
    }
}

void CrcFaults::spoil(verb::CRC& crc, std::span<std::uint8_t> verb) {
    const auto setting = static_cast<std::uint32_t>(testFlagNumber(TEST_CRC));
    // 0x01000500 gives n 0x500, when 1, what 0 and mask 1.
    const std::uint32_t n = setting & 0xFFFF, when = setting >> 24 & 0xF, what = setting >> 28;
    const std::uint32_t given = setting >> 16 & 0xFF, mask = given ? given : 1;
    const bool due = isDue(when, n, crc.vbFollowing);
    if (due) {
        switch (what) {
            case 1:
                crc.crcValue ^= mask << 24;
                break;
            case 2:
                crc.vbFollowing ^= mask << 24;
                break;
            case 4:
                crc.crcVer ^= static_cast<std::uint8_t>(mask);
                break;
            default:
                verb.back() ^= static_cast<std::uint8_t>(mask);
        }
    }
    ZAR_TRACE(
        TR_SESSVERB,
        "Corrupted this verb? %s Testflag is when: %s, what: %s, mask: %x, n or time: %d verb count: %d\n",
        due ? "yes" : "no",
        when == 1   ? "verb type"
        : when == 2 ? "time"
        : when == 4 ? "every nth"
                    : "every data",
        what == 1   ? "CRC value"
        : what == 2 ? "vbFollow"
        : what == 4 ? "CRC Ver"
                    : "following verb",
        mask, n, counted_);
}

}  // namespace zar
