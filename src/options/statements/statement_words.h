// The name=value words that some INCLUDE and EXCLUDE statements take.
#pragma once

#include <string_view>

#include "options/statements/include_exclude.h"
#include "settings/codes.h"

namespace zar {

// Whether the statement looks for such words at all; others leave them alone.
bool mxOptionValueAllowed(const ieEntry& entry);

// What a statement of a file space or volume sets belongs to it alone.
struct StatementWords {
    const OptionInput& input;
    ieEntry& entry;
};

// rc::optionInvalid for a word that this statement does not take, and for a bad value.
Rc mxSetOptionValue(StatementWords& words, std::u16string_view name, std::u16string_view value);
// The same for "name=value".
Rc mxSetOptionWord(StatementWords& words, std::u16string_view word);

// What a statement must have when all of it is read.
Rc mxVerifyFileInclExclEntry(const ieEntry& entry);

}  // namespace zar
