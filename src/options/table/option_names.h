// The names that people write for options, and how far each may be cut down.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "options/table/option_row.h"

namespace zar {

struct OptionName {
    std::u16string_view name;
    std::uint8_t minimum;  // letters that are enough
    const OptionRow* row;
};

// By the alphabet. Few options have a second name.
std::span<const OptionName> optAllNames();

// The first name that the text is or begins, in either case; null when there is
// none. DOMA is DOMAIN and not DOMAIN.IMAGE, because DOMAIN comes first.
const OptionRow* optGetOptionName(std::u16string_view text);

// The number of a setting; OptionId::none for anything else, commands' operands included.
OptionId optGetOptionIdByName(std::u16string_view text);

// The name of an option; empty for a number without one.
std::u16string_view optNameOfId(OptionId id);
const OptionRow* optNameEntryOfId(OptionId id);

// Whether the text, in capitals, may stand for this option.
bool optNameMatchesId(std::u16string_view upperCased, OptionId id);

}  // namespace zar
