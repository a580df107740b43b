// Gives options their values. A value finds its row in the option table, which
// says whether it may be set here and now and how it is read; general forms are
// read here, the others by the callbacks that their rows name.
//
// Options files, the command line and server option sets come through
// option_lines.h, which adds the rules between sources.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "options/codes.h"
#include "options/table/option_names.h"
#include "options/table/option_row.h"
#include "options/table/option_text.h"
#include "settings/codes.h"
#include "settings/option_values.h"

namespace zar {

struct clientOptions;
struct ieListAnchor;
struct ieListAnchor;

// The line that is being read, for whoever reports what is wrong with it.
struct OptionError {
    std::u16string option;  // its first word, in capitals
    std::u16string line;    // the value is "****" when it is a secret
    std::u16string file;
    std::uint32_t lineNumber = 0;
    Rc rc;
};

// Where INCLUDE and EXCLUDE statements come from (ieEntry::sourceId); include-exclude
// files count on from `files`.
enum class StatementOrigin : std::uint32_t {
    optionsFile = 0,
    server = 1,
    system = 2,
    generated = 3,
    files = 4
};

// Options that are being filled, and what is known of the source at hand. One
// thread works with it; the options belong to nobody else meanwhile.
struct OptionInput {
    explicit OptionInput(clientOptions& options) : options(options) {}

    clientOptions& options;
    std::uint8_t from = optionFrom::userFile;
    std::uint16_t source = optionSource::file;  // goes into setBy of what the source sets
    bool anyProgram = false;                    // whatever programs the rows name
    StatementOrigin origin = StatementOrigin::optionsFile;

    OptionError error;
    std::vector<OptionError> savedErrors;

    // The statements while they are built; see editStatements.
    std::shared_ptr<ieListAnchor> statements;
};

enum class OptionMode : std::uint8_t { check, store };

// What a callback gets: one value on its way into the options.
struct OptionValue {
    OptionInput& input;
    const OptionRow& row;
    std::u16string_view text;  // without blanks around it; empty when none was given
    OptionMode mode;
    std::uint16_t source;  // of optionSource
    std::uint32_t lineNumber;

    bool store() const { return mode == OptionMode::store; }
    clientOptions& options() const { return input.options; }
    bool fromServer() const { return source & (optionSource::server | optionSource::serverForced); }
};

// rc::optionInvalid, rc::optionQuote, rc::optionSource or the callback's own code;
// then the option keeps its value. An option for other platforms or programs is
// accepted, and nothing happens.
Rc optSetOption(OptionInput& input, OptionId id, std::u16string_view value, OptionMode mode,
                std::uint16_t source = optionSource::byName, std::uint32_t lineNumber = 0);
Rc optSetOptionByName(OptionInput& input, std::u16string_view name, std::u16string_view value,
                      OptionMode mode);

// Reads the general forms.
Rc optValidateOption(OptionValue& value);

// The value without the quotes around all of it. Only the application hands
// values over that way; elsewhere quotes belong to a single word.
std::u16string_view optWithoutQuotes(const OptionValue& value);

// --- Values as people see them ---

// The keyword of a value, "Unknown" when there is none.
std::u16string_view optKeywordToName(std::span<const OptionKeyword> keywords, std::int64_t value);

// "****" in place of a password. Every message, trace and error record shows
// values through this.
std::u16string_view maskSecret(OptionId id, std::u16string_view value);

}  // namespace zar
