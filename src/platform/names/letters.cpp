/*
 * Answers what the upper or lower case of a UTF-16 unit is and which class it belongs to, for
 * callers in zar and for the Windows calls at the end. The compact rows of the letter tables are
 * spread at compile time over arrays of 65536 entries, which the functions index with the unit
 * itself, so no bounds check is needed. Units are treated one by one: a text keeps its length, and
 * the halves of a surrogate pair are looked up separately.
 */
#include <array>

#include "platform/names/letter_tables.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// One entry for each unit: a question then costs one look, whatever the script.
template <std::size_t count>
constexpr std::array<std::uint16_t, 0x10000> distances(const letters::Mapping (&rows)[count]) {
    std::array<std::uint16_t, 0x10000> table{};
    // Units in no row keep distance 0 and so map to themselves. The counter is wider than 16 bits,
    // or a row up to 0xFFFF would never end.
    for (const auto& row : rows)
        for (unsigned unit = row.first; unit <= row.last; unit += row.step)
            table[unit] = static_cast<std::uint16_t>(row.distance);
    return table;
}
constexpr auto toUpper = distances(letters::toUpper);
constexpr auto toLower = distances(letters::toLower);

// neither must stay first: its 0 is what unmarked entries hold.
enum Class : std::uint8_t { neither, upper, lower, caseless, digit };

constexpr std::array<Class, 0x10000> classes() {
    std::array<Class, 0x10000> table{};
    const auto mark = [&table](const auto& rows, Class kind) {
        for (const letters::Range& row : rows)
            for (unsigned unit = row.first; unit <= row.last; unit += row.step) table[unit] = kind;
    };
    mark(letters::upper, upper);
    mark(letters::lower, lower);
    mark(letters::other, caseless);
    mark(letters::digit, digit);
    return table;
}
constexpr auto classOf = classes();

}  // namespace

char16_t upperCase(char16_t unit) {
    // Distances wrap at 16 bits. From 0x61 to 0x41 it is -32, kept as 0xFFE0; the sum is 0x10041,
    // and the cast leaves 0x41.
    return static_cast<char16_t>(unit + toUpper[unit]);
}
char16_t lowerCase(char16_t unit) {
    return static_cast<char16_t>(unit + toLower[unit]);
}

void upperCase(std::u16string& text) {
    for (char16_t& unit : text) unit = upperCase(unit);
}
void lowerCase(std::u16string& text) {
    for (char16_t& unit : text) unit = lowerCase(unit);
}

}  // namespace zar

WCHAR* CharUpperW(WCHAR* text) {
    for (WCHAR* at = text; *at; ++at) *at = zar::upperCase(*at);
    return text;
}
WCHAR* CharLowerW(WCHAR* text) {
    for (WCHAR* at = text; *at; ++at) *at = zar::lowerCase(*at);
    return text;
}
DWORD CharUpperBuffW(WCHAR* text, DWORD size) {
    // size alone ends this, not a zero among the units.
    for (DWORD i = 0; i < size; ++i) text[i] = zar::upperCase(text[i]);
    return size;
}
BOOL IsCharAlphaW(WCHAR unit) {
    return zar::classOf[unit] != zar::neither && zar::classOf[unit] != zar::digit;
}
BOOL IsCharAlphaNumericW(WCHAR unit) {
    return zar::classOf[unit] != zar::neither;
}
BOOL IsCharUpperW(WCHAR unit) {
    return zar::classOf[unit] == zar::upper;
}
BOOL IsCharLowerW(WCHAR unit) {
    return zar::classOf[unit] == zar::lower;
}
