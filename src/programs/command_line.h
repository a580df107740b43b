// What a person typed behind "zarc": the command, its operands, and options as
// -name=value. Options of the option table go to the engine; the ones that only
// say what a command does, like -inactive, are kept here.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/ds_date.h"
#include "base/rc.h"
#include "options/option_engine.h"
#include "restore/restore_spec.h"

namespace zar {

struct CommandOptions {
    std::optional<dsDate> pitDate, fromDate, toDate;
    bool inactive = false;
    bool latest = false;
    bool ifNewer = false;
    bool filesOnly = false, dirsOnly = false;
    bool detail = false;
    std::optional<PreservePath> preservePath;
};

struct CommandLine {
    std::string command;  // whole, though it may be typed short; empty when none was given
    std::vector<std::string> operands;
    CommandOptions options;

    struct Setting {
        std::string name, value;
    };
    std::vector<Setting> settings;  // for the engine

    // Why it can't be carried out; empty when it can.
    std::string problem;
};

CommandLine readCommandLine(const std::vector<std::string>& arguments);

// Gives the settings to the engine while it starts. Tells about one that is wrong.
Rc applySettings(const std::vector<CommandLine::Setting>& settings, OptionInput& input);

// "/home/anna/docs" or "C:\home\anna\docs" as the engine writes it. A separator at
// the end stays.
std::u16string enginePath(std::string_view typed);

}  // namespace zar
