/*
 * Turns counts, sizes, rates and shares into text or small whole numbers for display. The
 * formatting functions end in utInsertSeparators, which places the separators of the current
 * NationalFormats. Fractions are handed to it as whole hundredths with two decimals, so 149
 * becomes 1.49.
 */
#include "base/text/display_numbers.h"

#include <algorithm>
#include <cmath>

#include "base/text/national_formats.h"

namespace zar {

std::u16string utInsertSeparators(std::string_view digits, unsigned decimals) {
    const NationalFormats& formats = nationalFormats();
    std::u16string out;
    // The sign is set aside first, so that it counts neither for the padding nor for the groups of
    // three.
    if (digits.starts_with('-')) {
        out += u'-';
        digits.remove_prefix(1);
    }
    std::string padded;
    if (decimals > 0 && digits.size() <= decimals) {
        // Fills up with zeros until one digit stands before the point: "5" with two decimals
        // becomes "005" and then 0.05. digits then points into padded, which has to live until the
        // loop ends.
        padded = std::string(decimals + 1 - digits.size(), '0') + std::string(digits);
        digits = padded;
    }
    const std::size_t whole = digits.size() - decimals;
    // Groups are counted back from the decimal point: "1234567" gets separators before indexes 1
    // and 4. Asking for i > 0 keeps one from standing in front of "123". Without a thousands
    // separator the digits run together; without a decimal separator a point is used.
    for (std::size_t i = 0; i < digits.size(); ++i) {
        if (i == whole)
            out += formats.decimalSeparator ? formats.decimalSeparator : u'.';
        else if (i > 0 && i < whole && (whole - i) % 3 == 0 && formats.thousandsSeparator)
            out += formats.thousandsSeparator;
        out += static_cast<char16_t>(digits[i]);
    }
    return out;
}

std::u16string utFormatInt32(std::int32_t value, unsigned decimals) {
    return utInsertSeparators(std::to_string(value), decimals);
}
std::u16string utFormatUInt32(std::uint32_t value, unsigned decimals) {
    return utInsertSeparators(std::to_string(value), decimals);
}
std::u16string utFormatUInt64(std::uint64_t value, unsigned decimals) {
    return utInsertSeparators(std::to_string(value), decimals);
}

std::u16string utFormatByteCount(std::uint64_t bytes) {
    // The second blank makes "B" as wide as the other units, so that columns line up.
    if (bytes < 1024) return utFormatUInt64(bytes) + u"  B";

    // Hundredths of the unit: cut for the small units, rounded for the large ones.
    static constexpr std::u16string_view units[] = {u"KB", u"MB", u"GB", u"TB", u"PB"};
    // Goes up while the number reaches the next unit: 1,048,576 shifted by 20 is 1, so it is shown
    // in MB. Beyond PB there is no further step.
    std::size_t unit = 0;
    while (unit + 1 < std::size(units) && bytes >> (10 * (unit + 2))) ++unit;
    const std::uint64_t size = std::uint64_t{1} << (10 * (unit + 1));
    // Below GB the product is small enough for exact whole numbers, and 1,048,575 bytes are cut to
    // 1,023.99 KB. From GB on, bytes * 100 could overflow, so this goes through double; adding
    // 0.005 rounds to the nearest hundredth.
    const std::uint64_t hundredths =
        unit < 2 ? bytes * 100 / size
                 : static_cast<std::uint64_t>(
                       (static_cast<double>(bytes) / static_cast<double>(size) + 0.005) * 100);
    return utFormatUInt64(hundredths, 2) + u' ' + std::u16string(units[unit]);
}

double utCalcRateKBps(std::uint64_t bytes, double microseconds) {
    return microseconds > 0 ? static_cast<double>(bytes) / 1024 / (microseconds / 1e6) : 0.0;
}

std::u16string utFormatRate(std::uint64_t bytes, double microseconds) {
    const double hundredths = utCalcRateKBps(bytes, microseconds) * 100;
    // The cap keeps the value within 64 bits; converting a larger double would be undefined.
    return utFormatUInt64(static_cast<std::uint64_t>(std::min(hundredths, 1e18)), 2);
}

std::uint32_t utCalcPctReduction(std::uint64_t whole, std::uint64_t part) {
    if (whole == 0 || part >= whole) return 0;
    const double taken = 10000.0 * static_cast<double>(part) / static_cast<double>(whole);
    // Exact as long as part * 10000 fits in 64 bits, otherwise through double. For 1 of 3 this is
    // 3333, and the result 6667 means 66.67 percent.
    const std::uint64_t exact =
        part <= UINT64_MAX / 10000 ? part * 10000 / whole : static_cast<std::uint64_t>(taken);
    // The minimum keeps the unsigned subtraction from going below 0.
    return static_cast<std::uint32_t>(10000 - std::min<std::uint64_t>(exact, 10000));
}

std::uint32_t utProgressCurve(std::uint64_t value, std::uint64_t maximum) {
    if (maximum == 0) return 0;
    const double share = static_cast<double>(std::min(value, maximum)) / static_cast<double>(maximum);
    // 1.57 is a little less than a quarter turn, so the sine stays below 1 and the full value
    // gives 99. Half of the way already gives 70.
    return static_cast<std::uint32_t>(std::sin(share * 1.57) * 100);
}

}  // namespace zar
