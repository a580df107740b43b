// How the option table describes an option: its name, the field that holds it, how its value is read, who may
// set it, and where it acts.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/program_type.h"
#include "base/rc.h"
#include "options/table/option_use.h"
#include "settings/option_values.h"

namespace zar {

struct clientOptions;
struct OptionValue;  // option_engine.h

// Reads, checks and stores a value that the general forms below do not cover.
using OptionCallback = Rc (*)(OptionValue& value);

// --- The field ---

// Reaches one field of clientOptions, whatever its type is.
struct OptionField {
    enum class Kind : std::uint8_t { yesNo, number, keyword, text, secret, special };

    Kind kind = Kind::special;
    void (*copy)(clientOptions& to, const clientOptions& from) = nullptr;
    std::int64_t (*number)(const clientOptions&) = nullptr;  // yes/no, number, keyword
    void (*setNumber)(clientOptions&, std::int64_t) = nullptr;
    std::u16string (*text)(const clientOptions&) = nullptr;  // text, secret: "****"
    void (*setText)(clientOptions&, std::u16string_view) = nullptr;
};

// For options whose callback keeps the value in places of its own.
inline constexpr OptionField noField;

// --- The value ---

// A keyword may be cut down to its minimum length.
struct OptionKeyword {
    std::u16string_view word;
    std::uint8_t minimum;
    std::int32_t value;
};

enum class OptionForm : std::uint8_t {
    yesNo,
    // Means `minimum` when it stands alone. Only the server says yes, which is
    // the same, or no.
    optionalYesNo,
    number,     // decimal, 0x hexadecimal or 0 octal; stored times `unit`
    size,       // decimal, in kilobytes or with K, M or G behind it; stored times `unit`
    keyword,    // one of `keywords`
    word,       // one word or quoted text, its length between minimum and maximum
    directory,  // the same without backslashes at its end
    slashText,  // begins with "/"
    plainText,  // the value as it stands
    given,      // takes no value, means yes
    callback,
    operand,  // stands in include and exclude statements only
};

struct OptionReading {
    OptionForm form;
    std::int64_t minimum = 0;
    std::int64_t maximum = 0;
    std::int64_t unit = 1;
    bool upperCase = false;
    bool path = false;  // may be typed as a Linux path
    std::span<const OptionKeyword> keywords{};
    OptionCallback callback = nullptr;
};

// --- Who may set it ---

// Where values come from while a file or command line is read (OptionInput::from).
namespace optionFrom {
inline constexpr std::uint8_t userFile = 0x01;
inline constexpr std::uint8_t systemFile = 0x02;
inline constexpr std::uint8_t alternateFile = 0x04;
inline constexpr std::uint8_t inclExclFile = 0x08;
inline constexpr std::uint8_t anywhere = 0xFF;
}  // namespace optionFrom

enum class OptionNote : std::uint8_t {
    none,
    prescan,    // start-up needs it before everything else
    elsewhere,  // for other platforms: accepted, and nothing happens
    idle,       // does nothing here, and stops nobody
};

// All that is known of an option. Of commands' own ones only the last constructor's part.
struct OptionRow {
    enum class Kind : std::uint8_t {
        local,     // set on this machine
        server,    // a server option set may set it too
        formerly,  // ... did so: such a value is told and not applied
        command,   // no setting: the commands of `use` read it
    };

    constexpr OptionRow(std::u16string_view name, std::uint8_t minimum, OptionId id, const OptionField* field,
                        Kind kind, const OptionReading& reading, std::uint16_t applications,
                        std::uint8_t sources, OptionNote note, const OptionUse& use = {})
        : name(name),
          minimum(minimum),
          id(id),
          field(field),
          kind(kind),
          reading(reading),
          applications(applications),
          sources(sources),
          note(note),
          use(use) {}
    constexpr OptionRow(std::u16string_view name, std::uint8_t minimum, OptionId id, const OptionField* field,
                        Kind kind, const OptionReading& reading, std::uint16_t applications,
                        std::uint8_t sources, const OptionUse& use = {})
        : OptionRow(name, minimum, id, field, kind, reading, applications, sources, OptionNote::none, use) {}
    constexpr OptionRow(std::u16string_view name, std::uint8_t minimum, OptionId id,
                        const OptionReading& reading = {OptionForm::operand}, CommandSet own = 0,
                        std::uint8_t ways = 0, OptionId with = {}, OptionId without = {})
        : OptionRow(name, minimum, id, nullptr, Kind::command, reading, 0, 0,
                    {.acts = optionIn::nowhere, .ways = ways, .own = own, .with = with, .without = without}) {
    }

    std::u16string_view name;
    std::uint8_t minimum;  // letters that are enough
    OptionId id;
    const OptionField* field;
    Kind kind;
    OptionReading reading;
    std::uint16_t applications;  // bits of applicationMask
    std::uint8_t sources;        // bits of optionFrom; 0: never as an option
    OptionNote note;
    OptionUse use;
};

// A setting; null for other numbers.
const OptionRow* optGetOptionRow(OptionId id);
std::span<const OptionRow> optionTable();  // all settings

// The bit of a program in OptionRow::applications; 0 for one that has no options.
constexpr std::uint16_t applicationMask(ProgramType type) {
    switch (static_cast<int>(type)) {
        case 0:
            return 1;
        case 1:
            return 2;
        case 2:
            return 4;
        case 3:
            return 8;
        case 4:
            return 64;
        case 5:
            return 32;
        case 6:
            return 128;
        case 7:
            return 256;
        case 12:
            return 512;
        default:
            return 0;
    }
}

}  // namespace zar
