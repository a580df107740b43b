/*
 * Works out percentages and turns 64-bit numbers into text and back, with a fixed answer where a
 * value would overflow.
 */
#include "base/text/numbers.h"

#include "base/text/format.h"

namespace zar {

std::uint64_t dsPercent64(std::uint64_t part, std::uint64_t whole) {
    if (whole == 0) return 100;
    // Halving both keeps the result and the product within 64 bits.
    for (; part > ~std::uint64_t{0} / 100 && whole > 1; part /= 2) whole /= 2;
    // A part that is still too large means that whole has come down to 1, and the result
    // saturates. Otherwise 3 of 4 gives 300 / 4 = 75.
    return part > ~std::uint64_t{0} / 100 ? ~std::uint64_t{0} : part * 100 / whole;
}

std::u16string dsU64ToWStr(std::uint64_t value, int base) {
    return base == 16 ? formatText(u"0x%X", value) : formatText(u"%u", value);
}

std::uint64_t dsWStrToU64(std::u16string_view text, int base) {
    std::uint64_t value = 0;
    for (const char16_t c : text) {
        // A unit below "0" wraps round to a huge number, so the test for more than 9 refuses it
        // too.
        const unsigned digit = c - unsigned{u'0'};
        if (digit > 9 || digit >= static_cast<unsigned>(base)) return 0;
        if (__builtin_mul_overflow(value, static_cast<std::uint64_t>(base), &value) ||
            __builtin_add_overflow(value, std::uint64_t{digit}, &value))
            return 0;
    }
    return value;
}

}  // namespace zar
