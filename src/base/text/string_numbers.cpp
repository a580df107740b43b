// Texts to numbers, as the C library reads them.
#include <charconv>
#include <limits>
#include <type_traits>

#include "base/text/strings.h"
#include "platform/text/letters.h"

namespace zar {
namespace {

template <class Char>
std::size_t blanks(std::basic_string_view<Char> text) {
    std::size_t count = 0;
    while (count < text.size() && CharIsSpace(text[count])) ++count;
    return count;
}

unsigned digit(auto c) {
    if (isAsciiDigit(c)) return static_cast<unsigned>(c - '0');
    // Letters count from 10 for a to 35 for z, in either case. 99 lies above every base up to 36
    // and so ends a number.
    return isAsciiLetter(c) ? static_cast<unsigned>(asciiLower(c) - 'a') + 10 : 99;
}

template <class Number, class Char>
Number parse(std::basic_string_view<Char> text, std::size_t* end, int base) {
    using Limits = std::numeric_limits<Number>;
    // Set at once, so that a text without a number leaves 0 here, even if blanks or a sign were
    // passed.
    if (end) *end = 0;
    std::size_t at = blanks(text);
    const auto is = [&](std::size_t i, char c) { return i < text.size() && text[i] == Char(c); };
    const bool minus = is(at, '-');
    if (minus || is(at, '+')) ++at;
    // The prefix counts only with a hexadecimal digit behind it. Of "0xg" just the "0" is read,
    // and end becomes 1.
    const bool hex = is(at, '0') && (is(at + 1, 'x') || is(at + 1, 'X')) && at + 2 < text.size() &&
                     digit(text[at + 2]) < 16;
    if (hex && (base == 0 || base == 16)) at += 2, base = 16;
    // With base 0 the text decides: "0x1F" is 31, "017" is 15 and "17" is 17.
    if (base == 0) base = is(at, '0') ? 8 : 10;

    const std::size_t first = at;
    std::uint64_t value = 0;
    bool over = false;
    for (; at < text.size(); ++at) {
        const std::uint64_t next = digit(text[at]);
        if (next >= static_cast<unsigned>(base)) break;
        // After an overflow the value is no longer touched, but the loop goes on, so that end
        // still lands behind the last digit.
        over = over || __builtin_mul_overflow(value, static_cast<std::uint64_t>(base), &value) ||
               __builtin_add_overflow(value, next, &value);
    }
    if (at == first) return 0;
    if (end) *end = at;
    if constexpr (std::is_signed_v<Number>) {
        // The negative side reaches one further: for 32 bits 2147483648 is accepted with a minus
        // and becomes the minimum, while without one it is cut to 2147483647.
        const std::uint64_t largest = static_cast<std::uint64_t>(Limits::max()) + minus;
        if (over || value > largest) return minus ? Limits::min() : Limits::max();
    } else {
        if (over || value > Limits::max()) return Limits::max();
    }
    // Negating as unsigned avoids signed overflow. For an unsigned result the value wraps, so "-1"
    // gives 4294967295 in 32 bits.
    return static_cast<Number>(minus ? 0 - value : value);
}

}  // namespace

std::int32_t StrToL(std::u16string_view text, std::size_t* end, int base) {
    return parse<std::int32_t>(text, end, base);
}
std::int32_t StrToL(std::string_view text, std::size_t* end, int base) {
    return parse<std::int32_t>(text, end, base);
}
std::uint32_t StrToUL(std::u16string_view text, std::size_t* end, int base) {
    return parse<std::uint32_t>(text, end, base);
}
std::uint32_t StrToUL(std::string_view text, std::size_t* end, int base) {
    return parse<std::uint32_t>(text, end, base);
}
std::int64_t StrToI64(std::u16string_view text, std::size_t* end, int base) {
    return parse<std::int64_t>(text, end, base);
}
std::int64_t StrToI64(std::string_view text, std::size_t* end, int base) {
    return parse<std::int64_t>(text, end, base);
}
std::uint64_t StrToUI64(std::u16string_view text, std::size_t* end, int base) {
    return parse<std::uint64_t>(text, end, base);
}
std::uint64_t StrToUI64(std::string_view text, std::size_t* end, int base) {
    return parse<std::uint64_t>(text, end, base);
}

double StrToD(std::string_view text, std::size_t* end) {
    if (end) *end = 0;
    std::size_t at = blanks(text);
    // from_chars takes no leading plus, so it is skipped here. Before a minus it stays, which
    // makes "+-1" fail instead of being read as -1.
    if (at + 1 < text.size() && text[at] == '+' && text[at + 1] != '-') ++at;
    double value = 0;
    const auto read = std::from_chars(text.data() + at, text.data() + text.size(), value);
    if (read.ec == std::errc::invalid_argument) return 0;
    // Counted from the start of the text, with blanks and sign included.
    if (end) *end = static_cast<std::size_t>(read.ptr - text.data());
    return value;
}

double StrToD(std::u16string_view text, std::size_t* end) {
    // Unit by unit, so that an index in the one is an index in the other.
    std::string narrow;
    // Whatever is not ASCII becomes a byte that cannot belong to a number, so reading stops there.
    for (const char16_t unit : text) narrow += unit < 0x80 ? static_cast<char>(unit) : '\x80';
    return StrToD(std::string_view(narrow), end);
}

}  // namespace zar
