// News of an operation that another client carries out for this one.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "base/text/ds_date.h"

namespace zar {

struct RemoteOperation {
    std::uint32_t code = 0;
    dsDate date;
    std::array<std::uint8_t, 2> flags{};
    std::array<std::uint8_t, 32> block{};
    std::array<std::u16string, 8> texts;
    std::uint64_t value = 0;
    std::array<std::uint8_t, 3> moreFlags{};
};

}  // namespace zar
