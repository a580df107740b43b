/*
 * Lists the administrator's commands, each with its words, its help and the function that carries
 * it out. Rows that change something leave answer null and set change; "commit" and "rollback"
 * have neither function, so whoever runs a row must test for that. The usage is more than help:
 * AdminCommand searches it for the options it accepts, so a new option has to be written there in
 * small letters, after a blank or a bracket. The two numbers are the operands needed and those
 * allowed besides, and have to agree with the usage: "make backupset" takes 1 to 256.
 */
#include "storage/admin/commands.h"

namespace zar {
namespace {

// clang-format off
constexpr CommandRow rows[] = {
    {"query node", "[NAME]", "who backs up here, and when last", 0, 1, false, question::nodes},
    {"query filespace", "[NODE [NAME]]", "what each node has backed up", 0, 2, false, question::fileSpaces},
    {"query occupancy", "[NODE]", "how much room that takes", 0, 1, false, question::occupancy},
    {"query class", "[NAME]", "how long backups and archives are kept", 0, 1, false, question::classes},
    {"query process", "", "what the server does beside its clients' work", 0, 0, false, question::processes},
    {"query use", "[NODE [NAME]]", "backups of machines that somebody looks into, or that a machine runs from",
     0, 2, false, question::uses},
    {"release backup", "NODE NAME", "lets a machine's backups expire although one may still run from them",
     2, 0, true, nullptr, change::releaseBackup},
    {"register node", "NAME password=PASSWORD [administrator=yes]", "makes a node",
     1, 0, false, nullptr, change::registerNode},
    {"update node", "NAME [password=PASSWORD] [lock=yes|no] [administrator=yes|no]",
     "replaces a password, shuts a node out, lets it give commands", 1, 0, false, nullptr, change::updateNode},
    {"remove node", "NAME", "forgets a node that has no file spaces", 1, 0, true, nullptr, change::removeNode},
    {"delete filespace", "NODE NAME", "deletes backups and archives for good; NAME may be a number, or * for all",
     2, 0, true, nullptr, change::deleteFileSpace},
    {"update class", "NAME [versions=N] [deleted=N] [extradays=N]\n"
     "        [onlydays=N] [archivedays=N] [default=yes]\n"
     "        [frequency=DAYS] [mode=WORD] [serialization=WORD]",
     "changes how long backups are kept, from now on; nolimit is any number", 1, 0, true,
     nullptr, change::updateClass},
    {"check", "[quick=yes]", "reads all that is stored and names what is damaged", 0, 0, false, question::check},
    {"make backupset", "NODE FILE [FOLDER...] | NODE name=NAME [days=N]",
     "one file with a node's backups, here, or at the server for a year or N days",
     1, 255, false, question::makeBackupSet},
    {"query backupset", "[NODE]", "which sets the server keeps, and until when", 0, 1, false, question::backupSets},
    {"delete backupset", "NODE NAME", "deletes one of them before its time", 2, 0, true, question::deleteBackupSet},
    {"query option", "[NAME]", "AliasHalt is the word that stops the server", 0, 1, false, question::options},
    {"halt", "", "stops the server; it has to be started again at its machine", 0, 0, true, question::halt},
    {"commit", "", "carries out what a macro has changed", 0, 0},
    {"rollback", "", "forgets it", 0, 0},
    {"help", "[COMMAND]", "lists the commands", 0, 2, false, question::help},
};
// clang-format on

}  // namespace

// The rows last as long as the program, so AdminCommand can keep a pointer to one. Their order
// doesn't decide a match, but their words do: with "query classes" added, "query class" would fit
// two rows and be refused even when typed in full.
std::span<const CommandRow> adminCommands() {
    return rows;
}

}  // namespace zar
