// The names that people write for options, and how far each may be cut down.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "settings/option_ids.h"

namespace zar {

struct OptionName {
    enum class Kind : std::uint8_t {
        local,    // set on this machine
        server,   // a server option set may set it too
        command,  // an operand of commands, no setting
    };

    std::u16string_view name;
    std::uint8_t minimum;  // letters that are enough
    OptionId id;
    Kind kind;
    bool notFromServer = false;  // a value from the server is not applied
};

std::span<const OptionName> optAllNames();

// The first name that the text is or begins, in either case; null when there is
// none. DOMA is DOMAIN and not DOMAIN.IMAGE, because DOMAIN comes first.
const OptionName* optGetOptionName(std::u16string_view text);

// The number of a setting; OptionId::none for anything else, commands' operands included.
OptionId optGetOptionIdByName(std::u16string_view text);

// The name of an option; of several, the last. Empty for a number without one.
std::u16string_view optNameOfId(OptionId id);
const OptionName* optNameEntryOfId(OptionId id);

// Whether the text, in capitals, may stand for this option.
bool optNameMatchesId(std::u16string_view upperCased, OptionId id);

}  // namespace zar
