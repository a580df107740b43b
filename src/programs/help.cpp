/*
 * Prints the help from one table: the text of a single command when its name or the beginning of
 * it is given, else the usage of all.
 */
#include "programs/commands.h"

namespace zar {
namespace {

struct Topic {
    // text brings its own line breaks, the last one included; usage has none.
    std::string_view command, usage, text;
};

// The order is that of the printed list, and decides which command wins when a beginning fits more
// than one. The first letters all differ here, so r is enough for restore.
constexpr Topic topics[] = {
    {"incremental", "zarc incremental [PATH...]",
     "Backs up what changed since the last backup, with all subfolders\n"
     "(-subdir=no: without them).\n"
     "Without a path: the file systems of the option DOMAIN.\n"
     "  zarc incremental /home/anna\n"},
    {"selective", "zarc selective PATH...",
     "Backs up the named objects whether they changed or not.\n"
     "  zarc selective \"/home/anna/letters/*.txt\"\n"},
    {"restore", "zarc restore SOURCE... [DESTINATION]",
     "Brings a file or a whole folder back, to its old place or below DESTINATION.\n"
     "A destination that ends in a separator is a folder.\n"
     "  -latest                deleted files too\n"
     "  -pitdate=DATE -pittime=TIME   as everything was then\n"
     "  -replace=yes|no|all    without asking about files that exist\n"
     "  -ifnewer               replaces only older files\n"
     "  -subdir=yes            looks for a pattern in all subfolders, too\n"
     "  zarc restore /home/anna/letters /tmp/old/\n"
     "  zarc restore \"/home/anna/*.txt\" -subdir=yes -latest\n"},
    {"query", "zarc query backup PATH | filespace | options | inclexcl",
     "Lists what the server holds, or what is in force here.\n"
     "  -inactive              older versions and deleted files too\n"
     "  -subdir=yes            with all subfolders\n"
     "  zarc query backup /home/anna/letters -inactive\n"},
    {"help", "zarc help [COMMAND]", "This.\n"},
    {"version", "zarc version", "Tells the version.\n"},
};

}  // namespace

void help(Console& console, std::string_view command) {
    // Every name begins with the empty string, so without the test for an empty command plain help
    // would show only incremental.
    for (const Topic& topic : topics)
        if (!command.empty() && topic.command.starts_with(command)) {
            console.say(topic.usage);
            console.say(topic.text);
            return;
        }
    // Also reached by a word that fits nothing, such as restores, which is longer than the
    // command.
    for (const Topic& topic : topics) console.say("  " + std::string(topic.usage));
    console.say("\nEvery option of the options file can follow as -name=value.");
}

}  // namespace zar
