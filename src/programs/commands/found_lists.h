// Lists that another computer can be told, too: of backups, of machines, and of what writers keep in order.
#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "c2c/agent_work.h"
#include "programs/command_line.h"
#include "programs/console.h"

namespace zar {

class SessionObject;

// What the server has under the names of the line. abortReason::noMatch when there is nothing of one.
Rc listBackups(SessionObject& session, Console& console, const CommandLine& line,
               const std::function<Rc(const FoundBackup&)>& take, const AgentQuery& wanted = {});

// A line for each, below a heading.
class BackupLines {
public:
    explicit BackupLines(Console& console) : console_(console) {}
    void show(const FoundBackup& backup);

private:
    Console& console_;
    bool begun_ = false;
};

// Of this computer, by their names. The words are those of DOMAIN.VMFULL; empty: all.
Rc listMachines(Console& console, std::u16string_view wanted, std::vector<FoundMachine>& found);

// Of one writer, or of all. What can't be asked is told; rc::notFound when there is nothing of that name.
Rc listComponents(Console& console, std::u16string_view writer,
                  const std::function<Rc(const FoundComponent&)>& take);

void showComponent(Console& console, const FoundComponent& component);

}  // namespace zar
