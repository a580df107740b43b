/*
 * Prints the help: a first page, one subject, one command, or the commands in which a typed word
 * occurs. showHelp chooses by the words it gets, trying a subject first, then the beginning of a
 * command, then a search. The texts come from the table behind allCommands(); the subjects hold
 * just names, which commandsOf looks up there. Lists of commands go through showInShort, one line
 * for one command, while the full text of a command goes through showText and is broken into lines
 * by showParagraph. Nothing is kept from one call to the next.
 */
#include <algorithm>
#include <ranges>
#include <vector>

#include "base/text/format.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/option_uses.h"

namespace zar {
namespace {

// All commands by subject, in the order in which people come to need them. `zarc help` shows the first
// subject whole; what stands in none of them belongs to the last.
struct Topic {
    std::string_view word;  // zarc help WORD
    std::string_view title;
    // Spelled exactly as in Command::words, and shown in this order. An empty list takes the
    // commands that no other subject names: commandsOf goes by the emptiness, not by the place in
    // the table.
    std::vector<std::string_view> commands;
};
// The first entry has a part of its own: showFirst lists its commands one by one, and of the
// others just the word and the title.
const Topic topics[] = {
    {"folders",
     "Files and folders",
     {"incremental", "query backup", "restore", "restart restore", "cancel restore", "check", "selective",
      "delete backup", "delete filespace", "expire", "query restore", "query filespace"}},
    {"archives",
     "Archives, which keep files as they are now",
     {"archive", "query archive", "retrieve", "delete archive", "hold archive", "release archive",
      "activate archive"}},
    {"backupsets",
     "One file that holds a whole backup",
     {"make backupset", "query backupset", "restore backupset"}},
    {"images", "Whole volumes", {"backup image", "query image", "restore image", "delete image"}},
    {"machine",
     "The machine itself",
     {"backup systemstate", "query systemstate", "restore systemstate", "query adobjects",
      "restore adobjects"}},
    {"databases",
     "Databases that run",
     {"backup writer", "query writerbackup", "restore writer", "query writers"}},
    {"vms",
     "Virtual machines",
     {"query vm", "backup vm", "query vmbackup", "restore vm", "expose vm", "check vm", "scan vm", "grant vm",
      "delete vm", "backup vapp", "query vapp", "restore vapp"}},
    {"versions",
     "Versions on the same disk",
     {"backup local", "query local", "expose local", "expose", "unexpose", "query capacity"}},
    {"others",
     "Other machines",
     {"grant", "revoke", "query access", "set password", "agents", "kill", "list", "get", "put"}},
    {"setup", "What goes on, and how it is set up", {}},
};

std::string usageOf(const Command& command) {
    std::string usage = "zarc " + std::string(command.words);
    if (!command.operands.empty()) usage += " " + std::string(command.operands);
    return usage;
}

// Lines are broken at this width. showInShort has its own numbers, which add up to the same.
constexpr std::size_t lineWidth = 80;

// `indent` blanks stand before all lines but the first.
void showParagraph(Console& console, std::string_view text, std::size_t indent) {
    std::string line;
    // Each round takes one word with the blanks before it, so that blanks within a line stay as
    // they were written. Blanks at the very end are dropped.
    while (text.find_first_not_of(' ') != text.npos) {
        const std::size_t word = text.find_first_not_of(' '),
                          end = std::min(text.find(' ', word), text.size());
        // With 76 letters in the line, " today" would make 82, so the line goes out and "today"
        // opens the next one without its blank. A line that holds no more than its indent is not
        // broken: a word too long for the width stands there whole instead of leaving an empty
        // line.
        if (line.size() + end > lineWidth && line.size() > indent) {
            console.say(line);
            line = std::string(indent, ' ').append(text.substr(word, end - word));
        } else {
            line += text.substr(0, end);
        }
        text.remove_prefix(end);
    }
    // The last line is still waiting here, since the loop sends one out just when the next word
    // does not fit.
    console.say(line);
}

// Sentences, "  -option   what it does", and lines to type or to copy, which stay whole.
void showText(Console& console, std::string_view help) {
    constexpr std::size_t column = 25;  // of what an option does
    std::string paragraph;
    std::size_t indent = 0;
    // Uses the indent of the paragraph that ends. So it has to be called before `indent` is set
    // for the next one.
    const auto show = [&] {
        if (!paragraph.empty()) showParagraph(console, paragraph, indent);
        paragraph.clear();
    };
    while (!help.empty()) {
        const std::string_view line = takePart(help, '\n');
        const std::size_t begins = std::min(line.find_first_not_of(' '), line.size());
        // A line belongs to the paragraph before it when it begins in the same column: 0 for
        // sentences, 25 for what an option does. Help texts must therefore indent the further
        // lines of an option by exactly 25 blanks.
        const bool goesOn = !paragraph.empty() && begins == indent;
        // Two blanks in front and a wider gap later on make an option. "  zarc check   reads all"
        // looks the same, but is a line to copy, so it is told apart by its first word.
        const bool isOption =
            begins == 2 && line.find("  ", begins) < line.size() && !line.starts_with("  zarc ");
        if (goesOn) {
            paragraph.append(" ").append(line.substr(begins));
            continue;
        }
        show();
        indent = isOption ? column : 0;
        if (isOption || begins == 0)
            paragraph = line;
        else
            console.say(line);
    }
    // No further line comes to push out the last paragraph.
    show();
}

// One line of 80 letters: the first sentence, or what fits of it up to a comma.
void showInShort(Console& console, const Command& command) {
    // Two blanks, 20 for the words and two more leave 56 of 80.
    constexpr std::size_t room = 56;
    std::string_view said = command.help.substr(0, command.help.find_first_of(".:;\n"));
    // The comma may stand at 56 at the latest and is cut off too, so that 56 letters remain at
    // most. Without a comma there rfind finds nothing, and the sentence stays whole, beyond the
    // width.
    if (said.size() > room) said = said.substr(0, said.rfind(',', room));
    // A sentence cut at the end of its line may still have its comma.
    if (said.ends_with(',')) said.remove_suffix(1);
    console.say(formatNarrow("  %-20s  %s", command.words, said));
}

std::vector<const Command*> commandsOf(const Topic& topic) {
    std::vector<const Command*> found;
    // A name that allCommands() does not have is passed over in silence. The pointers go into that
    // table, so it has to hand out the same lasting elements at each call.
    for (const std::string_view words : topic.commands)
        if (const auto named = std::ranges::find(allCommands(), words, &Command::words);
            named != allCommands().end())
            found.push_back(&*named);
    // Searches all subjects, so a new command that nobody has put into one turns up in the last by
    // itself.
    const auto isListed = [](const Command& command) {
        return std::ranges::any_of(topics, [&](const Topic& each) {
            return std::ranges::find(each.commands, command.words) != each.commands.end();
        });
    };
    if (topic.commands.empty())
        for (const Command& command : allCommands())
            if (!isListed(command)) found.push_back(&command);
    return found;
}

void showTopic(Console& console, const Topic& topic) {
    console.say(std::string(topic.title));
    for (const Command* command : commandsOf(topic)) showInShort(console, *command);
    console.say("\n'zarc help COMMAND' tells more about one.");
}

// Somebody typed what he wants to know of: "exclude", "vm".
bool showCommandsAbout(Console& console, std::string_view subject) {
    constexpr std::size_t shortest = 2;
    const std::string wanted = asciiUpper(subject);
    std::vector<const Command*> found;
    // First the names, and the help texts just when no name fits: "vm" lists the commands for
    // virtual machines, not all that mention one. A single letter would fit nearly everything, so
    // it finds nothing.
    for (const auto text : {&Command::words, &Command::help})
        if (found.empty() && wanted.size() >= shortest)
            for (const Command& command : allCommands())
                if (asciiUpper(command.*text).find(wanted) != std::string::npos) found.push_back(&command);
    // Nothing has been printed yet, so the caller can still answer in its own way.
    if (found.empty()) return false;
    console.say("Commands that have to do with " + std::string(subject) + ":");
    for (const Command* command : found) showInShort(console, *command);
    console.say("\n'zarc help COMMAND' tells more about one.");
    return true;
}

void showFirst(Console& console) {
    console.say("zarc COMMAND [-OPTION...]      'zarc help COMMAND' tells more about one.");
    for (const Command* command : commandsOf(topics[0])) showInShort(console, *command);
    console.say("\nMore, by subject: zarc help ...");
    for (const Topic& topic : std::span(topics).subspan(1))
        console.say(formatNarrow("  %-20s  %s", topic.word, topic.title));
}

}  // namespace

void showFirstSteps(Console& console) {
    console.say(
        "Backs up folders, and brings back what was lost.\n"
        "\n"
        "  zarc incremental ~/documents         backs up what changed since the last time\n"
        "  zarc query backup ~/documents        lists what there is\n"
        "  zarc restore ~/documents/letter.txt  brings a file back\n"
        "  zarc restore ~/documents /tmp/old/   ... or a folder, beside today's\n"
        "  zarc check                           reads all backups, names what is damaged\n"
        "\n"
        "'zarc help' lists the commands, and 'zarc help restore' tells more about one.");
}

bool showHelp(Console& console, std::span<const std::string> words) {
    if (words.empty()) {
        showFirst(console);
        return true;
    }
    // A subject counts when it is typed alone. With more words after it, the words are taken for a
    // command.
    const auto topic = std::ranges::find(topics, words.front(), &Topic::word);
    if (topic != std::end(topics) && words.size() == 1) {
        showTopic(console, *topic);
        return true;
    }
    // Kept now, because the loop below may drop all words, and the search needs the first one.
    const std::string_view subject = words.front();
    // What was typed may go on with operands.
    const auto begins = [&](const Command& command) { return isCommand(command, words); };
    // Drops words from the end until some command fits: "restore ~/documents" becomes "restore".
    // `begins` refers to `words` itself and so sees it shrink.
    while (!words.empty() && std::ranges::none_of(allCommands(), begins))
        words = words.first(words.size() - 1);
    if (words.empty()) return showCommandsAbout(console, subject);
    std::vector<const Command*> found;
    // "backup ~/documents" means the command for files.
    if (words.size() == 1 && words.front() == "backup")
        found.push_back(&*std::ranges::find(allCommands(), "incremental", &Command::words));
    for (const Command& command : allCommands() | std::views::filter(begins)) found.push_back(&command);
    // The one that is meant when nothing else is typed comes first, and the others in short.
    const auto isWhole = [&](const Command* command) {
        return std::ranges::count(command->words, ' ') + 1 == std::ssize(words);
    };
    // A single find is meant even if just its beginning was typed. Among several it is the one
    // with as many words as were typed: "expose" rather than "expose vm". If there is none, all
    // are listed in short.
    const auto meant = found.size() == 1 ? found.begin() : std::ranges::find_if(found, isWhole);
    if (meant != found.end()) {
        console.say(usageOf(**meant));
        showText(console, (*meant)->help);
        std::string options, others;
        // An option that the help text mentions has been explained there, so just the remaining
        // ones are added.
        for (const std::string& option : optionsOf(**meant, OptionsOf::command))
            if ((*meant)->help.find(option) == std::string_view::npos) others += " " + option;
        if (!others.empty()) showParagraph(console, "It also takes" + others, 0);
        for (const std::string& option : optionsOf(**meant, OptionsOf::files))
            options += (options.empty() ? "" : " ") + option;
        if (!options.empty()) {
            console.say("\nOptions of zar.opt that act here; 'zarc query options NAME' tells their values:");
            showParagraph(console, options, 0);
        }
        // Comes after the last use of `meant`, which does not outlive the erasing.
        found.erase(meant);
        if (!found.empty()) console.say("\nThere are also:");
    }
    for (const Command* command : found) showInShort(console, *command);
    if (!found.empty())
        console.say("'zarc help " + std::string(found.front()->words) + "' tells more about one.");
    return true;
}

}  // namespace zar
