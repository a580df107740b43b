// One run that sends what a command line names: new versions, or archives.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "backup/backup_controller.h"
#include "backup/backup_spec.h"
#include "backup/local_snapshots.h"
#include "programs/commands/commands.h"
#include "programs/run_output.h"
#include "status/task_status.h"

namespace zar {

// Begins a run that tells people of itself.
Rc beginBackup(QzcBackupController& controller, const std::shared_ptr<SessionObject>& session, RunKind kind,
               RunOutput& output);

struct BackupCommand {
    RequestType type;
    RunKind kind;
    std::function<void(baSpec& request)> choose = {};  // what else the command says of each request
    // Before the walk. The operands are as it reads them: patterns for folders are these.
    std::function<Rc(const std::shared_ptr<SessionObject>&, const std::vector<std::u16string>& operands)>
        prepare = {};
    bool statistics = true;                        // about the objects that went to the server
    std::vector<baSpec> requests = {};             // in place of the line's operands
    std::uint32_t* archived = nullptr;             // gets their number
    std::int32_t* status = nullptr;                // gets that of the objects, whatever else people are told
    std::vector<std::u16string>* saved = nullptr;  // the operands of which nothing has failed
};
Rc runBackup(Client& client, Console& console, const CommandLine& line, const BackupCommand& command);

inline constexpr std::string_view whereVersionsStay =
    "Root can keep versions on btrfs, LVM and file systems whose files can share data, as xfs.";

// The same; versions stay on this machine, alone or beside what goes to the server.
Rc runBackupThatStays(Client& client, Console& console, const CommandLine& line, BackupCommand command,
                      BackupDest destination);

}  // namespace zar
