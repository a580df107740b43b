// What a person typed behind "zarc": the command, its operands, and options as
// -name=value. Options of the option table go to the engine; the ones that only
// say what a command does, like -inactive, are kept here.
#pragma once

#include <initializer_list>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "options/table/option_engine.h"
#include "settings/current_options.h"
#include "wire/codes.h"

namespace zar {

struct Command;
struct OptionRow;

// What was given of the command's own options.
class CommandOptions {
public:
    // Days with their times: "-pitdate=DATE -pittime=TIME". A date without a time means the whole day.
    std::optional<dsDate> pitDate, fromDate, toDate;

    // By whole names in capitals.
    bool has(std::u16string_view name) const { return given_.contains(name); }
    std::string value(std::u16string_view name) const;  // as it was typed
    ObjType kinds() const;                              // files, directories or both
    std::vector<std::string> words() const;             // all of them, to type them again
    std::string again() const;                          // ... each with a blank in front
    // The first that does nothing on this way (optionBy), as it is typed; empty when all act.
    std::string refusedOn(std::uint8_t way) const;
    // One that does nothing beside another one, or without it, and that one.
    std::string idleTogether() const;

private:
    friend class CommandOptionReader;
    std::map<std::u16string_view, std::string> given_;
};

struct CommandLine {
    const Command* command = nullptr;  // null for help, about what the operands say
    std::vector<std::string> operands;
    std::u16string machine;  // whose backups they lie in, when one was typed
    std::string agent;       // the machine that is to carry it out; empty: this one
    bool registers = false;  // this machine, at a server that does not know it yet
    std::u16string userId;   // an administrator of the server, who signs on for it with his own password
    CommandOptions options;

    struct Setting {
        std::string name, value;
    };
    std::vector<Setting> settings;  // for the engine

    // Why it can't be carried out; empty when it can.
    std::string problem;
    std::string remark;  // what may be a mistake, and is done all the same
};

CommandLine readCommandLine(const std::vector<std::string>& arguments);

std::string unknownCommand(std::span<const std::string> typed);
std::string unknownOption(std::string_view typed);

// Whether the command begins with these words, which may be cut down.
bool isCommand(const Command& command, std::span<const std::string> words);

// Ends "There is no backup of the system state": a date may be why, and `listing` shows the others.
std::string noneUntilThen(const CommandOptions& options, std::string_view listing);

// The engine's options as they were typed, each with a blank in front, to type them again. Passwords are
// asked for anew.
std::string optionsAgain(const CommandLine& line, std::initializer_list<OptionId> without = {});

// Gives the settings to the engine while it starts. Tells about one that is wrong.
Rc applySettings(const std::vector<CommandLine::Setting>& settings, OptionInput& input);

// What was typed for a restore, for who goes on with it later: "line" for people, all of it as words, and the
// folder that names in it are counted from. Passwords are asked for anew. `first` stood before the operands.
std::string typedForLater(const CommandLine& line, const std::string& first = {});
// Those words, with the settings that are typed now.
std::vector<std::string> wordsAgain(const std::string& typed, const std::vector<CommandLine::Setting>& now);

// The settings of such a line, until the end.
class SettingsAgain {
public:
    explicit SettingsAgain(const std::vector<std::string>& words);
    ~SettingsAgain();
    SettingsAgain(const SettingsAgain&) = delete;
    SettingsAgain& operator=(const SettingsAgain&) = delete;

private:
    const Options before_;
};

// REPLACE in an options file is about files. Before a machine, a disk or a database goes, it counts only when
// it was typed.
Rc askBeforeReplacing();

// "/home/anna/docs" or "C:\home\anna\docs" as the engine writes it. A separator at
// the end stays.
std::u16string enginePath(std::string_view typed);
// The same of what a command writes to, deletes or looks for in the backups: links of others don't lead
// there.
std::u16string changedPath(std::string_view typed);
// ... without a look at links: what was backed up before one came in its place.
std::u16string formerPath(std::string_view typed);
// For who finds nothing because of that: where such a link leads. Else empty.
std::string othersLinkText(std::string_view typed);
// "*" and "?" as letters of a name.
std::u16string withoutPatterns(std::u16string path);

}  // namespace zar
