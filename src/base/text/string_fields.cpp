// Texts in fields of fixed size, and bytes as digits.
#include <algorithm>

#include "base/text/strings.h"
#include "platform/text/text.h"

namespace zar {
namespace {

template <class Char>
std::basic_string_view<Char> inField(std::span<const Char> field) {
    // Without a zero the whole field is text, and nothing behind it is read.
    const auto end = std::find(field.begin(), field.end(), Char());
    return {field.data(), static_cast<std::size_t>(end - field.begin())};
}

template <class Char>
bool copyAt(std::span<Char> to, std::size_t at, std::basic_string_view<Char> from) {
    // There is not even room for a terminator, so nothing is written; only an empty text counts as
    // copied.
    if (at >= to.size()) return from.empty();
    // One unit is kept back for the terminator: 8 units with 3 in use leave room for 4.
    const auto fitting = wholeCharacters(from, to.size() - at - 1);
    // The text may lie in the very buffer that it is copied to.
    std::char_traits<Char>::move(to.data() + at, fitting.data(), fitting.size());
    to[at + fitting.size()] = Char();
    // False tells that the text was cut; what did fit is in place and terminated.
    return fitting.size() == from.size();
}

template <class Char>
void fill(std::span<Char> field, std::basic_string_view<Char> from) {
    // Here the whole size is available, so a text that fills the field has no terminator behind
    // it.
    const auto fitting = wholeCharacters(from, field.size());
    std::char_traits<Char>::move(field.data(), fitting.data(), fitting.size());
    // The rest is cleared only after the move, because the text may lie in this same field and
    // would be lost.
    std::fill(field.begin() + static_cast<std::ptrdiff_t>(fitting.size()), field.end(), Char());
}

template <class Char>
std::size_t used(std::span<Char> to) {
    // For a buffer without a zero this is its full size, which makes copyAt append nothing.
    return inField<Char>(to).size();
}

}  // namespace

bool StrCpy(std::span<char16_t> to, std::u16string_view from) {
    return copyAt(to, 0, from);
}
bool StrCpy(std::span<char16_t> to, std::string_view from) {
    // Converted before the copy, so that the room is counted in units of the target. The temporary
    // string lives until copyAt returns.
    return copyAt<char16_t>(to, 0, toUtf16(from));
}
bool StrCpy(std::span<char> to, std::string_view from) {
    return copyAt(to, 0, from);
}
bool StrCpy(std::span<char> to, std::u16string_view from) {
    return copyAt<char>(to, 0, toUtf8(from));
}

bool StrCat(std::span<char16_t> to, std::u16string_view from) {
    return copyAt(to, used(to), from);
}
bool StrCat(std::span<char16_t> to, std::string_view from) {
    return copyAt<char16_t>(to, used(to), toUtf16(from));
}
bool StrCat(std::span<char> to, std::string_view from) {
    return copyAt(to, used(to), from);
}
bool StrCat(std::span<char> to, std::u16string_view from) {
    return copyAt<char>(to, used(to), toUtf8(from));
}

void StrnCpy(std::span<char16_t> field, std::u16string_view from) {
    // Unlike StrCpy this pads with zeros to the end and does not report a cut.
    fill(field, from);
}
void StrnCpy(std::span<char16_t> field, std::string_view from) {
    fill<char16_t>(field, toUtf16(from));
}
void StrnCpy(std::span<char> field, std::string_view from) {
    fill(field, from);
}
void StrnCpy(std::span<char> field, std::u16string_view from) {
    fill<char>(field, toUtf8(from));
}

std::u16string_view fieldText(std::span<const char16_t> field) {
    // The result is a view into the field and holds only as long as the field does.
    return inField(field);
}
std::string_view fieldText(std::span<const char> field) {
    return inField(field);
}

std::string BytesToHexStr(std::span<const std::uint8_t> bytes) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string text;
    text.reserve(2 * bytes.size());
    // The high half of the byte comes first: 0x4F becomes "4F".
    for (const std::uint8_t byte : bytes) text += {digits[byte >> 4], digits[byte & 15]};
    return text;
}

}  // namespace zar
