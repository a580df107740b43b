/*
 * Expands printf-style formats into a narrow or wide string, guided by the type each argument
 * carries. Plain stretches are copied, and at a percent sign the specification is parsed, an
 * argument taken and its kind picks the printing method. The printing methods turn the value into
 * a prefix and a body, which one padding step writes out. The index of the next argument is shared
 * by conversions and "*" fields, so both draw from the list strictly from left to right.
 */
#include "base/text/format.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/text/strings.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// Formats may come from a translated catalogue: a width is no reason to fill the memory.
constexpr int widestField = 65535;
// Bounds the precision of numbers, because their digits are built in stack arrays sized from it.
constexpr int mostDigits = 300;

// A negative precision means that none was given, which differs from 0: "%.0s" prints nothing,
// "%s" the whole text.
struct Spec {
    bool left = false, plus = false, blank = false, alternate = false, zeros = false;
    int width = 0;
    int precision = -1;
    char conversion = 0;  // 0: not a conversion, the text stays as it stands
};

// The unnamed view is never read; its type picks the overload that fits the formatter's character
// type.
std::string_view viewAs(const FormatArg& arg, std::string_view) {
    return arg.narrow();
}
std::u16string_view viewAs(const FormatArg& arg, std::u16string_view) {
    return arg.wide();
}
// Here the first parameter names the wanted encoding, so the argument is read in the other one.
std::u16string convertFor(std::u16string_view, const FormatArg& arg) {
    return toUtf16(arg.narrow());
}
std::string convertFor(std::string_view, const FormatArg& arg) {
    return toUtf8(arg.wide());
}

template <class Char>
class Formatter {
public:
    using Text = std::basic_string<Char>;
    using View = std::basic_string_view<Char>;

    Formatter(Text& out, View format, FormatArgs args) : out_(out), format_(format), args_(args) {}

    // A find without a hit gives npos, which the minimum turns into the length, so the rest is
    // copied and the loop ends.
    void run() {
        std::size_t at = 0;
        while (at < format_.size()) {
            const std::size_t percent = std::min(format_.find(Char('%'), at), format_.size());
            out_.append(format_.substr(at, percent - at));
            if (percent == format_.size()) return;
            at = convert(percent);
        }
    }

private:
    // Handles the conversion that starts at the percent sign; answers the place behind it.
    std::size_t convert(std::size_t percent) {
        // Parsing may already use up arguments for "*". If the conversion then fails, the index
        // goes back to this value, so that the specification stays in the text and a later
        // conversion can still use them.
        const std::size_t argument = next_;
        std::size_t at = percent + 1;
        const Spec spec = parse(at);
        if (spec.conversion == '%') {
            out_ += Char('%');
        } else if (spec.conversion == 0 || next_ >= args_.size()) {
            next_ = argument;
            out_.append(format_.substr(percent, at - percent));
        } else {
            print(spec, args_[next_++]);
        }
        return at;
    }

    Spec parse(std::size_t& at) {
        Spec spec;
        for (; at < format_.size(); ++at) {
            const Char c = format_[at];
            if (c == '-')
                spec.left = true;
            else if (c == '+')
                spec.plus = true;
            else if (c == ' ')
                spec.blank = true;
            else if (c == '#')
                spec.alternate = true;
            else if (c == '0')
                spec.zeros = true;
            else
                break;
        }
        spec.width = number(at, 0);
        // A negative width can come from "*" alone, since '-' in the text is read as a flag; as in
        // printf it means left-aligned.
        if (spec.width < 0) spec.left = true, spec.width = -spec.width;
        // A point without digits gives precision 0. A negative "*" stays negative and so counts as
        // not given.
        if (at < format_.size() && format_[at] == '.') spec.precision = number(++at, 0);
        spec.width = std::min(spec.width, widestField);
        spec.precision = std::min(spec.precision, widestField);
        skipSize(at);
        if (at < format_.size()) {
            const Char c = format_[at];
            constexpr std::string_view known = "cCsSdiuxXopeEfFgGaA%";
            // Without the range check a wide character could pass for a letter once cut to a byte:
            // U+0164 would become 0x64, 'd'.
            if (c < 0x80 && known.find(static_cast<char>(c)) != known.npos)
                spec.conversion = static_cast<char>(c);
            // 'n' is passed over with no conversion set, so "%n" is copied whole and takes no
            // argument. Another unknown character is left for run() to copy as plain text.
            if (spec.conversion != 0 || c == 'n') ++at;
        }
        return spec;
    }

    int number(std::size_t& at, int otherwise) {
        if (at < format_.size() && format_[at] == '*') {
            ++at;
            // An argument that is no number is not used up: "%*s" with just a text prints that
            // text without a width.
            if (next_ >= args_.size() || !args_[next_].isNumber()) return otherwise;
            const auto value = static_cast<std::int64_t>(args_[next_++].bits());
            return static_cast<int>(std::clamp<std::int64_t>(value, -widestField, widestField));
        }
        int value = 0;
        // Limiting the value at each digit keeps it from overflowing: at most 65535 * 10 + 9 is
        // computed, however long the number is.
        for (; at < format_.size() && isAsciiDigit(format_[at]); ++at)
            value = std::min(value * 10 + static_cast<int>(format_[at] - '0'), widestField);
        return value;
    }

    // Skips "I64", "I32", a lone "I" or a run of the C prefixes such as "ll". Nothing is recorded,
    // as the argument knows its own width.
    void skipSize(std::size_t& at) {
        const auto is = [&](std::size_t i, char c) { return i < format_.size() && format_[i] == Char(c); };
        if (is(at, 'I')) {
            ++at;
            if ((is(at, '6') && is(at + 1, '4')) || (is(at, '3') && is(at + 1, '2'))) at += 2;
            return;
        }
        while (is(at, 'h') || is(at, 'l') || is(at, 'L') || is(at, 'w') || is(at, 'j') || is(at, 'z') ||
               is(at, 't'))
            ++at;
    }

    // The argument's kind decides first and the conversion chooses merely among the forms that
    // kind allows. So "%d" with a text prints the text, and "%s" with 7 prints 7.
    void print(const Spec& spec, const FormatArg& arg) {
        switch (arg.kind()) {
            case FormatArg::Kind::narrow:
            case FormatArg::Kind::wide:
                return printText(spec, arg);
            // Goes straight to the padding, so a precision cannot shorten the mask; the width
            // still applies.
            case FormatArg::Kind::secret:
                return pad(spec, {}, asciiText("****"));
            case FormatArg::Kind::real:
                return printReal(spec, arg.real());
            case FormatArg::Kind::pointer:
                return printPointer(spec, arg.bits());
            case FormatArg::Kind::narrowUnit:
            case FormatArg::Kind::wideUnit:
                if (isIn(spec.conversion, "cCsS")) return printUnit(spec, arg);
                return printNumber(spec, arg);
            case FormatArg::Kind::signedNumber:
            case FormatArg::Kind::unsignedNumber:
                if (isIn(spec.conversion, "cC")) return printUnit(spec, arg);
                if (isIn(spec.conversion, "eEfFgGaA")) return printReal(spec, asReal(arg));
                if (spec.conversion == 'p') return printPointer(spec, arg.bits());
                return printNumber(spec, arg);
        }
    }

    void printText(const Spec& spec, const FormatArg& arg) {
        constexpr bool isWide = sizeof(Char) == 2;
        const std::size_t most = spec.precision < 0 ? View::npos : static_cast<std::size_t>(spec.precision);
        if ((arg.kind() == FormatArg::Kind::wide) == isWide)
            return pad(spec, {}, wholeCharacters(viewAs(arg, View()), most));
        // Must be a named variable, since the view passed on points into it. The precision is
        // applied after converting and so counts units of the output encoding.
        const Text converted = convertFor(View(), arg);
        pad(spec, {}, wholeCharacters(View(converted), most));
    }

    // The argument made here refers to the local character by view, which is enough because
    // printText() finishes before the local goes. A plain number is taken as a UTF-16 unit: 99
    // prints "c".
    void printUnit(const Spec& spec, const FormatArg& arg) {
        const char narrow = static_cast<char>(arg.bits());
        const char16_t wide = static_cast<char16_t>(arg.bits());
        const bool isNarrow = arg.kind() == FormatArg::Kind::narrowUnit;
        printText(spec, isNarrow ? FormatArg(std::string_view(&narrow, 1))
                                 : FormatArg(std::u16string_view(&wide, 1)));
    }

    void printNumber(const Spec& spec, const FormatArg& arg) {
        std::uint64_t value = arg.bits();
        const bool isSigned =
            arg.kind() != FormatArg::Kind::unsignedNumber && arg.kind() != FormatArg::Kind::wideUnit;
        char sign = 0;
        int base = 10;
        if (isIn(spec.conversion, "uxXo")) {
            // Signed values arrive extended to 64 bits, so the surplus is cut off: an 8-bit -1
            // prints "ff" with "%x". Eight bytes are left out because a shift by 64 is undefined.
            if (arg.bytes() < 8) value &= (std::uint64_t{1} << 8 * arg.bytes()) - 1;
            base = spec.conversion == 'u' ? 10 : spec.conversion == 'o' ? 8 : 16;
        } else if (isSigned && static_cast<std::int64_t>(value) < 0) {
            sign = '-';
            // Negating as unsigned also works for the smallest 64-bit number, whose magnitude no
            // signed type of that width holds.
            value = 0 - value;
        } else if (spec.plus || spec.blank) {
            sign = spec.plus ? '+' : ' ';
        }
        char digits[mostDigits + 24];
        // Digits start behind a gap of mostDigits, so zeros for the precision can be put in front
        // without moving them. The 24 places behind it hold the longest case, 22 octal digits.
        char* const first = digits + mostDigits;
        char* last = std::to_chars(first, digits + sizeof(digits), value, base).ptr;
        if (spec.conversion == 'X') std::transform(first, last, first, asciiUpper<char>);
        char* begin = first;
        // As in printf, zero with precision 0 has no digits at all.
        if (spec.precision == 0 && value == 0) last = first;
        while (last - begin < std::min(spec.precision, mostDigits)) *--begin = '0';

        char prefix[3];
        std::size_t length = 0;
        if (sign != 0) prefix[length++] = sign;
        if (spec.alternate && value != 0 && base == 16)
            prefix[length++] = '0', prefix[length++] = spec.conversion;
        // Adds the octal 0 unless the digits already begin with one. The test for an empty range
        // comes first, as there is no digit to look at then.
        if (spec.alternate && base == 8 && (begin == last || *begin != '0')) prefix[length++] = '0';
        Spec field = spec;
        // As in printf, a precision switches off the '0' flag, and the width is filled with
        // blanks.
        if (spec.precision >= 0) field.zeros = false;
        pad(field, {prefix, length}, asciiText({begin, static_cast<std::size_t>(last - begin)}));
    }

    void printPointer(const Spec& spec, std::uint64_t address) {
        char digits[17];
        // Fills from the last digit backwards and always gives 16 digits, so 0xABCD prints as
        // 000000000000ABCD.
        for (int i = 15; i >= 0; --i, address >>= 4) digits[i] = "0123456789ABCDEF"[address & 15];
        pad(spec, {}, asciiText({digits, 16}));
    }

    void printReal(const Spec& spec, double value) {
        // A real number under a conversion such as "%d" or "%s" is printed as "%g" would.
        const char kind = isIn(spec.conversion, "eEfFgGaA") ? spec.conversion : 'g';
        const char lower = static_cast<char>(kind | 0x20);
        const auto form = lower == 'e'   ? std::chars_format::scientific
                          : lower == 'f' ? std::chars_format::fixed
                          : lower == 'a' ? std::chars_format::hex
                                         : std::chars_format::general;
        const int precision = spec.precision < 0 ? 6 : std::min(spec.precision, mostDigits);
        // The largest double has 309 digits before the point; with the point and 300 decimals that
        // is 610 characters, within the 640 here.
        char digits[mostDigits + 340];
        char* const end = digits + sizeof(digits);
        // The sign is kept apart so that zeros can go behind it: -3.14159 with "%08.3f" gives
        // -003.142. Asking signbit() instead of comparing with 0 also keeps the sign of -0.0.
        const double magnitude = std::fabs(value);
        // Hexadecimal without a precision takes the overload that gives the shortest exact form;
        // the default of 6 would round.
        char* last = lower == 'a' && spec.precision < 0
                         ? std::to_chars(digits, end, magnitude, form).ptr
                         : std::to_chars(digits, end, magnitude, form, precision).ptr;
        if (kind != lower) std::transform(digits, last, digits, asciiUpper<char>);
        char prefix[3];
        std::size_t length = 0;
        if (std::signbit(value))
            prefix[length++] = '-';
        else if (spec.plus || spec.blank)
            prefix[length++] = spec.plus ? '+' : ' ';
        if (lower == 'a') prefix[length++] = '0', prefix[length++] = kind == 'a' ? 'x' : 'X';
        Spec field = spec;
        // Infinity and NaN are filled with blanks, since zeros before letters would make no
        // number.
        if (!std::isfinite(value)) field.zeros = false;
        pad(field, {prefix, length}, asciiText({digits, static_cast<std::size_t>(last - digits)}));
    }

    // Writes a field: blanks to its width, before or behind, or zeros between sign and digits.
    void pad(const Spec& spec, std::string_view prefix, View body) {
        const std::size_t width = static_cast<std::size_t>(spec.width);
        // Taking the minimum first keeps the unsigned subtraction from wrapping when the body is
        // wider than the field.
        const std::size_t missing = width - std::min(width, prefix.size() + body.size());
        // '-' overrides '0', and "%05s" is filled with blanks. For -42 with "%05d" two places are
        // missing, and the zeros go behind the prefix: -0042.
        const bool zeros = spec.zeros && !spec.left && isIn(spec.conversion, "diuxXoeEfFgGaA");
        if (!spec.left && !zeros) out_.append(missing, Char(' '));
        for (const char c : prefix) out_ += Char(c);
        if (zeros) out_.append(missing, Char('0'));
        out_.append(body);
        if (spec.left) out_.append(missing, Char(' '));
    }

    // In the wide case the view points into ascii_ and is valid until the next call; in the narrow
    // case it points to the caller's buffer.
    View asciiText(std::string_view text) {
        if constexpr (sizeof(Char) == 1)
            return text;
        else
            return ascii_.assign(text.begin(), text.end());
    }

    static bool isIn(char c, std::string_view set) { return set.find(c) != set.npos; }
    static double asReal(const FormatArg& arg) {
        if (arg.kind() == FormatArg::Kind::signedNumber)
            return static_cast<double>(static_cast<std::int64_t>(arg.bits()));
        return static_cast<double>(arg.bits());
    }

    Text& out_;
    View format_;
    FormatArgs args_;
    std::size_t next_ = 0;
    Text ascii_;
};

}  // namespace

// Adds to what the string already holds. Neither the format nor a text argument may lie inside it,
// as growing may move its memory while they are still being read.
void appendFormatted(std::u16string& out, std::u16string_view format, FormatArgs args) {
    Formatter<char16_t>(out, format, args).run();
}
void appendFormatted(std::string& out, std::string_view format, FormatArgs args) {
    Formatter<char>(out, format, args).run();
}

}  // namespace zar
