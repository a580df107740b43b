// The commands of the client program. Each is a row of the table in command_table.cpp and a function
// in one of the files here. What a command has to say about a failure, it has said; it answers the
// first one.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "options/table/option_use.h"

namespace zar {

class Client;
class Console;
struct CommandLine;
struct SetVolumes;

using CommandFunction = Rc(Client& client, Console& console, const CommandLine& line);

struct Command {
    // As it is typed. Each word may be cut down; what several commands begin with means the first.
    std::string_view words;
    std::string_view operands;  // behind the words in its usage
    CommandSet in;              // how rows of the option table name it
    std::string_view help;
    // Null for what needs no engine and is done by the program itself.
    CommandFunction* run;
    // It writes no backups and needs no home: it works on a disk that can only be read, and on
    // backups of other machines ("MACHINE:/path").
    bool onlyReads = false;
};

std::span<const Command> allCommands();

// Runs it and tells what it ended with. The exit status.
int carryOut(Client& client, Console& console, const CommandLine& line);
int concludeWith(Console& console, Rc rc);
// By the agent of another machine: "zarc -agent=HOST incremental /srv". What that has to say is shown, and
// its exit status becomes that of this program.
Rc carryOutThere(Console& console, const CommandLine& line);

// For who has typed nothing.
void showFirstSteps(Console& console);
// Of one command, in short of those that begin with these words, or of all. False: there is none.
bool showHelp(Console& console, std::span<const std::string> words);

CommandFunction backUp, backUpSelected, backUpImage, backUpLocally, backUpMachines, backUpGroups,
    backUpSystemState, backUpWriter, archiveFiles, makeBackupSet;
CommandFunction restore, restoreImage, restoreMachine, restoreGroup, restoreSystemState,
    restoreDirectoryObjects, restoreWriter, restoreBackupSet, retrieve, restartRestore, cancelRestore;
CommandFunction deleteArchive, deleteBackup, deleteImage, deleteLocal, deleteVm, deleteFileSpace,
    deleteWriterBackup, expire, holdArchive, releaseArchive, activateArchive;
CommandFunction check, confirmBackups, checkMachines, scanMachines, exposeForeign, exposeMachine, exposeLocal,
    unexpose, grantMachine, grantAccess, revokeAccess, setPassword, deletePassword, traceProcess;
CommandFunction queryCapacity, queryLocal, queryGroups, queryVmBackup, queryWriterBackup, queryRestores,
    queryBackup, queryImage, queryArchive, queryFileSpaces, querySession, queryOptions, queryDirectoryObjects,
    querySystemState, queryWriters, queryInclExcl, queryClasses, queryBackupSet, queryAccess, queryMachines,
    queryCache, queryCluster, queryPlugins, queryRunning;

CommandFunction asksForAgent;        // in place of what only another machine can do, when none was named
CommandFunction showAgents;          // those that this client has used, and what they do now
CommandFunction restoreLocal;        // "restore -local"
CommandFunction mountByRestore;      // "restore vm -vmrestoretype=mount"
CommandFunction runFromBackup;       // "restore vm -vmrestoretype"
CommandFunction restoreIntoMachine;  // "restore vm MACHINE FILE"
CommandFunction rebuildDisk;         // "restore systemstate asr DEVICE"
CommandFunction writeDownDisks;      // of the system state the disks alone, unless the last backup has them
CommandFunction backUpFileGroup, queryFileGroups, restoreFileGroup,
    deleteFileGroup;  // files that belong together
CommandFunction backUpFileServer, restoreFileServer, queryFileServer, backUpGroupware, restoreGroupware;

CommandFunction deleteImagesOf;  // by the names that the server has for volumes
// The one that -backupsetname names.
Rc nameBackupSet(Client& client, Console& console, const CommandLine& line, SetVolumes& set);

}  // namespace zar
