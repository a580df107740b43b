// New nodes register in turn, by the network from which they come: each a little later than the one before.
// Some hundred machines of one house are done in seconds, and thousands of names take a day: names of
// yesterday count as known, and each has a share of its own.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace zar {

class Registrations {
public:
    // How long the next one has to wait. Nothing when that is too long: it may ask again.
    std::optional<std::chrono::microseconds> next(const std::string& network);

private:
    using Time = std::chrono::steady_clock::time_point;
    struct Network {
        std::int64_t count = 0;
        Time free;  // when the next one may register
    };
    std::mutex mutex_;
    std::map<std::string, Network> networks_;
};

}  // namespace zar
