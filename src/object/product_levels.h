// Objects remember the level of the client that wrote them as one number
// (attrib_t::build and mod). Here it becomes a version, and back.
#pragma once

#include <cstdint>
#include <string_view>

namespace zar {

struct ProductLevel {
    std::uint8_t version = 0, release = 0, level = 0, sublevel = 0;
    std::uint8_t product = 0;
    std::u16string_view productName;  // "OKV KRV"
    bool marked = false;              // the highest bit of the sublevel's byte
};

// All zero for a number that stands for none.
ProductLevel utGetServerProduct(std::uint8_t build, std::uint8_t mod);
// 0 for a version that has no number.
std::uint8_t utGetServerVersionCode(std::uint8_t version, std::uint8_t release, std::uint8_t level,
                                    std::uint8_t product);

}  // namespace zar
