// Dates and times as people type them.
#include <optional>
#include <string>

#include "base/text/dates.h"
#include "base/text/national_formats.h"
#include "base/text/strings.h"
#include "platform/text/letters.h"

namespace zar {
namespace {

void skipBlanks(std::string_view& text) {
    while (!text.empty() && CharIsSpace(text[0])) text.remove_prefix(1);
}

// Reads a decimal number; anything that a date never holds reads as its nearest, a million.
std::optional<int> takeNumber(std::string_view& text) {
    skipBlanks(text);
    if (text.empty() || !isAsciiDigit(text[0])) return std::nullopt;
    int number = 0;
    // Stopping at a million keeps number * 10 + 9 well inside an int, however many digits come.
    for (; !text.empty() && isAsciiDigit(text[0]); text.remove_prefix(1))
        number = std::min(number * 10 + (text[0] - '0'), 1000000);
    return number;
}

// Blanks before the separator are not skipped, while takeNumber skips those before a number: "1.
// 2" passes, "1 .2" does not.
bool take(std::string_view& text, char separator) {
    if (text.empty() || text[0] != separator) return false;
    text.remove_prefix(1);
    return true;
}

// The first `most` conversions of a strftime format, without their modifiers, and
// the character that separates them.
std::string conversions(std::string_view format, std::size_t most, char& separator) {
    std::string found;
    separator = '\0';
    // For "%I:%M:%S %p" this finds "IMSp" and ':'. Only the first character after a conversion
    // becomes the separator, so the blank before %p is dropped. The bound i + 1 keeps a '%' at the
    // very end from being read past.
    for (std::size_t i = 0; i + 1 < format.size() && found.size() < most; ++i) {
        if (format[i] != '%') {
            if (!found.empty() && separator == '\0') separator = format[i];
            continue;
        }
        ++i;
        if ((format[i] == 'E' || format[i] == 'O') && i + 1 < format.size()) ++i;
        found += format[i];
    }
    return found;
}

constexpr int monthLength(int month, int year) {
    if (month == 2) return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0 ? 29 : 28;
    return month == 4 || month == 6 || month == 9 || month == 11 ? 30 : 31;
}

}  // namespace

DateParse dateParse(std::string_view text, dsDate& date) {
    // No other format begins with four digits and a dash.
    const bool isInternational = text.find_first_not_of("0123456789") == 4 && text[4] == '-';
    if (isInternational) return dateParseFormat(text, "%Y-%m-%d", date);
    if (!take(text, '+')) return dateParseFormat(text, nationalFormats().dateFormat, date);
    const auto days = takeNumber(text);
    if (!days) return DateParse::invalid;
    // The time of day becomes the present one as well, while dateParseFormat leaves the caller's.
    date = dateAddDays(dateGetCurrent(), static_cast<std::uint32_t>(*days));
    return DateParse::valid;
}

DateParse timeParse(std::string_view text, dsDate& date) {
    return timeParseFormat(text, nationalFormats().timeFormat, date);
}

// Reads up to three numbers in the order of the format and stores them only once all are valid;
// the time of day in `date` stays. Text behind the last number is not looked at, which
// hostDateIsValid relies on, since dateToStrings may add blanks there.
DateParse dateParseFormat(std::string_view text, std::string_view format, dsDate& date) {
    char separator;
    // A field that the format does not name stays -1 and fails the range checks below.
    int year = -1, month = -1, day = -1;
    bool first = true;
    for (const char conversion : conversions(format, 3, separator)) {
        if (!first && !take(text, separator)) return DateParse::invalid;
        first = false;
        const auto number = takeNumber(text);
        if (!number) return DateParse::invalid;
        if (conversion == 'm') month = *number;
        if (conversion == 'd') day = *number;
        if (conversion == 'Y' || conversion == 'y') year = *number;
    }
    if (year < 0 || year >= 65535 || (year >= 100 && year < 1990)) return DateParse::invalid;
    // 0 to 89 become 2000 to 2089 and 90 to 99 become 1990 to 1999, so 75 is 2075.
    if (year < 100) year += year < 90 ? 2000 : 1900;
    if (month < 1 || month > 12 || day < 1 || day > monthLength(month, year)) return DateParse::invalid;
    date = dsDate(static_cast<std::uint16_t>(year), static_cast<std::uint8_t>(month),
                  static_cast<std::uint8_t>(day), date.hour, date.minute, date.second);
    return DateParse::valid;
}

DateParse timeParseFormat(std::string_view text, std::string_view format, dsDate& date) {
    char separator;
    std::string order = conversions(format, 4, separator);
    const std::size_t wordAt = order.find('p');
    const bool hasWord = wordAt != order.npos;
    // A twelve-hour field needs AM or PM to be clear, and the word makes sense only with such a
    // field, so the format must have both or neither.
    if (hasWord != (order.find('I') != order.npos)) return DateParse::badFormat;
    // From here on `order` holds only number fields, so that its size can be compared with
    // `fields`.
    if (hasWord) order.erase(wordAt, 1);

    const auto takeWord = [&]() -> std::optional<bool> {  // true: afternoon
        skipBlanks(text);
        std::size_t length = 0;
        while (length < text.size() && !isAsciiDigit(text[length]) && !CharIsSpace(text[length])) ++length;
        const std::string_view word = text.substr(0, length);
        text.remove_prefix(length);
        if (StriCmp(word, "AM") == 0) return false;
        if (StriCmp(word, "PM") == 0) return true;
        return std::nullopt;
    };
    // People type the word where the format shows it, or behind the time.
    std::optional<bool> afternoon;
    skipBlanks(text);
    const bool wordFirst = hasWord && wordAt == 0 && !text.empty() && !isAsciiDigit(text[0]);
    // This tests whether a word was recognised, not which one: AM holds false and still passes.
    if (wordFirst && !(afternoon = takeWord())) return DateParse::invalid;

    int hour = -1, minute = 0, second = 0;
    std::size_t fields = 0;
    for (const char conversion : order) {
        const auto number = takeNumber(text);
        if (!number) break;
        if (conversion == 'H' || conversion == 'I') hour = *number;
        if (conversion == 'M') minute = *number;
        if (conversion == 'S') second = *number;
        ++fields;
        // A missing separator ends the time early: "9:30" for "%H:%M:%S" stops after two fields
        // and leaves the seconds 0.
        if (fields < order.size() && !take(text, separator)) break;
    }
    // A short time leaves away what comes last: seconds, or minutes and seconds.
    const bool isShort = fields > 0 && fields < order.size();
    // A short time must have given the hour, and if it has two fields the second must be the
    // minutes; else what was left out would not be the smallest units.
    if (fields == 0 || (isShort && (hour < 0 || (fields == 2 && order[1] != 'M')))) return DateParse::invalid;
    if (hasWord && !wordFirst && !(afternoon = takeWord())) return DateParse::invalid;
    skipBlanks(text);
    if (!text.empty()) return DateParse::invalid;

    // A format without an hour field leaves the hour at -1, which fails here.
    if (hour < (hasWord ? 1 : 0) || hour > (hasWord ? 12 : 23) || minute > 59 || second > 59)
        return DateParse::invalid;
    // 12 AM becomes 0, 12 PM stays 12 and 3 PM becomes 15.
    if (hasWord) hour = hour % 12 + (*afternoon ? 12 : 0);
    date.hour = static_cast<std::uint8_t>(hour);
    date.minute = static_cast<std::uint8_t>(minute);
    date.second = static_cast<std::uint8_t>(second);
    return DateParse::valid;
}

}  // namespace zar
