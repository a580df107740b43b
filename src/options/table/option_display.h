// The options in force, for traces and for people. Passwords show as "****".
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "settings/option_values.h"

namespace zar {

struct clientOptions;

// One option's value; empty for one that holds lists or statements.
std::u16string optShownValue(const clientOptions& options, OptionId id);

// The same as a line of an options file has it: people write kilobytes or megabytes where bytes are kept.
std::u16string optTypedValue(const clientOptions& options, OptionId id);

// Lines of those that act on a way (optionBy) and that somebody has set.
std::vector<std::u16string> optLinesOf(const clientOptions& options, std::uint8_t way);

// Writes all of them to the trace, in sections, with the origin of each unless
// the program is the space management client. Nothing when CONFIG is not traced.
void optShowOptions(const clientOptions& options);

// The domain lists, to the trace and on standard output. The second one shows
// what ALL-LOCAL stands for now.
void optTraceDomains(const clientOptions& options);
void optShowDomains(const clientOptions& options);

}  // namespace zar
