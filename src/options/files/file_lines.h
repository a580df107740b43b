// The lines of an options file while it is read.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/files/config_lines.h"
#include "options/codes.h"
#include "options/files/option_lines.h"

namespace zar {

// A line taken apart. Its texts lie in the file, until the next line is read.
struct FileLine : SplitOptionLine {
    FileLine(std::uint32_t number, std::u16string_view text)
        : SplitOptionLine(optSplitLine(text)), number(number), text(text), option(optGetOptionName(name)) {}

    std::uint32_t number;  // from 1, comments counted
    std::u16string_view text;
    const OptionRow* option;  // null: there is none of that name

    const OptionRow* row() const { return option ? optGetOptionRow(option->id) : nullptr; }
};
// The next line that is no comment; nothing at the end.
std::optional<FileLine> nextLine(ConfigFile& file);
struct OptionLines;
std::optional<FileLine> nextLine(OptionLines& lines);

// Reads a whole file under the lock of options files. rc::optionsFileMissing
// leaves the name in input.error.
enum class Unlocked : std::uint8_t { readAnyway, leave };  // when another process keeps the lock
Rc openOptionsFile(OptionInput& input, std::u16string_view path, Unlocked unlocked, ConfigFile& file);

// Sets what one line says; `value` stands in place of its own. Answers as refuseLine does.
Rc processLine(OptionInput& input, const FileLine& line, std::u16string_view value);
inline Rc processLine(OptionInput& input, const FileLine& line) {
    return processLine(input, line, line.value);
}

// Leaves the line in input.error, its value masked when it is a secret.
Rc refuseLine(OptionInput& input, const FileLine& line, Rc rc);

}  // namespace zar
