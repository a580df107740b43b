// The one formatter of the engine. Formats are printf's; what an argument is
// tells its own type, so size prefixes ("%ld", "%I64u", "%hs") are read over
// and a wrong conversion prints the value instead of reading foreign memory.
//
//   formatText(u"%s holds %lu objects", name, count)   narrow and wide names alike
//   formatNarrow("rc = %d", rc)                        an Rc prints its number
//
// "%d" prints the value that the argument has; "%u", "%x" and "%o" print the bits
// of its width. A Secret prints as "****", a null text as "(null)". "%n", unknown
// conversions and those without an argument stay in the text as they stand.
#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/rc.h"

namespace zar {

class Secret;

// One argument on its way to the formatter: a number by value, a text by
// reference. It lives no longer than the call.
class FormatArg {
public:
    enum class Kind : std::uint8_t {
        signedNumber,
        unsignedNumber,
        real,
        narrowUnit,
        wideUnit,
        narrow,
        wide,
        pointer,
        secret
    };

    FormatArg(char unit) : kind_(Kind::narrowUnit), bytes_(1), bits_(static_cast<std::uint64_t>(unit)) {}
    FormatArg(char16_t unit) : kind_(Kind::wideUnit), bytes_(2), bits_(unit) {}
    template <std::integral T>
    requires(!std::same_as<T, wchar_t>) FormatArg(T number)
        : kind_(std::is_signed_v<T> ? Kind::signedNumber : Kind::unsignedNumber),
          bytes_(sizeof(T)),
          bits_(static_cast<std::uint64_t>(number)) {}
    template <class T>
    requires std::is_enum_v<T> FormatArg(T value)
        : FormatArg(static_cast<std::underlying_type_t<T>>(value)) {}
    template <std::floating_point T>
    FormatArg(T number) : kind_(Kind::real), bytes_(sizeof(double)), real_(static_cast<double>(number)) {}
    FormatArg(Rc rc) : FormatArg(rc.number()) {}
    FormatArg(const Secret&) : kind_(Kind::secret), bytes_(0), bits_(0) {}

    // Also std::string, std::u16string and whatever else turns into a view.
    template <class T>
    requires(std::convertible_to<const T&, std::string_view> && !std::is_pointer_v<std::decay_t<T>>)
        FormatArg(const T& text)
        : FormatArg(Kind::narrow, std::string_view(text)) {}
    template <class T>
    requires(std::convertible_to<const T&, std::u16string_view> && !std::is_pointer_v<std::decay_t<T>>)
        FormatArg(const T& text)
        : FormatArg(Kind::wide, std::u16string_view(text)) {}
    template <class T>
    requires(std::same_as<T, const char*> || std::same_as<T, char*>) FormatArg(T text)
        : FormatArg(Kind::narrow, text ? std::string_view(text) : "(null)") {}
    template <class T>
    requires(std::same_as<T, const char16_t*> || std::same_as<T, char16_t*>) FormatArg(T text)
        : FormatArg(Kind::wide, text ? std::u16string_view(text) : u"(null)") {}
    // An array ends at its terminator or at its own end.
    template <std::size_t N>
    FormatArg(const char (&text)[N]) : FormatArg(Kind::narrow, inArray<char>(text, N)) {}
    template <std::size_t N>
    FormatArg(const char16_t (&text)[N]) : FormatArg(Kind::wide, inArray<char16_t>(text, N)) {}
    FormatArg(const void* address)
        : kind_(Kind::pointer), bytes_(sizeof(address)), bits_(reinterpret_cast<std::uintptr_t>(address)) {}
    FormatArg(const wchar_t*) = delete;  // 32 bits here: wide text is char16_t

    Kind kind() const { return kind_; }
    bool isNumber() const { return kind_ <= Kind::unsignedNumber; }
    bool isText() const { return kind_ == Kind::narrow || kind_ == Kind::wide; }
    unsigned bytes() const { return bytes_; }
    std::uint64_t bits() const { return bits_; }  // sign-extended for signed numbers
    double real() const { return real_; }
    std::string_view narrow() const { return {static_cast<const char*>(text_.data), text_.size}; }
    std::u16string_view wide() const { return {static_cast<const char16_t*>(text_.data), text_.size}; }

private:
    template <class Char>
    static std::basic_string_view<Char> inArray(const Char* text, std::size_t size) {
        const Char* end = std::char_traits<Char>::find(text, size, Char());
        return {text, end ? static_cast<std::size_t>(end - text) : size};
    }
    FormatArg(Kind kind, auto text) : kind_(kind), bytes_(0), text_{text.data(), text.size()} {}

    Kind kind_;
    std::uint8_t bytes_;
    union {
        std::uint64_t bits_;
        double real_;
        struct {
            const void* data;
            std::size_t size;
        } text_;
    };
};

using FormatArgs = std::span<const FormatArg>;

// The work behind the templates below, and the way in for arguments that were
// collected one by one. The result is added to the text.
void appendFormatted(std::u16string& out, std::u16string_view format, FormatArgs args);
void appendFormatted(std::string& out, std::string_view format, FormatArgs args);

template <class... Args>
std::u16string formatText(std::u16string_view format, const Args&... args) {
    std::u16string out;
    if constexpr (sizeof...(args) == 0) {
        appendFormatted(out, format, {});
    } else {
        const FormatArg list[] = {FormatArg(args)...};
        appendFormatted(out, format, list);
    }
    return out;
}

template <class... Args>
std::string formatNarrow(std::string_view format, const Args&... args) {
    std::string out;
    if constexpr (sizeof...(args) == 0) {
        appendFormatted(out, format, {});
    } else {
        const FormatArg list[] = {FormatArg(args)...};
        appendFormatted(out, format, list);
    }
    return out;
}

}  // namespace zar
