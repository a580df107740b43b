/*
 * Checks separators, units, rates and shares against literal texts, with a comma and a point set
 * as the current separators.
 */
#include "base/text/display_numbers.h"

#include <gtest/gtest.h>

#include "base/current.h"
#include "base/text/national_formats.h"
#include "platform/text/text.h"

namespace zar {
namespace {

class DisplayNumbers : public testing::Test {
protected:
    DisplayNumbers() {
        // Set here so that the expected texts do not depend on the defaults of NationalFormats.
        formats_.thousandsSeparator = u',';
        formats_.decimalSeparator = u'.';
    }
    // Declared first, so it is there before present_ takes it and goes after it.
    NationalFormats formats_;
    Present<NationalFormats> present_{formats_};
};

TEST_F(DisplayNumbers, haveSeparatorsInTheRightPlaces) {
    struct {
        const char* digits;
        unsigned decimals;
        const char* shown;
    } const cases[] = {
        {"1234567", 0, "1,234,567"}, {"-1234", 0, "-1,234"},    {"-123", 0, "-123"}, {"5", 2, "0.05"},
        {"-5", 2, "-0.05"},          {"100000", 2, "1,000.00"}, {"999", 0, "999"},   {"", 0, ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(toUtf8(utInsertSeparators(c.digits, c.decimals)), c.shown) << c.digits;
    // The largest value has twenty digits, so the first group is a short one.
    EXPECT_EQ(utFormatUInt64(UINT64_MAX), u"18,446,744,073,709,551,615");
}

TEST_F(DisplayNumbers, byteCountsTakeAFittingUnit) {
    struct {
        std::uint64_t bytes;
        const char* shown;
    } const cases[] = {
        {0, "0  B"},
        {1023, "1,023  B"},
        {1024, "1.00 KB"},
        {1535, "1.49 KB"},
        {(1 << 20) - 1, "1,023.99 KB"},
        {1 << 20, "1.00 MB"},
        {1610612735, "1.50 GB"},
        {std::uint64_t{3} << 50, "3.00 PB"},
        {UINT64_MAX, "16,384.00 PB"},
    };
    for (const auto& c : cases) EXPECT_EQ(toUtf8(utFormatByteCount(c.bytes)), c.shown) << c.bytes;
}

TEST_F(DisplayNumbers, ratesAndShares) {
    EXPECT_EQ(utFormatRate(1 << 20, 1e6), u"1,024.00");
    // No time has passed, so the rate is 0 and nothing is divided by zero.
    EXPECT_EQ(utFormatRate(1 << 20, 0), u"0.00");
    EXPECT_EQ(utCalcPctReduction(3, 1), 6667u);
    EXPECT_EQ(utCalcPctReduction(3, 4), 0u);
    EXPECT_EQ(utCalcPctReduction(0, 4), 0u);
    // Here part * 10000 would not fit in 64 bits, so this goes through the calculation in double.
    EXPECT_EQ(utCalcPctReduction(UINT64_MAX, UINT64_MAX / 2), 5000u);
    // A value beyond the maximum counts as the maximum, which gives 99 and not 100.
    EXPECT_EQ(utProgressCurve(5, 3), 99u);
    EXPECT_EQ(utProgressCurve(0, 0), 0u);
}

}  // namespace
}  // namespace zar
