#include "programs/option_uses.h"

#include <gtest/gtest.h>

#include "options/table/option_names.h"
#include "options/table/option_row.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"

namespace zar {
namespace {

std::vector<std::string> typedTo(const Command& command, const std::string& option) {
    std::vector<std::string> words;
    std::string_view rest = command.words;
    for (std::size_t end = 0; end != rest.npos; rest.remove_prefix(end == rest.npos ? 0 : end + 1)) {
        end = rest.find(' ');
        words.emplace_back(rest.substr(0, end));
    }
    words.push_back(option);
    return words;
}

// Each option to each command: it acts there, or is refused.
TEST(OptionUses, nothingIsTakenAndIgnored) {
    for (const Command& command : allCommands())
        for (const OptionName& name : optAllNames()) {
            if (!optGetOptionRow(name.id) || optNameEntryOfId(name.id) != &name) continue;
            const std::string typed = asciiLower(toUtf8(name.name));
            if (!optGetOptionName(name.name)) continue;  // which nobody can type
            const CommandLine line = readCommandLine(typedTo(command, "-" + typed + "=2"));
            if (!line.problem.empty() || line.settings.empty()) continue;  // an operand of the command
            const std::string said = idleOptionText(line);
            EXPECT_EQ(said.empty(), optionActsIn(name.id, command)) << command.words << ' ' << typed;
            EXPECT_TRUE(said.empty() || said.size() > said.find("'. ") + 3) << "no reason: " << said;
        }
}

TEST(OptionUses, costNoFiles) {
    const struct {
        std::vector<std::string> words;
        bool acts;
    } cases[] = {
        {{"restore", "docs", "-exclude=a.txt"}, false},
        {{"delete", "backup", "docs", "-exclude=a.txt"}, false},
        {{"incremental", "docs", "-exclude=a.txt"}, true},
        {{"archive", "docs", "-deletefiles", "-exclude=a.txt"}, false},
        {{"archive", "docs", "-deletefiles", "-exclude.archive=a.txt"}, true},
        {{"incremental", "docs", "-exclude.archive=a.txt"}, false},
        {{"backup", "local", "docs", "-exclude=a.txt"}, false},
        {{"incremental", "docs", "-offloadnodename=b"}, true},
        {{"archive", "docs", "-offloadnodename=b"}, false},
        {{"backup", "local", "docs", "-subdir=no"}, false},
        {{"backup", "local", "docs", "-subdir=yes"}, true},
        {{"incremental", "docs", "-preschedulecmd=dump"}, false},
        {{"incremental", "docs", "-scrollprompt=no"}, true},
        {{"restore", "docs", "-exclude.restore=a.txt"}, true},
        {{"expire", "docs", "-subdir=no"}, true},
        {{"make", "backupset", "may.set", "-subdir=no"}, false},
        {{"query", "options", "-exclude=a.txt"}, true},
        {{"check", "-tcpserveraddress=there"}, true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(idleOptionText(readCommandLine(c.words)).empty(), c.acts)
            << c.words.back() << ' ' << c.words[0];
}

}  // namespace
}  // namespace zar
