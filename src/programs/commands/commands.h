// The commands of the client program. Each is a row of the table in command_table.cpp and a function
// in a file of its own. What a command has to say about a failure, it has said; it answers the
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

struct Command {
    // As it is typed. Each word may be cut down; what several commands begin with means the first.
    std::string_view words;
    std::string_view operands;  // behind the words in its usage
    CommandSet in;              // how rows of the option table name it
    std::string_view help;
    // Null for what needs no engine and is done by the program itself.
    Rc (*run)(Client& client, Console& console, const CommandLine& line);
    // It writes no backups and needs no home: it works on a disk that can only be read, and on
    // backups of other machines ("MACHINE:/path").
    bool onlyReads = false;
};

std::span<const Command> allCommands();

// Runs it and tells what it ended with. The exit status.
int carryOut(Client& client, Console& console, const CommandLine& line);
int concludeWith(Console& console, Rc rc);

// For who has typed nothing.
void showFirstSteps(Console& console);
// Of one command, in short of those that begin with these words, or of all. False: there is none.
bool showHelp(Console& console, std::span<const std::string> words);

Rc backUp(Client& client, Console& console, const CommandLine& line);
Rc backUpLocally(Client& client, Console& console, const CommandLine& line);
Rc queryCapacity(Client& client, Console& console, const CommandLine& line);
Rc queryLocal(Client& client, Console& console, const CommandLine& line);
Rc restoreLocal(Client& client, Console& console, const CommandLine& line);  // "restore -local"
Rc exposeForeign(Client& client, Console& console, const CommandLine& line);
Rc exposeMachine(Client& client, Console& console, const CommandLine& line);
Rc exposeLocal(Client& client, Console& console, const CommandLine& line);
Rc unexpose(Client& client, Console& console, const CommandLine& line);
Rc backUpSelected(Client& client, Console& console, const CommandLine& line);
Rc backUpImage(Client& client, Console& console, const CommandLine& line);
Rc backUpMachines(Client& client, Console& console, const CommandLine& line);
Rc scanMachines(Client& client, Console& console, const CommandLine& line);
Rc backUpGroups(Client& client, Console& console, const CommandLine& line);
Rc queryGroups(Client& client, Console& console, const CommandLine& line);
Rc restoreGroup(Client& client, Console& console, const CommandLine& line);
Rc backUpWriter(Client& client, Console& console, const CommandLine& line);
Rc restoreWriter(Client& client, Console& console, const CommandLine& line);
Rc queryVmBackup(Client& client, Console& console, const CommandLine& line);
Rc queryWriterBackup(Client& client, Console& console, const CommandLine& line);
Rc deleteWriterBackup(Client& client, Console& console, const CommandLine& line);
Rc archiveFiles(Client& client, Console& console, const CommandLine& line);
Rc restore(Client& client, Console& console, const CommandLine& line);
Rc restoreImage(Client& client, Console& console, const CommandLine& line);
Rc restartRestore(Client& client, Console& console, const CommandLine& line);
Rc cancelRestore(Client& client, Console& console, const CommandLine& line);
Rc queryRestores(Client& client, Console& console, const CommandLine& line);
Rc retrieve(Client& client, Console& console, const CommandLine& line);
Rc queryBackup(Client& client, Console& console, const CommandLine& line);
Rc queryImage(Client& client, Console& console, const CommandLine& line);
Rc queryArchive(Client& client, Console& console, const CommandLine& line);
Rc queryFileSpaces(Client& client, Console& console, const CommandLine& line);
Rc querySession(Client& client, Console& console, const CommandLine& line);
Rc queryOptions(Client& client, Console& console, const CommandLine& line);
Rc backUpSystemState(Client& client, Console& console, const CommandLine& line);
// Of this state the disks alone, unless the last backup has them as they are.
Rc writeDownDisks(Client& client, Console& console, const CommandLine& line);
// "restore systemstate asr DEVICE"
Rc rebuildDisk(Client& client, Console& console, const CommandLine& line);
Rc restoreSystemState(Client& client, Console& console, const CommandLine& line);
Rc queryDirectoryObjects(Client& client, Console& console, const CommandLine& line);
Rc restoreDirectoryObjects(Client& client, Console& console, const CommandLine& line);
Rc querySystemState(Client& client, Console& console, const CommandLine& line);
Rc queryWriters(Client& client, Console& console, const CommandLine& line);
Rc queryInclExcl(Client& client, Console& console, const CommandLine& line);
Rc makeBackupSet(Client& client, Console& console, const CommandLine& line);
// The one that -backupsetname names.
Rc nameBackupSet(Client& client, Console& console, const CommandLine& line, SetVolumes& set);
Rc restoreBackupSet(Client& client, Console& console, const CommandLine& line);
Rc queryBackupSet(Client& client, Console& console, const CommandLine& line);
Rc checkMachines(Client& client, Console& console, const CommandLine& line);
Rc check(Client& client, Console& console, const CommandLine& line);
Rc deleteArchive(Client& client, Console& console, const CommandLine& line);
Rc deleteBackup(Client& client, Console& console, const CommandLine& line);
Rc deleteImage(Client& client, Console& console, const CommandLine& line);
Rc deleteVm(Client& client, Console& console, const CommandLine& line);
Rc deleteFileSpace(Client& client, Console& console, const CommandLine& line);
Rc expire(Client& client, Console& console, const CommandLine& line);
Rc holdArchive(Client& client, Console& console, const CommandLine& line);
Rc releaseArchive(Client& client, Console& console, const CommandLine& line);
Rc activateArchive(Client& client, Console& console, const CommandLine& line);
Rc grantMachine(Client& client, Console& console, const CommandLine& line);
Rc grantAccess(Client& client, Console& console, const CommandLine& line);
Rc revokeAccess(Client& client, Console& console, const CommandLine& line);
Rc queryAccess(Client& client, Console& console, const CommandLine& line);
Rc setPassword(Client& client, Console& console, const CommandLine& line);
Rc mountByRestore(Client& client, Console& console, const CommandLine& line);  // "... -vmrestoretype=mount"
Rc runFromBackup(Client& client, Console& console, const CommandLine& line);   // "restore vm -vmrestoretype"
Rc restoreIntoMachine(Client& client, Console& console,
                      const CommandLine& line);  // "restore vm MACHINE FILE"
Rc restoreMachine(Client& client, Console& console, const CommandLine& line);
Rc queryMachines(Client& client, Console& console, const CommandLine& line);
Rc queryCache(Client& client, Console& console, const CommandLine& line);
Rc queryCluster(Client& client, Console& console, const CommandLine& line);
Rc queryPlugins(Client& client, Console& console, const CommandLine& line);
Rc queryRunning(Client& client, Console& console, const CommandLine& line);
Rc traceProcess(Client& client, Console& console, const CommandLine& line);

}  // namespace zar
