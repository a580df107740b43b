#include <algorithm>
#include <ranges>
#include <vector>

#include "base/text/format.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"

namespace zar {
namespace {

// The list of all commands, in the order in which people come to need them. What stands in none
// of these follows at the end.
struct Topic {
    std::string_view title;
    std::vector<std::string_view> commands;
};
const Topic topics[] = {
    {"Files and folders",
     {"incremental", "query backup", "restore", "check", "selective", "restart restore", "query restore",
      "expire", "delete backup"}},
    {"Archives, which keep files as they are now",
     {"archive", "query archive", "retrieve", "delete archive", "hold archive", "release archive",
      "activate archive"}},
    {"One file that holds a whole backup", {"make backupset", "query backupset", "restore backupset"}},
    {"Whole volumes", {"backup image", "query image", "restore image", "delete image"}},
    {"The machine itself",
     {"backup systemstate", "query systemstate", "restore systemstate", "query adobjects",
      "restore adobjects"}},
    {"Databases that run", {"backup writer", "query writerbackup", "restore writer", "query writers"}},
    {"Virtual machines", {"query vm"}},
    {"Versions on the same disk",
     {"backup local", "query local", "expose local", "expose", "unexpose", "query capacity"}},
    {"Other machines",
     {"grant", "revoke", "query access", "set password", "agents", "kill", "list", "get", "put"}},
};

std::string usageOf(const Command& command) {
    std::string usage = "zarc " + std::string(command.words);
    if (!command.operands.empty()) usage += " " + std::string(command.operands);
    return usage;
}

// One line of 80 letters: the first sentence, or what fits of it up to a comma.
void showInShort(Console& console, const Command& command) {
    constexpr std::size_t room = 56;
    std::string_view said = command.help.substr(0, command.help.find_first_of(".:;\n"));
    if (said.size() > room) said = said.substr(0, said.rfind(',', room));
    console.say(formatNarrow("  %-20s  %s", command.words, said));
}

void showTopic(Console& console, std::string_view title, const std::vector<const Command*>& commands) {
    console.say("\n" + std::string(title));
    for (const Command* command : commands) showInShort(console, *command);
}

void showAll(Console& console) {
    console.say("zarc COMMAND [-OPTION...]");
    std::vector<const Command*> others;
    for (const Command& command : allCommands()) others.push_back(&command);
    for (const Topic& topic : topics) {
        std::vector<const Command*> found;
        for (const std::string_view words : topic.commands) {
            const auto named = std::ranges::find(others, words, &Command::words);
            if (named == others.end()) continue;
            found.push_back(*named);
            others.erase(named);
        }
        showTopic(console, topic.title, found);
    }
    showTopic(console, "What goes on, and how it is set up", others);
    console.say(
        "\n'zarc help COMMAND' tells more. Every option of the options file can follow\n"
        "as -name=value. Commands that take files also take a list of them, one a line:\n"
        "-filelist=FILE, or - for the standard input. With -agent=HOST another machine\n"
        "backs up its own files: 'zaragent -help'.");
}

}  // namespace

void showFirstSteps(Console& console) {
    console.say(
        "Backs up folders, and brings back what was lost.\n"
        "\n"
        "  zarc incremental ~/documents          backs up what changed since the last time\n"
        "  zarc query backup ~/documents         lists what there is\n"
        "  zarc restore ~/documents/letter.txt   brings a file back\n"
        "  zarc restore ~/documents /tmp/old/    ... or a folder, beside the one that is here\n"
        "  zarc check                            reads all backups and names what is damaged\n"
        "\n"
        "'zarc help' lists all commands, and 'zarc help restore' tells more about one.");
}

bool showHelp(Console& console, std::span<const std::string> words) {
    if (words.empty()) {
        showAll(console);
        return true;
    }
    // What was typed may go on with operands.
    const auto begins = [&](const Command& command) { return isCommand(command, words); };
    while (!words.empty() && std::ranges::none_of(allCommands(), begins))
        words = words.first(words.size() - 1);
    if (words.empty()) return false;
    std::vector<const Command*> found;
    for (const Command& command : allCommands() | std::views::filter(begins)) found.push_back(&command);
    // The one that is meant when nothing else is typed comes first, and the others in short.
    const auto isWhole = [&](const Command* command) {
        return std::ranges::count(command->words, ' ') + 1 == std::ssize(words);
    };
    const auto meant = found.size() == 1 ? found.begin() : std::ranges::find_if(found, isWhole);
    if (meant != found.end()) {
        console.say(usageOf(**meant));
        console.say((*meant)->help);
        found.erase(meant);
        if (!found.empty()) console.say("\nThere are also:");
    }
    for (const Command* command : found) showInShort(console, *command);
    if (!found.empty())
        console.say("'zarc help " + std::string(found.front()->words) + "' tells more about one.");
    return true;
}

}  // namespace zar
