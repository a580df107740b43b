/*
 * Translates between requests to an agent and the words of a command line, in both directions.
 * From a typed line come the type of the request and, through optionsBeside, the options to send
 * along as text. From a request, typedWords makes the words again, and lineFor reads them together
 * with the operands and refuses what others may not set. Both directions use the same two tables,
 * so a row added there serves both.
 */
#include "programs/agent_words.h"

#include <algorithm>

#include "base/text/dates.h"
#include "base/text/format.h"
#include "c2c/wanted_detail.h"
#include "options/table/option_names.h"
#include "options/table/option_there.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "programs/commands/commands.h"

namespace zar {
namespace {

// "-pitdate=2024-03-05" gives "-pitdate". Without an equals sign find() returns npos and the whole
// word stays.
std::string_view nameOf(std::string_view option) {
    return option.substr(0, option.find('='));
}

void addKinds(std::vector<std::string>& words, bool filesOnly, bool dirsOnly) {
    if (filesOnly) words.emplace_back("-filesonly");
    if (dirsOnly) words.emplace_back("-dirsonly");
}

// A zero date means that no moment was asked for and adds nothing. Otherwise date and time go
// together, padded with zeros: "-pitdate=2024-03-05" and "-pittime=07:08:09".
void addMoment(std::vector<std::string>& words, const dsDate& moment) {
    if (moment.isZero()) return;
    const dsHostDate then = dateToHost(moment);
    words.push_back(formatNarrow("-pitdate=%04d-%02d-%02d", then.year, then.month, then.day));
    words.push_back(formatNarrow("-pittime=%02d:%02d:%02d", then.hour, then.minute, then.second));
}

// The kinds of runs, as they are typed: the command, and an option that makes another kind of it.
struct BackupKindRow {
    RequestType type;
    std::string_view command, option = {};
};
// The order matters, as backupTypeOf takes the first row that fits: a row with an option has to
// stand before the one of the same command without, which fits always. Of the two for "backup
// systemstate" a typed line finds the first; the second is there for typedWords, which searches by
// type.
constexpr BackupKindRow backups[] = {
    {RequestType::incrByDate, "incremental", "-incrbydate"},
    {RequestType::snapDiff, "incremental", "-snapdiff"},
    {RequestType::incremental, "incremental"},
    {RequestType::selective, "selective"},
    {RequestType::archive, "archive"},
    {RequestType::imageIncrByDate, "backup image", "-mode=incremental"},
    {RequestType::image, "backup image"},
    {RequestType::vmFull, "backup vm", "-backuptype=periodicfull"},
    {RequestType::vmIncremental, "backup vm", "-backuptype=periodicincremental"},
    {RequestType::vmForeverFull, "backup vm", "-backuptype=full"},
    {RequestType::vmForeverIncremental, "backup vm"},
    {RequestType::vAppIncremental, "backup vapp"},
    {RequestType::vssGroup, "backup writer"},
    {RequestType::systemObjectFiles, "backup systemstate"},
    {RequestType::systemObject, "backup systemstate"},
};

constexpr struct {
    RestoreFunc type;
    std::string_view command;
} restores[] = {
    {RestoreFunc::restore, "restore"},
    {RestoreFunc::retrieve, "retrieve"},
    {RestoreFunc::image, "restore image"},
    {RestoreFunc::systemObject, "restore systemstate"},
    {RestoreFunc::vssComponent, "restore writer"},
    {RestoreFunc::vm, "restore vm"},
    {RestoreFunc::vApp, "restore vapp"},
};

// The tables keep a command as one string, as CommandLine does, but the reader takes single words:
// "backup vm" becomes "backup" and "vm", while "archive" stays one.
std::vector<std::string> commandWords(std::string_view command) {
    const std::size_t blank = command.find(' ');
    if (blank == command.npos) return {std::string(command)};
    return {std::string(command.substr(0, blank)), std::string(command.substr(blank + 1))};
}

}  // namespace

// The line must have a command. An option has to be there exactly as in the row, value included:
// "backup vm" with "-backuptype=full" is vmForeverFull, and without any -backuptype it falls
// through to vmForeverIncremental.
RequestType backupTypeOf(const CommandLine& line) {
    const std::vector<std::string> typed = line.options.words();
    for (const BackupKindRow& row : backups)
        if (row.command == line.command->words &&
            (row.option.empty() || std::ranges::find(typed, row.option) != typed.end()))
            return row.type;
    // Also the answer for commands that have no row, so callers have to know that the line is a
    // backup.
    return RequestType::incremental;
}

// Needs a command in the line too. One without a row counts as a plain restore.
RestoreFunc restoreTypeOf(const CommandLine& line) {
    const auto row =
        std::ranges::find(restores, line.command->words, [](const auto& one) { return one.command; });
    return row == std::end(restores) ? RestoreFunc::restore : row->type;
}

std::vector<std::string> typedWords(const AgentBackup& backup) {
    const auto row = std::ranges::find(backups, backup.type, &BackupKindRow::type);
    if (row == std::end(backups)) return {};
    std::vector<std::string> words = commandWords(row->command);
    if (!row->option.empty()) words.emplace_back(row->option);
    addKinds(words, backup.filesOnly, backup.dirsOnly);
    // commandWords gives at least one word, so words[0] exists.
    if (!backup.journaled && words[0] == "incremental") words.emplace_back("-nojournal");
    if (!backup.description.empty()) words.push_back("-description=" + backup.description);
    // Options that came as text go last, behind those made from the request's own fields.
    words.insert(words.end(), backup.more.begin(), backup.more.end());
    return words;
}

// Works like the one for backups, but a row here has no option: the command alone tells the type,
// and the rest comes from the fields.
std::vector<std::string> typedWords(const AgentRestore& restore) {
    const auto row = std::ranges::find(restores, restore.type, [](const auto& one) { return one.type; });
    if (row == std::end(restores)) return {};
    std::vector<std::string> words = commandWords(row->command);
    if (restore.latest) words.emplace_back("-latest");
    if (restore.ifNewer) words.emplace_back("-ifnewer");
    addKinds(words, restore.filesOnly, restore.dirsOnly);
    addMoment(words, restore.pitDate);
    words.insert(words.end(), restore.more.begin(), restore.more.end());
    return words;
}

std::vector<std::string> typedWords(const AgentQuery& query) {
    std::vector<std::string> words = {"query", "backup"};
    if (query.allVersions) words.emplace_back("-inactive");
    addKinds(words, query.filesOnly, query.dirsOnly);
    addMoment(words, query.pitDate);
    return words;
}

// Gathers typed options and those settings whose row is marked optionBy::there; other settings are
// left out silently. Then it drops what `words` already say, so that nothing is sent twice.
std::vector<std::string> optionsBeside(const std::vector<std::string>& words, const CommandLine& line) {
    std::vector<std::string> options = line.options.words();
    for (const auto& [name, value] : line.settings)
        if (const OptionRow* const option = optGetOptionName(toUtf16(name));
            option && option->use.ways & optionBy::there)
            options.push_back('-' + asciiLower(toUtf8(option->name)) + (value.empty() ? "" : '=' + value));
    // Only names are compared: a "-pitdate" in `words` removes any other "-pitdate" here, whatever
    // its value.
    std::erase_if(options, [&](const std::string& option) {
        return std::ranges::any_of(words,
                                   [&](const std::string& word) { return nameOf(word) == nameOf(option); });
    });
    return options;
}

CommandLine lineFor(std::vector<std::string> words, const std::vector<std::string>& operands) {
    dropWantedDetail(words);  // takeWantedDetail
    // What follows are operands, even if a name begins with a dash.
    words.emplace_back("--");
    words.insert(words.end(), operands.begin(), operands.end());
    CommandLine line = readCommandLine(words);
    // The checks from here on write to the same variable, so if several things are refused, the
    // message names the one found last.
    std::string refused = line.options.refusedOn(optionBy::agent);
    // The counterpart of optionsBeside: a setting needs the same mark here. It is checked again
    // because the words come from another machine, and unknown names are refused as well.
    for (const auto& [name, value] : line.settings)
        if (const OptionRow* const option = optGetOptionName(toUtf16(name));
            !option || !(option->use.ways & optionBy::there))
            refused = name;
    if (!line.command) refused = "help";
    if (!line.agent.empty()) refused = "agent";  // to a third machine
    // A problem that the reader has found is kept, as it tells more. Callers need to look only at
    // `problem`: when it is empty, the line has a command and nothing refused.
    if (line.problem.empty() && !refused.empty())
        line.problem = "-" + refused + " can't be used with -agent.";
    return line;
}

}  // namespace zar
