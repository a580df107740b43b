#include "programs/agent_words.h"

#include <algorithm>

#include "base/text/dates.h"
#include "base/text/format.h"
#include "c2c/wanted_detail.h"

namespace zar {
namespace {

std::string_view nameOf(std::string_view option) {
    return option.substr(0, option.find('='));
}

void addKinds(std::vector<std::string>& words, bool filesOnly, bool dirsOnly) {
    if (filesOnly) words.emplace_back("-filesonly");
    if (dirsOnly) words.emplace_back("-dirsonly");
}

void addMoment(std::vector<std::string>& words, const dsDate& moment) {
    if (moment.isZero()) return;
    const dsHostDate then = dateToHost(moment);
    words.push_back(formatNarrow("-pitdate=%04d-%02d-%02d", then.year, then.month, then.day));
    words.push_back(formatNarrow("-pittime=%02d:%02d:%02d", then.hour, then.minute, then.second));
}

}  // namespace

std::vector<std::string> typedWords(const AgentBackup& backup) {
    std::vector<std::string> words;
    switch (backup.type) {
        case RequestType::incremental:
            words = {"incremental"};
            break;
        case RequestType::incrByDate:
            words = {"incremental", "-incrbydate"};
            break;
        case RequestType::snapDiff:
            words = {"incremental", "-snapdiff"};
            break;
        case RequestType::selective:
            words = {"selective"};
            break;
        case RequestType::archive:
            words = {"archive"};
            break;
        default:
            return {};
    }
    addKinds(words, backup.filesOnly, backup.dirsOnly);
    if (!backup.journaled && words[0] == "incremental") words.emplace_back("-nojournal");
    if (!backup.description.empty()) words.push_back("-description=" + backup.description);
    words.insert(words.end(), backup.more.begin(), backup.more.end());
    return words;
}

std::vector<std::string> typedWords(const AgentRestore& restore) {
    std::vector<std::string> words = {"restore"};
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

std::vector<std::string> optionsBeside(const std::vector<std::string>& words, const CommandLine& line) {
    std::vector<std::string> options = line.options.words();
    std::erase_if(options, [&](const std::string& option) {
        return std::ranges::any_of(words,
                                   [&](const std::string& word) { return nameOf(word) == nameOf(option); });
    });
    return options;
}

CommandLine lineFor(std::vector<std::string> words, const std::vector<std::string>& operands) {
    dropWantedDetail(words);  // takeWantedDetail
    words.emplace_back("--");
    words.insert(words.end(), operands.begin(), operands.end());
    CommandLine line = readCommandLine(words);
    const std::string refused =
        line.settings.empty() ? line.options.refusedOn(optionBy::agent) : line.settings.front().name;
    if (line.problem.empty() && !refused.empty())
        line.problem = "-" + refused + " can't be used with -agent.";
    return line;
}

}  // namespace zar
