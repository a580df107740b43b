// Spoils protected verbs on purpose, to see that the other end notices. The test
// flag CRC says which and how:
//
//     bits 0-15  n        16-23  mask to flip, 0 means 1
//     bits 24-27 when:    1 verbs of type n, 2 every n seconds, 4 every n-th verb,
//                         0 with n every n-th data verb, else every data verb
//     bits 28-31 what:    1 the CRC, 2 the type it announces, 4 the stop flag,
//                         else the last byte of the verb
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>

#include "wire/server_verbs.h"

namespace zar {

// Which verbs travel behind a CRC verb.
enum class CrcProtocol : std::uint8_t { none = 0, dataVerbs = 1, allVerbs = 2 };
// As servers say it; any other number is none.
constexpr CrcProtocol crcProtocolOf(std::uint8_t number) {
    return number <= 2 ? static_cast<CrcProtocol>(number) : CrcProtocol::none;
}

// Types 7, 256 and 0x21000: what a file's content travels in.
bool isDataVerb(std::uint32_t code);

class CrcFaults {
public:
    // Called for each protected verb once its CRC is known, while the test flag is set.
    void spoil(verb::CRC& crc, std::span<std::uint8_t> verb);

private:
    bool isDue(std::uint32_t when, std::uint32_t n, std::uint32_t code);

    std::uint32_t counted_ = 0;
    std::optional<std::chrono::steady_clock::time_point> next_;
};

}  // namespace zar
