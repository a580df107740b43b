// How dates, times and numbers look: the options DATEFORMAT, TIMEFORMAT and
// NUMBERFORMAT choose one of a few forms by number. The engine sets them while
// it starts and when the options change; everything that shows a value reads them.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace zar {

class NationalFormats {
public:
    std::uint32_t dateCode = 0, timeCode = 0, numberCode = 0;
    std::string_view dateFormat = "%m/%d/%Y";  // as strftime reads it
    std::string_view timeFormat = "%H:%M:%S";
    char dateSeparator = '/', timeSeparator = ':';
    std::string_view amWord, pmWord;
    char16_t thousandsSeparator = 0, decimalSeparator = 0;

    // An unknown code keeps the form that is set.
    void applyDate();
    void applyTime();
    void applyNumber();
};

// The formats in force; without an engine the ones of a fresh NationalFormats.
const NationalFormats& nationalFormats();

// 1 to 7: 12/31/2015, 31-12-2015, 2015-12-31, 31.12.2015, 2015.12.31, 2015/12/31, 31/12/2015
void nlSetDateFormat(std::uint32_t code);
// 1 to 5: 23:59:59, 23,59,59, 23.59.59, 11:59:59PM, PM11:59:59
void nlSetTimeFormat(std::uint32_t code);
std::span<const std::string_view> nlTimeFormats();  // all of them
// 1 to 6: 1,000.00  1,000,00  1 000,00  1 000.00  1.000,00  1'000,00
void nlSetNumberFormat(std::uint32_t code);
void nlApplyDateFormat();
void nlApplyTimeFormat();
void nlApplyNumberFormat();

}  // namespace zar
