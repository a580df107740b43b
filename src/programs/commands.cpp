/*
 * Keeps the commands of the client in one table, each with its words, its operands, its own
 * options, its help text and the function that carries it out. Help is printed straight from these
 * rows, so a row added here shows up there by itself. Whoever reads a command line gets the same
 * rows as a span, and what is typed is matched against them by isCommand.
 */
#include "programs/commands.h"

#include <algorithm>

#include "programs/command_line.h"
#include "programs/console.h"

namespace zar {
namespace {

// The third text names only the command's own options, in capitals with blanks between. -subdir
// and -replace stand in the help but not there, because options of the option table go to the
// engine. "help" and "version" have no function, so a caller must test for null before it calls
// one. The order of the rows is the order in which help shows them.
constexpr Command table[] = {
    {"incremental", "[PATH...]", "FILESONLY DIRSONLY",
     "Backs up what changed since the last backup, with all subfolders\n"
     "(-subdir=no: without them).\n"
     "Without a path: the file systems of the option DOMAIN.\n"
     "  zarc incremental /home/anna\n",
     backUp},
    {"selective", "PATH...", "FILESONLY DIRSONLY",
     "Backs up the named objects whether they changed or not.\n"
     "  zarc selective \"/home/anna/letters/*.txt\"\n",
     backUpSelected},
    {"restore", "SOURCE... [DESTINATION]",
     "LATEST INACTIVE IFNEWER FILESONLY DIRSONLY PRESERVEPATH "
     "PITDATE PITTIME FROMDATE FROMTIME TODATE TOTIME",
     "Brings a file or a whole folder back, to its old place or below DESTINATION.\n"
     "A destination that ends in a separator is a folder.\n"
     "  -latest                deleted files too\n"
     "  -pitdate=DATE -pittime=TIME   as everything was then\n"
     "  -replace=yes|no|all    without asking about files that exist\n"
     "  -ifnewer               replaces only older files\n"
     "  -subdir=yes            looks for a pattern in all subfolders, too\n"
     "  zarc restore /home/anna/letters /tmp/old/\n"
     "  zarc restore \"/home/anna/*.txt\" -subdir=yes -latest\n",
     restore},
    {"query backup", "PATH...", "INACTIVE FILESONLY DIRSONLY PITDATE PITTIME FROMDATE FROMTIME TODATE TOTIME",
     "Lists what the server holds.\n"
     "  -inactive              older versions and deleted files too\n"
     "  -subdir=yes            with all subfolders\n"
     "  zarc query backup /home/anna/letters -inactive\n",
     queryBackup},
    {"query filespace", "", "", "Lists what was backed up, and when.\n", queryFileSpaces},
    {"query options", "", "", "Shows the options in force.\n", queryOptions},
    {"query inclexcl", "", "DETAIL", "Shows what is included and excluded, in the order that counts.\n",
     queryInclExcl},
    {"check", "[FOLDER]", "QUICK REPAIR",
     "Reads all backups in the storage folder and names what is damaged; the next\n"
     "backup sends it again. FOLDER: that of a zarserver on this machine.\n"
     "  -quick                 only whether everything is there\n"
     "  -repair                first makes a catalogue anew that is damaged or missing\n",
     check},
    {"help", "[COMMAND]", "", "This.\n", nullptr},
    {"version", "", "", "Tells the version.\n", nullptr},
};

// Without operands no blank is added: "zarc query filespace", but "zarc check [FOLDER]".
std::string usageOf(const Command& command) {
    std::string usage = "zarc " + std::string(command.words);
    if (!command.operands.empty()) usage += " " + std::string(command.operands);
    return usage;
}

}  // namespace

// The table is static, so the span stays valid as long as the program runs.
std::span<const Command> allCommands() {
    return table;
}

void showHelp(Console& console, std::span<const std::string> words) {
    std::size_t shown = 0;
    for (const Command& command : table) {
        // Several rows may fit: "query" alone shows all four query commands, with an empty line
        // between them. Without words no row is taken, which leads to the list below.
        if (words.empty() || !isCommand(command, words)) continue;
        if (shown++ > 0) console.say("");
        console.say(usageOf(command));
        console.say(command.help);
    }
    // Words that fit no command end in the short list too, not in an error.
    if (shown > 0) return;
    for (const Command& command : table) console.say("  " + usageOf(command));
    console.say("\nEvery option of the options file can follow as -name=value.");
}

}  // namespace zar
