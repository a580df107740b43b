// What is left of a disk that is nearly full. Of the last tenth no node gets more than half while there are
// others. A new one (catalogue/new_nodes.h) gets a tenth, and all of them together no more than a known one.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>

namespace zar {

class RoomShares {
public:
    struct Taker {
        std::int64_t node = 0;
        std::u16string name = {};
        bool isNew = false;
        bool isAlone = true;  // nobody else could want the rest
    };
    // So much more on a disk of which so much is left. False when that is for others.
    bool take(const Taker& taker, std::uint64_t bytes, std::uint64_t left, std::uint64_t all);

private:
    struct Node {
        std::u16string name;
        std::uint64_t grown = 0;      // since the server began
        std::uint64_t ofTheLast = 0;  // since the last tenth was reached
    };
    void tell(std::uint64_t left, std::uint64_t all) const;

    std::mutex mutex_;
    std::map<std::int64_t, Node> nodes_;
    std::uint64_t ofNewNodes_ = 0;
    bool isScarce_ = false;
};

}  // namespace zar
