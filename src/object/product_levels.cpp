#include "object/product_levels.h"

namespace zar {
namespace {

struct Row {
    std::uint8_t code, version, release, level, product;
};
// clang-format off
constexpr Row rows[] = {
    {1, 5, 1, 0, 3}, {2, 5, 1, 1, 3}, {3, 5, 1, 5, 3}, {4, 5, 1, 6, 3}, {5, 5, 2, 0, 4},
    {6, 5, 2, 2, 4}, {7, 5, 1, 7, 3}, {8, 5, 2, 3, 4}, {9, 5, 3, 0, 4}, {10, 5, 2, 4, 4},
    {11, 5, 3, 2, 4}, {12, 5, 3, 3, 4}, {13, 5, 2, 5, 4}, {14, 5, 3, 4, 4}, {15, 5, 4, 0, 4},
    {16, 5, 3, 5, 4}, {17, 5, 4, 1, 4}, {18, 5, 5, 0, 4}, {19, 5, 4, 2, 4}, {20, 5, 5, 1, 4},
    {21, 6, 1, 0, 4}, {22, 5, 5, 2, 4}, {23, 6, 1, 1, 4}, {24, 5, 4, 3, 4}, {25, 6, 2, 0, 4},
    {26, 6, 1, 2, 4}, {27, 5, 5, 3, 4}, {28, 6, 1, 3, 4}, {29, 6, 2, 1, 4}, {30, 6, 2, 2, 4},
    {33, 6, 3, 0, 4}, {34, 6, 1, 5, 4}, {35, 6, 2, 4, 4}, {36, 6, 3, 1, 4}, {37, 6, 4, 0, 4},
    {38, 7, 1, 0, 4}, {39, 6, 2, 5, 4}, {40, 6, 4, 1, 4}, {41, 7, 1, 1, 4}, {42, 7, 1, 2, 4},
    {43, 7, 1, 3, 4}, {44, 7, 1, 4, 4}, {47, 6, 4, 2, 4}, {48, 6, 4, 3, 4}, {49, 7, 1, 5, 4},
    {50, 7, 1, 6, 4}, {51, 8, 1, 0, 4},
};
// clang-format on

std::u16string_view nameOf(std::uint8_t product) {
    constexpr std::u16string_view names[] = {u"INVALID", u"QORLAN", u"VELK", u"KRV", u"OKV KRV"};
    return names[product < 5 ? product : 0];
}

}  // namespace

ProductLevel utGetServerProduct(std::uint8_t build, std::uint8_t mod) {
    constexpr std::uint8_t mark = 0x80;
    for (const Row& row : rows)
        if (row.code == build)
            return {
                row.version, row.release,         row.level,        static_cast<std::uint8_t>(mod & ~mark),
                row.product, nameOf(row.product), (mod & mark) != 0};
    return {};
}

std::uint8_t utGetServerVersionCode(std::uint8_t version, std::uint8_t release, std::uint8_t level,
                                    std::uint8_t product) {
    for (const Row& row : rows)
        if (row.version == version && row.release == release && row.level == level && row.product == product)
            return row.code;
    return 0;
}

}  // namespace zar
