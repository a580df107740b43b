/*
 * Turns the numeric codes for dates, times and numbers into format strings and separators by
 * looking them up in fixed tables. The setters store a code in the current NationalFormats and
 * then apply it; the nlApply functions apply the code that is already stored there. Readers get
 * the same object through nationalFormats().
 */
#include "base/text/national_formats.h"

#include "base/current.h"

namespace zar {
namespace {

// Indexed by code, with 0 the same as 1. Each form has its separator at index 2, where applyDate
// reads it.
constexpr std::string_view dateFormats[] = {
    "%m/%d/%Y", "%m/%d/%Y", "%d-%m-%Y", "%Y-%m-%d", "%d.%m.%Y", "%Y.%m.%d", "%Y/%m/%d", "%d/%m/%Y",
};
// The last form starts with %p, which moves its first separator from index 2 to 4.
constexpr std::string_view timeFormats[] = {
    "%H:%M:%S", "%H:%M:%S", "%H,%M,%S", "%H.%M.%S", "%I:%M:%S%p", "%p%I:%M:%S",
};
struct Separators {
    char16_t thousands, decimal;
};
// Entry 0 only fills the place, so that the code can serve as index; applyNumber starts at 1.
constexpr Separators numberFormats[] = {
    {0, 0}, {u',', u'.'}, {u',', u','}, {u' ', u','}, {u' ', u'.'}, {u'.', u','}, {u'\'', u','},
};

void change(auto&& apply) {
    // Without a current object the change is dropped.
    if (NationalFormats* formats = current<NationalFormats>()) apply(*formats);
}

}  // namespace

void NationalFormats::applyDate() {
    if (dateCode < std::size(dateFormats)) dateFormat = dateFormats[dateCode];
    dateSeparator = dateFormat[2];
}

void NationalFormats::applyTime() {
    if (timeCode < std::size(timeFormats)) timeFormat = timeFormats[timeCode];
    const bool twelveHours = timeCode == 4 || timeCode == 5;
    amWord = twelveHours ? "AM" : "";
    pmWord = twelveHours ? "PM" : "";
    timeSeparator = timeFormat[timeCode == 5 ? 4 : 2];
}

void NationalFormats::applyNumber() {
    if (numberCode >= 1 && numberCode < std::size(numberFormats)) {
        thousandsSeparator = numberFormats[numberCode].thousands;
        decimalSeparator = numberFormats[numberCode].decimal;
    }
    // Zero means that no code has set the separator yet: a fresh object with code 0 ends up with
    // "," and ".".
    if (thousandsSeparator == 0) thousandsSeparator = u',';
    if (decimalSeparator == 0) decimalSeparator = u'.';
}

const NationalFormats& nationalFormats() {
    return currentOrFresh<NationalFormats>();
}

std::span<const std::string_view> nlTimeFormats() {
    return timeFormats;
}

void nlSetDateFormat(std::uint32_t code) {
    // The code is stored first, since applyDate reads it from the object.
    change([code](NationalFormats& formats) { formats.dateCode = code, formats.applyDate(); });
}
void nlSetTimeFormat(std::uint32_t code) {
    change([code](NationalFormats& formats) { formats.timeCode = code, formats.applyTime(); });
}
void nlSetNumberFormat(std::uint32_t code) {
    change([code](NationalFormats& formats) { formats.numberCode = code, formats.applyNumber(); });
}
void nlApplyDateFormat() {
    change([](NationalFormats& formats) { formats.applyDate(); });
}
void nlApplyTimeFormat() {
    change([](NationalFormats& formats) { formats.applyTime(); });
}
void nlApplyNumberFormat() {
    change([](NationalFormats& formats) { formats.applyNumber(); });
}

}  // namespace zar
