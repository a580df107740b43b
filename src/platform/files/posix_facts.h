// What Linux knows of an object's protection, access control lists apart.
#pragma once

#include <cstdint>

namespace zar {

struct PosixFacts {
    std::uint32_t owner = 0;
    std::uint32_t group = 0;
    std::uint32_t mode = 0;  // with the object's type

    friend bool operator==(const PosixFacts&, const PosixFacts&) = default;
};

}  // namespace zar
