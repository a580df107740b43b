#include "programs/option_uses.h"

#include "base/text/strings.h"
#include "options/table/option_names.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

bool actsIn(const OptionRow& option, const Command& command) {
    return command.in == optionIn::queryOptions || (option.use.acts & command.in) != 0;
}

// What leaves files out where EXCLUDE does not.
std::string_view ownExclude(const Command& command) {
    for (const auto& [id, text] :
         {std::pair{OptionId::excludeRestore, "-exclude.restore=PATTERN leaves files out of a restore."},
          {OptionId::excludeArchive, "-exclude.archive=PATTERN leaves files out of an archive."}})
        if (actsIn(*optGetOptionRow(id), command)) return text;
    return {};
}

bool isStatement(const OptionRow& option) {
    return option.name.starts_with(u"INCLUDE") || option.name.starts_with(u"EXCLUDE");
}

}  // namespace

std::string idleOptionText(const CommandLine& line) {
    if (!line.command) return {};
    std::string text = line.options.idleTogether();
    for (const CommandLine::Setting& setting : line.settings) {
        const OptionRow* const option = optGetOptionName(toUtf16(setting.name));
        if (!option || actsIn(*option, *line.command)) continue;
        // Many type that to each backup, and a version has all subfolders.
        const bool isYes = setting.value.empty() || StriCmp(setting.value, "yes") == 0;
        if (option->id == OptionId::subdir && isYes && line.command->in == optionIn::backupLocal) continue;
        const std::string_view own = isStatement(*option) ? ownExclude(*line.command) : std::string_view();
        if (!text.empty()) text += '\n';
        text += "-" + setting.name + " does nothing in 'zarc " + std::string(line.command->words) + "'. " +
                std::string(own.empty() ? option->use.why : own);
    }
    return text;
}

std::string idleForReaderText(const CommandLine& line) {
    std::string text;
    for (const CommandLine::Setting& setting : line.settings) {
        const OptionRow* const option = optGetOptionName(toUtf16(setting.name));
        if (!option || option->use.acts == optionIn::everywhere || !actsIn(*option, *line.command) ||
            (option->use.ways & (optionBy::offload | optionBy::reader)) != 0)
            continue;
        text += std::string(text.empty() ? "" : "\n") + "-" + setting.name +
                " does nothing with -offloadnodename: the other machine has its own.";
    }
    return text;
}

bool passesIdleOptions(const CommandLine& line) {
    return line.command && (line.command->in & optionIn::sends) != 0 && !line.options.has(u"DELETEFILES");
}

std::vector<std::string> optionsOf(const Command& command, OptionsOf which) {
    std::vector<std::string> names;
    for (const OptionName& name : optAllNames()) {
        const OptionUse& use = name.row->use;
        const bool acts = which == OptionsOf::command
                              ? (use.own & command.in) != 0
                              : use.acts != optionIn::everywhere && (use.acts & command.in) != 0;
        if (acts && name.name == name.row->name) names.push_back("-" + asciiLower(toUtf8(name.name)));
    }
    return names;
}

}  // namespace zar
