// Lists of backups: of this machine, or of another one by its agent.
#pragma once

#include <functional>

#include "c2c/agent_work.h"
#include "programs/command_line.h"
#include "programs/console.h"

namespace zar {

class SessionObject;

// What the server has under the names of the line. abortReason::noMatch when there is nothing of one.
Rc listBackups(SessionObject& session, Console& console, const CommandLine& line,
               const std::function<Rc(const FoundBackup&)>& take);

// A line for each, below a heading.
class BackupLines {
public:
    explicit BackupLines(Console& console) : console_(console) {}
    void show(const FoundBackup& backup);

private:
    Console& console_;
    bool begun_ = false;
};

}  // namespace zar
