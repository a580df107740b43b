/*
 * Compares the options that were typed with the masks of the option table and puts what is wrong
 * into sentences for whoever typed them. An option acts in a command when its use.acts shares a
 * bit with the command's in. The text functions go through the settings or the raw words of a line
 * and return an empty string when there is nothing to tell; passesIdleOptions answers separately
 * whether the command may go on all the same. idleForReaderText uses line.command without a check
 * and so needs a line whose command was recognised.
 */
#include "programs/option_uses.h"

#include <algorithm>

#include "base/text/strings.h"
#include "options/table/option_names.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

// One shared bit is enough. Query options takes every option, whatever its mask says, so "query
// options -exclude=a.txt" is not called idle.
bool actsIn(const OptionRow& option, const Command& command) {
    return command.in == optionIn::queryOptions || (option.use.acts & command.in) != 0;
}

// What leaves files out where EXCLUDE does not.
std::string_view ownExclude(const Command& command) {
    // This goes first: a command with the group bit gets this answer even if one of the special
    // excludes would act in it.
    if ((command.in & optionIn::backupGroup) != 0) return "A group has all that is named.";
    // The first of the two that acts in the command gives the text. When neither does, the empty
    // result sends the caller back to the reason in the option's own row.
    for (const auto& [id, text] :
         {std::pair{OptionId::excludeRestore, "-exclude.restore=PATTERN leaves files out of a restore."},
          {OptionId::excludeArchive, "-exclude.archive=PATTERN leaves files out of an archive."}})
        if (actsIn(*optGetOptionRow(id), command)) return text;
    return {};
}

// Goes by the beginning of the name, so INCLUDE.FS and EXCLUDE.ARCHIVE count like the bare words.
bool isStatement(const OptionRow& option) {
    return option.name.starts_with(u"INCLUDE") || option.name.starts_with(u"EXCLUDE");
}

}  // namespace

std::string idleOptionText(const CommandLine& line) {
    if (!line.command) return {};
    // What options do to each other comes first; the loop below looks at each setting by itself
    // and can't see that.
    std::string text = line.options.idleTogether();
    for (const CommandLine::Setting& setting : line.settings) {
        const OptionRow* const option = optGetOptionName(toUtf16(setting.name));
        if (!option || actsIn(*option, *line.command)) continue;
        // Many type that to each backup, and a version has all subfolders.
        const bool isYes = setting.value.empty() || StriCmp(setting.value, "yes") == 0;
        // Only a yes is passed over, and an empty value counts as one. "backup local docs
        // -subdir=no" still gets its sentence, since it asks for something that would not happen.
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
        // An option that does not act in the command at all is left to idleOptionText, so that it
        // isn't told twice. Those that act everywhere, or have the offload or the reader bit in
        // their ways, need no warning.
        if (!option || option->use.acts == optionIn::everywhere || !actsIn(*option, *line.command) ||
            (option->use.ways & (optionBy::offload | optionBy::reader)) != 0)
            continue;
        text += std::string(text.empty() ? "" : "\n") + "-" + setting.name +
                " does nothing with -offloadnodename: the other machine has its own.";
    }
    return text;
}

// Takes the raw words, since only they show how much of a name was typed. The first abbreviation
// that fits ends the search, so at most one is explained.
std::string cutDownText(const CommandLine& line, const std::vector<std::string>& typed) {
    constexpr std::pair<OptionId, std::string_view> leaveOut[] = {
        {OptionId::dirsOnly, "no file, only the folders themselves"},
        {OptionId::filesOnly, "no folder itself, only files"},
        {OptionId::incrByDate, "no file with a date before the last backup"}};
    if (!line.command || (line.command->in & (optionIn::sends | optionIn::brings)) == 0) return {};
    for (const std::string& word : typed) {
        // Behind a lone "--" stand operands, even when they begin with a dash.
        if (word == "--") break;
        const std::string name = asciiUpper(word.substr(0, word.find('=')));
        // The number of leading dashes. It is 0 for an operand such as "docs" and npos for a word
        // that is empty or has only dashes; neither is looked up.
        const std::size_t begin = name.find_first_not_of('-');
        const OptionRow* const option =
            begin == 0 || begin == name.npos ? nullptr : optGetOptionName(toUtf16(name.substr(begin)));
        // For "-dir" the typed length is 4 - 1 = 3, less than the 8 of DIRSONLY, so it is
        // explained; "-dirsonly" has all 8 and is not. The line's options must hold the option,
        // too.
        for (const auto& [id, what] : leaveOut)
            if (option && option->id == id && line.options.has(option->name) &&
                name.size() - begin < option->name.size())
                return word + " means -" + asciiLower(toUtf8(option->name)) + ", which takes " +
                       std::string(what) + ". Who wants that types the whole word.";
    }
    return {};
}

std::string idlePasswordText(const CommandLine& line) {
    const bool isTyped = std::ranges::any_of(line.settings, [](const CommandLine::Setting& setting) {
        const OptionRow* const option = optGetOptionName(toUtf16(setting.name));
        return option && option->id == OptionId::password;
    });
    // With an agent, or with any method but tsMem, the password may have a use, and nothing is
    // said.
    if (!isTyped || !line.agent.empty() || optGetCurrentOptions()->commMethod != CommMethod::tsMem) return {};
    return "-password is for a server, and enciphers nothing in these backups, which have none. This line in "
           "zar.opt does: INCLUDE.ENCRYPT /.../*";
}

bool passesIdleOptions(const CommandLine& line) {
    // Who follows links wants what lies behind them in the backup, and it would be missing.
    const bool followsLinks = std::ranges::any_of(line.settings, [](const CommandLine::Setting& setting) {
        // Any value but "no" counts as following links, an empty one too.
        const OptionRow* const option = optGetOptionName(toUtf16(setting.name));
        return option && option->id == OptionId::followSymbolic && StriCmp(setting.value, "no") != 0;
    });
    return line.command && (line.command->in & optionIn::sends) != 0 && !followsLinks &&
           !line.options.has(u"DELETEFILES");
}

std::vector<std::string> optionsOf(const Command& command, OptionsOf which) {
    std::vector<std::string> names;
    for (const OptionName& name : optAllNames()) {
        const OptionUse& use = name.row->use;
        // The command's own options are in use.own. For those of the file, use.acts decides, and
        // what acts everywhere is left out because it tells nothing about this command.
        const bool acts = which == OptionsOf::command
                              ? (use.own & command.in) != 0
                              : use.acts != optionIn::everywhere && (use.acts & command.in) != 0;
        // A row can be listed under further names; only its main name is kept, so that these don't
        // repeat the option.
        if (acts && name.name == name.row->name) names.push_back("-" + asciiLower(toUtf8(name.name)));
    }
    return names;
}

}  // namespace zar
