// One option line, from wherever it comes: the rules that protect what the
// caller has fixed, the value itself, the record of who set it, and what some
// options bring along. Everything that sets options comes through here.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/current.h"
#include "options/table/option_engine.h"
#include "settings/codes.h"

namespace zar {

// What the option engine answers, or rc::optionInvalid for an unknown name. An
// option that a file may not set brings a message, and reading goes on.
Rc optProcessOptionLine(OptionInput& input, std::u16string_view name, std::u16string_view value,
                        std::uint32_t lineNumber, OptionMode mode, std::uint16_t source);
Rc optProcessOptionLine(OptionInput& input, const OptionRow& name, std::u16string_view value,
                        std::uint32_t lineNumber, OptionMode mode, std::uint16_t source);

// The same whatever source and, with optSetOptionById, whatever program the rows
// name: for what callers and servers set. The text is a name in capitals and its value.
Rc optSetOptionAnySource(OptionInput& input, std::u16string_view name, std::u16string_view value,
                         std::uint16_t source, OptionMode mode = OptionMode::store);
Rc optSetOptionText(OptionInput& input, std::u16string_view text, std::uint16_t source,
                    OptionMode mode = OptionMode::store);
Rc optSetOptionById(OptionInput& input, std::u16string_view text, std::uint16_t source,
                    OptionMode mode = OptionMode::store);

// The parts of a line: its first word, and the rest without blanks around it.
struct SplitOptionLine {
    std::u16string_view name, value;
};
SplitOptionLine optSplitLine(std::u16string_view line);

// --- Questions about values that are set ---

bool optIsServerForced(const clientOptions& options, OptionId id);
// Not exactly one of: an options file, the server, the server with force.
bool optSourceIsMixed(const clientOptions& options, OptionId id);
bool optIsMirrixCopyManagerMode(const clientOptions& options);

}  // namespace zar
