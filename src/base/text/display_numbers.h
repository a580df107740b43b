// Numbers as people read them in statistics, progress lines and traces: with the
// separators of the NUMBERFORMAT option, bytes in a fitting unit. To line them
// up, print them through a field: formatText(u"%12s", utFormatUInt32(files)).
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace zar {

// Puts separators into a text of digits, which may begin with "-". The last
// `decimals` digits stand behind a decimal point: "5" with two is 0.05.
std::u16string utInsertSeparators(std::string_view digits, unsigned decimals = 0);

std::u16string utFormatInt32(std::int32_t value, unsigned decimals = 0);
std::u16string utFormatUInt32(std::uint32_t value, unsigned decimals = 0);
std::u16string utFormatUInt64(std::uint64_t value, unsigned decimals = 0);

// "1,023  B", "1.49 KB" and so on up to "PB".
std::u16string utFormatByteCount(std::uint64_t bytes);

// Kilobytes per second; 0 when no time has passed.
double utCalcRateKBps(std::uint64_t bytes, double microseconds);
std::u16string utFormatRate(std::uint64_t bytes, double microseconds);  // with two decimals

// The share of the whole that the part does not take, in hundredths of a percent, at least 0.
std::uint32_t utCalcPctReduction(std::uint64_t whole, std::uint64_t part);

// 0 to 99: progress that runs fast at first and slows down towards the end.
std::uint32_t utProgressCurve(std::uint64_t value, std::uint64_t maximum);

}  // namespace zar
