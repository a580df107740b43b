#include "programs/command_line.h"

#include <algorithm>
#include <cstdio>

#include "base/dates.h"
#include "options/option_lines.h"
#include "options/option_names.h"
#include "options/option_row.h"
#include "platform/links.h"
#include "platform/path_map.h"
#include "platform/text.h"

namespace zar {
namespace {

constexpr std::string_view commands[] = {"help", "incremental", "query", "restore", "selective", "version"};

std::string lowered(std::string_view text) {
    std::string result(text);
    for (char& unit : result)
        if (unit >= 'A' && unit <= 'Z') unit = static_cast<char>(unit - 'A' + 'a');
    return result;
}

// "-name=value" or "-name".
CommandLine::Setting splitOption(std::string_view argument) {
    argument.remove_prefix(std::min(argument.find_first_not_of('-'), argument.size()));
    const std::size_t equals = argument.find('=');
    if (equals == argument.npos) return {std::string(argument), ""};
    return {std::string(argument.substr(0, equals)), std::string(argument.substr(equals + 1))};
}

// Only these mean something without a value: yes.
bool isSwitch(std::u16string_view name) {
    const OptionName* const known = optGetOptionName(name);
    const OptionRow* const row = known ? optGetOptionRow(known->id) : nullptr;
    return row && row->reading.form == OptionForm::yesNo;
}

std::optional<PreservePath> preservePathOf(std::string_view value) {
    constexpr std::pair<std::string_view, PreservePath> words[] = {{"subtree", PreservePath::subtree},
                                                                   {"complete", PreservePath::complete},
                                                                   {"nobase", PreservePath::noBase},
                                                                   {"none", PreservePath::none}};
    for (const auto& [word, path] : words)
        if (value.size() >= 2 && word.starts_with(lowered(value))) return path;
    return std::nullopt;
}

bool belongsTo(std::string_view command, std::u16string_view option) {
    if (command == "restore") return option != u"DETAIL";
    if (command == "query") return option != u"LATEST" && option != u"IFNEWER" && option != u"PRESERVEPATH";
    return option == u"FILESONLY" || option == u"DIRSONLY";
}

// Reads the options that only commands know. False for any other.
class CommandOptionReader {
public:
    explicit CommandOptionReader(CommandLine& line) : line_(line), options_(line.options) {}

    bool read(const CommandLine::Setting& option) {
        const OptionName* name = optGetOptionName(toUtf16(option.name));
        if (!name || name->kind != OptionName::Kind::command) return false;
        const std::u16string_view known = name->name;
        read_.push_back({known, option.name});
        if (known == u"INACTIVE")
            options_.inactive = true;
        else if (known == u"LATEST")
            options_.latest = true;
        else if (known == u"IFNEWER")
            options_.ifNewer = true;
        else if (known == u"FILESONLY")
            options_.filesOnly = true;
        else if (known == u"DIRSONLY")
            options_.dirsOnly = true;
        else if (known == u"DETAIL")
            options_.detail = true;
        else if (known == u"PITDATE")
            read(option, dateParse, options_.pitDate);
        else if (known == u"FROMDATE")
            read(option, dateParse, options_.fromDate);
        else if (known == u"TODATE")
            read(option, dateParse, options_.toDate);
        else if (known == u"PITTIME")
            read(option, timeParse, pitTime_);
        else if (known == u"FROMTIME")
            read(option, timeParse, fromTime_);
        else if (known == u"TOTIME")
            read(option, timeParse, toTime_);
        else if (known == u"PRESERVEPATH") {
            options_.preservePath = preservePathOf(option.value);
            if (!options_.preservePath) refuse(option);
        } else {
            refuseForCommand(option.name);
        }
        return true;
    }

    // A date without a time means the whole day.
    void finish() {
        for (const auto& [known, typed] : read_)
            if (!line_.command.empty() && !belongsTo(line_.command, known)) refuseForCommand(typed);
        complete(options_.pitDate, pitTime_, true);
        complete(options_.fromDate, fromTime_, false);
        complete(options_.toDate, toTime_, true);
    }

private:
    void refuseForCommand(const std::string& typed) {
        line_.problem = "-" + typed + " does not belong to this command.";
    }
    void refuse(const CommandLine::Setting& option) {
        line_.problem = "\"" + option.value + "\" is no value for -" + option.name + ".";
    }
    // `parse` is dateParse or timeParse.
    void read(const CommandLine::Setting& option, DateParse (*parse)(std::string_view, dsDate&),
              std::optional<dsDate>& moment) {
        dsDate given;
        if (parse(option.value, given) != DateParse::valid) return refuse(option);
        moment = given;
    }
    static void complete(std::optional<dsDate>& date, const std::optional<dsDate>& time, bool endOfDay) {
        if (!date && !time) return;
        dsHostDate whole = dateToHost(date.value_or(dateGetCurrent()));
        const dsHostDate given = dateToHost(time.value_or(dsDate()));
        whole.hour = time ? given.hour : endOfDay ? 23 : 0;
        whole.minute = time ? given.minute : endOfDay ? 59 : 0;
        whole.second = time ? given.second : endOfDay ? 59 : 0;
        date = dateFromHost(whole);
    }

    CommandLine& line_;
    CommandOptions& options_;
    std::vector<std::pair<std::u16string_view, std::string>> read_;  // by their whole names, as typed
    std::optional<dsDate> pitTime_, fromTime_, toTime_;
};

}  // namespace

CommandLine readCommandLine(const std::vector<std::string>& arguments) {
    CommandLine line;
    CommandOptionReader reader(line);
    for (const std::string& argument : arguments) {
        if (argument.size() > 1 && argument.front() == '-') {
            const CommandLine::Setting option = splitOption(argument);
            if (!reader.read(option)) line.settings.push_back(option);
        } else if (line.command.empty()) {
            const std::string word = lowered(argument);
            const auto known = std::ranges::find_if(
                commands, [&](std::string_view command) { return command.starts_with(word); });
            if (known == std::end(commands)) {
                line.problem = "There is no command \"" + argument + "\"; 'zarc help' lists them.";
                return line;
            }
            line.command = *known;
        } else {
            line.operands.push_back(argument);
        }
    }
    reader.finish();
    return line;
}

Rc applySettings(const std::vector<CommandLine::Setting>& settings, OptionInput& input) {
    const OptionsFrom source(input, optionFrom::anywhere);
    for (const CommandLine::Setting& setting : settings) {
        std::u16string name = toUtf16(setting.name);
        CharUpperBuffW(name.data(), static_cast<DWORD>(name.size()));
        const std::u16string value =
            setting.value.empty() && isSwitch(name) ? u"YES" : toUtf16(setting.value);
        if (Rc rc = optSetOptionAnySource(input, name, value, optionSource::application); rc.failed()) {
            // Without the value: it may be a password.
            if (optGetOptionName(name))
                std::fprintf(stderr,
                             setting.value.empty() ? "-%s needs a value.\n" : "-%s can't have this value.\n",
                             setting.name.c_str());
            else
                std::fprintf(stderr, "There is no option -%s; 'zarc query options' lists them.\n",
                             setting.name.c_str());
            return rc;
        }
    }
    return {};
}

std::u16string enginePath(std::string_view typed) {
    std::u16string path = windowsPathOf(typed);
    // "*" and "?" are patterns here, not letters of a name.
    for (char16_t& unit : path)
        if (unit == 0xF000 + u'*' || unit == 0xF000 + u'?') unit = static_cast<char16_t>(unit - 0xF000);
    // What lies behind a link is kept where it is, so that each object has one name. The
    // link itself is meant without a separator behind it.
    const std::size_t last = path.substr(0, path.find_first_of(u"*?")).rfind(u'\\');
    if (last == path.npos || path.starts_with(u"\\\\") || path.starts_with(u'{')) return path;
    const std::u16string directory = followLinks(std::u16string_view(path).substr(0, last));
    return directory.substr(0, directory.find_last_not_of(u'\\') + 1) + path.substr(last);
}

}  // namespace zar
