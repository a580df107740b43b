// The lines of an options file while it is read.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/config_lines.h"
#include "options/option_engine.h"
#include "options/option_lines.h"

namespace zar {

struct FileLine {
    std::uint32_t number;      // from 1, comments counted
    std::u16string_view text;  // in the file
};

// Reads a whole file under the lock of options files. rc::optionsFileMissing
// leaves the name in input.error.
enum class Unlocked : std::uint8_t { readAnyway, leave };  // when another process keeps the lock
Rc loadOptionLines(OptionInput& input, std::u16string_view path, Unlocked unlocked, ConfigFile& file,
                   std::vector<FileLine>& lines);

// Leaves the line in input.error, its value masked when it is a secret.
Rc refuseLine(OptionInput& input, const FileLine& line, Rc rc);

// Sets what one line says.
Rc processLine(OptionInput& input, const FileLine& line, const OptionName& name, std::u16string_view value);

// The option that a line names, in either case; null when there is none.
const OptionName* optionOfLine(const SplitOptionLine& line);

}  // namespace zar
